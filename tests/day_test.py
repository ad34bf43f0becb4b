"""A day in the studio: from an empty home folder to exported takes, with the mouse, the keyboard and what is put before
the simulated cameras. The scenes' truth judges the result as it is, without any alignment."""

import itertools
import json
import math
import subprocess
import sys
import time

from camera_road import (PATIENCE, PROGRAMS, ROOT, CameraRoadTest, Program, install, run_tests, true_frames,
                         wait_until)
from desktop import Desktop
from screen_reader import ScreenReader
from trajectories_test import KNEES_AND_ELBOWS, places, read_bvh, read_c3d, read_pt3
from window_user import MAIN_WINDOW, WindowUser

sys.path.append(str(ROOT / "workstation/streaming/testing"))
from stream_client_for_tests import StreamClient

SCENES = ROOT / "tools/simulated-cameras/scenes"
STUDIO = SCENES / "studio.json"
STREAMED_FRAMES = 300  # while each take is recorded
VIDEO_NUMBERS = 1 << 16  # a film tells the scene's frames modulo this
DOUBLE_CLICK = 0.5  # seconds; two clicks on one button in less time count once


def root_mean_square(values):
    values = list(values)
    return math.sqrt(sum(value ** 2 for value in values) / len(values))


def rigid_body(truth):
    return next(body for body in truth["bodies"] if body["name"] == "rigid-body")


def body_errors(streamed, true_bodies):
    """In metres and degrees. The body never comes to the same place twice, so it tells which frame this is."""
    x, y, z = (part / 1000 for part in streamed["position"])  # right-handed
    place = (-x, y, z)
    true = min(true_bodies, key=lambda body: math.dist(body["centroid"], place))
    qx, *others = streamed["rotation"]
    cosine = abs(sum(a * b for a, b in zip((-qx, *others), true["rotation"])))
    return math.dist(true["centroid"], place), 2 * math.degrees(math.acos(min(cosine, 1)))


def frames_to_judge(was_seen, whole):
    """Those in which a marker was seen, or hidden for a while in which all cameras took all frames. What is filled in
    where a busy machine has lost some says nothing of the program."""
    judged = set()
    for is_seen, run in itertools.groupby(range(len(whole)), lambda frame: was_seen[frame]):
        run = set(run)
        if is_seen or all(whole[frame] for frame in run):
            judged |= run
    return judged


class Day(CameraRoadTest):

    def setUp(self):
        super().setUp()
        self.prefix, self.environment = install(self.folder)
        self.desktop = Desktop()
        self.addCleanup(self.desktop.close)
        # The films are compared with the takes, and a busy machine may fetch no picture for a second.
        (self.folder / "trouble").mkdir()
        (self.folder / "trouble/HD Webcam.patient").touch()

    def open_program(self, *options):
        reader = ScreenReader()
        self.addCleanup(reader.close)
        libraries = PROGRAMS.resolve().parent / "lib"
        environment = self.environment | self.desktop.environment | reader.environment | {
            "GST_PLUGIN_PATH": str(libraries / "gstreamer"),
            "GST_REGISTRY": str(self.folder / "gstreamer-registry"),
            "SIMULATED_VIDEO_TROUBLE": str(self.folder / "trouble"),
            "SIMULATED_VIDEO_SCENE": "kinetra-simulated-cameras-127.13.0.255"}
        program = Program(self.folder, self.prefix / "bin/kinetra", *options, env=environment)
        self.addCleanup(program.end)
        self.user = WindowUser(self.desktop, reader)
        self.desktop.wait_for("Kinetra$")
        return program

    def quit(self, program):
        self.user.choose("File", "Exit")
        self.assertEqual(program.process.wait(PATIENCE), 0, program.errors())

    def files(self, pattern):
        return sorted((self.folder / "Kinetra").glob(pattern))

    # --- The morning: cameras and models ---

    def choose_cameras(self):
        self.user.click("New Project")
        self.user.choose("Cameras", r"Select\.\.\.")
        self.user.see("8 of 8 cameras selected.")
        self.user.click("OK")
        self.user.see("Camera Status: Stopped", "filler")

    def calibrate(self):
        user = self.user
        user.click("Calibration Wizard", window=MAIN_WINDOW)
        user.go_on("Cameras and Wand")
        user.click("Select a wand size", "combo box")
        user.click("500 mm", "list item")
        for title in ("Capture Volume", "Camera Preview", "Wand Capture"):
            user.go_on(title)
        user.click("Start Wanding")
        user.see("Sufficient for Quality: Very High")
        user.click("Calculate")
        user.see("Ready to Apply")
        user.see(r"Elapsed Time: +(0:[1-5]|[1-9]\d*:)\d+")  # ten seconds make it better still
        user.click("Apply Result")
        user.go_on("Calibration Quality Review")

        self.cameras.order(f"scene {SCENES / 'floor.json'}")
        self.finish_with_floor()

    def finish_with_floor(self, calibration=None):
        """From the page before the floor's to the file."""
        user = self.user
        user.go_on("Ground Plane")
        user.see("The L was found and lies still.*")
        user.click("Set Ground Plane")
        user.see("The ground plane is set.*")
        user.go_on("Review")
        user.go_on("Camera Calibration Wizard Complete")
        user.click("Finish")
        user.save("Save Calibration Result", calibration)

    def record_in_wizard(self):
        self.user.click("Start")
        self.user.enter("Recording Length", "3", "spin box")
        self.user.click("Record")
        self.user.see("untitled", "tree item", MAIN_WINDOW)

    def make_skeleton(self):
        user = self.user
        self.cameras.order(f"scene {SCENES / 't-pose.json'}")
        user.click("Skeleton Wizard", window=MAIN_WINDOW)
        user.go_on("Marker Layout")
        user.click("Skip Instruction Pages")
        user.go_on("T-Pose Data Source")
        user.go_on("T-Pose Capture")
        self.record_in_wizard()
        user.go_on("Actor's Height")
        user.go_on("Skeleton Fitting")
        user.see("T-Pose Found")
        user.click("Fit T-Pose")
        user.go_on("Marker Assign")
        user.see("T-Pose Found")
        user.click("Auto Assign")
        user.go_on("Review")
        user.go_on("End of Wizard")
        user.click("Save T-Pose data")
        user.click("Finish")
        user.save("Save Skeleton")

    def make_rigid_body(self):
        """It gets the world's axes, so it lies as the scene's truth counts its rotation from."""
        user = self.user
        scene = json.loads((SCENES / "rigid-body.json").read_text(encoding="utf-8"))
        scene["items"][0] |= {"reach": [0, 0, 0], "turns": [0, 0, 0]}
        (self.folder / "lying.json").write_text(json.dumps(scene), encoding="utf-8")
        self.cameras.order(f"scene {self.folder / 'lying.json'}")
        user.click("Rigid Body Wizard", window=MAIN_WINDOW)
        user.go_on("Rigid Body Data")
        user.go_on("New Rigid Body Capture")
        self.record_in_wizard()
        user.go_on("New Rigid Body")
        view = user.see(".*Front View", "filler")
        wait_until(lambda: self.share_of((255, 255, 255), view) > 0.005, "the markers in full size", 10 * PATIENCE)
        self.drag(view, 0.05, 0.15, 0.95, 0.95)
        user.click("Create")
        for title in ("Rigid Body Origin", "3D Polygon", "Review", "Rigid Body Wizard Complete"):
            user.go_on(title)
        user.click("Finish")
        user.save("Save Rigid Body")

    def share_of(self, colour, control):
        """From 0 to 1, of the control's picture."""
        colours = self.user.picture_of(control)
        return list(zip(colours[::3], colours[1::3], colours[2::3])).count(colour) / (control.width * control.height)

    def drag(self, control, *parts):
        """From one place to another, as parts of the control's width and height."""
        x1, y1, x2, y2 = (round(start + size * part) for part, start, size in zip(
            parts, 2 * (control.x, control.y), 2 * (control.width, control.height)))
        self.desktop.do("mousemove", x1, y1, "mousedown", 1, "mousemove", (x1 + x2) // 2, (y1 + y2) // 2,
                        "mousemove", x2, y2, "mouseup", 1)

    # --- Noon: takes ---

    def is_skeleton_red(self):
        """As one is that isn't tracked."""
        return self.share_of((255, 0, 0), self.user.see(".*User View", "filler", MAIN_WINDOW)) > 0.01

    def record_takes(self):
        """Two, with video, while a client listens. Returns the frames that it got."""
        user = self.user
        user.choose_for("Scene AV Cameras", "Down", "Down", "Return")
        user.click("HD Webcam", "list item")
        user.click("OK")
        user.see("HD Webcam", "tree item")
        self.cameras.order(f"scene {STUDIO}")
        wait_until(self.is_skeleton_red, "the lost skeleton", 10 * PATIENCE)
        user.click("Stream", "page tab")
        user.click("Rigid Body Data")
        user.click("Start Streaming Frames")
        user.click("Capture", "page tab")
        user.click("Start")
        wait_until(lambda: not self.is_skeleton_red(), "the skeleton to be tracked", 10 * PATIENCE)

        frames = []
        with StreamClient(patience=10 * PATIENCE) as client:
            client.connect()
            for take in ("Take_t01", "Take_t02"):
                user.click("Record")
                user.see("End Take", "check box")
                client.drop_waiting_frames()
                frames.append([client.frame() for _ in range(STREAMED_FRAMES)])
                user.click("End Take")
                user.see(take, "tree item")
                time.sleep(DOUBLE_CLICK)
        user.click("Stop")
        return frames

    def trajectorize(self):
        self.user.choose_for("Takes - 2D Data", "t")
        self.user.click("OK", window="Trajectorize")
        wait_until(lambda: len(self.files("*.pt3")) == 2 and not self.user.find("Trajectorize", "dialog"),
                   "the trajectories", 10 * PATIENCE)

    def frame_on_film(self):
        """The number in the strip on top of the picture: bars that are white for 1."""
        film = self.user.see(r".*_Take_t02-0\.avi", "filler", "DV Camera Window")
        height = film.width * 9 // 16
        strip = film._replace(y=film.y + (film.height - height) // 2 + height // 60, height=1)
        pixels = self.user.picture_of(strip)
        return sum((pixels[3 * int(film.width * (bar + 0.5) / 16)] > 127) << (15 - bar) for bar in range(16))

    def play_with_video(self, numbers):
        """These are the scene's frames in the take."""
        user = self.user

        def wait_for_film(first, last):
            wait_until(lambda: (self.frame_on_film() - first) % VIDEO_NUMBERS <= last - first,
                       f"a picture of the frames {first} to {last}", 10 * PATIENCE)

        user.choose("Windows", "DV Camera Window")
        for button, number in (("Go to the ending frame", numbers[-1]), ("Go to the starting frame", numbers[0])):
            user.click(button, window=MAIN_WINDOW)
            wait_for_film(number - 50, number + 50)  # half a second, which a slow film may be late
        user.click("Playback forward.*", window=MAIN_WINDOW)
        wait_for_film(numbers[len(numbers) // 4], numbers[-len(numbers) // 4])
        user.click("Playback forward.*", window=MAIN_WINDOW)
        user.choose("Windows", "DV Camera Window")

    # --- The afternoon: repairs and exports ---

    def repair(self):
        """Makes a gap and a swap in two tracks and mends them, the second time for good."""
        user = self.user
        user.click("Show/Hide the Editor Window")
        for track in ("Hip1:Skeleton", "Chest1:Skeleton"):
            user.click(track, "tree item")
        graph = user.see("Trajectory graph", "filler")
        user.click("Fill gaps in tracks")
        user.enter("Max. Gap Size", "100", "spin box")
        user.click("All Tracks", window="Gap Fill")
        if user.see(r"\d+ Gaps", window="Gap Fill").name != "0 Gaps":  # where a busy machine has lost frames
            user.click("Fill All Gaps", window="Gap Fill")
            user.see("0 Gaps", window="Gap Fill")
        self.drag(graph, 0.2, 0.02, 0.21, 0.98)
        self.desktop.do("key", "Delete")
        user.click("Yes")
        gaps = user.see(r"[1-9]\d* Gaps", window="Gap Fill").name
        for button, left in (("Fill All Gaps", "0 Gaps"), ("Undo", gaps), ("Fill All Gaps", "0 Gaps")):
            user.click(button, window="Gap Fill")
            user.see(left, window="Gap Fill")

        user.click("Fix swaps in tracks", window=MAIN_WINDOW)

        def resting_curves():
            pictures = [user.picture_of(graph)]
            wait_until(lambda: pictures.append(user.picture_of(graph)) or pictures[-1] == pictures[-2],
                       "the graph to rest", 10 * PATIENCE)
            return pictures[-1]

        def click_and_look(button, window="Swap Fix"):
            before = resting_curves()
            user.click(button, window=window)
            return wait_until(lambda: (now := resting_curves()) != before and now, f"the effect of {button}",
                              10 * PATIENCE)

        user.see("Selected Frames", "combo box", "Swap Fix")
        click_and_look("Apply Swap")
        click_and_look("Go to the starting frame", MAIN_WINDOW)
        swapped = click_and_look("Find Next >>")
        mended = click_and_look("Apply Swap")
        for button, curves_again in (("Undo", swapped), ("Apply Swap", mended)):
            user.click(button, window="Swap Fix")
            wait_until(lambda: user.picture_of(graph) == curves_again, f"{button} to bring the same curves again",
                       10 * PATIENCE)

    def export(self, folder):
        folder.mkdir()
        for kind in ("bvh", "c3d", "fbx"):
            self.user.choose("File", r"Export\.\.\.")
            self.user.see("Export", "dialog")
            if not self.user.find(rf".*\*\.{kind}\)", "combo box"):
                self.user.click(r".*\(\*\..*\)", "combo box")
                self.user.click(rf".*\*\.{kind}\)", "list item")
            self.user.save("Export", folder / f"walk.{kind}")

    # --- The evening: how true it is ---

    def assert_stream_is_true(self, frames, truths):
        true_bodies = [rigid_body(truth) for truth in truths]
        errors = [body_errors(frame["rigid_bodies"][0], true_bodies) for frame in frames if frame["rigid_bodies"]]
        self.assertGreater(len(errors), len(frames) / 2)
        distance, angle = (root_mean_square(values) for values in zip(*errors))
        self.assertLess(distance, 0.005)
        self.assertLess(angle, 1)

    def assert_export_is_true(self, folder, truths, whole):
        """`whole` tells of each frame whether all cameras took it."""
        _, points = read_c3d(folder / "walk.c3d")
        _, labelled, unlabelled = read_pt3(self.files("*Take_t02.pt3")[0])  # the repairs aren't saved yet
        recorded = {f"{model}_{marker}" if model else marker: samples
                    for (model, marker), samples in (labelled | unlabelled).items()}
        labels = {f"{model}_{marker}" for model, marker in labelled}
        truths = [(places(truth), places(truth, "joints")) for truth in truths]
        all_distances, judged_poses = [], set(range(len(truths)))
        for label, samples in points.items():
            self.assertEqual(len(samples), len(truths), label)
            was_seen = [bool(sample) for sample in recorded[label]]
            was_seen += (len(truths) - len(was_seen)) * [False]
            judged = frames_to_judge(was_seen, whole)
            first = min(frame for frame in judged if samples[frame])
            marker = min(truths[first][0], key=lambda name: math.dist(truths[first][0][name], samples[first]))
            distances = {frame: math.dist(samples[frame], truths[frame][0][marker])
                         for frame in judged if samples[frame]}
            all_distances += distances.values()
            if label in labels:
                judged_poses &= judged
                measured = (distance for frame, distance in distances.items() if was_seen[frame])
                self.assertLess(root_mean_square(measured), 0.005, f"{label} as {marker}")
                # What is filled in of a swinging foot that the other leg hid is a guess.
                self.assertLess(root_mean_square(distances.values()), 0.01, f"{label} as {marker}")
        self.assertLess(root_mean_square(all_distances), 0.005)

        _, poses = read_bvh(folder / "walk.bvh")
        self.assertEqual(len(poses), len(truths))
        worst = max(math.dist(poses[frame][joint], truths[frame][1][true]) for frame in judged_poses
                    for joint, true in KNEES_AND_ELBOWS.items())
        self.assertLess(worst, 0.03)

    def test_a_day_in_the_studio(self):
        self.cameras = self.start_cameras(SCENES / "wand.json")
        program = self.open_program()
        self.choose_cameras()
        self.calibrate()
        self.make_skeleton()
        self.make_rigid_body()
        streamed = self.record_takes()
        self.trajectorize()

        truths = []
        for take, frames in zip(self.files("*.pt2"), streamed):
            monitor = self.start_monitor("--play", take)
            self.assertEqual(monitor.process.wait(10 * PATIENCE), 0, monitor.errors())
            whole_groups = {line["frame"] for line in monitor.lines() if len(line["cameras"]) == 8}
            # Also those that a busy machine has lost: the trajectories have them too.
            numbers = range(monitor.lines()[0]["frame"], monitor.lines()[-1]["frame"] + 1)
            truths = list(true_frames(STUDIO, numbers[0], numbers[-1]).values())
            self.assert_stream_is_true(frames, truths)

        self.play_with_video(numbers)
        self.repair()
        self.export(self.folder / "exported")
        self.assert_export_is_true(self.folder / "exported", truths, [number in whole_groups for number in numbers])
        self.user.click("Save Project", window=MAIN_WINDOW)
        self.user.save("Save Project As", "day")
        self.desktop.wait_for(r"^day\.mcp - ")
        self.quit(program)
        self.cameras.end()

        moved = (self.folder / "Kinetra").rename(self.folder / "moved")
        program = self.open_program(moved / "day.mcp")
        self.user.click("Cancel", window="Select Cameras")
        self.desktop.wait_for(r"^day\.mcp - ")
        self.user.click("Take_t02", "tree item", times=2)  # the trajectories stand below the recordings
        self.export(self.folder / "again")
        self.quit(program)
        for file in (self.folder / "exported").iterdir():
            self.assertTrue((self.folder / "again" / file.name).read_bytes() == file.read_bytes(), file.name)


if __name__ == "__main__":
    run_tests()

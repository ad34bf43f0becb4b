"""A studio that is calibrated anew between its takes, by mouse and keyboard: every take keeps its own calibration, and
the cameras keep the newest one."""

import json
import math
import subprocess

import day_test
import trajectories_test
from camera_road import PATIENCE, PROGRAMS, SMALL_SCENE, CameraRoadTest, environment_in, run_tests, wait_until
from desktop import Desktop
from window_user import MAIN_WINDOW

LOWER = -0.3  # metres


class Recalibration(day_test.Day):
    test_a_day_in_the_studio = None  # the day has its own test

    def setUp(self):
        CameraRoadTest.setUp(self)
        self.prefix, self.environment = PROGRAMS.parent, environment_in(self.folder)
        self.desktop = Desktop()
        self.addCleanup(self.desktop.close)

    def small_scene(self, name, item, **changes):
        """The small scene's cameras before only one of its items."""
        scene = json.loads(SMALL_SCENE.read_text(encoding="utf-8"))
        scene["items"] = [known | {"hidden": False} | changes for known in scene["items"] if known["name"] == item]
        (self.folder / name).write_text(json.dumps(scene), encoding="utf-8")
        return self.folder / name

    def open_prop(self):
        maker = trajectories_test.Trajectories()
        maker.folder = self.folder
        maker.make_model("prop.rgb", self.small_scene("prop.json", "rigid-body"))
        self.user.choose_for("Rigid Bodies", "o")
        self.user.save("Open Data", self.folder / "prop.rgb")
        self.user.see("prop", "tree item", MAIN_WINDOW)

    def set_floor(self, height, calibration):
        """Lays the L there and finishes the wizard."""
        floor = self.small_scene("floor.json", "ground-square", centre=[0, height + 0.053, 0])
        self.cameras.order(f"scene {floor}")
        user = self.user
        user.click("Calibration Wizard", window=MAIN_WINDOW)
        user.go_on("Cameras and Wand")
        user.click("Set Ground Plane Only")
        user.go_on("Capture Volume")
        user.go_on("Camera Preview")
        self.finish_with_floor(calibration)
        self.cameras.order(f"scene {SMALL_SCENE}")

    def record(self):
        """A second or more; returns the take's file."""
        user, before = self.user, set(self.project.parent.glob("*.pt2"))
        recordings = self.folder / ".cache/kinetra/recordings"
        user.click("Capture", "page tab", MAIN_WINDOW)
        user.click("Start", window=MAIN_WINDOW)
        user.click("Record", window=MAIN_WINDOW)
        wait_until(lambda: sum(file.stat().st_size for file in recordings.glob("*")) > 50_000, "a second or so")
        user.click("End Take", window=MAIN_WINDOW)
        take, = wait_until(lambda: set(self.project.parent.glob("*.pt2")) - before, "the take")
        user.click("Stop", window=MAIN_WINDOW)
        return take

    def retitle(self, take, title):
        self.user.choose_for(take, "p")
        self.user.enter("Title:", title, end="Return")
        self.user.see(title, "tree item", MAIN_WINDOW)

    def assert_takes_are_true(self, takes):
        """Has all of them trajectorized and exported; each is {title: (file, floor)}."""
        user, done = self.user, len(list(self.project.parent.glob("*.pt3"))) + len(takes)
        user.click("Edit", "page tab", MAIN_WINDOW)
        user.choose_for("Takes - 2D Data", "t")
        user.click("OK", window="Trajectorize")
        wait_until(lambda: len(list(self.project.parent.glob("*.pt3"))) == done
                   and not user.find("Trajectorize", "dialog"), "the trajectories", 10 * PATIENCE)
        for title, (take, floor) in takes.items():
            exported = self.folder / f"{title}-{done}.c3d"
            user.click(title, "tree item", MAIN_WINDOW, times=2)  # the trajectories stand below the recordings
            user.choose("File", r"Export\.\.\.")
            user.see("Export", "dialog")
            if not user.find(r".*\*\.c3d\)", "combo box"):
                user.click(r".*\(\*\..*\)", "combo box")
                user.click(r".*\*\.c3d\)", "list item")
            user.save("Export", exported)
            self.assert_markers_are_true(exported, take, floor)

    def assert_markers_are_true(self, exported, take, floor):
        monitor = self.start_monitor("--play", take)
        self.assertEqual(monitor.process.wait(10 * PATIENCE), 0, monitor.errors())
        numbers = [line["frame"] for line in monitor.lines()]
        truth = day_test.true_frames(SMALL_SCENE, min(numbers), max(numbers))
        distances = []
        for samples in trajectories_test.read_c3d(exported)[1].values():
            for number, place in zip(numbers, samples, strict=True):
                if place:
                    markers = (marker["position"] for marker in truth[number]["markers"])
                    distances.append(min(math.dist(place, (x, y - floor, z)) for x, y, z in markers))
        self.assertGreater(len(distances), 4 * len(numbers))
        self.assertLess(day_test.root_mean_square(distances), 0.005, exported.name)

    def calibrations(self):
        return {file.name: file.read_bytes() for file in (*self.folder.glob("*.cal"), *self.project.parent.glob("*.cal"))}

    def save_project(self):
        before = self.project.stat().st_ino
        self.user.click("Save Project", window=MAIN_WINDOW)
        wait_until(lambda: self.project.stat().st_ino != before, "the project to be saved")

    def test_every_take_and_the_cameras_keep_their_calibration(self):
        self.cameras = self.start_cameras(SMALL_SCENE)
        made = subprocess.run([PROGRAMS / "scene-project", "--scene", SMALL_SCENE], env=environment_in(self.folder),
                              stdout=subprocess.PIPE, text=True, check=True, timeout=PATIENCE)
        self.project = type(self.folder)(made.stdout.strip())
        program = self.open_program(self.project)
        self.user.click("OK", window="Select Cameras")
        self.open_prop()
        self.user.click("Capture", "page tab", MAIN_WINDOW)
        self.set_floor(0, self.folder / "morning.cal")
        first = self.record()
        self.set_floor(LOWER, self.folder / "noon.cal")
        self.save_project()
        newest = self.calibrations()

        self.user.click("Edit", "page tab", MAIN_WINDOW)
        self.retitle("Take_t01", "First")
        self.assert_takes_are_true({"First": (first, 0)})
        self.save_project()
        self.quit(program)

        program = self.open_program(self.project)
        self.user.click("OK", window="Select Cameras")
        self.assert_takes_are_true({"First": (first, 0)})
        second = self.record()
        self.assert_takes_are_true({"First": (first, 0), "Take_t01": (second, LOWER)})
        self.save_project()
        self.assertEqual(self.calibrations(), newest)
        self.quit(program)
        self.cameras.end()

        program = self.open_program(self.project)
        self.user.click("Cancel", window="Select Cameras")
        self.retitle("Take_t01", "Second")
        self.save_project()
        self.assert_takes_are_true({"First": (first, 0), "Second": (second, LOWER)})
        self.save_project()
        self.assertEqual(self.calibrations(), newest)
        self.quit(program)


if __name__ == "__main__":
    run_tests()

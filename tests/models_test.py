"""Models, from the takes that they are made of to the monitor's lines and the stream, with the real programs."""

import json
import math
import re
import shutil
import subprocess
import sys

from camera_road import (BY_FRAME_ID, FRAME_RATE, PATIENCE, PROGRAMS, ROOT, SMALL_SCENE, CameraRoadTest, environment_in,
                         run_tests, true_frames, wait_for_more, wait_until)
from trajectories_test import write_frames

sys.path.append(str(ROOT / "workstation/streaming/testing"))
from stream_client_for_tests import StreamClient

STUDIO, T_POSE, RIGID_BODY = (SMALL_SCENE.with_name(f"{name}.json") for name in ("studio", "t-pose", "rigid-body"))
LAP = 683  # frames in which the studio's person walks its circle once

# From one bone to the next, and from one of the simulated person's joints to the next.
LIMBS = [((side[0].upper() + upper, side[0].upper() + lower), (f"person/{side}-{start}", f"person/{side}-{end}"))
         for side in ("left", "right")
         for upper, lower, start, end in [("Thigh", "Shin", "hip", "knee"), ("Shin", "Foot", "knee", "ankle"),
                                          ("UArm", "FArm", "shoulder", "elbow"), ("FArm", "Hand", "elbow", "wrist")]]


def by_name(entries):
    return {entry["name"]: entry for entry in entries}


def cosine(a, b):
    return max(-1, min(1, sum(x * y for x, y in zip(a, b)) / math.hypot(*a) / math.hypot(*b)))


def direction(start, end):
    return [b - a for a, b in zip(start["position"], end["position"])]


def degrees_between(rotation, other):
    return 2 * math.degrees(math.acos(abs(cosine(rotation, other))))


def from_stream(position):
    """The stream is in millimetres and right-handed."""
    return [-position[0] / 1000, position[1] / 1000, position[2] / 1000]


def true_body(truth):
    return by_name(truth["bodies"])["rigid-body"]


def limb_errors(line, truth, model):
    """In degrees, by the limb's bone."""
    bones, joints = by_name(line["bodies"]), by_name(truth["joints"])
    return {ours[0]: math.degrees(math.acos(cosine(direction(*(bones[f"{model}_{bone}"] for bone in ours)),
                                                   direction(*(joints[joint] for joint in true)))))
            for ours, true in LIMBS}


def true_labels(frame, truth):
    """For each marker of a streamed frame, the name of the scene's marker at its place; None for one that is lost."""
    return [next((true["name"] for true in truth["markers"] if math.dist(true["position"], position) < 0.001), None)
            for position in map(from_stream, frame["marker_sets"][0]["markers"])]


def is_tracked(line):
    return line["bodies"] and all(bone["tracked"] for bone in line["bodies"])


class ModelsTest(CameraRoadTest):

    def complete(self, *options):
        """Runs ./run to its end; returns its exit status, what it printed and what it reported."""
        done = subprocess.run([ROOT / "run", *options], cwd=self.folder, capture_output=True, text=True, check=False,
                              env=environment_in(self.folder) | {"KINETRA_PROGRAMS": str(PROGRAMS)},
                              timeout=4 * PATIENCE)
        return done.returncode, done.stdout, done.stderr

    def succeed(self, *options):
        status, printed, errors = self.complete(*options)
        self.assertEqual(status, 0, errors)
        return printed

    def play(self, *options):
        return [json.loads(line) for line in self.succeed("--monitor", "--json", "--play", *options).splitlines()]

    def record(self, scene, name, frames=FRAME_RATE // 2, options=()):
        """Returns the numbers of those frames of the take that all cameras took together."""
        cameras = self.start_cameras(scene)
        monitor = self.start_monitor("--record", name, *options)

        def whole_groups():
            return [group for group in monitor.lines() if group["mode"] == BY_FRAME_ID and len(group["cameras"]) == 8]

        groups = wait_for_more(whole_groups, frames, "groups")
        monitor.end()
        cameras.end()
        return {group["frame"] for group in groups}

    def assert_follows_body(self, line, truth, bone, first_rotation=(0, 0, 0, 1)):
        """The first rotation is the true one at which the model was made; the body only turns about the vertical."""
        body, true = by_name(line["bodies"])[bone], true_body(truth)
        self.assertLess(math.dist(body["position"], true["centroid"]), 0.001, f"frame {line['frame']}")
        half_turn = (math.atan2(true["rotation"][1], true["rotation"][3])
                     - math.atan2(first_rotation[1], first_rotation[3]))
        self.assertLess(degrees_between(body["rotation"], [0, math.sin(half_turn), 0, math.cos(half_turn)]), 1,
                        f"frame {line['frame']}")

    def assert_follows_person(self, line, truth, model):
        for limb, degrees in limb_errors(line, truth, model).items():
            self.assertLess(degrees, 5, f"{limb} in frame {line['frame']}")

    def assert_labels_stay(self, names, frames, truth):
        """Each streamed marker is the same one of the scene throughout, and on the side that its name says."""
        centroids = [(true_body(true)["centroid"], true) for true in truth.values()]
        labels = []
        for frame in frames:  # The body never comes to the same place twice, so it tells which frame this is.
            place = from_stream(frame["rigid_bodies"][0]["position"])
            centroid, true = min(centroids, key=lambda entry: math.dist(entry[0], place))
            if math.dist(centroid, place) < 0.001:
                labels.append(true_labels(frame, true))
        self.assertGreater(sum(all(of_frame) for of_frame in labels), len(frames) / 2)
        for name, of_marker in zip(names, zip(*labels), strict=True):
            label, *others = set(of_marker) - {None}
            self.assertEqual(others, [], f"{name} is {label} too")
            if side := re.search("_([LR])[A-Z]", name):
                self.assertIn({"L": "/left-", "R": "/right-"}[side[1]], label, name)

    def assert_refused(self, options, word):
        """One sentence with this word, and nothing in the folder changes."""
        def files():
            return {file.name: file.read_bytes() for file in self.folder.iterdir() if file.is_file()}

        before = files()
        status, _, errors = self.complete(*options)
        self.assertEqual((status, len(errors.splitlines())), (1, 1), f"{options}: {errors}")
        self.assertIn(word, errors)
        self.assertEqual(files(), before, options)


class Models(ModelsTest):

    def test_models_that_are_made_from_takes_follow_the_walk(self):
        self.record(T_POSE, "t-pose.pt2", options=("--calibration", T_POSE))
        self.succeed("--make-model", "t-pose.pt2", "--out", "Anna.skl")
        whole = self.record(RIGID_BODY, "body.pt2")
        self.succeed("--make-model", "body.pt2", "--calibration", STUDIO, "--out", 'a "prop".rgb')
        prop = 'a "prop"_root'
        # The model has the world's axes in the frame that it was made from.
        unturned = min((line for line in self.play("body.pt2", "--calibration", STUDIO, "--model", 'a "prop".rgb')
                        if line["frame"] in whole and is_tracked(line)),
                       key=lambda line: degrees_between(line["bodies"][0]["rotation"], [0, 0, 0, 1]))
        made_from = unturned["frame"]
        first_rotation = true_body(true_frames(RIGID_BODY, made_from, made_from)[made_from])["rotation"]

        # A busy machine would record gaps, which no model can follow.
        truth = true_frames(STUDIO, 0, LAP - 1)
        write_frames(self.folder / "walk.pt2", STUDIO, truth.values(), FRAME_RATE)
        monitor = self.start_monitor("--play", "walk.pt2", "--calibration", STUDIO, "--scene", STUDIO,
                                     "--model", "Anna.skl", "--model", 'a "prop".rgb', "--stream", "unicast")
        with StreamClient(unicast=True) as client:
            client.connect()
            names = by_name(client.descriptions())["All"]["markers"]
            client.patience, frames = 1, []
            while monitor.process.poll() is None:
                try:
                    frames.append(client.frame())
                except TimeoutError:
                    pass
        self.assertEqual(monitor.process.returncode, 0, monitor.errors())

        self.assertEqual({len(line["bodies"]) for line in monitor.lines()}, {25})
        lines = [line for line in monitor.lines() if line["frame"] in truth and is_tracked(line)]
        self.assertGreater(len(lines), 0.9 * len(truth))
        for line in lines:
            self.assert_follows_person(line, truth[line["frame"]], "Anna")
            self.assert_follows_body(line, truth[line["frame"]], prop, first_rotation)
        self.assert_labels_stay(names, frames, truth)

    def test_the_default_scenes_own_models_are_followed_and_streamed_live(self):
        cameras = self.start_cameras()
        monitor = self.start_monitor("--scene", STUDIO, "--stream")

        def tracked_lines():
            return [line for line in monitor.lines() if line["mode"] == BY_FRAME_ID and is_tracked(line)]

        wait_until(lambda: len(tracked_lines()) >= FRAME_RATE // 4, "the models to be found")
        with StreamClient() as client:
            client.connect()
            descriptions = client.descriptions()
            frames = [client.frame() for _ in range(FRAME_RATE // 2)]
        seen = len(monitor.lines())
        wait_until(lambda: len(monitor.lines()) > seen, "a further group")
        monitor.process.terminate()  # It prints the groups that it is behind.
        self.assertEqual(monitor.process.wait(4 * PATIENCE), 0, monitor.errors())

        self.assertCountEqual([entry["type"] for entry in descriptions], ["marker set", "skeleton", "rigid body"])
        for frame in frames:
            self.assertEqual((len(frame["rigid_bodies"]), len(frame["skeletons"][0]["bones"])), (1, 24))
        lines = [line for line in tracked_lines() if len(line["cameras"]) == 8]
        truth = cameras.truth_of(lines)
        for line in lines:
            self.assert_follows_body(line, truth[line["frame"]], "rigid-body_root")
        # A slow machine leaves frames out, and after such a jump a limb may take a frame to be found again.
        worst_limbs = sorted(max(limb_errors(line, truth[line["frame"]], "person").values()) for line in lines)
        self.assertLess(worst_limbs[len(lines) // 2], 5)

    def test_models_are_lost_in_an_empty_room_and_found_when_they_return(self):
        (self.folder / "empty.json").write_text(json.dumps(json.loads(STUDIO.read_text()) | {"items": []}))
        cameras = self.start_cameras()
        monitor = self.start_monitor("--scene", STUDIO)

        def is_lost(line):
            return line["bodies"] and not any(bone["tracked"] for bone in line["bodies"])

        for scene, is_so in [(STUDIO, is_tracked), (self.folder / "empty.json", is_lost), (STUDIO, is_tracked)]:
            cameras.order(f"scene {scene}")
            seen = len(monitor.lines())
            wait_until(lambda: any(map(is_so, monitor.lines()[seen:])), f"{is_so.__name__} in {scene.name}")

    def test_only_the_default_scene_brings_models_and_the_figures_tell_of_them(self):
        self.record(RIGID_BODY, "body.pt2", options=("--calibration", RIGID_BODY))
        self.assertFalse(any("bodies" in line for line in self.play("body.pt2", "--scene", RIGID_BODY)))
        shutil.copy(STUDIO, self.folder / "copy.json")
        self.assertRegex(self.succeed("--monitor", "--play", "body.pt2", "--scene", "copy.json"),
                         r"Models: person lost, rigid-body \d+% tracked\n")

    def test_what_cannot_be_done_is_said_in_one_sentence_and_changes_no_file(self):
        self.record(RIGID_BODY, "body.pt2")
        calibrated = ("body.pt2", "--calibration", STUDIO)
        self.succeed("--make-model", *calibrated, "--out", "old.rgb")
        model = (self.folder / "old.rgb").read_bytes()
        (self.folder / "cut.rgb").write_bytes(model[:-5])
        for name in ("old.skl", "old.txt"):
            (self.folder / name).write_bytes(model)
        self.record(STUDIO, "walk.pt2")
        scene = json.loads(STUDIO.read_text())
        scene["items"] = [item for item in scene["items"] if "person" in item]
        (self.folder / "alone.json").write_text(json.dumps(scene))
        self.record(self.folder / "alone.json", "alone.pt2")

        for options, word in [
            (("--make-model", "missing.pt2", "--out", "old.rgb"), "missing.pt2"),
            (("--make-model", "body.pt2", "--out", "old.rgb"), "no calibration"),
            (("--make-model", *calibrated, "--out", "old.txt"), "old.txt"),
            (("--make-model", *calibrated, "--out", "old.skl"), "no T-pose"),
            (("--make-model", "walk.pt2", "--calibration", STUDIO, "--out", "old.skl"), "no T-pose"),
            (("--make-model", "alone.pt2", "--calibration", STUDIO, "--out", "old.skl"), "no T-pose (Can Not Find"),
            (("--make-model", *calibrated, "--out", "missing/new.rgb"), "new.rgb"),
            (("--monitor", "--play", *calibrated, "--model", "cut.rgb"), "cut.rgb"),
            (("--monitor", "--play", *calibrated, "--model", "walk.pt2"), "walk.pt2"),
            (("--monitor", "--play", "body.pt2", "--model", "old.rgb"), "calibration"),
            (("--monitor", "--model", "missing.skl"), "missing.skl"),
        ]:
            with self.subTest(options):
                self.assert_refused(options, word)


if __name__ == "__main__":
    run_tests()

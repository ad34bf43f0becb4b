"""From 2D takes to trajectories and their exports, with the real programs and readers of the tests' own.

The takes are written here from what the simulated cameras would see, so no test waits for a recording.
"""

import json
import math
import re
import struct
import subprocess
import sys

from camera_road import FRAME_RATE, PATIENCE, PROGRAMS, ROOT, CameraRoadTest, environment_in, run_tests
from fbx_reader import SCENE, Fbx

sys.path.insert(0, str(ROOT / "workstation/data/testing"))
import c3d_format_for_tests as c3d
import take_2d_format_for_tests as take_2d
import take_3d_format_for_tests as take_3d

SCENES = ROOT / "tools/simulated-cameras/scenes"
STUDIO = SCENES / "studio.json"
JOINTS = ("Hip Ab Chest Neck Head LShoulder LUArm LFArm LHand RShoulder RUArm RFArm RHand "
          "LThigh LShin LFoot RThigh RShin RFoot").split()
KNEES_AND_ELBOWS = {"LShin": "person/left-knee", "RShin": "person/right-knee",
                    "LFArm": "person/left-elbow", "RFArm": "person/right-elbow"}


def read_pt3(path):
    """The rate, the labelled and the unlabelled tracks: {(model, marker): [(x, y, z, cameras) or None, ...]}."""
    source = take_2d.Reader(path.read_bytes())
    assert source.get("4si") == (b"KPT3", 8)
    source.string(), source.string()
    _, rate, track_count, _ = source.get("fiii")

    def read_tracks(count):
        tracks = (take_3d.read_track(source) for _ in range(count))
        return {(model, marker): [sample and sample[1:] for sample in samples]
                for _, marker, model, samples, _ in tracks}

    labelled = read_tracks(track_count)
    for _ in range(source.get("i")):
        source.get("fff")
    return rate, labelled, read_tracks(source.get("i"))


def read_c3d(path):
    """The rate and the tracks, in the workstation's metres and axes: {label: [(x, y, z) or None, ...]}."""
    data = path.read_bytes()
    parameters, start = c3d.read_parameters(data, data[0])
    labels = [label.rstrip(" \0") for label in c3d.read_labels(parameters)]
    size = 16 * len(labels) * parameters["POINT:FRAMES"][1][0]
    points = [(x / 1000, z / 1000, y / 1000) if residual >= 0 else None
              for x, y, z, residual in struct.iter_unpack("<4f", data[start:start + size])]
    return parameters["POINT:RATE"][1][0], {label: points[i::len(labels)] for i, label in enumerate(labels)}


def turned(vector, channel, degrees):
    first, second = {"X": (1, 2), "Y": (2, 0), "Z": (0, 1)}[channel[0]]
    cosine, sine = math.cos(math.radians(degrees)), math.sin(math.radians(degrees))
    result = list(vector)
    result[first] = cosine * vector[first] - sine * vector[second]
    result[second] = sine * vector[first] + cosine * vector[second]
    return result


def read_bvh(path):
    """The seconds between frames, and for each frame {joint: (x, y, z)} in the workstation's metres and axes."""
    hierarchy, motion = path.read_text(encoding="utf-8").split("MOTION\n")
    joints, chain = {}, []
    for key, *words in map(str.split, hierarchy.splitlines()):
        if key in ("ROOT", "JOINT", "End"):
            chain.append({})
            if key != "End":
                joints[words[0]] = list(chain)
        elif key == "OFFSET":
            chain[-1]["offset"] = [float(word) for word in words]
        elif key == "CHANNELS":
            chain[-1]["channels"] = words[1:]
        elif key == "}":
            chain.pop()

    def place(chain):
        point = [0, 0, 0]
        for joint in reversed(chain):
            for channel, value in reversed(joint["values"].items()):
                if channel.endswith("rotation"):
                    point = turned(point, channel, value)
            point = [part + offset + joint["values"].get(axis + "position", 0)
                     for part, offset, axis in zip(point, joint["offset"], "XYZ")]
        return -point[0] / 100, point[1] / 100, point[2] / 100

    count, step, *lines = motion.splitlines()
    assert count == f"Frames: {len(lines)}"
    frames = []
    for line in lines:
        values = map(float, line.split())
        for *_, joint in joints.values():
            joint["values"] = {channel: next(values) for channel in joint["channels"]}
        assert next(values, None) is None, "more values than channels"
        frames.append({name: place(chain) for name, chain in joints.items()})
    return float(step.removeprefix("Frame Time:")), frames


def fbx_place(fbx, take, null, key):
    """Where a null is at one of its keys, in the workstation's metres and axes."""
    point = [0, 0, 0]
    while null != SCENE:
        for axis in "ZXY":
            point = turned(point, axis, fbx.value(take, null, "R", axis, key))
        point = [part + fbx.value(take, null, "T", axis, key) for part, axis in zip(point, "XYZ")]
        null = fbx.parent_of(null)
    return -point[0] / 100, point[1] / 100, point[2] / 100


def places(frame, kind="markers"):
    return {entry["name"]: entry["position"] for entry in frame[kind]}


class Trajectories(CameraRoadTest):

    def run_program(self, name, *options):
        return subprocess.run([PROGRAMS / name, *options], cwd=self.folder, env=environment_in(self.folder),
                              capture_output=True, text=True, timeout=4 * PATIENCE)

    def succeed(self, name, *options):
        result = self.run_program(name, *options)
        self.assertEqual(result.returncode, 0, result.stderr)
        return result.stdout

    def write_take(self, name, scene, frame_count):
        """A take without calibration; returns the truth of its frames."""
        printed = self.succeed("simulated-cameras", "--scene", scene, "--print-frame", f"0-{frame_count - 1}")
        truth = [json.loads(line) for line in printed.splitlines()]
        cameras = [(camera["serial"], number, camera["width"], camera["height"])
                   for number, camera in enumerate(json.loads(scene.read_text(encoding="utf-8"))["cameras"], 1)]
        frames = []
        for number, frame in enumerate(truth):
            time = number / FRAME_RATE
            slots = [(time, number, [(i, c["x"], c["y"], c["area"]) for i, c in enumerate(camera["centroids"], 1)])
                     for camera in frame.pop("cameras")]
            frames.append((time, None, slots))
        (self.folder / name).write_bytes(take_2d.write_take(9, "walk", "", 1, time, cameras, FRAME_RATE, frames))
        return truth

    def make_model(self, name, scene):
        self.write_take("model.pt2", scene, 10)
        self.succeed("make-model", "model.pt2", "--calibration", scene, "--out", name)

    def write_scene(self, name, items):
        scene = json.loads(STUDIO.read_text(encoding="utf-8")) | {"items": items}
        (self.folder / name).write_text(json.dumps(scene), encoding="utf-8")
        return self.folder / name

    def assert_follow_the_truth(self, tracks, truth):
        """Each track stays within 2 mm RMS of one true marker, all the way. Returns {track: marker}."""
        truth = [places(frame) for frame in truth]
        followed = {}
        for name, samples in tracks.items():
            self.assertEqual(len(samples), len(truth), name)
            seen = [(sample[:3], true) for sample, true in zip(samples, truth) if sample]
            self.assertGreater(len(seen), 0.9 * len(truth), name)
            position, true = seen[0]
            marker = followed[name] = min(true, key=lambda marker: math.dist(true[marker], position))
            squares = [math.dist(position, true[marker]) ** 2 for position, true in seen]
            self.assertLess(math.sqrt(sum(squares) / len(squares)), 0.002, f"{name} as {marker}")
        self.assertEqual(len(set(followed.values())), len(tracks))
        return followed

    def test_ten_seconds_of_the_studio_in_every_format(self):
        self.make_model("person.skl", SCENES / "t-pose.json")
        self.make_model("prop.rgb", SCENES / "rigid-body.json")
        (self.folder / "takes").mkdir()
        truth = self.write_take("takes/walk.pt2", STUDIO, 10 * FRAME_RATE)
        self.succeed("trajectorize", "takes/walk.pt2", "--calibration", STUDIO, "--model", "prop.rgb",
                     "--model", "person.skl", "--out", "walk.pt3", "--out", "walk.c3d", "--out", "walk.bvh")
        self.assertEqual([path.name for path in (self.folder / "takes").iterdir()], ["walk.pt2"])

        rate, labelled, unlabelled = read_pt3(self.folder / "walk.pt3")
        self.assertEqual((rate, len(labelled)), (FRAME_RATE, 40))
        for (model, _), marker in self.assert_follow_the_truth(labelled, truth).items():
            self.assertEqual(marker.split("/")[0], {"person": "person", "prop": "rigid-body"}[model])
        self.assertGreaterEqual(len(unlabelled), len(truth[0]["markers"]) - 40)

        rate, points = read_c3d(self.folder / "walk.c3d")
        labels = [f"{model}_{marker}" for model, marker in labelled]
        self.assertEqual((rate, list(points)), (FRAME_RATE, labels + [marker for _, marker in unlabelled]))
        self.assert_follow_the_truth({label: points[label] for label in labels}, truth)

        step, poses = read_bvh(self.folder / "walk.bvh")
        self.assertAlmostEqual(step, 1 / FRAME_RATE)
        self.assertEqual((list(poses[0]), len(poses)), (JOINTS, len(truth)))
        for number, (pose, frame) in enumerate(zip(poses, truth)):
            for joint, true in KNEES_AND_ELBOWS.items():
                self.assertLess(math.dist(pose[joint], places(frame, "joints")[true]), 0.02, f"{joint} at {number}")

        info = subprocess.run(["assimp", "info", "walk.bvh"], cwd=self.folder, capture_output=True, text=True,
                              check=True).stdout
        self.assertRegex(info, rf"Animation Channels: +{len(JOINTS)}\n")
        self.assertEqual([joint for joint in JOINTS if re.search(rf"\b{joint}\b", info)], JOINTS)
        subprocess.run(["assimp", "dump", "walk.bvh", "walk.assxml"], cwd=self.folder, capture_output=True, check=True)
        keys = re.findall(r'<RotationKeyList num="(\d+)"', (self.folder / "walk.assxml").read_text(encoding="utf-8"))
        self.assertEqual(keys, [str(len(truth))] * len(JOINTS))

    def test_the_nulls_of_an_fbx_file_walk_as_the_tracked_person(self):
        self.make_model("person.skl", SCENES / "t-pose.json")
        self.write_take("walk.pt2", STUDIO, FRAME_RATE + 1)
        self.succeed("trajectorize", "walk.pt2", "--calibration", STUDIO, "--model", "person.skl",
                     "--out", "walk.fbx", "--out", "walk.bvh")
        fbx = Fbx.read(self.folder / "walk.fbx")
        self.assertEqual(sum(connection[0] == "OP" for connection in fbx.connections), 36, "markers on the actor")
        self.assertEqual(len(fbx.curve("walk", "Model::person:HipNull", "T", "X")), 100)
        _, poses = read_bvh(self.folder / "walk.bvh")
        for key in range(0, 100, 5):  # where the two rates meet
            for joint, tracked in poses[key * FRAME_RATE // 100].items():
                place = fbx_place(fbx, "walk", f"Model::person:{joint}Null", key)
                self.assertLess(math.dist(place, tracked), 0.001, f"{joint} at {key}")

    def test_two_people_keep_their_labels_and_only_strays_stay_unlabelled(self):
        people = [{"name": "tall", "person": "walk", "height": 1.8, "centre": [0, 0, 0], "circle": 1.6, "laps": 8,
                   "strides": 56},
                  {"name": "short", "person": "walk", "height": 1.6, "centre": [0, 0, 0], "circle": 0.7, "laps": 13,
                   "strides": 48}]
        strays = [{"name": f"stray-{i}", "markers": [[0, 0, 0]], "centre": centre}
                  for i, centre in enumerate([[2.3, 0.4, 0.6], [0, 0.3, 0]])]
        for person in people:
            self.make_model(person["name"] + ".skl", self.write_scene("alone.json", [person | {"person": "t-pose"}]))
        scene = self.write_scene("pair.json", people + strays)
        truth = self.write_take("pair.pt2", scene, 1000)
        self.succeed("trajectorize", "pair.pt2", "--calibration", scene, "--model", "tall.skl", "--model", "short.skl",
                     "--out", "pair.pt3")

        _, labelled, unlabelled = read_pt3(self.folder / "pair.pt3")
        self.assertEqual(len(labelled), 72)
        for (model, _), marker in self.assert_follow_the_truth(labelled, truth).items():
            self.assertEqual(marker.split("/")[0], model)
        self.assertEqual(sorted(self.assert_follow_the_truth(unlabelled, truth).values()), ["stray-0/1", "stray-1/1"])

    def test_what_fails_is_said_in_one_sentence_and_leaves_older_files(self):
        self.make_model("person.skl", SCENES / "t-pose.json")
        self.make_model("prop.rgb", SCENES / "rigid-body.json")
        self.write_take("prop.pt2", SCENES / "rigid-body.json", 20)
        (self.folder / "cut.skl").write_bytes((self.folder / "person.skl").read_bytes()[:500])
        older = [self.folder / name for name in ("old.pt3", "old.bvh", "old.txt")]
        for path in older:
            path.write_bytes(b"older")
        files = set(self.folder.glob("[!.]*"))

        take = ["prop.pt2", "--calibration", STUDIO]
        for options, words in [(["missing.pt2"], "missing.pt2"),
                               (["prop.pt2"], "calibration"),
                               ([*take, "--model", "cut.skl"], "cut.skl"),
                               ([*take, "--out", "old.txt"], "old.txt"),
                               ([*take, "--model", "prop.rgb", "--out", "old.bvh"], "needs a skeleton"),
                               ([*take, "--model", "person.skl", "--out", "old.bvh"], "wasn't found"),
                               ([*take, "--out", "nowhere/new.c3d"], "nowhere")]:
            with self.subTest(words):
                result = self.run_program("trajectorize", "--out", "old.pt3", *options)
                self.assertEqual(result.returncode, 1)
                self.assertRegex(result.stderr, rf"\A.*{words}.*\.\n\Z")
                self.assertEqual({path.read_bytes() for path in older}, {b"older"})
                self.assertEqual(set(self.folder.glob("[!.]*")), files)


if __name__ == "__main__":
    run_tests()

"""From 2D takes to trajectories and their exports, with the real programs and readers of the tests' own.

The takes are written here from what the simulated cameras would see, so no test waits for a recording.
"""

import collections
import json
import math
import re
import struct
import subprocess
import sys

from camera_road import (FRAME_RATE, PATIENCE, PROGRAMS, ROOT, CameraRoadTest, Program, environment_in, run_tests,
                         wait_until)
from fbx_reader import SCENE, Fbx

sys.path.insert(0, str(ROOT / "workstation/data/testing"))
import c3d_format_for_tests as c3d
import take_2d_format_for_tests as take_2d
import take_3d_format_for_tests as take_3d

sys.path.insert(0, str(ROOT / "workstation/streaming/testing"))
from stream_client_for_tests import StreamClient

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


def read_bvh(path, half_way=False):
    """The seconds between frames, and for each frame {joint: (x, y, z)} in the workstation's metres and axes; or for
    each pair of frames how the joints stand half-way between them, when a program goes straight from value to value."""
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
    rows = [[float(word) for word in line.split()] for line in lines]
    if half_way:
        rows = [[(a + b) / 2 for a, b in zip(*pair)] for pair in zip(rows, rows[1:])]
    frames = []
    for values in map(iter, rows):
        for *_, joint in joints.values():
            joint["values"] = {channel: next(values) for channel in joint["channels"]}
        assert next(values, None) is None, "more values than channels"
        frames.append({name: place(chain) for name, chain in joints.items()})
    return float(step.removeprefix("Frame Time:")), frames


def fbx_place(fbx, take, null, time):
    """Where a null is at a time, in the workstation's metres and axes."""
    point = [0, 0, 0]
    while null != SCENE:
        for axis in "ZXY":
            point = turned(point, axis, fbx.value(take, null, "R", axis, time))
        point = [part + fbx.value(take, null, "T", axis, time) for part, axis in zip(point, "XYZ")]
        null = fbx.parent_of(null)
    return -point[0] / 100, point[1] / 100, point[2] / 100


def places(frame, kind="markers"):
    return {entry["name"]: entry["position"] for entry in frame[kind]}


def write_frames(path, scene, truth, rate):
    """A take without calibration, of what the scene's cameras see in these frames."""
    cameras = [(camera["serial"], number, camera["width"], camera["height"])
               for number, camera in enumerate(json.loads(scene.read_text(encoding="utf-8"))["cameras"], 1)]
    frames = []
    for number, frame in enumerate(truth):
        time = number / rate
        slots = [(time, number, [(i, c["x"], c["y"], c["area"]) for i, c in enumerate(camera["centroids"], 1)])
                 for camera in frame["cameras"]]
        frames.append((time, None, slots))
    duration = frames[-1][0] if frames else 0
    path.write_bytes(take_2d.write_take(9, "walk", "", 1, duration, cameras, rate, frames))


def write_character(path):
    """One with a single bone and no mesh, whom nobody leads."""
    def text(words):
        return b"\xff\xfe\xff" + bytes([len(words)]) + words.encode("utf-16-le")

    upright = (0, 0, 0, 0, 0, 0, 1)
    path.write_bytes(b"KSKL" + struct.pack("<i", 8) + 2 * text("") + struct.pack("<3i", 1, 14, 1) + text("Hero") +
                     text("") + struct.pack("<3f2i", 1, 1, 1, 1, 1) + text("Hip") +
                     struct.pack("<i11f3i22fi", 0, *upright, 0, 0, 0, 0, -1, -1, 0, *upright, 1, 1, 1,
                                 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1))


class Trajectories(CameraRoadTest):

    def run_program(self, name, *options):
        return subprocess.run([PROGRAMS / name, *options], cwd=self.folder, env=environment_in(self.folder),
                              capture_output=True, text=True, timeout=4 * PATIENCE)

    def succeed(self, name, *options):
        result = self.run_program(name, *options)
        self.assertEqual(result.returncode, 0, result.stderr)
        return result.stdout

    def truth_of(self, scene, frame_count):
        printed = self.succeed("simulated-cameras", "--scene", scene, "--print-frame", f"0-{frame_count - 1}")
        return [json.loads(line) for line in printed.splitlines()]

    def write_take(self, name, scene, frame_count):
        """A take without calibration; returns the truth of its frames."""
        truth = self.truth_of(scene, frame_count)
        write_frames(self.folder / name, scene, truth, FRAME_RATE)
        return truth

    def make_model(self, name, scene):
        self.write_take("model.pt2", scene, 10)
        self.succeed("make-model", "model.pt2", "--calibration", scene, "--out", name)

    def write_scene(self, name, items, loop=8192):
        scene = json.loads(STUDIO.read_text(encoding="utf-8")) | {"items": items, "loop": loop, "see_through": True}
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
        # It understands every line, but nothing from before 2011.
        opinion = subprocess.run(["assimp", "info", "walk.fbx"], cwd=self.folder, capture_output=True, text=True)
        self.assertIn("FBX-DOM unsupported, old format version", opinion.stdout + opinion.stderr)
        _, poses = read_bvh(self.folder / "walk.bvh")
        self.assertEqual(len(fbx.curve("walk", "Model::person:HipNull", "T", "X")), len(poses))
        for number in range(0, len(poses), 5):
            for joint, tracked in poses[number].items():
                place = fbx_place(fbx, "walk", f"Model::person:{joint}Null", number / FRAME_RATE)
                self.assertLess(math.dist(place, tracked), 0.001, f"{joint} at {number}")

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

    def assert_within_a_millimetre(self, distances, what):
        """Of the truth. Half-way between two frames that goes for all together: where a foot hits the floor, no
        reader of frames can know what lies between them."""
        self.assertGreater(len(distances), 100, what)
        self.assertLess(math.sqrt(sum(distance ** 2 for distance in distances) / len(distances)), 0.001, what)
        if "half-way" not in what:
            self.assertLess(max(distances), 0.001, what)

    def stream_of(self, take, scene, models):
        """What a client of the monitor gets while the take is played: the descriptions, the rate, and the frames by
        number. A busy machine leaves frames out, and may lose a model for a moment, which then isn't streamed."""
        player = Program(self.folder, "monitor", "--play", take, "--calibration", scene, *models,
                         "--stream", "unicast", "--pause-markers", "--pause-bodies")
        frames = {}
        with StreamClient(unicast=True) as client:
            client.connect()
            descriptions = client.descriptions()
            rate = client.named_value("FrameRate")
            client.patience = 1
            try:
                while frame := client.frame():
                    frames[frame["number"]] = frame
            except TimeoutError:
                pass
        wait_until(lambda: player.process.poll() is not None, "the end of the take")
        player.end()
        return descriptions, rate, frames

    def test_exports_and_stream_agree_with_the_truth_at_every_rate(self):
        people = [{"name": "tall", "person": "walk", "height": 1.8, "centre": [0, 0, 0], "circle": 1.6, "laps": 8,
                   "strides": 56},
                  {"name": "short", "person": "walk", "height": 1.6, "centre": [0, 0, 0], "circle": 0.7, "laps": 13,
                   "strides": 48}]
        prop = {"name": "prop", "markers": [[0, 0, 0], [0.12, 0, 0], [0, 0.02, 0.17], [-0.06, 0.09, 0.05]],
                "centre": [0, 2.2, 0], "reach": [0.3, 0.1, 0.3], "cycles": [30, 50, 40], "turns": [0, 40, 0]}
        for person in people:
            self.make_model(person["name"] + ".skl", self.write_scene("alone.json", [person | {"person": "t-pose"}]))
        still = prop | {"centre": [0, 1, 0], "cycles": [0, 0, 0], "turns": [0, 0, 0]}
        self.make_model("prop.rgb", self.write_scene("alone.json", [still]))
        models = ["--model", "tall.skl", "--model", "short.skl", "--model", "prop.rgb"]

        # The slower takes show the same motion as the last, so its skeletons say what lies between their frames.
        finer = {}
        for rate, loop in [(240, 16384), (120, 8192), (60, 4096), (100, 8192)]:
            with self.subTest(rate=rate):
                finer = self.check_take(rate, loop, [*people, prop], models, finer)

    @staticmethod
    def missing(rate):
        """The frames without the second person: a single one, and a second."""
        return {rate // 4, *range(rate // 2, rate // 2 + rate)}

    def check_take(self, rate, loop, items, models, finer):
        """Returns how the skeletons move."""
        frame_count = 2 * rate + 1
        scene = self.write_scene("scene.json", items, loop)
        absent = self.write_scene("absent.json", [items[0], items[1] | {"hidden": True}, items[2]], loop)
        whole, lonely = self.truth_of(scene, frame_count), self.truth_of(absent, frame_count)
        missing = self.missing(rate)
        write_frames(self.folder / "take.pt2", scene,
                     [(lonely if number in missing else whole)[number] for number in range(frame_count)], rate)
        self.succeed("trajectorize", "take.pt2", "--calibration", scene, *models,
                     *(word for kind in ("pt3", "c3d", "fbx", "bvh") for word in ("--out", f"take.{kind}")))

        # With a frame half-way between each two.
        truth = self.truth_of(self.write_scene("fine.json", items, 2 * loop), 2 * frame_count)
        truth = [places(frame) for frame in truth]
        fbx = Fbx.read(self.folder / "take.fbx")
        distances = collections.defaultdict(list)
        marker_of = self.compare_markers(rate, fbx, truth, distances)
        skeletons = self.compare_joints(rate, fbx, finer if rate != 100 else {}, distances)
        self.compare_stream(rate, self.stream_of("take.pt2", scene, models), truth, marker_of, skeletons, distances)
        for what, values in distances.items():
            self.assert_within_a_millimetre(values, what)
        return skeletons

    def compare_markers(self, rate, fbx, truth, distances):
        """Returns which true marker each trajectory is."""
        _, tracks, _ = read_pt3(self.folder / "take.pt3")
        c3d_rate, points = read_c3d(self.folder / "take.c3d")
        self.assertEqual((c3d_rate, len(tracks)), (rate, 76))
        marker_of = {}
        for (model, name), samples in tracks.items():
            marker = marker_of[f"{model}:{name}"] = min(
                truth[0], key=lambda marker, start=samples[0][:3]: math.dist(truth[0][marker], start))
            null = f"Model::C3D:{model}_{name}"
            keys = {round(time * rate) for time, _ in fbx.curve("walk", null, "T", "X")}

            def in_fbx(time, null=null):
                x, y, z = (fbx.value("walk", null, "T", axis, time) for axis in "XYZ")
                return -x / 100, y / 100, z / 100

            gaps = self.missing(rate) if model == "short" else set()
            for kind, expected_gaps, found in [
                    ("pt3", gaps, [sample and sample[:3] for sample in samples]),
                    ("c3d", gaps - {rate // 4}, points[f"{model}_{name}"]),
                    ("fbx", gaps, [in_fbx(i / rate) if i in keys else None for i in range(len(samples))])]:
                self.assertEqual({i for i, place in enumerate(found) if not place}, expected_gaps, f"{name} in {kind}")
                for i, (place, following) in enumerate(zip(found, [*found[1:], None])):
                    if place:
                        distances[kind].append(math.dist(place, truth[2 * i][marker]))
                    if place and following:
                        middle = (in_fbx((i + 0.5) / rate) if kind == "fbx" else
                                  [(a + b) / 2 for a, b in zip(place, following)])
                        distances[f"{kind} half-way"].append(math.dist(middle, truth[2 * i + 1][marker]))
        return marker_of

    def compare_joints(self, rate, fbx, finer, distances):
        skeletons = {}
        for model, file in [("tall", "take.bvh"), ("short", "take_short.bvh")]:
            step, poses = read_bvh(self.folder / file)
            self.assertAlmostEqual(step, 1 / rate)
            _, between = read_bvh(self.folder / file, half_way=True)
            for i in range(0, len(between), 3):
                if model == "short" and {i, i + 1} & self.missing(rate):
                    continue
                for joint, place in poses[i].items():
                    null = f"Model::{model}:{joint}Null"
                    distances["nulls"].append(math.dist(fbx_place(fbx, "walk", null, i / rate), place))
                    if finer:
                        true = finer[model][2 * i + 1][joint]
                        null_place = fbx_place(fbx, "walk", null, (i + 0.5) / rate)
                        distances["joints half-way"].append(math.dist(between[i][joint], true))
                        distances["nulls half-way"].append(math.dist(null_place, true))
            skeletons[model] = poses
        return skeletons

    def compare_stream(self, rate, stream, truth, marker_of, skeletons, distances):
        descriptions, streamed_rate, frames = stream
        self.assertEqual(streamed_rate, rate)
        names = [name for entry in descriptions if entry["type"] == "marker set" for name in entry["markers"]]
        bones = {bone["id"]: bone["name"].split("_", 1) for entry in descriptions if entry["type"] == "skeleton"
                 for bone in entry["bones"]}

        def distance(place, true):
            x, y, z = place
            return math.dist((-x / 1000, y / 1000, z / 1000), true)

        markers = {number: sum((one["markers"] for one in frame["marker_sets"]), [])
                   for number, frame in frames.items()}
        whole = {number: positions for number, positions in markers.items() if len(positions) == len(names)}
        self.assertFalse(whole.keys() & self.missing(rate), "who isn't there isn't streamed")
        for number, positions in whole.items():
            distances["streamed markers"] += [distance(place, truth[2 * number][marker_of[name]])
                                              for name, place in zip(names, positions)]
        for number, frame in frames.items():
            for bone in (bone for skeleton in frame["skeletons"] for bone in skeleton["bones"]):
                model, joint = bones[bone["id"]]
                if joint in JOINTS:
                    distances["streamed joints"].append(distance(bone["position"], skeletons[model][number][joint]))

    def test_what_fails_is_said_in_one_sentence_and_leaves_older_files(self):
        self.make_model("person.skl", SCENES / "t-pose.json")
        self.make_model("prop.rgb", SCENES / "rigid-body.json")
        self.write_take("prop.pt2", SCENES / "rigid-body.json", 20)
        (self.folder / "cut.skl").write_bytes((self.folder / "person.skl").read_bytes()[:500])
        write_character(self.folder / "hero.skl")
        write_frames(self.folder / "empty.pt2", STUDIO, [], FRAME_RATE)
        older = [self.folder / name for name in ("old.pt3", "old.bvh", "old.txt")]
        for path in older:
            path.write_bytes(b"older")
        files = set(self.folder.glob("[!.]*"))

        take = ["prop.pt2", "--calibration", STUDIO]
        for options, words in [(["missing.pt2"], "missing.pt2"),
                               (["prop.pt2"], "calibration"),
                               (["prop.pt2", "--calibration", "person.skl"], "person.skl.* is no calibration"),
                               (["empty.pt2", "--calibration", STUDIO], "no frames"),
                               ([*take, "--model", "cut.skl"], "cut.skl"),
                               ([*take, "--out", "old.txt"], "old.txt"),
                               ([*take, "--model", "prop.rgb", "--out", "old.bvh"], "needs a skeleton"),
                               ([*take, "--model", "hero.skl", "--out", "old.bvh"], "needs a skeleton"),
                               ([*take, "--out", "nowhere/new.c3d"], "nowhere")]:
            with self.subTest(words):
                result = self.run_program("trajectorize", "--out", "old.pt3", *options)
                self.assertEqual(result.returncode, 1)
                self.assertRegex(result.stderr, rf"\A.*{words}.*\.\n\Z")
                self.assertEqual({path.read_bytes() for path in older}, {b"older"})
                self.assertEqual(set(self.folder.glob("[!.]*")), files)

    def test_one_file_that_cannot_be_written_does_not_cost_the_others(self):
        self.make_model("person.skl", SCENES / "t-pose.json")
        self.write_take("prop.pt2", SCENES / "rigid-body.json", 20)
        (self.folder / "take.bvh").write_bytes(b"older")
        result = self.run_program("trajectorize", "prop.pt2", "--calibration", STUDIO, "--model", "person.skl",
                                  "--out", "take.bvh", "--out", "take.pt3", "--out", "take.c3d")
        self.assertEqual(result.returncode, 1)
        self.assertRegex(result.stderr, r"take\.bvh: .*wasn't found")
        self.assertEqual((self.folder / "take.bvh").read_bytes(), b"older")
        self.assertEqual(len(read_pt3(self.folder / "take.pt3")[1]), 36)
        read_c3d(self.folder / "take.c3d")

        result = self.run_program("trajectorize", "prop.pt2", "--calibration", STUDIO, "--model", "person.skl",
                                  "--out", "take.pt3")
        self.assertEqual(result.returncode, 1, "a model that was never found")
        self.assertIn("found in 0 of 20 frames", result.stderr)


if __name__ == "__main__":
    run_tests()

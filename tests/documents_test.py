"""Whether the programs write what docs/file-formats.md says."""

import ctypes
import json
import math
import re
import struct
import subprocess
import sys
import time

from camera_road import PATIENCE, PROGRAMS, ROOT, CameraRoadTest, Program, environment_in, run_tests, wait_until
from desktop import Desktop
from fbx_reader import Fbx
from file_reader import (PAGE, CameraSlots, Content, Model, in_world, numbers_of, read_calibration,
                         read_greyscale_take, read_names_of_video_cameras, read_project, read_take_2d, read_take_3d,
                         turned)
from screen_reader import ScreenReader
from window_user import MAIN_WINDOW, WindowUser

sys.path.append(str(ROOT / "workstation/data/testing"))
sys.path.append(str(ROOT / "workstation/streaming/testing"))
from c3d_format_for_tests import read_labels, read_parameters
from stream_client_for_tests import StreamClient

UNITS = {"m": 1, "cm": 100, "mm": 1000}  # in a metre
BLOCK_SIZE = 8480
USB, COMPRESSING_USB = 150001, 150002  # the serial numbers of cameras
SYNC_DEVICE = 2002
TIME_CODE = 1, 2, 3, 4, 0  # the device's, and no sub-frame
LIMBS = {("LThigh", "LShin"): ("left-hip", "left-knee"), ("RShin", "RFoot"): ("right-knee", "right-ankle"),
         ("RUArm", "RFArm"): ("right-shoulder", "right-elbow"), ("LFArm", "LHand"): ("left-elbow", "left-wrist")}
# None of them what it is at first.
SETTINGS = {
    "Cameras": {"Thresh": 77, "Expos": 410, "Intensity": 7, "FPS": 60, "IR Band-Pass Filter": False},
    "Point Cloud": {"Residual": 21, "Min Rays": 4, "Min Angle": 6, "Min Ray Len": 31, "Max Ray Len": 801,
                    "Image Edge": 17, "Limit the Volume": True, "X from, to": 123, "Y from, to": 217,
                    "Z from, to": 134}}
VIDEO_SCENE = ROOT / "tools/simulated-cameras/scenes/video.json"
LAMP = [2.3, 0.4, 0.6]  # of that scene: the marker "stray-1", which never moves
LIBRARY = PROGRAMS.parent / "lib/libworkstation-core.so"
DECIPHER = "_Z24DecryptCalibrationResultPhi"  # as C++ compilers call it: bool DecryptCalibrationResult(uint8_t*, int)


def from_middle(places):
    middle = [sum(axis) / len(places) for axis in zip(*places)]
    return [[a - b for a, b in zip(place, middle)] for place in places]


def example(format_name, number=0):
    """Which of our axes the page's table of exports has as x, y and z, with their signs, and how long a metre is. Some
    formats have two examples."""
    row = next(line for line in PAGE.splitlines() if re.match(rf"\| .*{format_name}.* \|", line))
    _, _, unit, _, places, _ = map(str.strip, row.split("|"))
    metre = UNITS[unit]
    return [int(number.replace("−", "-")) // metre for number in places.split(";")[number].split(",")], metre


def as_in(format_name, place, number=0):
    axes, metre = example(format_name, number)
    return [place[abs(axis) - 1] * metre * (1 if axis > 0 else -1) for axis in axes]


def stored(text, is_wide=True):
    data = text.encode("utf-16-le" if is_wide else "cp1252")
    length = len(data) // (2 if is_wide else 1)
    return (b"\xff\xfe\xff" if is_wide else b"") + (
        struct.pack("<B", length) if length < 255 else struct.pack("<BH", 255, length) if length < 65535 else
        struct.pack("<BHI", 255, 65535, length)) + data


def check_result_block(block, cameras):
    """Against the scene's video cameras that it holds, by the ids that it gives them."""
    library = ctypes.CDLL(LIBRARY)
    assert library.GetCameraCount(block, len(block)) == len(cameras)
    matrix = (ctypes.c_float * 16)()
    library.GetCameraMatrix(0, block, len(block), matrix)
    plain = ctypes.create_string_buffer(block, BLOCK_SIZE)
    assert library[DECIPHER](plain, BLOCK_SIZE)
    assert struct.unpack_from("<ii", plain) == (1, len(cameras))
    unused = plain.raw[8:28], plain.raw[28 + 172 * len(cameras):4156], plain.raw[4156 + 180 * len(cameras):]
    assert not any(map(any, unused))
    for number, (camera_id, camera) in enumerate(cameras.items()):
        slots = CameraSlots(plain.raw[28 + 172 * number:][:172])
        assert plain.raw[4156 + 180 * number:][:180] == struct.pack("<i176x", camera_id)
        assert slots.size == (camera["width"], camera["height"])
        assert math.dist(slots.place, camera["position"]) < 1e-4
        assert number or math.dist(slots.place, matrix[12:15]) < 1e-6
        # A point 2 m away, half a metre to the right and a quarter up.
        point = [sum(axis) for axis in zip(camera["position"], *([part * value for value in camera[name]] for name, part
                                                                 in (("forward", 2), ("right", 0.5), ("up", 0.25))))]
        # The scene counts from the middle of the first pixel.
        seen = camera["cx"] + camera["fx"] * 0.25 + 0.5, camera["cy"] - camera["fy"] * 0.125 + 0.5
        assert slots.distance(point, seen) < 0.01


class Documents(CameraRoadTest):

    def run_program(self, name, *options):
        return subprocess.run([PROGRAMS / name, *options], cwd=self.folder, env=environment_in(self.folder), check=True,
                              capture_output=True, text=True, timeout=4 * PATIENCE).stdout

    def test_every_file_is_as_the_page_on_formats_says(self):
        scene = VIDEO_SCENE
        with_device = json.loads(scene.read_text(encoding="utf-8")) | {"sync_device": {"serial": SYNC_DEVICE}}
        (self.folder / "with-device.json").write_text(json.dumps(with_device), encoding="utf-8")
        self.start_cameras(self.folder / "with-device.json", [f"timecode {SYNC_DEVICE} 01:02:03:04"])
        self.run_program("scene-project", "--scene", scene)
        project, = self.folder.rglob("*.mcp")
        (title, _), paths, captures_face, _ = read_project(project)
        self.assertEqual(captures_face, 0)
        self.assertEqual(title, project.stem)
        self.assertEqual([[path.rpartition(".")[2] for path in kind] for kind in paths],
                         [[], [], ["cal"], ["skl", "rgb"], [], ["cal"], []])
        self.check_calibration(scene, read_calibration(Content(project.with_name("untitled.cal")), LIBRARY))
        self.check_models(scene, {"t-pose": (project.with_name("untitled.skl"), "person"),
                                  "rigid-body": (project.with_name("untitled.rgb"), "rigid-body")})
        filming = json.loads(scene.read_text(encoding="utf-8"))["video_cameras"]
        block = project.with_name("sceneav.cal").read_bytes()
        self.assertEqual(len(block), BLOCK_SIZE)
        check_result_block(block, {camera["serial"]: camera for camera in filming if camera.get("calibrated")})

        monitor = self.start_monitor("--calibration", scene, "--record", "walk.pt2", "--seconds", "1")
        monitor.process.wait(PATIENCE)
        cameras, frames, calibration = read_take_2d(self.folder / "walk.pt2", LIBRARY)
        self.check_calibration(scene, calibration)
        self.assertGreater(len(frames), 60)
        self.check_frame(scene, cameras, frames[-1])

        self.run_program("trajectorize", "walk.pt2", "--model", project.with_name("untitled.skl"), "--out", "walk.pt3",
                         "--out", "walk.c3d", "--out", "walk.fbx", "--out", "walk.bvh")
        take = read_take_3d(self.folder / "walk.pt3")
        self.assertEqual(take.keys, Model(project.with_name("untitled.skl")).keys)
        self.assertEqual(take.time_codes, [frame.time_code for frame in frames])
        self.check_cameras_of_markers(take, cameras, frames, calibration[1])
        self.check_exports(take.tracks)
        self.check_long_and_old_texts(project.with_name("untitled.skl"), take.tracks)

    def test_a_calculated_calibration_is_as_the_page_says(self):
        self.start_cameras(ROOT / "tools/simulated-cameras/scenes/waved-marker.json")
        self.start_monitor("--record", "wave.pt2", "--seconds", "5").process.wait(PATIENCE)
        found = json.loads(self.run_program("calibrate", "wave.pt2", "--out", "wave.cal", "--samples", "100", "--json"))
        _, cameras = read_calibration(Content(self.folder / "wave.cal"), LIBRARY)
        for camera in found["cameras"]:
            stored = cameras[camera["serial"]]
            self.assertIsInstance(stored, CameraSlots)
            self.assertLess(math.dist(stored.place, camera["position"]), 1e-4)
            ahead = [a + b for a, b in zip(camera["position"], camera["forward"])]
            self.assertLess(stored.distance(ahead, (camera["cx"], camera["cy"])), 0.01)

    def test_gaps_of_long_takes_are_as_the_page_says(self):
        """In a take that repeats one frame, and nothing in the gaps."""
        scene = ROOT / "tools/simulated-cameras/scenes/rigid-body.json"
        self.start_cameras(scene)
        self.start_monitor("--calibration", scene, "--record", "short.pt2", "--seconds", "1").process.wait(PATIENCE)
        self.run_program("make-model", "short.pt2", "--out", "box.rgb")
        take = Content(self.folder / "short.pt2")
        take.text(), take.text(), take.one()
        before_count = take.tell()
        frame_count, _ = take.get("if")
        camera_count = len(take.list(lambda: take.get("iiii")))
        take.one()
        before_frames = take.tell()
        for _ in range(frame_count):
            take.get("if B")  # these cameras give no time code
            before_spots = take.tell()
            for _ in range(camera_count):
                spot_count = take.one()
                take.read(8 + 16 * spot_count if spot_count else 0)
        content = take.getvalue()
        spots, calibration = content[before_spots:take.tell()], take.read()

        missing = [*range(10, 20), *range(30, 66000), *range(67000, 67010)]
        length = 67100
        seen = [spots] * length
        for number in missing:
            seen[number] = bytes(4 * camera_count)
        frames = (struct.pack("<ifB", camera_count, number / 120, 0) + spots for number, spots in enumerate(seen))
        (self.folder / "long.pt2").write_bytes(
            content[:before_count] + struct.pack("<if", length, length / 120) +
            content[before_count + 8:before_frames] + b"".join(frames) + calibration)
        self.run_program("trajectorize", "long.pt2", "--model", "box.rgb", "--out", "long.pt3")
        for samples in read_take_3d(self.folder / "long.pt3").tracks.values():
            self.assertEqual([number for number, place in enumerate(samples) if place is None], missing)

    def truth_of(self, scene, frame, *items):
        """The frame, with nothing but these items of the scene."""
        content = json.loads(scene.read_text(encoding="utf-8"))
        if items:
            content["items"] = [item | {"hidden": False} for item in content["items"] if item["name"] in items]
        truth = self.folder / "truth.json"
        truth.write_text(json.dumps(content), encoding="utf-8")
        return json.loads(self.run_program("simulated-cameras", "--scene", truth, "--print-frame", str(frame)))

    def check_calibration(self, scene, calibration):
        ((residual, least_angle, least_rays, shortest, longest, edge), limits), = calibration[0]
        self.assertTrue(0 < residual < 0.1 and 0 < least_angle < 1 and 0 <= shortest < longest, calibration[0])
        self.assertTrue(least_rays >= 2 and edge >= 0 and limits is None, calibration[0])
        cameras = calibration[1]
        truth = self.truth_of(scene, 0)
        self.assertEqual(set(cameras), {camera["serial"] for camera in truth["cameras"]})
        places = {marker["name"]: marker["position"] for marker in truth["markers"]}
        for camera in truth["cameras"]:
            for spot in camera["centroids"]:
                distance = cameras[camera["serial"]].distance(places[spot["marker"]], (spot["x"], spot["y"]))
                self.assertLess(distance, 0.1, (camera["serial"], spot))

    def check_frame(self, scene, cameras, frame):
        """Of a 2D take."""
        self.assertEqual(frame.time_code, TIME_CODE)
        scene_frame, = {number for number, spots in frame.seen if spots}
        truth = {camera["serial"]: camera["centroids"] for camera in self.truth_of(scene, scene_frame)["cameras"]}
        for place, ((serial, number, *size), (_, spots)) in enumerate(zip(cameras, frame.seen, strict=True), 1):
            self.assertEqual((number, size), (place, [832, 832]))
            self.assertEqual(len(spots), len(truth[serial]))
            for x, y, area in spots:
                true = min(truth[serial], key=lambda true: math.dist((true["x"], true["y"]), (x, y)))
                self.assertLess(math.dist((true["x"], true["y"]), (x, y)), 0.1)
                self.assertAlmostEqual(area, true["area"], delta=0.2 * true["area"])

    def check_cameras_of_markers(self, take, cameras, frames, calibrations):
        """A camera that is said to have seen a marker has a spot there."""
        for place, (serial, *_) in zip(take.camera_places, cameras, strict=True):
            self.assertLess(math.dist(place, calibrations[serial].place), 1e-4)
        slots = {number: (calibrations[serial], slot) for slot, (serial, number, *_) in enumerate(cameras)}
        distances = []
        for name, samples in take.tracks.items():
            for frame, marker, bits in zip(frames[::20], samples[::20], take.seen_by[name][::20]):
                for camera, slot in map(slots.get, numbers_of(bits)):
                    distances.append(min(camera.distance(marker, spot[:2]) for spot in frame.seen[slot][1]))
        self.assertGreater(len(distances), 300)
        self.assertLess(sorted(distances)[int(0.98 * len(distances))], 1.5)

    def check_models(self, scene, models):
        """Each was made of an item that the scene may hide. A model stands straight, whatever the pose was, so what
        must be true are the bones: their lengths, and how the markers lie on each."""
        for item, (path, expected_name) in models.items():
            model = Model(path)
            self.assertEqual((model.name, model.kind_of_face), (expected_name, 0))
            truth = self.truth_of(scene, 0, item)
            left = from_middle([marker["position"] for marker in truth["markers"]])
            self.assertEqual(len(model.markers), len(left))
            on_bone = {}
            for marker, place in zip(model.markers, from_middle(list(map(in_world, model.markers)))):
                self.assertEqual(marker.place, marker.first_place)
                bone = marker.parent.name
                true = min(left, key=lambda true: math.dist(true, place))
                left.remove(true)
                for other, other_true in on_bone.setdefault(bone, []):
                    self.assertAlmostEqual(math.dist(place, other), math.dist(true, other_true), delta=0.001, msg=bone)
                on_bone[bone].append((place, true))
            joints = {bone.name: in_world(bone) for bone in model.bones}
            true_joints = {joint["name"].partition("/")[2]: joint["position"] for joint in truth.get("joints", [])}
            for (start, end), true in LIMBS.items() if true_joints else ():
                self.assertAlmostEqual(math.dist(joints[start], joints[end]),
                                       math.dist(*(true_joints[joint] for joint in true)), delta=0.02, msg=start)

    def check_exports(self, tracks):
        c3d = (self.folder / "walk.c3d").read_bytes()
        first_point = (struct.unpack_from("<H", c3d, 16)[0] - 1) * 512
        parameters, _ = read_parameters(c3d, 2)
        self.assertEqual([parameters[f"TIMECODE:{name}"][1] for name in ("STANDARD", "TIMECODES")],
                         [b"NTSC", TIME_CODE[:4]])
        fbx = Fbx.read(self.folder / "walk.fbx")
        take, = fbx.takes
        for number, ((model, marker), samples) in enumerate(tracks.items()):
            if samples[0] is None:
                continue
            *point, residual = struct.unpack_from("<4f", c3d, first_point + 16 * number)
            self.assertEqual(residual, 0)
            key = [fbx.curve(take, f"Model::C3D:{model}_{marker}", "T", axis)[0][1] for axis in "XYZ"]
            for name, place in [("C3D", point), ("FBX", key)]:
                for value, expected in zip(place, as_in(name, samples[0]), strict=True):
                    self.assertAlmostEqual(value, expected, delta=0.01, msg=f"{marker} in {name}")
        hip, = (name for name in fbx.objects if name.endswith(":HipNull"))
        root = (self.folder / "walk.bvh").read_text(encoding="utf-8").partition("Frame Time:")[2].split()[1:4]
        for value, axis in zip(root, "XYZ"):
            self.assertAlmostEqual(float(value), fbx.curve(take, hip, "T", axis)[0][1], delta=0.01)

    def check_long_and_old_texts(self, skeleton, tracks):
        """By a model that has them for names."""
        (model, marker), *_ = tracks
        names = {model: "Ä" * 70_000, marker: "ü" * 300}
        content = skeleton.read_bytes()
        for name, is_wide in ((model, True), (marker, False)):
            content = content.replace(stored(name), stored(names[name], is_wide))
        self.assertNotIn(stored(marker), content)
        (self.folder / "odd.skl").write_bytes(content)
        self.run_program("trajectorize", "walk.pt2", "--model", "odd.skl", "--out", "odd.pt3", "--out", "odd.c3d",
                         "--out", "odd.fbx")
        self.assertEqual(set(read_take_3d(self.folder / "odd.pt3").tracks),
                         {(names[model], names.get(marker, marker)) for _, marker in tracks})
        parameters, _ = read_parameters((self.folder / "odd.c3d").read_bytes(), 2)
        labels = [label.rstrip() for label in read_labels(parameters)]
        fbx = Fbx.read(self.folder / "odd.fbx")
        in_fbx = [name.removeprefix("Model::").split(":") for name in fbx.objects]
        self.assertEqual(max(map(len, labels)), 255)
        self.assertEqual(len(set(labels)), len(labels))
        self.assertEqual(max(len(name) for kind, *name in in_fbx for name in name if kind == "C3D"), 99)
        self.assertEqual({len(name) for name, *joint in in_fbx if joint and joint[0].endswith("Null")}, {49})

    def make_filmed_scene(self):
        """Ethernet cameras, two on USB, of which one doesn't compress its images, and a video camera."""
        scenes = ROOT / "tools/simulated-cameras/scenes"
        small, usb, video = (json.loads((scenes / f"{name}.json").read_text(encoding="utf-8"))
                             for name in ("small", "usb", "video"))
        small["cameras"] += [{key: value for key, value in camera.items() if key != "hub"} | {"revision": revision}
                             for camera, revision in zip(usb["cameras"], (8, 12))]
        small["video_cameras"] = [camera for camera in video["video_cameras"] if camera.get("calibrated")]
        path = self.folder / "filmed.json"
        path.write_text(json.dumps(small), encoding="utf-8")
        return path, small

    def open_window(self, project):
        desktop = Desktop("1280x1200")  # where a settings page is seen as a whole
        self.addCleanup(desktop.close)
        reader = ScreenReader()
        self.addCleanup(reader.close)
        program = Program(self.folder, "kinetra", project, env=desktop.environment | reader.environment | {
            "GST_PLUGIN_PATH": str(PROGRAMS.resolve().parent / "lib/gstreamer"),
            "GST_REGISTRY": str(self.folder / "gstreamer-registry"),
            "SIMULATED_VIDEO_SCENE": "kinetra-simulated-cameras-127.13.0.255"})
        self.addCleanup(program.end)
        return WindowUser(desktop, reader)

    def open_project(self):
        """The scene before the cameras, its project's file, and a user of the window with both."""
        scene = VIDEO_SCENE
        self.start_cameras(scene, ["see-through on"])
        self.run_program("scene-project", "--scene", scene)
        project, = self.folder.rglob("*.mcp")
        user = self.open_window(project)
        user.see(r"\d+ of \d+ cameras selected.")
        user.click("OK")
        user.desktop.wait_for("^Simulated")
        return scene, project, user

    def save_project(self, user, project):
        """Returns what it says then."""
        before = project.stat().st_mtime_ns
        user.click("Save Project", window=MAIN_WINDOW)
        wait_until(lambda: project.stat().st_mtime_ns > before, "the saved project")
        return read_project(project)

    def test_settings_are_as_the_page_says(self):
        """Those that are also in the calibration, by what users see; the controls' own tests have the others."""
        scene, project, user = self.open_project()
        user.choose("Volume", "Facial - Small Capture Space")
        user.click("Capture", "page tab")
        user.click("Start")
        for page, entered in SETTINGS.items():
            user.click(page, "page tab")
            for name, value in entered.items():
                if isinstance(value, bool):
                    user.click(name, "check box")
                else:
                    user.enter(name + r"( \(.*\))?", str(value), "spin box")  # some with their unit
        user.click("Cameras", "page tab")
        user.click("Block All Visible Points")
        _, _, captures_face, pages = self.save_project(user, project)
        self.assertEqual(captures_face, 1)
        self.assertEqual([name for _, name, *_ in pages["Display"]["models"]], ["person", "rigid-body"])
        ((settings, limits),), cameras = read_calibration(Content(project.with_name("untitled.cal")), LIBRARY)
        cloud = pages["Point Cloud"]
        self.assertEqual([round(value, 5) for value in settings],
                         [0.021, round(math.radians(6), 5), 4, 0.31, 8.01, 17])
        self.assertEqual(limits, [cloud[f"{axis} {end}"] / 100 for axis in "XYZ" for end in ("from", "to")])
        self.assertEqual(limits[1::2], [1.23, 2.17, 1.34])
        settings_of_cameras = dict(pages["Cameras"]["cameras"])
        for camera in self.truth_of(scene, 0)["cameras"]:
            stored = cameras[camera["serial"]]
            self.assertEqual(settings_of_cameras[camera["serial"]][:4], (77, 410, 7, 60))
            self.assertEqual({name: stored.settings[name] for name in SETTINGS["Cameras"]}, SETTINGS["Cameras"])
            self.check_masks(stored, [(spot["x"], spot["y"]) for spot in camera["centroids"]
                                      if spot["marker"].startswith("stray-1")])

    def check_masks(self, camera, lamps):
        """These spots are always there."""
        for x, y in lamps:
            self.assertTrue(any(left <= x <= right and top <= y <= bottom
                                for left, top, right, bottom in camera.rectangles), (x, y, camera.rectangles))
            width, height = camera.mask.cell
            self.assertEqual(camera.mask.rows[int(y / height)][int(x / width)], 1)
        masked = sum(map(sum, camera.mask.rows)) * camera.mask.cell[0] * camera.mask.cell[1]
        self.assertTrue(0 < masked < 0.2 * camera.size[0] * camera.size[1], masked)

    def test_frames_are_as_the_page_on_the_stream_says_of_the_settings(self):
        _, project, user = self.open_project()
        user.click("Stream", "page tab")
        user.enter(r"Scale\(%\)", "50", "spin box")
        for option in ("Local Marker Position", "Rigid Body Data", "Rigid Body Marker Pos", "Unlabeled Markers",
                       "Start Streaming Frames"):
            user.click(option, "check box")
        user.click("Capture", "page tab")
        user.click("Start")
        client = StreamClient()
        self.addCleanup(client.__exit__)
        self.assertEqual(client.connect()["name"], "Kinetra")
        markers, skeleton, box = client.descriptions()
        self.assertEqual([entry["type"] for entry in (markers, skeleton, box)],
                         ["marker set", "skeleton", "rigid body"])
        model = Model(project.with_name("untitled.skl"))
        self.assertEqual([(bone["id"], bone["parent"]) for bone in skeleton["bones"]],
                         [(65536 * model.number + (bone.fields["id"] & 0xFFFF), bone.fields["parent's id"])
                          for bone in model.bones])
        on_box = [name.startswith("rigid-body:") for name in markers["markers"]]

        def next_frame():
            client.drop_waiting_frames()  # from before the last click
            return client.frame()

        def are_close(places, others):
            return all(math.dist(*pair) < 0.1 for pair in zip(places, others, strict=True))

        def markers_lie_in_their_bone():
            frame = next_frame()
            body, = frame["rigid_bodies"]
            local = [place for place, is_on_box in zip(frame["marker_sets"][0]["markers"], on_box) if is_on_box]
            return math.hypot(*body["position"]) > 0 and are_close(local, [
                turned([a - b for a, b in zip(marker, body["position"])], body["rotation"])
                for marker in body["markers"]])

        def lamp_is_at_the_pages_example(number):
            place = [part / 2 for part in as_in("stream", LAMP, number)]
            return any(math.dist(marker, place) < 1 for marker in next_frame()["other_markers"])

        wait_until(markers_lie_in_their_bone, "markers in the box's own axes")
        wait_until(lambda: lamp_is_at_the_pages_example(0), "the lamp in right-handed axes")
        user.click("Local Child Data", "check box")
        offsets = [[-500 * x, 500 * y, 500 * z] for x, y, z in (bone["offset"] for bone in skeleton["bones"][1:])]

        def bones_are_at_their_offsets():
            skeleton, = next_frame()["skeletons"]
            return are_close([bone["position"] for bone in skeleton["bones"][1:]], offsets)

        wait_until(bones_are_at_their_offsets, "bones at their offsets")
        user.click("Skeleton as Rigid Bodies", "check box")
        wait_until(lambda: not next_frame()["skeletons"], "a frame without skeletons")
        self.assertEqual(len(next_frame()["rigid_bodies"]), len(skeleton["bones"]) + 1)
        user.click("Right Hand Coord.", "check box")
        wait_until(lambda: lamp_is_at_the_pages_example(1), "the lamp in left-handed axes")

    def test_images_and_videos_are_as_the_page_says(self):
        path, scene = self.make_filmed_scene()
        self.start_cameras(path)
        self.run_program("scene-project", "--scene", path)
        project, = self.folder.rglob("*.mcp")
        user = self.open_window(project)
        user.see("6 of 6 cameras selected.")
        user.click("OK")
        user.desktop.wait_for("^Simulated filmed")
        user.click("Cameras", "tree item")
        user.desktop.do("key", "Right")
        usb = user.see(r"Camera #\d", "tree item").name  # their numbers follow the order in which they answer
        other_usb = user.see(rf"(?!{usb}$)Camera #\d", "tree item").name
        for camera in (usb, other_usb, "Camera #101"):
            user.choose_for(camera, "s")  # to a scene camera
        user.click("Capture", "page tab")
        user.click("Start")
        user.see("Point Cloud Status: Reconstructing", "filler")
        user.click("Record")
        user.see("End Take", "check box")
        time.sleep(1.5)
        user.click("End Take")
        user.see("Take_t01", "tree item")

        _, paths, *_ = self.save_project(user, project)
        self.assertEqual([{path.rpartition(".")[2] for path in kind} for kind in paths],
                         [{"pt2"}, set(), {"cal"}, set(), {"grs"}, {"cal"}, {"avi"}])
        in_use, names = read_names_of_video_cameras(project.with_name("sceneav.cal"), 1)
        self.assertEqual((in_use, len(names[0][0]) > 0), (0, True), names)
        images, = project.parent.glob("*_Take_t01.grs")
        self.check_images(images, path)
        video = images.with_name(f"{images.stem}-2001.avi").read_bytes()
        size, kind = struct.unpack_from("<ii", video, video.index(b"DISP") + 4)
        self.assertEqual((size, kind), (4 + BLOCK_SIZE, 8))
        camera, = scene["video_cameras"]
        check_result_block(video[video.index(b"DISP") + 12:][:BLOCK_SIZE], {2001: camera})

    def check_images(self, path, scene):
        title, cameras, sets = read_greyscale_take(path)
        self.assertEqual(title, "Take_t01")
        self.assertEqual({serial: (size, divisor, decoder) for serial, (size, divisor, _, decoder) in cameras.items()},
                         {1001: ((832, 832), 1, (11, 1001, 832, 832)), USB: ((640, 480), 2, (8, USB, 640, 480)),
                          COMPRESSING_USB: ((640, 480), 1, (12, COMPRESSING_USB, 640, 480))})
        times = [set_time for set_time, _ in sets]
        self.assertEqual(times, sorted(times))
        self.assertTrue(1 < times[-1] < PATIENCE, times[-1])

        for serial, ((width, height), divisor, calibration, _) in cameras.items():
            frame, size, get_pixels, *_ = next(images[serial] for _, images in sets if serial in images)
            pixels = get_pixels()
            self.assertEqual(size, (width // divisor, height // divisor))
            truth = self.truth_of(scene, frame)
            markers = {marker["name"]: marker["position"] for marker in truth["markers"]}
            spots, = (camera["centroids"] for camera in truth["cameras"] if camera["serial"] == serial)
            self.assertGreater(len(spots), 2)
            for spot in spots:
                place = spot["x"], spot["y"]
                self.assertLess(calibration.distance(markers[spot["marker"]], place), 0.1, spot)
                column, row = (int(value / divisor) for value in place)
                around = (pixels[size[0] * y + x]
                          for y in range(row - 1, row + 2) for x in range(column - 1, column + 2))
                # In an image of half the size, a spot may lie between four pixels.
                self.assertGreater(max(around), 150 / divisor, (serial, spot))
            self.assertLess(sorted(pixels)[len(pixels) // 2], 5, "the room is dark")


if __name__ == "__main__":
    run_tests()

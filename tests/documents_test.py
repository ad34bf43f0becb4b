"""Reads what the programs write by docs/file-formats.md alone, to the last byte."""

import ctypes
import io
import json
import math
import re
import struct
import subprocess
import time
import zipfile

from camera_road import PATIENCE, PROGRAMS, ROOT, CameraRoadTest, Program, environment_in, run_tests
from desktop import Desktop
from fbx_reader import Fbx
from screen_reader import ScreenReader
from window_user import WindowUser

PAGE = (ROOT / "docs/file-formats.md").read_text(encoding="utf-8")
UNITS = {"m": 1, "cm": 100, "mm": 1000}  # in a metre
BLOCK_SIZE = 8480
USB = 150001  # the serial number of a camera
LIMBS = {("LThigh", "LShin"): ("left-hip", "left-knee"), ("RShin", "RFoot"): ("right-knee", "right-ankle"),
         ("RUArm", "RFArm"): ("right-shoulder", "right-elbow"), ("LFArm", "LHand"): ("left-elbow", "left-wrist")}
DECIPHER = "_Z24DecryptCalibrationResultPhi"  # as C++ compilers call it: bool DecryptCalibrationResult(uint8_t*, int)


class Content(io.BytesIO):
    """What the page calls "What they share"."""

    def __init__(self, path):
        super().__init__(path.read_bytes())
        if path.suffix != ".cal":
            letters = path.suffix[1:].upper().encode()
            version = re.search(rf"^## .*\{path.suffix}\b.*, version (\d+)$", PAGE, re.MULTILINE)[1]
            assert self.get("4si") == (b"K" + letters, int(version)), path

    def get(self, form):
        form = "<" + form.replace(" ", "")
        return struct.unpack(form, self.read(struct.calcsize(form)))

    def one(self, form="i"):
        return self.get(form)[0]

    def text(self):
        assert self.get("3s") == (b"\xff\xfe\xff",)
        length = self.one("B")
        if length == 255:
            length = self.one("H")
        return self.read(2 * length).decode("utf-16-le")

    def list(self, read_one):
        return [read_one() for _ in range(self.one())]

    def time_code(self):
        return self.get("2i") if self.one("B") else None


def check_calibration(content):
    """A .cal file, or what stands at the end of a 2D take."""
    length, *kind = content.get("iii")
    archive = content.read()
    assert (length, kind) == (8 + len(archive), [35071, 7]), (length, len(archive), kind)
    assert zipfile.ZipFile(io.BytesIO(archive)).namelist() == ["caldata.dat"]


def read_take_2d(path):
    """The number of frames, and the spots of each camera in the last one."""
    take = Content(path)
    take.text(), take.text()
    assert take.one() in (0, 1)
    frame_count, duration = take.get("if")
    cameras = take.list(lambda: take.get("iiii"))
    assert take.one() == 120

    def spots():
        count = take.one()
        if count == 0:
            return []
        take.get("fi")
        found = [take.get("ifff") for _ in range(count)]
        assert [number for number, *_ in found] == list(range(1, count + 1))
        return found

    for _ in range(frame_count):
        camera_count, time = take.get("if")
        take.time_code()
        frame = [spots() for _ in range(camera_count)]
    assert len(frame) == len(cameras) and abs(time - duration) < 0.1
    check_calibration(take)
    return frame_count, frame


def read_take_3d(path):
    """{(model, marker): [(x, y, z) or None, ...]}"""
    take = Content(path)
    take.text(), take.text()
    _, rate, count, length = take.get("f i i i")
    assert rate == 120

    def trajectory():
        key, marker, model = take.one(), take.text(), take.text()
        samples = take.list(lambda: take.get("ffff i"))
        gaps = take.list(lambda: take.get("HH"))
        missing = {frame for first, frames in gaps for frame in range(first, first + frames)}
        assert missing == {frame for frame, (time, *_) in enumerate(samples) if time < 0}, marker
        assert (key == 0) == (model == "")
        return (model, marker), [None if time < 0 else place for time, *place, _ in samples]

    labelled = dict(trajectory() for _ in range(count))
    assert {len(samples) for samples in labelled.values()} == {length}
    assert len(take.list(lambda: take.get("fff"))) == 8, "cameras"
    take.list(trajectory)
    take.list(take.time_code)
    assert not take.read()
    return labelled


def turned(place, rotation):
    """By a quaternion x, y, z, w."""
    *axis, w = rotation

    def cross(a, b):
        return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]

    across = cross(axis, place)
    return [p + 2 * (w * a + b) for p, a, b in zip(place, across, cross(axis, across))]


def from_middle(places):
    middle = [sum(axis) / len(places) for axis in zip(*places)]
    return [[a - b for a, b in zip(place, middle)] for place in places]


def read_model(path):
    """Its name, where each bone's joint is in the world, and each marker with its bone."""
    model = Content(path)
    model.text(), model.text()
    assert model.get("ii") == (1, 3)
    assert model.one() > 0
    name, mesh = model.text(), model.text()
    assert mesh == "" or mesh.isdecimal(), mesh
    assert all(scale > 0 for scale in model.get("fff"))
    assert model.get("iiii")[1] == 0, "the kind of face"
    _, label_bone = model.get("ii")

    def bone():
        number, bone_name, parent = model.one(), model.text(), model.one()
        offset, rotation = model.get("fff"), model.get("ffff")
        model.get("ffff")
        *_, mirror = model.get("iii")
        model.get("fff ffff fff")
        _, *limits = model.get("i ffff")
        assert limits[1] >= limits[2], bone_name
        model.get("iii")
        return number, (bone_name, parent, offset, rotation, mirror)

    bones = {0: None}
    for number, entry in model.list(bone):
        assert entry[1] in bones, f"{entry[0]} stands before its parent"
        bones[number] = entry
    assert label_bone < len(bones) - 1
    for bone_name, _, _, _, mirror in filter(None, bones.values()):
        assert mirror == 0 or bones[mirror][0] == bone_name.translate({ord("L"): "R", ord("R"): "L"}), bone_name

    def in_world(place, number):
        while number:
            _, number, offset, rotation, _ = bones[number]
            place = [a + b for a, b in zip(turned(place, rotation), offset)]
        return place

    def marker():
        _, marker_name, its_bone = model.one(), model.text(), model.one()
        place, first = model.get("fff"), model.get("fff")
        assert math.dist(place, first) < 1e-6, marker_name
        return marker_name, bones[its_bone][0], in_world(place, its_bone)

    markers = model.list(marker)
    model.list(lambda: (model.text(), model.get("ii 16f")))
    assert not model.read()
    return name, {bone[0]: in_world((0, 0, 0), number) for number, bone in bones.items() if number}, markers


class CameraSlots:
    """A camera's 172 bytes."""

    def __init__(self, data):
        self.size, self.error = struct.unpack_from("<ii", data), struct.unpack_from("<ff", data, 8)
        slots = struct.unpack("<43f", data)

        def matrix(first, by_columns):
            rows = [slots[first + 3 * i:first + 3 * i + 3] for i in range(3)]
            return list(zip(*rows)) if by_columns else rows

        self.k, self.r, self.lens = matrix(4, True), matrix(13, True), matrix(28, False)
        self.minus_rc, self.place, self.distortion = slots[22:25], slots[25:28], slots[37:41]
        assert data[41 * 4:] == bytes(8)

    def pixel_of(self, point):
        """Where the camera sees a point of the world."""
        def times(matrix, vector):
            return [sum(a * b for a, b in zip(row, vector)) for row in matrix]

        seen = times(self.r, [a - b for a, b in zip(point, self.place)])
        assert math.dist(seen, [a + b for a, b in zip(times(self.r, point), self.minus_rc)]) < 1e-4
        column, row, depth = times(self.k, seen)
        m = self.lens
        x, y = (column / depth - m[0][2]) / m[0][0], (row / depth - m[1][2]) / m[1][1]
        k1, k2, p1, p2 = self.distortion
        r2 = x * x + y * y
        radial = 1 + k1 * r2 + k2 * r2 * r2
        return (m[0][0] * (x * radial + 2 * p1 * x * y + p2 * (r2 + 2 * x * x)) + m[0][2],
                m[1][1] * (y * radial + p1 * (r2 + 2 * y * y) + 2 * p2 * x * y) + m[1][2])


def read_greyscale_take(path):
    """Its title, its cameras by their serial numbers, and for each set its time and images by these numbers."""
    take = Content(path)
    title, _ = take.text(), take.text()
    set_count = take.one()
    shown, recorded = take.list(take.one), take.list(take.one)
    serials = take.list(take.one)
    sizes, divisors = take.list(lambda: take.get("ii")), take.list(take.one)

    def calibration():
        if take.one() == 0:
            return None
        take.one()
        slots = CameraSlots(take.read(172))
        take.list(lambda: take.get("iiii"))
        return slots

    def decoder():
        revision = take.one()
        return revision and (revision, *take.get("iii"))

    calibrations, decoders = take.list(calibration), take.list(decoder)
    assert len({len(entries) for entries in (serials, sizes, divisors, calibrations, decoders)}) == 1
    assert take.one() == 2
    cameras = {serials[slot]: (sizes[slot], divisors[slot], calibrations[slot], decoders[slot]) for slot in recorded}

    def image():
        slot = take.one()
        if slot < 0:
            return None
        size, kind, width, height, frame, image_time = take.get("iiiii f")
        if kind == 1:
            assert size == width * height
            return serials[slot], (frame, (width, height), take.read(size))
        assert (size, kind) == (0, 6)
        version, flags = take.get("BB")
        assert version == 3
        take.read(8 * (flags >> 1 & 1) + 33 * (flags & 1))
        low_frame, damaged, again, revision, _ = take.get("i B hh d")
        assert (low_frame & 0xFFFF, damaged, again) == (frame & 0xFFFF, 0, 6), image_time
        serial, two, packet_size = take.get("iii")
        assert (serial, two, revision) == (serials[slot], 2, decoders[slot][0])
        packet = take.read(packet_size)
        assert len(packet) == packet_size > 0
        nothing, _, nothing_more = take.get("hh i")
        assert nothing == nothing_more == 0
        return serial, (frame, (width, height), None)

    def one_set():
        set_time, _ = take.one("f"), take.time_code()
        return set_time, dict(filter(None, take.list(image)))

    sets = [one_set() for _ in range(set_count)]
    assert not take.read() and set(shown) == set(recorded)
    return title, cameras, sets


def read_project(path):
    project = Content(path)
    texts = project.text(), project.text()
    paths = [project.list(project.text) for _ in range(7)]
    assert project.one() in (0, 1)
    assert project.read(), "the settings of the pages, which it begins with"
    return texts, paths


def example(format_name):
    """Which of our axes the page's table of exports has as x, y and z, with their signs, and how long a metre is."""
    row = next(line for line in PAGE.splitlines() if re.match(rf"\| .*{format_name}.* \|", line))
    _, _, unit, _, places, _ = map(str.strip, row.split("|"))
    metre = UNITS[unit]
    return [int(number.replace("−", "-")) // metre for number in places.split(";")[0].split(",")], metre


def as_in(format_name, place):
    axes, metre = example(format_name)
    return [place[abs(axis) - 1] * metre * (1 if axis > 0 else -1) for axis in axes]


def check_result_block(block, cameras):
    """Against the scene's video cameras that it holds, by the ids that it gives them."""
    library = ctypes.CDLL(PROGRAMS.parent / "lib/libworkstation-core.so")
    assert library.GetCameraCount(block, len(block)) == len(cameras)
    matrix = (ctypes.c_float * 16)()
    library.GetCameraMatrix(0, block, len(block), matrix)
    plain = ctypes.create_string_buffer(block, BLOCK_SIZE)
    assert library[DECIPHER](plain, BLOCK_SIZE)
    assert struct.unpack_from("<ii", plain) == (1, len(cameras))
    for number, (camera_id, camera) in enumerate(cameras.items()):
        slots = CameraSlots(plain.raw[28 + 172 * number:][:172])
        assert struct.unpack_from("<i", plain, 4156 + 180 * number)[0] == camera_id
        assert slots.size == (camera["width"], camera["height"])
        assert math.dist(slots.place, camera["position"]) < 1e-4
        assert number or math.dist(slots.place, matrix[12:15]) < 1e-6
        # A point 2 m away, half a metre to the right and a quarter up.
        point = [sum(axis) for axis in zip(camera["position"], *([part * value for value in camera[name]] for name, part
                                                                 in (("forward", 2), ("right", 0.5), ("up", 0.25))))]
        # The scene counts from the middle of the first pixel.
        seen = camera["cx"] + camera["fx"] * 0.25 + 0.5, camera["cy"] - camera["fy"] * 0.125 + 0.5
        assert math.dist(slots.pixel_of(point), seen) < 0.01, (slots.pixel_of(point), seen)


class Documents(CameraRoadTest):

    def run_program(self, name, *options):
        return subprocess.run([PROGRAMS / name, *options], cwd=self.folder, env=environment_in(self.folder), check=True,
                              capture_output=True, text=True, timeout=4 * PATIENCE).stdout

    def test_every_file_is_as_the_page_on_formats_says(self):
        scene = ROOT / "tools/simulated-cameras/scenes/video.json"
        self.start_cameras(scene)
        self.run_program("scene-project", "--scene", scene)
        project, = self.folder.rglob("*.mcp")
        (title, _), paths = read_project(project)
        self.assertEqual(title, project.stem)
        self.assertEqual([[path.rpartition(".")[2] for path in kind] for kind in paths],
                         [[], [], ["cal"], ["skl", "rgb"], [], ["cal"], []])
        check_calibration(Content(project.with_name("untitled.cal")))
        self.check_models(scene, {"t-pose": (project.with_name("untitled.skl"), "person"),
                                  "rigid-body": (project.with_name("untitled.rgb"), "rigid-body")})
        filming = json.loads(scene.read_text(encoding="utf-8"))["video_cameras"]
        block = project.with_name("sceneav.cal").read_bytes()
        self.assertEqual(len(block), BLOCK_SIZE)
        check_result_block(block, {camera["serial"]: camera for camera in filming if camera.get("calibrated")})

        monitor = self.start_monitor("--calibration", scene, "--record", "walk.pt2", "--seconds", "1")
        monitor.process.wait(PATIENCE)
        frame_count, last = read_take_2d(self.folder / "walk.pt2")
        self.assertGreater(frame_count, 60)
        self.assertGreater(max(map(len, last)), 20)

        self.run_program("trajectorize", "walk.pt2", "--model", project.with_name("untitled.skl"), "--out", "walk.pt3",
                         "--out", "walk.c3d", "--out", "walk.fbx", "--out", "walk.bvh")
        tracks = read_take_3d(self.folder / "walk.pt3")
        self.check_exports(tracks)

    def truth_of(self, scene, frame, *items):
        """The frame, with nothing but these items of the scene."""
        content = json.loads(scene.read_text(encoding="utf-8"))
        if items:
            content["items"] = [item | {"hidden": False} for item in content["items"] if item["name"] in items]
        truth = self.folder / "truth.json"
        truth.write_text(json.dumps(content), encoding="utf-8")
        return json.loads(self.run_program("simulated-cameras", "--scene", truth, "--print-frame", str(frame)))

    def check_models(self, scene, models):
        """Each was made of an item that the scene may hide. A model stands straight, whatever the pose was, so what
        must be true are the bones: their lengths, and how the markers lie on each."""
        for item, (path, expected_name) in models.items():
            name, joints, markers = read_model(path)
            self.assertEqual(name, expected_name)
            truth = self.truth_of(scene, 0, item)
            left = from_middle([marker["position"] for marker in truth["markers"]])
            self.assertEqual(len(markers), len(left))
            on_bone = {}
            for (_, bone, _), place in zip(markers, from_middle([place for _, _, place in markers])):
                true = min(left, key=lambda true: math.dist(true, place))
                left.remove(true)
                for other, other_true in on_bone.setdefault(bone, []):
                    self.assertAlmostEqual(math.dist(place, other), math.dist(true, other_true), delta=0.001, msg=bone)
                on_bone[bone].append((place, true))
            true_joints = {joint["name"].partition("/")[2]: joint["position"] for joint in truth.get("joints", [])}
            for (start, end), true in LIMBS.items() if true_joints else ():
                self.assertAlmostEqual(math.dist(joints[start], joints[end]),
                                       math.dist(*(true_joints[joint] for joint in true)), delta=0.02, msg=start)

    def check_exports(self, tracks):
        c3d = (self.folder / "walk.c3d").read_bytes()
        first_point = (struct.unpack_from("<H", c3d, 16)[0] - 1) * 512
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

    def make_filmed_scene(self):
        """Ethernet cameras, one on USB, which doesn't compress its images, and a video camera."""
        scenes = ROOT / "tools/simulated-cameras/scenes"
        small, usb, video = (json.loads((scenes / f"{name}.json").read_text(encoding="utf-8"))
                             for name in ("small", "usb", "video"))
        usb_camera = {key: value for key, value in usb["cameras"][0].items() if key != "hub"}
        small["cameras"].append(usb_camera | {"revision": 8})
        small["video_cameras"] = [camera for camera in video["video_cameras"] if camera.get("calibrated")]
        path = self.folder / "filmed.json"
        path.write_text(json.dumps(small), encoding="utf-8")
        return path, small

    def open_window(self, project):
        desktop = Desktop()
        self.addCleanup(desktop.close)
        reader = ScreenReader()
        self.addCleanup(reader.close)
        program = Program(self.folder, "kinetra", project, env=desktop.environment | reader.environment | {
            "GST_PLUGIN_PATH": str(PROGRAMS.resolve().parent / "lib/gstreamer"),
            "GST_REGISTRY": str(self.folder / "gstreamer-registry"),
            "SIMULATED_VIDEO_SCENE": "kinetra-simulated-cameras-127.13.0.255"})
        self.addCleanup(program.end)
        return WindowUser(desktop, reader)

    def test_images_and_videos_are_as_the_page_says(self):
        path, scene = self.make_filmed_scene()
        self.start_cameras(path)
        self.run_program("scene-project", "--scene", path)
        project, = self.folder.rglob("*.mcp")
        user = self.open_window(project)
        user.see("5 of 5 cameras selected.")
        user.click("OK")
        user.desktop.wait_for("^Simulated filmed")
        user.click("Cameras", "tree item")
        user.desktop.do("key", "Right")
        for camera in ("Camera #0", "Camera #101"):
            user.choose_for(camera, "s")  # to a scene camera
        user.click("Capture", "page tab")
        user.click("Start")
        user.see("Point Cloud Status: Reconstructing", "filler")
        user.click("Record")
        user.see("End Take", "check box")
        time.sleep(1.5)
        user.click("End Take")
        user.see("Take_t01", "tree item")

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
                         {1001: ((832, 832), 1, (11, 1001, 832, 832)), USB: ((640, 480), 2, (8, USB, 640, 480))})
        times = [set_time for set_time, _ in sets]
        self.assertEqual(times, sorted(times))
        self.assertTrue(1 < times[-1] < PATIENCE, times[-1])

        frame, (width, height), pixels = next(images[USB] for _, images in sets if USB in images)
        self.assertEqual((width, height), (320, 240))
        truth = self.truth_of(scene, frame)
        markers = {marker["name"]: marker["position"] for marker in truth["markers"]}
        for camera in truth["cameras"]:
            for spot in camera["centroids"] if camera["serial"] in cameras else ():
                place = spot["x"], spot["y"]
                seen = cameras[camera["serial"]][2].pixel_of(markers[spot["marker"]])
                self.assertLess(math.dist(seen, place), 0.1, spot)
                if camera["serial"] == USB:
                    column, row = (int(value / 2) for value in place)
                    around = (pixels[width * y + x] for y in range(row - 1, row + 2)
                              for x in range(column - 1, column + 2))
                    self.assertGreater(max(around), 50, spot)
        self.assertLess(sorted(pixels)[len(pixels) // 2], 20, "the room is dark")


if __name__ == "__main__":
    run_tests()

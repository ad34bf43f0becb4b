"""Reads what the programs write by docs/file-formats.md alone, to the last byte."""

import ctypes
import io
import re
import struct
import subprocess
import zipfile

from camera_road import PATIENCE, PROGRAMS, ROOT, CameraRoadTest, environment_in, run_tests
from fbx_reader import Fbx

PAGE = (ROOT / "docs/file-formats.md").read_text(encoding="utf-8")
UNITS = {"m": 1, "cm": 100, "mm": 1000}  # in a metre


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
        for model in ("untitled.skl", "untitled.rgb"):
            content = Content(project.with_name(model))
            content.text(), content.text()
            self.assertEqual(content.get("ii"), (1, 3))

        block = project.with_name("sceneav.cal").read_bytes()
        self.assertEqual(len(block), 8480)
        library = ctypes.CDLL(PROGRAMS.parent / "lib/libworkstation-core.so")
        self.assertIn(library.GetCameraCount(block, len(block)), range(1, 25))

        monitor = self.start_monitor("--calibration", scene, "--record", "walk.pt2", "--seconds", "1")
        monitor.process.wait(PATIENCE)
        frame_count, last = read_take_2d(self.folder / "walk.pt2")
        self.assertGreater(frame_count, 60)
        self.assertGreater(max(map(len, last)), 20)

        self.run_program("trajectorize", "walk.pt2", "--model", project.with_name("untitled.skl"), "--out", "walk.pt3",
                         "--out", "walk.c3d", "--out", "walk.fbx", "--out", "walk.bvh")
        tracks = read_take_3d(self.folder / "walk.pt3")
        self.check_exports(tracks)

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


if __name__ == "__main__":
    run_tests()

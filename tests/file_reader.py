"""Reads the files of projects by docs/file-formats.md alone, to the last byte.

Called with a model's file, it prints the kind of its face, and a line for each bone and marker: its place on the bone
above, its place in the world, and its name.
"""

import collections
import ctypes
import io
import itertools
import math
import pathlib
import re
import struct
import subprocess
import sys
import zipfile

PAGE = (pathlib.Path(__file__).resolve().parent.parent / "docs/file-formats.md").read_text(encoding="utf-8")
DECIPHER_FILE = "_Z14DecryptProfileSt4spanIhLm18446744073709551615EE"  # as C++ compilers call it
# The standard's quantisation table for luminance, in the order of a JPEG file.
LUMINANCE = [16, 11, 12, 14, 12, 10, 16, 14, 13, 14, 18, 17, 16, 19, 24, 40, 26, 24, 22, 22, 24, 49, 35, 37, 29, 40, 58,
             51, 61, 60, 57, 51, 56, 55, 64, 72, 92, 78, 64, 68, 87, 69, 55, 56, 80, 109, 81, 87, 95, 98, 103, 104, 103,
             62, 77, 113, 121, 112, 100, 120, 92, 101, 103, 99]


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
        start, width, encoding = self.tell(), 2, "utf-16-le"
        if self.read(3) != b"\xff\xfe\xff":
            self.seek(start)
            width, encoding = 1, "cp1252"
        length = next(length for form, rest in (("B", 0xFF), ("H", 0xFFFF), ("I", None))
                      if (length := self.one(form)) != rest)
        return self.read(width * length).decode(encoding)

    def list(self, read_one):
        return [read_one() for _ in range(self.one())]

    def time_code(self):
        return self.get("2i") if self.one("B") else None


def read_calibration(content, library):
    """A .cal file, or what stands at the end of a 2D take: how the reconstruction was set, and its cameras by their
    serial numbers. The library is the workstation's core."""
    length, *kind = content.get("iii")
    stored = content.read()
    assert (length, kind) == (8 + len(stored), [35071, 7]), (length, len(stored), kind)
    archive = zipfile.ZipFile(io.BytesIO(stored))
    assert archive.namelist() == ["caldata.dat"]
    data = bytearray(archive.read("caldata.dat"))
    decipher = ctypes.CDLL(library)[DECIPHER_FILE]
    decipher.argtypes, decipher.restype = [ctypes.c_void_p, ctypes.c_size_t], None
    decipher((ctypes.c_char * len(data)).from_buffer(data), len(data))
    profile = Profile(bytes(data))
    camera_count, settings_count = profile.fields("ii")
    settings = [profile.settings() for _ in range(settings_count)]
    cameras = dict(profile.camera() for _ in range(camera_count))
    assert profile.one() == 39406
    return settings, cameras


class Part(Content):
    """Of a file, without its header."""

    def __init__(self, data):
        io.BytesIO.__init__(self, data)


class Profile(Part):
    """What the page calls the deciphered entry."""

    def field(self, form):
        is_set = self.one("B")
        assert is_set in (0, 1), (is_set, self.tell())
        return self.get(form) if is_set else None

    def fields(self, forms):
        """One number each, or None."""
        values = [self.field(form.replace("b", "B")) for form in forms.replace(" ", "")]
        assert all(form != "b" or value in (None, (0,), (1,)) for form, value in zip(forms.replace(" ", ""), values))
        return [value and value[0] for value in values]

    def settings(self):
        assert self.one() == 4386
        is_on, *settings = self.fields("b dd i dd i")
        assert is_on == 1
        self.fields("ii dd b i")
        has_limits, *limits = self.fields("b dddddd")
        self.fields("b ii")
        return settings, limits if has_limits else None

    def camera(self):
        assert self.one() == 13124
        serial, *_ = self.fields("iiii")
        *size, _, _, _, _, _, _, _, _ = self.fields("ii iii ii iii")
        self.fields("bbbb d")
        form, = self.fields("i")
        result = self.field("172s")
        numbers = self.fields("dd dd ddd ddd ddddddddd")
        for _ in range(*self.fields("i")):
            assert self.field("iiii"), "a masked rectangle"
        if self.one("B"):
            columns, rows, *_ = self.get("iiii")
            assert len(self.read(columns * rows)) == columns * rows
        self.fields("bb")
        numbers += self.fields("dd")
        if form == 1:
            return serial, CameraFields(tuple(size), numbers)
        assert form == 0 and result[0][:4] == bytes([1, 0, 0, 0])
        return serial, CameraSlots(result[0][4:] + bytes(4))


def read_take_2d(path, library):
    """The number of frames, the spots of each camera in the last one, and the calibration."""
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
    return frame_count, frame, read_calibration(take, library)


def read_take_3d(path):
    """{(model, marker): [(x, y, z) or None, ...]}, and the keys of the same"""
    take = Content(path)
    take.text(), take.text()
    _, rate, count, length = take.get("f i i i")
    assert rate == 120

    keys = {}

    def trajectory():
        key, marker, model = take.one(), take.text(), take.text()
        samples = take.list(lambda: take.get("ffff i"))
        gaps = take.list(lambda: take.get("HH"))
        runs = [list(run) for _, run in itertools.groupby(range(len(samples)), lambda frame: samples[frame][0] < 0)]
        missing = [(run[0], len(run)) for run in runs if samples[run[0]][0] < 0]
        assert gaps == [gap for gap in missing if max(gap) <= 65535], marker
        assert (key == 0) == (model == "")
        keys[model, marker] = key
        return (model, marker), [None if time < 0 else place for time, *place, _ in samples]

    labelled = dict(trajectory() for _ in range(count))
    assert {len(samples) for samples in labelled.values()} == {length}
    assert len(take.list(lambda: take.get("fff"))) == 8, "cameras"
    take.list(trajectory)
    take.list(take.time_code)
    assert not take.read()
    return labelled, {name: keys[name] for name in labelled}


def turned(place, rotation):
    """By a quaternion x, y, z, w."""
    *axis, w = rotation

    def cross(a, b):
        return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]

    across = cross(axis, place)
    return [p + 2 * (w * a + b) for p, a, b in zip(place, across, cross(axis, across))]


Bone = collections.namedtuple("Bone", "name parent place rotation lengths mirror")
Marker = collections.namedtuple("Marker", "name parent place first_place")  # of which the parent is its bone


def in_world(part):
    """Where a marker or a bone's joint is."""
    place, bone = part.place, part.parent
    while bone:
        place, bone = [a + b for a, b in zip(turned(place, bone.rotation), bone.place)], bone.parent
    return place


class Model:

    def __init__(self, path):
        model = Content(path)
        model.text(), model.text()
        assert model.get("ii") == (1, 3)
        self.number = model.one()
        self.name, mesh = model.text(), model.text()
        assert mesh == "" or mesh.isdecimal(), mesh
        assert all(scale > 0 for scale in model.get("fff"))
        _, self.kind_of_face, _, _ = model.get("iiii")
        _, label_bone = model.get("ii")
        by_id = {0: None}

        def bone():
            number, name, parent = model.one(), model.text(), by_id[model.one()]
            place, rotation = model.get("fff"), model.get("ffff")
            _, shortest, _, longest = model.get("ffff")
            *_, mirror = model.get("iii")
            model.get("fff ffff fff")
            _, _, greatest_twist, least_twist, _ = model.get("i ffff")
            assert greatest_twist >= least_twist, name
            model.get("iii")
            by_id[number] = Bone(name, parent, place, rotation, (shortest, longest), mirror)
            return by_id[number]

        self.bones = model.list(bone)
        assert label_bone < len(self.bones)
        for entry in self.bones:
            other_side = entry.name.translate({ord("L"): "R", ord("R"): "L"})
            assert entry.mirror == 0 or by_id[entry.mirror].name == other_side, entry.name

        numbers = []

        def marker():
            numbers.append(model.one())
            return Marker(model.text(), by_id[model.one()], model.get("fff"), model.get("fff"))

        self.markers = model.list(marker)
        self.keys = {(self.name, marker.name): self.number * 65536 + number
                     for marker, number in zip(self.markers, numbers)}
        model.list(lambda: (model.text(), model.get("ii 16f")))
        assert not model.read()


def times(matrix, vector):
    return [sum(a * b for a, b in zip(row, vector)) for row in matrix]


def by_columns(numbers):
    return [numbers[row::3] for row in range(3)]


def through_lens(x, y, radial, p1, p2):
    r2 = x * x + y * y
    factor = 1 + sum(k * r2 ** power for power, k in enumerate(radial, 1))
    return (x * factor + 2 * p1 * x * y + p2 * (r2 + 2 * x * x),
            y * factor + p1 * (r2 + 2 * y * y) + 2 * p2 * x * y)


class CameraSlots:
    """A camera's 172 bytes."""

    def __init__(self, data):
        self.size, self.error = struct.unpack_from("<ii", data), struct.unpack_from("<ff", data, 8)
        slots = struct.unpack("<43f", data)
        self.k, self.r = by_columns(slots[4:13]), by_columns(slots[13:22])
        self.lens = [slots[first:first + 3] for first in (28, 31, 34)]
        self.minus_rc, self.place, self.distortion = slots[22:25], slots[25:28], slots[37:41]
        assert data[41 * 4:] == bytes(8)

    def distance(self, point, pixel):
        """Between where the camera sees a point of the world and this pixel."""
        seen = times(self.r, [a - b for a, b in zip(point, self.place)])
        assert math.dist(seen, [a + b for a, b in zip(times(self.r, point), self.minus_rc)]) < 1e-4
        column, row, depth = times(self.k, seen)
        m = self.lens
        x, y = (column / depth - m[0][2]) / m[0][0], (row / depth - m[1][2]) / m[1][1]
        x, y = through_lens(x, y, self.distortion[:2], *self.distortion[2:])
        return math.dist((m[0][0] * x + m[0][2], m[1][1] * y + m[1][2]), pixel)


class CameraFields:
    """A camera whose calibration stands in fields of its own."""

    def __init__(self, size, numbers):
        self.size = size
        self.centre, self.focal_lengths, self.radial, self.place = (numbers[:2], numbers[2:4], numbers[4:7],
                                                                    numbers[7:10])
        self.r, self.tangential = by_columns(numbers[10:19]), numbers[19:]

    def distance(self, point, pixel):
        """The same in the image of a lens without distortion."""
        x, y, depth = times(self.r, [a - b for a, b in zip(point, self.place)])
        seen = through_lens(*((a - c) / f for a, c, f in zip(pixel, self.centre, self.focal_lengths)), self.radial,
                            *self.tangential)
        return math.hypot(*(f * (a - b / depth) for f, a, b in zip(self.focal_lengths, seen, (x, y))))


def pixels_of(packet, revision, width, height):
    """Of the image in what a camera sent."""
    four, two = (0.75, 0.65, 0.5, 0.35), (0.5, 0.35)
    if revision in (11, 26):
        scan, quality, factors = packet[25:], packet[24], four if revision == 11 else (0.5, 0.5, 0.35, 0.35)
    elif revision == 21:
        scan, quality, factors = packet[8:-4], packet[1] >> 6, four
    else:
        scan, quality, factors = packet[8:-4], packet[1] >> 7, two
    factor = factors[quality]
    table = bytes(int(value * factor + (0 if factor == 0.5 else 0.5)) for value in LUMINANCE)

    def segment(kind, content):
        return struct.pack(">BBH", 0xFF, kind, len(content) + 2) + content

    file = (b"\xff\xd8" + segment(0xDB, b"\0" + table) +
            segment(0xC0, struct.pack(">BHHBBBB", 8, height, width, 1, 1, 0x11, 0)) +
            segment(0xDA, bytes([1, 1, 0, 0, 63, 0])) + scan + b"\xff\xd9")
    image = subprocess.run(["djpeg", "-pnm"], input=file, capture_output=True, check=True)
    assert not image.stderr, image.stderr
    header = f"P5\n{width} {height}\n255\n".encode()
    assert image.stdout.startswith(header), image.stdout[:20]
    return image.stdout[len(header):]


def read_greyscale_take(path):
    """Its title, its cameras by their serial numbers, and for each set its time and images by these numbers:
    the camera's frame number, width and height, and a function that returns the pixels."""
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
            pixels = take.read(size)
            return serials[slot], (frame, (width, height), lambda: pixels)
        assert (size, kind) == (0, 6)
        version, flags = take.get("BB")
        assert version == 3
        take.read(8 * (flags >> 1 & 1) + 33 * (flags & 1))
        low_frame, damaged, again, revision, _ = take.get("i B hh d")
        assert (low_frame & 0xFFFF, damaged, again) == (frame & 0xFFFF, 0, 6), image_time
        serial, two, packet_size = take.get("iii")
        assert (serial, two, revision) == (serials[slot], 2, decoders[slot][0])
        packet = take.read(packet_size)
        assert len(packet) == packet_size
        nothing, _, nothing_more = take.get("hh i")
        assert nothing == nothing_more == 0
        return serial, (frame, (width, height), lambda: pixels_of(packet, revision, *decoders[slot][2:]))

    def one_set():
        set_time, _ = take.one("f"), take.time_code()
        return set_time, dict(filter(None, take.list(image)))

    sets = [one_set() for _ in range(set_count)]
    assert not take.read() and set(shown) == set(recorded)
    return title, cameras, sets


def read_names_of_video_cameras(path, count):
    """What follows the block of a sceneav.cal: the index of the camera in use, and each one's name and microphone."""
    content = Content(path)
    content.read(8480)
    assert content.text() == "Video cameras, version 1"
    in_use, names = content.one(), [(content.text(), content.text()) for _ in range(count)]
    assert not content.read()
    return in_use, names


class Settings(Part):
    """Reads what the page's tables of settings say, whatever that is."""

    def value(self, kind):
        if kind.startswith("list of "):
            return self.list(lambda: self.values(kind.removeprefix("list of ")))
        return self.text() if kind == "text" else self.get("B" if kind.startswith("byte") else kind)

    def values(self, kinds):
        """One for each kind; several of them only where a kind says so, as 3i does."""
        values = (self.value(kind) for kind in re.findall(r"list of [^,]+|text|bytes?|\d*\w", kinds))
        return [value[0] if isinstance(value, tuple) and len(value) == 1 else value for value in values]

    def table(self, title):
        """The settings by their names."""
        version, rows = re.search(rf"^\| {title}(?:: a block, version (\d+))? \| \|\n\|---\|---\|\n((?:\|.*\n)+)", PAGE,
                                  re.MULTILINE).groups()
        content = self.block(int(version)) if version else self
        found = {}
        for row in rows.splitlines():
            names, kinds = re.sub(r" \([^)]*\)|`", "", row).strip("| ").split(" | ")
            group, colon, names = names.rpartition(": ")
            for name, value in zip(names.split("; "), content.values(kinds), strict=True):
                assert name == "unused" or group + colon + name not in found, name
                found[group + colon + name] = value
        assert not version or not content.read(), title
        return found

    def block(self, version):
        assert self.one() == version
        return Settings(self.read(self.one()))


def read_project(path):
    """Its title and comments, the paths of its files, and the settings of each page, if it has any."""
    project = Content(path)
    texts = project.text(), project.text()
    paths = [project.list(project.text) for _ in range(7)]
    assert project.one() in (0, 1)
    settings = Settings(project.read())
    if not settings.getvalue():  # no window has seen it
        return texts, paths, None
    pages = {title: settings.table(title) for title in ("Cameras", "Point Cloud", "Tracking", "Display", "Stream")}
    for title, page in pages.items() if settings.tell() < len(settings.getvalue()) else ():
        more = settings.block(1)
        if title in ("Display", "Stream"):
            rest = more.table(f"More of {title}")
            assert not page.keys() & rest, title
            page |= rest
        assert not more.read(), title
    assert not settings.read()
    if synchronisation := pages["Cameras"]["synchronisation"]:
        pages["Synchronisation"] = Settings(bytes(entry for entry, in synchronisation)).table("Synchronisation")
    return texts, paths, pages


if __name__ == "__main__":
    shown = Model(pathlib.Path(sys.argv[1]))
    print(shown.kind_of_face)
    for entry in shown.bones + shown.markers:
        print(*entry.place, *in_world(entry), entry.name)

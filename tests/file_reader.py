"""Reads the files of projects by docs/file-formats.md alone, to the last byte.

Called with a model's file, it prints the kind of its face, and a line for each bone and marker: its place on the bone
above, its place in the world, and its name. The functions at the end say what it does with other files.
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
        """Hours, minutes, seconds, frame and sub-frame."""
        if not self.one("B"):
            return None
        highest_down, sub_frame = self.get("2i")
        return *struct.pack(">i", highest_down), sub_frame

    def value(self, kind):
        if kind.startswith("list of "):
            return self.list(lambda: self.values(kind.removeprefix("list of ")))
        return self.text() if kind == "text" else self.get("B" if kind.startswith("byte") else kind)

    def values(self, kinds):
        """One for each kind; several of them only where a kind says so, as 3i does."""
        values = (self.value(kind) for kind in re.findall(r"list of [^,]+|text|bytes?|\d*\w", kinds))
        return [value[0] if isinstance(value, tuple) and len(value) == 1 else value for value in values]

    def table(self, title):
        """The settings by their names. Where the page names a setting's values, they have these names."""
        version, rows = re.search(rf"^\| {title}(?:: a block, version (\d+))? \| \|\n\|---\|---\|\n((?:\|.*\n)+)", PAGE,
                                  re.MULTILINE).groups()
        content = self.block(int(version)) if version else self
        found, meanings = {}, {}
        for row in rows.splitlines():
            names, kinds = row.replace("`", "").strip("| ").split(" | ")
            group, names = re.fullmatch(r"([^(;]*: )?(.*)", names).groups(default="")
            for name, value in zip(re.split(r"; (?![^(]*\))", names), content.values(kinds), strict=True):
                name, _, remark = name.partition(" (")
                if name.startswith("unused"):
                    expected = int(name.removeprefix("unused") or 0)
                    assert value in (expected, (expected,) * 2, (expected,) * 3), (title, row, value)
                    continue
                name = group + name
                assert name not in found, name
                same_as = re.match("as ([^,)]+)", remark)
                named = meanings[name] = (meanings.get(same_as[1], {}) if same_as else {}) | dict(
                    re.findall(r"(\d+) ([A-Z3][^,)]*)", remark))
                assert not named or str(value) in named or "else" in remark, (title, name, value)
                found[name] = named.get(str(value), value)
        assert not version or not content.read(), title
        return found

    def block(self, version):
        assert self.one() == version
        return Part(self.read(self.one()))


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
    if any(rest := profile.read()):
        rest = Part(rest)
        assert rest.one() == 21862 and set(rest.list(rest.one)) < set(cameras)
        assert not any(rest.read())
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

    def unused(self, forms):
        values = self.fields(forms)
        assert not any(values), (forms, values)

    def settings(self):
        assert self.one() == 4386
        is_on, *settings = self.fields("b dd i dd i")
        assert is_on == 1
        self.unused("ii dd b i")
        has_limits, *limits = self.fields("b dddddd")
        self.unused("b ii")
        return settings, limits if has_limits else None

    def camera(self):
        assert self.one() == 13124
        serial, revision, model = self.fields("iii")
        self.unused("i")
        *size, exposure, threshold, intensity, video_type, rate = self.fields("ii iii ii")
        self.unused("iii")
        ir_filter, gain, automatic_exposure, high_power = self.fields("bbbb")
        self.unused("d")
        form, = self.fields("i")
        result = self.field("172s")
        numbers = self.fields("dd dd ddd ddd ddddddddd")
        rectangles = [self.field("iiii") for _ in range(*self.fields("i"))]
        mask = None
        if self.one("B"):
            columns, rows, *cell = self.get("iiii")
            cells = self.read(columns * rows)
            assert len(cells) == columns * rows and set(cells) <= {0, 1}
            mask = Mask([cells[row * columns:][:columns] for row in range(rows)], cell)
        continuous, fan_off = self.fields("bb")
        numbers += self.fields("dd")
        if form == 1:
            camera = CameraFields(tuple(size), numbers)
        else:
            assert form == 0 and result[0][:4] == bytes([1, 0, 0, 0])
            camera = CameraSlots(result[0][4:] + bytes(4))
        camera.rectangles, camera.mask = rectangles, mask
        camera.settings = {"image width": size[0], "image height": size[1], "Thresh": threshold, "Expos": exposure,
                           "Intensity": intensity, "FPS": rate, "image": video_type, "IR Band-Pass Filter": ir_filter,
                           "IR LED Strobed": 1 - continuous if continuous is not None else None,
                           "High Power Mode": high_power, "revision": revision, "model": model, "automatic gain": gain,
                           "automatic exposure": automatic_exposure, "fan off while recording": fan_off}
        return serial, camera


Frame2D = collections.namedtuple("Frame2D", "time time_code seen")  # seen: the camera's frame number, and its spots


def read_take_2d(path, library):
    """The cameras' serial numbers, numbers and image sizes, the frames with what each camera has seen in the same
    order, and the calibration."""
    take = Content(path)
    take.text(), take.text()
    assert take.one() == 1, "frames that belong together by their numbers"
    frame_count, duration = take.get("if")
    cameras = take.list(lambda: take.get("iiii"))
    assert take.one() == 120

    def spots():
        count = take.one()
        if count == 0:
            return None, []
        time, number = take.get("fi")
        assert abs(time - frame_time) < 0.1
        found = [take.get("ifff") for _ in range(count)]
        assert [number for number, *_ in found] == list(range(1, count + 1))
        return number, [spot for _, *spot in found]

    frames = []
    for _ in range(frame_count):
        camera_count, frame_time = take.get("if")
        assert camera_count == len(cameras)
        frames.append(Frame2D(frame_time, take.time_code(), [spots() for _ in cameras]))
    assert abs(frame_time - duration) < 0.1
    return cameras, frames, read_calibration(take, library)


Take3D = collections.namedtuple("Take3D", "tracks keys seen_by camera_places time_codes")


def read_take_3d(path):
    """Its tracks as {(model, marker): [(x, y, z) or None, ...]}, by the same names the keys and, for each sample, the
    bits of the cameras that saw it. The cameras' places, and the frames' time codes."""
    take = Content(path)
    take.text(), take.text()
    start, rate, count, length = take.get("f i i i")
    assert (start, rate) == (0, 120)

    keys, seen_by = {}, {}

    def trajectory():
        key, marker, model = take.one(), take.text(), take.text()
        samples = take.list(lambda: take.get("ffff i"))
        gaps = take.list(lambda: take.get("HH"))
        runs = [list(run) for _, run in itertools.groupby(range(len(samples)), lambda frame: samples[frame][0] < 0)]
        missing = [(run[0], len(run)) for run in runs if samples[run[0]][0] < 0]
        assert gaps == [gap for gap in missing if max(gap) <= 65535], marker
        assert all(time < 0 or abs(time - frame / rate) < 0.05 for frame, (time, *_) in enumerate(samples))
        assert (key == 0) == (model == "")
        keys[model, marker] = key
        seen_by[model, marker] = [bits for *_, bits in samples]
        return (model, marker), [None if time < 0 else place for time, *place, _ in samples]

    labelled = dict(trajectory() for _ in range(count))
    assert {len(samples) for samples in labelled.values()} == {length}
    camera_places = take.list(lambda: take.get("fff"))
    take.list(trajectory)
    time_codes = take.list(take.time_code)
    assert not take.read()
    return Take3D(labelled, {name: keys[name] for name in labelled}, seen_by, camera_places, time_codes)


def numbers_of(bits):
    """Those of the cameras, of which the lowest bit is the first's."""
    return [number for number in range(1, 33) if bits >> number - 1 & 1]


def turned(place, rotation):
    """By a quaternion x, y, z, w."""
    *axis, w = rotation

    def cross(a, b):
        return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]

    across = cross(axis, place)
    return [p + 2 * (w * a + b) for p, a, b in zip(place, across, cross(axis, across))]


Mask = collections.namedtuple("Mask", "rows cell")  # a byte for each cell, and a cell's width and height
Bone = collections.namedtuple("Bone", "name parent place rotation mirror fields")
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
        self.name, self.mesh = model.text(), model.text()
        assert self.mesh == "" or self.mesh.isdecimal(), self.mesh
        self.scale = model.get("fff")
        self.marker_layout, self.kind_of_face, *unused = model.get("iiii")
        assert unused == [2, 10]
        self.symmetry, self.label_bone = model.get("ii")
        by_id = {0: None}

        def bone():
            fields = model.table("A bone")
            name = fields["name"]
            assert fields["greatest twist"] >= fields["least twist"], name
            by_id[fields["id"]] = Bone(name, by_id[fields["parent's id"]], fields["offset"], fields["rotation"],
                                       fields["same bone of the other side"], fields)
            return by_id[fields["id"]]

        self.bones = model.list(bone)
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
        self.views = model.list(lambda: (model.text(), *model.get("ii 16f")))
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
    if revision in (11, 26):
        scan, quality = packet[25:], packet[24]
    else:
        scan, quality = packet[8:-4], packet[1] >> (6 if revision == 21 else 7)
    factors = (re.search(rf"^\| {kind} \| from byte .* \| (.*) \|$", PAGE, re.MULTILINE)
               for kind in (revision, "other USB cameras"))
    factor = float(next(filter(None, factors))[1].split(", ")[quality])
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


# The camera's frame number, width and height, a function that returns the pixels, and the time. A compressed one also
# has whether it was damaged, and the camera's number.
Image = collections.namedtuple("Image", "frame size get_pixels time is_damaged camera", defaults=(None, None))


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
        assert take.one() == 0
        slots = CameraSlots(take.read(172))
        assert take.one() == 0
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
            return serials[slot], Image(frame, (width, height), lambda: pixels, image_time)
        assert (size, kind) == (0, 6)
        assert take.get("BB") == (3, 0)
        low_frame, damaged, again, revision, time = take.get("i B hh d")
        assert (low_frame & 0xFFFF, again) == (frame & 0xFFFF, 6)
        assert math.isclose(time, image_time, rel_tol=1e-6)
        serial, two, packet_size = take.get("iii")
        assert (serial, two, revision) == (serials[slot], 2, decoders[slot][0])
        packet = take.read(packet_size)
        assert len(packet) == packet_size
        nothing, number, nothing_more = take.get("hh i")
        assert nothing == nothing_more == 0
        return serial, Image(frame, (width, height), lambda: pixels_of(packet, revision, *decoders[slot][2:]), time,
                             damaged, number)

    def one_set():
        set_time, time_code = take.one("f"), take.time_code()
        assert time_code is None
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


def read_project(path):
    """Its title and comments, the paths of its files, whether it captures a face, and the settings of each page, if it
    has any."""
    project = Content(path)
    texts = project.text(), project.text()
    paths = [project.list(project.text) for _ in range(7)]
    captures_face = project.one()
    assert captures_face in (0, 1)
    content = project.read()
    if content.endswith(b"KDIR"):
        length, = struct.unpack("<i", content[-8:-4])
        content, folder = content[:-8 - length], content[-8 - length:-8]
        assert folder.startswith(b"/"), path
    settings = Part(content)
    if not content:  # no window has seen it
        return texts, paths, captures_face, None
    pages = {title: settings.table(title) for title in ("Cameras", "Point Cloud", "Tracking", "Display", "Stream")}
    for title, page in pages.items() if settings.tell() < len(content) else ():
        more = settings.block(1)
        if title in ("Tracking", "Display", "Stream"):
            rest = more.table(f"More of {title}")
            assert not page.keys() & rest, title
            page |= rest
        assert not more.read(), title
    assert not settings.read(), path
    volume = [[pages["Point Cloud"][f"{axis} {end}"] for end in ("from", "to")] for axis in "XYZ"]
    assert all(low < high for low, high in volume) or volume == [[0, 0]] * 3
    if synchronisation := pages["Cameras"]["synchronisation"]:
        pages["Synchronisation"] = Part(bytes(entry for entry, in synchronisation)).table("Synchronisation")
    return texts, paths, captures_face, pages


def show_model(path, bone_name=None):
    """With the name of a bone instead what the file says of it, its first marker, and the whole model."""
    model = Model(path)
    if bone_name:
        bone, = (bone for bone in model.bones if bone.name == bone_name)
        for name, value in bone.fields.items():
            print(f"{name}: {value}")
        for marker in [marker for marker in model.markers if marker.parent is bone][:1]:
            print(f"marker: {marker.name} {marker.place} {marker.first_place}")
        print(f"mesh: {model.mesh}, scale: {model.scale}, layout: {model.marker_layout}", f"symmetry: {model.symmetry}",
              f"the bone with the name: {model.bones[model.label_bone].name}", f"views: {model.views}", sep="\n")
        return
    print(model.kind_of_face)
    for part in model.bones + model.markers:
        print(*part.place, *in_world(part), part.name)


def unpack_images(path):
    _, _, sets = read_greyscale_take(path)
    for set_time, images in sets:
        for image in images.values():
            path.with_name(f"{image.frame}.grey").write_bytes(image.get_pixels())
            print(set_time, image.time, image.is_damaged, image.camera)


def show_changes(*projects):
    """In a line for each but the first: the settings in which it differs from the one before, without the lists. All
    cameras must have the same settings."""
    def settings_of(path):
        _, _, captures_face, pages = read_project(pathlib.Path(path))
        shown = list(pages["Cameras"].values())[:10]
        for serial, own in pages["Cameras"]["cameras"]:
            assert own[:4] + own[5:] == (*shown[:4], *shown[5:]), serial
            assert f"{own[4]} {shown[4]}" in PAGE, "the image, whose name is shown"
        return {"capture volume": captures_face} | {
            f"{page}/{name}": f"{value:g}" if isinstance(value, float) else value for page, settings in pages.items()
            for name, value in settings.items() if page != "Synchronisation" and not isinstance(value, list)}

    for before, after in itertools.pairwise(map(settings_of, projects)):
        print(*(f"{name}: {value}" for name, value in after.items() if before[name] != value), sep="; ")


def show_table(*paths):
    """Those of the page with the files' names, and an empty line behind each."""
    for path in map(pathlib.Path, paths):
        for name, value in Part(path.read_bytes()).table(path.name).items():
            print(f"{name}: {value:g}" if isinstance(value, float) else f"{name}: {value}")
        print()


def show_video_cameras(path, count):
    in_use, names = read_names_of_video_cameras(path, int(count))
    print(in_use, names)


def show_distances(path, library, serial, *numbers):
    """A camera's settings, its standard deviation and mean of the reprojection error, if it tells them, then how many
    pixels from others it sees points: x, y, z, column and row of each."""
    camera = read_calibration(Content(path), library)[1][int(serial)]
    print(*(f"{name}: {value}" for name, value in camera.settings.items()), sep=", ")
    print(*getattr(camera, "error", ()))
    for x, y, z, *pixel in zip(*[map(float, numbers)] * 5):
        print(camera.distance((x, y, z), pixel))


if __name__ == "__main__":
    first, *others = sys.argv[1:]
    first = pathlib.Path(first)
    show = {".grs": unpack_images, ".mcp": show_changes, ".cal": show_distances, "": show_table,
            "sceneav.cal": show_video_cameras}
    show.get(first.name, show.get(first.suffix, show_model))(first, *others)

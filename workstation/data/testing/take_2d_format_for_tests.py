#!/usr/bin/env python3
"""The .pt2 take format once more, written from its layout alone, so that tests have somebody to ask who isn't the
program itself.

  take_2d_format_for_tests.py show FILE             prints a take of the present version; it fails when anything in the
                                                    file isn't what the layout allows or would be written differently
  take_2d_format_for_tests.py make VERSION FILE     writes the take below as a file of an older (or the present) version
"""
import struct
import sys

# The take that `make` writes. Camera 1 has missed its last two frames.
CAMERAS = [(1000 + c, 11 + c, 640 + c, 480 + c) for c in range(3)]
FRAME_COUNTS = [12, 10, 12]


def sample_time(frame):
    return frame * 0.5


def sample_points(camera, frame):
    return [(p + 1, 100.0 * camera + p + 0.25, frame + 0.5, 10.0 + p) for p in range((camera + frame) % 4)]


class Writer:
    def __init__(self):
        self.data = bytearray()

    def put(self, form, *values):
        self.data += struct.pack("<" + form, *values)

    def string(self, text):
        wide = text.encode("utf-16-le")
        length = len(wide) // 2
        self.data += b"\xff\xfe\xff"
        if length < 255:
            self.put("B", length)
        elif length < 0xFFFE:
            self.put("BH", 255, length)
        else:
            self.put("BHI", 255, 0xFFFF, length)
        self.data += wide


class Reader:
    def __init__(self, data):
        self.data = data
        self.position = 0

    def get(self, form):
        values = struct.unpack_from("<" + form, self.data, self.position)
        self.position += struct.calcsize("<" + form)
        return values if len(values) > 1 else values[0]

    def string(self):
        assert self.get("3s") == b"\xff\xfe\xff", "a string without its mark"
        length = self.get("B")
        if length == 255:
            length = self.get("H")
            if length == 0xFFFF:
                length = self.get("I")
        wide = self.data[self.position:self.position + 2 * length]
        self.position += 2 * length
        return wide.decode("utf-16-le")


def write_frame(out, version, time, timecode, slots):
    """Each slot is (time, frame ID, points) or None."""
    out.put("if", len(slots), time)
    if version >= 9:
        out.put("B", 1 if timecode else 0)
        if timecode:
            out.put("Ii", *timecode)
    for slot in slots:
        if not slot or not slot[2]:
            out.put("i", 0)
            continue
        set_time, frame_id, points = slot
        out.put("ifi", len(points), set_time, frame_id)
        for number, x, y, area in points:
            out.put("iff", number, x, y)
            if version >= 8:
                out.put("f", area)


def write_take(version, title, notes, flag, duration, cameras, rate, frames):
    out = Writer()
    if version >= 0:
        out.put("4si", b"KPT2", version)
    if version >= 1:
        out.string(title)
        out.string(notes)
    if version >= 2:
        out.put("i", flag)
    if version >= 4:
        out.put("i", len(frames))
        if version >= 6:
            out.put("f", duration)
        out.put("i", len(cameras))
        for camera in cameras:
            out.put("IIii", *camera)
        if version >= 7:
            out.put("i", rate)
        for frame in frames:
            write_frame(out, version, *frame)
    else:
        out.put("i", len(cameras))
        for position, (serial, number, width, height) in enumerate(cameras):
            out.put("I", serial)
            if version >= 3:
                out.put("I", number)
            out.put("iii", width, height, FRAME_COUNTS[position])
            for frame in range(FRAME_COUNTS[position]):
                points = sample_points(position, frame)
                out.put("fii", sample_time(frame), 250 + frame & 255, len(points))
                for point in points:
                    out.put("iff", *point[:3])
    return bytes(out.data)


def make(version):
    frames = []
    for frame in range(max(FRAME_COUNTS)):
        slots = [(sample_time(frame), 250 + frame & 255, sample_points(camera, frame))
                 if frame < FRAME_COUNTS[camera] else None for camera in range(len(CAMERAS))]
        timecode = (0x01020300 + frame, frame) if frame % 2 else None
        frames.append((sample_time(frame), timecode, slots))
    duration = sample_time(len(frames) - 1)
    return write_take(version, "Läufer", "zweite\r\nZeile", 1, duration, CAMERAS, 50, frames)


def show(data):
    source = Reader(data)
    signature, version = source.get("4si")
    assert (signature, version) == (b"KPT2", 9), "not a take of the present version"
    title, notes, flag = source.string(), source.string(), source.get("i")
    frame_count, duration = source.get("if")
    cameras = [source.get("IIii") for _ in range(source.get("i"))]
    rate = source.get("i")
    frames = []
    for _ in range(frame_count):
        slot_count, time, has_timecode = source.get("ifB")
        assert slot_count == len(cameras), "a frame with other cameras"
        timecode = source.get("Ii") if has_timecode else None
        slots = []
        for _ in range(slot_count):
            point_count = source.get("i")
            if point_count == 0:
                slots.append(None)
                continue
            set_time, frame_id = source.get("fi")
            slots.append((set_time, frame_id, [source.get("ifff") for _ in range(point_count)]))
        frames.append((time, timecode, slots))
    again = write_take(version, title, notes, flag, duration, cameras, rate, frames)
    assert again == data[:source.position], "the same take is written differently"

    print(f"{title}|{notes}|{flag}|{frame_count}|{duration:.9g}|{rate}|{len(data) - source.position} bytes behind")
    for camera in cameras:
        print("camera", *camera)
    for time, timecode, slots in frames:
        print(f"frame {time:.9g}", *(timecode or ()))
        for slot, content in enumerate(slots):
            if content:
                points = " ".join(f"{n}:{x:.9g},{y:.9g},{area:.9g}" for n, x, y, area in content[2])
                print(f"{slot} {content[0]:.9g} {content[1]} {points}")


if __name__ == "__main__":
    if sys.argv[1] == "show":
        with open(sys.argv[2], "rb") as file:
            show(file.read())
    else:
        with open(sys.argv[3], "wb") as file:
            file.write(make(int(sys.argv[2])))

#!/usr/bin/env python3
"""The .pt3 take format once more, written from its layout alone, so that tests have somebody to ask who isn't the
program itself.

  take_3d_format_for_tests.py show FILE...    prints takes of the present version; it fails when anything in a file isn't
                                              what the layout allows or would be written differently
  take_3d_format_for_tests.py make FOLDER     writes the take below in every version: -1.pt3 to 8.pt3
"""
import sys

from take_2d_format_for_tests import Reader, Writer

# The take that `make` writes: (key, marker, model, samples, gaps), each sample (time, x, y, z, cameras) or None.
TRACKS = [
    (0x00070003, "LFWT", "Hüfte", [(0.0, 1.0, 2.0, 3.0, 5), None, (0.02, 1.5, 2.5, 3.5, 0)], [(1, 1)]),
    (0x00070004, "RFWT", "Hüfte", [None, None, (0.02, -1.0, 0.25, 0.5, 3)], [(0, 2)]),
]
UNLABELED = [(0, "Unlabeled1", "", [None, (0.01, 7.0, 8.0, 9.0, 1)], [(0, 1)])]
CAMERAS = [(0.5, 2.0, -3.0), (-0.5, 2.5, 3.0)]
TIMECODES = [None, (0x01020304, 5)]


def write_track(out, version, key, marker, model, samples, gaps):
    out.put("i", key)
    out.string(marker)
    if version > 3:
        out.string(model)
    out.put("i", len(samples))
    for sample in samples:
        out.put("ffffi", *(sample or (-1.0, 0, 0, 0, 0)))
    out.put("i", len(gaps))
    for start, length in gaps:
        out.put("HH", start, length)


def write_take(version, title, notes, start_time, rate, length, tracks, cameras, unlabeled, timecodes):
    out = Writer()
    if version >= 0:
        out.put("4si", b"KPT3", version)
    if version >= 1:
        out.string(title)
        out.string(notes)
    if version >= 6:
        out.put("f", start_time)
    if version >= 7:
        out.put("i", rate)
    out.put("ii", len(tracks), length)
    for track in tracks:
        write_track(out, version, *track)
    if version >= 2:
        out.put("i", len(cameras))
        for position in cameras:
            out.put("fff", *position)
    if version >= 5:
        out.put("i", len(unlabeled))
        for track in unlabeled:
            write_track(out, version, *track)
    elif version >= 3:
        # Two records in the old form, one of them empty.
        out.put("iiii", 2, 0, 3, 77)
        out.put("15f", *range(15))
    if version >= 8:
        out.put("i", len(timecodes))
        for timecode in timecodes:
            out.put("B", 1 if timecode else 0)
            if timecode:
                out.put("Ii", *timecode)
    return bytes(out.data)


def make(version):
    return write_take(version, "Läufer", "zweite\r\nZeile", 2.5, 50, 3, TRACKS, CAMERAS, UNLABELED, TIMECODES)


def read_track(source):
    key, marker, model = source.get("i"), source.string(), source.string()
    samples = [source.get("ffffi") for _ in range(source.get("i"))]
    samples = [sample if sample[0] >= 0 else None for sample in samples]
    gaps = [source.get("HH") for _ in range(source.get("i"))]
    return key, marker, model, samples, gaps


def show_track(kind, track):
    key, marker, model, samples, gaps = track
    print(f"{kind} {key >> 16}:{key & 0xffff} {marker}|{model}|{len(samples)} gaps", *(f"{s}+{n}" for s, n in gaps))
    for frame, sample in enumerate(samples):
        if sample:
            print(f"{frame}: {sample[0]:.6g} {sample[1]:.6g},{sample[2]:.6g},{sample[3]:.6g} {sample[4]}")


def show(data):
    source = Reader(data)
    signature, version = source.get("4si")
    assert (signature, version) == (b"KPT3", 8), "not a take of the present version"
    title, notes, start_time, rate = source.string(), source.string(), source.get("f"), source.get("i")
    track_count, length = source.get("ii")
    tracks = [read_track(source) for _ in range(track_count)]
    cameras = [source.get("fff") for _ in range(source.get("i"))]
    unlabeled = [read_track(source) for _ in range(source.get("i"))]
    timecodes = [source.get("Ii") if source.get("B") else None for _ in range(source.get("i"))]
    again = write_take(version, title, notes, start_time, rate, length, tracks, cameras, unlabeled, timecodes)
    assert again == data, "the same take is written differently"

    print(f"{title}|{notes}|{start_time:.6g}|{rate}|{length}")
    for track in tracks:
        show_track("track", track)
    for position in cameras:
        print("camera", *(f"{value:.6g}" for value in position))
    for track in unlabeled:
        show_track("unlabeled", track)
    for timecode in timecodes:
        print("timecode", *(timecode or ()))


if __name__ == "__main__":
    if sys.argv[1] == "show":
        for path in sys.argv[2:]:
            with open(path, "rb") as file:
                show(file.read())
    else:
        for version in range(-1, 9):
            with open(f"{sys.argv[2]}/{version}.pt3", "wb") as file:
                file.write(make(version))

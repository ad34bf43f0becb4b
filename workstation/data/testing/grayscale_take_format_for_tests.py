#!/usr/bin/env python3
"""The .grs take format once more, written from its layout alone, so that tests have somebody to ask who isn't the
program itself.

  grayscale_take_format_for_tests.py show FILE           prints a take of the present version; it fails when anything
                                                         in the file isn't what the layout allows or would be written
                                                         differently
  grayscale_take_format_for_tests.py make VERSION FILE   writes the take below as a file of an older (or the present)
                                                         version
"""
import struct
import sys
import zlib

sys.dont_write_bytecode = True
from take_2d_format_for_tests import Reader, Writer  # noqa: E402

RAW, MJPEG = 1, 6
WIDTH, HEIGHT = 32, 16

# The take that `make` writes: slot 1 sends raw images, slot 3 compressed ones, and misses every third set.
SHOWN, RECORDED = [3, 1], [1, 3]
IDS = [0, 4001, 0, 4003]
SETS = 7


def raw_image(number):
    return bytes((x + 2 * y + 5 * number) % 256 for y in range(HEIGHT) for x in range(WIDTH))


def pack_bits(bits):
    bits += "1" * (-len(bits) % 8)
    return bytes(int(bits[i:i + 8], 2) for i in range(0, len(bits), 8))


def jpeg_file(level):
    """A grey JPEG file whose pixels are all 128 + level; the level has four bits and begins with a 1."""
    def segment(marker, content):
        return struct.pack(">BBH", 0xFF, marker, len(content) + 2) + content
    # Two codes for the mean of a block ("0": as before, "10": four bits follow), one for "no more coefficients".
    means = bytes([1, 1] + [0] * 14 + [0, 4])
    others = bytes([1] + [0] * 15 + [0])
    blocks = WIDTH // 8 * (HEIGHT // 8)
    return (b"\xff\xd8" + segment(0xDB, bytes([0] + [8] * 64)) +
            segment(0xC0, struct.pack(">BHHBBBB", 8, HEIGHT, WIDTH, 1, 1, 0x11, 0)) +
            segment(0xC4, b"\x00" + means) + segment(0xC4, b"\x10" + others) +
            segment(0xDA, bytes([1, 1, 0, 0, 63, 0])) +
            pack_bits(f"10{level:04b}0" + "00" * (blocks - 1)) + b"\xff\xd9")


def camera_packet(level, frame_id):
    """The same image as cameras of revision 11 send it, quality 75."""
    blocks = WIDTH // 8 * (HEIGHT // 8)
    scan = pack_bits(f"101{level:04b}1010" + "001010" * (blocks - 1))
    return struct.pack("<H18xIB", 0x1003, frame_id, 2) + scan


def write_compressed_frame(out, form, frame_id, time, packet):
    """form 3: as it is written today; 2: by older programs."""
    out.put("BB", form, 0)
    out.put("iBhhdiii", frame_id, 0, MJPEG, 11, time, 4003, 2, len(packet))
    out.data += packet
    out.put("hhi", 0, 0, 0)


def read_compressed_frame(source):
    start = source.position
    form, sync = source.get("BB")
    assert form == 3 and sync & ~15 == 0, "not a compressed frame of the present form"
    if sync & 2:
        source.get("ii")
    if sync & 1:
        source.get("8iB")
    _, _, kind, _, _, _, compression, size = source.get("iBhhdiii")
    assert (kind, compression) == (MJPEG, 2), "not an image"
    packet = source.get(f"{size}s")
    objects, _, segments = source.get("hhi")
    assert objects == segments == 0, "blobs in an image"
    return source.data[start:source.position], packet


def write_calibration(out, slots):
    """slots: the 43 values as 172 bytes, or None."""
    out.put("i", 1 if slots else 0)
    if slots:
        out.put("i172si", 0, slots, 0)


def write_table(out, version, shown, recorded, ids, sizes, divisors, calibrations, decoders):
    for values, form in ((shown, "i"), (recorded, "i"), (ids, "I")):
        out.put("i", len(values))
        for value in values:
            out.put(form, value)
    out.put("i", len(sizes))
    for size in sizes:
        out.put("ii", *size)
    out.put("i", len(divisors))
    for divisor in divisors:
        out.put("i", divisor)
    out.put("i", len(calibrations))
    for calibration in calibrations:
        write_calibration(out, calibration)
    if version >= 2:
        out.put("i", len(decoders))
        for decoder in decoders:
            out.put("iiii" if decoder[0] else "i", *decoder)
        out.put("i", 2)


def write_header(out, version, title, comments):
    out.put("4si", b"KGRS", version)
    out.string(title)
    out.string(comments)


def write_jpeg_image(out, version, number, time):
    if number % 3 == 2:
        out.put("i", -1)
        return
    level, frame_id = 8 + number, 200 + number
    jpeg = jpeg_file(level) if version < 2 else b""
    out.put("iiiiiif", 3, len(jpeg), MJPEG, WIDTH, HEIGHT, frame_id, time + 0.125)
    out.data += jpeg
    if version >= 2:
        write_compressed_frame(out, version, frame_id, time, camera_packet(level, frame_id))


def make(version):
    out = Writer()
    write_header(out, version, "Läufer", "zweite\r\nZeile")
    out.put("i", SETS)
    calibration = struct.pack("<ii", WIDTH, HEIGHT) + struct.pack("<41f", *range(2, 43))
    write_table(out, version, SHOWN, RECORDED, IDS, [(0, 0), (2 * WIDTH, 2 * HEIGHT), (0, 0), (WIDTH, HEIGHT)],
                [0, 2, -1, 1] if version < 3 else [1, 2, 1, 1], [None, calibration, None, None], [(0,), (0,), (0,), (11, 4003, WIDTH, HEIGHT)])
    for number in range(SETS):
        time = number * 0.25
        out.put("f", time)
        if version >= 3:
            out.put("B", number % 2)
            if number % 2:
                out.put("Ii", 0x01020300 + number, number)
        out.put("i", len(SHOWN))
        write_jpeg_image(out, version, number, time)
        out.put("i", 1)
        image = raw_image(number)
        out.put("iiiiif", len(image), RAW, WIDTH, HEIGHT, 100 + number, time + 0.125)
        out.data += image
    return bytes(out.data)


def show(data):
    source, out = Reader(data), Writer()

    def values(form):
        return [source.get(form) for _ in range(source.get("i"))]

    signature, version = source.get("4si")
    assert (signature, version) == (b"KGRS", 3), "not a take of the present version"
    title, comments = source.string(), source.string()
    write_header(out, version, title, comments)
    count = source.get("i")
    out.put("i", count)
    shown, recorded, ids, sizes, divisors = (values(form) for form in ("i", "i", "I", "ii", "i"))
    calibrations = []
    for _ in range(source.get("i")):
        present = source.get("i")
        calibrations.append(source.get("i172si")[1] if present else None)
    decoders = []
    for _ in range(source.get("i")):
        revision = source.get("i")
        decoders.append((revision, *source.get("iii")) if revision else (0,))
    assert source.get("i") == 2, "compressed frames of an unknown version"
    write_table(out, version, shown, recorded, ids, sizes, divisors, calibrations, decoders)

    print(f"{title}|{comments}|{count}|shown {shown}|recorded {recorded}")
    for slot, entry in enumerate(zip(ids, sizes, divisors, calibrations, decoders)):
        print(f"camera {slot}:", *entry[:3], zlib.crc32(entry[3] or b""), *entry[4])
    for _ in range(count):
        time, has_timecode = source.get("fB")
        out.put("fB", time, has_timecode)
        if has_timecode:
            out.put("Ii", *source.get("Ii"))
        images = source.get("i")
        out.put("i", images)
        line = f"{time:.9g}"
        for _ in range(images):
            slot = source.get("i")
            out.put("i", slot)
            if slot == -1:
                line += " -"
                continue
            size, kind, width, height, frame_id, image_time = source.get("iiiiif")
            out.put("iiiiif", size, kind, width, height, frame_id, image_time)
            if kind == MJPEG:
                assert size == 0, "raw bytes in front of a compressed frame"
                stored, pixels = read_compressed_frame(source)
            else:
                stored = pixels = source.get(f"{size}s")
            out.data += stored
            line += f" {slot}:{kind},{width}x{height},{frame_id},{image_time:.9g},{zlib.crc32(pixels)}"
        print(line)
    assert source.position == len(data), "bytes behind the last set"
    assert bytes(out.data) == data, "the same take is written differently"


if __name__ == "__main__":
    if sys.argv[1] == "show":
        with open(sys.argv[2], "rb") as file:
            show(file.read())
    else:
        with open(sys.argv[3], "wb") as file:
            file.write(make(int(sys.argv[2])))

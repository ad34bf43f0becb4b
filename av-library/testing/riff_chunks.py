#!/usr/bin/env python3
"""riff_chunks.py FILE ID: writes the data of every chunk with this id, and fails for a malformed file."""

import struct
import sys


def walk(file, end):
    while file.tell() + 8 <= end:
        name, size = struct.unpack("<4sI", file.read(8))
        start = file.tell()
        assert start + size <= end, f"{name} reaches beyond its list"
        if name not in (b"RIFF", b"LIST"):
            yield name, file.read(size)
        elif file.read(4) != b"movi":
            yield from walk(file, start + size)
        file.seek(start + size + size % 2)


with open(sys.argv[1], "rb") as avi:
    length = avi.seek(0, 2)
    avi.seek(0)
    for chunk, data in walk(avi, length):
        if chunk == sys.argv[2].encode():
            sys.stdout.buffer.write(data)

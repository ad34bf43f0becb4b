"""Reads a ".skl" file to its last byte, independently of the program.

Prints a line for each bone and each marker: its name, and its offset in metres.
"""

import io
import struct
import sys

file = io.BytesIO(open(sys.argv[1], "rb").read())


def numbers(form):
    return struct.unpack("<" + form, file.read(struct.calcsize("<" + form)))


def text():
    mark, length = numbers("3sB")
    assert mark == b"\xff\xfe\xff"
    return file.read(2 * length).decode("utf-16-le")


assert numbers("4si") == (b"KSKL", 8)
text(), text()  # title, comments
assert numbers("2i") == (1, 3)  # one model, a skeleton
numbers("i"), text(), text(), numbers("3f6i")  # id, name, mesh, scale and settings
for _ in range(*numbers("i")):
    _, name, (_, *offset) = numbers("i"), text(), numbers("i3f")
    numbers("4f4f3i10fi4f3i")  # rotation, limits and shape
    print(name, *offset)
for _ in range(*numbers("i")):
    _, name, (_, *offset) = numbers("i"), text(), numbers("i3f")
    numbers("3f")  # where it was at first
    print(name, *offset)
assert numbers("i") == (0,)  # attached views
assert not file.read()

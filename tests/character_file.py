"""Reads and writes the ".skl" file of a character, independently of the program."""

import struct


class CharacterFile:
    """All fields of a character's ".skl" file, to its last byte."""

    HEAD = [("kind", "4s"), ("version", "i"), ("title", str), ("comments", str), ("models", "i"), ("type", "i"),
            ("number", "i"), ("name", str), ("mesh", str), ("scale", "3f"), ("bones", "i")]
    BONE = [("id", "i"), ("name", str), ("parent", "i"), ("offset", "3f"), ("rotation", "4f"), ("limits", "4f"),
            ("subsets", "2i"), ("mirror", "i"), ("shape position", "3f"), ("shape rotation", "4f"),
            ("shape scale", "3f"), ("binding", "12f"), ("code", "i")]

    def __init__(self, path):
        self._bytes, self._place = path.read_bytes(), 0
        self.head = self._read(self.HEAD)
        self.bones = [self._read(self.BONE) for _ in range(self.head["bones"])]
        assert self._place == len(self._bytes), f"{len(self._bytes) - self._place} bytes are left over"

    def _read(self, fields):
        return {name: self._text() if form is str else self._numbers(form) for name, form in fields}

    def _numbers(self, form):
        values = struct.unpack_from("<" + form, self._bytes, self._place)
        self._place += struct.calcsize("<" + form)
        return values if len(values) > 1 else values[0]

    def _text(self):
        assert self._numbers("3s") == b"\xff\xfe\xff"
        return self._numbers(f"{2 * self._numbers('B')}s").decode("utf-16-le")

    def write(self, path):
        def packed(fields, values):
            for name, form in fields:
                if form is str:
                    yield b"\xff\xfe\xff" + bytes([len(values[name])]) + values[name].encode("utf-16-le")
                else:
                    yield struct.pack("<" + form, *(values[name] if type(values[name]) is tuple else [values[name]]))

        path.write_bytes(b"".join([*packed(self.HEAD, self.head),
                                   *(piece for bone in self.bones for piece in packed(self.BONE, bone))]))

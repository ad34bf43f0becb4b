"""Reads ASCII FBX 6 files. It knows their grammar and shares nothing with the program's writer.

    fbx = Fbx.read(path)  # raises FbxError for bad syntax, key counts or connections
    fbx.objects["Model::C3D:optical"].properties()["Lcl Translation"]
    fbx.parent_of("Model::C3D:Body_Hip")
    fbx.curve("Take 1", "Model::C3D:Body_Hip", "T", "X")  # [(seconds, value), ...]
"""

import dataclasses
import pathlib
import re

UNITS_PER_SECOND = 46_186_158_000
SCENE = "Model::Scene"
_FIELDS_PER_KEY = 5  # time, value and three letters for the interpolation

_TOKEN = re.compile(r"""
    (?P<skip>[ \t]+|\r\n|;[^\r\n]*)
  | (?P<name>[A-Za-z_][\w. ]*):
  | "(?P<text>[^"\r\n]*)"
  | (?P<number>[-+]?\d+(?P<fraction>(\.\d*)?([eE][-+]?\d+)?))(?![\w.])
  | (?P<word>[A-Za-z_][\w+]*)
  | (?P<sign>[,{}])
""", re.VERBOSE)


class FbxError(AssertionError):
    pass


@dataclasses.dataclass
class Node:
    name: str
    values: list = dataclasses.field(default_factory=list)
    children: list = dataclasses.field(default_factory=list)

    def all(self, name, *first_values):
        """The children of that name whose values begin with the given ones."""
        return [child for child in self.children
                if child.name == name and tuple(child.values[:len(first_values)]) == first_values]

    def one(self, name, *first_values):
        found = self.all(name, *first_values)
        if len(found) != 1:
            raise FbxError(f"{self.name} {self.values} has {len(found)} of {name} {first_values}")
        return found[0]

    def walk(self):
        yield self
        for child in self.children:
            yield from child.walk()

    def properties(self):
        """The values of an object's properties by name, without their types and flags."""
        return {row.values[0]: row.values[3:] for row in self.one("Properties60").all("Property")}


def parse(text):
    """The nodes of a file, as the children of one without a name. Values may go on over any number of lines."""
    open_nodes = [Node("")]
    node = None  # the one that still takes values
    position = 0

    def fail(reason):
        line = text.count("\n", 0, position) + 1
        raise FbxError(f"line {line}: {reason}: {text[position:position + 40]!r}")

    while position < len(text):
        token = _TOKEN.match(text, position) or fail("not understood")
        kind = token.lastgroup
        if kind == "name":
            node, may_take_value = Node(token[kind]), True
            open_nodes[-1].children.append(node)
        elif token[0] == "}":
            if len(open_nodes) == 1:
                fail("nothing to close")
            open_nodes.pop()
            node = None
        elif kind != "skip":
            if node is None:
                fail("belongs to no node")
            if token[0] == "{":
                open_nodes.append(node)
                node = None
            elif token[0] == ",":
                if may_take_value and node.values:
                    fail("a value is missing")
                may_take_value = True
            else:
                if not may_take_value:
                    fail("a comma is missing")
                convert = str if kind != "number" else float if token["fraction"] else int
                node.values.append(convert(token[kind]))
                may_take_value = False
        position = token.end()
    if len(open_nodes) > 1:
        fail(f"{open_nodes[-1].name} isn't closed")
    return open_nodes[0]


def keys_of(channel):
    """[(seconds, value), ...]; as many as the channel says it has, and in the order of their times."""
    if not channel.all("KeyCount"):
        return []
    count = channel.one("KeyCount").values[0]
    fields = channel.one("Key").values if channel.all("Key") else []
    if len(fields) != count * _FIELDS_PER_KEY:
        raise FbxError(f"channel {channel.values} counts {count} keys and has {len(fields) / _FIELDS_PER_KEY}")
    times, values = fields[0::_FIELDS_PER_KEY], fields[1::_FIELDS_PER_KEY]
    if any(isinstance(field, str) for field in times + values):
        raise FbxError(f"channel {channel.values} has a key that is no number")
    if any(later <= earlier for earlier, later in zip(times, times[1:])):
        raise FbxError(f"the times of channel {channel.values} don't rise")
    return [(time / UNITS_PER_SECOND, value) for time, value in zip(times, values)]


class Fbx:
    def __init__(self, text):
        self.root = parse(text)
        self.objects = {}
        for node in self.root.one("Objects").children:
            if self.objects.setdefault(node.values[0], node) is not node:
                raise FbxError(f"two objects are named {node.values[0]}")
        # (kind, child, parent) and, for kind "OP", the parent's property
        self.connections = [tuple(node.values) for node in self.root.one("Connections").all("Connect")]
        self.takes = {node.values[0]: node for node in self.root.one("Takes").all("Take")}

        for _, child, parent, *_ in self.connections:
            for name in (child, parent):
                if name != SCENE and name not in self.objects:
                    raise FbxError(f"a connection names {name}, which is no object")
        for node in self.root.walk():
            if node.name == "Channel":
                keys_of(node)

    @classmethod
    def read(cls, path):
        return cls(pathlib.Path(path).read_bytes().decode("cp1252"))

    def parent_of(self, name):
        parents = [parent for kind, child, parent, *_ in self.connections if kind == "OO" and child == name]
        if len(parents) != 1:
            raise FbxError(f"{name} has the parents {parents}")
        return parents[0]

    def channel(self, take, model, kind, axis):
        """kind is "T", "R" or "S"."""
        transform = self.takes[take].one("Model", model).one("Channel", "Transform")
        return transform.one("Channel", kind).one("Channel", axis)

    def curve(self, take, model, kind, axis):
        return keys_of(self.channel(take, model, kind, axis))

    def value(self, take, model, kind, axis, key):
        """That of the key with this index; of a channel without keys, its default."""
        channel = self.channel(take, model, kind, axis)
        if not channel.all("Key"):
            return channel.one("Default").values[0]
        return channel.one("Key").values[key * _FIELDS_PER_KEY + 1]

"""Reads ASCII FBX 6 files. It knows their grammar and shares nothing with the program's writer.

    fbx = Fbx.read(path)  # raises FbxError for bad syntax, key counts or connections
    fbx.objects["Model::C3D:optical"].properties()["Lcl Translation"]
    fbx.parent_of("Model::C3D:Body_Hip")
    fbx.curve("Take 1", "Model::C3D:Body_Hip", "T", "X")  # [(seconds, value), ...]
"""

import bisect
import dataclasses
import pathlib
import re

UNITS_PER_SECOND = 46_186_158_000
SCENE = "Model::Scene"
# What follows a key's time, value and kind of interpolation: a smooth curve has automatic slopes or brings its own.
_LINEAR, _SMOOTH = "L", "U"

_TOKEN = re.compile(r"""
    (?P<skip>[ \t]+|\r\n|;[^\r\n]*)
  | (?P<name>[A-Za-z_]\w*|"[^"\r\n]+"):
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
            node, may_take_value = Node(token[kind].strip('"')), True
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


@dataclasses.dataclass
class Key:
    time: float  # seconds
    value: float
    is_linear: bool  # up to the next one


def keys_of(channel):
    """As many as the channel says it has, and in the order of their times."""
    if not channel.all("KeyCount"):
        return []
    count, = channel.one("KeyCount").values
    fields = iter(channel.one("Key").values)
    keys = []
    for time in fields:
        value, interpolation = next(fields), next(fields)
        if not isinstance(time, int) or isinstance(value, str) or interpolation not in (_LINEAR, _SMOOTH):
            raise FbxError(f"channel {channel.values} has the key {time}, {value}, {interpolation}")
        if interpolation == _SMOOTH and (next(fields), next(fields)) != ("a", "n"):
            raise FbxError(f"channel {channel.values} has slopes that this reader doesn't know")
        keys.append(Key(time / UNITS_PER_SECOND, value, interpolation == _LINEAR))
    if len(keys) != count:
        raise FbxError(f"channel {channel.values} counts {count} keys and has {len(keys)}")
    if any(later.time <= earlier.time for earlier, later in zip(keys, keys[1:])):
        raise FbxError(f"the times of channel {channel.values} don't rise")
    return keys


def value_at(keys, time):
    """As animation programs read the curve: it stands still outside its keys, and a smooth piece arrives and leaves
    with the slope between the neighbours."""
    after = bisect.bisect_right(keys, time, key=lambda key: key.time)
    if after in (0, len(keys)):
        return keys[min(after, len(keys) - 1)].value
    start, end = keys[after - 1], keys[after]
    fraction = (time - start.time) / (end.time - start.time)
    if start.is_linear:
        return start.value + (end.value - start.value) * fraction

    def slope(index):
        first, last = keys[max(index - 1, 0)], keys[min(index + 1, len(keys) - 1)]
        return (last.value - first.value) / (last.time - first.time) * (end.time - start.time)

    rest = 1 - fraction
    return (start.value * (1 + 2 * fraction) * rest ** 2 + slope(after - 1) * fraction * rest ** 2 +
            end.value * (1 + 2 * rest) * fraction ** 2 - slope(after) * rest * fraction ** 2)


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
        self._keys = {}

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
        """[(seconds, value), ...]"""
        return [(key.time, key.value) for key in keys_of(self.channel(take, model, kind, axis))]

    def value(self, take, model, kind, axis, time):
        """At any time, in seconds; of a channel without keys, its default."""
        name = take, model, kind, axis
        if name not in self._keys:
            channel = self.channel(*name)
            self._keys[name] = keys_of(channel) or [Key(0, channel.one("Default").values[0], True)]
        return value_at(self._keys[name], time)

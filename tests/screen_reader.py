"""Tells what a program's windows show, as a screen reader learns it: by the desktop's protocol for accessible programs
(AT-SPI), which is spoken over D-Bus."""

import collections
import os
import socket
import struct
import subprocess
import tempfile
import threading
import urllib.parse

ROOT = "/org/a11y/atspi/accessible/root"
ACCESSIBLE, COMPONENT = "org.a11y.atspi.Accessible", "org.a11y.atspi.Component"
NAME = "org.freedesktop.DBus.Properties", "Get", ACCESSIBLE, "Name"
ENABLED, SHOWING = 1 << 8, 1 << 25  # of a control's state

CALL, ANSWER = 1, 2  # kinds of messages
PATH, INTERFACE, METHOD, ANSWERED, RECEIVER, SENDER, SIGNATURE = 1, 2, 3, 5, 6, 7, 8  # fields of their heads

# The window is the name of the one that the control is in. Places are on the screen.
Control = collections.namedtuple("Control", "window role name x y width height enabled")


class Reader:
    """Takes a message apart."""

    def __init__(self, data, at=0):
        self.data, self.at = data, at

    def align(self, size):
        self.at += -self.at % size

    def number(self, layout):
        size = struct.calcsize("<" + layout)
        self.align(size)
        self.at += size
        return struct.unpack_from("<" + layout, self.data, self.at - size)[0]

    def text(self, length):
        self.at += length + 1
        return self.data[self.at - length - 1:self.at - 1].decode()

    def values(self, signature):
        """Those of the types that the messages here are made of."""
        result = []
        while signature:
            kind, signature = signature[0], signature[1:]
            if kind in "so":
                result.append(self.text(self.number("I")))
            elif kind == "g":
                result.append(self.text(self.number("B")))
            elif kind == "v":
                result += self.values(self.text(self.number("B")))
            elif kind == "(":
                end = signature.index(")")
                self.align(8)
                result.append(self.values(signature[:end]))
                signature = signature[end + 1:]
            elif kind == "a":
                size, length = self.number("I"), signature.index(")") + 1 if signature[0] == "(" else 1
                self.align(8 if length > 1 else 1)
                end, entries = self.at + size, []
                while self.at < end:
                    entries += self.values(signature[:length])
                result.append(entries)
                signature = signature[length:]
            else:
                result.append(self.number({"y": "B", "b": "I", "u": "I", "i": "i"}[kind]))
        return result


def padded(data, size):
    return data + bytes(-len(data) % size)


def packed(value):
    """A number or a text."""
    if isinstance(value, int):
        return struct.pack("<I", value)
    data = value.encode()
    return struct.pack("<I", len(data)) + data + b"\0"


class Client:
    """Somebody on a D-Bus."""

    def __init__(self, address):
        kind, place = urllib.parse.unquote(address.split(",")[0]).removeprefix("unix:").split("=")
        self._socket = socket.socket(socket.AF_UNIX)
        self._socket.connect(place if kind == "path" else "\0" + place)
        self._socket.sendall(b"\0AUTH EXTERNAL " + str(os.getuid()).encode().hex().encode() + b"\r\nBEGIN\r\n")
        self._stream = self._socket.makefile("rb")
        self._stream.readline()
        self._serial = 0
        self.ask_daemon("Hello")

    def close(self):
        self._stream.close()
        self._socket.close()

    def message(self, kind, fields, signature="", body=b""):
        self._serial += 1
        head = b""
        for code, value in {**fields, SIGNATURE: signature}.items():
            layout = {PATH: b"o", ANSWERED: b"u", SIGNATURE: b"g"}.get(code, b"s")
            head = padded(head, 8) + struct.pack("<BB2s", code, 1, layout)
            head += struct.pack("<B", len(value)) + value.encode() + b"\0" if code == SIGNATURE else packed(value)
        start = struct.pack("<cBBBIII", b"l", kind, 0, 1, len(body), self._serial, len(head))
        return padded(start + head, 8) + body

    def receive(self):
        """The next message's kind, number, fields and values; None when the daemon has ended."""
        start = self._stream.read(16)
        if len(start) < 16:
            return None
        body_size, number, head_size = struct.unpack_from("<3I", start, 4)
        head = self._stream.read(head_size + -head_size % 8)
        fields = dict(Reader(start + head[:head_size], 12).values("a(yv)")[0])
        body = Reader(self._stream.read(body_size))
        return start[1], number, fields, body.values(fields.get(SIGNATURE, "")) if start[1] in (CALL, ANSWER) else []

    def ask(self, calls):
        """Asks all of it at once. Each call is a program, an object of it, an interface, a method and its arguments.
        Returns the first value of each answer; None where there is none, as from an object that has gone."""
        first, orders = self._serial + 1, b""
        for program, path, interface, method, *arguments in calls:
            body = b""
            for argument in arguments:
                body = padded(body, 4) + packed(argument)
            signature = "".join("u" if isinstance(argument, int) else "s" for argument in arguments)
            orders += self.message(CALL, {PATH: path, INTERFACE: interface, METHOD: method, RECEIVER: program},
                                   signature, body)
        self._socket.sendall(orders)
        answers = {}
        while len(answers) < len(calls):
            _, _, fields, values = self.receive()
            if fields.get(ANSWERED, 0) >= first:  # others are news
                answers[fields[ANSWERED]] = values[0] if values else None
        return [answers[first + i] for i in range(len(calls))]

    def ask_daemon(self, method, *arguments):
        return self.ask([("org.freedesktop.DBus", "/", "org.freedesktop.DBus", method, *arguments)])

    def send(self, message):
        self._socket.sendall(message)


class Registry:
    """With whom programs register once it has told them that somebody needs them to be accessible."""

    def __init__(self, address):
        self.programs = []
        self._client = Client(address)
        self._answers = {"GetAddress": ("s", packed(address)),
                         "Get": ("v", b"\1b\0\0" + packed(1)),
                         "Embed": ("(so)", padded(packed("org.a11y.atspi.Registry"), 4) + packed(ROOT)),
                         "GetRegisteredEvents": ("a(ss)", bytes(8))}
        for name in ("org.a11y.atspi.Registry", "org.a11y.Bus"):
            self._client.ask_daemon("RequestName", name, 0)
        self._thread = threading.Thread(target=self._serve)
        self._thread.start()

    def close(self):
        """After the daemon's end."""
        self._thread.join()
        self._client.close()

    def _serve(self):
        while message := self._client.receive():
            kind, number, fields, _ = message
            if kind != CALL:
                continue
            if fields[METHOD] == "Embed":
                self.programs.append((fields[SENDER], ROOT))
            self._client.send(self._client.message(ANSWER, {RECEIVER: fields[SENDER], ANSWERED: number},
                                                   *self._answers.get(fields[METHOD], ())))


class ScreenReader:

    def __init__(self):
        self._daemon = subprocess.Popen(["dbus-daemon", "--session", "--nofork", "--nosyslog", "--print-address",
                                         f"--address=unix:dir={urllib.parse.quote(tempfile.gettempdir())}"],
                                        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        address = self._daemon.stdout.readline().strip()
        # For the program whose windows are read.
        self.environment = {"DBUS_SESSION_BUS_ADDRESS": address, "QT_LINUX_ACCESSIBILITY_ALWAYS_ON": "1"}
        self._registry = Registry(address)
        self._client = Client(address)

    def close(self):
        self._client.close()
        self._daemon.terminate()
        self._daemon.communicate()
        self._registry.close()

    def windows(self):
        """The names of those that are shown and where the program keeps them, the newest last."""
        windows = [window for program in self._ask(self._registry.programs, [(ACCESSIBLE, "GetChildren")])
                   for window in program[0] or ()]
        answers = self._ask(windows, [(ACCESSIBLE, "GetState"), NAME])
        return [(name, window) for window, (state, name) in zip(windows, answers)
                if None not in (state, name) and state[0] & SHOWING]

    def controls(self, name, window):
        """All that this window shows but menus that popped up, from the outside inwards."""
        found, level = [], [window]
        while level:  # at once, since a program that draws all the time answers only between two pictures
            answers = self._ask(level, [(ACCESSIBLE, "GetState"), NAME, (ACCESSIBLE, "GetRoleName"),
                                        (COMPONENT, "GetExtents", 0), (ACCESSIBLE, "GetChildren")])
            level = []
            for state, text, role, box, children in answers:
                if None not in (state, text, role, box) and state[0] & SHOWING:
                    found.append(Control(name, role, text, *box, bool(state[0] & ENABLED)))
                    level += children or ()
        return found

    def _ask(self, places, questions):
        """Returns each place's answers."""
        answers = iter(self._client.ask([(*place, *question) for place in places for question in questions]))
        return [[next(answers) for _ in questions] for _ in places]

#!/usr/bin/env python3
"""A client of the stream, written from the layout of its packets alone, so that tests have somebody to ask who isn't
the server itself. It fails on any packet with a byte too many or too few.

As a module:

    with StreamClient(unicast=False, version=(2, 3, 0, 0)) as client:
        client.connect()
        descriptions = client.descriptions()
        frame = client.frame()

As a program it connects, then prints one line of JSON for each order:

    stream_client_for_tests.py [--unicast] [--version 2.1] [--command-port N] [--data-port N] ORDER...
    ORDER: server | descriptions | frame | FrameRate | UnitsToMillimeters | UpAxis
"""
import argparse
import json
import socket
import struct
import time

CONNECT, SERVER_INFORMATION, NAMED_REQUEST, NAMED_RESPONSE = 0, 1, 2, 3
DESCRIPTIONS_REQUEST, DESCRIPTIONS, FRAME_REQUEST, FRAME, UNRECOGNISED = 4, 5, 6, 7, 100
LARGEST_PAYLOAD = 20000
NAMED_VALUES = {"FrameRate": "f", "UnitsToMillimeters": "f", "UpAxis": "i"}


class ProtocolError(Exception):
    """A packet isn't what its layout says."""


class Payload:
    """Reads a payload from front to back."""

    def __init__(self, data):
        self.data = data
        self.at = 0

    def values(self, layout):
        size = struct.calcsize("<" + layout)
        if self.at + size > len(self.data):
            raise ProtocolError(f"the payload ends at byte {len(self.data)}, within a value")
        self.at += size
        return list(struct.unpack_from("<" + layout, self.data, self.at - size))

    def value(self, layout):
        return self.values(layout)[0]

    def text(self):
        end = self.data.find(b"\0", self.at)
        if end < 0:
            raise ProtocolError(f"the text at byte {self.at} has no end")
        text, self.at = self.data[self.at:end], end + 1
        return text.decode("cp1252", errors="replace")

    def counted(self, read_one):
        count = self.value("i")
        if count < 0:
            raise ProtocolError(f"a count of {count}")
        return [read_one() for _ in range(count)]

    def position(self):
        return self.values("fff")

    def expect_end(self):
        if self.at != len(self.data):
            raise ProtocolError(f"{len(self.data) - self.at} bytes are left over")


def pack(message, payload=b""):
    return struct.pack("<HH", message, len(payload)) + payload


def unpack(datagram):
    """The message id and the payload."""
    if len(datagram) < 4:
        raise ProtocolError("a datagram without a header")
    message, size = struct.unpack_from("<HH", datagram)
    if size != len(datagram) - 4 or size > LARGEST_PAYLOAD:
        raise ProtocolError(f"the header says {size} bytes, and {len(datagram) - 4} follow")
    return message, datagram[4:]


def parse_server_information(data):
    if len(data) != 264:
        raise ProtocolError(f"server information of {len(data)} bytes")
    return {"name": Payload(data[:256]).text(), "application": list(data[256:260]), "protocol": list(data[260:])}


def parse_descriptions(data, version):
    payload = Payload(data)

    def body():
        name = {} if version[0] == 1 else {"name": payload.text()}
        return {**name, "id": payload.value("i"), "parent": payload.value("i"), "offset": payload.position()}

    def description():
        kind = payload.value("i")
        if kind == 0:
            return {"type": "marker set", "name": payload.text(), "markers": payload.counted(payload.text)}
        if kind == 1:
            return {"type": "rigid body", **body()}
        if kind == 2:
            return {"type": "skeleton", "name": payload.text(), "id": payload.value("i"),
                    "bones": payload.counted(body)}
        return {"type": kind}

    descriptions = payload.counted(description)
    payload.expect_end()
    return descriptions


def parse_frame(data, version):
    payload = Payload(data)

    def knows(minor):
        return version[0] == 0 or tuple(version[:2]) >= (2, minor)

    def marker_set():
        return {"name": payload.text(), "markers": payload.counted(payload.position)}

    def body():
        entry = {"id": payload.value("i"), "position": payload.position(), "rotation": payload.values("ffff"),
                 "markers": payload.counted(payload.position)}
        if version[0] != 1:
            count = len(entry["markers"])
            entry.update(ids=payload.values(f"{count}i"), sizes=payload.values(f"{count}f"), error=payload.value("f"))
        return entry

    def skeleton():
        return {"id": payload.value("i"), "bones": payload.counted(body)}

    def labelled_marker():
        return {"id": payload.value("i"), "position": payload.position(), "size": payload.value("f")}

    frame = {"number": payload.value("i"), "marker_sets": payload.counted(marker_set),
             "other_markers": payload.counted(payload.position), "rigid_bodies": payload.counted(body)}
    if knows(1):
        frame["skeletons"] = payload.counted(skeleton)
    if knows(3):
        frame["labelled_markers"] = payload.counted(labelled_marker)
    frame.update(latency=payload.value("f"), timecode=payload.value("I"), sub_frame=payload.value("I"))
    if payload.value("i") != 0:
        raise ProtocolError("the frame doesn't end with 0")
    payload.expect_end()
    return frame


class StreamClient:
    """A client on the server's own computer. Whatever waits raises TimeoutError after `patience` seconds."""

    def __init__(self, unicast=False, version=(2, 3, 0, 0), address="127.0.0.1", command_port=1510, data_port=1511,
                 group="239.255.42.99", patience=60):
        self.version = (*version, 0, 0, 0)[:4]
        self.server = (address, command_port)
        self.patience = patience
        self.commands = self._socket()
        self.commands.bind((address, 0))
        self.data = self.commands  # by unicast, frames come to where the connect request came from
        if not unicast:
            self.data = self._socket()
            self.data.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            self.data.bind((group, data_port))
            self.data.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP,
                                 socket.inet_aton(group) + socket.inet_aton(address))

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.commands.close()
        self.data.close()

    def connect(self):
        """Tells the server this client's version and returns the server's information. The server needn't run yet."""
        identification = b"SkyvelLib".ljust(256, b"\0") + bytes(self.version)
        information = parse_server_information(self.request(CONNECT, identification, SERVER_INFORMATION))
        # Frames that were on their way are in the layout of whoever asked before. The server packs and sends
        # one thing at a time, so they are all here once it has answered this.
        self.request(DESCRIPTIONS_REQUEST, b"", DESCRIPTIONS)
        self.drop_waiting_frames()
        return information

    def descriptions(self):
        return parse_descriptions(self.request(DESCRIPTIONS_REQUEST, b"", DESCRIPTIONS), self.version)

    def named_value(self, name):
        payload = Payload(self.request(NAMED_REQUEST, name.encode() + b"\0", NAMED_RESPONSE))
        value = payload.value(NAMED_VALUES[name])
        payload.expect_end()
        return value

    def frame(self):
        """The oldest frame that hasn't been taken. By unicast, those that come during a request are lost."""
        return parse_frame(self._receive(self.data, FRAME, self.patience), self.version)

    def drop_waiting_frames(self):
        self.data.setblocking(False)
        try:
            while True:
                self.data.recv(1)
        except BlockingIOError:
            pass

    def request(self, message, payload, reply):
        """Asks until a reply of this kind comes, and returns its payload."""
        deadline = time.monotonic() + self.patience
        while True:
            self.commands.sendto(pack(message, payload), self.server)
            try:
                return self._receive(self.commands, reply, 0.25)
            except TimeoutError:
                if time.monotonic() > deadline:
                    raise

    @staticmethod
    def _socket():
        made = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        made.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1 << 22)
        return made

    @staticmethod
    def _receive(source, wanted, seconds):
        deadline = time.monotonic() + seconds
        while (left := deadline - time.monotonic()) > 0:
            source.settimeout(left)
            message, payload = unpack(source.recv(65536))
            if message == wanted:
                return payload
        raise TimeoutError(f"no message {wanted}")


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("--unicast", action="store_true")
    parser.add_argument("--version", default="2.3")
    parser.add_argument("--command-port", type=int, default=1510)
    parser.add_argument("--data-port", type=int, default=1511)
    parser.add_argument("orders", nargs="+", choices=["server", "descriptions", "frame", *NAMED_VALUES])
    options = parser.parse_args()
    with StreamClient(options.unicast, [int(part) for part in options.version.split(".")],
                      command_port=options.command_port, data_port=options.data_port) as client:
        information = client.connect()
        answers = {"server": lambda: information, "descriptions": client.descriptions, "frame": client.frame}
        for order in options.orders:
            answer = client.named_value(order) if order in NAMED_VALUES else answers[order]()
            print(json.dumps(answer, separators=(",", ":"), ensure_ascii=False))


if __name__ == "__main__":
    main()

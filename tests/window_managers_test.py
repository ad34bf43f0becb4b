"""The main window and its panels under window managers, which give windows their titles and their order."""

import contextlib
import pathlib
import struct
import subprocess
import tempfile
import unittest

from camera_road import Program, run_tests, wait_until
from desktop import Desktop

MANAGERS = ["openbox", "metacity"]
SCREEN = (1280, 800)
FLOATING = 2
CAPTURE_PANEL = {17: FLOATING, 19: 200, 20: 300, 21: 1000, 22: 500}  # the bar's state, and its rectangle
WINDOW = {2: 0, 3: 0, 4: SCREEN[0], 5: SCREEN[1]}


class UnderWindowManagers(unittest.TestCase):
    @contextlib.contextmanager
    def open_window(self, manager, layout=None):
        """The desktop with the program's main window, whose id it also gives."""
        with tempfile.TemporaryDirectory() as home, contextlib.closing(Desktop()) as desktop:
            if layout:
                settings = pathlib.Path(home, ".config/kinetra/kinetra.ini")
                settings.parent.mkdir(parents=True)
                pairs = b"".join(struct.pack("<ii", *pair) for pair in layout.items())
                settings.write_text(f"[Settings]\nGuiSettings={pairs.hex()}\n", encoding="utf-8")
            environment = desktop.environment | {"HOME": home, "PATH": "/usr/bin:/bin"}
            with subprocess.Popen([manager], env=environment, stderr=subprocess.DEVNULL) as running:
                try:
                    wait_until(lambda: desktop.do("get_num_desktops"), manager)
                    program = Program(pathlib.Path(home), "kinetra", env=desktop.environment)
                    try:
                        yield desktop, desktop.wait_for("Lumora :: Kinetra")
                    finally:
                        program.end()
                finally:
                    running.terminate()

    def test_the_title_is_within_reach(self):
        for manager in MANAGERS:
            with self.subTest(manager), self.open_window(manager) as (desktop, window):
                def size():
                    lines = desktop.do("getwindowgeometry", "--shell", window).splitlines()
                    place = dict(line.split("=") for line in lines)
                    return int(place["WIDTH"]), int(place["HEIGHT"])

                # A title that lies above the screen leaves all of it to the window's inside.
                wait_until(lambda: SCREEN[1] - 60 < size()[1] < SCREEN[1], "the title and the window to share the screen")
                self.assertEqual(size()[0], SCREEN[0])

    def test_a_floating_panel_comes_back_in_front(self):
        for manager in MANAGERS:
            with self.subTest(manager), self.open_window(manager, WINDOW | CAPTURE_PANEL) as (desktop, _):
                desktop.wait_for("Capture and Edit")

                def window_at(x, y):
                    return desktop.do("mousemove", x, y, "getmouselocation", "--shell").split("WINDOW=")[1]

                # Under some managers that is the frame, which has no name.
                wait_until(lambda: window_at(600, 400) != window_at(600, 100), "the panel in front")


if __name__ == "__main__":
    run_tests()

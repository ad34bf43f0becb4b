"""An X display that nobody sees, and a user in front of it."""

import os
import subprocess

from camera_road import PATIENCE, wait_until


class Desktop:
    """It has no window manager, so whoever types names the window."""

    def __init__(self, size="1280x800"):
        self.size = size
        self._server = subprocess.Popen(
            ["Xvfb", "-displayfd", "1", "-screen", "0", f"{size}x24", "-nolisten", "tcp", "-noreset"],
            stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        self.display = ":" + self._server.stdout.readline().strip()
        # For programs that are to appear here and to know nothing of the desktop around.
        self.environment = {"DISPLAY": self.display, "DBUS_SESSION_BUS_ADDRESS": "disabled:"}

    def close(self):
        self._server.terminate()
        self._server.communicate()

    def log_out(self):
        """The server ends, and whoever has a window here learns it from that."""
        self._server.terminate()
        self._server.wait()

    def do(self, *words):
        """Returns what xdotool prints."""
        return self._run(words).stdout

    def _run(self, words):
        return subprocess.run(["xdotool", *map(str, words)], env=os.environ | self.environment, capture_output=True,
                              text=True, check=False, timeout=PATIENCE)

    def windows(self, title=""):
        """Those that are shown, by a regular expression."""
        # A window that closes in the middle of the search, as a menu does, breaks it off.
        while "BadWindow" in (found := self._run(["search", "--onlyvisible", "--name", title])).stderr:
            pass
        return found.stdout.split()

    def wait_for(self, title):
        return wait_until(lambda: self.windows(title), f'the window "{title}"')[0]

    def focus(self, title):
        self.do("windowfocus", "--sync", self.wait_for(title), "sleep", 0.3)

    def press(self, title, *keys):
        self.focus(title)
        self.do("key", "--delay", 150, *keys)

    def answer(self, title, text=""):
        """Confirms a dialog, after typing the text, and waits until it has gone."""
        self.focus(title)
        self.do("type", text)
        self.do("key", "Return")
        wait_until(lambda: not self.windows(title), f'"{title}" to close')

    def click(self, x, y, button=1):
        self.do("mousemove", x, y, "click", button)

    def checksum_of(self, x, y, width, height):
        """Of what this part of the screen shows."""
        return subprocess.run(["ffmpeg", "-nostdin", "-loglevel", "error", "-f", "x11grab", "-draw_mouse", "0",
                               "-video_size", f"{width}x{height}", "-i", f"{self.display}+{x},{y}", "-frames:v", "1",
                               "-f", "md5", "-"], capture_output=True, check=True).stdout

    def save_picture(self, path):
        subprocess.run(["ffmpeg", "-nostdin", "-loglevel", "error", "-y", "-f", "x11grab", "-draw_mouse", "0",
                        "-video_size", self.size, "-i", self.display, "-frames:v", "1", path], check=True)

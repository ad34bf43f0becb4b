"""A user who reads a program's windows and works with the mouse and the keyboard."""

import re
import subprocess

from camera_road import PATIENCE, wait_until

MAIN_WINDOW = ".*:: Kinetra"


class WindowUser:
    """Waits for whatever it looks for. Names and windows are regular expressions for the whole of a text; where no
    window is named, the newest one is meant."""

    def __init__(self, desktop, reader):
        self.desktop = desktop
        self._reader = reader

    def find(self, name, role=None, window=".*"):
        """The last control that is so called, if there is one; by the role "label" also a text."""
        return next((control for control in reversed(self._read(window))
                     if re.fullmatch(name, control.name, re.DOTALL)
                     and (control.role == role if role else control.role != "label")), None)

    def see(self, name, role="label", window=".*"):
        return self._wait(lambda: self.find(name, role, window), name)

    def click(self, name, role=None, window=".*", button=1, times=1):
        """Clicks on a control once it is enabled and has come to rest."""
        places = []

        def resting():
            places.append(self.find(name, role, window))
            return places[-1] and places[-1].enabled and places[-1] in places[-2:-1] and places[-1]

        control = self._wait(resting, name)
        x = control.x + min(control.width // 2, 12)  # the box of what can be ticked is on the left
        y = control.y + control.height // 2
        self.desktop.do("mousemove", x, y, "click", "--repeat", times, "--delay", 50, button)
        return control

    def choose(self, menu, entry):
        """In the main window."""
        self.click(menu, "menu item", MAIN_WINDOW)
        self.click(entry, "menu item", MAIN_WINDOW)

    def choose_for(self, item, *keys):
        """In the menu that pops up for an item of the assets. What was chosen before may still move the items, and then
        another one was clicked on, which perhaps has no menu."""
        def state():
            present = self.find(item, "tree item", MAIN_WINDOW)
            if present and (present.x, present.y) != (clicked.x, clicked.y):
                return "moved"
            return set(self.desktop.windows()) - before and "open"

        while True:
            before = set(self.desktop.windows())
            clicked = self.click(item, "tree item", MAIN_WINDOW, button=3)
            if self._wait(state, f"the menu of {item}") == "open":
                break
            self.desktop.do("key", "Escape")
        self.desktop.do("key", "--delay", 50, *keys)

    def enter(self, field, text, role="text", end="Tab"):
        self.click(field, role)
        self.desktop.do("key", "ctrl+a", "type", text)
        self.desktop.do("key", end)

    def go_on(self, title):
        """To the wizard's page with this title."""
        self.click("Next >")
        self.see(title)

    def save(self, title, path=None):
        """In a dialog that asks for a file; it proposes one."""
        self.see(title, "dialog")
        if path:
            self.enter("File name:", path, end="Return")
        else:
            self.click("Save")
        self._wait(lambda: not self.find(title, "dialog", title), f'"{title}" to close')

    def picture_of(self, control):
        """Three bytes for each pixel, row by row."""
        return subprocess.run(["ffmpeg", "-nostdin", "-loglevel", "error", "-f", "x11grab", "-draw_mouse", "0",
                               "-video_size", f"{control.width}x{control.height}", "-i",
                               f"{self.desktop.display}+{control.x},{control.y}", "-frames:v", "1", "-pix_fmt", "rgb24",
                               "-f", "rawvideo", "-"], capture_output=True, check=True).stdout

    def _read(self, window):
        for name, place in reversed(self._reader.windows()):
            if re.fullmatch(window, name):
                return self._reader.controls(name, place)
        return []

    def _wait(self, condition, what):
        try:
            return wait_until(condition, what, 10 * PATIENCE)
        except AssertionError as error:
            shown = "\n".join(f"  {control.role}: {control.name}" for control in self._read(".*") if control.name)
            raise AssertionError(f"{error} What is shown:\n{shown}") from None

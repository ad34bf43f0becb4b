"""How the program with its window starts and ends."""

import contextlib
import pathlib
import signal
import tempfile
import unittest

from camera_road import PATIENCE, Program, environment_in, run_tests
from desktop import Desktop


class Start(unittest.TestCase):
    def setUp(self):
        self.cleanup = contextlib.ExitStack()
        self.addCleanup(self.cleanup.close)
        self.home = pathlib.Path(self.cleanup.enter_context(tempfile.TemporaryDirectory()))

    def open_desktop(self):
        return self.cleanup.enter_context(contextlib.closing(Desktop()))

    def start(self, display, **env):
        program = Program(self.home, "kinetra",
                          env={"DISPLAY": display, "DBUS_SESSION_BUS_ADDRESS": "disabled:", **env})
        self.cleanup.callback(program.end)
        return program

    def test_runs_once_at_a_time_and_again_after_it_was_killed(self):
        desktop, other_desktop = self.open_desktop(), self.open_desktop()
        first = self.start(desktop.display)
        desktop.wait_for("Kinetra")
        second = self.start(other_desktop.display)
        other_desktop.answer("^Kinetra$")
        self.assertEqual(second.process.wait(PATIENCE), 0)
        self.assertIn("Kinetra is running already.", second.errors())
        self.assertIsNone(first.process.poll())

        first.process.kill()
        first.process.wait()
        third = self.start(other_desktop.display)
        other_desktop.wait_for("Kinetra")
        third.process.send_signal(signal.SIGINT)
        self.assertEqual(third.process.wait(PATIENCE), 0, third.errors())

    def test_starts_whatever_a_lost_machine_or_a_full_disk_has_left_behind(self):
        lock = self.home / ".local/state/kinetra/kinetra.lock"
        lock.parent.mkdir(parents=True)
        desktop = self.open_desktop()
        for content in "", "4711\nkinetra\nstudio\nb08dfa6083e7567a1921a715000001fb\n\n":
            with self.subTest(content=content):
                lock.write_text(content)
                program = self.start(desktop.display)
                desktop.wait_for(":: Kinetra")
                program.process.send_signal(signal.SIGINT)
                self.assertEqual(program.process.wait(PATIENCE), 0, program.errors())

    def test_tells_once_that_settings_are_not_kept(self):
        (self.home / ".config/kinetra/kinetra.ini").mkdir(parents=True)  # nothing that could be read or replaced
        desktop = self.open_desktop()
        program = self.start(desktop.display)
        desktop.answer("^Kinetra$")
        desktop.press(":: Kinetra", "alt+m", "c")
        self.assertEqual(desktop.windows("^Kinetra$"), [])
        program.process.send_signal(signal.SIGINT)
        self.assertEqual(program.process.wait(PATIENCE), 0, program.errors())
        self.assertEqual(program.errors().count("only until the program ends"), 1)

    def test_says_in_one_sentence_what_the_desktop_lacks(self):
        # The software renderer leaves memory behind when it is unloaded, and then no exception can name it.
        bears_leaks = {"ASAN_OPTIONS": environment_in(self.home)["ASAN_OPTIONS"] + ":detect_leaks=0"}
        cases = [("", {}, "--monitor"),
                 (":9999", {}, "--monitor"),
                 (self.open_desktop().display, {"MESA_GL_VERSION_OVERRIDE": "3.1"} | bears_leaks, "OpenGL 3.3")]
        for display, env, words in cases:
            with self.subTest(display=display):
                program = self.start(display, **env)
                self.assertEqual(program.process.wait(PATIENCE), 1)
                self.assertIn(words, program.errors())
                self.assertEqual(len(program.errors().splitlines()), 1, program.errors())


if __name__ == "__main__":
    run_tests()

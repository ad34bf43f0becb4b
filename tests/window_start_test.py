"""How the program with its window starts and ends."""

import contextlib
import pathlib
import signal
import subprocess
import tempfile
import unittest

from camera_road import PATIENCE, Program, run_tests, wait_until


class Start(unittest.TestCase):
    def setUp(self):
        self.cleanup = contextlib.ExitStack()
        self.addCleanup(self.cleanup.close)
        self.home = pathlib.Path(self.cleanup.enter_context(tempfile.TemporaryDirectory()))

    def open_display(self):
        server = self.cleanup.enter_context(subprocess.Popen(
            ["Xvfb", "-displayfd", "1", "-screen", "0", "1280x800x24", "-nolisten", "tcp", "-noreset"],
            stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True))
        self.cleanup.callback(server.terminate)
        return ":" + server.stdout.readline().strip()

    def start(self, display, **env):
        program = Program(self.home, "kinetra",
                          env={"DISPLAY": display, "DBUS_SESSION_BUS_ADDRESS": "disabled:", **env})
        self.cleanup.callback(program.end)
        return program

    def windows(self, display):
        found = subprocess.run(["env", f"DISPLAY={display}", "xdotool", "search", "--onlyvisible", "--name", "Kinetra"],
                               capture_output=True, text=True, check=False)
        return found.stdout.split()

    def test_runs_once_at_a_time_and_again_after_it_was_killed(self):
        display, other_display = self.open_display(), self.open_display()
        first = self.start(display)
        wait_until(lambda: self.windows(display), "the first window")
        self.assertEqual(self.start(other_display).process.wait(PATIENCE), 0)
        self.assertIsNone(first.process.poll())

        first.process.kill()
        first.process.wait()
        third = self.start(other_display)
        wait_until(lambda: self.windows(other_display), "a window after the first copy was killed")
        third.process.send_signal(signal.SIGINT)
        self.assertEqual(third.process.wait(PATIENCE), 0, third.errors())

    def test_says_in_one_sentence_what_the_desktop_lacks(self):
        cases = [("", "--monitor"), (":9999", "--monitor"), (self.open_display(), "OpenGL 3.3")]
        for display, words in cases:
            with self.subTest(display=display):
                program = self.start(display, MESA_GL_VERSION_OVERRIDE="3.1")
                self.assertEqual(program.process.wait(PATIENCE), 1)
                self.assertIn(words, program.errors())
                self.assertEqual(len(program.errors().splitlines()), 1, program.errors())


if __name__ == "__main__":
    run_tests()

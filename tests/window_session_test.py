"""An operator's session with the real program and simulated cameras, by keyboard."""

import os
import subprocess
import time

from camera_road import (PATIENCE, PROGRAMS, ROOT, SMALL_SCENE, CameraRoadTest, Program, environment_in, run_tests,
                         wait_until)
from desktop import Desktop

MAIN_WINDOW = "Kinetra$"
SELECT, START_OR_STOP, RECORD = ("alt+c", "e"), ("alt+c", "Down", "Return"), ("alt+c", "r")


def named_in(project, path):
    return str(path).encode("utf-16-le") in project.read_bytes()


class Session(CameraRoadTest):

    def setUp(self):
        super().setUp()
        self.desktop = Desktop()
        self.addCleanup(self.desktop.close)

    def open_window(self, *options):
        program = Program(self.folder, "kinetra", *options, env=self.desktop.environment)
        self.addCleanup(program.end)
        return program

    def command(self, keys, done, what):
        """Presses keys until they have their effect: a program that is still busy may find a command disabled."""
        for _ in range(8):
            self.desktop.press(MAIN_WINDOW, *keys)
            deadline = time.monotonic() + PATIENCE / 4
            while time.monotonic() < deadline:
                if result := done():
                    return result
                time.sleep(0.05)
            self.desktop.press(MAIN_WINDOW, "Escape", "Escape")  # out of the menu
        raise AssertionError(f"Waited in vain for {what}.")

    def ask_for(self, keys, dialog):
        self.command(keys, lambda: self.desktop.windows(dialog), f'"{dialog}"')

    def record(self, keys=RECORD):
        """Begins a take, and returns when some of it is on the disk."""
        def recorded_bytes():
            return sum(file.stat().st_size for file in (self.folder / ".cache").rglob("*") if file.is_file()
                       and "kinetra" in file.parts)

        before = recorded_bytes()
        self.command(keys, lambda: recorded_bytes() > before, "the recording")
        began_with = recorded_bytes()
        wait_until(lambda: recorded_bytes() > began_with + 50_000, "a hundred frames or so")

    def end_take(self):
        [take] = self.command(RECORD, lambda: list(self.folder.rglob("*Take_t01.pt2")), "the take")
        return take

    def save(self, project):
        before = project.stat().st_ino
        self.command(["ctrl+s"], lambda: project.stat().st_ino != before, "the project to be saved")

    def close(self, program):
        self.command(["alt+f", "x"], lambda: not self.desktop.windows(MAIN_WINDOW), "the window to close")
        self.assertEqual(program.process.wait(PATIENCE), 0, program.errors())

    def play(self, take):
        monitor = self.start_monitor("--play", take)
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        return monitor.lines()

    def test_a_take_is_recorded_and_its_project_saved_moved_and_reopened(self):
        self.start_cameras(SMALL_SCENE)
        program = self.open_window()
        self.ask_for(SELECT, "Select Cameras")
        self.desktop.answer("Select Cameras")
        self.record(START_OR_STOP + RECORD)
        take = self.end_take()
        self.desktop.press(MAIN_WINDOW, *START_OR_STOP)
        self.ask_for(["ctrl+s"], "Save Project As")
        self.desktop.answer("Save Project As", str(take.parent / "show"))
        self.desktop.wait_for("^show")
        self.close(program)
        self.assertGreater(len(self.play(take)), 10)

        moved = take.parent.rename(self.folder / "moved")
        program = self.open_window(moved / "show.mcp")
        self.desktop.wait_for("^show")
        self.save(moved / "show.mcp")
        self.close(program)
        self.assertTrue(named_in(moved / "show.mcp", moved / take.name))

    def test_a_simulated_run_opens_live_also_with_takes_and_a_signal_saves_the_running_one(self):
        project = self.folder / "Kinetra/Simulated small/Simulated small.mcp"
        environment = environment_in(self.folder) | self.desktop.environment | {"KINETRA_PROGRAMS": str(PROGRAMS)}
        for run in (1, 2):
            process = subprocess.Popen([ROOT / "run", "--simulate=small"], env=environment)
            self.addCleanup(process.wait)
            self.addCleanup(process.kill)
            self.desktop.wait_for("^Simulated small")
            self.record()
            if run == 1:
                self.end_take()
                self.save(project)
            process.terminate()
            self.assertEqual(process.wait(PATIENCE), 0)
            wait_until(lambda: subprocess.run([ROOT / "run", "--change-scene", "small"], env=environment,
                                              capture_output=True, check=False).returncode, "the cameras' end")

        first, second = sorted(project.parent.glob("*.pt2"), key=os.path.getmtime)
        self.assertTrue(named_in(project, first))
        for take in (first, second):
            self.assertTrue(any(frame.get("markers") for frame in self.play(take)), take.name)


if __name__ == "__main__":
    run_tests()

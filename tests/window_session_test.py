"""An operator's session with the real program and simulated cameras, by keyboard."""

import collections
import os
import pathlib
import re
import subprocess
import time

from camera_road import (PATIENCE, PROGRAMS, ROOT, SMALL_SCENE, CameraRoadTest, Program, environment_in, run_tests,
                         wait_until)
from character_file import CharacterFile
from desktop import Desktop
from trajectories_test import read_pt3

MAIN_WINDOW = "Kinetra$"
SELECT, START_OR_STOP, RECORD = ("alt+c", "e"), ("alt+c", "Down", "Return"), ("alt+c", "r")
IN_THE_TREE, TIMELINE = (100, 560), (0, 680, 1280, 80)
TRAJECTORIZE_ALL = ("Home", "t", "Menu", "t")  # in the popup of "Takes - 2D Data"


def named_in(project, path):
    return str(path).encode("utf-16-le") in project.read_bytes()


def files_named_in(project):
    names = re.findall(rb"/\0(?:[ -~]\0)+", project.read_bytes())
    return [pathlib.Path(name.decode("utf-16-le")) for name in names]


class Session(CameraRoadTest):

    def setUp(self):
        super().setUp()
        self.desktop = Desktop()
        self.addCleanup(self.desktop.close)

    def open_window(self, *options):
        program = Program(self.folder, "kinetra", *options, env=self.desktop.environment)
        self.addCleanup(program.end)
        return program

    def simulate(self, scene):
        environment = environment_in(self.folder) | self.desktop.environment | {"KINETRA_PROGRAMS": str(PROGRAMS)}
        process = subprocess.Popen([ROOT / "run", f"--simulate={scene}"], env=environment)
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        # The window opens only when its project is written, which has a patience of its own.
        wait_until((self.folder / f"Kinetra/Simulated {scene}/Simulated {scene}.mcp").exists, "the scene's project")
        self.desktop.wait_for(f"^Simulated {scene}")
        return process

    def end_simulation(self, process):
        process.terminate()
        self.assertEqual(process.wait(PATIENCE), 0)
        wait_until(lambda: subprocess.run([ROOT / "run", "--change-scene", "small"], capture_output=True, check=False,
                                          env=environment_in(self.folder) | {"KINETRA_PROGRAMS": str(PROGRAMS)})
                   .returncode, "the cameras' end")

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

    def end_take(self, title="Take_t01"):
        [take] = self.command(RECORD, lambda: list(self.folder.rglob(f"*{title}.pt2")), "the take")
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
        # OK is disabled until the first cameras are in the list.
        wait_until(lambda: self.desktop.do("search", "--onlyvisible", "--name", "Select Cameras", "windowfocus",
                                           "key", "Return") or not self.desktop.windows("Select Cameras"),
                   "the cameras to be selected")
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
        for run in (1, 2):
            process = self.simulate("small")
            self.record()
            if run == 1:
                self.end_take()
                self.save(project)
            self.end_simulation(process)

        first, second = sorted(project.parent.glob("*.pt2"), key=os.path.getmtime)
        self.assertTrue(named_in(project, first))
        for take in (first, second):
            self.assertTrue(any(frame.get("markers") for frame in self.play(take)), take.name)

    def test_two_takes_are_recorded_played_and_trajectorized_and_come_back_with_their_project(self):
        project = self.folder / "Kinetra/Simulated studio/Simulated studio.mcp"
        log = self.folder / ".local/state/kinetra/kinetra.log"
        process = self.simulate("studio")
        takes = []
        for title in ("Take_t01", "Take_t02"):
            self.record()
            takes.append(self.end_take(title))
        self.desktop.press(MAIN_WINDOW, *START_OR_STOP, "alt+m", "e")
        pictures = set()  # of the timeline, which goes on changing only while it plays
        self.command(["ctrl+f"], lambda: pictures.add(self.desktop.checksum_of(*TIMELINE)) or len(pictures) > 5,
                     "the playback")

        self.desktop.click(*IN_THE_TREE)
        self.ask_for(TRAJECTORIZE_ALL, "^Trajectorize")
        self.desktop.press("^Trajectorize", "Return")
        results = [take.with_suffix(".pt3") for take in takes]
        wait_until(lambda: results[1].exists() and not self.desktop.windows("^Trajectorize"), "the run's end")
        self.assertIn("Take_t02  2 of 2", log.read_text(encoding="utf-8"))
        for result in results:
            _, labelled, _ = read_pt3(result)
            self.assertEqual(collections.Counter(model for (model, _), samples in labelled.items() if any(samples)),
                             {"person": 36, "rigid-body": 4})

        self.save(project)
        self.end_simulation(process)
        saved = files_named_in(project)
        self.assertEqual(saved[:4], takes + results)
        process = self.simulate("studio")
        self.save(project)
        self.end_simulation(process)
        self.assertEqual(files_named_in(project), saved)
        self.assertEqual(list((self.folder / ".cache/kinetra/recordings").iterdir()), [])  # nothing was changed

    def test_a_character_is_saved_moved_with_its_mesh_and_reopened(self):
        studio = self.folder / "studio"
        studio.mkdir()
        subprocess.run([ROOT / "tests/write_character.py", "1", studio], check=True)
        mesh = (studio / "Hero.x").read_bytes()

        program = self.open_window(studio / "Hero.x")
        self.ask_for(["ctrl+s"], "Save Project As")
        self.desktop.answer("Save Project As", str(studio / "show"))
        self.desktop.wait_for("^show")
        self.close(program)

        [path] = studio.glob("*.skl")
        stored = CharacterFile(path)
        self.assertEqual([stored.head[field] for field in ("type", "number", "name", "mesh", "scale", "bones")],
                         [14, 1, "Hero", str(studio / "Hero.x"), (1, 1, 1), 21])
        forearm = next(bone for bone in stored.bones if bone["code"] == 8)
        self.assertEqual((forearm["name"], forearm["parent"]), ("Hero_L_ForeArm", forearm["id"] - 1))
        self.assertEqual([round(value, 4) for value in forearm["offset"] + forearm["binding"]],
                         [-0.28, 0, 0, -1, 0, 0, 0, 1, 0, 0, 0, -1, -0.23, 0.72, 0])

        stored.head |= {"title": "Käse", "name": "Käse", "scale": (1.5, 1.5, 1.5)}
        forearm["shape scale"] = (1, 2, 3)
        stored.write(path)
        moved = studio.rename(self.folder / "moved")
        program = self.open_window(moved / "show.mcp")
        self.desktop.wait_for("^show")
        self.save(moved / "show.mcp")
        self.close(program)

        again = CharacterFile(moved / path.name)
        self.assertEqual(again.head, stored.head | {"mesh": str(moved / "Hero.x")})
        self.assertEqual(again.bones, stored.bones)
        self.assertEqual((moved / "Hero.x").read_bytes(), mesh)


if __name__ == "__main__":
    run_tests()

"""A monkey plays with the program's windows while simulated cameras run. KINETRA_MONKEY_SEED and KINETRA_MONKEY_STEPS
repeat a find or make a long run of it."""

import ctypes
import os
import subprocess

from camera_road import PROGRAMS, ROOT, CameraRoadTest, environment_in, run_tests
from desktop import Desktop

SEED = int(os.environ.get("KINETRA_MONKEY_SEED", 1))
STEPS = int(os.environ.get("KINETRA_MONKEY_STEPS", 300))
SCENES = ROOT / "tools/simulated-cameras/scenes"
LAST_LINES = 40
LANDLOCK_CREATE_RULESET, ASK_FOR_VERSION = 444, 1


def can_confine_writes():
    return ctypes.CDLL(None).syscall(LANDLOCK_CREATE_RULESET, None, 0, ASK_FOR_VERSION) > 0


class Monkey(CameraRoadTest):

    def setUp(self):
        super().setUp()
        if os.environ.get("KINETRA_TEST_NETWORK") != "private" or not can_confine_writes():
            self.skipTest("This machine can't keep it from other computers or files.")
        desktop = Desktop()
        self.addCleanup(desktop.close)
        libraries = PROGRAMS.resolve().parent / "lib"
        self.environment = environment_in(self.folder) | desktop.environment | {
            "GST_PLUGIN_PATH": str(libraries / "gstreamer"),
            "GST_REGISTRY": str(self.folder / "gstreamer-registry"),
            "SIMULATED_VIDEO_SCENE": "kinetra-simulated-cameras-127.13.0.255"}

    def run_program(self, name, *options):
        done = subprocess.run([PROGRAMS / name, *options], env=self.environment, cwd=self.folder, text=True,
                              errors="replace", stdout=subprocess.PIPE, stderr=subprocess.PIPE, check=False)
        self.assertEqual(done.returncode, 0, "\n".join(
            [" ".join(map(str, done.args)), *done.stdout.splitlines()[-LAST_LINES:], done.stderr]))
        return done.stdout

    def test_the_program_bears_whatever_is_done_to_it_and_its_takes_open_again(self):
        self.start_cameras(SCENES / "studio.json")
        self.run_program("scene-project", "--scene", SCENES / "studio.json")
        scenes = [word for name in ("studio", "small", "t-pose", "wand", "floor", "face-23")
                  for word in ("--scene", SCENES / f"{name}.json")]
        seed, left = SEED, STEPS
        while left > 0:
            steps = self.run_program("monkey", "--folder", self.folder, "--seed", str(seed), "--steps", str(left),
                                     *scenes)
            left -= sum(line[:1].isdigit() for line in steps.splitlines())
            seed += 1
        self.run_program("monkey", "--folder", self.folder, "--open")


if __name__ == "__main__":
    run_tests()

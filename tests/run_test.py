"""./run, and the networks and folders of tests, as a newcomer meets them on a machine where nothing is set up."""

import os
import re
import shutil
import signal
import subprocess
import sys

from camera_road import PATIENCE, PROGRAMS, ROOT, CameraRoadTest, environment_in, run_tests, wait_until

IS_PRIVATE = os.environ.get("KINETRA_TEST_NETWORK") == "private"


def ip(*words):
    subprocess.run([shutil.which("ip") or "/sbin/ip", *words], check=True)


class Run(CameraRoadTest):

    def setUp(self):
        super().setUp()
        refusal = self.folder / "unshare"
        refusal.write_text("#!/bin/sh\nexit 1\n", encoding="utf-8")
        refusal.chmod(0o755)
        self.environment = environment_in(self.folder) | {"KINETRA_PROGRAMS": str(PROGRAMS),
                                                          "PATH": f"{self.folder}:{os.environ['PATH']}"}
        for name in ("KINETRA_TEST_NETWORK", "VISTREL_NETWORK_ADAPTERS"):
            self.environment.pop(name, None)
        if IS_PRIVATE:
            address = ("127.13.0.1/24", "brd", "127.13.0.255", "dev", "lo")
            ip("addr", "del", *address)
            self.addCleanup(ip, "addr", "add", *address)

    def complete(self, *options):
        done = subprocess.run([ROOT / "run", *options], cwd=self.folder, env=self.environment, capture_output=True,
                              text=True, timeout=PATIENCE, check=False)
        return done.returncode, done.stdout + done.stderr

    def start(self, *options):
        """Returns the process and a function that gives what it has printed."""
        output = self.folder / "output"
        with output.open("wb") as file:
            process = subprocess.Popen([ROOT / "run", *options], cwd=self.folder, env=self.environment, stdout=file,
                                       stderr=file)
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        return process, lambda: output.read_text(encoding="utf-8", errors="replace")

    def test_what_needs_no_program_is_answered_without_one(self):
        self.environment["KINETRA_PROGRAMS"] = str(self.folder)
        code, text = self.complete("--help")
        self.assertEqual(code, 0)
        for way in ("--monitor", "--calibrate", "--simulate", "--change-scene"):
            self.assertIn(way, text)

        for nowhere in (["--simulate=nowhere"], ["--simulate", "nowhere"]):
            code, text = self.complete(*nowhere)
            self.assertEqual(code, 2)
            self.assertRegex(text, r'^There is no scene "nowhere".*small.*studio.*waved-marker.*\n$')
        for scene in ("wand", ROOT / "tools/simulated-cameras/scenes/wand.json"):
            self.assertEqual(self.complete("--simulate", scene), (2, "The window takes a scene by --simulate=SCENE.\n"))

    def test_a_simulated_run_takes_another_scene_and_refuses_a_second_run(self):
        process, printed = self.start("--simulate=small", "--monitor", "--record", "walk.pt2")
        wait_until(lambda: "mm off" in printed(), "the figures")
        self.assertEqual(printed().count("Initialized"), 4)

        self.assertEqual(self.complete("--simulate", "--monitor"),
                         (1, "Another simulated run is under way on this computer; end it first.\n"))
        (self.folder / "broken.json").write_text("{", encoding="utf-8")
        code, text = self.complete("--change-scene", "broken.json")
        self.assertEqual(code, 1)
        self.assertIn("broken.json can't be used", text)

        # That scene's own cameras stand elsewhere: only the first ones put its marker where it is.
        self.assertEqual(self.complete("--change-scene", "waved-marker"), (0, ""))
        wait_until(lambda: re.search(r"1\.0 markers of 1\.0, 0\.\d+ mm off", printed()), "the one marker")

        process.send_signal(signal.SIGTERM)
        self.assertEqual(process.wait(PATIENCE), 0, printed())
        self.assertTrue((self.folder / "walk.pt2").exists())
        self.wait_for_the_cameras_to_end()

    def test_the_cameras_of_a_killed_run_end_too(self):
        process, printed = self.start("--simulate=small", "--monitor")
        wait_until(lambda: "Looking for cameras" in printed(), "the monitor")
        process.kill()
        self.wait_for_the_cameras_to_end()

    def wait_for_the_cameras_to_end(self):
        wait_until(lambda: self.complete("--change-scene", "small") == (1, "No simulated cameras are running.\n"),
                   "the cameras' end")

    def test_without_namespaces_tests_take_turns(self):
        # A copy has a turn of its own to give, whatever this test itself is running in.
        test_network = shutil.copy(ROOT / "tools/build/in-test-network", self.folder)
        hold_a_port = ("import socket, time; port = socket.socket(type=socket.SOCK_DGRAM); "
                       "port.bind(('127.13.0.1', 13013)); time.sleep(0.3)")
        holders = [subprocess.Popen([test_network, sys.executable, "-c", hold_a_port], env=self.environment)
                   for _ in range(3)]
        self.assertEqual([holder.wait(PATIENCE) for holder in holders], [0, 0, 0])

    def test_nothing_stays_of_a_test_that_is_killed_with_all_its_programs(self):
        temporary = self.folder / "temporary files"
        temporary.mkdir()
        in_test_folder = ROOT / "tools/build/in-test-folder"
        test = subprocess.Popen([in_test_folder, "sh", "-c", 'touch "$TMPDIR/file"; sleep 60; true'],
                                env=self.environment | {"TMPDIR": str(temporary)}, start_new_session=True)
        wait_until(lambda: list(temporary.glob("*/file")), "the test's file")
        os.killpg(test.pid, signal.SIGKILL)
        test.wait()
        wait_until(lambda: not any(temporary.iterdir()), "the end of the test's folder")


if __name__ == "__main__":
    run_tests()

"""What "cmake --install" makes, on a computer that has neither the source nor the build."""

import configparser
import json
import os
import pathlib
import re
import subprocess
import sys

from camera_road import ROOT, SMALL_SCENE, CameraRoadTest, install, run_tests, wait_until
from desktop import Desktop

sys.path.append(str(ROOT / "workstation/streaming/testing"))
from stream_client_for_tests import StreamClient


class Install(CameraRoadTest):

    def setUp(self):
        super().setUp()
        self.prefix, self.environment = install(self.folder)

    def start(self, *command, **options):
        process = subprocess.Popen(command, cwd=self.folder, env=self.environment, **options)
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        return process

    def test_the_menu_entry_starts_a_program_that_finds_all_its_parts(self):
        for path in self.prefix.rglob("*"):
            if path.is_file():
                self.assertNotIn(os.fsencode(ROOT), path.read_bytes(), path)
        entry = configparser.ConfigParser(interpolation=None)
        entry.read(self.prefix / "share/applications/kinetra.desktop")
        entry = entry["Desktop Entry"]
        self.assertTrue((self.prefix / f"share/icons/hicolor/scalable/apps/{entry['Icon']}.svg").is_file())

        subprocess.run([ROOT / "tests/write_character.py", "0", self.folder], check=True)
        command = entry["Exec"].replace("%f", "Hero.x").split()
        command[0] = self.prefix / "bin" / command[0]
        if os.environ["KINETRA_TEST_NETWORK"] == "private":  # then folders can be covered, too
            command = ["unshare", "--mount", "sh", "-c", 'mount -t tmpfs none "$0" && exec "$@"', ROOT, *command]
        desktop = Desktop()
        self.addCleanup(desktop.close)
        self.environment |= desktop.environment
        program = self.start(*command)

        def asks_for_name():
            desktop.press("Kinetra$", "ctrl+s")
            return desktop.windows("Save Project As")

        wait_until(asks_for_name, "the character to be loaded")
        desktop.answer("Save Project As", str(self.folder / "show"))
        desktop.wait_for("^show")
        self.assertTrue(list(self.folder.glob("*.skl")))
        self.assertTrue((pathlib.Path(f"/proc/{program.pid}/exe").readlink().parent / "Help/HeadMarkers.htm").is_file())
        program.terminate()
        self.assertEqual(program.wait(), 0)

    def test_programs_of_others_build_and_run_with_the_libraries(self):
        headers = self.prefix / "include/kinetra"
        for header in headers.rglob("*.h"):
            for included in re.findall(r'^#include "(.*)"', header.read_text(encoding="utf-8"), re.MULTILINE):
                self.assertTrue((headers / included).is_file(), f"{header} includes {included}")

        build = self.folder / "build"
        for step in (["-G", "Ninja", "-S", ROOT / "tests/outside-programs", "-B", build,
                      f"-DCMAKE_PREFIX_PATH={self.prefix}"], ["--build", build]):
            subprocess.run(["cmake", *step], check=True, stdout=subprocess.DEVNULL)

        def output_of(*command):
            return subprocess.run(command, cwd=self.folder, env=self.environment, check=True, stdout=subprocess.PIPE,
                                  text=True).stdout.splitlines()

        self.start_cameras(SMALL_SCENE)
        serials = [str(camera["serial"]) for camera in json.loads(SMALL_SCENE.read_text(encoding="utf-8"))["cameras"]]
        turned, *lines = output_of(build / "uses-vistrel")
        self.assertEqual(turned, "3 2 -1")
        cameras, greeting = lines[:len(serials)], lines[len(serials):]
        self.assertCountEqual(cameras, serials)
        self.assertIn("Lumora Device Debug Console", greeting[0])

        subprocess.run(["ffmpeg", "-loglevel", "error", "-f", "lavfi", "-i", "testsrc=size=64x48:rate=10:duration=1",
                        "-c:v", "mjpeg", self.folder / "video.avi"], check=True, stdin=subprocess.DEVNULL)
        self.assertEqual(output_of(build / "uses-mediaweave", "video.avi", "7"), ["64x48", "7 of 10"])

        server = self.start(build / "uses-workstation-core", stdin=subprocess.PIPE)
        with StreamClient() as client:
            [errors] = client.frame()["other_markers"]
        self.assertLess(max(errors), 0.05)
        server.communicate()
        self.assertEqual(server.returncode, 0)


if __name__ == "__main__":
    run_tests()

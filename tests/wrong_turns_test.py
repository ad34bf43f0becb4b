"""An operator who makes every mistake while calibrating, and puts each right by going back: with the mouse, before
simulated cameras, and without "Reset" or another start of the wizard."""

import json
import math

import day_test
import recalibration_test
from camera_road import PATIENCE, run_tests, wait_until
from window_user import MAIN_WINDOW

CAMERAS = 5
COVERED = 5  # its number
LONG_ARM = 0.4  # metres


class WrongTurns(recalibration_test.Recalibration):
    test_every_take_and_the_cameras_keep_their_calibration = None  # which has its own test

    def make_scene(self):
        """The wand of 500 mm beside something that shines, and one camera that sees only the ceiling."""
        scene = json.loads((day_test.SCENES / "wand.json").read_text(encoding="utf-8"))
        scene["cameras"] = scene["cameras"][:CAMERAS]
        scene["cameras"][COVERED - 1] |= {"right": [1, 0, 0], "up": [0, 0, -1], "forward": [0, 1, 0]}
        scene["items"].append({"name": "lamp", "markers": [[0, 0, 0]], "centre": [1.6, 0.4, 0.5]})
        (self.folder / "room.json").write_text(json.dumps(scene), encoding="utf-8")
        return self.folder / "room.json"

    def choose_wand(self, before, size):
        self.user.click(before, "combo box")
        self.user.click(size, "list item")

    def go_back(self, *titles):
        for title in titles:
            self.user.click("< Back")
            self.user.see(title)

    def go_to_wand(self):
        for title in ("Capture Volume", "Camera Preview", "Wand Capture"):
            self.user.go_on(title)

    def go_back_to_cameras(self):
        self.go_back("Camera Preview", "Capture Volume", "Cameras and Wand")

    def block_lamp(self):
        user = self.user
        user.click("Start Wanding")
        user.click("Camera Settings", window="Calibration Volume Warning")
        user.see("Camera Preview")
        user.go_on("Wand Capture")
        user.click("Start Wanding")
        user.click("Block Markers", window="Calibration Volume Warning")
        user.see("Take the wand out of view")
        self.cameras.order("hide wand")
        user.click("Block Markers", window="Block Markers")
        user.see("Begin Wanding")
        self.cameras.order("show wand")

    def apply_result(self):
        self.user.see("Ready to Apply")
        self.user.click("Apply Result")
        self.user.go_on("Calibration Quality Review")

    def measure_long_arm(self, calibration):
        monitor = self.start_monitor("--calibration", calibration)
        frame = wait_until(lambda: next((line for line in monitor.lines() if len(line.get("markers", [])) == 3), None),
                           "the L", PATIENCE)
        places = [marker[1:] for marker in frame["markers"]]
        lengths = sorted(math.dist(a, b) for a, b in ((places[0], places[1]), (places[0], places[2]),
                                                      (places[1], places[2])))
        return lengths[1]  # the longest is from end to end

    def test_every_mistake_is_put_right_by_going_back(self):
        self.cameras = self.start_cameras(self.make_scene())
        program = self.open_program()
        user = self.user
        user.click("New Project")
        user.choose("Cameras", r"Select\.\.\.")
        user.see(f"{CAMERAS} of {CAMERAS} cameras selected.")
        user.click("OK")

        user.click("Calibration Wizard", window=MAIN_WINDOW)
        user.go_on("Cameras and Wand")
        self.choose_wand("Select a wand size", "400 mm")
        self.go_to_wand()
        self.block_lamp()

        self.go_back_to_cameras()
        user.click(f"(?!Camera {COVERED}$).*{COVERED}", "tree item")
        self.go_to_wand()
        user.click("Start Wanding")
        user.see("Sufficient for Quality: Very High")
        user.click("Calculate")
        self.apply_result()

        self.go_back("Wand Capture")
        self.go_back_to_cameras()
        self.choose_wand("400 mm", "500 mm")
        self.go_to_wand()
        self.apply_result()

        self.cameras.order(f"scene {day_test.SCENES / 'floor.json'}")
        self.finish_with_floor(self.folder / "room.cal")
        user.choose("File", "Exit")
        user.click("No")  # the project isn't needed
        self.assertEqual(program.process.wait(PATIENCE), 0, program.errors())
        self.assertAlmostEqual(self.measure_long_arm(self.folder / "room.cal"), LONG_ARM, delta=0.002)


if __name__ == "__main__":
    run_tests()

"""USB cameras and a camera bar, with the real monitor."""

import json
import math
import time

from camera_road import PATIENCE, ROOT, SMALL_SCENE, CameraRoadTest, run_tests, wait_until

SCENES = ROOT / "tools/simulated-cameras/scenes"
KESTRELS = [str(serial) for serial in range(150001, 150007)]
BAR = 160001
IMAGERS = [str(serial) for serial in (BAR, BAR - (1 << 31), BAR + (1 << 30))]  # as ints


class UsbCameras(CameraRoadTest):

    def play(self, take):
        monitor = self.start_monitor("--play", take)
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        return monitor.lines()

    def assert_pace_and_markers(self, groups, cameras, rate, tolerance):
        self.assertAlmostEqual(groups[-1]["time"] - groups[0]["time"], (len(groups) - 1) / rate, 5)
        truth = cameras.markers(groups[0]["frame"], groups[-1]["frame"])
        for group in groups:
            true = truth[group["frame"]]
            near = [marker for marker in group["markers"]
                    if min(math.dist(marker[1:], place) for place in true) < tolerance]
            self.assertGreater(len(near), 0.8 * len(true), f"frame {group['frame']}")

    def test_the_others_capture_while_one_is_denied_and_one_is_unplugged(self):
        *others, unplugged, denied = KESTRELS
        cameras = self.start_cameras(SCENES / "usb.json", [f"deny {denied}"])
        monitor = self.start_monitor("--calibration", SCENES / "usb.json", "--record", "take.pt2")
        self.assert_pace_and_markers(monitor.wait_for_unbroken(30, [*others, unplugged]), cameras, 100, 0.002)

        cameras.order(f"unplug {unplugged}")
        monitor.wait_for_unbroken(30, others)
        wait_until(lambda: f"Kestrel:R2 #{unplugged} is gone." in monitor.errors(), "word of the unplugged camera")
        monitor.end()
        self.assertEqual(monitor.errors().count("70-kinetra.rules"), 1, monitor.errors())

        frames = self.play("take.pt2")
        seeing = [{serial for serial, blobs in frame["cameras"].items() if blobs} for frame in frames]
        self.assertIn({*others, unplugged}, seeing)
        self.assertIn(set(others), seeing[-10:])

    def test_the_next_program_also_finds_ethernet_cameras_beside_them(self):
        scene, ethernet = (json.loads(path.read_text()) for path in (SCENES / "usb.json", SMALL_SCENE))
        scene["cameras"] += ethernet["cameras"]
        mixed = self.folder / "mixed.json"
        mixed.write_text(json.dumps(scene))
        serials = {str(camera["serial"]) for camera in scene["cameras"]}
        self.start_cameras(mixed)
        for _ in range(2):
            monitor = self.start_monitor()
            wait_until(lambda: monitor.lines(), "frames")
            wait_until(lambda: any(set(group["cameras"]) == serials for group in monitor.lines()),
                       "a group of all cameras")
            monitor.end()
            time.sleep(2)

    def test_a_bar_brings_its_calibration_and_its_take_keeps_the_imagers_apart(self):
        cameras = self.start_cameras(SCENES / "bar.json")
        monitor = self.start_monitor("--record", "take.pt2")
        groups = monitor.wait_for_unbroken(30, IMAGERS)
        self.assert_pace_and_markers(groups, cameras, 120, 0.005)
        monitor.end()

        played = {frame["frame"]: frame for frame in self.play("take.pt2")}[groups[-1]["frame"]]
        self.assertEqual(played["cameras"], groups[-1]["cameras"])
        self.assertEqual(len(played["markers"]), 4)


if __name__ == "__main__":
    run_tests()

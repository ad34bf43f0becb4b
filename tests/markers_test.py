"""3D markers, from the cameras to takes and back, with the real programs."""

import json
import math
import os
import re
import signal
import struct
import subprocess
import time

from camera_road import FRAME_RATE, PATIENCE, PROGRAMS, SMALL_SCENE, CameraRoadTest, environment_in, run_tests

FOUR = ["1001", "1002", "1003", "1004"]
CALIBRATION_HEADER = 35071

SECONDS = os.environ.get("KINETRA_TAKE_SECONDS", "1")  # of the takes


def positions(frame):
    return [marker[1:] for marker in frame["markers"]]


def count_found(markers, among, tolerance):
    """How many of the markers are among the others, to within so many metres."""
    return sum(any(math.dist(marker, other) < tolerance for other in among) for marker in markers)


class Markers(CameraRoadTest):

    def record(self, name):
        """Records the small scene for SECONDS; returns the live groups."""
        self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor("--calibration", SMALL_SCENE, "--record", name,
                                     "--seconds", SECONDS)
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        return monitor.lines()

    def play(self, *options):
        monitor = self.start_monitor("--play", *options)
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        return monitor.lines()

    def assert_same_markers(self, frames, others):
        """At least 98 % of the markers are the same to within 0.01 mm."""
        others = {other["frame"]: positions(other) for other in others}
        total = sum(len(frame["markers"]) for frame in frames)
        same = sum(count_found(positions(frame), others[frame["frame"]], 0.00001)
                   for frame in frames)
        self.assertGreater(total, 0)
        self.assertGreaterEqual(same, 0.98 * total)

    def test_each_line_has_the_markers_of_its_own_frame(self):
        cameras = self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor("--calibration", SMALL_SCENE)
        groups = monitor.wait_for_unbroken(FRAME_RATE, FOUR)

        truth = cameras.markers(groups[0]["frame"], groups[-1]["frame"])
        for group in groups:
            true = truth[group["frame"]]
            found = count_found(positions(group), true, 0.001)
            self.assertEqual(found, len(group["markers"]), f"frame {group['frame']}")
            self.assertGreater(found, 0.9 * len(true), f"frame {group['frame']}")

    def test_a_monitor_that_fell_behind_in_an_empty_room_catches_up_and_ends(self):
        scene = json.loads(SMALL_SCENE.read_text(encoding="utf-8"))
        # Beyond the other cameras, which turn their backs on it.
        camera = scene["cameras"][0]
        far = [start + 12 * step for start, step in zip(camera["position"], camera["forward"])]
        scene["items"] = [{"name": "reflection", "markers": [[0, 0, 0]], "centre": far, "radius": 0.04}]
        (self.folder / "empty.json").write_text(json.dumps(scene), encoding="utf-8")
        self.start_cameras("empty.json")
        monitor = self.start_monitor("--calibration", "empty.json")
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)

        for _ in range(5):
            monitor.process.send_signal(signal.SIGSTOP)
            time.sleep(0.1)
            monitor.process.send_signal(signal.SIGCONT)
            monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR, after=len(monitor.lines()))
        self.assertTrue(monitor.lines()[-1]["cameras"]["1001"])
        self.assertFalse(any(group["markers"] for group in monitor.lines()))
        monitor.end()

    def test_a_take_shows_the_markers_that_were_seen_live(self):
        live = self.record("walk.pt2")
        self.assert_same_markers(live, self.play("walk.pt2"))

    def test_a_take_without_calibration_can_be_given_one(self):
        live = self.record("walk.pt2")
        take = (self.folder / "walk.pt2").read_bytes()
        # The calibration stands at its end, in the form of a calibration file.
        start = take.rindex(struct.pack("<i", CALIBRATION_HEADER)) - 4
        (self.folder / "plain.pt2").write_bytes(take[:start])
        (self.folder / "cameras.cal").write_bytes(take[start:])

        self.assertFalse(any("markers" in frame for frame in self.play("plain.pt2")))
        self.assert_same_markers(live, self.play("plain.pt2", "--calibration", "cameras.cal"))

    def test_figures_tell_how_far_the_markers_are_off(self):
        self.start_cameras()
        scene = SMALL_SCENE.with_name("studio.json")
        printed = subprocess.run([PROGRAMS / "monitor", "--scene", scene, "--seconds", "3"],
                                 cwd=self.folder, capture_output=True, text=True, timeout=PATIENCE,
                                 env=environment_in(self.folder), check=True).stdout
        figures = re.findall(r"([\d.]+) markers of ([\d.]+), ([\d.]+) mm off, [\d.]+ ms after",
                             printed)
        self.assertTrue(figures, printed)
        for found, true, error in figures:
            self.assertAlmostEqual(float(found), float(true), delta=2)
            self.assertLess(float(error), 1)


if __name__ == "__main__":
    run_tests()

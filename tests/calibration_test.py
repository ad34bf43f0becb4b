"""Calibrating cameras with a waved marker or wand, from the cameras to the calibration file."""

import json
import math
import os
import signal
import struct
import subprocess

from camera_road import PATIENCE, PROGRAMS, ROOT, CameraRoadTest, run_tests

SCENE = ROOT / "tools/simulated-cameras/scenes/waved-marker.json"
SECONDS = 5  # the marker's way through the volume takes 4.3
WAND_SCENE = ROOT / "tools/simulated-cameras/scenes/wand.json"


class Calibration(CameraRoadTest):

    def test_a_waved_marker_calibrates_the_cameras(self):
        self.start_cameras(SCENE)
        monitor = self.start_monitor("--record", "wave.pt2", "--seconds", str(SECONDS))
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        results = self.folder / "results"
        results.mkdir()

        self.interrupt_calibration("wave.pt2", "--out", "results/wave.cal")
        self.assertEqual(list(results.iterdir()), [])

        calibration = self.start_calibration("wave.pt2", "--out", "results/wave.cal",
                                             "--samples", "100", "--json", stdout=subprocess.PIPE)
        output, errors = calibration.communicate(timeout=PATIENCE)
        self.assertEqual(calibration.returncode, 0, errors)
        scene = json.loads(SCENE.read_text(encoding="utf-8"))
        self.assert_same_cameras(json.loads(output)["cameras"], scene["cameras"])
        stored = (results / "wave.cal").read_bytes()
        self.assertEqual(struct.unpack_from("<i", stored), (len(stored) - 4,))
        self.assertIn(b"neither scale nor floor", errors)
        self.assertNotIn(b"[WARNING]", errors)

        meagre = self.start_calibration("wave.pt2", "--out", "results/meagre.cal", "--samples", "80")
        errors = meagre.communicate(timeout=PATIENCE)[1]
        self.assertEqual(meagre.returncode, 0, errors)
        self.assertRegex(errors, rb"\[WARNING\] Only 80 samples.*\n.*--min-cameras")

        self.assertRegex(self.refusal("wave.pt2", "--wand", "500"), rb"^Camera \d \(serial 100\d\).*one marker.*\n$")

    def test_a_wand_calibrates_the_cameras_in_metres(self):
        # Half of the cameras, because the solver's time grows with the square of their number.
        scene = json.loads(WAND_SCENE.read_text(encoding="utf-8"))
        scene["cameras"] = scene["cameras"][:4]
        (self.folder / "scene.json").write_text(json.dumps(scene), encoding="utf-8")
        self.start_cameras(self.folder / "scene.json")
        monitor = self.start_monitor("--record", "wand.pt2", "--seconds", "7")
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())

        take = (self.folder / "wand.pt2").read_bytes()
        (self.folder / "cut.pt2").write_bytes(take[:len(take) // 10])
        self.assertRegex(self.refusal("cut.pt2", "--wand", "500"), rb"^[^\n]*damaged[^\n]*\n$")
        self.assertRegex(self.refusal("wand.pt2"), rb"\[ERROR\][^\n]*three markers.*\n.*size of the wand with --wand\.\n$")
        self.assertIn(b"don't go with --wand", self.refusal("wand.pt2", "--wand", "500", "--samples", "90", code=2))

        calibration = self.start_calibration("wand.pt2", "--wand", "500", "--out", "wand.cal", "--json",
                                             stdout=subprocess.PIPE)
        output, errors = calibration.communicate(timeout=4 * PATIENCE)
        self.assertEqual(calibration.returncode, 0, errors)
        self.assertTrue((self.folder / "wand.cal").exists())
        found = json.loads(output)["cameras"]
        places = offsets_from_mean([camera["position"] for camera in found])
        true_places = offsets_from_mean([camera["position"] for camera in scene["cameras"]])
        for place, true_place in zip(places, true_places):
            self.assertAlmostEqual(math.hypot(*place), math.hypot(*true_place), delta=0.2)

    def refusal(self, *options, code=1):
        """What the tool says when it fails. An older file of the result's name stays as it was."""
        older = self.folder / "older.cal"
        older.write_bytes(b"older")
        calibration = self.start_calibration(*options, "--out", "older.cal")
        errors = calibration.communicate(timeout=PATIENCE)[1]
        self.assertEqual((calibration.returncode, older.read_bytes()), (code, b"older"), errors)
        return errors

    def start_calibration(self, *options, **streams):
        settings = {"XDG_CONFIG_HOME": str(self.folder)}
        return subprocess.Popen([PROGRAMS / "calibrate", *options], cwd=self.folder,
                                env=os.environ | settings, stderr=subprocess.PIPE, **streams)

    def interrupt_calibration(self, *options):
        """Presses Ctrl+C in the middle: the pipe is so small that the calibration can't end before
        its messages are read."""
        with self.start_calibration(*options, bufsize=0, pipesize=4096) as calibration:
            for line in calibration.stderr:
                if b"Start Global Iteration" in line:
                    break
            calibration.send_signal(signal.SIGINT)
            self.assertEqual(calibration.wait(PATIENCE), -signal.SIGINT)

    def assert_same_cameras(self, found, true):
        """The cameras are the same but for the size, the place and the direction of the world."""
        self.assertEqual([camera["serial"] for camera in found],
                         [camera["serial"] for camera in true])
        from_centre = offsets_from_mean([camera["position"] for camera in found])
        true_from_centre = offsets_from_mean([camera["position"] for camera in true])
        turn = best_rotation(from_centre, true_from_centre)
        turned = [apply(turn, offset) for offset in from_centre]
        scale = sum(map(dot, turned, true_from_centre)) / sum(map(dot, turned, turned))

        for camera, truth, place, true_place in zip(found, true, turned, true_from_centre):
            with self.subTest(camera["serial"]):
                self.assertLess(math.dist([scale * x for x in place], true_place), 0.020)
                for axis in ("right", "up", "forward"):
                    self.assertLess(math.dist(apply(turn, camera[axis]), truth[axis]), 0.01)
                for length in ("fx", "fy"):
                    self.assertAlmostEqual(camera[length] / truth[length], 1, delta=0.005)
                # In focal lengths. Farther out the calibration's single coefficient can't follow.
                for radius in (0.1, 0.2, 0.3):
                    self.assertAlmostEqual(ideal_radius(camera, radius), ideal_radius(truth, radius),
                                           delta=1 / truth["fx"])


def ideal_radius(lens, r):
    return r * (1 + lens["k1"] * r**2 + lens["k2"] * r**4 + lens["k3"] * r**6)


def dot(a, b):
    return sum(x * y for x, y in zip(a, b))


def cross(a, b):
    return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]


def apply(matrix, vector):
    return [dot(row, vector) for row in matrix]


def offsets_from_mean(points):
    mean = [sum(values) / len(points) for values in zip(*points)]
    return [[x - m for x, m in zip(point, mean)] for point in points]


def best_rotation(points, targets):
    """What turns the points nearest to their targets; with a mirror in it when they are mirrored."""
    matrix = [[sum(target[i] * point[j] for point, target in zip(points, targets))
               for j in range(3)] for i in range(3)]
    for _ in range(60):  # Newton's steps to the nearest orthogonal matrix
        cofactors = [cross(matrix[1], matrix[2]), cross(matrix[2], matrix[0]),
                     cross(matrix[0], matrix[1])]
        determinant = dot(matrix[0], cofactors[0])
        matrix = [[(x + c / determinant) / 2 for x, c in zip(*rows)]
                  for rows in zip(matrix, cofactors)]
    return matrix


if __name__ == "__main__":
    run_tests()

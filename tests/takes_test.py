"""Takes, from the cameras to the file and back, with the real programs."""

import os
from unittest import mock

from camera_road import FRAME_RATE, SMALL_SCENE, CameraRoadTest, run_tests


def without_live_fields(groups):
    """What a take keeps of frame groups: cameras that see nothing are like cameras that are missing."""
    return [(group["frame"], round(group["time"], 4),
             {serial: blobs for serial, blobs in group["cameras"].items() if blobs})
            for group in groups]


class Takes(CameraRoadTest):

    def record(self, name):
        """Records the small scene for a second; returns the live groups."""
        self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor("--record", name, "--seconds", "1")
        self.assertEqual(monitor.process.wait(60), 0, monitor.errors())
        return monitor.lines()

    def play(self, name):
        monitor = self.start_monitor("--play", name)
        return monitor.process.wait(60), monitor.lines(), monitor.errors()

    def test_a_take_plays_as_it_was_seen(self):
        live = self.record("walk.pt2")
        code, played, errors = self.play("walk.pt2")

        self.assertEqual((code, errors), (0, ""))
        self.assertGreaterEqual(len(played), FRAME_RATE // 2)
        self.assertEqual(played[0]["time"], 0)
        self.assertFalse(any("mode" in frame or "spread" in frame for frame in played))
        self.assertEqual(without_live_fields(played), without_live_fields(live))

    def test_a_damaged_take_is_reported_and_plays_as_far_as_it_goes(self):
        live = self.record("walk.pt2")
        take = self.folder / "walk.pt2"
        (self.folder / "half.pt2").write_bytes(take.read_bytes()[:take.stat().st_size // 2])
        code, played, errors = self.play("half.pt2")

        self.assertEqual(code, 1)
        self.assertIn("half.pt2", errors)
        self.assertTrue(0 < len(played) < len(live))
        self.assertEqual(without_live_fields(played), without_live_fields(live[:len(played)]))

    def test_nothing_is_recorded_where_nothing_can_be_saved(self):
        monitor = self.start_monitor("--record", "missing/walk.pt2")
        self.assertEqual(monitor.process.wait(60), 1)
        self.assertIn("walk.pt2", monitor.errors())

    def test_a_take_whose_folder_has_gone_is_saved_in_the_users_own(self):
        self.start_cameras(SMALL_SCENE)
        folder = self.folder / "stick"
        folder.mkdir()
        homes = dict.fromkeys(("HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME"), str(self.folder))
        with mock.patch.dict(os.environ, homes):
            monitor = self.start_monitor("--record", "stick/walk.pt2")
        monitor.wait_for_unbroken(FRAME_RATE // 4, ["1001", "1002", "1003", "1004"])
        folder.rmdir()
        monitor.end()

        saved = self.folder / "Kinetra/walk.pt2"
        self.assertIn(f"into {saved}\n", monitor.errors())
        self.assertEqual(self.play(saved)[0], 0)


if __name__ == "__main__":
    run_tests()

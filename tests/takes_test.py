"""Takes, from the cameras to the file and back, with the real programs."""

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


if __name__ == "__main__":
    run_tests()

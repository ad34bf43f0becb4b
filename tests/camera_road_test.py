"""The road of the cameras' frames from the network to the frame groups, with the real programs."""

import json
import os
import random
import signal
import time
import zlib

from camera_road import (BY_ARRIVAL, BY_FRAME_ID, FRAME_RATE, SMALL_SCENE, CameraRoadTest,
                         run_tests, wait_until)

FOUR = ["1001", "1002", "1003", "1004"]
EIGHT = FOUR + ["1005", "1006", "1007", "1008"]

# How much of the cameras' output the long test wants without a gap.
SECONDS = float(os.environ.get("KINETRA_ROAD_SECONDS", "2"))


class Frames(CameraRoadTest):

    def test_eight_cameras_come_up_and_deliver_the_scene(self):
        cameras = self.start_cameras()
        monitor = self.start_monitor()
        groups = monitor.wait_for_unbroken(FRAME_RATE // 2, EIGHT)

        for serial in EIGHT:
            self.assertRegex(monitor.errors(), rf"Harrier HM{serial} +Initialized\n")
        self.assertEqual({(event["serial"], event["format"], event["rate"])
                          for event in cameras.events("started")},
                         {(int(serial), "objects", FRAME_RATE) for serial in EIGHT})
        self.assert_true_to_scene(groups, cameras)

    def test_four_cameras_stay_in_step(self):
        cameras = self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor()
        groups = monitor.wait_for_unbroken(int(SECONDS * FRAME_RATE), FOUR)

        for i, group in enumerate(groups):
            self.assertAlmostEqual(group["time"], groups[0]["time"] + i / FRAME_RATE, delta=1e-6)
        self.assert_times_rise(monitor.lines())
        self.assert_true_to_scene(monitor.lines(), cameras)


class Uploads(CameraRoadTest):

    def test_images_in_the_working_directory_arrive_whole_though_an_acknowledgement_is_lost(self):
        random.seed(11)
        files = {"firmware": "camerarev11.ebin", "fpga": "camerarev11.ebit"}
        images = {"firmware": random.randbytes(50_001), "fpga": random.randbytes(300_001)}
        for image, name in files.items():
            (self.folder / name).write_bytes(images[image])
        # Slow enough to lose an acknowledgement in the middle of the second image.
        cameras = self.start_cameras(SMALL_SCENE, ["delay 1001 20"])
        self.start_monitor()

        def uploads_of(serial):
            return [event for event in cameras.events("upload") if event["serial"] == serial]

        wait_until(lambda: uploads_of(1001), "the first image")
        time.sleep(0.5)
        cameras.order("lose-acknowledgement 1001")
        lost_at = time.monotonic()
        self.assertEqual(len(uploads_of(1001)), 1, "the second image was there too early")
        wait_until(lambda: len(cameras.events("upload")) == 2 * len(FOUR), "all images")

        self.assertGreater(time.monotonic() - lost_at, 2, "nothing was sent again")
        for upload in cameras.events("upload"):
            image = images[upload["image"]]
            self.assertEqual((upload["length"], upload["crc32"]), (len(image), zlib.crc32(image)))


class Losses(CameraRoadTest):

    def test_a_silent_camera_leaves_and_the_others_go_on(self):
        cameras = self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor()
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)

        cameras.order("mute 1003")
        muted_at = time.monotonic()
        wait_until(lambda: "Harrier HM1003 is gone" in monitor.errors(), "the loss of the camera")
        self.assertLess(time.monotonic() - muted_at, 10)  # 15 are for those that have sent nothing yet
        others = ["1001", "1002", "1004"]
        monitor.wait_for_unbroken(FRAME_RATE, others, after=len(monitor.lines()))

        cameras.order("unmute 1003")
        wait_until(lambda: "Harrier HM1003 has come up again" in monitor.errors(), "the camera's return")
        monitor.wait_for_unbroken(FRAME_RATE, FOUR, after=len(monitor.lines()))
        self.assert_times_rise(monitor.lines())
        self.assert_true_to_scene(monitor.lines(), cameras)

    def test_all_cameras_join_again_after_a_stall_of_the_program(self):
        self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor()
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)

        # Longer than cameras wait for a sign of life.
        monitor.process.send_signal(signal.SIGSTOP)
        time.sleep(3.5)
        monitor.process.send_signal(signal.SIGCONT)
        time.sleep(1)
        monitor.wait_for_unbroken(2 * FRAME_RATE, FOUR, after=len(monitor.lines()))
        self.assert_times_rise(monitor.lines())

    def test_all_cameras_vanish_and_return(self):
        cameras = self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor()
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)

        cameras.process.kill()
        cameras.process.wait()
        wait_until(lambda: monitor.errors().count("is gone") == len(FOUR), "the cameras' loss")
        self.start_cameras(SMALL_SCENE)
        monitor.wait_for_unbroken(FRAME_RATE, FOUR, after=len(monitor.lines()))
        monitor.end()

    def test_without_cameras_the_monitor_says_so_and_fails(self):
        monitor = self.start_monitor()
        self.assertEqual(monitor.process.wait(), 1)
        self.assertIn("No camera came up.", monitor.errors())
        self.assertEqual(monitor.lines(), [])


class Faults(CameraRoadTest):

    def test_damaged_late_and_forged_frames_do_no_harm(self):
        cameras = self.start_cameras(self.scene_of_two_fragments())
        monitor = self.start_monitor()
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)

        for fault in ("lose-fragment 1001 0 20", "lose-fragment 1001 last 20",
                      "swap-fragments 1001 20", "foreign 1002 on", "delay 1003 15"):
            with self.subTest(fault):
                before = len(monitor.lines())
                cameras.order(fault)
                monitor.wait_for_unbroken(FRAME_RATE // 2, FOUR, after=before)
        # On a busy machine most late frames are read with the others.
        wait_until(lambda: any(group["spread"] > 0.01 for group in monitor.lines()[before:]), "a late camera")
        groups = monitor.lines()
        self.assert_times_rise(groups)
        self.assert_true_to_scene(groups, cameras)

        # Frames were lost, too.
        delivered = sum("1001" in group["cameras"] for group in groups)
        self.assertLessEqual(delivered, groups[-1]["frame"] - groups[0]["frame"] + 1 - 3 * 20)

    def test_a_camera_whose_counter_is_off_is_grouped_by_arrival(self):
        cameras = self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor()
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)

        def complete_by_arrival():
            return sum(group["mode"] == BY_ARRIVAL and len(group["cameras"]) == len(FOUR)
                       for group in monitor.lines())

        cameras.order("counter 1002 100")
        wait_until(lambda: complete_by_arrival() >= FRAME_RATE, "groups by arrival")
        cameras.order("counter 1002 0")
        monitor.wait_for_unbroken(FRAME_RATE, FOUR, after=len(monitor.lines()))
        self.assert_times_rise(monitor.lines())
        self.assert_true_to_scene(monitor.lines(), cameras, counter_offset=100)

    def scene_of_two_fragments(self):
        """The small scene with so many markers that no camera's frame fits one datagram."""
        scene = json.loads(SMALL_SCENE.read_text(encoding="utf-8"))
        spacing = 0.1  # metres
        scene["items"].append({
            "name": "wall",
            "markers": [[spacing * column, spacing * row, 0]
                        for column in range(-5, 5) for row in range(-5, 5)],
            "centre": [0, 1, 0],
            "turns": [1, 2, 3],
        })
        path = self.folder / "scene.json"
        path.write_text(json.dumps(scene), encoding="utf-8")
        return path


if __name__ == "__main__":
    run_tests()

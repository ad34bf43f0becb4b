"""Takes, from the cameras to the file and back, with the real programs."""

import os
import pathlib
import re
import resource
import shutil
import signal
import subprocess

from camera_road import (BY_FRAME_ID, FRAME_RATE, PATIENCE, PROGRAMS, SMALL_SCENE, CameraRoadTest, environment_in,
                         run_tests, wait_until)

FOUR = ["1001", "1002", "1003", "1004"]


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
        for name in "missing/walk.pt2", "long " * 60 + "walk.pt2":
            with self.subTest(name=name):
                monitor = self.start_monitor("--record", name)
                self.assertEqual(monitor.process.wait(60), 1)
                self.assertIn("walk.pt2", monitor.errors())

    def test_a_take_whose_folder_has_gone_is_saved_in_the_users_own(self):
        self.start_cameras(SMALL_SCENE)
        folder = self.folder / "stick"
        folder.mkdir()
        monitor = self.start_monitor("--record", "stick/walk.pt2")
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)
        folder.rmdir()
        monitor.end()

        saved = self.folder / "Kinetra/walk.pt2"
        self.assertIn(f"into {saved}\n", monitor.errors())
        self.assertEqual(self.play(saved)[0], 0)

    def test_a_take_is_never_recorded_over(self):
        take = self.folder / "walk.pt2"
        take.write_text("yesterday's")
        self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor("--record", "walk.pt2", "--seconds", "1")
        self.assertEqual(monitor.process.wait(PATIENCE), 1)
        self.assertIn("walk.pt2", monitor.errors())
        self.assertNotIn("cameras", monitor.errors())
        self.assertEqual(take.read_text(), "yesterday's")

        # Nor one that appears during the take.
        take.unlink()
        monitor = self.start_monitor("--record", "walk.pt2")
        monitor.wait_for_unbroken(FRAME_RATE // 4, FOUR)
        take.write_text("somebody else's")
        monitor.end()
        self.assertEqual(take.read_text(), "somebody else's")
        self.assertIn("walk(1).pt2", monitor.errors())

    def test_a_recording_that_breaks_off_ends_the_monitor_with_its_reason(self):
        self.start_cameras(SMALL_SCENE)
        # Passed on to the monitor, whose writes then fail beyond the limit as they do on a full disk.
        self.addCleanup(signal.signal, signal.SIGXFSZ, signal.signal(signal.SIGXFSZ, signal.SIG_IGN))
        monitor = subprocess.run(
            [PROGRAMS / "monitor", "--record", "walk.pt2"], cwd=self.folder, env=environment_in(self.folder),
            capture_output=True, text=True, timeout=PATIENCE, check=False, restore_signals=False,
            preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_FSIZE, (100_000, 100_000)))

        self.assertEqual(monitor.returncode, 1, monitor.stderr)
        told = re.search(r"broke off after (\d+) frames.*larger than allowed", monitor.stderr)
        self.assertTrue(told, monitor.stderr)
        code, played, _ = self.play("walk.pt2")
        self.assertEqual((code, len(played)), (0, int(told[1])))


class Recovery(CameraRoadTest):
    """Recordings that didn't become takes in the run that made them."""

    def start_again(self, home):
        """Runs the monitor for a moment; returns the takes that it names and all that it says."""
        monitor = self.start_monitor("--seconds", "0.1", env={"HOME": str(home)})
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        return re.findall(r"is now in (\S+\.pt2)\.$", monitor.errors(), re.MULTILINE), monitor.errors()

    def play(self, take):
        monitor = self.start_monitor("--play", take)
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        return monitor.lines()

    @staticmethod
    def cache(home):
        return list((home / ".cache/kinetra/recordings").iterdir())

    def small_disk(self, size):
        """A file system of so many bytes, mounted for a process of its own and reached through that."""
        place = self.folder / "disk"
        place.mkdir()
        rights = [] if os.geteuid() == 0 else ["--map-root-user"]
        mount_and_wait = f'mount -t tmpfs -o size={size} disk "$0" && echo && cat'
        holder = subprocess.Popen(["unshare", *rights, "--mount", "sh", "-c", mount_and_wait, place],
                                  stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.addCleanup(holder.communicate)
        if not holder.stdout.readline():
            self.skipTest("this machine doesn't let us mount a file system")
        return pathlib.Path(f"/proc/{holder.pid}/root{place}")

    def test_a_take_that_fits_only_once_waits_for_room(self):
        home = self.small_disk(20_000_000)
        self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor("--record", home / "walk.pt2", env={"HOME": str(home)})
        wait_until(lambda: monitor.lines() and monitor.lines()[-1]["time"] >= 5, "five seconds of the take")
        # Room for the rest of the recording, but not for all of it once more.
        monitor.process.send_signal(signal.SIGSTOP)
        recorded = len(monitor.lines())
        recording, = self.cache(home)
        room = shutil.disk_usage(home).free
        (home / "films").write_bytes(bytes(room - recording.stat().st_size * 3 // 4))
        monitor.process.terminate()
        monitor.process.send_signal(signal.SIGCONT)
        self.assertEqual(monitor.process.wait(PATIENCE), 1)
        self.assertIn(f"stays in {recording}", monitor.errors())

        takes, said = self.start_again(home)
        self.assertEqual(takes, [])
        self.assertIn(str(recording), said)

        (home / "films").unlink()
        (take,), _ = self.start_again(home)
        played = self.play(take)
        self.assertGreaterEqual(len(played), recorded)
        # What a busy machine brought late is shown, but no longer belongs to the take.
        self.assertEqual(without_live_fields(played), without_live_fields(monitor.lines()[:len(played)]))
        self.assertEqual(self.cache(home), [])

    def test_a_killed_recording_comes_back_with_its_markers(self):
        self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor("--calibration", SMALL_SCENE, "--record", "walk.pt2")
        wait_until(lambda: monitor.lines() and monitor.lines()[-1]["time"] >= 5, "five seconds of the take")
        monitor.process.kill()
        monitor.process.wait()

        (take,), _ = self.start_again(self.folder)
        self.assertRegex(take, re.escape(str(self.folder)) + r"/Kinetra/[-_0-9]+_walk\.pt2")
        self.assertEqual(self.cache(self.folder), [])
        played = self.play(take)
        self.assertGreaterEqual(played[-1]["time"], 3.5)
        both = min(len(played), len(monitor.lines()))
        self.assertEqual(without_live_fields(played[:both]), without_live_fields(monitor.lines()[:both]))
        # A busy machine tears some groups apart, and one camera alone gives no marker.
        in_step = [frame for frame, group in zip(played, monitor.lines())
                   if group["mode"] == BY_FRAME_ID and len(group["cameras"]) == len(FOUR)]
        self.assertGreater(sum(bool(frame["markers"]) for frame in in_step), 0.9 * len(in_step))

    def test_a_start_beside_a_running_recording_leaves_it_alone(self):
        self.start_cameras(SMALL_SCENE)
        monitor = self.start_monitor("--record", "walk.pt2")
        monitor.wait_for_unbroken(FRAME_RATE, FOUR)
        recordings = self.cache(self.folder)

        other = self.start_monitor("--play", "none.pt2")  # The cameras are taken.
        other.process.wait(PATIENCE)
        self.assertEqual(len(other.errors().splitlines()), 1, other.errors())
        self.assertEqual(self.cache(self.folder), recordings)
        monitor.process.terminate()
        self.assertEqual(monitor.process.wait(PATIENCE), 0, monitor.errors())
        self.assertEqual(without_live_fields(self.play("walk.pt2")), without_live_fields(monitor.lines()))


if __name__ == "__main__":
    run_tests()

"""What the end-to-end tests of the cameras' road share.

Each test starts simulated cameras and the monitor on a test network, gives the cameras orders
and compares the frame groups that come out with what stood before the cameras.
"""

import itertools
import json
import os
import pathlib
import shutil
import subprocess
import sys
import tempfile
import time
import unittest

ROOT = pathlib.Path(__file__).resolve().parent.parent
PROGRAMS = pathlib.Path(os.environ.get("KINETRA_PROGRAMS", ROOT / "build/release/bin"))
SMALL_SCENE = ROOT / "tools/simulated-cameras/scenes/small.json"  # four cameras, few markers

FRAME_RATE = 120
FRAME_NUMBERS = 1 << 24  # they count modulo this
BY_ARRIVAL, BY_FRAME_ID = 1, 2  # the grouping modes

# Machines may be slow; only what never happens takes this long.
PATIENCE = 60  # seconds


def run_tests():
    """Runs the calling script's tests on a network where only simulated cameras can be found."""
    if "KINETRA_TEST_NETWORK" not in os.environ:
        test_network = str(ROOT / "tools/build/in-test-network")
        os.execv(test_network, [test_network, sys.executable, "-B", *sys.argv])
    unittest.main()


def environment_in(folder):
    """For programs whose user has this folder for a home, with settings, cache and takes in it. They get the
    simulated libusb as tools/build/with-simulated-cameras gives it, so that no real USB device is within reach."""
    return {name: value for name, value in os.environ.items() if not name.startswith("XDG_")} | {
        "HOME": str(folder),
        "LD_LIBRARY_PATH": str(PROGRAMS.resolve().parent / "lib"),
        "LD_PRELOAD": "libsimulated-libusb.so",
        "ASAN_OPTIONS": "verify_asan_link_order=0:" + os.environ.get("ASAN_OPTIONS", "")}


def install(folder):
    """Puts Kinetra into the folder's usr/, as "cmake --install" does. Returns that place, and the environment for its
    user, in which the simulated libusb is all that is within reach of the build."""
    prefix = folder / "usr"
    # Naming the component that holds everything keeps the list that a real installation has left in the build.
    subprocess.run(["cmake", "--install", PROGRAMS.parent, "--prefix", prefix, "--component", "Unspecified"],
                   check=True, stdout=subprocess.DEVNULL)
    shutil.copy(PROGRAMS.parent / "lib/libsimulated-libusb.so", folder)
    return prefix, environment_in(folder) | {"LD_LIBRARY_PATH": str(folder)}


def wait_until(condition, what, patience=PATIENCE):
    """Waits until the condition holds and returns its value."""
    deadline = time.monotonic() + patience
    while not (value := condition()):
        if time.monotonic() > deadline:
            raise AssertionError(f"Waited in vain for {what}.")
        time.sleep(0.05)
    return value


def wait_for_more(things, count, what):
    """Waits until there are so many, as long as more come. Returns them."""
    while len(found := things()) < count:
        wait_until(lambda: len(things()) > len(found), f"{count} {what}, after {len(found)}")
    return found


def true_frames(scene, first, last):
    """What stands before the cameras and what they see of it, by the frames' numbers."""
    printed = subprocess.run([PROGRAMS / "simulated-cameras", "--scene", scene, "--print-frame", f"{first}-{last}"],
                             stdout=subprocess.PIPE, text=True, check=True).stdout
    frames = map(json.loads, printed.splitlines())
    return {frame["frame"]: frame for frame in frames}


class Program:
    """A running program that prints JSON lines: one of the build's by its name, or any by its path.

    They go to a file, so that the program never waits for its reader. The folder is the user's home, unless `env`,
    which is added to the environment, says otherwise.
    """

    def __init__(self, folder, name, *options, env=None):
        output, self._errors = (pathlib.Path(tempfile.mkstemp(dir=folder, prefix=pathlib.Path(name).name)[1])
                                for _ in range(2))
        self._name = name
        self._output = output.open(encoding="utf-8")
        self._unfinished_line = ""
        self._lines = []
        with output.open("wb") as stdout, self._errors.open("wb") as stderr:
            self.process = subprocess.Popen([PROGRAMS / name, *options], cwd=folder, stdout=stdout,
                                            stderr=stderr, stdin=subprocess.PIPE, text=True,
                                            env=environment_in(folder) | (env or {}))

    def lines(self):
        """Everything printed so far, parsed."""
        *complete, self._unfinished_line = (self._unfinished_line + self._output.read()).split("\n")
        self._lines += map(json.loads, complete)
        return self._lines

    def errors(self):
        return self._errors.read_text(encoding="utf-8")

    def end(self):
        """Asks the program to end, if it still runs, and insists that it does so without a fault."""
        if self.process.returncode is None:
            self.process.terminate()
            try:
                code = self.process.wait(PATIENCE)
            finally:
                self.process.kill()
            if code != 0:
                raise AssertionError(f"{self._name} ended with {code}:\n{self.errors()}")
        self.process.stdin.close()
        self._output.close()


class Cameras(Program):
    """Simulated cameras."""

    def __init__(self, folder, scene, orders):
        self._scene = ["--scene", scene] if scene else []
        super().__init__(folder, "simulated-cameras", *self._scene,
                         *itertools.chain.from_iterable(("--order", order) for order in orders))

    def events(self, kind):
        return [event for event in self.lines() if event["event"] == kind]

    def order(self, order):
        """Gives an order and waits until it is carried out."""
        before = len(self.events("ordered"))
        self.process.stdin.write(order + "\n")
        self.process.stdin.flush()
        wait_until(lambda: len(self.events("ordered")) > before, f"the cameras to obey: {order}")

    def sightings(self, first, last):
        """What each camera sees in each of these frames: {frame: {serial: [(x, y, area), ...]}}."""
        return {
            frame["frame"]: {
                str(camera["serial"]): [(c["x"], c["y"], c["area"]) for c in camera["centroids"]]
                for camera in frame["cameras"]
            }
            for frame in self._describe(first, last)
        }

    def markers(self, first, last):
        """Where the markers are in each of these frames, in metres: {frame: [(x, y, z), ...]}."""
        return {frame["frame"]: [marker["position"] for marker in frame["markers"]]
                for frame in self._describe(first, last)}

    def truth_of(self, groups):
        """All that --print-frame tells of the frames of these groups, by their numbers."""
        numbers = {group["frame"] for group in groups}
        return {frame["frame"]: frame for frame in self._describe(groups[0]["frame"], groups[-1]["frame"])
                if frame["frame"] in numbers}

    def _describe(self, first, last):
        if first > last:  # the frame numbers have started again from 0
            return self._describe(first, FRAME_NUMBERS - 1) + self._describe(0, last)
        printed = subprocess.run(
            [PROGRAMS / "simulated-cameras", *self._scene, "--print-frame", f"{first}-{last}"],
            stdout=subprocess.PIPE, text=True, check=True).stdout
        return [json.loads(line) for line in printed.splitlines()]


class Monitor(Program):
    """The monitor, whose lines are frame groups."""

    def __init__(self, folder, *options, env=None):
        super().__init__(folder, "monitor", "--json", *options, env=env)

    def wait_for_unbroken(self, length, cameras, after=0):
        """The first so many groups in a row that are complete and grouped by frame ID, without a
        gap in the frame numbers. The first `after` groups don't count."""

        def find():
            run = []
            for group in self.lines()[after:]:
                if group["mode"] != BY_FRAME_ID or sorted(group["cameras"]) != sorted(cameras):
                    run = []
                    continue
                if run and group["frame"] != (run[-1]["frame"] + 1) % FRAME_NUMBERS:
                    run = []
                run.append(group)
                if len(run) == length:
                    return run
            return None

        return wait_until(find, f"{length} groups in a row of {', '.join(cameras)}")


class CameraRoadTest(unittest.TestCase):
    """A test with a folder of its own, in which its programs run."""

    def setUp(self):
        folder = tempfile.TemporaryDirectory(prefix="kinetra-")
        self.addCleanup(folder.cleanup)
        self.folder = pathlib.Path(folder.name)

    def start_cameras(self, scene=None, orders=()):
        cameras = Cameras(self.folder, scene, orders)
        self.addCleanup(cameras.end)
        return cameras

    def start_monitor(self, *options, env=None):
        monitor = Monitor(self.folder, *options, env=env)
        self.addCleanup(monitor.end)
        return monitor

    def assert_times_rise(self, groups):
        for previous, group in itertools.pairwise(groups):
            self.assertGreater(group["time"], previous["time"], f"frame {group['frame']}")

    def assert_true_to_scene(self, groups, cameras, counter_offset=0):
        """Every camera's blobs are those of the group's frame, to within 0.01 pixel.

        Groups by arrival name the frame of one of their cameras only, whose counter may be off by
        `counter_offset`, so there a frame of about the same time will do. What arrives together was taken as far apart
        as a busy machine has held up the simulator or a receiving thread."""
        nearby = 2 * FRAME_RATE if any(group["mode"] == BY_ARRIVAL for group in groups) else 0
        first, last = groups[0]["frame"], groups[-1]["frame"]
        sightings = cameras.sightings((first - counter_offset - nearby) % FRAME_NUMBERS,
                                      (last + nearby) % FRAME_NUMBERS)
        for group in groups:
            frames = [group["frame"]]
            if group["mode"] == BY_ARRIVAL:
                frames = [(group["frame"] + step - offset) % FRAME_NUMBERS
                          for step in sorted(range(-nearby, nearby + 1), key=abs)
                          for offset in {0, counter_offset}]
            for serial, blobs in group["cameras"].items():
                if not any(same_blobs(blobs, sightings[frame][serial]) for frame in frames if frame in sightings):
                    self.fail(f"Frame {group['frame']} of camera {serial} (grouping mode "
                              f"{group['mode']}) has blobs that the scene doesn't have, or lacks "
                              f"some: {differing_blobs(blobs, sightings[frames[0]][serial])}")


def differing_blobs(seen, expected):
    """The blobs (x, y, area) that only one of the two has, to within 0.01 pixel."""
    missing = list(expected)
    surplus = []
    for blob in seen:
        for i, true in enumerate(missing):
            if (abs(blob[0] - true[0]) < 0.01 and abs(blob[1] - true[1]) < 0.01
                    and abs(blob[2] - true[2]) < 0.02):
                del missing[i]
                break
        else:
            surplus.append(blob)
    return {"surplus": surplus, "missing": missing}


def same_blobs(seen, expected):
    return len(seen) == len(expected) and not differing_blobs(seen, expected)["surplus"]

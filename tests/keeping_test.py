"""What was done is kept, whatever a hand or an accident does to the real program."""

import subprocess
import time

from camera_road import PATIENCE, PROGRAMS, ROOT, SMALL_SCENE, CameraRoadTest, Program, run_tests, wait_until
from desktop import Desktop
from screen_reader import ScreenReader
from window_user import MAIN_WINDOW, WindowUser

END_IT = "A take is being recorded. End it.*"


class Keeping(CameraRoadTest):

    def setUp(self):
        super().setUp()
        self.begin_session()

    def begin_session(self):
        self.desktop = Desktop()
        self.addCleanup(self.desktop.close)

    def open_program(self, *options):
        reader = ScreenReader()
        self.addCleanup(reader.close)
        libraries = PROGRAMS.resolve().parent / "lib"
        program = Program(self.folder, "kinetra", *options, env=self.desktop.environment | reader.environment | {
            "GST_PLUGIN_PATH": str(libraries / "gstreamer"), "GST_REGISTRY": str(self.folder / "gstreamer-registry")})
        self.addCleanup(program.end)
        self.user = WindowUser(self.desktop, reader)
        self.desktop.wait_for("Kinetra$")
        return program

    def see_that_it_records(self):
        def recorded():
            return sum(file.stat().st_size for file in (self.folder / ".cache/kinetra/recordings").glob("temppt2*"))

        before = recorded()
        wait_until(lambda: recorded() > before, "the recording to go on")

    def see_that_the_picture_lives(self):
        def picture():
            return self.desktop.checksum_of(800, 100, 100, 440)  # what the cameras see

        before = picture()
        wait_until(lambda: picture() != before, "the markers to move")

    def test_a_take_outlasts_a_trembling_hand_and_its_project_a_kill(self):
        self.start_cameras(SMALL_SCENE)
        program = self.open_program("-selectcameras", "-startcameras")
        user = self.user
        user.click("Record", times=2)
        user.see("End Take", "check box")
        time.sleep(1)
        for menu, entry in (("File", "Exit"), ("Cameras", r"Select\.\.\."), ("Wizards", r"Calibration\.\.\."),
                            ("Wizards", r"Skeleton\.\.\."), ("Wizards", r"Rigid Body\.\.\."),
                            ("Wizards", r"Facial Capture\.\.\.")):
            with self.subTest(entry=entry):
                user.choose(menu, entry)
                user.see(END_IT)
                self.see_that_the_picture_lives()
                self.desktop.answer("^Kinetra$")  # as it is proposed
                self.see_that_it_records()
        user.click("End Take", times=2)
        user.see("Take_t01", "tree item")
        time.sleep(1)
        user.see("Record", "check box")
        self.assertIsNone(user.find("Take_t02", "tree item", MAIN_WINDOW))

        program.process.kill()
        program.process.wait(PATIENCE)
        self.open_program()
        self.user.see(".*files again.*Take_t01.pt2.*")
        self.desktop.answer("^Kinetra$")
        self.user.see("Take_t01", "tree item")

    def test_a_logout_while_a_webcam_plays_is_no_crash(self):
        self.start_cameras(SMALL_SCENE)
        program = self.open_program("-selectcameras")
        user = self.user
        user.choose_for("Scene AV Cameras", "Down", "Down", "Return")
        user.click("HD Webcam", "list item")
        user.click("OK")
        user.see("HD Webcam", "tree item")
        user.click("Start")
        user.see("Stop", "check box")
        time.sleep(1)
        self.desktop.log_out()
        self.assertEqual(program.process.wait(PATIENCE), 1, program.errors())

    def test_a_model_that_was_never_saved_outlasts_an_ordered_end_and_a_logout(self):
        subprocess.run([ROOT / "tests/write_character.py", "1", self.folder], check=True)
        for is_logout in (False, True):
            with self.subTest(is_logout=is_logout):
                program = self.open_program(self.folder / "Hero.x")
                self.user.see("Hero", "tree item")
                if is_logout:
                    self.desktop.log_out()
                    program.process.wait(PATIENCE)
                    self.begin_session()
                else:
                    program.end()

                program = self.open_program()
                self.user.see(r".*is now in .*/Hero.*\.skl\.")
                self.desktop.answer("^Kinetra$")
                self.user.see("Hero", "tree item")
                self.user.choose("File", "Exit")
                self.user.click("No")
                self.assertEqual(program.process.wait(PATIENCE), 0, program.errors())


if __name__ == "__main__":
    run_tests()

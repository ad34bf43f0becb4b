"""A project as its users meet it: what they are asked, what the title says, and what lies in the files afterwards."""

import itertools
import shutil
import struct
import subprocess
import time

import recalibration_test
from camera_road import PATIENCE, PROGRAMS, SMALL_SCENE, environment_in, run_tests, wait_until
from day_test import STUDIO
from file_reader import read_project
from window_user import MAIN_WINDOW

SAVED_TITLE = r"[^*]+:: Kinetra"


def text(value):
    return b"\xff\xfe\xff" + struct.pack("B", len(value)) + value.encode("utf-16-le")


def project_of_takes(takes):
    """A project file from before there were settings in it."""
    paths = struct.pack("<i", len(takes)) + b"".join(map(text, takes))
    return b"KMCP" + struct.pack("<i", 4) + text("Show") + text("") + paths + 6 * struct.pack("<i", 0)


class Projects(recalibration_test.Recalibration):
    test_every_take_and_the_cameras_keep_their_calibration = None  # which has a test of its own

    def is_marked(self):
        return not self.desktop.windows(f"^{SAVED_TITLE}$")

    def save_project(self):
        super().save_project()
        wait_until(lambda: not self.is_marked(), "the mark to go")

    def make_project(self, scene):
        """The one in which simulated cameras are shown at first."""
        self.start_cameras(scene)
        made = subprocess.run([PROGRAMS / "scene-project", "--scene", scene], env=environment_in(self.folder),
                              stdout=subprocess.PIPE, text=True, check=True, timeout=PATIENCE)
        return type(self.folder)(made.stdout.strip())

    def test_a_copy_of_the_first_project_has_models_of_its_own(self):
        original = self.make_project(STUDIO)
        copy = shutil.copytree(original.parent, self.folder / "copy")
        self.project = copy / original.name
        program = self.open_program(self.project)
        self.user.click("OK", window="Select Cameras")
        self.save_project()
        _, paths, _, _ = read_project(self.project)
        self.assertEqual({path.rpartition("/")[0] for kind in paths for path in kind}, {str(copy)})
        self.quit(program)

    def test_the_mark_tells_what_would_be_lost(self):
        self.project = self.make_project(SMALL_SCENE)
        program = self.open_program(self.project)
        user = self.user
        user.click("OK", window="Select Cameras")
        user.click("Capture", "page tab", MAIN_WINDOW)
        user.click("Start", window=MAIN_WINDOW)
        time.sleep(2)  # some hundred frames
        self.assertFalse(self.is_marked(), "cameras were connected and started")
        user.click("Calibration Wizard", window=MAIN_WINDOW)
        user.click("Cancel")
        user.click("Yes")
        user.see("Point Cloud", "page tab", MAIN_WINDOW)
        self.assertFalse(self.is_marked(), "a wizard was cancelled")
        for page, field, value in [("Point Cloud", "Residual.*", 17), ("Cameras", "Expos", 77)]:
            user.click(page, "page tab", MAIN_WINDOW)
            user.enter(field, value, "spin box")
            wait_until(self.is_marked, f"the mark after {field}")
            self.save_project()
        self.quit(program)  # without a question

    def test_the_first_save_lies_where_it_was_named_and_takes_the_title_from_the_name(self):
        program = self.open_program()
        user = self.user
        user.click("Save Project", window=MAIN_WINDOW)
        user.see("Save Project As", "dialog")
        user.click("File name:", "text")
        self.desktop.do("key", "ctrl+a", "BackSpace")
        user.enter("File name:", 'My "best" show')
        user.click("Save")
        name = 'My "best" show'
        project = self.folder / "Kinetra" / f"{name}.mcp"
        wait_until(project.is_file, f"{project} among {list(self.folder.rglob('*.mcp'))}")
        user.see(f"Project {name}", "tree item", MAIN_WINDOW)
        self.quit(program)

    def test_a_project_whose_drive_is_away_asks_once_and_keeps_its_takes(self):
        takes = [str(self.folder / f"stick/{number}.pt2") for number in range(200)]
        self.project = self.folder / "show.mcp"
        self.project.write_bytes(project_of_takes(takes))
        program = self.open_program(self.project)
        user = self.user
        user.click("Cancel", window="Open Data.*")
        question = user.see("The project was opened without:.*and 192 more.*")
        self.assertLess(question.height, 500)
        user.click("Yes")
        self.save_project()
        content = self.project.read_bytes()
        places = [content.find(text(take)) for take in takes]
        self.assertTrue(all(0 < place < next_place for place, next_place in itertools.pairwise(places)))

        self.project.write_bytes(b"another program's")
        user.click("Save Project", window=MAIN_WINDOW)
        user.see("Another program has changed .*show.mcp.*")
        user.click("Yes")
        wait_until(self.project.with_name("show(1).mcp").is_file, "the project beside the other one")
        self.assertEqual(self.project.read_bytes(), b"another program's")
        self.quit(program)


if __name__ == "__main__":
    run_tests()

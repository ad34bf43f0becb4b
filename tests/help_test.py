"""The help pages that the build puts beside the program."""

import re
import unittest

from camera_road import PROGRAMS

MARKERS = {"Head": 3, "Head36": 3, "UBack": 3, "Hip": 4, "Shoulder": 4, "UArm": 6, "UArm36": 4, "Hand": 6, "Thigh": 4,
           "Shin": 4, "Foot": 4, "FootToe": 8, "Face23": 27, "Face33": 37, "Face37": 41}


class Help(unittest.TestCase):

    def test_every_page_pictures_and_lists_all_its_markers_and_needs_no_network(self):
        for name, count in MARKERS.items():
            with self.subTest(name):
                page = (PROGRAMS / "Help" / f"{name}Markers.htm").read_text(encoding="utf-8")
                numbers = {str(number) for number in range(1, count + 1)}
                self.assertEqual(set(re.findall(r">(\d+)</text>", page)), numbers)
                self.assertEqual(set(re.findall(r">(\d+)</span>", page)), numbers)

                pictures = set(re.findall(r'(?:href|src)="([^"]*)"', page))
                self.assertGreaterEqual(len(pictures), 2)
                for picture in pictures:
                    self.assertTrue((PROGRAMS / "Help" / picture).read_bytes().startswith(b"\x89PNG"))
                self.assertNotIn("//", page)


if __name__ == "__main__":
    unittest.main()

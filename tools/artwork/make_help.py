"""Writes the pages that show where markers are worn: make_help.py RESOURCES FOLDER

Their words are those of marker_placement.json, and their pictures show the wizards' own templates and meshes.
"""

import json
import sys
from dataclasses import dataclass, replace
from html import escape
from pathlib import Path

import numpy as np

from head import face
from mannequin import mannequin
from render import View, render
from shapes import joined
from templates import Template

BODIES = {276: "body_34_markers", 432: "body_36_markers", 388: "body_38_markers"}
FACES = {407: "face_23_markers", 406: "face_37_markers", 408: "face_33_markers"}
SKIN, JOINT = (0.97, 0.96, 0.94), (0.66, 0.7, 0.76)
BADGE_RADIUS = 11  # pixels
# A badge would seem to lie on the wrong spot where the skin under its marker faces away by more than this (a cosine),
# or where it covers anything that is so much nearer (metres).
MOST_AVERTED, MOST_BEHIND = 0.2, 0.08


def views(centre, pixels_per_metre, size, *directions):
    """Each direction is a caption, a turn and a tilt."""
    return [(caption, View(centre, turn, tilt, pixels_per_metre, size)) for caption, turn, tilt in directions]


def of_both_sides(part, centre, pixels_per_metre, size, *directions):
    """The centre is that of the right side. The two pictures stand side by side as the viewer has the limbs."""
    sides = [("Right", 1), ("Left", -1)]
    return [(f"{side} {part}, {caption}", View((sign * centre[0], *centre[1:]), turn, tilt, pixels_per_metre, size))
            for caption, turn, tilt in directions for side, sign in (sides if turn < 90 else sides[::-1])]


FRONT, BEHIND = ("From the front", 0, 5), ("From behind", 180, 5)
RIGHT, LEFT = ("From the performer's right", 90, 0), ("From the performer's left", -90, 0)
HALF, THIRD = (480, 380), (316, 440)
HEAD = views((0, 1.685, 0.01), 1050, (316, 360), RIGHT, FRONT, LEFT)
UPPER_BACK = views((0, 1.42, 0), 640, (480, 480), BEHIND, ("From behind and the performer's right", 135, 10))
ARMS = of_both_sides("arm", (0.27, 1.47, 0), 800, (480, 300), ("from the front and above", 0, 45),
                     ("from behind", 180, 20))
FEET = (views((0, 0.06, 0.04), 1100, HALF, ("From the front and above", 0, 50), ("From behind", 180, 8))
        + views((0, 0.07, 0.03), 1050, HALF, ("From the performer's right", 45, 28),
                ("From the performer's left", -45, 28)))
FACE = (views((0, 0.365, 0), 2500, (640, 720), ("From the front", 0, 0))
        + views((0, 0.42, 0.005), 1700, (320, 720), ("From above, the nose pointing down", 0, 91))
        + views((0, 0.365, 0.01), 1800, (480, 540), ("From the performer's right", 65, 5),
                ("From the performer's left", -65, 5)))
PICTURES = {
    "HeadMarkers.htm": HEAD,
    "Head36Markers.htm": HEAD,
    "UBackMarkers.htm": UPPER_BACK,
    "UBack36Markers.htm": UPPER_BACK,
    "HipMarkers.htm": views((0, 1.04, 0), 760, HALF, FRONT, BEHIND, RIGHT, LEFT),
    "ShoulderMarkers.htm": views((0, 1.48, 0), 700, HALF, BEHIND, ("From the front and above", 0, 35)),
    "UArmMarkers.htm": ARMS,
    "UArm36Markers.htm": ARMS,
    "HandMarkers.htm": of_both_sides("hand", (0.77, 1.44, 0), 1300, (480, 280), ("from above", 0, 80),
                                     ("from the front", 0, 28)),
    "ThighMarkers.htm": views((0, 0.72, 0), 600, THIRD, RIGHT, FRONT, LEFT),
    "ShinMarkers.htm": views((0, 0.3, 0.02), 600, THIRD, RIGHT, FRONT, LEFT),
    "FootMarkers.htm": FEET[:1] + views((0, 0.08, 0.03), 1100, HALF, FRONT) + FEET[2:],
    "FootToeMarkers.htm": FEET,
    "Face23Markers.htm": FACE,
    "Face33Markers.htm": FACE,
    "Face37Markers.htm": FACE,
}

STYLE = """
body { margin: 0 auto; padding: 24px; max-width: 972px; background: #24272f; color: #e6e9ef;
       font: 15px/1.5 Inter, sans-serif; }
h1 { margin: 0; font-size: 26px; font-weight: 600; }
h2 { margin: 28px 0 8px; font-size: 18px; font-weight: 600; }
.pictures { display: flex; flex-wrap: wrap; gap: 12px; }
figure { margin: 0; max-width: 100%; }
svg { display: block; max-width: 100%; height: auto; background: #1a1c22; border-radius: 4px; }
figcaption { padding: 4px 0; text-align: center; }
svg text { fill: #fff; font-size: 12px; font-weight: 600; text-anchor: middle; }
svg circle { stroke: #fff; stroke-width: 1.5; }
svg rect { fill: #121318; }
table { width: 100%; border-collapse: collapse; }
td { padding: 8px 12px 8px 0; border-top: 1px solid #3d4350; vertical-align: top; }
td:first-child { white-space: nowrap; width: 1%; }
td b { display: block; font-weight: 600; }
.dim { color: #98a0b0; }
.badge { display: inline-block; width: 22px; height: 22px; border-radius: 50%; color: #fff; font-size: 12px;
         font-weight: 600; line-height: 22px; text-align: center; }
.exact { fill: #c93a48; background: #c93a48; }
.free { fill: #3572d6; background: #3572d6; }
.plain { fill: #1d7a50; background: #1d7a50; }
"""
COLOUR_NOTE = ('<p><span class="badge exact">&nbsp;</span> Red markers must be placed exactly where they are shown: '
               'the skeleton is measured from them.<br><span class="badge free">&nbsp;</span> Blue markers may be '
               'moved a little, as the capture requires.</p>')


@dataclass
class Badge:
    number: int
    marker: str
    kind: str
    position: np.ndarray
    normal: np.ndarray  # of the skin under it


def is_in_sight(badge, view, depths):
    x, y, depth = view.project(badge.position)
    left, top = round(x) - BADGE_RADIUS, round(y) - BADGE_RADIUS
    if not (0 <= left < view.size[0] - 2 * BADGE_RADIUS and 0 <= top < view.size[1] - 2 * BADGE_RADIUS):
        return False
    covered = depths[top:top + 2 * BADGE_RADIUS, left:left + 2 * BADGE_RADIUS]
    return (depth <= covered[BADGE_RADIUS, BADGE_RADIUS] and depth < covered.min() + MOST_BEHIND
            and badge.normal @ view.axes()[:, 2] < MOST_AVERTED)


def visible_badges(badges, view, depths):
    """With their places. Of two that would overlap, the nearer one."""
    shown = []
    for badge in sorted(badges, key=lambda badge: view.project(badge.position)[2]):
        x, y, _ = view.project(badge.position)
        if is_in_sight(badge, view, depths) and all(np.hypot(x - u, y - v) > 2 * BADGE_RADIUS for _, u, v in shown):
            shown.append((badge, x, y))
    return shown


def directions(view):
    """What lies towards the left and the right edge of the picture."""
    x, _, z = view.axes()[:, 0]
    if abs(x) > abs(z) - 0.01:
        return ("Performer's left", "Performer's right")[::1 if x > 0 else -1]
    return ("Back", "Front")[::1 if z > 0 else -1]


def figure(caption, view, image, shown):
    width, height = view.size
    left, right = directions(view)
    marks = "".join(f'<circle class="{badge.kind}" cx="{x:.1f}" cy="{y:.1f}" r="{BADGE_RADIUS}"/>'
                    f'<text x="{x:.1f}" y="{y + 4:.1f}">{badge.number}</text>\n' for badge, x, y in shown)
    return (f'<figure><svg width="{width}" height="{height}" viewBox="0 0 {width} {height}" role="img" '
            f'aria-label="{caption}">\n<image href="{image}" width="{width}" height="{height}"/>\n{marks}'
            f'<rect width="{width}" height="24"/><text x="8" y="16" style="text-anchor: start">← {left}</text>'
            f'<text x="{width - 8}" y="16" style="text-anchor: end">{right} →</text></svg>\n'
            f'<figcaption>{caption}</figcaption></figure>\n')


def table_row(landmark, badges):
    sides = (" left", " right") if len(badges) == 2 else ("",)
    numbers = "<br>".join(f'<span class="badge {badge.kind}">{badge.number}</span><span class="dim">{side}</span>'
                          for badge, side in zip(badges, sides))
    return f'<tr><td>{numbers}</td><td><b>{escape(landmark["place"])}</b>{escape(landmark["touch"])}</td></tr>\n'


class HelpWriter:
    def __init__(self, resources, folder):
        self.resources = resources
        self.folder = folder
        self.table = json.loads((resources / "marker_placement.json").read_text(encoding="utf-8"))
        self.body, self.face = ([replace(subset, colour=JOINT if subset.name.endswith("Joint") else SKIN)
                                 for subset in subsets] for subsets in (mannequin(), face()))
        self.pictures = {}  # file name and depths, by number of subsets and view; pages share them

    def picture(self, subsets, view):
        key = (len(subsets), view)
        if key not in self.pictures:
            image, depths = render(subsets, view)
            name = f"picture-{len(self.pictures) + 1}.png"
            image.save(self.folder / name, compress_level=3)
            self.pictures[key] = name, depths
        return self.pictures[key]

    def write_page(self, page):
        number = page["templates"][0]
        is_face = number in FACES
        template = Template(self.resources / "skeletons" / f"{(BODIES | FACES)[number]}.xml")
        subsets = template.dressed_in(self.face if is_face else self.body)
        skin = joined(subset.mesh for subset in subsets)
        normals = skin.normals()
        spots = {marker.name: (marker.position, normals[np.linalg.norm(skin.points - marker.position, axis=1).argmin()])
                 for marker in template.markers}

        badges, rows = [], ""
        for key in page["landmarks"]:
            landmark = self.table["landmarks"][key]
            kind = "plain" if is_face else "exact" if landmark.get("exact") else "free"
            own = [Badge(i, name, kind, *spots[name]) for i, name in enumerate(landmark["markers"], len(badges) + 1)]
            badges += own
            rows += table_row(landmark, own)

        figures, unseen = "", {badge.marker for badge in badges}
        for caption, view in PICTURES[page["help"]]:
            image, depths = self.picture(subsets, view)
            shown = visible_badges(badges, view, depths)
            unseen -= {badge.marker for badge, _, _ in shown}
            figures += figure(caption, view, image, shown)
        if unseen:
            sys.exit(f"No picture of {page['help']} shows {', '.join(sorted(unseen))}.")

        title = escape(page["title"])
        (self.folder / page["help"]).write_text(
            f'<!DOCTYPE html>\n<html lang="en">\n<meta charset="utf-8">\n'
            f'<meta name="viewport" content="width=device-width">\n<title>{title} - Kinetra</title>\n'
            f'<style>{STYLE}</style>\n<h1>{title}</h1>\n'
            f'<p>{escape(page["summary"])} {escape(page["note"])}</p>\n'
            f'<p class="dim">Left and right are always the performer\'s own. Lengths are for an adult of 1.80 m.</p>\n'
            f'<div class="pictures">\n{figures}</div>\n<h2>Finding the places</h2>\n'
            f'{"" if is_face else COLOUR_NOTE}\n<table>\n{rows}</table>\n</html>\n', encoding="utf-8")


def main(resources, folder):
    folder.mkdir(parents=True, exist_ok=True)
    writer = HelpWriter(resources, folder)
    for page in writer.table["pages"]:
        if page["help"]:
            writer.write_page(page)


if __name__ == "__main__":
    main(Path(sys.argv[1]), Path(sys.argv[2]))

"""The pictures in the wizards' lists of polygons, at twice the size at which they are shown."""

import numpy as np
from PIL import Image, ImageDraw

from render import View, render

SIZE = (256, 160)
MARGIN = 12
INK = "#98a0b0"


def of_mesh(subsets, turn, tilt):
    axes = View((0, 0, 0), turn, tilt, 1, SIZE).axes()
    seen = np.vstack([subset.mesh.points for subset in subsets]) @ axes
    least, greatest = seen.min(axis=0), seen.max(axis=0)
    scale = min((np.array(SIZE) - 2 * MARGIN) / (greatest - least)[:2])
    return render(subsets, View(tuple(axes @ (least + greatest) / 2), turn, tilt, scale, SIZE))[0]


def drawn(paint):
    """The painter gets four times the size, with the middle at (512, 320)."""
    image = Image.new("RGBA", (4 * SIZE[0], 4 * SIZE[1]))
    paint(ImageDraw.Draw(image))
    return image.reduce(4)


def nothing(pen):
    pen.ellipse((352, 160, 672, 480), outline=INK, width=20)
    pen.line((404, 428, 620, 212), INK, 20)


def file_sheet(pen):
    pen.line([(512, 130), (570, 130), (660, 220), (660, 510), (364, 510), (364, 130), (512, 130)], INK, 20, "curve")
    pen.line([(570, 130), (570, 220), (660, 220)], INK, 20, "curve")
    pen.line([(512, 270), (512, 430)], INK, 20)
    pen.line([(446, 366), (512, 432), (578, 366)], INK, 20, "curve")

"""The handles of the move, rotate and scale tools, in gizmo units. The hit tests go by the order of the subsets."""

import numpy as np

from shapes import Mesh, Subset, X, Y, Z, edged_lathe, ring

COLOURS = {X: (1.0, 0.0, 0.0), Y: (0.0, 1.0, 0.0), Z: (0.0, 0.0, 1.0)}
PLANES = ("xy", "yz", "zx")


def for_each_axis(**parts):
    """The parts are given for the y axis."""
    return [Subset("xyz"[axis] + name, mesh.transformed(np.roll(np.eye(3), axis - Y, axis=1)), COLOURS[axis])
            for axis in (X, Y, Z) for name, mesh in parts.items()]


def for_each_plane(name, corners):
    """The polygon is given for the xy plane, and has a face on either side."""
    front = Mesh(np.array([(x, y, 0.0) for x, y in corners]),
                 np.array([(0, i, i + 1) for i in range(1, len(corners) - 1)]))
    both = front + front.scaled(1, 1, -1)
    return [Subset(plane + name, both.transformed(np.roll(np.eye(3), i, axis=1))) for i, plane in enumerate(PLANES)]


def rod():
    return edged_lathe([(0, 0), (1, 0), (1, 100), (0, 100)], 12)


def move():
    tip = edged_lathe([(0, 85), (6, 85), (0.01, 115), (0, 115)], 24)
    return for_each_axis(arrowtip=tip, arrow=rod()) + for_each_plane("square", [(0, 0), (50, 0), (50, 50), (0, 50)])


def rotate():
    return for_each_axis(ring=ring(100, 5, 72, 4, (-90, 90)), ringin=ring(100, 5, 72, 4, (90, 270)))


def scale():
    corner = 5 * np.sqrt(2)
    cube = edged_lathe([(0, 95), (corner, 95), (corner, 105), (0, 105)], 4).turned(Y, 45).faceted()
    return for_each_axis(box=cube, rod=rod()) + for_each_plane("tri", [(0, 0), (50, 0), (0, 50)])

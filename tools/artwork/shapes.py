"""Triangle meshes, the ways to make them, and their text as a ".x" file.

The world is left-handed with y up, and a figure faces +z with its right hand at +x. The cross product of a triangle's
first two edges points outwards, so that it runs clockwise when seen from outside.
"""

from dataclasses import dataclass

import numpy as np

X, Y, Z = range(3)
WHITE = (1.0, 1.0, 1.0)


def unit(vectors):
    return vectors / np.maximum(np.linalg.norm(vectors, axis=-1, keepdims=True), 1e-20)


@dataclass
class Mesh:
    """Triangles that share a point are shaded as one smooth surface."""

    points: np.ndarray
    triangles: np.ndarray

    def __add__(self, other):
        return Mesh(np.vstack([self.points, other.points]),
                    np.vstack([self.triangles, other.triangles + len(self.points)]))

    def moved(self, offset):
        return Mesh(self.points + offset, self.triangles)

    def transformed(self, matrix):
        """The matrix's rows are what the axes become."""
        return Mesh(self.points @ matrix, self.triangles if np.linalg.det(matrix) > 0 else self.triangles[:, ::-1])

    def scaled(self, x, y, z):
        return self.transformed(np.diag([x, y, z]))

    def mirrored(self):
        return self.scaled(-1, 1, 1)

    def turned(self, axis, degrees):
        return self.transformed(rotation(axis, degrees))

    def faceted(self):
        return Mesh(self.points[self.triangles.ravel()], np.arange(self.triangles.size).reshape(-1, 3))

    def normals(self):
        """Short edges count most, which keeps the shading even where coarse and fine rings meet."""
        sums = np.zeros_like(self.points)
        for shift in range(3):
            corner, *others = np.roll(self.triangles, shift, axis=1).T
            edges = self.points[others] - self.points[corner]
            np.add.at(sums, corner, np.cross(*(edges / (edges ** 2).sum(axis=2, keepdims=True))))
        return unit(sums)


@dataclass
class Subset:
    name: str
    mesh: Mesh
    colour: tuple = WHITE


def joined(meshes):
    first, *others = meshes
    return sum(others, first)


def rotation(axis, degrees):
    u, v = (axis + 1) % 3, (axis + 2) % 3
    matrix = np.eye(3)
    matrix[u, u] = matrix[v, v] = np.cos(np.radians(degrees))
    matrix[u, v] = np.sin(np.radians(degrees))
    matrix[v, u] = -matrix[u, v]
    return matrix


def skin(rings):
    """The surface through closed rings of equally many points. A ring that is a single point closes it there."""
    rings = np.asarray(rings, float)
    count, sides, _ = rings.shape
    index = np.arange(count * sides).reshape(count, sides)
    poles = np.ptp(rings, axis=1).max(axis=1) < 1e-7
    index[poles] = index[poles, :1]
    if np.allclose(rings[0], rings[-1]):
        index[-1] = index[0]
    a, d = index[:-1], index[1:]
    b, c = np.roll(a, -1, axis=1), np.roll(d, -1, axis=1)
    # The diagonals of one half mirror those of the other, or a symmetric shape would look crooked.
    half = (np.arange(sides) < sides // 2)[:, None]
    triangles = np.concatenate([np.where(half, np.dstack([a, b, c]), np.dstack([a, b, d])),
                                np.where(half, np.dstack([a, c, d]), np.dstack([b, c, d]))]).reshape(-1, 3)
    triangles = triangles[(triangles != np.roll(triangles, 1, axis=1)).all(axis=1)]
    used, triangles = np.unique(triangles, return_inverse=True)
    return Mesh(rings.reshape(-1, 3)[used], triangles.reshape(-1, 3))


def circle(sides):
    return np.linspace(0, 2 * np.pi, sides, endpoint=False)


def lathe(outline, sides):
    """Turns an outline of (radius, y) about the y axis. Its outside is on the right of who walks along it."""
    angles = circle(sides)
    return skin([np.column_stack([radius * np.sin(angles), np.full(sides, y), radius * np.cos(angles)])
                 for radius, y in outline])


def edged_lathe(outline, sides):
    """As lathe, with a sharp edge at every point of the outline."""
    return joined(lathe(stretch, sides) for stretch in zip(outline, outline[1:]))


def ball(radius, sides):
    angles = np.linspace(0, np.pi, sides // 2 + 1)
    return lathe(zip(radius * np.sin(angles), -radius * np.cos(angles)), sides)


def ring(radius, thickness, sides, around, arc=(0, 360)):
    """A torus about the y axis, or the part of it whose cross-section is the arc; 0 degrees is outermost."""
    angles = np.radians(np.linspace(*arc, around + 1))
    return lathe(zip(radius + thickness / 2 * np.cos(angles), thickness / 2 * np.sin(angles)), sides)


def spline(knots, values, places):
    """Each column of the values at the places, on a smooth curve through them."""
    slopes = np.gradient(values, knots, axis=0)
    i = np.clip(np.searchsorted(knots, places) - 1, 0, len(knots) - 2)
    step = (knots[i + 1] - knots[i])[:, None]
    t = (places - knots[i])[:, None] / step
    return ((1 + 2 * t) * values[i] + t * step * slopes[i]) * (1 - t) ** 2 + \
           ((3 - 2 * t) * values[i + 1] + (t - 1) * step * slopes[i + 1]) * t ** 2


def loft(axis, sections, domes, rings, sides, squareness=2.0, dome_rings=3):
    """A closed, smooth body along an axis.

    A section is its place on the axis, then its least and greatest extent on each of the other axes, in the order x, y,
    z. `domes` says over what length each end is rounded off, and `dome_rings` with how many rings (for both, or for
    each). `rings` and `sides` are counts, or else the places between the domes and the angles themselves. A squareness
    of 2 gives ellipses, more gives fuller corners.
    """
    sections = np.array(sections, float)
    start, end = sections[0, 0] + domes[0], sections[-1, 0] - domes[1]
    between = np.linspace(start, end, rings) if np.isscalar(rings) else np.array(rings)
    first, last = (np.linspace(0, np.pi / 2, count + 1)[1:] for count in np.broadcast_to(dome_rings, 2))
    places = np.concatenate([start - domes[0] * np.sin(first[::-1]), between, end + domes[1] * np.sin(last)])
    sizes = np.concatenate([np.cos(first[::-1]), np.ones(len(between)), np.cos(last)])[:, None]
    extents = spline(sections[:, 0], sections[:, 1:], places)

    angles = circle(sides) if np.isscalar(sides) else sides
    outline = np.array([np.sin(angles), np.cos(angles)])
    outline /= (np.abs(outline) ** squareness).sum(axis=0) ** (1 / squareness)
    points = np.empty((len(places), len(angles), 3))
    points[..., axis] = places[:, None]
    for i, across in enumerate(other for other in (X, Y, Z) if other != axis):
        least, greatest = extents[:, 2 * i, None], extents[:, 2 * i + 1, None]
        points[..., across] = (least + greatest) / 2 + (greatest - least) / 2 * sizes * outline[i]
    return skin(points if axis == Y else points[::-1])


def tube(path, radii, rings, sides, across=(0, 1, 0)):
    """A round body along a smooth curve, closed by half balls. The curve must nowhere run along `across`."""
    knots = np.arange(len(path), dtype=float)
    curve = spline(knots, np.column_stack([path, radii]), np.linspace(0, knots[-1], rings))
    centres, radii = curve[:, :3], curve[:, 3]
    aheads = unit(np.gradient(centres, axis=0))
    arc = np.radians([45, 90])
    stations = [(0, -angle) for angle in arc[::-1]] + [(i, 0) for i in range(rings)] + [(-1, angle) for angle in arc]
    angles = circle(sides)[:, None]
    result = []
    for i, tilt in stations:
        u = unit(np.cross(aheads[i], across))
        outwards = np.cos(angles) * u + np.sin(angles) * np.cross(aheads[i], u)
        result.append(centres[i] + radii[i] * (np.cos(tilt) * outwards + np.sin(tilt) * aheads[i]))
    return skin(result)


def x_file(subsets):
    """One frame for each subset, with one mesh and one material. Every real number has a decimal point."""

    def listed(rows, form):
        return f"{len(rows)};\n" + ",\n".join(form % tuple(row) for row in rows.tolist()) + ";\n"

    text = "xof 0303txt 0032\n"
    for subset in subsets:
        faces = listed(subset.mesh.triangles, "3;%d,%d,%d;")
        count = len(subset.mesh.triangles)
        text += (f"Frame {subset.name} {{\nMesh {{\n{listed(subset.mesh.points, '%.5f;%.5f;%.5f;')}{faces}"
                 f"MeshNormals {{\n{listed(subset.mesh.normals(), '%.4f;%.4f;%.4f;')}{faces}}}\n"
                 f"MeshMaterialList {{\n1;\n{count};\n{','.join('0' * count)};\n"
                 f"Material {{\n{'%.3f;%.3f;%.3f' % subset.colour};1.0;;\n10.0;\n0.0;0.0;0.0;;\n0.0;0.0;0.0;;\n"
                 "}\n}\n}\n}\n")
    return text

"""Pictures of meshes, in parallel projection and without a display."""

from dataclasses import dataclass

import numpy as np
from PIL import Image

from shapes import X, Y, rotation, unit

OVERSAMPLING = 2
# Towards each light as the viewer has it (right, up, away), and its strength.
LIGHTS = [((-0.45, 0.6, -0.66), 0.62), ((0.75, 0.05, -0.66), 0.2)]
AMBIENT = 0.27


@dataclass(frozen=True)
class View:
    """Turn 0 looks at a figure's front, 90 at its right side; a positive tilt looks down."""

    centre: tuple
    turn: float
    tilt: float
    pixels_per_metre: float
    size: tuple

    def axes(self):
        """Its columns are the viewer's right, up and away."""
        return rotation(Y, 180 - self.turn) @ rotation(X, -self.tilt)

    def project(self, points):
        """Pixels from the top left corner, and the depth in metres."""
        scale = self.pixels_per_metre
        return (np.asarray(points) - self.centre) @ self.axes() * (scale, -scale, 1) + (*np.divide(self.size, 2), 0)


def covered_pixels(corners, width, height):
    """For every pixel in every triangle: the triangle, the pixel's index, and the weights of the three corners."""
    least = np.clip(np.ceil(corners.min(axis=1)), 0, (width, height)).astype(int)
    spans = np.clip(np.floor(corners.max(axis=1)) + 1, 0, (width, height)).astype(int) - least
    counts = spans.prod(axis=1)
    triangle = np.repeat(np.arange(len(corners)), counts)
    row, column = np.divmod(np.arange(counts.sum()) - np.repeat(np.cumsum(counts) - counts, counts), spans[triangle, 0])
    x, y = least[triangle, 0] + column, least[triangle, 1] + row
    planes = np.linalg.inv(np.dstack([corners - least[:, None], np.ones((len(corners), 3))])).astype(np.float32)
    weights = (planes[triangle, 0] * column[:, None].astype(np.float32)
               + planes[triangle, 1] * row[:, None].astype(np.float32) + planes[triangle, 2])
    inside = (weights[:, 0] > -1e-5) & (weights[:, 1] > -1e-5) & (weights[:, 2] > -1e-5)
    return triangle[inside], (y * width + x)[inside], weights[inside]


def lit(normals):
    light = AMBIENT + 0.07 * normals[:, 1]
    for direction, strength in LIGHTS:
        light = light + strength * np.maximum(normals @ unit(np.float32(direction)), 0)
    return light


def render(subsets, view):
    """The picture on a transparent ground, and the depth of each of its pixels."""
    width, height = (OVERSAMPLING * length for length in view.size)
    points = np.vstack([view.project(s.mesh.points)[s.mesh.triangles] for s in subsets])
    points[..., :2] *= OVERSAMPLING
    normals = np.vstack([(s.mesh.normals() @ view.axes())[s.mesh.triangles] for s in subsets])
    colours = np.vstack([np.tile(s.colour, (len(s.mesh.triangles), 1)) for s in subsets])
    facing = np.cross(points[:, 1] - points[:, 0], points[:, 2] - points[:, 0])[:, 2] > 1e-6
    points, normals, colours = (np.float32(values[facing]) for values in (points, normals, colours))

    triangle, pixel, weights = covered_pixels(points[..., :2], width, height)
    depth = np.einsum("ij,ij->i", weights, points[triangle, :, 2])
    far_to_near = np.argsort(-depth)
    nearest = np.full(width * height, -1)
    nearest[pixel[far_to_near]] = far_to_near  # of several values for one place the last one stays
    covered = nearest >= 0
    nearest = nearest[covered]

    triangle = triangle[nearest]
    light = lit(unit(np.einsum("ij,ijk->ik", weights[nearest], normals[triangle])))
    picture = np.zeros((width * height, 4), np.uint8)
    picture[covered] = 255 * np.column_stack([np.minimum(colours[triangle] * light[:, None], 1), np.ones(len(light))])
    depths = np.full(width * height, np.inf, np.float32)
    depths[covered] = depth[nearest]
    return (Image.fromarray(picture.reshape(height, width, 4)).reduce(OVERSAMPLING),
            depths.reshape(height, width)[::OVERSAMPLING, ::OVERSAMPLING])

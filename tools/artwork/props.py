"""Things to show in the place of a rigid body, in metres, each with its origin where it is held."""

import numpy as np

from shapes import Subset, X, Y, Z, ball, edged_lathe, joined, lathe, loft, ring, tube


def triangle():
    """A frame with a ball at each corner. It lies level and points along +z."""
    corners = np.array([(0, 0, 0.12), (0.08, 0, -0.06), (-0.08, 0, -0.06)])
    bars = [tube([a, b], [0.007, 0.007], 2, 16) for a, b in zip(corners, np.roll(corners, 1, axis=0))]
    return [Subset("triangle", joined(bars + [ball(0.016, 20).moved(corner) for corner in corners]))]


def stick():
    """A baton that stands along +y, with a ribbed grip."""
    shaft = lathe([(0.011, 0.07), (0.008, 0.39), (0.007, 0.395), (0.004, 0.399), (0, 0.4)], 20)
    grip = lathe([(0.0155 + 0.0012 * np.cos(y * 2 * np.pi / 0.02), y) for y in np.linspace(-0.07, 0.07, 43)], 20)
    collar = edged_lathe([(0, 0.068), (0.021, 0.068), (0.021, 0.076), (0.011, 0.084)], 24)
    return [Subset("stick", shaft + grip + collar + ball(0.021, 20).moved((0, -0.08, 0)))]


def seamed_ball():
    """The seams show how it turns."""
    seam = ring(0.06, 0.003, 48, 6)
    return [Subset("ball", ball(0.06, 48) + seam + seam.turned(X, 90) + seam.turned(Z, 90))]


def gun():
    """A pistol that points along +z."""
    slide = loft(Z, [(-0.045, -0.014, 0.014, 0.048, 0.078), (0.15, -0.013, 0.013, 0.05, 0.078)],
                 (0.005, 0.003), 4, 32, squareness=5)
    frame = loft(Z, [(-0.055, -0.011, 0.011, 0.04, 0.05), (0, -0.015, 0.015, 0.03, 0.054),
                     (0.06, -0.013, 0.013, 0.035, 0.054), (0.135, -0.012, 0.012, 0.037, 0.054)],
                 (0.01, 0.004), 8, 24, squareness=4)
    grip = loft(Y, [(-0.062, -0.015, 0.015, -0.05, 0.006), (-0.02, -0.016, 0.016, -0.039, 0.017),
                    (0.02, -0.014, 0.014, -0.022, 0.024), (0.05, -0.013, 0.013, -0.036, 0.036)],
                (0.004, 0.004), 10, 24, squareness=3)
    muzzle = edged_lathe([(0.008, 0.14), (0.008, 0.158), (0.005, 0.158), (0.005, 0.151), (0, 0.151)], 20)
    guard = tube([(0, 0.01, 0.018), (0, 0.004, 0.04), (0, 0.008, 0.066), (0, 0.037, 0.075)], [0.003] * 4, 12, 8,
                 across=(1, 0, 0))
    trigger = tube([(0, 0.036, 0.04), (0, 0.023, 0.039), (0, 0.013, 0.047)], [0.004, 0.003, 0.002], 6, 8,
                   across=(1, 0, 0))
    sights = [ball(0.004, 8).scaled(width, 1.2, 1.5).moved((0, 0.079, z)) for width, z in [(0.6, 0.138), (2, -0.033)]]
    return [Subset("gun", joined([slide, frame, grip, muzzle.turned(X, 90).moved((0, 0.065, 0)), guard, trigger,
                                  *sights]))]

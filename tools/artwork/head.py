"""A life-size head: in full for face templates, and in outline for the mannequin.

Metres, in the frame of a face template's first bone: the eyes are at y = 0.028, the mouth at -0.041.
"""

import numpy as np

from shapes import Mesh, Subset, X, Y, ball, circle, loft, spline, tube

#        y   half width  back   front
SKULL = [(-0.097, 0.018, 0.036, 0.086),
         (-0.088, 0.031, 0.011, 0.086),
         (-0.077, 0.043, -0.011, 0.086),
         (-0.064, 0.053, -0.029, 0.086),
         (-0.048, 0.061, -0.047, 0.086),
         (-0.026, 0.067, -0.064, 0.087),
         (0.000, 0.072, -0.084, 0.087),
         (0.028, 0.074, -0.097, 0.086),
         (0.055, 0.075, -0.102, 0.088),
         (0.090, 0.078, -0.104, 0.087),
         (0.143, 0.082, -0.102, 0.088)]
CHIN_DOME, CROWN_DOME = 0.009, 0.083
EYE_X, EYE_Y, MOUTH_Y = 0.032, 0.028, -0.041

#       y    height  half width
NOSE = [(-0.023, 0.000, 0.010),
        (-0.019, 0.003, 0.010),
        (-0.014, 0.017, 0.011),
        (-0.006, 0.024, 0.012),
        (0.004, 0.021, 0.0115),
        (0.016, 0.013, 0.010),
        (0.028, 0.006, 0.009),
        (0.040, 0.003, 0.010),
        (0.055, 0.000, 0.012)]


def bump(x, y, at, size):
    return np.exp(-((x - at[0]) / size[0]) ** 2 - ((y - at[1]) / size[1]) ** 2)


def step(values):
    """From 0 at 0 to 1 at 1, without a kink."""
    t = np.clip(values, 0, 1)
    return t * t * (3 - 2 * t)


def broad_features(x, y):
    """How far brow, eye sockets, nose, cheeks and chin stand out of the skull, at a distance x from the midline."""
    table = np.array(NOSE)
    height, width = spline(table[:, 0], table[:, 1:], np.clip(y, table[0, 0], table[-1, 0])).T
    return (height * np.exp(-(x / width) ** 2)
            + 0.003 * bump(x, y + 6 * (x - 0.033) ** 2, (0.033, 0.05), (0.026, 0.008))
            - 0.009 * bump(x, y, (0.028, 0.029), (0.018, 0.012))
            + 0.005 * bump(x, y, (0.048, 0), (0.02, 0.018))
            + 0.007 * bump(x, y, (0, -0.037), (0.028, 0.02))
            + 0.006 * bump(x, y, (0, -0.078), (0.02, 0.013)))


def fine_features(x, y):
    """Closed eyes, the wings of the nose, and lips."""
    across_eye = (x - EYE_X) / 0.015
    below_lashes = EYE_Y - 0.004 + 0.004 * across_eye ** 2 - y
    eye = (0.0065 * bump(x, y, (EYE_X, EYE_Y), (0.014, 0.008))
           - 0.0016 * np.exp(-(below_lashes / 0.0013) ** 2 - across_eye ** 6))
    wing = 0.009 * np.exp(-(((x - 0.012) / 0.0075) ** 2 + ((y + 0.011) / 0.0065) ** 2) ** 1.5)
    above_mouth = y - MOUTH_Y - 0.0015 * (x / 0.026) ** 2
    fullness = np.exp(-(x / 0.021) ** 3)
    bow = 0.005 - 0.003 * (x / 0.026) ** 2 - 0.001 * np.exp(-(x / 0.004) ** 2)
    lips = (0.005 * fullness * np.exp(-((above_mouth - bow) / 0.0045) ** 2)
            + 0.005 * fullness * np.exp(-((above_mouth + 0.006) / 0.005) ** 2)
            - 0.003 * np.exp(-(above_mouth / 0.0014) ** 2 - (x / 0.026) ** 6)
            - 0.002 * bump(x, y, (0, -0.06), (0.018, 0.005)))
    return eye + wing + lips


def sculpted(features, rings, sides, dome_rings):
    # Most of the points go to the front, where the features are.
    angles = circle(sides)
    skull = loft(Y, [(y, -half, half, back, front) for y, half, back, front in SKULL], (CHIN_DOME, CROWN_DOME), rings,
                 angles - 0.68 * np.sin(angles), squareness=2.35, dome_rings=dome_rings)
    x, y, z = skull.points.T
    relief = sum(feature(np.abs(x), y) for feature in features) * step((z - 0.02) / 0.04)
    return Mesh(np.column_stack([x, y, z + relief]), skull.triangles)


def placed_as_ears(ear):
    right = ear.turned(Y, -20).turned(X, -12).moved((0.0745, 0.014, -0.014))
    return right + right.mirrored()


def plain_head():
    rings = np.array([-87, -77, -64, -50, -36, -23, -15, -6, 8, 20, 30, 40, 50, 60]) / 1000
    return sculpted([broad_features], rings, 26, (2, 6)) + placed_as_ears(ball(1, 8).scaled(0.006, 0.027, 0.015))


def face():
    head = sculpted([broad_features, fine_features], 90, 80, (5, 16))
    rim = tube([(-0.002, 0.008, 0.008), (0.001, 0.022, 0.011), (0.003, 0.029, -0.001), (0.004, 0.02, -0.014),
                (0.004, 0.001, -0.015), (0.003, -0.016, -0.007), (0.002, -0.024, 0.003), (-0.001, -0.016, 0.009)],
               [0.002, 0.003, 0.0032, 0.0032, 0.003, 0.0032, 0.005, 0.003], 28, 8, across=(1, 0, 0))
    fold = tube([(0.001, 0.019, 0), (0.002, 0.008, -0.007), (0.002, -0.005, -0.005), (0.001, -0.012, 0.003)],
                [0.0015, 0.0025, 0.0025, 0.002], 10, 6, across=(1, 0, 0))
    shell = ball(1, 16).scaled(0.004, 0.027, 0.015).moved((-0.001, 0.002, -0.001))
    neck = loft(Y, [(-0.165, -0.074, 0.074, -0.086, 0.042), (-0.145, -0.061, 0.061, -0.078, 0.037),
                    (-0.12, -0.053, 0.053, -0.07, 0.037), (-0.085, -0.051, 0.051, -0.064, 0.046),
                    (-0.04, -0.055, 0.055, -0.066, 0.05), (0.02, -0.062, 0.062, -0.088, 0.05)],
                (0.005, 0.01), 16, 40)
    return [Subset("Head", head + placed_as_ears(rim + fold + shell) + neck)]

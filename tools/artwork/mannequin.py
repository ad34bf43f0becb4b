"""The lay figure that every skeleton wears: 1.80 m tall on the joints of resources/skeletons/skeleton.xml.

Metres. Each piece is in the frame of its bone, and has a ball at its origin that fills the gap to its parent in any
pose. The limbs are given for the right side. The sections are shaped to the markers of the preview templates.
"""

from head import plain_head
from shapes import Subset, X, Y, Z, ball, joined, loft, tube


def trunk(sections, *arguments, **options):
    """Sections of y, half width, back and front."""
    return loft(Y, [(y, -half, half, back, front) for y, half, back, front in sections], *arguments, **options)


def pelvis():
    return trunk([(-0.115, 0.05, -0.075, 0.05), (-0.06, 0.112, -0.114, 0.075), (0, 0.162, -0.13, 0.094),
                  (0.05, 0.163, -0.126, 0.104), (0.1, 0.15, -0.122, 0.108), (0.15, 0.14, -0.112, 0.108)],
                 (0.04, 0.045), 6, 24, squareness=2.2, dome_rings=(3, 2))


def waist():
    return trunk([(-0.05, 0.134, -0.078, 0.126), (0.02, 0.13, -0.072, 0.125), (0.07, 0.125, -0.066, 0.124),
                  (0.19, 0.128, -0.076, 0.122)], (0.06, 0.07), 3, 24, squareness=2.3, dome_rings=2)


def chest():
    return trunk([(-0.07, 0.138, -0.098, 0.12), (0.02, 0.148, -0.106, 0.126), (0.09, 0.163, -0.111, 0.13),
                  (0.15, 0.174, -0.105, 0.121), (0.2, 0.182, -0.089, 0.097), (0.24, 0.18, -0.075, 0.072),
                  (0.266, 0.145, -0.066, 0.06), (0.3, 0.07, -0.058, 0.05)],
                 (0.06, 0.014), [-0.01, 0.04, 0.09, 0.135, 0.175, 0.21, 0.24, 0.258, 0.272, 0.286], 24, squareness=2.4,
                 dome_rings=(4, 1))


def neck():
    return trunk([(0.01, 0.058, -0.068, 0.032), (0.07, 0.052, -0.06, 0.038), (0.12, 0.048, -0.048, 0.047),
                  (0.23, 0.05, -0.046, 0.05)], (0.03, 0.03), 5, 14, dome_rings=1)


def shoulder():
    """Lies in the chest, and shows only when the shoulder is raised or drawn out."""
    return loft(X, [(0.02, -0.04, 0.036, -0.048, 0.035), (0.2, -0.038, 0.033, -0.04, 0.032)], (0.03, 0.03), 2, 10,
                dome_rings=1)


def upper_arm():
    return loft(X, [(0.005, -0.054, 0.058, -0.056, 0.056), (0.06, -0.05, 0.051, -0.05, 0.049),
                    (0.11, -0.049, 0.044, -0.048, 0.044), (0.17, -0.045, 0.04, -0.048, 0.037),
                    (0.258, -0.032, 0.03, -0.047, 0.015)], (0.04, 0.028), 5, 14, dome_rings=2)


def forearm():
    return loft(X, [(0.004, -0.034, 0.033, -0.035, 0.035), (0.07, -0.039, 0.037, -0.041, 0.043),
                    (0.16, -0.029, 0.028, -0.03, 0.036), (0.262, -0.021, 0.021, -0.021, 0.029)],
                (0.03, 0.016), 6, 14, dome_rings=2)


def hand():
    """Palm down, thumb to the front."""
    palm = loft(X, [(0.004, -0.019, 0.019, -0.028, 0.028), (0.045, -0.019, 0.021, -0.039, 0.039),
                    (0.085, -0.011, 0.021, -0.043, 0.043), (0.118, -0.004, 0.02, -0.042, 0.044)],
                (0.016, 0.014), 4, 14, squareness=2.8, dome_rings=2)
    thumb = tube([(0.035, -0.005, 0.02), (0.066, -0.009, 0.051), (0.105, -0.012, 0.068)], [0.017, 0.013, 0.0095], 3, 8)
    fingers = [tube([(0.092, 0.008, z), ((0.092 + tip) / 2, 0.009, 1.05 * z), (tip, -0.004, 1.08 * z)],
                    [0.011, 0.0102, 0.0085], 3, 6)
               for z, tip in [(0.03, 0.176), (0.01, 0.185), (-0.01, 0.178), (-0.029, 0.158)]]
    return joined([palm, thumb, *fingers])


def thigh():
    return loft(Y, [(-0.42, -0.045, 0.045, -0.049, 0.045), (-0.32, -0.056, 0.057, -0.065, 0.058),
                    (-0.2, -0.072, 0.073, -0.08, 0.07), (-0.1, -0.08, 0.079, -0.085, 0.076),
                    (0.01, -0.072, 0.072, -0.076, 0.072)], (0.04, 0.07), 5, 16, dome_rings=(2, 3))


def shin():
    return loft(Y, [(-0.43, -0.029, 0.029, -0.051, 0.008), (-0.34, -0.03, 0.03, -0.05, 0.016),
                    (-0.23, -0.045, 0.046, -0.064, 0.034), (-0.13, -0.054, 0.055, -0.069, 0.042),
                    (-0.007, -0.044, 0.044, -0.042, 0.046)], (0.024, 0.04), 7, 16, dome_rings=2)


def foot():
    """With toes of its own, for skeletons without toe bones. The floor is at y = -0.076."""
    return loft(Z, [(-0.066, -0.028, 0.028, -0.076, -0.012), (-0.01, -0.032, 0.033, -0.076, -0.006),
                    (0.035, -0.035, 0.037, -0.076, -0.008), (0.08, -0.041, 0.041, -0.076, -0.034),
                    (0.12, -0.043, 0.04, -0.076, -0.046), (0.172, -0.04, 0.026, -0.075, -0.054)],
                (0.026, 0.032), 7, 14, squareness=2.7)


def toes():
    """A cap that just covers the foot's own toes."""
    return loft(Z, [(-0.008, -0.044, 0.042, -0.0135, 0.021), (0.02, -0.044, 0.04, -0.0135, 0.017),
                    (0.065, -0.042, 0.028, -0.013, 0.011)], (0.01, 0.033), 2, 14, squareness=2.7)


def hidden_joint():
    """Where the pieces overlap in every pose."""
    return ball(0.01, 4)


def both_sides(*segments):
    return ([("L" + name, piece.mirrored(), joint.mirrored()) for name, piece, joint in segments]
            + [("R" + name, piece, joint) for name, piece, joint in segments])


def mannequin():
    """The 21 pieces in the order of their segment codes, then their joints."""
    segments = [("Hip", pelvis(), hidden_joint()),
                ("Ab", waist(), ball(1, 8).scaled(0.125, 0.07, 0.088).moved((0, 0, 0.018))),
                ("Chest", chest(), ball(1, 8).scaled(0.122, 0.07, 0.086).moved((0, 0, 0.014))),
                ("Neck", neck(), hidden_joint()),
                ("Head", plain_head().scaled(1, 0.965, 1).moved((0, 0.091, 0.011)), ball(0.042, 8))]
    segments += both_sides(("Shoulder", shoulder(), hidden_joint()),
                           ("UArm", upper_arm(), ball(0.058, 14).turned(Z, 90)),
                           ("FArm", forearm(), ball(0.031, 14).turned(Z, 90)),
                           ("Hand", hand(), ball(0.023, 10).turned(Z, 90)))
    segments += both_sides(("Thigh", thigh(), ball(0.072, 16)),
                           ("Shin", shin(), ball(0.048, 16)),
                           ("Foot", foot(), ball(0.032, 12)),
                           ("Toes", toes(), hidden_joint()))
    return ([Subset(name, piece) for name, piece, _ in segments]
            + [Subset(name + "Joint", joint) for name, _, joint in segments])

#!/usr/bin/python3
# The distribution's own Python, which has the distribution's NumPy.
"""Writes a character for tests: a skinned, textured figure of boxes, as a ".x" file.

write_character.py SCHEME FOLDER writes Hero.x with the bone names of the scheme 0, 1 or 2, its texture, and
vertices.txt: for each vertex where it is on a figure of 1.8 m, and where it is once the left forearm is turned to
the front.
"""

import pathlib
import sys

import numpy

HEIGHT = 0.9
TURN_TO_FRONT = numpy.array([[0, 0, -1], [0, 1, 0], [1, 0, 0]])  # a quarter about y, for row vectors


def limbs(side, x):
    """Each row: the names in the three schemes, the row of the parent (0: the one before), joint, tip, thickness."""
    def names(plain, prefixed, fingered):
        return f"{side}{plain}", f"Hero_{side}_{prefixed}", f"{side.lower()}{fingered}"

    return [(names("Shoulder", "Clavicle", "Collar"), 3, (0.02 * x, 0.72, 0), (0.09 * x, 0.72, 0), 0.025),
            (names("UArm", "UpperArm", "Shldr"), 0, (0.09 * x, 0.72, 0), (0.23 * x, 0.72, 0), 0.022),
            (names("FArm", "ForeArm", "ForeArm"), 0, (0.23 * x, 0.72, 0), (0.36 * x, 0.72, 0), 0.018),
            (names("Hand", "Hand", "Hand"), 0, (0.36 * x, 0.72, 0), (0.41 * x, 0.72, 0), 0.015),
            (names("Finger", "Finger0", "Index1"), 0, (0.41 * x, 0.72, 0), (0.43 * x, 0.72, 0), 0.006),
            (names("Nail", "Nail", "Nail"), 0, (0.43 * x, 0.72, 0), (0.45 * x, 0.72, 0), 0.005),
            (names("Thigh", "Thigh", "Thigh"), 1, (0.05 * x, 0.46, 0), (0.05 * x, 0.25, 0), 0.035),
            (names("Shin", "Calf", "Shin"), 0, (0.05 * x, 0.25, 0), (0.05 * x, 0.02, 0), 0.025),
            (names("Foot", "Foot", "Foot"), 0, (0.05 * x, 0.02, 0), (0.05 * x, 0.02, 0.07), 0.02),
            (names("Toe", "Toe0", "Toe"), 0, (0.05 * x, 0.02, 0.07), (0.05 * x, 0.02, 0.1), 0.015)]


ROWS = [(("Hip", "Hero_Pelvis", "hip"), None, (0, 0.47, 0), (0, 0.53, 0), 0.06),
        (("Ab", "Hero_Spine", "abdomen"), 0, (0, 0.53, 0), (0, 0.62, 0), 0.05),
        (("Chest", "Hero_Spine2", "chest"), 0, (0, 0.62, 0), (0, 0.75, 0), 0.06),
        (("Neck", "Hero_Neck", "neck"), 0, (0, 0.75, 0), (0, 0.79, 0), 0.02),
        (("Head", "Hero_Head", "head"), 0, (0, 0.79, 0), (0, HEIGHT, 0), 0.05),
        *limbs("L", -1), *limbs("R", 1)]
PARENTS = [None if row[1] is None else (row[1] or place) - 1 for place, row in enumerate(ROWS)]
HEAD, LEFT_FOREARM, LEFT_NAIL = 4, 7, 10


def binding(place):
    """From a frame to the mesh. Its x axis runs along the bone, as modelling tools have it."""
    joint, tip = map(numpy.array, ROWS[place][2:4])
    along = (tip - joint) / numpy.linalg.norm(tip - joint)
    across = numpy.roll(numpy.abs(along), 1)
    matrix = numpy.identity(4)
    matrix[:3, :3], matrix[3, :3] = (along, across, numpy.cross(along, across)), joint
    return matrix


def build_mesh():
    """Four corners for each side of each box: their places, normals, texture coordinates and weights."""
    corners = []
    for place, (_, _, joint, tip, thickness) in enumerate(ROWS):
        axes = binding(place)[:3, :3]
        middle = (numpy.array(joint) + tip) / 2
        half = numpy.array([numpy.linalg.norm(numpy.subtract(tip, joint)) / 2, thickness, thickness])
        for axis in range(3):
            for sign in (1, -1):
                for first, second in ((-1, -1), (1, -1), (1, 1), (-1, 1))[::sign]:
                    local = numpy.roll([sign, first, second], axis)
                    point = middle + local * half @ axes
                    blends = local[0] < 0 and PARENTS[place] is not None
                    weights = {place: 0.7, PARENTS[place]: 0.3} if blends else {place: 1}
                    corners.append((point, sign * axes[axis], (0.5, 1 - point[1] / HEIGHT), weights))
    return corners


def numbers(values, between=";"):
    return between.join(f"{value:.7f}" for value in numpy.ravel(values))


def listed(items):
    items = list(items)
    return f"{len(items)};\n" + ",\n".join(items) + ";\n"


def frame_text(place, scheme):
    parent = PARENTS[place]
    matrix = binding(place) @ numpy.linalg.inv(numpy.identity(4) if parent is None else binding(parent))
    children = "".join(frame_text(child, scheme) for child, above in enumerate(PARENTS) if above == place)
    return f"Frame {ROWS[place][0][scheme]} {{\nFrameTransformMatrix {{ {numbers(matrix, ',')};; }}\n{children}}}\n"


def mesh_text(corners, scheme):
    """The head is red. All else has the texture, and no face has the material between those two."""
    sides = range(len(corners) // 4)
    faces = listed(f"4;{4 * side},{4 * side + 1},{4 * side + 2},{4 * side + 3};" for side in sides)
    text = "Mesh {\n" + listed(numbers(corner[0]) + ";" for corner in corners) + faces
    text += "MeshNormals {\n" + listed(numbers(corner[1]) + ";" for corner in corners) + faces + "}\n"
    text += "MeshTextureCoords {\n" + listed(numbers(corner[2]) + ";" for corner in corners) + "}\n"
    text += "MeshMaterialList {\n3;\n" + listed("2" if side // 6 == HEAD else "0" for side in sides)
    for colour, more in (((1, 1, 1, 1), 'TextureFilename { "maps\\\\suit.ppm"; }'), ((0, 0, 0, 1), ""),
                         ((1, 0, 0, 1), "")):
        text += f"Material {{ {numbers(colour)};; 1.0; 0.0;0.0;0.0;; 0.0;0.0;0.0;; {more} }}\n"
    text += "}\n"
    for place, row in enumerate(ROWS):
        weights = {index: corner[3][place] for index, corner in enumerate(corners) if place in corner[3]}
        text += (f'SkinWeights {{\n"{row[0][scheme]}";\n{listed(map(str, weights))}'
                 f'{numbers(list(weights.values()), ",")};\n{numbers(numpy.linalg.inv(binding(place)), ",")};;\n}}\n')
    return text + "}\n"


def write_character(scheme, folder):
    """The texture is green above and blue below."""
    corners = build_mesh()
    path = folder / "Hero.x"
    path.write_text(f"xof 0303txt 0032\n{frame_text(0, scheme)}Frame Suit {{\n{mesh_text(corners, scheme)}}}\n")
    (folder / "suit.ppm").write_bytes(b"P6 1 32 255\n" + bytes([0, 255, 0] * 16 + [0, 0, 255] * 16))

    standing = numpy.array([corner[0] for corner in corners]) * 1.8 / HEIGHT
    elbow = numpy.array(ROWS[LEFT_FOREARM][2]) * 1.8 / HEIGHT
    share = numpy.array([[sum(weight for place, weight in corner[3].items() if LEFT_FOREARM <= place <= LEFT_NAIL)]
                         for corner in corners])
    turned = (1 - share) * standing + share * ((standing - elbow) @ TURN_TO_FRONT + elbow)
    numpy.savetxt(folder / "vertices.txt", numpy.hstack([standing, turned]), "%.7f")


if __name__ == "__main__":
    write_character(int(sys.argv[1]), pathlib.Path(sys.argv[2]))

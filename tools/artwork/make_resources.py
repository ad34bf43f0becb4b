"""Writes the meshes, logos and pictures that are compiled into the program: make_resources.py FOLDER"""

import sys
from pathlib import Path

import gizmos
import head
import logos
import mannequin
import polygon_pictures
import props
from shapes import Subset, Z, x_file

MESHES = {210: mannequin.mannequin, 365: head.face,
          244: props.triangle, 245: props.stick, 298: props.seamed_ball, 299: props.gun,
          419: gizmos.rotate, 421: gizmos.move, 422: gizmos.scale}


def main(folder):
    for kind in ("meshes", "logos", "polygons"):
        (folder / kind).mkdir(parents=True, exist_ok=True)
    meshes = {number: make() for number, make in MESHES.items()}
    for number, subsets in meshes.items():
        (folder / f"meshes/{number}.x").write_text(x_file(subsets))
    (folder / "logos/lumora.svg").write_text(logos.lumora())
    (folder / "logos/kinetra.svg").write_text(logos.kinetra())

    leaning_stick = [Subset("stick", meshes[245][0].mesh.turned(Z, 60))]
    pictures = {"none": polygon_pictures.drawn(polygon_pictures.nothing),
                "triangle": polygon_pictures.of_mesh(meshes[244], 70, 50),
                "stick": polygon_pictures.of_mesh(leaning_stick, 0, 0),
                "ball": polygon_pictures.of_mesh(meshes[298], 30, 20),
                "gun": polygon_pictures.of_mesh(meshes[299], 75, 10),
                "face": polygon_pictures.of_mesh(meshes[365], 25, 0),
                "import": polygon_pictures.drawn(polygon_pictures.file_sheet)}
    for name, picture in pictures.items():
        picture.save(folder / f"polygons/{name}.png")


if __name__ == "__main__":
    main(Path(sys.argv[1]))

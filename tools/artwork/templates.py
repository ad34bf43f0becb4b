"""The templates of resources/skeletons, standing in their meshes."""

import xml.etree.ElementTree as ElementTree
from dataclasses import dataclass

import numpy as np

from shapes import Subset


@dataclass
class Marker:
    name: str
    position: np.ndarray


class Template:
    """In its reference pose, in which no bone is turned."""

    def __init__(self, path):
        self.joints = {}
        self.markers = []  # in the order of their ids, from 1
        self.add_bone(ElementTree.parse(path).find("Bone"), np.zeros(3))

    def add_bone(self, bone, parent_joint):
        def offset(element):
            return np.array(element.get("Pos").strip("[]").split(), float)

        joint = self.joints[bone.get("Name")] = parent_joint + offset(bone)
        self.markers += [Marker(mkr.get("Name"), joint + offset(mkr)) for mkr in bone.findall("Mkr")]
        for child in bone.findall("Bone"):
            self.add_bone(child, joint)

    def dressed_in(self, subsets):
        """Those of the subsets that are named after one of the bones or after its joint, each at its place."""
        return [Subset(subset.name, subset.mesh.moved(self.joints[bone]), subset.colour) for subset in subsets
                if (bone := subset.name.removesuffix("Joint")) in self.joints]

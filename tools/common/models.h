#pragma once

#include <string>
#include <vector>

class CMoCapDoc;

// Both add to the document and leave the tracker running with all of its models.

// Skeletons, rigid bodies and face templates, in the order of the files. Throws an ArchiveError for
// a file that is of another kind, missing or damaged.
void LoadModels(CMoCapDoc& document, const std::vector<std::string>& paths);

// The models that come with a scene of simulated cameras: "person" and "rigid-body" with the
// default scene, none with any other. They have no files. Throws an ArchiveError when the scene's
// file can't be read.
void AddSceneModels(const std::string& scene_path);

#pragma once

#include <optional>
#include <string>

#include "workstation/gfx/mesh.h"
#include "workstation/gfx/texture.h"
#include "workstation/ui/file_request.h"

// For the render objects that show a picture.

// Asks for an image file, with the panel's options below the files. Nothing when the user cancels.
std::optional<FileRequest> ChooseSceneImage(FilePanel panel);
// When the file can't be read, the user is told that `place` ("the floor") is shown without it.
std::optional<gfx::Texture> LoadSceneImage(const std::string& path, const std::string& place);

// From -1 to 1 in x and y, facing the viewer of an overlay. A texture stands upright on it, so many
// times across and down. The corners begin at the upper left and run clockwise.
gfx::Mesh MakeUprightQuad(float across = 1, float down = 1);

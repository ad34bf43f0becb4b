#pragma once

#include <functional>
#include <string>
#include <vector>

class FbxTake;
class FbxText;
struct TrajectoryName;

// A take's trajectories in an FBX file: optical markers under one optical root. The markers that
// the file declares are those of its first take.

void WriteFbxMarkerObjects(FbxText& text, const FbxTake& first_take);

// The relations are the beginning, the raw data of each take, and the end.
void BeginFbxMarkerRelations(FbxText& text, const std::vector<TrajectoryName>& names);
void WriteFbxRawData(FbxText& text, const FbxTake& take, const std::string& take_name,
                     const std::function<void()>& marker_done);
void EndFbxMarkerRelations(FbxText& text);

void WriteFbxMarkerConnections(FbxText& text, const std::vector<TrajectoryName>& names);

void WriteFbxMarkerCurves(FbxText& text, const FbxTake& take,
                          const std::function<void()>& marker_done);

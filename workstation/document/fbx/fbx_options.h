#pragma once

// What of the document goes into an FBX file, and how.
struct FbxOptions {
  static constexpr int kAll = -1;

  bool skeletons = true;
  int skeleton = kAll;  // position in the document's list of models
  bool tracks = true;
  int take = kAll;
  bool marker_curves = true;
  bool skeleton_nulls = true;
  bool ankle_marker_on_foot = false;
};

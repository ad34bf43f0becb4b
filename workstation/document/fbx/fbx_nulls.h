#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/trajectories/export_names.h"

class C3DTrackStreamArray;
class CBone2;
class CSkeleton2;
class FbxTake;
class FbxText;

// Models in an FBX file as trees of animated nulls: one for each bone, and one for a whole face.
class FbxNulls {
 public:
  // The name is the model's in the file.
  void Add(const std::shared_ptr<CSkeleton2>& model, const std::string& name);
  bool IsEmpty() const { return nulls_.empty(); }
  const std::string& GetRemark() const { return names_.GetRemark(); }
  // The first model that a take didn't show, in which it stands still; empty when all were seen.
  const std::string& GetUnseenModel() const { return unseen_model_; }

  void WriteObjects(FbxText& text) const;
  void WriteRelations(FbxText& text) const;
  void WriteConnections(FbxText& text) const;
  // Solves the models all through the take, and leaves them and its time at the last sample.
  void WriteCurves(FbxText& text, const FbxTake& take, C3DTrackStreamArray& takes,
                   const std::function<void()>& sample_done);

 private:
  struct Null {
    std::shared_ptr<CSkeleton2> model;  // keeps the bone
    const CBone2* bone;
    bool is_root;
    std::string name;
    std::string parent_name;
    CVector3 offset;  // at rest, in the file's world
  };
  // By sample, in the file's world.
  struct Motion {
    std::vector<CVector3> places;  // only of a root
    std::vector<CVector3> degrees;
  };

  std::vector<Motion> Sample(const FbxTake& take, C3DTrackStreamArray& takes,
                             const std::function<void()>& sample_done);

  std::vector<Null> nulls_;
  ExportNames names_;
  std::string unseen_model_;
};

/*
 * Exports one skeleton of the document over a span of a take as BVH text. Requests that can't be
 * met are refused before the writer exists, so nothing has gone into the archive by then. After
 * that the loop solves a sample and lets the writer read the skeleton, in this order.
 */
#include <algorithm>
#include <string>

#include "workstation/base/export_report.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/tracking/files/bvh_writer.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/take_poses.h"

namespace {

[[noreturn]] void RefuseBvhExport(const std::string& why) {
  throw ArchiveDataError("The take can't be exported as BVH: " + why + ".");
}

}  // namespace

void CSkeletonArray::WriteBvh(CArchive& archive, const BvhOptions& options, const TakeSpan& span,
                              const ExportReport& report) const {
  const Model skeleton = GetAt(options.skeleton);
  if (skeleton == nullptr || skeleton->IsFaceTemplate() || skeleton->GetBoneCount() == 0) {
    RefuseBvhExport("there is no skeleton");
  }
  if (!skeleton->IsEnabled()) RefuseBvhExport("\"" + skeleton->GetName() + "\" is switched off");
  C3DTrackStreamArray& takes = *CurrentDocument().Get3DTakes();
  const TakeSamples samples(takes, span);
  const TakePoses poses(takes, samples);
  skeleton->ResetToReference();
  // A performer who comes in late waits at the first sighting.
  const int first_sighting = poses.FindFirstSighting(*skeleton);
  // The count stands for no sighting, since samples are numbered from 0 to count - 1.
  if (first_sighting == samples.GetCount()) {
    RefuseBvhExport("\"" + skeleton->GetName() + "\" wasn't found in it");
  }
  BvhWriter writer(archive, *skeleton, options, samples.GetCount(), samples.GetRate());
  for (int sample = 0; sample < samples.GetCount(); ++sample) {
    // With a first sighting at sample 3, the frames 0, 1 and 2 show sample 3 too.
    poses.Solve(std::max(sample, first_sighting));
    writer.WriteFrame();
    report.progress((sample + 1.0) / samples.GetCount());
  }
}

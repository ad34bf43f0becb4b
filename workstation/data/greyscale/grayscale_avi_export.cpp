// How the images of a take become AVI files.
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/base/safe_file.h"
#include "workstation/data/greyscale/avi_writer.h"
#include "workstation/data/greyscale/grayscale_stream.h"
#include "workstation/doors/host.h"

namespace {

// One camera's images of a take.
struct Clip {
  // Shared with the take and still compressed; WriteClip decodes them one at a time.
  std::vector<CGrayscaleFrameSet::Image> images;
  int width = 0;            // pixels, of the first image
  int height = 0;           // pixels, of the first image
  double frame_period = 0;  // seconds, the mean over the take
};

// Images that nobody can decode are left out.
Clip CollectClip(const GrayscaleTakeBody& take, int slot, const DecoderCamera* decoder) {
  Clip clip;
  float first_time = 0, last_time = 0;
  for (const auto& set : take.sets) {
    auto image = set->GetImage(slot);
    if (image == nullptr || !image->HasImage()) continue;
    // Only images up to the first that can be decoded are tried here, to learn the size. Later
    // ones are taken unseen, and WriteClip passes over those that can't be drawn.
    if (clip.images.empty()) {
      const GrayscalePicture picture = image->Decode(decoder);
      if (picture.pixels == nullptr) continue;
      clip.width = picture.width;
      clip.height = picture.height;
      first_time = set->GetTimeStamp();
    }
    last_time = set->GetTimeStamp();
    clip.images.push_back(std::move(image));
  }
  // There is one interval less than images: three images from 0 to 0.02 seconds give 0.01. A
  // single image leaves 0, which ExportAvi replaces.
  if (clip.images.size() > 1) {
    clip.frame_period =
        (double{last_time} - first_time) / static_cast<double>(clip.images.size() - 1);
  }
  return clip;
}

AviResult WriteClip(const Clip& clip, const DecoderCamera* decoder, const std::string& path,
                    const ExportProgress& progress) {
  AviWriter writer;
  AviResult result = writer.CreateAvi(path, clip.frame_period);
  if (result == AviResult::kOk) {
    result =
        writer.SetVideoCompression(clip.width, clip.height, GetVideoCodecs().front().name, true);
  }
  Vistrel::Bitmap picture(clip.width, clip.height, 0, Vistrel::Bitmap::kDepth8);
  for (size_t i = 0; i < clip.images.size() && result == AviResult::kOk; ++i) {
    // An image that can't be drawn adds no frame but still counts as progress.
    if (clip.images[i]->Draw(decoder, picture)) result = writer.AddFrame(picture);
    progress(static_cast<double>(i + 1) / static_cast<double>(clip.images.size()));
  }
  // Has to come before the error is shown, because closing can fail as well. After an earlier
  // failure it only cleans up, and the first result is the one returned.
  const AviResult closed = writer.CloseAvi();
  if (!writer.GetError().empty()) GetHost().ShowMessage(writer.GetError());
  return result != AviResult::kOk ? result : closed;
}

}  // namespace

AviResult CGrayscaleFrameStream::ExportAvi(const std::string& path,
                                           const ExportProgress& progress) {
  const GrayscaleTakeBody take = GetTake().LoadSets();
  const double usual_period = 1.0 / GetFrameRate();
  const std::string name = std::filesystem::path(path).filename().string();
  const std::string folder = std::filesystem::path(path).parent_path().string();

  AviResult first_failure = AviResult::kOk;
  bool path_is_taken = false;
  const auto camera_count = static_cast<double>(take.cameras.shown.size());
  for (int begun = 0; const int slot : take.cameras.shown) {
    // Each camera gets an equal share, and those without images are counted too: with four
    // cameras, half of the second is (1 + 0.5) / 4 = 0.375.
    const auto clip_progress = [&, before = begun++](double share) {
      progress((before + share) / camera_count);
    };
    const GrayscaleCamera* const camera = take.cameras.Find(slot);
    const DecoderCamera* const decoder = camera != nullptr ? camera->decoder.get() : nullptr;
    Clip clip = CollectClip(take, slot, decoder);
    if (clip.images.empty()) continue;
    // Written this way round it also catches a period that is not a number, besides zero and
    // negative ones.
    if (!(clip.frame_period > 0)) clip.frame_period = usual_period;
    const AviResult result = WriteClip(
        clip, decoder, path_is_taken ? MakeUniqueFileName(folder, name) : path, clip_progress);
    // Cancelling ends the whole export, though files of earlier cameras stay. After other failures
    // the next camera still gets its turn, and the first failure is reported at the end.
    if (result == AviResult::kCancelled) return result;
    if (first_failure == AviResult::kOk) first_failure = result;
    // The given path goes to the first camera with images, even if writing failed; the others get
    // names derived from it.
    path_is_taken = true;
  }
  return first_failure;
}

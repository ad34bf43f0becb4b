/*
 * Keeps one texture supplied from either a greyscale camera or a video source, and draws it behind
 * the scene with an outline and, if wanted, a trace of the sound. Update asks the owning window's
 * current view which of the two it needs and calls the matching feed. A feed replaces the texture
 * only when there is something new, so Draw can go on with the last picture. A change of camera or
 * source goes through Create, which drops what was fed so far.
 */
#include "workstation/view3d/stage/video.h"

#include <algorithm>
#include <utility>

#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/reference-video/av_source.h"
#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/objects/scene_image.h"
#include "workstation/view3d/views/grayscale_view.h"
#include "workstation/view3d/views/scene_camera_view.h"

namespace {

constexpr int kTracePoints = 1000;  // across the whole box
// Of the sound box, in the overlay space.
constexpr float kTraceMiddle = 0.8f;
constexpr float kTraceReach = 0.15f;

void DrawOutline(gfx::Canvas& canvas, const gfx::Style& style, float half_width, float bottom,
                 float top) {
  const gfx::Vertex corners[] = {{{-half_width, bottom, 0}},
                                 {{half_width, bottom, 0}},
                                 {{half_width, top, 0}},
                                 {{-half_width, top, 0}},
                                 {{-half_width, bottom, 0}}};
  canvas.DrawLineStrip(corners, style);
}

}  // namespace

CROVideo::CROVideo()
    : CRenderObject(kType, "Scene Video", Layer::kVideo), quad_(MakeUprightQuad()) {}

// Leaves camera_id_ and source_ alone, because the callers here exchange them just before the
// call.
bool CROVideo::Create() {
  texture_ = {};
  grayscale_ = {};
  last_frame_.reset();
  trace_.clear();
  last_sound_position_ = 0;
  return true;
}

bool CROVideo::Update() {
  const SceneWindow* const window = GetOwningWindow();
  const C3DView* const view = window != nullptr ? window->GetCurrentView() : nullptr;
  if (view == nullptr || !view->ShowsVideo()) return true;
  const auto* const grayscale = dynamic_cast<const CGrayscaleView*>(view);
  // One camera's picture must never stand behind another one's view.
  const auto camera_id = grayscale ? std::optional(grayscale->GetCameraId()) : std::nullopt;
  if (std::exchange(camera_id_, camera_id) != camera_id) Create();
  if (grayscale != nullptr) {
    FeedGrayscale(grayscale->GetCameraSlot());
  } else if (const auto* const scene = dynamic_cast<const CSceneCameraView*>(view)) {
    // A temporary returned by FindPictures lives until the end of this statement, so the source
    // may be used during the call but not through source_ afterwards.
    FeedSceneVideo(scene->FindPictures().get());
  }
  return true;
}

void CROVideo::FeedGrayscale(int slot) {
  GrayscalePicture picture = GetShownPicture(slot);
  // The pixel pointer identifies a picture; the same one again needs no new upload.
  if (picture.pixels == nullptr || picture.pixels == grayscale_.pixels) return;
  grayscale_ = std::move(picture);
  // The row length is given because QImage would otherwise expect rows padded to four bytes.
  texture_ = gfx::Texture(QImage(grayscale_.pixels->data(), grayscale_.width, grayscale_.height,
                                 grayscale_.width, QImage::Format_Grayscale8));
}

void CROVideo::FeedSceneVideo(const SceneVideoSource* source) {
  // Comes before the tests below, so a changed or null source drops the old picture even while the
  // preview is off.
  if (std::exchange(source_, source) != source) Create();
  if (source == nullptr || !ScenePreviewEnabled) return;
  QImage frame;
  {
    // Held only for the copying. The texture is made after the release, so the source's threads do
    // not wait for it.
    const std::lock_guard guard(source->GetLock());
    if (shows_audio_) TraceSound(source->GetSound());
    frame = CopySourceFrame(*source);
    opacity_ = std::clamp(static_cast<float>(source->GetOpacity()), 0.0f, 1.0f);
  }
  if (!frame.isNull()) texture_ = gfx::Texture(frame);
}

QImage CROVideo::CopySourceFrame(const SceneVideoSource& source) {
  const auto [width, height] = source.GetFrameSize();
  const std::span<const uint8_t> bytes = source.GetFrameBuffer();
  const qsizetype row_bytes = qsizetype{3} * width;
  if (width <= 0 || height <= 0 || source.GetFrameCounter() == last_frame_) return {};
  // Dividing avoids a product that might overflow, and the width was checked above, so the divisor
  // is not zero. For 640 x 480 a row has 1920 bytes; one byte short of 921600 gives 479 rows, and
  // the frame is refused. Its counter is not stored then, so it is tried again.
  if (std::ssize(bytes) / row_bytes < height) return {};
  last_frame_ = source.GetFrameCounter();
  const QImage stored(bytes.data(), width, height, row_bytes, QImage::Format_BGR888);
  // stored only refers to the source's buffer, so the pixels must be copied before the lock is
  // released. mirrored() turns the rows upside down.
  return stored.copy().mirrored();
}

// The trace grows from the left, and begins anew when the ring does.
void CROVideo::TraceSound(const SceneVideoSource::Sound& sound) {
  constexpr float kLoudest = 384;
  const int capacity = static_cast<int>(sound.samples.size());
  if (capacity == 0 || sound.write_position < 0) return;
  if (sound.write_position < last_sound_position_) trace_.clear();
  last_sound_position_ = sound.write_position;
  // Counted from the ring's start, so that sound which comes in small pieces is traced like any.
  const int step = std::max(capacity / kTracePoints, 1);
  // The trace's length tells where to go on. With a ring of 48000 the step is 48: at write
  // position 100 the samples 48 and 96 are taken, and the next call starts at 144.
  for (int index = (std::ssize(trace_) + 1) * step;
       index < capacity && index <= sound.write_position && std::ssize(trace_) < kTracePoints;
       index += step) {
    trace_.push_back(std::clamp(sound.samples[index] / kLoudest, -1.0f, 1.0f));
  }
}

bool CROVideo::SuitsView(const C3DView& view) const { return view.ShowsVideo(); }

void CROVideo::Draw(gfx::Canvas& canvas, const C3DView& view) {
  const QSize size = texture_.GetSize();
  if (!view.ShowsVideo() || size.isEmpty()) return;
  const float aspect = static_cast<float>(size.width()) / size.height();
  // A camera's picture is opaque; opacity_ applies to a video source alone. Without depth the
  // picture cannot hide the scene.
  canvas.Draw(quad_, 0,
              {.flat = gfx::Colour{1, 1, 1, camera_id_ ? 1 : opacity_},
               .texture = &texture_,
               .depth = false},
              CMatrix4::Scaling({aspect, 1, 1}));
  const gfx::Style frame{.material = GetPaletteMaterial(kGlowingWhite), .depth = false};
  // Exactly on the window's edge one of the two lines would fall outside.
  const float edge = 1 - 1.0f / std::max(view.GetHeight(), 1);
  DrawOutline(canvas, frame, aspect, -edge, edge);
  if (shows_audio_) DrawSound(canvas, frame, aspect);
}

void CROVideo::DrawSound(gfx::Canvas& canvas, const gfx::Style& frame, float aspect) const {
  const float half_width = aspect - 0.05f;
  DrawOutline(canvas, frame, half_width, kTraceMiddle - kTraceReach, kTraceMiddle + kTraceReach);
  DrawLine(canvas, frame, {-half_width, kTraceMiddle, 0}, {half_width, kTraceMiddle, 0});
  std::vector<gfx::Vertex> points;
  for (const float level : trace_) {
    // The number of points so far serves as the index: point 0 is at -1 and point 500 at 0.
    const float across = 2.0f * points.size() / kTracePoints - 1;
    points.push_back({{aspect * across * 0.95f, kTraceMiddle + kTraceReach * level, 0}});
  }
  canvas.DrawLineStrip(points, {.material = trace_material_, .depth = false});
}

// The window is ignored, since each window has its own object.
void CROVideo::SetItemChecked(int, std::string_view item, bool checked) {
  if (item == kAudioItem) shows_audio_ = checked;
}

gfx::PackedColour CROVideo::GetItemColour(std::string_view item) const {
  return item == kAudioItem ? gfx::Pack(trace_material_.diffuse) : 0xFFFFFF;
}

void CROVideo::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  if (item == kAudioItem) trace_material_ = gfx::InitMaterial(gfx::Unpack(colour));
}

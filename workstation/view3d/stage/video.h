#pragma once

#include <optional>
#include <vector>

#include "workstation/data/greyscale/decoder_camera.h"
#include "workstation/gfx/texture.h"
#include "workstation/reference-video/scene_video_source.h"
#include "workstation/view3d/objects/render_object.h"

// The picture behind a window's scene, as high as the window and outlined: a camera's greyscale
// image or a video source's frame, by the window's current view. A source's sound can be traced
// across the top. While there is no newer picture, the last one stays.
class CROVideo : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kVideo;
  static constexpr char kAudioItem[] = "Audio";

  CROVideo();

  // Drops picture and trace.
  bool Create() override;
  bool IsShared() const override { return false; }
  // Feeds itself from what the owning window's current view shows.
  bool Update() override;
  // Null takes the picture away. Nothing happens while the preview of scene video is off.
  void FeedSceneVideo(const SceneVideoSource* source);

  // Only one that shows a camera's picture.
  bool SuitsView(const C3DView& view) const override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  bool UsesOverlaySpace(const C3DView&) const override { return true; }

  TreeItems AddTreeItems(int) const override { return {GetName(), {{kAudioItem, shows_audio_}}}; }
  void SetItemChecked(int window, std::string_view item, bool checked) override;
  bool OwnsItem(std::string_view item) const override { return item != GetName(); }
  gfx::PackedColour GetItemColour(std::string_view item) const override;
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;

 private:
  void FeedGrayscale(int slot);
  // Under the source's lock.
  void TraceSound(const SceneVideoSource::Sound& sound);
  // Null when there is no new frame.
  QImage CopySourceFrame(const SceneVideoSource& source);
  void DrawSound(gfx::Canvas& canvas, const gfx::Style& frame, float aspect) const;

  gfx::Mesh quad_;
  gfx::Texture texture_;
  std::optional<int32_t> camera_id_;  // whose picture it is; none for a video source's
  GrayscalePicture grayscale_;
  const SceneVideoSource* source_ = nullptr;  // whose picture it is; only ever compared
  std::optional<uint64_t> last_frame_;        // by the source's counter
  float opacity_ = 1;

  bool shows_audio_ = false;
  std::vector<float> trace_;  // from -1 to 1
  int last_sound_position_ = 0;
  gfx::Material trace_material_ = gfx::InitMaterial({0.2f, 0.9f, 0.2f}, gfx::Glow::kFull);
};

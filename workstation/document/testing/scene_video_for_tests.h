/*
 * Lets a document open and close video sources against simulated devices and a window that nobody
 * sees. The host's calls keep open_videos_ in step with the sources, and the helpers tell from a
 * source's picture counter whether it runs.
 */
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "tools/simulated-video/testing/simulated_video.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/unseen_window.h"

// A document whose video sources are opened as the windows would do it, with simulated devices.
class SceneVideoTest : public DocumentTest {
 protected:
  static constexpr int kFilmingId = 2001;
  static constexpr const char* kFilming = "Lumora Camera2001";

  ~SceneVideoTest() override { document_.reset(); }  // its sources use the window

  bool ShowSceneVideo(CAVSource& source) override {
    // Each step needs the one before it; a failure at any of them is undone below.
    const bool is_open = source.Initialize(&window_) && source.InstallCallbacks(true) &&
                         source.Open(source.GetName(), source.GetID());
    if (is_open) {
      open_videos_.push_back(source.GetName());
    } else {
      source.Uninitialize();
    }
    return is_open;
  }
  void CloseSceneVideo(CAVSource& source) override {
    // Only a source that was listed as open is shut down, so closing twice does nothing more.
    if (std::erase(open_videos_, source.GetName()) > 0) source.Uninitialize();
  }
  bool IsSceneVideoShown(const std::string& name) override {
    return std::ranges::count(open_videos_, name) > 0;
  }

  static uint64_t CountPictures(const CAVSource& source) {
    const std::lock_guard guard(source.GetLock());
    return source.GetFrameCounter();
  }
  static bool DeliversPictures(const CAVSource& source) {
    const uint64_t before = CountPictures(source);
    // Waits for two more pictures, from 5 to 7 for example, as one may already have been under
    // way.
    return Eventually([&] { return CountPictures(source) > before + 1; });
  }

  SimulatedVideo machine_;
  UnseenWindow window_;
  std::vector<std::string> open_videos_;
};

#pragma once

#include <functional>
#include <utility>

#include "workstation/cameras/frame_listener.h"
#include "workstation/document/mocap_doc.h"

// The workstation's document, with somebody who wants to see every frame group that it gets.
class WatchedDocument final : public CMoCapDoc {
 public:
  // Called when the document has taken the group in, on the thread that delivers the groups.
  using Watcher = std::function<void(const Vistrel::FrameGroup& group)>;

  explicit WatchedDocument(Watcher watcher) : watcher_(std::move(watcher)) {}
  ~WatchedDocument() override {
    DeleteContents();
    // No group may come while only the document itself is left.
    const FrameGroupPause pause;
    SetCurrentDocument(nullptr);
  }

  void OnFrameGroup(const Vistrel::FrameGroup& group) override {
    CMoCapDoc::OnFrameGroup(group);
    watcher_(group);
  }

 private:
  const Watcher watcher_;
};

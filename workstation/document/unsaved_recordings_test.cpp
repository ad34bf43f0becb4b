/*
 * Records ten frames into a project whose folder doesn't exist, empties the document and expects
 * the unsaved take in another folder, named in the one message shown and complete when loaded
 * again.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "workstation/cameras/capture_control.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/document/testing/document_for_tests.h"

namespace {

using UnsavedRecordings = DocumentTest;

TEST_F(UnsavedRecordings, AreKeptWhenTheDocumentIsEmptied) {
  // The project's folder is gone by the time that the take should be saved there.
  document_->SetPathName(folder_ / "gone/project.mcp");
  AddDevice(1);
  StartStopAllCameras(true);
  SetRecordingState(true);
  for (int i = 0; i < 10; ++i) Deliver([](size_t) { return Points{{100, 50}}; });
  StartStopAllCameras(false);
  ASSERT_TRUE(document_->Get2DTakes()->HasUnsavedRecording(0));

  // Drops what was shown up to here, so that the single message below comes from the emptying.
  shown_.clear();
  document_->OnNewDocument();

  ASSERT_EQ(shown_.size(), 1u);
  const std::filesystem::path folder = folder_ / "Kinetra";
  ASSERT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
  const std::string path = std::filesystem::directory_iterator(folder)->path();
  EXPECT_NE(shown_[0].find(path), std::string::npos);
  document_->LoadFile(path);
  EXPECT_EQ(document_->Get2DTakes()->GetTakeFrameCount(0), 10);
}

}  // namespace

/*
 * Saves, reads and imitates project files for tests, and plays the host that the document asks for
 * help. A test sets the answers beforehand in find_, pointed_to_ and answer_, and afterwards looks
 * at what was asked in offered_, sought_ and question_. Save goes through the document, while
 * Store and Stored handle the same file without it, so each side can be checked against the other.
 */
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/start_options.h"
#include "workstation/document/project_file.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/reconstruction/settings_storage.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

// A studio with one settings page, whose project lies in the folder "here".
class StudioProject : public StudioTest {
 protected:
  StudioProject() { std::filesystem::create_directory(folder_ / "here"); }
  ~StudioProject() override {
    // These settings aren't part of the document and would carry over into the next test.
    SetCaptureSpace(CaptureSpace::kFullBody);
    SelectCamerasOption = StartCamerasOption = false;
  }

  void Record2DTake(int frames) {
    SetRecordingState(true);
    for (int i = 0; i < frames; ++i) Deliver(Show({0, 1, 0}));
    SetRecordingState(false);
  }
  C3DTrackStreamArray& Record3DTake() {
    C3DTrackStreamArray& takes = *document_->Get3DTakes();
    takes.ProcessTake(true, 0, 5);
    for (int frame = 0; frame < 5; ++frame) {
      takes.AddUnlabeledFrame(frame, frame / 100.0F, *SampleMarkers({{1, 2, 3}}), 0.03F, false);
    }
    takes.ProcessTake(false);
    return takes;
  }
  void Save() {
    ASSERT_TRUE(document_->SaveFile(project_));
    // From here on the document's own path is in "here", no longer the one that the base class
    // gave it.
    document_->SetPathName(project_);
  }
  // Reads only the list of files at the start; the settings that follow it stay unread.
  ProjectFile Stored() {
    CMoCapArchive archive(project_, CArchive::load);
    ProjectFile project;
    project.Serialize(archive);
    return project;
  }
  // As programs did that didn't tell the folder. The later ones had more settings.
  void Store(ProjectFile::List list, const ProjectFile::Paths& paths, bool has_more = false) {
    ProjectFile project;
    // The caller picks the list by a pointer to member; the other lists stay empty.
    project.*list = paths;
    CMoCapArchive archive(project_, CArchive::store);
    project.Serialize(archive);
    if (!has_more) return;
    SerializeReconstructionSettings(archive);
    // Sizes in bytes, written as zeros of four bytes each: 12 becomes three numbers, and 0 an
    // empty block.
    for (const int32_t size : {0, 0, 4, 12, 8}) {
      SerializeSettingsBlock(archive, 1, [size](StoredSettings& fields) {
        for (int32_t i = 0; i < size; i += 4) fields.archive.Write<int32_t>(0);
      });
    }
  }
  std::string Here(const std::string& name) const { return folder_ / ("here/" + name); }

  void SerializeSettings(CMoCapArchive& archive) override {
    SerializeReconstructionSettings(archive);
    // The folder follows the settings, and only when storing.
    if (archive.IsStoring()) StoreFolderOfProject(archive);
  }
  void ResetSettings() override { ResetReconstructionSettings(); }
  void SelectCameras(const std::vector<int32_t>* ids) override { offered_ = *ids; }
  std::optional<std::string> LocateFile(DataKind, const std::string& path) override {
    // Keeps the bare name, so that tests needn't know the folder that was asked for.
    sought_.push_back(std::filesystem::path(path).filename());
    // A function in find_ goes before pointed_to_; with neither set, the file counts as not found.
    return find_ ? find_(sought_.back()) : pointed_to_;
  }
  Answer AskYesNoCancel(const std::string& question) override {
    question_ = question;
    return answer_;
  }

  const SettingsGuard settings_;
  std::string project_ = Here("show.mcp");
  std::vector<int32_t> offered_;
  std::vector<std::string> sought_;
  std::optional<std::string> pointed_to_;
  std::function<std::string(const std::string& name)> find_;
  std::string question_;
  Answer answer_ = Answer::kCancel;
};

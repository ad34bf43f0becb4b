/*
 * Turns notes that something in the project has changed into refreshes of the window's parts.
 * OnChange gathers the changes in changes_ and posts one ShowChanges, which finds in the table the
 * groups of the assets tree and the settings pages that show them. Capture buttons, timeline,
 * camera views and wizard are not in the table and follow from the conditions after it. A project
 * change counts as every change.
 */
#include "workstation/doors/doc.h"
#include "workstation/shell/bars/settings_tabs.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/timeline/timeline.h"

namespace {

// Who shows what. A group of the assets tree or a page that comes to show more gets it here.
struct Followers {
  Change change;
  std::vector<AssetGroup> groups;
  std::vector<SettingsPage> pages;
};

const std::vector<Followers>& AllFollowers() {
  using enum AssetGroup;
  using Page = SettingsPage;  // some of whose names are the same
  static const std::vector<Followers> followers = {
      {Change::kCameras,
       {kCameras, kSceneCameras},
       {Page::kCameras, Page::kDisplay, Page::kReconstruction}},
      {Change::kCalibrations, {kCameras}, {Page::kCameras, Page::kReconstruction}},
      {Change::kTakes, {k2DTakes, k3DTakes, kSceneVideos}, {}},
      {Change::kModels,
       {kSkeletons, kRigidBodies, kFaceTemplates},
       {Page::kTracking, Page::kDisplay, Page::kStreaming}},
      {Change::kVideos, {kSceneCameras, kSceneVideos}, {}},
  };
  return followers;
}

}  // namespace

void CMainFrame::OnChange(Change change) {
  // Only the first change posts; those that come before ShowChanges runs just join the set, so a
  // burst of changes costs one refresh.
  if (changes_.empty()) Post([this] { ShowChanges(); });
  changes_.insert(change);
}

void CMainFrame::ShowChanges() {
  // Emptied before the refreshing starts, so that a change noted meanwhile finds an empty set and
  // posts a run of its own.
  const std::set<Change> changes = std::exchange(changes_, {});
  const bool has_all = changes.contains(Change::kProject);
  const auto has = [&](Change change) { return has_all || changes.contains(change); };
  // Sets, because the rows overlap: when cameras and calibrations have both changed, the group
  // kCameras is named twice but refreshed once.
  std::set<AssetGroup> groups;
  std::set<SettingsPage> pages;
  for (const Followers& followers : AllFollowers()) {
    if (!has(followers.change)) continue;
    groups.insert(followers.groups.begin(), followers.groups.end());
    pages.insert(followers.pages.begin(), followers.pages.end());
  }
  // One update for the whole project replaces the single groups; the pages stay as gathered.
  if (has_all) groups = {AssetGroup::kProject};
  for (const AssetGroup group : groups) RefreshAssets(group);
  for (const SettingsPage page : pages) RefreshSettings(page);

  if (has(Change::kCameras)) RefreshCaptureButtons();
  if (has(Change::kModels)) {
    Timeline::Get().CheckTrajectorizing();
    timeline_->GetEditor()->FollowModels();
  }
  if (has(Change::kCalibrations)) {
    scene_.UpdateCameraViews();
    if (wizard_ != nullptr) wizard_->RefreshCameraViews();
  }
}

void CMainFrame::RefreshAssets(AssetGroup group) {
  assets_pane_->UpdateTree(group);
  const bool may_have_videos = group == AssetGroup::kProject ||
                               group == AssetGroup::kSceneCameras ||
                               group == AssetGroup::kSceneVideos;
  if (may_have_videos) videos_.RefreshSourceList();
}

void CMainFrame::RefreshSettings(SettingsPage page) { settings_->NotifyPages(page, false); }

void CMainFrame::RefreshCaptureButtons() {
  const bool any = DocGetCameraCount(SceneItemType::kLumoraCam) > 0;
  capture_bar_.RefreshButtons(any);
  if (wizard_ != nullptr) wizard_->RefreshCameraButtons(any);
}

#pragma once

#include <QString>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "workstation/cameras/kept_cameras.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/wizards/frame/wizard_page.h"

class C3DHelperWnd;
class C3DWnd;
class CCameraControlDlg;
class CMainFrame;
class CROSkeleton;
class CSkeleton2;
class CVideoPane;
class WizardDisplays;
class WizardWindow;

using WizardPages = std::vector<std::unique_ptr<CWizardPageDlg>>;

// The one frame in which all wizards run. It lasts as long as the main window; its own window, its
// pages and the windows that it lends them last from Create to Finish or Exit. It notes how things
// were at the start, and Exit puts them back.
//
// Unless they say otherwise, its operations are for the time of a run.
class CWizardMainDlg : public WizardFrame {
 public:
  enum Button : int { kBack = 1245, kNext = 1246, kExit = 1247, kFinish = 1248 };
  enum class Tool : int {
    kSelect = 1,
    kMove = 3,
    kRotate = 4,
    kScale = 5,
    kAssign = 6,
    kMeasure = 7,
    kTarget = 8,
  };
  enum class Slot : int { kSkeleton, kRigidBody, kFaceTemplate };

  // Adds the pages of all wizards to the list, anew for every run.
  using PageMaker = std::function<void(CWizardMainDlg& frame, WizardPages& pages)>;
  CWizardMainDlg(CMainFrame& main_frame, PageMaker make_pages);
  ~CWizardMainDlg() override;

  // --- A run ---

  // Stops the cameras and shows that page. False while a wizard runs, for an unknown page, and when
  // the take that is being recorded is to go on.
  bool Create(int start_page_id, const QString& title);
  // Null between runs.
  QWidget* GetWindow() const;
  // From now on Exit also puts the cameras back as they are now: which ones are in use, their
  // settings and their calibration. Until the end of the run no saved project has another one.
  void KeepCameras();

  // What the buttons do, whether they are enabled or not.
  void Next();
  void Back();
  void Finish();
  bool Exit() override;
  void Abandon() override;

  // --- Pages ---

  // With its controls; null for an unknown id, and between runs.
  CWizardPageDlg* FindPage(int id);
  template <typename Page>
  Page* FindPage(int id) {
    return dynamic_cast<Page*>(FindPage(id));
  }
  CWizardPageDlg* GetCurrentPage() const { return current_; }
  CWizardPageDlg* SetPageNextId(int id, int next_id);
  // Enables the buttons as the current page says. Pages needn't call it: their Load does.
  void ShowNavigation();
  // For a page's GetNextButton.
  QPushButton* GetBackButton() const;
  // The route has changed.
  void ShowSteps();

  // --- What pages borrow ---
  // A host is made by CWizardPageDlg::AddHost; the bars go below the whole page. Null takes the
  // window back, as leaving the page does.

  void Attach3DView(QWidget* host);
  void AttachCameraViews(QWidget* host);
  void AttachCameraControlBar(CWizardPageDlg* page);
  void AttachTimeFrameBar(CWizardPageDlg* page);
  // It takes the view, pose and highlight of the current page.
  void AttachTemplatePreview(QWidget* host);

  CVideoPane& GetCameraViews();
  CCameraControlDlg& GetCameraControlBar();
  C3DHelperWnd& GetTemplatePreview();
  // Null beyond the four.
  C3DWnd* GetViewWindow(int index);
  // By the view's place: the presets of C3DView, then the cameras' views.
  void ConfigureView(int window, int view, bool perspective);
  // 1 for two windows one above the other, 2 side by side, 3 for four, else one.
  void SetViewLayout(int layout);
  // The Start button of the camera control bar. Also between runs.
  void EnableHostedControl1035(bool enable);

  // --- The workstation ---

  void SelectTool(Tool tool);
  // It stays off without active cameras.
  void EnableReconstruction(bool on);
  // See StartStopAllCameras.
  bool SetCamerasRunning(bool on);
  void GoToFrame(int index);
  // Gives each camera the one that it had when the run began; to a new one that of the "Cameras"
  // page then.
  void RestoreVideoTypes() const;

  // --- The models under construction ---
  // Exit deletes them, unless they have joined the document; Finish leaves them in the scene.

  // The one that was there goes with its render object, selections and undo actions, and the
  // tracker is stopped for that. Null empties the slot.
  void SetWizardModel(Slot slot, std::shared_ptr<CSkeleton2> model);
  const std::shared_ptr<CSkeleton2>& GetWizardModel(Slot slot) const;
  // Another take is used from now on. What was made of the former's markers goes; a skeleton stays,
  // since it can be fitted to any take.
  void DropModelsOfTake();
  // Gives it a render object, unless it has one, and shows that in all windows. Null when empty.
  CROSkeleton* ShowWizardModel(Slot slot);
  void SetWizardSkeleton(std::shared_ptr<CSkeleton2> model) {
    SetWizardModel(Slot::kSkeleton, std::move(model));
  }
  CROSkeleton* SetWizardSkeletonView() { return ShowWizardModel(Slot::kSkeleton); }
  // The document's model that the one under construction is a corrected copy of, whose markers it
  // takes when it is tracked. Null for a new one.
  void SetOriginal(std::shared_ptr<CSkeleton2> original) { original_ = std::move(original); }
  const std::shared_ptr<CSkeleton2>& GetOriginal() const { return original_; }
  // Starts the tracker with the document's models and the wizard's, or stops it.
  void TrackWizardModels(bool on);

  // --- WizardFrame ---

  bool IsShown() const override;
  void RenderFrame(float time) override;
  void RefreshViews() override;
  void RefreshCameraViews() override;
  void RefreshCameraButtons(bool cameras_present) override;
  void FollowCaptureSpace() override;
  bool UsesLiveCameras() const override;
  bool IsWanding() const override;
  void RecordWandData(bool on) override;
  void ShowExposure(int exposure, int minimum, int maximum) override;
  void OnWandingDone() override;

 private:
  // How things were at the start.
  struct SavedState {
    bool tracking = false;
    AppMode mode{};
    bool shows_trajectories = false;
    std::string take;  // the file of the one that was played
    int frame = 0;
    bool show_all = true;
    int video_type = 2;
    std::map<int32_t, int> video_types = {};  // by the cameras' ids
    CaptureSpace space = CaptureSpace::kFullBody;
    ReconstructionSettings reconstruction;
    CaptureVolumeLimits limits;
  };

  // Without making its window.
  CWizardPageDlg* LookUp(int id) const;
  WandPage* GetWandPage() const { return dynamic_cast<WandPage*>(current_); }
  void SaveState();
  void RestoreState();
  void Turn(bool forward);
  void Enter(CWizardPageDlg& page, bool forward);
  // As the document's models are shown.
  void ShowFinishedModels();
  // What Exit and Finish have in common.
  void EndRun();

  CMainFrame& main_frame_;
  const PageMaker make_pages_;
  WizardWindow* window_ = nullptr;  // deleted later, since its buttons end it
  std::unique_ptr<WizardDisplays> displays_;
  WizardPages pages_;
  CWizardPageDlg* current_ = nullptr;
  SavedState saved_;
  std::optional<KeptCameras> kept_cameras_;
  std::array<std::shared_ptr<CSkeleton2>, 3> models_;
  std::shared_ptr<CSkeleton2> original_;
};

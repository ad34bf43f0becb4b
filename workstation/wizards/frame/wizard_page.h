#pragma once

#include <QString>
#include <string>

#include "workstation/ui/form.h"

class CWizardMainDlg;
class QBoxLayout;
class QPushButton;

// One page of a wizard: its title, one sentence on what to do now, a picture on the left with most
// of the room, and its controls on the right. It lives for one run of the wizard, so its members
// keep their values when the user goes back and forth; its window is made when it is first needed.
//
//   class OriginPage : public CWizardPageDlg {
//    public:
//     explicit OriginPage(CWizardMainDlg& frame)
//         : CWizardPageDlg(239, frame, {.next_id = 240, .step = "Origin", .title = "Set Origin",
//                                       .subtitle = "Select the marker that is to be it."}) {}
//    private:
//     void BuildPage(FormRows& rows) override {
//       AddHost(1251);
//       rows.Button(1288, "&Set Origin", [this] { ... });
//     }
//     void OnEnterPage(bool) override { frame_.Attach3DView(Item(1251)); }
class CWizardPageDlg : public Form {
 public:
  static constexpr int kTitle = 1246;
  static constexpr int kSubtitle = 1247;
  static constexpr int kHelpLink = 1613;

  // The drawing on the left of the first and the last page.
  enum class HeaderPicture { kNone, kPerformer, kProp, kFace };

  struct Setup {
    int next_id = 0;  // 0 for the last page
    // One short word for the frame's row of steps. Neighbours with the same word are one step.
    QString step = {};
    QString title = {};
    QString subtitle = {};
    HeaderPicture header_picture = HeaderPicture::kNone;
    std::string help_file = {};  // in the folder "Help" beside the program
  };

  CWizardPageDlg(int id, CWizardMainDlg& frame, Setup setup);

  const QString& GetStep() const { return setup_.step; }
  int GetNextId() const { return setup_.next_id; }
  void SetNextId(int id);
  // The page from which Next has led here; 0 for none.
  int GetPreviousId() const { return previous_id_; }

  // --- What the frame calls; `forward` is true for Next and Finish ---

  virtual void OnEnterPage(bool /*forward*/) {}
  // Whether Next or Finish can be pressed. It is asked after everything that happens on the page.
  virtual bool MayGoOn() const { return true; }
  // The page's button that the user is to press next, which is the window's only blue one; null
  // when that is Next or Finish, and the frame's Back when something on an earlier page is wrong.
  // It is asked after everything that happens on the page.
  virtual QPushButton* GetNextButton() const { return nullptr; }
  // The page is at work: Back, Next and the exit button wait for that.
  virtual bool IsBusy() const { return false; }
  // False keeps the page, which says why. Whatever can fail on leaving, as loading and saving,
  // belongs here.
  virtual bool CanLeavePage(bool /*forward*/) { return true; }
  // Afterwards the frame takes back whatever the page has borrowed.
  virtual void OnLeavePage(bool /*forward*/) {}
  // The user leaves the wizard from this page, perhaps in the midst of its work: that must end.
  virtual void OnCancelPage() {}
  // The wizard ends, on whichever page and whether with its result or not. All pages hear of it.
  virtual void OnEndWizard() {}
  // A camera has told its exposure and the range that goes with its frame rate.
  virtual void ShowExposure(int /*exposure*/, int /*minimum*/, int /*maximum*/) {}

 protected:
  // Makes the controls. They stand beside the picture and scroll, or fill a page that has none.
  virtual void BuildPage(FormRows& rows) = 0;

  // See OnLoad.
  virtual void OnLoadPage() {}

  // These are for BuildPage. Several pictures stand one above the other.
  // An empty place for one of the frame's windows; later it is Item(id).
  void AddHost(int id);
  void AddPicture(int id, QWidget* picture, bool grows = true);
  // A panel for the rows that belong to the choice above it, set in below that.
  static QWidget* AddChoicePanel(FormRows& rows);
  // Of the controls beside a picture, logical pixels.
  void SetControlsWidth(int width) { controls_width_ = width; }

  // The link is shown while that file is installed.
  void SetHelpFile(std::string name);

  CWizardMainDlg& frame_;

 private:
  friend class CWizardMainDlg;

  void Build(FormRows& rows) final;
  void OnLoad() final;
  void OpenHelp() const;
  QString GetHelpPath() const;

  Setup setup_;
  int previous_id_ = 0;
  int controls_width_ = 264;
  FormRows* picture_rows_ = nullptr;  // during BuildPage
  bool has_picture_ = false;
  QWidget* bar_host_ = nullptr;  // below all else
};

// A page that drives the calibration's wand module; while it is the current one, it gets that
// module's messages. See WizardFrame.
class WandPage {
 public:
  virtual ~WandPage() = default;
  virtual bool UsesLiveCameras() const = 0;
  virtual void RecordWandData(bool on) = 0;
  virtual void OnWandingDone() = 0;
};

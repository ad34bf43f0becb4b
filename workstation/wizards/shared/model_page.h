#pragma once

#include <QTimer>
#include <memory>

#include "workstation/wizards/frame/wizard_main.h"

// A page that works on one of the frame's models, with the 3D view on its left.
//
//   void BuildPage(FormRows& rows) override {
//     AddHost(kViewHost);
//     ...
//   }
//   void OnEnterPage(bool forward) override {
//     ShowTake();
//     ShowFrontView();
//     if (forward) RunTakeIn();
//   }
class ModelPage : public CWizardPageDlg {
 public:
  using Slot = CWizardMainDlg::Slot;
  static constexpr int kViewHost = 1251;
  static constexpr int kDone = 1391;

  ModelPage(int id, CWizardMainDlg& frame, Slot slot, Setup setup);

 protected:
  // Both null while the slot is empty.
  const std::shared_ptr<CSkeleton2>& GetModel() const { return frame_.GetWizardModel(slot_); }
  CROSkeleton* GetModelObject() const;

  // The place for what the button above has done; see Form::SetItemText.
  static void AddDoneLine(FormRows& rows);

  // Borrows the 3D view and the timeline and changes to edit mode. The tracker is stopped, so the
  // model is the page's own.
  void ShowTake();
  // These are for the first 3D window.
  void ShowFrontView();
  void ShowPerspectiveView();
  // It goes near to the markers and the model, as soon as there are markers: the take moves on to
  // the first of its frames that shows any. Axes of this length have room at each marker; metres.
  void FrameMarkers(float axes = 0);
  // Starts the reconstruction unless it runs.
  void KeepReconstructing();
  // The same, and gives it something to do: the take's first frames, unless the user has moved on
  // in it.
  void RunTakeIn();

  // From now on OnTick is called ten times a second, for as long as this is the current page.
  void StartTicks();
  virtual void OnTick() { Load(); }

  const Slot slot_;

 private:
  void SeekMarkers();

  QTimer ticks_;
  bool seeks_markers_ = false;
  float axes_ = 0;
};

// The first page of a wizard: the header picture and what lies ahead.
class WelcomePage : public CWizardPageDlg {
 public:
  WelcomePage(int id, CWizardMainDlg& frame, Setup setup, QStringList paragraphs);

 private:
  void BuildPage(FormRows& rows) override;

  const QStringList paragraphs_;
};

// The model is tracked on the take, until the user goes back. Its step is "Review".
class ReviewPage : public ModelPage {
 public:
  ReviewPage(int id, CWizardMainDlg& frame, Slot slot, int next_id);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
};

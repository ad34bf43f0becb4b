/*
 * Labels the blobs of a frame by their index, by an identity followed from frame to frame, or by
 * the rhythm in which they blink. The two modules that follow blobs hand each blob's index to
 * their tracker as its user value, and this index leads from the tracker's markers back to the
 * frame's objects.
 */
#include "camera-library/core/client-modules/labellers.h"

#include "camera-library/core/frames/frame.h"

namespace Vistrel {
namespace {

constexpr int kFirstLabel = 1024;
// Every blob is passed off as one of these measures, which the trackers take for a marker's.
constexpr float kLabelledArea = 20;
constexpr int kLabelledWidth = 10;

}  // namespace

void cModulePoorLabel::PrePostFrame(FrameCamera* /*camera*/, Frame* frame) {
  for (int i = 0; i < frame->ObjectCount(); ++i) frame->Object(i)->SetLabel(i);
}

cModulePrelabel::cModulePrelabel() { trajectorizer_.SetMinID(kFirstLabel); }

void cModulePrelabel::PrePostFrame(FrameCamera* /*camera*/, Frame* frame) {
  // A blob that strays 0.5 pixel from its course is 50 off for the trajectorizer and keeps its
  // label; at 0.7 pixel it is 70 off and gets a new one.
  constexpr float kScale = 100;  // narrows the trajectorizer's gate of 60
  trajectorizer_.BeginFrame();
  for (int i = 0; i < frame->ObjectCount(); ++i) {
    const cObject& object = *frame->Object(i);
    trajectorizer_.AddPoint(object.X() * kScale, object.Y() * kScale, kLabelledArea, kLabelledWidth,
                            kLabelledWidth, i);
  }
  trajectorizer_.Process();
  for (int i = 0; i < trajectorizer_.GetMarkerCount(); ++i) {
    const Core::cTrajectorizer2DMarker& point = trajectorizer_.GetMarker(i);
    frame->Object(point.user_value)->SetLabel(point.id);
  }
}

cModuleActiveLabel::cModuleActiveLabel() : tracker_(kFirstLabel) {}

void cModuleActiveLabel::PrePostFrame(FrameCamera* /*camera*/, Frame* frame) {
  tracker_.BeginFrame(frame->FrameID());
  for (int i = 0; i < frame->ObjectCount(); ++i) {
    tracker_.AddPoint(frame->Object(i)->X(), frame->Object(i)->Y(), kLabelledArea, i);
  }
  tracker_.Process();

  for (int i = 0; i < tracker_.GetMarkerCount(); ++i) {
    const Predictive::cTrajectorizer2DMarker& point = tracker_.GetMarker(i);
    // A negative value marks a tracked marker without a blob in this frame. It gets an object
    // behind the last one, at the tracker's position, unless the frame is full.
    if (point.user_value >= 0) {
      frame->Object(point.user_value)->SetLabel(point.presence);
    } else if (frame->ObjectCount() < Frame::kMaxObjects) {
      cObject& dark = *frame->Object(frame->ObjectCount());
      dark.Clear();
      dark.SetObject(point.x, point.y, point.size, 1);
      dark.SetLabel(point.presence);
      frame->SetObjectCount(frame->ObjectCount() + 1);
    }
  }

  // All eight bits are set. Such blobs go only now, because a removal would upset the indices used
  // above, and from the back, so that none is skipped.
  constexpr int kAlwaysLit = 255;
  for (int i = frame->ObjectCount() - 1; i >= 0; --i) {
    if (frame->Object(i)->Label() == kAlwaysLit) frame->RemoveObject(i);
  }
}

}  // namespace Vistrel

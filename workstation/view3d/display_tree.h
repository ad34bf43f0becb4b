#pragma once

#include <QTreeWidget>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "workstation/view3d/objects/render_object.h"

// Lines with a check box and a swatch of colour, in groups. It knows nothing of what they mean.
class DisplayTree : public QTreeWidget {
 public:
  struct Line {
    int group = 0;  // as given to AddGroup
    std::string text;
    bool is_root = false;
  };

  DisplayTree();

  // Begins anew with the groups that this adds. What the user has opened and scrolled to stays.
  void Rebuild(const std::function<void()>& add_groups);
  void AddGroup(int group, const TreeItems& items, bool checked);
  // Ticks the lines of a group that is there as it is now.
  void ShowChecks(int group, const TreeItems& items);
  void PaintSwatches(const std::function<QColor(const Line&)>& colour_of);

  // They are called once the tree is done with the event, so they may open dialogs or rebuild it.
  std::function<void(const Line&, bool checked)> on_checked;
  std::function<void(const Line&)> on_swatch_clicked;
  std::function<void(const Line&)> on_text_clicked;

 protected:
  void mouseReleaseEvent(QMouseEvent* event) override;

 private:
  void Later(std::function<void()> work);

  std::map<std::string, bool> open_;  // by the group's name
};

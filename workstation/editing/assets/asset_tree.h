#pragma once

#include <QIcon>
#include <QTreeWidget>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "workstation/editing/assets/asset_nodes.h"

// Shows asset nodes, and keeps what the user has opened and chosen while they are replaced.
class AssetTree : public QTreeWidget {
 public:
  AssetTree();

  // True when it has dealt with the double click, which then neither opens nor closes the node.
  std::function<bool(AssetItemData)> on_double_click;

  // Which nodes can be dragged, whether one has a use for another that is held above it, and what
  // follows when it is dropped there.
  std::function<bool(AssetItemData)> may_drag;
  std::function<bool(AssetItemData dragged, AssetItemData target)> accepts_drop;
  std::function<void(AssetItemData dragged)> on_drop;

  // Takes the place of the project's or a group's node with the same data.
  void ShowNode(const AssetNode& node);

  // The first with this data; null when there is none.
  QTreeWidgetItem* Find(AssetItemData data) const;
  static AssetItemData DataOf(const QTreeWidgetItem& item);
  // In the order of their choosing.
  std::vector<AssetItemData> GetSelection() const;
  void Expand(AssetItemData data, bool expanded);
  void ExpandChildren(AssetItemData data, bool expanded);

 protected:
  void drawRow(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;
  bool viewportEvent(QEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void startDrag(Qt::DropActions actions) override;
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dragMoveEvent(QDragMoveEvent* event) override;
  void dropEvent(QDropEvent* event) override;

 private:
  QTreeWidgetItem* MakeItem(const AssetNode& node) const;
  void RestoreExpansion(QTreeWidgetItem& item, const AssetNode& node,
                        const std::set<AssetItemData>& open);
  // Whether the node under the event has a use for the dragged one.
  bool IsAcceptedThere(const QDropEvent& event) const;

  std::map<AssetImage, QIcon> icons_;
  std::optional<AssetItemData> dragged_;
};

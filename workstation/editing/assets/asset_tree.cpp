/*
 * Builds tree items from described asset nodes, and replaces a subtree by a newer one while
 * keeping what was open, current and scrolled to. Each item carries the kind and index of its
 * node, and that pair is the key by which nodes are found, remembered and reported to the owner's
 * callbacks. A drag is known by dragged_, which is set while startDrag runs; the enter, move and
 * drop handlers go by it and not by the mime data. A drop moves no items itself: on_drop is told,
 * and the tree changes when ShowNode is called again.
 */
#include "workstation/editing/assets/asset_tree.h"

#include <QDrag>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QScrollBar>

#include "workstation/ui/icons.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

namespace {

// MakeItem creates the tree's items as this type, which is what the unchecked cast in DataOf
// relies on.
struct AssetTreeItem : QTreeWidgetItem {
  AssetItemData asset;
};

bool MarksCurrentAsset(AssetImage image) {
  return image == AssetImage::kCurrent2DTake || image == AssetImage::kCurrent3DTake ||
         image == AssetImage::kActiveSceneSource;
}

// Parents before their children.
void VisitAssetItems(QTreeWidgetItem* item, const std::function<void(QTreeWidgetItem&)>& visit) {
  // Null comes in while the tree is still empty: Find then has no top-level item to start from,
  // and ShowNode has no old node.
  if (item == nullptr) return;
  visit(*item);
  for (int i = 0; i < item->childCount(); ++i) VisitAssetItems(item->child(i), visit);
}

}  // namespace

AssetTree::AssetTree() {
  static constexpr std::pair<AssetImage, const char*> kIcons[] = {
      {AssetImage::kProject, "folder2-open"},
      {AssetImage::kCamera, "camera-video"},
      {AssetImage::k2DTake, "take-2d"},
      {AssetImage::kCurrent2DTake, "take-2d-current"},
      {AssetImage::k3DTake, "take-3d"},
      {AssetImage::kCurrent3DTake, "take-3d-current"},
      {AssetImage::kSkeleton, "person"},
      {AssetImage::kRigidBody, "box"},
      {AssetImage::kFaceTemplate, "emoji-smile"},
      {AssetImage::kDetail, "file-earmark-text"},
      {AssetImage::kUsb, "usb-symbol"},
      {AssetImage::kNotConnected, "camera-video-off"},
      {AssetImage::kActiveSceneSource, "camera-video-fill"},
  };
  for (const auto& [image, name] : kIcons) {
    icons_[image] = ThemeIcon(name, MarksCurrentAsset(image) ? Theme::kGood : Theme::kText);
  }
  setHeaderHidden(true);
  setIconSize({Theme::kIconSize, Theme::kIconSize});
  setIndentation(Theme::kGroupGap);
  setUniformRowHeights(true);
  setTextElideMode(Qt::ElideMiddle);  // takes and their files differ at the end
  setSelectionMode(ExtendedSelection);
  setDragDropMode(DragDrop);
  setDragDropOverwriteMode(true);  // nodes are dropped on others, not between them
}

QTreeWidgetItem* AssetTree::MakeItem(const AssetNode& node) const {
  auto* const item = new AssetTreeItem;
  item->asset = node.data;
  const QString text = ToQt(node.text).simplified();  // comments may have several lines
  item->setText(0, text);
  // The tag keeps a long text on one line but makes the tip rich text, so characters such as < and
  // & in a name have to be escaped.
  item->setToolTip(0, "<nobr>" + text.toHtmlEscaped() + "</nobr>");
  // at() throws for an image without an entry in kIcons, so a new AssetImage needs an icon in the
  // constructor.
  item->setIcon(0, icons_.at(node.image));
  if (MarksCurrentAsset(node.image)) {
    item->setFont(0, Theme::Font(Theme::kTextSize, QFont::DemiBold));
  }
  for (const AssetNode& child : node.children) item->addChild(MakeItem(child));
  return item;
}

// Notes the state of the old subtree, deletes it, puts the new one in its place and applies the
// state again by kind and index. Since an index is a position, state stays with the place: when
// the take at 1 goes, the one that was at 2 moves there and is shown open and current in its
// stead.
void AssetTree::ShowNode(const AssetNode& node) {
  QTreeWidgetItem* const old = Find(node.data);
  const int scrolled = verticalScrollBar()->value();
  // Stays kNone when the current item lies outside this subtree or is a controller or hub; then no
  // item is made current below.
  AssetItemData caret;
  std::set<AssetItemData> open;
  VisitAssetItems(old, [&](QTreeWidgetItem& item) {
    if (item.childCount() > 0 && item.isExpanded()) open.insert(DataOf(item));
    if (&item != currentItem()) return;
    caret = DataOf(item);
    setCurrentItem(nullptr);  // or a neighbour would be chosen in its place
  });

  QTreeWidgetItem* const parent =
      old != nullptr && old->parent() != nullptr ? old->parent() : invisibleRootItem();
  const int place = old != nullptr ? parent->indexOfChild(old) : 0;
  // The destructor takes the item out of its parent, so parent and place have to be read before.
  delete old;
  QTreeWidgetItem* const item = MakeItem(node);
  parent->insertChild(place, item);

  scheduleDelayedItemsLayout();  // once for all that are opened now
  RestoreExpansion(*item, node, open);
  QTreeWidgetItem* const chosen = caret.kind != AssetKind::kNone ? Find(caret) : nullptr;
  if (chosen != nullptr) setCurrentItem(chosen);
  // The scroll bar needs its range for the new rows before it gets its old value, which would
  // otherwise be cut to a stale range. The value comes last because making an item current can
  // scroll too.
  executeDelayedItemsLayout();
  verticalScrollBar()->setValue(scrolled);
}

// Walks items and nodes side by side, which works because MakeItem adds the children in the nodes'
// order. The item must already be in the tree, as Qt ignores setExpanded on one without a view.
void AssetTree::RestoreExpansion(QTreeWidgetItem& item, const AssetNode& node,
                                 const std::set<AssetItemData>& open) {
  if (node.expanded || open.contains(node.data)) item.setExpanded(true);
  for (int i = 0; const AssetNode& child : node.children) {
    RestoreExpansion(*item.child(i++), child, open);
  }
}

QTreeWidgetItem* AssetTree::Find(AssetItemData data) const {
  QTreeWidgetItem* found = nullptr;
  VisitAssetItems(topLevelItem(0), [&](QTreeWidgetItem& item) {
    if (found == nullptr && DataOf(item) == data) found = &item;
  });
  return found;
}

AssetItemData AssetTree::DataOf(const QTreeWidgetItem& item) {
  return static_cast<const AssetTreeItem&>(item).asset;
}

std::vector<AssetItemData> AssetTree::GetSelection() const {
  std::vector<AssetItemData> selection;
  for (const QTreeWidgetItem* const item : selectedItems()) selection.push_back(DataOf(*item));
  return selection;
}

void AssetTree::Expand(AssetItemData data, bool expanded) {
  if (QTreeWidgetItem* const item = Find(data)) item->setExpanded(expanded);
}

void AssetTree::ExpandChildren(AssetItemData data, bool expanded) {
  QTreeWidgetItem* const parent = Find(data);
  if (parent == nullptr) return;
  for (int i = 0; i < parent->childCount(); ++i) parent->child(i)->setExpanded(expanded);
  // Opened children would stay hidden under a closed parent. When closing, the parent is left as
  // it is.
  if (expanded) parent->setExpanded(true);
}

bool AssetTree::viewportEvent(QEvent* event) {
  // The nodes' tips would hide the tree's own, which tells why it is disabled.
  if (event->type() == QEvent::ToolTip && !isEnabled()) return false;
  return QTreeWidget::viewportEvent(event);
}

// The files of a recording begin with its date, and only then say which take they are of.
void AssetTree::drawRow(QPainter* painter, const QStyleOptionViewItem& option,
                        const QModelIndex& index) const {
  // The option is const and meant for the other rows too, which keep eliding in the middle, so the
  // mode is changed on a copy.
  QStyleOptionViewItem row = option;
  switch (DataOf(*itemFromIndex(index)).kind) {
    case AssetKind::k2DTakeFile:
    case AssetKind::k3DTakeFile:
    case AssetKind::kGrayscaleTakeFile:
    case AssetKind::kSceneVideoFile:
      row.textElideMode = Qt::ElideLeft;
      break;
    default:
      break;
  }
  QTreeWidget::drawRow(painter, row, index);
}

void AssetTree::mouseDoubleClickEvent(QMouseEvent* event) {
  const QPoint at = event->position().toPoint();
  QTreeWidgetItem* const item = itemAt(at);
  // itemAt finds the item anywhere along its row, while visualItemRect leaves out the indentation.
  // A double click on the arrow thus goes to Qt and not to the callback.
  const bool is_on_label =
      item != nullptr && event->button() == Qt::LeftButton && visualItemRect(item).contains(at);
  if (is_on_label && on_double_click) {
    setCurrentItem(item);
    if (on_double_click(DataOf(*item))) return;
  }
  QTreeWidget::mouseDoubleClickEvent(event);
}

// --- Dragging ---

void AssetTree::startDrag(Qt::DropActions) {
  QTreeWidgetItem* const item = currentItem();
  if (item == nullptr || !may_drag || !may_drag(DataOf(*item))) return;
  // exec below returns when the drag is over, so dragged_ is set for just that time and is empty
  // again afterwards, also when the drag is cancelled.
  const QScopedValueRollback<std::optional<AssetItemData>> dragging(dragged_, DataOf(*item));
  const QRect label = visualItemRect(item);
  auto* const drag = new QDrag(this);
  drag->setMimeData(mimeData({item}));
  drag->setPixmap(viewport()->grab(label));
  // Keeps the picture where the label was grabbed: with the label at x = 40 and the cursor at 55,
  // the hot spot is at 15.
  drag->setHotSpot(viewport()->mapFromGlobal(QCursor::pos()) - label.topLeft());
  drag->exec(Qt::MoveAction);
}

// dragged_ is empty for a drag that began elsewhere, which is refused. accepts_drop is called
// without a check, so an owner that sets may_drag has to set it and on_drop as well.
bool AssetTree::IsAcceptedThere(const QDropEvent& event) const {
  const QTreeWidgetItem* const item = itemAt(event.position().toPoint());
  return dragged_ && item != nullptr && accepts_drop(*dragged_, DataOf(*item));
}

void AssetTree::dragEnterEvent(QDragEnterEvent* event) { event->setAccepted(dragged_.has_value()); }

void AssetTree::dragMoveEvent(QDragMoveEvent* event) {
  QTreeWidget::dragMoveEvent(event);  // scrolls at the edges, and marks the node
  // Comes after the base class, which answers by its own rules for items and would otherwise have
  // the last word.
  event->setAccepted(IsAcceptedThere(*event));
}

void AssetTree::dropEvent(QDropEvent* event) {
  event->setAccepted(IsAcceptedThere(*event));
  // The base class is not called, as it would move items, so its auto-scroll, state and drop mark
  // are ended here, for refused drops too.
  stopAutoScroll();
  setState(NoState);
  viewport()->update();
  if (!event->isAccepted()) return;
  // What follows may ask the user, for which the drag has to be over.
  QMetaObject::invokeMethod(
      this, [this, dragged = *dragged_] { on_drop(dragged); }, Qt::QueuedConnection);
}

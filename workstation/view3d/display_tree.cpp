/*
 * Shows groups of lines with check boxes and swatches, and turns what Qt reports about them into
 * the three callbacks. A tick or a left click is first copied into a Line and then queued through
 * Later, so the handler runs when the tree has finished with the event and may rebuild it.
 * Rebuilding makes the items anew; what was open comes from a map by the group's name, which the
 * expand and collapse signals keep up to date.
 */
#include "workstation/view3d/display_tree.h"

#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QTreeWidgetItemIterator>
#include <algorithm>

#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

namespace {

// The text is copied, so a Line can outlive the item it was read from.
DisplayTree::Line LineOf(const QTreeWidgetItem& item) {
  return {item.data(0, Qt::UserRole).toInt(), item.text(0).toStdString(), item.parent() == nullptr};
}

QIcon MakeSwatch(const QColor& colour) {
  QIcon icon;
  // The painter works in logical units, so the same frame serves both pixel densities.
  for (const int scale : {1, 2}) {
    QPixmap pixels(QSize(Theme::kIconSize, Theme::kIconSize) * scale);
    pixels.setDevicePixelRatio(scale);
    pixels.fill(Qt::transparent);
    const QRect frame = QRect(0, 0, Theme::kIconSize, Theme::kIconSize).adjusted(1, 1, -1, -1);
    QPainter painter(&pixels);
    painter.fillRect(frame, Theme::kDisabled);
    painter.fillRect(frame.adjusted(1, 1, -1, -1), colour);
    painter.end();
    icon.addPixmap(pixels);
    icon.addPixmap(pixels, QIcon::Selected);  // or the selection would tint it
  }
  return icon;
}

}  // namespace

DisplayTree::DisplayTree() {
  setHeaderHidden(true);
  setIconSize({Theme::kIconSize, Theme::kIconSize});
  setExpandsOnDoubleClick(false);
  connect(this, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* item) {
    // The item is read now, since it may be deleted before the queued call runs.
    Later([this, line = LineOf(*item), checked = item->checkState(0) == Qt::Checked] {
      on_checked(line, checked);
    });
  });
  for (const auto& [signal, open] : {std::pair(&QTreeWidget::itemExpanded, true),
                                     std::pair(&QTreeWidget::itemCollapsed, false)}) {
    connect(this, signal, this,
            [this, open](QTreeWidgetItem* item) { open_[LineOf(*item).text] = open; });
  }
}

void DisplayTree::Rebuild(const std::function<void()>& add_groups) {
  // Read before clear(), which empties the tree and with it the range of the scroll bar.
  const int scrolled = verticalScrollBar()->value();
  clear();
  add_groups();
  // Qt puts the layout off; without this the bar would still have its old range and cut the value
  // down.
  executeDelayedItemsLayout();
  verticalScrollBar()->setValue(scrolled);
}

void DisplayTree::AddGroup(int group, const TreeItems& items, bool checked) {
  if (items.name.empty()) return;
  // State is set while the item belongs to no tree, so building a group raises no itemChanged.
  const auto make = [group](const std::string& text, bool on) {
    auto* const item = new QTreeWidgetItem({ToQt(text)});
    item->setData(0, Qt::UserRole, group);
    item->setCheckState(0, on ? Qt::Checked : Qt::Unchecked);
    return item;
  };
  QTreeWidgetItem* const root = make(items.name, checked);
  for (const TreeItems::Part& part : items.parts) root->addChild(make(part.text, part.checked));
  addTopLevelItem(root);
  // An item can be expanded only once it is in the tree. try_emplace keeps a state that is there
  // already, so items.expanded counts just the first time a name is seen.
  root->setExpanded(open_.try_emplace(items.name, items.expanded).first->second);
}

void DisplayTree::ShowChecks(int group, const TreeItems& items) {
  // setCheckState would raise itemChanged and be taken for a tick by the user. The root's own tick
  // is left as it is.
  const QSignalBlocker not_a_check(this);
  for (int i = 0; i < topLevelItemCount(); ++i) {
    QTreeWidgetItem* const root = topLevelItem(i);
    if (LineOf(*root).group != group) continue;
    for (int child = 0; child < root->childCount(); ++child) {
      QTreeWidgetItem& line = *root->child(child);
      const auto part = std::ranges::find(items.parts, LineOf(line).text, &TreeItems::Part::text);
      if (part != items.parts.end()) {
        line.setCheckState(0, part->checked ? Qt::Checked : Qt::Unchecked);
      }
    }
  }
}

void DisplayTree::PaintSwatches(const std::function<QColor(const Line&)>& colour_of) {
  // A new icon raises itemChanged as well.
  const QSignalBlocker not_a_check(this);
  for (QTreeWidgetItemIterator item(this); *item != nullptr; ++item) {
    (*item)->setIcon(0, MakeSwatch(colour_of(LineOf(**item))));
  }
}

void DisplayTree::mouseReleaseEvent(QMouseEvent* event) {
  // The base class goes first, as it handles the check box and the selection.
  QTreeWidget::mouseReleaseEvent(event);
  const QPoint at = event->position().toPoint();
  const QTreeWidgetItem* const item = itemAt(at);
  if (event->button() != Qt::LeftButton || item == nullptr || item != currentItem()) return;

  QStyleOptionViewItem option;
  initViewItemOption(&option);
  // The style is asked where it puts the swatch, so the option must describe the line as it is
  // drawn: check box, icon and text.
  option.rect = visualItemRect(item);
  option.features |= QStyleOptionViewItem::HasCheckIndicator | QStyleOptionViewItem::HasDecoration |
                     QStyleOptionViewItem::HasDisplay;
  option.text = item->text(0);
  const QRect swatch = style()->subElementRect(QStyle::SE_ItemViewItemDecoration, &option, this);
  // Left of the swatch lie the check box and the indent, which are no click on the line.
  if (at.x() < swatch.left()) return;
  // QRect::right() is the last column inside the swatch, hence <=.
  Later([this, line = LineOf(*item), on_swatch = at.x() <= swatch.right()] {
    (on_swatch ? on_swatch_clicked : on_text_clicked)(line);
  });
}

void DisplayTree::Later(std::function<void()> work) {
  // With the tree as context, Qt drops calls that are still waiting when it is destroyed.
  QMetaObject::invokeMethod(
      this, [work = std::move(work)] { RunGuarded(work); }, Qt::QueuedConnection);
}

/*
 * Shows rows of captions and values in a tree and lets the user edit the selected one. Tree
 * handles mouse, keys and row backgrounds, PropertyDelegate draws the cells, and PropertyGrid
 * rebuilds the rows and sends the signals. A change of the current row, or of its data, leads to
 * FollowSelection, which keeps, opens or closes the single PropertyEditor. CloseEditor drops typed
 * text, so Store has to come first where that text should count. The editor must also be closed
 * before its row is deleted.
 */
#include "workstation/ui/controls/property_grid.h"

#include <QApplication>
#include <QBoxLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QTreeWidget>
#include <algorithm>
#include <map>

#include "workstation/ui/controls/property_editor.h"
#include "workstation/ui/icons.h"
#include "workstation/ui/widgets.h"

namespace {

using PropertyKind = PropertyItem::Kind;

constexpr int kPropertyRowHeight = Theme::kControlHeight - 2;

// Lists the rows from top to bottom, parents before their children, hidden and collapsed ones
// included. It is a copy of the pointers, valid until rows are removed.
std::vector<PropertyItem*> AllProperties(QTreeWidget* tree) {
  std::vector<PropertyItem*> rows;
  for (QTreeWidgetItemIterator row(tree); *row != nullptr; ++row) {
    rows.push_back(static_cast<PropertyItem*>(*row));
  }
  return rows;
}

// Joins the captions from the top down, as in "/Lens/Rate". Each path begins with a slash, so the
// empty path of a null row equals no row's path. Rows with equal captions under one parent share a
// path.
QString PathOfProperty(const QTreeWidgetItem* row) {
  if (row == nullptr) return {};
  return PathOfProperty(row->parent()) + '/' + row->text(PropertyItem::kCaptionColumn);
}

// Of a button or a check box, in its cell.
QRect PropertyControlArea(const PropertyItem& row, const QRect& cell, const QFontMetrics& metrics) {
  if (row.GetKind() == PropertyKind::kCheck) {
    const int top = cell.top() + (cell.height() - Theme::kIconSize) / 2;
    return {cell.left() + Theme::kControlGap, top, Theme::kIconSize, Theme::kIconSize};
  }
  QRect area = cell.adjusted(Theme::kStep, 2, 0, -2);
  area.setWidth(metrics.horizontalAdvance(row.GetText()) + 2 * Theme::kPanelMargin);
  // Clipped to the cell, so that a button with a long text neither draws nor takes clicks beyond
  // it.
  return area & cell;
}

// Draws the rows' contents; the tree has drawn their ground.
class PropertyDelegate : public QStyledItemDelegate {
 public:
  explicit PropertyDelegate(QTreeWidget* tree) : QStyledItemDelegate(tree), tree_(tree) {}

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override {
    return {0, kPropertyRowHeight};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    const auto& row = *static_cast<PropertyItem*>(tree_->itemFromIndex(index));
    painter->save();
    index.column() == PropertyItem::kCaptionColumn ? DrawCaption(*painter, option.rect, row)
                                                   : DrawValue(*painter, option.rect, row);
    painter->restore();
  }

 private:
  static void DrawText(QPainter& painter, const QRect& area, const QString& text) {
    painter.drawText(area, Qt::AlignVCenter,
                     painter.fontMetrics().elidedText(text, Qt::ElideRight, area.width()));
  }

  void DrawCaption(QPainter& painter, const QRect& cell, const PropertyItem& row) const {
    const bool is_category = row.GetKind() == PropertyKind::kCategory;
    if (is_category) painter.setFont(Theme::Font(Theme::kTextSize, QFont::DemiBold));
    painter.setPen(row.isSelected()                     ? Theme::kOnAccent
                   : row.IsDim() || !tree_->isEnabled() ? Theme::kDisabled
                   : is_category                        ? Theme::kText
                                                        : Theme::kDim);
    DrawText(painter, cell.adjusted(2, 0, -2, 0), row.GetCaption());
  }

  void DrawValue(QPainter& painter, const QRect& cell, const PropertyItem& row) const {
    // This line, one pixel wide at the left edge of each value cell, is the visible divider.
    painter.fillRect(QRect(cell.topLeft(), QSize(1, cell.height())), Theme::kRaised);
    // A text that is only shown is a reading, not a setting that is locked.
    const bool is_locked = row.IsReadOnly() && row.GetKind() != PropertyKind::kText;
    painter.setPen(row.isSelected()                     ? Theme::kOnAccent
                   : row.IsDim() || !tree_->isEnabled() ? Theme::kDisabled
                   : is_locked                          ? Theme::kDim
                                                        : Theme::kText);
    const QRect control = PropertyControlArea(row, cell, painter.fontMetrics());
    if (row.GetKind() == PropertyKind::kCheck) {
      QStyleOptionButton box;
      box.rect = control;
      box.state = row.GetValue() != 0 ? QStyle::State_On : QStyle::State_Off;
      box.state.setFlag(QStyle::State_Enabled, tree_->isEnabled() && !row.IsReadOnly());
      tree_->style()->drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, &painter);
    } else if (row.GetKind() == PropertyKind::kButton) {
      // The text needs the pen chosen above, which the button's borderless body replaces for a
      // moment.
      const QPen pen = painter.pen();
      painter.setRenderHint(QPainter::Antialiasing);
      painter.setPen(Qt::NoPen);
      painter.setBrush(Theme::kButton);
      painter.drawRoundedRect(control, Theme::kCorner, Theme::kCorner);
      painter.setPen(pen);
      painter.drawText(control, Qt::AlignCenter, row.GetText());
    } else {
      // A spin's text ends where the editor's field ends, leaving the room of the gap and the
      // arrows.
      const int free = row.GetKind() == PropertyKind::kSpin ? CCustomItemSpin::kFreeWidth : 2;
      const QRect area = cell.adjusted(Theme::kControlGap, 0, -free, 0);
      // What the user can't edit may change while they look.
      const bool counts =
          row.IsReadOnly() && FiguresWidth(painter.font(), row.GetText()) <= area.width();
      // DrawFigures gets only texts that fit by FiguresWidth; a wider one is elided by DrawText.
      counts ? DrawFigures(painter, area, Qt::AlignVCenter, row.GetText())
             : DrawText(painter, area, row.GetText());
    }
  }

  QTreeWidget* const tree_;
};

}  // namespace

// Owns the selection, the divider and the editor of the selected row. All its items must be
// PropertyItems, since they are cast without a check.
class PropertyGrid::Tree : public QTreeWidget {
 public:
  explicit Tree(PropertyGrid& grid) : grid_(grid) {
    setColumnCount(2);
    setHeaderHidden(true);
    header()->setMinimumSectionSize(0);
    setIndentation(Theme::kIconSize);
    setUniformRowHeights(true);
    setEditTriggers(NoEditTriggers);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setMouseTracking(true);
    setItemDelegate(new PropertyDelegate(this));
    // The selected row's colour depends on whether the tree or its editor has the focus, so it is
    // drawn again whenever the focus moves.
    connect(qApp, &QApplication::focusChanged, viewport(), qOverload<>(&QWidget::update));
    connect(this, &QTreeWidget::currentItemChanged, this, [this] { FollowSelection(); });
    connect(this, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* row) {
      // One row with a description is enough to show the label; only Rebuild hides it again.
      if (!static_cast<PropertyItem*>(row)->GetDescription().isEmpty()) grid_.description_->show();
      // The selected row may have got a new value or become read-only, so its editor is reloaded
      // or closed.
      if (row == currentItem()) FollowSelection();
    });
  }

  PropertyItem* GetSelected() const { return static_cast<PropertyItem*>(currentItem()); }

  void Store() {
    if (editor_ != nullptr) editor_->Commit();
  }

  // The order matters. editor_ is emptied first, so that calls coming back during the rest find no
  // editor. The row is read before LetGo clears it, and LetGo comes before setFocus, because a
  // field that loses the focus commits and would otherwise still write its text to the row.
  void CloseEditor() {
    if (editor_ == nullptr) return;
    PropertyEditor* const editor = std::exchange(editor_, nullptr);
    PropertyItem* const row = editor->GetRow();
    editor->LetGo();
    if (editor->hasFocus()) setFocus();
    // Hidden at once, as the view deletes a removed item widget only later, from the event loop.
    editor->hide();
    removeItemWidget(row, PropertyItem::kValueColumn);
  }

  void SetDivider(double share) {
    if (!divider_was_dragged_) divider_ = share;
    PlaceDivider();
  }

 private:
  void FollowSelection() {
    PropertyItem* const row = GetSelected();
    const bool is_edited = row != nullptr && PropertyEditor::IsNeededFor(*row);
    grid_.ShowDescription();
    // The same editor stays while its row changes, so typed text, cursor and focus survive a live
    // update.
    if (is_edited && editor_ != nullptr && editor_->GetRow() == row) return editor_->Load();
    CloseEditor();
    if (!is_edited) return;
    editor_ = new PropertyEditor(*row, this);
    connect(editor_, &PropertyEditor::ValueChanged, &grid_, &PropertyGrid::ValueChanged);
    connect(editor_, &PropertyEditor::EditChanged, &grid_, &PropertyGrid::EditChanged);
    setItemWidget(row, PropertyItem::kValueColumn, editor_);
  }

  // What Enter, Space and a click on its value do to the selected row.
  void Activate() {
    PropertyItem* const row = GetSelected();
    // A row with an editor isn't changed here; the user only starts to edit it. Without one, a row
    // that isn't read-only is a check, a button or a category.
    if (editor_ != nullptr) return editor_->Begin();
    if (row == nullptr || row->IsReadOnly()) return;
    if (row->GetKind() == PropertyKind::kCheck) {
      // Turns 0 into 1 and anything else into 0. The signal is the last step, since its handler
      // may rebuild the grid and delete the row.
      Q_EMIT grid_.ValueChanged(&row->SetValue(row->GetValue() == 0));
    } else if (row->GetKind() == PropertyKind::kButton) {
      Q_EMIT grid_.ButtonPressed(row);
    } else {
      row->SetExpanded(!row->isExpanded());
    }
  }

  void keyPressEvent(QKeyEvent* event) override {
    const int key = event->key();
    if (key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_F2 ||
        key == Qt::Key_Space) {
      return Activate();
    }
    const bool is_letter = !event->text().isEmpty() && event->text().front().isPrint() &&
                           !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier));
    // Hands the letter to the editor as its first text; QTreeWidget would use it to search for a
    // row.
    if (is_letter && editor_ != nullptr) return editor_->Begin(event->text());
    QTreeWidget::keyPressEvent(event);
  }

  // --- The mouse ---

  bool IsOnDivider(const QMouseEvent& event) const {
    return std::abs(event.position().x() - columnWidth(0)) < Theme::kStep;
  }

  // The divider is kept as a share and the width worked out anew: 0.5 of a viewport 400 pixels
  // wide gives 200.
  void PlaceDivider() { setColumnWidth(0, qRound(divider_ * viewport()->width())); }

  void resizeEvent(QResizeEvent* event) override {
    QTreeWidget::resizeEvent(event);
    PlaceDivider();
  }

  void mousePressEvent(QMouseEvent* event) override {
    // Must come before the selection moves, because closing the editor drops what isn't committed.
    Store();
    const bool is_left = event->button() == Qt::LeftButton;
    drags_divider_ = is_left && IsOnDivider(*event);
    if (!drags_divider_) QTreeWidget::mousePressEvent(event);
    // Asked after the base class has moved the selection, since IsOnValue looks at the selected
    // row. One click can thus both select a row and act on its value.
    presses_value_ = is_left && !drags_divider_ && IsOnValue(event->pos());
  }

  // A list that opened with the press would close again here.
  void mouseReleaseEvent(QMouseEvent* event) override {
    QTreeWidget::mouseReleaseEvent(event);
    // Acts only if the button is also released on the value; leaving it before the release cancels
    // the click.
    if (std::exchange(presses_value_, false) && IsOnValue(event->pos())) Activate();
  }

  bool IsOnValue(QPoint point) const {
    const PropertyItem* const row = GetSelected();
    if (row == nullptr || row->GetKind() == PropertyKind::kCategory) return false;
    const QRect cell = visualRect(indexFromItem(row, PropertyItem::kValueColumn));
    // With an editor the whole cell counts, otherwise only the box or button that is drawn in it.
    return (editor_ != nullptr ? cell : PropertyControlArea(*row, cell, fontMetrics()))
        .contains(point);
  }

  void mouseDoubleClickEvent(QMouseEvent* event) override {
    // Qt sends this in place of the second press, so two quick clicks on a check turn it twice.
    IsOnValue(event->pos()) ? mousePressEvent(event) : QTreeWidget::mouseDoubleClickEvent(event);
  }

  void mouseMoveEvent(QMouseEvent* event) override {
    // Ends a drag once the left button is up. The release itself doesn't clear the flag.
    drags_divider_ &= event->buttons().testFlag(Qt::LeftButton);
    viewport()->setCursor(drags_divider_ || IsOnDivider(*event) ? Qt::SplitHCursor
                                                                : Qt::ArrowCursor);
    if (!drags_divider_) return;
    divider_was_dragged_ = true;
    // Neither column can be dragged below 15 percent: at 400 pixels the divider stays between 60
    // and 340.
    divider_ = std::clamp(event->position().x() / viewport()->width(), 0.15, 0.85);
    PlaceDivider();
  }

  // --- Drawing ---

  void drawRow(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
    // Replaces the base class's drawing, branches included. The ground goes first and spans the
    // full width, the indentation too; cells and arrow are drawn over it.
    const auto& row = *static_cast<PropertyItem*>(itemFromIndex(index));
    const QRect line(0, option.rect.top(), viewport()->width(), option.rect.height());
    if (row.isSelected()) {
      // While the user types, the focus is in the editor, and the row must still look active.
      const bool has_focus = hasFocus() || (editor_ != nullptr && editor_->hasFocus());
      painter->fillRect(line, has_focus ? Theme::kAccent : Theme::kLine);
    } else if (row.GetKind() == PropertyKind::kCategory) {
      painter->fillRect(line, Theme::kRaised);
    }
    QStyleOptionViewItem cell = option;
    // A spanned row, as a category is, has no value cell to draw.
    const int columns = row.isFirstColumnSpanned() ? 1 : 2;
    for (int column = 0; column < columns; ++column) {
      const QModelIndex part = index.siblingAtColumn(column);
      cell.rect = visualRect(part);
      itemDelegate()->paint(painter, cell, part);
    }
    if (row.childCount() == 0) return;
    // The first cell begins after the indentation, so the arrow goes into the step just left of
    // it.
    const int left = visualRect(index.siblingAtColumn(0)).left() - indentation();
    (row.isExpanded() ? expanded_ : collapsed_)
        .paint(painter,
               QRect(left, line.top(), indentation(), line.height()).adjusted(4, 0, -2, 0));
  }

  PropertyGrid& grid_;
  const QIcon expanded_ = ThemeIcon("chevron-down");
  const QIcon collapsed_ = ThemeIcon("chevron-right");
  QPointer<PropertyEditor> editor_;  // of the selected row
  double divider_ = 0.5;
  bool divider_was_dragged_ = false;
  bool drags_divider_ = false;
  bool presses_value_ = false;
};

PropertyGrid::PropertyGrid(QWidget* parent)
    : QWidget(parent), tree_(new Tree(*this)), description_(MakeLabel({}, Theme::Role::kDim)) {
  auto* const layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(Theme::kControlGap);
  layout->addWidget(tree_, 1);
  layout->addWidget(description_);
  description_->setObjectName("description");
  description_->setWordWrap(true);
  description_->setAlignment(Qt::AlignTop);
  description_->setMinimumHeight(2 * fontMetrics().lineSpacing());
  description_->hide();
  setFocusProxy(tree_);
}

PropertyGrid::~PropertyGrid() {
  // The base class deletes the tree after this class's members have ended. Closing the editor and
  // blocking the signals keeps the tree's handlers from reaching into the grid by then.
  tree_->CloseEditor();
  tree_->blockSignals(true);
}

// Old rows are matched to new ones by path, as the items themselves are deleted. Where rows share
// a path, the last one's state is applied to all of them, and the last match ends up selected.
void PropertyGrid::Rebuild(const std::function<void()>& fill) {
  std::map<QString, bool> was_expanded;
  for (const PropertyItem* const row : AllProperties(tree_)) {
    was_expanded[PathOfProperty(row)] = row->isExpanded();
  }
  const QString selected = PathOfProperty(GetSelected());
  const int scrolled = tree_->verticalScrollBar()->value();

  // Goes before clear, because the editor and its removal need the row alive.
  tree_->CloseEditor();
  tree_->clear();
  description_->hide();
  fill();

  for (PropertyItem* const row : AllProperties(tree_)) {
    const QString path = PathOfProperty(row);
    // A row with a new path keeps the state that fill gave it.
    if (was_expanded.contains(path)) row->SetExpanded(was_expanded[path]);
    if (path != selected) continue;
    tree_->setAutoScroll(false);  // which would also expand the rows above it
    Select(row);
    tree_->setAutoScroll(true);
  }
  // The scroll bar's range has to fit the new rows before its value is set, or the value could be
  // cut to an outdated range.
  tree_->doItemsLayout();
  tree_->verticalScrollBar()->setValue(scrolled);
}

PropertyItem& PropertyGrid::AddCategory(const QString& caption) {
  auto* const category = new PropertyItem(PropertyKind::kCategory, caption);
  tree_->addTopLevelItem(category);
  // Takes effect only on an item that is already in the tree, hence after addTopLevelItem.
  category->setFirstColumnSpanned(true);
  return category->SetExpanded();
}

PropertyItem* PropertyGrid::Find(const QString& caption) const {
  for (PropertyItem* const row : AllProperties(tree_)) {
    // The slash makes whole captions match: "Matrix/3" finds "/Matrix/3" but not "/Matrix/13", and
    // a top-level "/Lens" is found as well.
    if (PathOfProperty(row).endsWith('/' + caption)) return row;
  }
  return nullptr;
}

PropertyItem* PropertyGrid::GetSelected() const { return tree_->GetSelected(); }

void PropertyGrid::Select(PropertyItem* row) { tree_->setCurrentItem(row); }

void PropertyGrid::Load() {
  for (PropertyItem* const row : AllProperties(tree_)) row->Load();
}

void PropertyGrid::Store() { tree_->Store(); }

void PropertyGrid::SetDivider(double share) { tree_->SetDivider(share); }

void PropertyGrid::SetHeightInRows(int rows) {
  // The style must be applied before frameWidth is read. The frame counts twice, for top and
  // bottom.
  tree_->ensurePolished();
  tree_->setFixedHeight(rows * kPropertyRowHeight + 2 * tree_->frameWidth());
}

void PropertyGrid::ShowDescription() {
  const PropertyItem* const row = GetSelected();
  description_->setText(row != nullptr ? row->GetDescription() : QString());
}

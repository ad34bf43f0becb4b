/*
 * Lets the user pick the mesh that a model is shown with. The model's mesh_id is the one record of
 * the choice: GetAttachedEntry turns it into a list row, and OnLoadPage sets the list by it. A
 * click goes the other way, through Choose and, for a file, Import, to Attach, which writes the
 * mesh into the model. Rows of the list and entries of polygons_ share one order, so a row serves
 * as the index.
 */
#include "workstation/wizards/shared/polygon_page.h"

#include <QListWidget>
#include <algorithm>
#include <utility>

#include "workstation/base/resources.h"
#include "workstation/tracking/meshes/mesh_reader.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/models/skeleton_object.h"

namespace {

// Stands in mesh_id for a mesh that comes from mesh_path; 0 stands for no mesh.
constexpr int32_t kMeshOfFile = -1;
constexpr QSize kPolygonPictureSize(80, 50);

QIcon LoadPolygonPicture(const std::string& name) {
  const std::string_view bytes = FindResource("polygons/" + name + ".png");
  QPixmap picture;
  // The bytes aren't copied here; they are needed just until loadFromData has decoded them.
  picture.loadFromData(QByteArray::fromRawData(bytes.data(), std::ssize(bytes)));
  QIcon icon(picture);
  icon.addPixmap(picture, QIcon::Selected);  // untinted
  return icon;
}

}  // namespace

PolygonPage::PolygonPage(int id, CWizardMainDlg& frame, Slot slot, int next_id, QString subtitle,
                         std::vector<Polygon> built_in)
    : ModelPage(id, frame, slot,
                {.next_id = next_id,
                 .step = "Polygon",
                 .title = "3D Polygon",
                 .subtitle = std::move(subtitle)}),
      polygons_(std::move(built_in)) {
  // "None" has to be entry 0, since GetAttachedEntry falls back to that index.
  polygons_.insert(polygons_.begin(), {"None", 0, "none"});
  polygons_.push_back({"Import File", kMeshOfFile, "import"});
}

void PolygonPage::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Heading("Polygon", 1468);
  rows.Note(1469, "Select a polygon to attach from below.");
  rows.Value(kChosenName, "Attached");
  auto* const list = rows.Add(kList, {}, new QListWidget, true);
  list->setAccessibleName("Polygons");
  list->setIconSize(kPolygonPictureSize);
  for (const Polygon& polygon : polygons_) {
    new QListWidgetItem(LoadPolygonPicture(polygon.picture), polygon.text, list);
  }
  // Queued, since the list must be done with a click before a dialog opens or it is set back.
  QObject::connect(list, &QListWidget::currentRowChanged, list,
                   rows.Edited([this, list] { Choose(list->currentRow()); }), Qt::QueuedConnection);
  // One file may take the place of another, although the list stays on its entry.
  QObject::connect(
      list, &QListWidget::pressed, list,
      [list, replace = rows.Edited([this] { Import(); }), this](const QModelIndex& entry) {
        // At the first click on "Import File" the model still has its former mesh, as Choose is
        // queued, so this returns and Choose does the import. On a further click the row doesn't
        // change, Choose isn't called, and the import starts from here.
        if (polygons_[entry.row()].mesh_id != kMeshOfFile || entry.row() != GetAttachedEntry())
          return;
        QTimer::singleShot(0, list, replace);
      });
}

void PolygonPage::OnEnterPage(bool) {
  ShowTake();
  GetModel()->SetPolygonEditMode(true);
}

void PolygonPage::OnLeavePage(bool) { GetModel()->SetPolygonEditMode(false); }

int PolygonPage::GetAttachedEntry() const {
  const int32_t mesh_id = GetModel() != nullptr ? GetModel()->mesh_id : 0;
  const auto attached = std::ranges::find(polygons_, mesh_id, &Polygon::mesh_id);
  // A mesh that isn't on offer here is shown as "None", though the model keeps it.
  return attached != polygons_.end() ? static_cast<int>(attached - polygons_.begin()) : 0;
}

void PolygonPage::OnLoadPage() {
  const int entry = GetAttachedEntry();
  // If this changes the row, the queued Choose finds it equal to the attached entry and does
  // nothing, so loading the page never attaches a mesh.
  Item<QListWidget>(kList)->setCurrentRow(entry);
  SetItemText(kChosenName, polygons_[entry].text);
}

void PolygonPage::Choose(int entry) {
  // A queued call can arrive after the page has been left, and the row is -1 when the list has no
  // current entry.
  if (frame_.GetCurrentPage() != this || entry < 0 || entry == GetAttachedEntry()) return;
  const int32_t mesh_id = polygons_[entry].mesh_id;
  mesh_id == kMeshOfFile ? Import() : Attach(mesh_id, {});
}

void PolygonPage::Import() {
  FileRequest request{.title = "Import", .filters = {{"DirectX Polygon (*.x)", {".x"}}}};
  if (!GetPrompt().ChooseFile(request)) return;
  // The former mesh stays until this one has proved readable.
  if (!RunGuarded([&] { ReadMeshFile(request.path); })) return;
  Attach(kMeshOfFile, request.path);
  // Attach resets the root bone's shape scale, so the fit has to come after it.
  GetModelObject()->FitMeshScale(1);
}

void PolygonPage::Attach(int32_t mesh_id, const std::string& path) {
  CSkeleton2& model = *GetModel();
  model.mesh_id = mesh_id;
  model.mesh_path = path;
  // The scale belonged to the former mesh and would distort the new one.
  model.GetRootBone()->ResetShapeScale();
  model.BumpReaders();
  GetModelObject()->Update();
}

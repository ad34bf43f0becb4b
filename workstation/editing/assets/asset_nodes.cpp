/*
 * Describes the asset tree as plain nodes, made from the document's present state without touching
 * any widget. DescribeAssets picks the function for one group, or for the project calls itself
 * once per group and hangs the results below one root. Each node that stands for something carries
 * its kind and index, by which menus and tree find the item again, so the indexes must be those of
 * the document and not positions among the children. EnumerateUsbControllers stands apart and
 * supplies names that a CameraListing can carry.
 */
#include "workstation/editing/assets/asset_nodes.h"

#include <QString>
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>

#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/document/items/data_item.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/ui/qt_text.h"

namespace {

// --- Cameras ---

std::string CameraLabel(const CCameraBase& camera, const CameraListing& listing) {
  return listing.full_names ? Format("Camera #%d - %s", camera.number, camera.name.c_str())
                            : Format("Camera #%d", camera.number);
}

// The node of the last hub on the path, which is made with whatever else is missing on the way.
AssetNode& FollowUsbPath(AssetNode& cameras, std::string_view path) {
  // What follows the last backslash is dropped: "A\B\C" leads to node B below A, and a path
  // without a backslash to the cameras' node itself.
  AssetNode* node = &cameras;
  for (size_t end; (end = path.find('\\')) != path.npos; path.remove_prefix(end + 1)) {
    const std::string name(path.substr(0, end));
    // Cameras on the same hub share its node, and a controller that is already listed is reused if
    // the path begins with exactly its name.
    const auto known = std::ranges::find(node->children, name, &AssetNode::text);
    // Adding a child may move its siblings, so a node reached here is good only until its parent
    // gets another child. The caller uses it at once.
    node = known != node->children.end()
               ? &*known
               : &node->children.emplace_back(AssetNode{name, AssetImage::kUsb});
    node->expanded = true;
  }
  return *node;
}

AssetNode DescribeCameras(const CameraListing& listing) {
  AssetNode cameras{"Cameras", AssetImage::kCamera, {AssetKind::kCameras}};
  for (const std::string& controller : listing.usb_controllers) {
    cameras.children.push_back({controller, AssetImage::kUsb});
  }
  // Kept aside until the end, so that it comes after the hubs that FollowUsbPath adds to the list.
  AssetNode absent{"Not Connected", AssetImage::kNotConnected, {}, true};
  // The index counts virtual cameras too, though they are skipped, because it is the document's
  // index that the node must carry. With a virtual camera at 0, the first node gets 1.
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
    if (camera->IsVirtual()) continue;
    const AssetItemData data{AssetKind::kCamera, i};
    // Only cameras of this type have their place on the USB path; the others go below "Not
    // Connected", with their ID in the label.
    if (camera->GetTypeCode() == SceneItemType::kLumoraCam) {
      FollowUsbPath(cameras, camera->usb_path)
          .children.push_back({CameraLabel(*camera, listing), AssetImage::kCamera, data});
    } else {
      absent.children.push_back(
          {Format("Camera #%d (%d)", camera->number, camera->GetId()), AssetImage::kCamera, data});
    }
  }
  cameras.children.push_back(std::move(absent));
  return cameras;
}

AssetNode DescribeSceneSource(const std::string& name, bool is_in_use, AssetItemData data) {
  return {name.empty() ? "untitled" : name,
          is_in_use ? AssetImage::kActiveSceneSource : AssetImage::kCamera, data};
}

// Takes the virtual cameras that DescribeCameras leaves out, then the video sources. Each of the
// two loops counts from 0, so it is the kind that tells equal indexes apart.
AssetNode DescribeSceneCameras(const CameraListing& listing) {
  AssetNode cameras{"Scene AV Cameras", AssetImage::kCamera, {AssetKind::kSceneCameras}};
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
    if (!camera->IsVirtual()) continue;
    cameras.children.push_back({CameraLabel(*camera, listing),
                                AssetImage::kActiveSceneSource,
                                {AssetKind::kSceneMarkerCamera, i}});
  }
  for (int i = 0; const auto source = DocGetSceneAVCamera(i); ++i) {
    const std::string name =
        source->IsOwnCameraSource() ? Format("Lumora (%d)", source->GetID()) : source->GetName();
    // The source in use is recognized by identity, not by name, since two may be called the same.
    cameras.children.push_back(DescribeSceneSource(name, source == DocGetCurrentSceneAVCamera(),
                                                   {AssetKind::kSceneVideoDevice, i}));
  }
  return cameras;
}

// --- Takes and models ---

struct ItemGroupLook {
  DataKind kind;
  const char* title;
  // The first two are the kinds of the group's node and of an item's; the last two belong to the
  // detail lines below an item.
  AssetKind group, item, file, comments;
  // Skeletons, rigid bodies and face templates have the same image twice, so the current one
  // doesn't stand out.
  AssetImage image, current_image;
};

constexpr ItemGroupLook kItemGroupLooks[] = {
    {DataKind::k2DTake, "Takes - 2D Data", AssetKind::k2DTakes, AssetKind::k2DTake,
     AssetKind::k2DTakeFile, AssetKind::k2DTakeComments, AssetImage::k2DTake,
     AssetImage::kCurrent2DTake},
    {DataKind::k3DTake, "Takes - Trajectories", AssetKind::k3DTakes, AssetKind::k3DTake,
     AssetKind::k3DTakeFile, AssetKind::k3DTakeComments, AssetImage::k3DTake,
     AssetImage::kCurrent3DTake},
    {DataKind::kSkeleton, "Skeletons", AssetKind::kSkeletons, AssetKind::kSkeleton,
     AssetKind::kSkeletonFile, AssetKind::kSkeletonComments, AssetImage::kSkeleton,
     AssetImage::kSkeleton},
    {DataKind::kRigidBody, "Rigid Bodies", AssetKind::kRigidBodies, AssetKind::kRigidBody,
     AssetKind::kRigidBodyFile, AssetKind::kRigidBodyComments, AssetImage::kRigidBody,
     AssetImage::kRigidBody},
    {DataKind::kFaceTemplate, "Face Templates", AssetKind::kFaceTemplates, AssetKind::kFaceTemplate,
     AssetKind::kFaceTemplateFile, AssetKind::kFaceTemplateComments, AssetImage::kFaceTemplate,
     AssetImage::kFaceTemplate},
    {DataKind::kGrayscaleTake, "Scene AV Files", AssetKind::kSceneFiles, AssetKind::kGrayscaleTake,
     AssetKind::kGrayscaleTakeFile, AssetKind::kGrayscaleTakeComments, AssetImage::kCamera,
     AssetImage::kActiveSceneSource},
};

// -1 while other data drives the playback.
int PlayedItemOf(DataKind kind) {
  // Only takes can rest. With -1 no index in the list matches, so none of them gets the image of
  // the current one.
  const bool rests = (kind == DataKind::k2DTake && !DocIs2DDataActive()) ||
                     (kind == DataKind::k3DTake && !DocIs3DDataActive());
  return rests ? -1 : CurrentDataItem(kind);
}

AssetNode DescribeItem(const ItemGroupLook& look, int index, bool is_current) {
  // Longer comments are cut to keep the line short. The cut is made in a QString, because cutting
  // the UTF-8 bytes could split a letter.
  constexpr int kCommentLetters = 50;
  const ItemTexts texts = GetItemTexts({look.kind, index});
  AssetNode item{texts.title.empty() ? "untitled" : texts.title,
                 is_current ? look.current_image : look.image,
                 {look.item, index}};
  // A path without an extension gets no line, and neither does an empty one: "takes/walk.pt3"
  // shows as "walk.pt3", "takes/walk" not at all.
  if (const std::filesystem::path file(texts.path); file.has_extension()) {
    item.children.push_back({file.filename(), AssetImage::kDetail, {look.file, index}});
  }
  if (!texts.comments.empty()) {
    item.children.push_back({ToQt(texts.comments).left(kCommentLetters).toStdString(),
                             AssetImage::kDetail,
                             {look.comments, index}});
  }
  return item;
}

AssetNode DescribeItems(const ItemGroupLook& look) {
  AssetNode group{look.title, look.image, {look.group}, true};
  const int current = PlayedItemOf(look.kind);
  for (const int index : ListDataItems(look.kind)) {
    group.children.push_back(DescribeItem(look, index, index == current));
  }
  // Greyscale takes share their group with the scene's video files, which follow them under a kind
  // and indexes of their own.
  if (look.kind != DataKind::kGrayscaleTake) return group;
  for (int i = 0; const auto file = DocGetSceneAVFile(i); ++i) {
    group.children.push_back(DescribeSceneSource(std::filesystem::path(file->GetName()).filename(),
                                                 file == DocGetCurrentSceneAVFile(),
                                                 {AssetKind::kSceneVideoFile, i}));
  }
  return group;
}

}  // namespace

// Whatever group has no branch or row of its own is taken for the project. kAssetGroups must
// therefore hold only groups that are answered before that point, or the recursion would not end.
AssetNode DescribeAssets(AssetGroup group, const CameraListing& cameras) {
  if (group == AssetGroup::kCameras) return DescribeCameras(cameras);
  if (group == AssetGroup::kSceneCameras) return DescribeSceneCameras(cameras);
  for (const ItemGroupLook& look : kItemGroupLooks) {
    if (AssetGroupOf(look.kind) == group) return DescribeItems(look);
  }
  AssetNode project{"Project " + GetItemTexts({DataKind::kProject}).title,
                    AssetImage::kProject,
                    {AssetKind::kProject},
                    true};
  for (const AssetGroup each : kAssetGroups) {
    project.children.push_back(DescribeAssets(each, cameras));
  }
  return project;
}

std::vector<std::string> EnumerateUsbControllers(const std::string& devices_folder) {
  constexpr std::string_view kRootHub = "usb";    // and the number of its bus
  constexpr std::string_view kHighSpeed = "480";  // Mbit/s
  // Sorted by number and without duplicates, so bus 2 comes before bus 10, whatever order the
  // folder is read in.
  std::set<int> buses;
  std::error_code error;
  // With the error code, a folder that can't be opened gives an empty list instead of an
  // exception.
  for (const auto& device : std::filesystem::directory_iterator(devices_folder, error)) {
    const std::string name = device.path().filename();
    if (!name.starts_with(kRootHub)) continue;
    std::string speed;
    // If the file can't be read, the text stays empty and the hub is passed over like one of
    // another speed.
    std::ifstream(device.path() / "speed") >> speed;
    const std::optional<int> bus = ParseInt(name.substr(kRootHub.size()));
    if (bus && speed == kHighSpeed) buses.insert(*bus);
  }
  std::vector<std::string> names;
  // The number is written in hexadecimal: "usb10" becomes "USB EHCI A".
  for (const int bus : buses) names.push_back(Format("USB EHCI %X", bus));
  return names;
}

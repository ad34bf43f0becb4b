#pragma once

#include <compare>
#include <string>
#include <vector>

#include "workstation/doors/host.h"

// What the assets tree shows of the document, without any window.

enum class AssetKind : int {
  kNone = 0,  // USB controllers and hubs, and "Not Connected"
  kProject = 10,
  kCameras = 21,
  kCamera = 23,
  k2DTakes = 31,
  k2DTake = 32,
  k2DTakeFile = 33,
  k2DTakeComments = 34,
  k3DTakes = 41,
  k3DTake = 42,
  k3DTakeFile = 43,
  k3DTakeComments = 44,
  kSkeletons = 51,
  kSkeleton = 52,
  kSkeletonFile = 53,
  kSkeletonComments = 54,
  kRigidBodies = 61,
  kRigidBody = 62,
  kRigidBodyFile = 63,
  kRigidBodyComments = 64,
  kFaceTemplates = 71,
  kFaceTemplate = 72,
  kFaceTemplateFile = 73,
  kFaceTemplateComments = 74,
  kSceneCameras = 80,
  kSceneVideoDevice = 81,
  kSceneMarkerCamera = 82,
  kSceneFiles = 90,
  kGrayscaleTakeFile = 92,
  kGrayscaleTake = 93,
  kGrayscaleTakeComments = 94,
  kSceneVideoFile = 95,
};

// What a node stands for: a place in the document's list of that kind, not an identity.
struct AssetItemData {
  AssetKind kind = AssetKind::kNone;
  int index = 0;

  auto operator<=>(const AssetItemData&) const = default;
};

enum class AssetImage : int {
  kProject = 0,
  kCamera = 1,
  k2DTake = 2,
  kCurrent2DTake = 3,
  k3DTake = 4,
  kCurrent3DTake = 5,
  kSkeleton = 6,
  kRigidBody = 7,
  kFaceTemplate = 8,
  kDetail = 9,  // an item's file or comments
  kUsb = 12,
  kNotConnected = 13,
  kActiveSceneSource = 15,
};

struct AssetNode {
  std::string text;
  AssetImage image;
  AssetItemData data = {};
  bool expanded = false;  // whatever the user has made of it
  std::vector<AssetNode> children = {};
};

// The children of the project's node, in their order.
inline constexpr AssetGroup kAssetGroups[] = {AssetGroup::kCameras,      AssetGroup::k2DTakes,
                                              AssetGroup::k3DTakes,      AssetGroup::kSkeletons,
                                              AssetGroup::kRigidBodies,  AssetGroup::kFaceTemplates,
                                              AssetGroup::kSceneCameras, AssetGroup::kSceneVideos};

struct CameraListing {
  std::vector<std::string> usb_controllers;
  bool full_names = false;
};

// The node of one of those groups, or of the whole project, with all that is below it.
AssetNode DescribeAssets(AssetGroup group, const CameraListing& cameras);

// The machine's USB 2.0 buses as the cameras' paths name them, "USB EHCI 1", by their numbers.
std::vector<std::string> EnumerateUsbControllers(
    const std::string& devices_folder = "/sys/bus/usb/devices");

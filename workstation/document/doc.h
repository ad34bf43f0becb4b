#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

class CArchive;
class CCameraBase;
class CModel;
class CModelSolver;

// The one current document, as every room may call it. Each function answers 0, null or nothing
// when there is no document. Cameras are shared, so that whoever holds one is safe when it is
// replaced.

std::shared_ptr<CCameraBase> DocFindCamera(int32_t id, bool active);
void DocAddCamera(std::shared_ptr<CCameraBase> camera);
int DocGetCameraCount();
std::shared_ptr<CCameraBase> DocGetCamera(int index);
// Makes the active cameras those of the current 2D stream's camera table.
void DocRebuildActiveCameras();
// The cameras and their calibration behind a 2D take. Reading keeps the present calibration when
// there is none.
void DocSerializeCameras(CArchive& archive);

// Periods of the synchronisation device's inputs in units of 10 ns.
void DocSetSyncInputPeriods(const std::array<uint32_t, 6>& periods);

int DocGetSkeletonCount();
CModel* DocGetSkeleton(int index);
CModel* DocFindSkeletonById(int32_t id);
CModelSolver* DocGetModelSolver();

void DocClearUndoEntries(int selector);
void DocSet2DDataActive(bool active);
void DocSet3DDataActive(bool active);
bool DocIs3DDataActive();

// The folder that takes without one in their name lie in: the project's, else the user's take
// folder.
std::string DocGetTakeFolder();

// What the document offers behind these functions. Everything has an empty default, so that a test
// implements only what it is about.
class DocumentAccess {
 public:
  virtual ~DocumentAccess() = default;
  virtual std::shared_ptr<CCameraBase> FindCamera(int32_t id, bool active);
  virtual void AddCamera(std::shared_ptr<CCameraBase> camera);
  virtual int GetCameraCount();
  virtual std::shared_ptr<CCameraBase> GetCamera(int index);
  virtual void RebuildActiveCameras();
  virtual void SerializeCameras(CArchive& archive);
  virtual void SetSyncInputPeriods(const std::array<uint32_t, 6>& periods);
  virtual int GetSkeletonCount();
  virtual CModel* GetSkeleton(int index);
  virtual CModel* FindSkeletonById(int32_t id);
  virtual CModelSolver* GetModelSolver();
  virtual void ClearUndoEntries(int selector);
  virtual void Set2DDataActive(bool active);
  virtual void Set3DDataActive(bool active);
  virtual bool Is3DDataActive();
  virtual std::string GetProjectFolder();
};

// Null when the document is gone.
void SetCurrentDocument(DocumentAccess* document);

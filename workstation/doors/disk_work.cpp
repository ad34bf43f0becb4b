/*
 * Hands disk work to the registered worker; without one, the caller itself waits for the work and
 * then calls `then`.
 */
#include "workstation/doors/disk_work.h"

#include "workstation/doors/host.h"

namespace {

DiskWorker* disk_worker = nullptr;

}  // namespace

void SetDiskWorker(DiskWorker* worker) { disk_worker = worker; }
bool HasDiskWorker() { return disk_worker != nullptr; }

void DoOnDisk(DiskWork work) {
  if (disk_worker != nullptr) return disk_worker->Do(std::move(work));
  // Without a sentence to show, the host's wait is skipped.
  if (work.what.empty()) {
    work.work();
  } else {
    GetHost().WaitForDisk(work.what, work.work, work.get_share);
  }
  work.then();
}

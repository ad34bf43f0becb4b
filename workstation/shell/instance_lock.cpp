#include "workstation/shell/instance_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFileInfo>
#include <QSysInfo>
#include <cerrno>
#include <utility>

#include "workstation/base/file_problem.h"
#include "workstation/base/log.h"

namespace {

// Line by line as QLockFile writes it, by which earlier programs know a process that is alive.
QByteArray OwnerInOldForm() {
  const QString program = QFileInfo("/proc/self/exe").symLinkTarget();
  return QByteArray::number(getpid()) + '\n' + QFileInfo(program).fileName().toUtf8() + '\n' +
         QSysInfo::machineHostName().toUtf8() + '\n' + QSysInfo::machineUniqueId() + '\n' +
         QSysInfo::bootUniqueId() + '\n';
}

// Whoever had the lock before us may have deleted the file.
bool IsInstanceFileAt(int descriptor, const std::string& path) {
  struct stat opened {};
  struct stat named {};
  return fstat(descriptor, &opened) == 0 && stat(path.c_str(), &named) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

}  // namespace

InstanceLock::InstanceLock(std::string path) : path_(std::move(path)) {
  while (!path_.empty() && !Lock()) close(std::exchange(descriptor_, -1));
}

// False when the file has gone and is to be made anew.
bool InstanceLock::Lock() {
  descriptor_ = open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (descriptor_ < 0 || flock(descriptor_, LOCK_EX | LOCK_NB) != 0) {
    may_run_ = errno != EWOULDBLOCK;
    if (may_run_)
      LogWarning("\"%s\" can't be locked: %s.", path_.c_str(), FileProblem(errno).c_str());
    if (descriptor_ >= 0) close(std::exchange(descriptor_, -1));
    return true;
  }
  if (!IsInstanceFileAt(descriptor_, path_)) return false;
  const QByteArray owner = OwnerInOldForm();
  const bool is_written = ftruncate(descriptor_, 0) == 0 &&
                          pwrite(descriptor_, owner.data(), owner.size(), 0) == owner.size();
  if (!is_written) LogWarning("\"%s\" can't be written.", path_.c_str());
  return true;
}

InstanceLock::~InstanceLock() {
  if (descriptor_ < 0) return;
  unlink(path_.c_str());  // earlier programs take an old file for a running program
  close(descriptor_);
}

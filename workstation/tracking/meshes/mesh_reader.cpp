/*
 * Gets meshes from the program's resources or from the disk. A built-in one is parsed right here,
 * while ReadMeshFile starts mesh-reader as a process of its own, collects its output through a
 * pipe until a deadline, and loads the mesh from that. The process belongs to a MeshReaderProcess,
 * whose destructor kills and reaps it however the reading ends. Failures leave as one sentence
 * that names the file.
 */
#include "workstation/tracking/meshes/mesh_reader.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <initializer_list>

#include "workstation/base/archive.h"
#include "workstation/base/resources.h"
#include "workstation/base/text.h"
#include "workstation/doors/stored_files.h"
#include "workstation/tracking/meshes/mesh_import.h"

namespace {

namespace fs = std::filesystem;

// In the folder "kinetra" beside this library, whoever has loaded it.
fs::path PathOfMeshReader() {
  // Any object of this library will do: dladdr finds the file that holds its address. Without one
  // the path stays empty, and starting the reader fails.
  static const char kInThisLibrary = 0;
  Dl_info library{};
  if (dladdr(&kInThisLibrary, &library) == 0) return {};
  return fs::path(library.dli_fname).parent_path() / "kinetra/mesh-reader";
}

// The running reader of one file. It doesn't outlive this object.
class MeshReaderProcess {
 public:
  explicit MeshReaderProcess(std::string mesh_path) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    output_ = ends[0];
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // The copy on standard output lacks O_CLOEXEC and so survives the start. Closing all from 3 on
    // must come after it.
    posix_spawn_file_actions_adddup2(&files, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    std::string program = PathOfMeshReader();
    char* const arguments[] = {program.data(), mesh_path.data(), nullptr};
    if (posix_spawn(&id_, program.c_str(), &files, nullptr, arguments, environ) != 0) id_ = -1;
    posix_spawn_file_actions_destroy(&files);
    // Else this process would hold the pipe open itself, and reading would meet no end.
    close(ends[1]);
  }
  ~MeshReaderProcess() {
    if (output_ >= 0) close(output_);
    if (!IsStarted()) return;
    // Until waitpid its number stays taken, so this can't hit another process, even if the reader
    // has long ended.
    kill(id_, SIGKILL);
    while (waitpid(id_, nullptr, 0) < 0 && errno == EINTR) continue;
  }
  MeshReaderProcess(const MeshReaderProcess&) = delete;
  MeshReaderProcess& operator=(const MeshReaderProcess&) = delete;

  bool IsStarted() const { return id_ > 0; }

  // All that it writes until it ends in whichever way; empty when it hasn't ended in time.
  std::optional<std::vector<uint8_t>> ReadOutput(std::chrono::milliseconds patience) {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point deadline = Clock::now() + patience;
    std::vector<uint8_t> bytes;
    std::vector<uint8_t> piece(1 << 16);
    while (true) {
      // Rounded up, or the last 0.4 ms would count as 0 and be lost.
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
      if (left.count() <= 0) return {};
      pollfd waiting{output_, POLLIN, 0};
      // After a timeout or a signal the deadline above decides.
      if (poll(&waiting, 1, static_cast<int>(left.count())) <= 0) continue;
      const ssize_t length = read(output_, piece.data(), piece.size());
      if (length < 0 && errno == EINTR) continue;
      // The end, or an error. What a crash cut short comes back like whole output; loading it must
      // tell them apart.
      if (length <= 0) return bytes;
      bytes.insert(bytes.end(), piece.begin(), piece.begin() + length);
    }
  }

 private:
  pid_t id_ = -1;
  int output_ = -1;
};

// Files may come from a system that divides folders by backslashes.
fs::path WithSlashes(std::string path) {
  std::ranges::replace(path, '\\', '/');
  return path;
}

std::optional<std::string> FirstThatIsAFile(std::initializer_list<fs::path> candidates) {
  std::error_code ignored;
  for (const fs::path& candidate : candidates) {
    // With an error code, a folder that can't be searched is no exception, just no file.
    if (fs::is_regular_file(candidate, ignored)) return fs::absolute(candidate, ignored);
  }
  return {};
}

[[noreturn]] void RefuseMeshFile(const std::string& path, const char* why) {
  throw ArchiveDataError(Format("The mesh \"%s\" %s.", path.c_str(), why));
}

}  // namespace

std::optional<MeshFile> ReadBuiltInMesh(int id) {
  return ImportMesh(FindResource(Format("meshes/%d.x", id)));
}

MeshFile ReadMeshFile(const std::string& path, std::chrono::milliseconds patience) {
  const std::optional<std::string> whole_path = FirstThatIsAFile({path});
  if (!whole_path) RefuseMeshFile(path, "wasn't found");
  // Lives to the end of this function, so a throw below ends the process, too.
  MeshReaderProcess reader(*whole_path);
  if (!reader.IsStarted()) RefuseMeshFile(path, "can't be read without the program mesh-reader");
  const std::optional<std::vector<uint8_t>> output = reader.ReadOutput(patience);
  if (!output) RefuseMeshFile(path, "takes too long to read");

  MeshFile file;
  try {
    CArchive archive{std::span<const uint8_t>(*output)};
    file.Serialize(archive);
  } catch (const ArchiveError&) {
    RefuseMeshFile(path, "is damaged, or no kind of mesh that Kinetra can read");
  }
  const fs::path folder = fs::path(*whole_path).parent_path();
  for (MeshMaterial& material : file.materials) {
    const fs::path name = WithSlashes(material.texture);
    // "C:\art\suit.ppm" is first sought as "C:/art/suit.ppm" below the mesh's folder, then as
    // "suit.ppm" in it. An empty name leads to the folder itself, which is no file, and so stays
    // empty.
    material.texture = FirstThatIsAFile({folder / name, folder / name.filename()}).value_or("");
  }
  return file;
}

std::optional<std::string> FindMeshFile(const std::string& stored_path,
                                        const std::string& model_path) {
  const std::string folder = fs::path(model_path).parent_path();
  auto found = FindStoredFile(stored_path, folder);
  // A bare name is relative to the working folder: "D:\m\Hero.x" is sought there as "Hero.x".
  if (!found) found = FirstThatIsAFile({WithSlashes(stored_path).filename()});
  return found ? found : LocateStoredFile(DataKind::kMesh, stored_path, folder);
}

// mesh-reader FILE: writes what a ".x" file holds to the standard output, as the archive of a
// MeshFile, and nothing when it can't. The workstation runs it for every mesh from the disk.

#include <sys/resource.h>

#include <cstdio>
#include <exception>

#include "workstation/base/archive.h"
#include "workstation/tracking/meshes/mesh_import.h"

// A forged count must not take the memory that a running capture needs. The sanitizers reserve far
// more than any such limit, and have one of their own.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
extern "C" const char* __asan_default_options() { return "max_allocation_size_mb=1024"; }
constexpr rlim_t kMostMemory = RLIM_INFINITY;
#else
constexpr rlim_t kMostMemory = rlim_t{2} << 30;
#endif
// Seconds; for the case that whoever waits for it is gone.
constexpr rlim_t kMostProcessorTime = 20;

static void Limit(int resource, rlim_t most) {
  const rlimit limit{most, most};
  setrlimit(resource, &limit);
}

int main(int count, char** arguments) try {
  if (count != 2) return 2;
  Limit(RLIMIT_DATA, kMostMemory);
  Limit(RLIMIT_CPU, kMostProcessorTime);
  Limit(RLIMIT_CORE, 0);

  CArchive input(arguments[1], CArchive::load);
  std::string bytes(input.Size(), '\0');
  input.ReadBytes(bytes.data(), bytes.size());
  std::optional<MeshFile> mesh = ImportMesh(bytes);
  if (!mesh) return 1;

  std::vector<uint8_t> result;
  CArchive output(&result);
  mesh->Serialize(output);
  output.Close();
  return std::fwrite(result.data(), 1, result.size(), stdout) == result.size() ? 0 : 1;
} catch (const std::exception&) {
  return 1;
}

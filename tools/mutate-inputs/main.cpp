// Feeds changed files, packets and requests to everything that reads bytes from outside.
#include <cstdio>

#include "tools/common/tool_main.h"
#include "tools/mutate-inputs/watched_run.h"

namespace {

constexpr const char* kUsage =
    "Feeds changed inputs to the program's readers and reports crashes, hangs and allocations far\n"
    "beyond an input's size. Needs a build with the address sanitizer.\n"
    "  --kind NAME    what to read; all kinds without it\n"
    "  --count N      so many inputs of each kind; 100000 without it\n"
    "  --seed N       other inputs than those of seed 1\n"
    "  --first N      begin with this input, to repeat a find\n"
    "  --save FILE    keep the last input\n"
    "  --help         show this text\n";

const std::vector<InputKind>& Kinds() {
  static const std::vector<InputKind> kinds = [] {
    std::vector<InputKind> all;
    AddDocumentKinds(all);
    AddFileKinds(all);
    AddDeviceKinds(all);
    AddStreamKinds(all);
    return all;
  }();
  return kinds;
}

struct Options {
  std::optional<std::string> kind;
  RunPlan plan;
};

Options ReadOptions(CommandLine& line) {
  std::vector<std::string> names;
  for (const InputKind& kind : Kinds()) names.push_back(kind.name);
  Options options{.kind = line.Choice("--kind", names), .plan = {}};
  RunPlan& plan = options.plan;
  plan.count = line.Integer("--count", 1).value_or(static_cast<int>(plan.count));
  plan.seed = line.Integer("--seed", 0).value_or(static_cast<int>(plan.seed));
  plan.first = line.Integer("--first", 0).value_or(static_cast<int>(plan.first));
  plan.save_path = line.File("--save");
  return options;
}

bool Run(const Options& options) {
  bool is_clean = true;
  for (const InputKind& kind : Kinds()) {
    if (options.kind && *options.kind != kind.name) continue;
    const RunResult result = RunWatched(kind, options.plan);
    const auto [refused, partly, whole] = result.reached;
    const auto read = static_cast<double>(refused + partly + whole) / 100;
    std::printf("%-12s %7.0f read in %.0f s: %2.0f%% whole, %2.0f%% partly; %llu found; ",
                kind.name.c_str(), read * 100, result.duration, static_cast<double>(whole) / read,
                static_cast<double>(partly) / read, static_cast<unsigned long long>(result.finds));
    std::printf("one takes up to %llu MB and %.2f s\n",
                static_cast<unsigned long long>(result.largest_growth >> 20), result.slowest);
    std::fflush(stdout);
    is_clean &= result.finds == 0;
  }
  return is_clean;
}

}  // namespace

int main(int argc, char** argv) { return RunTool(argc, argv, kUsage, ReadOptions, Run); }

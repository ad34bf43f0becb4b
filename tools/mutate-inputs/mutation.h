#pragma once

#include <cstdint>
#include <vector>

#include "tools/mutate-inputs/input_kind.h"

// The input of this number: one of the seeds with a few changes. The same for the same arguments.
InputBytes MakeInput(const std::vector<SeedGroup>& groups, uint64_t run_seed, uint64_t number);

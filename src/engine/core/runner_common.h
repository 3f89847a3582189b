// What several runners do alike.
#pragma once

#include "engine/core/runner.h"

namespace nyxe::engine {

// A table with everything but create, forward, release and create_alloc_workspace.
KelN_RunnerOps common_operations();

// Ties a net to its runner, its device and its memory. What fails is undone.
std::uint32_t connect(KelN_Net& net, const KelN_RunnerOps& runner, KelN_Device& device);
// The reverse. Also frees a workspace of the net's own.
std::uint32_t disconnect(KelN_Net& net);

// Whether the argument of a run asks for more than a plain one. Callers of other engines do that.
bool has_run_mode(std::uint64_t argument);

// Gives the net a workspace of its own. False when memory ran out.
bool allocate_workspace(KelN_Net& net);

} // namespace nyxe::engine

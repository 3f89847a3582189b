// Everything about a record that could make a run fail is refused before it starts.
#pragma once

#include "lumfa/lumfa.h"

namespace nyxe::lumfa {

// Returns false, with a line in the log, when the record is unusable. Fills in missing white levels.
bool lumfa_check(md& record);

bool has_lens_shading(const md& record);

} // namespace nyxe::lumfa

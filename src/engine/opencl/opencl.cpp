/*
 * Defines an operator family and a planner class, both value-initialised.
 */
#include "engine/core/catalogue.h"

namespace nyxe {

constinit const OperatorFamily kOpenClOperators{};

const KelN_MemPlannerClass kOpenClPlanner{};

} // namespace nyxe

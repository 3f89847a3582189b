// Networks that look for people cell by cell: each cell of a grid has a class and a mask of its own.
#pragma once

#include <cstddef>
#include <vector>

#include "partis/model.h"

namespace nyxe::partis {

// The cells whose masks show a person each, best first, at most 10.
std::vector<std::size_t> PARTIS_SelectInstances(const PARTIS_TensorDesc& grid, const float* class_scores,
                                                std::size_t mask_pixels, const float* masks);

} // namespace nyxe::partis

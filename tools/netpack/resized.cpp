/*
 * Computes the extents and the scale of each axis that a Resize gives. Both ways of asking are
 * first reduced to one scale per axis, where sizes take precedence over scales. A policy may then
 * replace these by a common scale, and the extents come last, from the final scales. Axes that are
 * not named keep scale 1 and so their extent.
 */
#include "netpack/resized.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <stdexcept>

namespace nyxe::tools {

Resized resized(const Dims& in, const Dims& axes, const Array* scales, const Array* sizes, const std::string& policy) {
    Resized result{in, std::vector<double>(in.size(), 1)};
    const Array* given = sizes != nullptr ? sizes : scales;
    Dims places = axes;
    if (places.empty()) {
        places.resize(in.size());
        std::iota(places.begin(), places.end(), 0);
    }
    if (given == nullptr || given->values.size() != places.size())
        throw std::runtime_error("a Resize has other sizes than its input has axes");
    for (std::size_t i = 0; i < places.size(); ++i) {
        std::int64_t& axis = places[i];
        axis += axis < 0 ? std::ssize(in) : 0;
        if (axis < 0 || axis >= std::ssize(in) || in[static_cast<std::size_t>(axis)] < 1)
            throw std::runtime_error("a Resize has sizes for an axis that its input lacks");
        const auto extent = static_cast<double>(in[static_cast<std::size_t>(axis)]);
        const double scale = sizes != nullptr ? given->values[i] / extent : given->values[i];
        // Written as a negation so that a NaN fails too.
        if (!(scale > 0 && scale * extent < 0x1p31)) throw std::runtime_error("a Resize leaves nothing, or too much");
        result.scales[static_cast<std::size_t>(axis)] = scale;
    }
    const bool keeps = sizes != nullptr && (policy == "not_larger" || policy == "not_smaller");
    if (keeps) { // one scale for all axes that it changes
        const auto at = [&](std::int64_t axis) { return result.scales[static_cast<std::size_t>(axis)]; };
        const auto [least, most] = std::minmax_element(places.begin(), places.end(),
                                                       [&](std::int64_t a, std::int64_t b) { return at(a) < at(b); });
        // An input of 100 by 200 with sizes 50 and 50 has scales 0.5 and 0.25: not_larger takes
        // 0.25 and gives 25 by 50, not_smaller takes 0.5 and gives 50 by 100.
        const double scale = at(policy == "not_larger" ? *least : *most);
        for (const std::int64_t axis : places) result.scales[static_cast<std::size_t>(axis)] = scale;
    }
    for (std::size_t i = 0; i < in.size(); ++i) {
        const double extent = static_cast<double>(in[i]) * result.scales[i];
        // Sizes went through a division, so they are rounded to the nearest. Scales round down, 3
        // * 1.5 to 4, with a little added so that 2.9999999 still gives 3.
        result.dims[i] = static_cast<std::int64_t>(std::floor(extent + (sizes != nullptr ? 0.5 : 1e-5)));
    }
    return result;
}

} // namespace nyxe::tools

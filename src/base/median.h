#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace nyxe {

// The value that this share of the others is smaller than. Reorders the values. 0 when there are none.
template <class T> T quantile(std::vector<T>& values, double share) {
    if (values.empty()) return 0;
    const auto place = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(values.size()));
    std::nth_element(values.begin(), place, values.end());
    return *place;
}

template <class T> T median(std::vector<T>& values) { return quantile(values, 0.5); }

} // namespace nyxe

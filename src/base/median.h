#pragma once

#include <algorithm>
#include <vector>

namespace nyxe {

// Reorders the values. 0 when there are none.
template <class T> T median(std::vector<T>& values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

} // namespace nyxe

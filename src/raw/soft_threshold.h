// What single-frame noise filters agree on: small differences are noise, large ones are picture.
#pragma once

namespace nyxe {

// The part of a difference beyond the threshold.
constexpr int soft_threshold(int difference, int threshold) {
    if (difference > threshold) return difference - threshold;
    if (difference < -threshold) return difference + threshold;
    return 0;
}

} // namespace nyxe

// The steps of one run, on a record that was checked.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "base/view.h"
#include "burst/merge.h"
#include "lumfa/lumfa.h"
#include "lumfa/report.h"

namespace nyxe::lumfa {

class Run {
public:
    Run(md& record, StepTimes& times);

    void operator()();

private:
    View<std::int16_t> implement();
    std::vector<burst::Frame> normalise() const;
    void merge(const std::vector<burst::Frame>& frames, StepTimes& parts) const;
    int luminance_bits() const;
    void denoise(View<std::int16_t> merged);
    void write_back(View<const std::int16_t> merged, View<std::uint16_t> out) const;
    View<std::uint16_t> cropped(std::size_t input) const;

    md& record_;
    StepTimes& times_;
    bool plain_;
    __tag_rect crop_;    // what is merged
    std::int32_t bayer_; // of the crop, as all that follows by position
    std::array<int, 4> black_, white_;
    std::array<float, 4> stretch_; // from black..white of the frame to the full 14 bits, white-balanced
};

} // namespace nyxe::lumfa

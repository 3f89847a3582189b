// A blurred frame still shows the waves that run across its blur. Blurred once more in the same way, it counts in each
// wave by what it shows: the mean of such frames knows more of fine structure than the sharpest of them alone.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core.hpp>

#include "plexo/frame.h"
#include "plexo/plexo_tuning.h"
#include "raw/common_waves.h"

namespace nyxe::plexo {

// What the places of a cell see of the colours.
gpu::CellColours cell_colours(std::uint32_t pattern);

class KeptWaves {
public:
    // `cells` is free to use while a frame is added.
    KeptWaves(OclEnv& env, const plexo_tuning& param, const OclMem& cells) : env_(env), param_(param), cells_(cells) {}

    // Begins with the mean of so many sharp frames, the reference among them.
    void begin(const OclMem& reference, const OclMem& mean, int frames);
    bool begun() const { return begun_; }

    // Room for a frame as the sensor would have seen it where the reference was.
    const OclMem& cells() const { return cells_; }

    // Adds the frame that is there.
    void add(cv::Point2f way);

    void see_reference(const OclMem& reference) const; // in cells()

    // What is known best of the waves.
    struct Best {
        const OclMem& cells; // the mean, or else the reference, which has to be in cells()
        std::array<std::array<gpu::WaveBlur, raw::kWaves>, raw::kWaves / 2> blur;
    };
    // `shown` is what the mean of the other frames shows of each wave.
    Best best(const raw::WaveTable& shown) const;

private:
    bool explains(const raw::WaveTable& shown) const;
    void see_cells(const OclMem& reference, const OclMem& mean, bool of_mean, const OclMem& out) const;

    OclEnv& env_;
    const plexo_tuning& param_;
    bool begun_ = false;
    int frames_ = 1;                  // with the reference
    const OclMem cells_;              // H/2 x W/2, four i16 each
    OclMem mean_;                     // likewise
    raw::WaveTable once_{}, twice_{}; // what the ways of all frames leave of each wave when they blur it
};

} // namespace nyxe::plexo

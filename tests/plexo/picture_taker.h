// Keeps the picture that a merge hands over, and may cancel it.
#pragma once

#include <cstdint>
#include <vector>

#include "plexo/plexo.h"

namespace nyxe {

struct PictureTaker {
    std::vector<std::uint16_t> picture; // tight rows of B, G and R
    int asked = 0;
    int cancel_at = 0; // this question; 0: never

    void listen(plexo_param& plexo) {
        plexo.userParam = this;
        plexo.callback = [](std::int64_t, std::int64_t, void* taker) {
            return static_cast<PictureTaker*>(taker)->answer();
        };
        plexo.finished = [](View<const std::uint16_t> merged, void* taker) {
            static_cast<PictureTaker*>(taker)->take(merged);
        };
    }

private:
    std::int64_t answer() { return ++asked == cancel_at ? KEL_NYXE_ERR_CANCELLED : 0; }
    void take(View<const std::uint16_t> merged) {
        for (int y = 0; y < merged.height(); ++y)
            picture.insert(picture.end(), merged.row(y), merged.row(y) + merged.width());
    }
};

} // namespace nyxe

// Moves RAW samples between padded and tight rows.
#pragma once

#include <cstring>

#include "base/frame_image.h"
#include "base/parallel.h"

namespace nyxe {

// The same frame over other memory, without padding.
inline OvlxImage tight_image(OvlxImage image, std::uint8_t* plane) {
    image.planes[0] = plane;
    image.pitches[0] = 2 * image.width;
    return image;
}

inline std::size_t tight_bytes(const OvlxImage& image) {
    return sizeof(std::uint16_t) * static_cast<std::size_t>(image.width) * static_cast<std::size_t>(image.height);
}

// Closes the gaps between the rows, within the frame's own memory.
inline OvlxImage close_gaps(const OvlxImage& image) {
    const OvlxImage tight = tight_image(image, image.planes[0]);
    const View<std::uint16_t> from = raw_view(image);
    const View<std::uint16_t> to = raw_view(tight);
    if (!from.tight())
        for (int y = 1; y < from.height(); ++y)
            std::memmove(to.row(y), from.row(y), static_cast<std::size_t>(tight.pitches[0]));
    return tight;
}

} // namespace nyxe

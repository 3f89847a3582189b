#include "kinetta/turn.h"

#include "kinetta/images.h"

namespace nyxe {

namespace {

template <class T, class Byte> View<T> plane(Byte* data, std::int64_t pitch, std::int64_t width, std::int64_t height) {
    return {reinterpret_cast<T*>(data), static_cast<int>(width / static_cast<std::int64_t>(sizeof(T))),
            static_cast<int>(height), pitch};
}

struct Pair { // no alignment asked for
    std::uint8_t first, second;
};

} // namespace

void kinetta_RotatePlane8(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                          std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                          std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height) {
    kinetta::turn(angle, plane<const std::uint8_t>(source, source_pitch, source_width, source_height),
                  plane<std::uint8_t>(target, target_pitch, target_width, target_height));
}

void kinetta_RotatePlane16(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                           std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                           std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height) {
    kinetta::turn(angle, plane<const Pair>(source, source_pitch, source_width, source_height),
                  plane<Pair>(target, target_pitch, target_width, target_height));
}

} // namespace nyxe

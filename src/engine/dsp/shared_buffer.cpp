#include "engine/dsp/shared_buffer.h"

#include <bit>
#include <cmath>
#include <cstring>

#include "engine/core/result.h"
#include "engine/core/runner.h"
#include "engine/core/tensor.h"

namespace nyxe::engine {
namespace {

constexpr std::uint64_t kDataStep = 128;

struct Header {
    std::uint8_t reserved[44];
    std::uint32_t runner_type;
    std::uint8_t reserved2[16];
    std::uint32_t count;
    std::uint32_t entries; // offset of their offsets
};
static_assert(sizeof(Header) == 72);

struct Entry {
    std::int32_t elements;
    std::uint32_t reserved;
    std::uint32_t tensors[2];
};

struct Source {
    std::uint8_t reserved[8];
    std::uint32_t data;
    std::uint8_t reserved2[36];
    std::uint32_t type;
    std::uint8_t reserved3[12];
    float scale;
    std::int32_t zero_point;
};
static_assert(sizeof(Source) == 72);

struct Target {
    std::uint8_t reserved[8];
    std::uint32_t data, reserved2;
    std::uint32_t type;
};
static_assert(sizeof(Target) == 20);

// Either image. Nothing in it is believed: every access says whether it stays inside.
class Image {
public:
    explicit Image(std::span<std::uint8_t> bytes) : bytes_(bytes) {}

    template <class Record> bool read(std::uint64_t offset, Record& record) const {
        if (!holds(offset, sizeof record)) return false;
        std::memcpy(&record, bytes_.data() + offset, sizeof record);
        return true;
    }

    bool entry(const Header& header, std::uint32_t index, Entry& entry) const {
        std::uint32_t offset;
        return read(header.entries + std::uint64_t{index} * 4, offset) && read(offset, entry) && entry.elements >= 0;
    }

    std::uint8_t* data(std::uint64_t offset, std::uint64_t size) const {
        return holds(offset, size) ? bytes_.data() + offset : nullptr;
    }

    // The next step by address, not by offset.
    std::uint64_t next_step(std::uint32_t offset) const {
        return offset + (-(reinterpret_cast<std::uintptr_t>(bytes_.data()) + offset) & (kDataStep - 1));
    }

private:
    bool holds(std::uint64_t offset, std::uint64_t size) const {
        return offset <= bytes_.size() && size <= bytes_.size() - offset;
    }

    std::span<std::uint8_t> bytes_;
};

template <class T> T load(const std::uint8_t* data, std::size_t index) {
    T value;
    std::memcpy(&value, data + index * sizeof value, sizeof value);
    return value;
}

std::uint16_t to_half(float value) {
    return std::isnan(value) ? std::uint16_t{0x7fff} : std::bit_cast<std::uint16_t>(static_cast<Half>(value));
}

void store(std::uint8_t* data, std::size_t index, std::uint32_t type, float value) {
    if (type == kF32)
        std::memcpy(data + index * 4, &value, 4);
    else {
        const std::uint16_t half = to_half(value);
        std::memcpy(data + index * 2, &half, 2);
    }
}

// A value as it was before it was quantised: bytes have eight more bits here, behind the point.
float restored(const Source& source, std::uint16_t sample) {
    if (source.type == kU16) return (static_cast<float>(sample) - static_cast<float>(source.zero_point)) * source.scale;
    return static_cast<float>((sample / 256.0 - source.zero_point) * static_cast<double>(source.scale));
}

// Blocks of 32 keep their even elements first.
std::size_t in_block(std::size_t index) { return index / 32 * 32 + index % 32 / 2 + index % 2 * 16; }

std::uint32_t import_entry(const Image& reply, const Entry& from, const Image& image, const Entry& to, bool& imported) {
    Source source[2];
    Target target[2];
    for (int i = 0; i < 2; ++i)
        if (!reply.read(from.tensors[i], source[i]) || !image.read(to.tensors[i], target[i])) return kNetInvalid;
    const std::uint32_t type = target[0].type;
    if ((source[0].type != kU8 && source[0].type != kU16) || (type != kF32 && type != kF16) || target[1].type != type)
        return kNetOk;

    const auto count = static_cast<std::size_t>(from.elements);
    const std::uint8_t* samples = reply.data(reply.next_step(source[0].data), count * sizeof(std::uint16_t));
    const std::uint8_t* divisors = reply.data(reply.next_step(source[1].data), (count + 31) / 32 * 32 * sizeof(float));
    std::uint8_t* results[2];
    for (int i = 0; i < 2; ++i)
        results[i] = image.data((target[i].data + kDataStep - 1) / kDataStep * kDataStep, count * element_size(type));
    if (samples == nullptr || divisors == nullptr || results[0] == nullptr || results[1] == nullptr) return kNetInvalid;
    for (std::size_t i = 0; i < count; ++i) {
        store(results[0], i, type, restored(source[0], load<std::uint16_t>(samples, i)));
        store(results[1], i, type, 1 / (source[1].scale * load<float>(divisors, in_block(i))));
    }
    imported = true;
    return kNetOk;
}

} // namespace

std::uint32_t import_statistics(std::span<std::uint8_t> from, std::span<std::uint8_t> to) {
    const Image reply(from), image(to);
    Header source, target;
    if (!reply.read(0, source) || !image.read(0, target)) return kNetInvalid;
    if (source.count == 0 || source.count != target.count || target.runner_type != kRunnerOpenCl)
        return kNetUnsupported;
    bool imported = false;
    for (std::uint32_t i = 0; i < source.count; ++i) {
        Entry ours, theirs;
        if (!reply.entry(source, i, theirs) || !image.entry(target, i, ours) || theirs.elements != ours.elements)
            return kNetInvalid;
        if (const std::uint32_t result = import_entry(reply, theirs, image, ours, imported); result != kNetOk)
            return result;
    }
    return imported ? std::uint32_t{kNetOk} : std::uint32_t{kNetUnsupported};
}

} // namespace nyxe::engine

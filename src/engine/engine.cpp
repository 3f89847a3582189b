#include "engine/engine.h"

#include <cstring>

namespace nyxe {
namespace {

std::uint32_t change_mask(KelN_Options* block, std::uint32_t bit, bool on) {
    if (block == nullptr || bit > 255) return kNetInvalid;
    std::uint8_t& byte = block->mask[bit / 8];
    const auto flag = static_cast<std::uint8_t>(1 << bit % 8);
    byte = static_cast<std::uint8_t>(on ? byte | flag : byte & ~flag);
    return kNetOk;
}

std::uint32_t change_flag(KelN_Options* block, std::uint32_t value) {
    if (block == nullptr) return kNetInvalid;
    block->flag = value;
    return kNetOk;
}

} // namespace

KelN_Options* qubo_init_options(KelN_Options* block, std::uint32_t size) {
    if (block == nullptr || size < sizeof(KelN_Options)) return nullptr;
    std::memset(static_cast<void*>(block), 0, size);
    block->size = size;
    block->mode = 2;
    return block;
}

std::uint32_t qubo_set_mode(KelN_Options* block, std::uint32_t mode) {
    if (block == nullptr) return kNetInvalid;
    block->mode = mode;
    return kNetOk;
}

std::uint32_t qubo_options_set_flag(KelN_Options* block) { return change_flag(block, 1); }
std::uint32_t qubo_options_clear_flag(KelN_Options* block) { return change_flag(block, 0); }
std::uint32_t qubo_options_set_mask_bit(KelN_Options* block, std::uint32_t bit) {
    return change_mask(block, bit, true);
}
std::uint32_t qubo_options_clear_mask_bit(KelN_Options* block, std::uint32_t bit) {
    return change_mask(block, bit, false);
}

} // namespace nyxe

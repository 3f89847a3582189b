#include "quietnet/networks.h"

// Laid into the library by network_data.S.
extern "C" {
extern const std::uint8_t quietnet_network_11[];
extern const std::uint8_t quietnet_network_11_end[];
extern const std::uint8_t quietnet_network_12[];
extern const std::uint8_t quietnet_network_12_end[];
extern const std::uint8_t quietnet_network_40[];
extern const std::uint8_t quietnet_network_40_end[];
}

namespace nyxe {

std::span<const std::uint8_t> quietnet_network(std::uint32_t model_index) {
    switch (model_index) {
    case 11: return {quietnet_network_11, quietnet_network_11_end};
    case 12: return {quietnet_network_12, quietnet_network_12_end};
    case 40: return {quietnet_network_40, quietnet_network_40_end};
    default: return {};
    }
}

} // namespace nyxe

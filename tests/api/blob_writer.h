// Writes tuning blobs as the camera team's tuning tool does.
#pragma once

#include <cstdint>
#include <vector>

namespace nyxe::test {

constexpr std::uint8_t kExtraByte = 0xEE; // what the extra data consists of

struct BlobHeader {
    std::uint32_t version = 0x1000003;
    std::uint32_t format = 0x701;
    std::uint32_t rows = 0; // 0: all of the payload in one row
    std::uint32_t key = 0x5EED1234;
    std::uint32_t layout = 1;
    std::uint32_t extra_length = 0;
};

std::vector<std::uint8_t> write_blob(const std::vector<std::uint8_t>& payload, const BlobHeader& header = {});

// A payload of this size whose body starts at `body`.
std::vector<std::uint8_t> table(std::size_t bytes, std::uint64_t body = 32);

} // namespace nyxe::test

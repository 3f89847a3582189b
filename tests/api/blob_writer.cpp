/*
 * Builds tuning blobs for tests: a header of 128 bytes, the scrambled payload, and then filler.
 * table makes a payload, and write_blob fills in the header and appends what scramble returns. The
 * key in the header is the seed of the scrambling.
 */
#include "blob_writer.h"

#include <cstring>
#include <utility>

namespace nyxe::test {

namespace {

void put(std::vector<std::uint8_t>& blob, std::size_t offset, std::uint32_t word) {
    std::memcpy(blob.data() + offset, &word, sizeof word);
}

// The 32-bit xorshift generator, from its seed on.
std::vector<std::uint32_t> keystream(std::uint32_t seed, std::size_t words) {
    std::vector<std::uint32_t> stream = {seed};
    // The seed itself is word 0. A seed of 0 would stay 0, as shifts and exclusive ors of it give
    // nothing else.
    while (stream.size() < words) {
        std::uint32_t word = stream.back();
        word ^= word << 13;
        word ^= word >> 17;
        word ^= word << 5;
        stream.push_back(word);
    }
    return stream;
}

std::vector<std::uint8_t> scramble(const std::vector<std::uint8_t>& plain, std::uint32_t key) {
    const std::size_t n = plain.size();
    // Words 1 to n - 1 steer the swaps, and words n to 2n - 1 mask the bytes, so no word serves
    // twice.
    const std::vector<std::uint32_t> stream = keystream(key, 2 * n);
    std::vector<std::size_t> order(n);
    for (std::size_t i = 0; i < n; ++i) order[i] = i;
    for (std::size_t left = n, word = 1; left > 1; --left, ++word)
        std::swap(order[left - 1], order[stream[word] % left]);

    std::vector<std::uint8_t> scrambled(n);
    // Each byte also depends on the scrambled one before it; the first takes the key's low byte
    // instead.
    for (std::size_t i = 0; i < n; ++i)
        scrambled[i] = static_cast<std::uint8_t>(plain[order[i]] ^ (i == 0 ? key : scrambled[i - 1]) ^ stream[n + i]);
    return scrambled;
}

} // namespace

std::vector<std::uint8_t> write_blob(const std::vector<std::uint8_t>& payload, const BlobHeader& header) {
    const std::uint32_t rows = header.rows != 0 ? header.rows : 1;
    std::vector<std::uint8_t> blob(128);
    std::memcpy(blob.data(), "KELM", 4);
    put(blob, 4, header.version);
    put(blob, 8, header.format);
    // A whole division, so the payload should be a multiple of the rows: 100 bytes in 4 rows give
    // 25.
    put(blob, 12, static_cast<std::uint32_t>(payload.size()) / rows);
    put(blob, 16, rows);
    put(blob, 56, static_cast<std::uint32_t>(payload.size()) / rows);
    put(blob, 72, header.key);
    put(blob, 76, header.layout);
    put(blob, 80, 128);
    put(blob, 84, static_cast<std::uint32_t>(payload.size()));
    put(blob, 88, header.extra_length);
    const std::vector<std::uint8_t> scrambled = scramble(payload, header.key);
    blob.insert(blob.end(), scrambled.begin(), scrambled.end());
    blob.resize(blob.size() + header.extra_length, kExtraByte);
    return blob;
}

std::vector<std::uint8_t> table(std::size_t bytes, std::uint64_t body) {
    std::vector<std::uint8_t> payload(bytes);
    for (std::size_t i = 0; i < bytes; ++i) payload[i] = static_cast<std::uint8_t>(i * 7 + 3);
    // Bytes 8 to 15 give up the pattern for the body's start, if the payload is long enough.
    if (bytes >= 16) std::memcpy(payload.data() + 8, &body, sizeof body);
    return payload;
}

} // namespace nyxe::test

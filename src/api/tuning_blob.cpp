/*
 * Turns a scrambled tuning blob into a table that the library can read. The header is checked
 * against the blob's real size first, then the payload is unscrambled into memory of its own and
 * the extra data copied as it is. The caller's table is replaced only at the very end, so a
 * refused blob leaves the earlier one in place. param_table then gives a view into a loaded table.
 */
#include "api/tuning_blob.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "api/input_check.h"

namespace nyxe {

namespace {

// Little-endian, as the blob is.
struct BinHeader {
    char magic[4];
    std::uint32_t version;
    OvlxImage payload; // one plane of bytes; its pointers mean nothing
    std::uint32_t key;
    std::uint32_t layout;
    std::uint32_t extra_offset[2];
    std::uint32_t extra_length;
    std::uint8_t reserved[36];
};
// The header is copied from the blob byte for byte, so its fields must lie exactly where the blob
// has them.
static_assert(sizeof(BinHeader) == 128 && offsetof(BinHeader, key) == 72);

constexpr std::uint32_t kLeastVersion = 0x1000003;
constexpr std::uint32_t kBytesFormat = 0x701;
constexpr std::uint32_t kLayout = 1;

// One xorshift step. State 0 stays 0, and no other state ever gets there.
std::uint32_t next_key(std::uint32_t key) {
    key ^= key << 13;
    key ^= key >> 17;
    return key ^ (key << 5);
}

// Finds the payload and the extra data inside the blob.
int check_bin_data(Blob blob, BinHeader& header, Blob& payload, Blob& extra) {
    if (blob.size() < sizeof header) return NYXE_REFUSE("a tuning blob of %zu bytes has no header", blob.size());
    std::memcpy(&header, blob.data(), sizeof header);
    if (std::memcmp(header.magic, "KELM", sizeof header.magic) != 0 || header.version < kLeastVersion ||
        header.layout != kLayout || header.payload.pixelFormat != kBytesFormat)
        return NYXE_REFUSE("not a tuning blob of a known version (0x%x)", header.version);

    const std::int64_t rows = header.payload.height;
    const std::int64_t pitch = header.payload.pitches[0];
    const auto all = static_cast<std::int64_t>(blob.size() - sizeof header);
    // Payload and extra data must fill the blob exactly: one row of 1000 bytes and 24 extra bytes
    // need a blob of 128 + 1024 = 1152. Negative sizes are turned away before they are multiplied.
    if (rows < 0 || pitch < 0 || rows * pitch + header.extra_length != all)
        return NYXE_REFUSE("the tuning blob's header speaks of %lld x %lld + %u bytes, and %lld follow",
                           static_cast<long long>(rows), static_cast<long long>(pitch), header.extra_length,
                           static_cast<long long>(all));
    // Counted from the start of the blob, header included. The sum is formed in 64 bits so that
    // two large offsets can't wrap around. Without extra data the offsets don't matter.
    const std::uint64_t start = std::uint64_t{header.extra_offset[0]} + header.extra_offset[1];
    if (start + header.extra_length > blob.size() && header.extra_length > 0)
        return NYXE_REFUSE("the tuning blob's extra data lies at %llu + %u of %zu bytes",
                           static_cast<unsigned long long>(start), header.extra_length, blob.size());
    // Both are views into the caller's blob and hold only as long as it does.
    payload = blob.subspan(sizeof header, static_cast<std::size_t>(rows * pitch));
    if (header.extra_length > 0) extra = blob.subspan(static_cast<std::size_t>(start), header.extra_length);
    return KEL_NYXE_OK;
}

// The keystream's first n words shuffle the places of the n bytes, the next n are chained into their values.
int unscramble_bin_data(Blob scrambled, std::uint32_t key, std::uint8_t* output) {
    const Buffer<std::uint32_t> place(scrambled.size());
    if (!place) return KEL_NYXE_ERR_NO_MEMORY;
    std::iota(place.begin(), place.end(), 0u);
    std::uint32_t stream = key;
    // Shuffles from the end, one word for each step. With three bytes, a first word divisible by 3
    // swaps places 2 and 0, giving 2, 1, 0; an odd second word then changes nothing, and the first
    // scrambled byte goes to output[2].
    for (std::size_t left = place.size(); left > 1; --left) {
        stream = next_key(stream);
        std::swap(place[left - 1], place[stream % left]);
    }
    // The chain starts with the key's low byte and goes on with the scrambled byte, not the plain
    // one. The output must be other memory, since its bytes are written out of order.
    std::uint8_t before = static_cast<std::uint8_t>(key);
    for (std::size_t i = 0; i < scrambled.size(); ++i) {
        stream = next_key(stream);
        output[place[i]] = static_cast<std::uint8_t>(scrambled[i] ^ before ^ stream);
        before = scrambled[i];
    }
    return KEL_NYXE_OK;
}

} // namespace

int load_bin_data(Blob blob, TuningTable& table) {
    BinHeader header;
    Blob scrambled, extra;
    if (const int result = check_bin_data(blob, header, scrambled, extra)) return result;
    if (scrambled.size() < sizeof(ParamTable))
        return NYXE_REFUSE("a tuning table of %zu bytes has no header", scrambled.size());

    TuningTable loaded{Buffer<std::uint8_t>(scrambled.size()), Buffer<std::uint8_t>(extra.size())};
    // An empty extra buffer is no failure, so it is checked only when there is something to hold.
    if (!loaded.payload || (!extra.empty() && !loaded.extra)) return KEL_NYXE_ERR_NO_MEMORY;
    if (const int result = unscramble_bin_data(scrambled, header.key, loaded.payload.data())) return result;
    std::ranges::copy(extra, loaded.extra.begin());

    std::uint64_t body = 0;
    std::memcpy(&body, loaded.payload.data() + offsetof(ParamTable, body), sizeof body);
    // A wrong unscrambling shows in a body offset beyond the payload. That counts as success, yet
    // the caller's table keeps what it had.
    if (body > loaded.payload.size()) {
        PRAX_qv::notice("the tuning table was scrambled by another tool and is left out: its body lies at %llu of %zu "
                        "bytes",
                        static_cast<unsigned long long>(body), loaded.payload.size());
        return KEL_NYXE_OK;
    }
    table = std::move(loaded);
    return KEL_NYXE_OK;
}

// The second word is the body's offset and becomes a pointer into the payload, so the result is
// valid only while the table keeps that memory. The table must have been loaded: nothing here
// checks for an empty one.
ParamTable param_table(const TuningTable& table) {
    std::uint64_t words[4];
    std::memcpy(words, table.payload.data(), sizeof words);
    return {words[0], table.payload.data() + words[1], words[2], words[3]};
}

} // namespace nyxe

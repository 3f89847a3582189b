// The tuning blob: a 128-byte header and a scrambled payload, written by the camera team's tuning tool.
#pragma once

#include <cstdint>
#include <span>

#include "base/buffer.h"
#include "nyxe/nyxe.h"

namespace nyxe {

using Blob = std::span<const std::uint8_t>;

struct TuningTable {
    Buffer<std::uint8_t> payload;
    Buffer<std::uint8_t> extra; // data that the tool may add, as it stands in the blob; empty when there is none
};

// The start of the payload, with the offset of the table's body turned into its address.
struct ParamTable {
    std::uint64_t word0;
    const std::uint8_t* body;
    std::uint64_t word2;
    std::uint64_t word3;
};

// Checks the blob and descrambles its payload into `table`, which stays as it was after a failure. Answers 0,
// KEL_NYXE_ERR_INVALID_PARAM or KEL_NYXE_ERR_NO_MEMORY. A payload that makes no sense was scrambled by another tool: a
// log line says so, `table` stays as it was, and the answer is 0.
int load_bin_data(Blob blob, TuningTable& table);

// Reads the header of a loaded table.
ParamTable param_table(const TuningTable& table);

} // namespace nyxe

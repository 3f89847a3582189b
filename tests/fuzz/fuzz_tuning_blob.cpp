// The tuning blob comes from a file on the phone: whatever it holds, it is loaded or refused.
#include <cstdint>
#include <cstdlib>

#include "api/tuning_blob.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace nyxe;
    TuningTable table;
    const int result = load_bin_data({data, size}, table);
    if (result != KEL_NYXE_OK || !table.payload) return 0;
    const std::uint8_t* body = param_table(table).body;
    if (body < table.payload.begin() || body > table.payload.end()) std::abort();
    return 0;
}

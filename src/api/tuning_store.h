// What contexts share: the tuning table that the camera software has handed over. No stage reads it yet.
#pragma once

#include <mutex>

#include "api/tuning_blob.h"

namespace nyxe {

class TuningStore {
public:
    static TuningStore& instance();

    // Reads the blob, whose table takes the place of the one before. After a failure that one stays.
    int set(Blob blob);

    // All zero when there is none. Its body is good until the next table comes.
    ParamTable param_table();

private:
    std::mutex lock_;
    TuningTable table_;
};

} // namespace nyxe

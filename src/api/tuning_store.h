// What contexts share: the tuning blob, kept until the last context is gone, and the parameter table in force.
#pragma once

#include <mutex>

#include "api/tuning_blob.h"

namespace nyxe {

class TuningStore {
public:
    static TuningStore& instance();

    // Keeps a copy of the blob for the contexts to come.
    int set(Blob blob);

    // A context joins: it gets its own table when there is a blob, and that table comes into force. It has joined even
    // when the blob turns out to be bad.
    int join(TuningTable& table);
    void leave(const TuningTable& table);

    // All zero when none is in force.
    ParamTable param_table();

private:
    void install_param_table(const TuningTable& table);

    std::mutex lock_;
    Buffer<std::uint8_t> blob_;
    int contexts_ = 0;
    const TuningTable* installed_ = nullptr;
    ParamTable param_table_{};
};

} // namespace nyxe

/*
 * Reads each blob into a table of its own before it takes the lock, so that readers wait only for
 * the move and an error code leaves the old table.
 */
#include "api/tuning_store.h"

#include <utility>

namespace nyxe {

TuningStore& TuningStore::instance() {
    static TuningStore store;
    return store;
}

int TuningStore::set(Blob blob) {
    TuningTable table;
    if (const int result = load_bin_data(blob, table)) return result;
    const std::lock_guard guard(lock_);
    table_ = std::move(table);
    return KEL_NYXE_OK;
}

ParamTable TuningStore::param_table() {
    const std::lock_guard guard(lock_);
    return table_.payload ? nyxe::param_table(table_) : ParamTable{};
}

} // namespace nyxe

#include "api/tuning_store.h"

#include <cstring>
#include <utility>

#include "api/input_check.h"

namespace nyxe {

TuningStore& TuningStore::instance() {
    static TuningStore store;
    return store;
}

int TuningStore::set(Blob blob) {
    if (blob.empty() || blob.data() == nullptr) return NYXE_REFUSE("an empty tuning blob");
    Buffer<std::uint8_t> copy(blob.size());
    if (!copy) return KEL_NYXE_ERR_NO_MEMORY;
    std::memcpy(copy.data(), blob.data(), blob.size());
    const std::lock_guard guard(lock_);
    blob_ = std::move(copy);
    return KEL_NYXE_OK;
}

int TuningStore::join(TuningTable& table) {
    const std::lock_guard guard(lock_);
    ++contexts_;
    if (!blob_) return KEL_NYXE_OK;
    const int result = load_bin_data({blob_.data(), blob_.size()}, table);
    if (result == KEL_NYXE_OK && table.payload) install_param_table(table);
    return result;
}

void TuningStore::leave(const TuningTable& table) {
    const std::lock_guard guard(lock_);
    if (installed_ == &table) {
        installed_ = nullptr;
        param_table_ = {};
    }
    if (--contexts_ == 0) blob_ = {};
}

ParamTable TuningStore::param_table() {
    const std::lock_guard guard(lock_);
    return param_table_;
}

void TuningStore::install_param_table(const TuningTable& table) {
    installed_ = &table;
    param_table_ = nyxe::param_table(table);
}

} // namespace nyxe

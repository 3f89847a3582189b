/*
 * Answers questions about a run from Android's system properties and one environment variable.
 * Each call reads its source anew, so a changed property counts from the next call on. A missing
 * property reads as empty text or as 0, on which the functions fall back to the caller's value or
 * a built-in one.
 */
#include "api/settings.h"

#include <cstdlib>
#include <cstring>

#include "android/android_system.h"
#include "base/convert.h"
#include "base/log.h"

namespace nyxe {

namespace {

struct Property {
    explicit Property(const char* name) { __system_property_get(name, text); }

    // 0 when it is missing or no number.
    int number() const { return saturate<int>(std::strtol(text, nullptr, 10)); }

    char text[kPropertyValueMax] = {};
};

} // namespace

bool bypass_requested() { return Property("vendor.camera.telvane.nyxe.bypass").text[0] == 'A'; }

int camera_mode_or(int given) {
    // Since 0 also means missing, the property can't ask for mode 0; a negative number does
    // replace the given mode.
    const int mode = Property("vendor.telvane.nyxe_cameramode").number();
    return mode != 0 ? mode : given;
}

int log_level() { return std::getenv("NYXE_LOG") != nullptr ? PRAX_qv::kInfo : 0; }

bool hard_copy_requested() { return Property("vendor.telvane.nyxe_isHardCopy").number() == 1; }

std::int64_t get_working_buffer_size(int camera_mode, int width, int height) {
    constexpr struct {
        std::int64_t pixels_below;
        int mebibytes;
        const char* property; // overrides them
    } kSizes[] = {
        {12192769, 260, "vendor.telvane.nyxe_12Workingbuffer"},
        {16277377, 400, "vendor.telvane.ny_16Workingbuffer"},
        {20113921, 400, "vendor.telvane.ny_20Workingbuffer"},
        {INT64_MAX, 500, "vendor.telvane.ny_27Workingbuffer"},
    };
    if (camera_mode < 1) return 0;
    // 4000 x 3000 is 12,000,000 pixels and takes the first row, 260 MiB; exactly 12,192,769 pixels
    // take the second. The last bound ends the search for any frame.
    const auto* size = kSizes;
    while (std::int64_t{width} * height >= size->pixels_below) ++size;
    const int wanted = Property(size->property).number();
    return std::int64_t{wanted >= 1 ? wanted : size->mebibytes} << 20;
}

bool dump_requested() {
    constexpr char kCode[] = NYXE_DUMP_CODE;
    // An empty code has size 1 and turns dumps off; otherwise it would match a missing property.
    return sizeof kCode > 1 && std::strcmp(Property("persist.vendor.telvane.nyxe.dumprawinfo").text, kCode) == 0;
}

} // namespace nyxe

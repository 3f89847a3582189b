#include "base/module_log.h"

#include <cstdarg>
#include <cstdio>

#include "android/android_system.h"

namespace nyxe {

void lumfa::printf(const char* format, ...) {
    char text[16384];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    std::fputs(text, stdout);
    __android_log_print(kAndroidLogInfo, "lumfa::printf", "%s", text);
}

} // namespace nyxe

#include "engine/core/log.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "android/android_system.h"

namespace nyxe::engine {

void keln_print(const char* function, int line, const char* format, ...) {
    char text[512];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    text[std::strcspn(text, "\n")] = '\0';
    __android_log_print(kAndroidLogInfo, "KELN", "%s@%d: %s", function, line, text);
}

} // namespace nyxe::engine

#include "engine/core/log.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace nyxe::engine {

void keln_print(const char* function, int line, const char* format, ...) {
    char text[512];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    text[std::strcspn(text, "\n")] = '\0';
    std::printf("%s@%d: %s\n", function, line, text);
}

} // namespace nyxe::engine

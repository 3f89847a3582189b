// How operators say no: one line on standard output, "function@line: text", and a code for the caller.
#pragma once

#include <cstdint>
#include <cstdio>

namespace nyxe {

struct RefusalText {
    const char* format;
    const char* function;
    int line;

    RefusalText(const char* text, const char* caller = __builtin_FUNCTION(), int caller_line = __builtin_LINE())
        : format(text), function(caller), line(caller_line) {}
};

template <class... Values> std::uint32_t refuse(std::uint32_t code, RefusalText text, Values... values) {
    std::printf("%s@%d: ", text.function, text.line);
    if constexpr (sizeof...(values) == 0) {
        std::fputs(text.format, stdout);
    } else {
        std::printf(text.format, values...);
    }
    std::putchar('\n');
    return code;
}

} // namespace nyxe

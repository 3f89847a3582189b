// The engine's messages. Each is a line of the system's log that begins with the function and the line it comes from.
#pragma once

#include <cstdint>

namespace nyxe::engine {

void keln_print(const char* function, int line, const char* format, ...) __attribute__((format(printf, 3, 4)));

} // namespace nyxe::engine

#define KELN_LOG(...) ::nyxe::engine::keln_print(__func__, __LINE__, __VA_ARGS__)

// Logs and gives the code back: return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
#define KELN_FAIL(code, ...) (KELN_LOG(__VA_ARGS__), static_cast<std::uint32_t>(code))

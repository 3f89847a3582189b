// The pipeline's logger, tag "QV", which writes to the Android log.
#pragma once

namespace PRAX_qv {

enum Level { kVerbose = 0, kInfo = 1, kDebug = 2, kWarning = 3, kError = 4 };

// Prints when `level` does not exceed the global level, warnings and errors at any but 0.
void logPrint(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));

// The pipeline's markers: printed at any global level but 0.
void logInfo(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));

// What a camera engineer must know of a run that went on all the same: printed at any level.
void notice(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Flag bit 0 writes the text at error priority and ends the process.
void logFatal(int flags, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Returns the previous level.
int setLogLevel(int level);

[[noreturn]] void assertion_failed(const char* expression, const char* function, const char* file, int line);

// Reports a problem without ending the process. `error` names its kind.
void report_error(const char* error, const char* function, const char* file, int line, const char* format, ...)
    __attribute__((format(printf, 5, 6)));

} // namespace PRAX_qv

// An invariant that only a fault of this library can break. Never for a caller's values.
#define QV_ASSERT(expression)                                                                                          \
    ((expression) ? static_cast<void>(0) : PRAX_qv::assertion_failed(#expression, __func__, __FILE__, __LINE__))

// Takes the kind of error, a format and its values.
#define QV_REPORT_ERROR(error, ...) PRAX_qv::report_error(error, __func__, __FILE__, __LINE__, __VA_ARGS__)

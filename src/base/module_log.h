// The log of the merge modules, which tell their figures only when their caller asks for them.
#pragma once

namespace nyxe::lumfa {

// Writes to standard output and to the Android log. Texts are cut at 16383 characters.
void printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

} // namespace nyxe::lumfa

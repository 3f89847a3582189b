// The Android log and the system properties, as the phone's system libraries offer them.
#pragma once

enum { kAndroidLogInfo = 4, kAndroidLogWarning = 5, kAndroidLogError = 6 };
enum { kPropertyValueMax = 92 };

extern "C" {

// On Linux the log is printed to standard error when the environment variable NYXE_LOG is set.
int __android_log_print(int priority, const char* tag, const char* format, ...) __attribute__((format(printf, 3, 4)));

// Writes the value, at most kPropertyValueMax bytes with its end; a missing property is an empty text. Returns the
// length.
int __system_property_get(const char* name, char* value);
}

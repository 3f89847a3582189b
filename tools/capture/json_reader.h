// Reads values out of JSON and says precisely which one is wrong.
#pragma once

#include <cmath>
#include <cstdint>
#include <string>

#include <nlohmann/json.hpp>

#include "capture/folder.h"

namespace nyxe::tools {

// A view of one value in a parsed document. It keeps only a reference, so the parsed JSON must
// outlive the reader; each step down by key or index makes a new reader with a longer path.
class JsonReader {
public:
    JsonReader(const nlohmann::json& value, std::string file, std::string key)
        : value_(value), file_(std::move(file)), key_(std::move(key)) {}

    [[noreturn]] void fail(const std::string& what) const {
        throw CaptureError(file_ + ": " + (key_.empty() ? "the capture" : key_) + " " + what);
    }

    bool has(const char* key) const { return value_.is_object() && value_.contains(key); }

    JsonReader operator[](const char* key) const {
        if (!value_.is_object()) fail("must be an object");
        // The root has an empty key and adds no dot: "a", then "b", then index 2 gives "a.b[2]".
        const std::string path = key_.empty() ? key : key_ + "." + key;
        const auto member = value_.find(key);
        // fail() would name the object, as key_ still ends there; this names the member that it
        // lacks.
        if (member == value_.end()) throw CaptureError(file_ + ": " + path + " is missing");
        return {*member, file_, path};
    }

    // For a value that is no list or an index past its end, at() throws the library's own
    // exception instead of a CaptureError, so length() comes first.
    JsonReader operator[](std::size_t index) const {
        return {value_.at(index), file_, key_ + "[" + std::to_string(index) + "]"};
    }

    // The length of a list that must have between `least` and `most` entries.
    std::size_t length(std::size_t least, std::size_t most) const {
        if (!value_.is_array() || value_.size() < least || value_.size() > most)
            fail("must be a list of " + std::to_string(least) +
                 (most > least ? " to " + std::to_string(most) : std::string()) + " entries");
        return value_.size();
    }

    int whole(int least, int most) const {
        // Large unsigned numbers are refused before the signed reads, where 2^64 - 1 would turn
        // into -1.
        const bool fits = value_.is_number_integer() &&
                          !(value_.is_number_unsigned() && value_.get<std::uint64_t>() > 0x7FFFFFFF) &&
                          value_.get<std::int64_t>() >= least && value_.get<std::int64_t>() <= most;
        if (!fits) fail("must be a whole number from " + std::to_string(least) + " to " + std::to_string(most));
        return value_.get<int>();
    }

    float number() const {
        // The negated comparison also refuses NaN, and the bound stays inside the range of a
        // float.
        if (!value_.is_number() || !(std::abs(value_.get<double>()) <= 1e30)) fail("must be a number");
        return value_.get<float>();
    }

    std::string text() const {
        if (!value_.is_string()) fail("must be a text");
        return value_.get<std::string>();
    }

private:
    const nlohmann::json& value_;
    std::string file_;
    std::string key_; // the way to this value
};

} // namespace nyxe::tools

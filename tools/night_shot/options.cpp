/*
 * Turns the command line into Options in one pass. A word that starts with two dashes takes the
 * next word as its value; the other words are collected and must come to two, the capture and the
 * output folder. Anything that does not fit ends in a UsageError. What depends on several options
 * is settled after the pass, so their order does not matter.
 */
#include "night_shot/options.h"

#include <charconv>
#include <string>
#include <string_view>
#include <vector>

namespace nyxe::tools {

const char* const kUsage = "usage: night_shot CAPTURE OUT [--merge auto|gpu|mf|vanto|lumfa] [--methods best|plain] "
                           "[--only merge] [--camera-state N] [--ai 0|1|2] [--repeat N]";

namespace {

// The whole text must be the number: 12x, +5 and an empty text are refused. A number too large for
// an int is reported by from_chars as an error and does not wrap.
int whole(std::string_view option, std::string_view text, int least, int most) {
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size() || value < least || value > most)
        throw UsageError(std::string(option) + " takes a whole number from " + std::to_string(least) + " to " +
                         std::to_string(most));
    return value;
}

std::optional<MergeMode> merge_mode(std::string_view name) {
    if (name == "auto") return std::nullopt;
    if (name == "gpu") return MergeMode::kPlexo;
    if (name == "mf") return MergeMode::kMf;
    if (name == "vanto") return MergeMode::kVanto;
    if (name == "lumfa") return MergeMode::kLumfa;
    throw UsageError("--merge takes auto, gpu, mf, vanto or lumfa");
}

} // namespace

Options parse_options(int count, char** arguments) {
    Options options;
    std::vector<std::string_view> places;
    bool plain = false;
    for (int i = 1; i < count; ++i) {
        const std::string_view option = arguments[i];
        if (!option.starts_with("--")) {
            places.push_back(option);
            continue;
        }
        // Steps on to the value and takes it as it stands, even with dashes in front: in "--merge
        // --ai", the second word is the value, which merge_mode then refuses.
        if (++i == count) throw UsageError(std::string(option) + " needs a value\n" + kUsage);
        const std::string_view value = arguments[i];
        if (option == "--repeat") {
            options.repeat = whole(option, value, 1, 1000);
            continue;
        }
        // Reached by each option but --repeat, so even --camera-state 3, which is the default,
        // leads to the engine.
        options.through_engine = true;
        if (option == "--merge") {
            options.merge = merge_mode(value);
        } else if (option == "--methods") {
            if (value != "best" && value != "plain") throw UsageError("--methods takes best or plain");
            // The last one given wins: plain followed by best leaves this false.
            plain = value == "plain";
        } else if (option == "--only") {
            if (value != "merge") throw UsageError("--only takes merge");
            options.only_merge = true;
        } else if (option == "--camera-state") {
            options.camera_state = whole(option, value, 1, 6);
        } else if (option == "--ai") {
            options.ai = whole(option, value, 0, 2);
        } else {
            throw UsageError("unknown option " + std::string(option) + "\n" + kUsage);
        }
    }
    if (places.size() != 2) throw UsageError(kUsage);
    // Waits for the end of the loop, as --camera-state may come after --methods and the plain
    // methods depend on it.
    if (plain) options.methods = plain_methods(options.camera_state);
    options.capture = places[0];
    options.out = places[1];
    return options;
}

} // namespace nyxe::tools

// netrun OUT INPUT... --out FOLDER [--repeat N]
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <exception>
#include <filesystem>
#include <stdexcept>

#include "netpack/net_file.h"
#include "netrun/net_run.h"
#include "netrun/picture.h"

namespace {

using namespace nyxe::tools;

constexpr char kUsage[] =
    "netrun OUT INPUT... --out FOLDER [--repeat N]\n\n"
    "Runs what netpack wrote to OUT. An input is a tensor (.pb) or a picture, whose samples go in as\n"
    "numbers from 0 to 255. Writes output_0.pb and so on.\n"
    "On the processor a net runs on one core.\n";

struct Arguments {
    std::string net, folder;
    std::vector<std::string> inputs;
    int repeat = 1;
};

// The first word that belongs to no option is the net and later ones are inputs, wherever the
// options stand among them. If an option comes twice, its last value counts. A repeat count that
// is no number becomes 1, because atoi gives 0 for it.
Arguments read_arguments(int count, char** words) {
    Arguments result;
    for (int i = 1; i < count; ++i) {
        const std::string word = words[i];
        const bool option = word == "--out" || word == "--repeat";
        // Tested here because the branches below read the next word without looking at the count.
        if (option && i + 1 == count) throw std::runtime_error(word + " needs a value");
        if (word == "--out")
            result.folder = words[++i];
        else if (word == "--repeat")
            result.repeat = std::max(1, std::atoi(words[++i]));
        else if (word.starts_with("--"))
            throw std::runtime_error("unknown option " + word);
        else if (result.net.empty())
            result.net = word;
        else
            result.inputs.push_back(word);
    }
    if (result.net.empty() || result.folder.empty())
        throw std::runtime_error("which net, and where to with its outputs?");
    return result;
}

void run(const Arguments& arguments) {
    // Has to outlive `net`, which keeps a reference to it.
    const PackedNet packed = load(arguments.net);
    if (arguments.inputs.size() != packed.inputs.size())
        throw std::runtime_error("the net has " + std::to_string(packed.inputs.size()) + " inputs");
    NetRun net(packed);
    for (std::size_t i = 0; i < arguments.inputs.size(); ++i) {
        const std::string& file = arguments.inputs[i];
        net.set_input(i, read_input(file, packed.inputs[i]));
    }
    std::vector<double> times;
    // The inputs are set once and serve all runs; the outputs written below are those of the last
    // run.
    for (int i = 0; i < arguments.repeat; ++i) times.push_back(net.run());
    std::sort(times.begin(), times.end());
    // Comes after the runs, so that a net that fails leaves no new folder behind.
    std::filesystem::create_directories(arguments.folder);
    for (std::size_t i = 0; i < packed.outputs.size(); ++i)
        write_array(arguments.folder + "/output_" + std::to_string(i) + ".pb", packed.outputs[i].name, net.output(i));
    // The middle of the sorted times, so that one slow run hardly matters: of 10, 12 and 40 ms it
    // is 12. With an even number of runs it is the slower of the two middle ones.
    std::printf("%.2f ms, %.1f MiB\n", times[times.size() / 2], static_cast<double>(net.memory()) / (1 << 20));
}

} // namespace

int main(int count, char** words) {
    if (count == 2 && std::strcmp(words[1], "--help") == 0) return std::fputs(kUsage, stdout), 0;
    try {
        // A std::exception from any step ends up below as a message and exit code 1.
        run(read_arguments(count, words));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "netrun: %s\n", error.what());
        return 1;
    }
}

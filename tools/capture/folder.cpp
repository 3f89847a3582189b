/*
 * Stores a capture as a folder with one capture.json and a raw sample file per frame, and loads it
 * again. Loading goes in two steps: parse_capture checks the text and yields a capture without
 * samples plus the file names, then read_capture fills in the samples frame by frame. Writing uses
 * the same keys, so that a written folder can be read back. Problems with files are thrown as
 * CaptureError with the path concerned.
 */
#include "capture/folder.h"

#include <cstring>
#include <fstream>
#include <sstream>

#include "capture/json_reader.h"

namespace nyxe::tools {
namespace {

constexpr int kLargestSide = 32768;
constexpr int kLargest = 0x7FFFFFFF;
constexpr int kGridPoints = 17 * 13;
// Writes numbers as short as single precision allows.
using Json = nlohmann::basic_json<std::map, std::vector, std::string, bool, std::int64_t, std::uint64_t, float>;

constexpr const char* kChannels[4] = {"R", "Gr", "Gb", "B"};

void read_rect(const JsonReader& json, __tag_rect& rect) {
    json.length(4, 4);
    // The order left, top, right, bottom is the one write_capture uses.
    std::int32_t* const sides[4] = {&rect.left, &rect.top, &rect.right, &rect.bottom};
    for (std::size_t i = 0; i < 4; ++i) *sides[i] = json[i].whole(-kLargest, kLargest);
}

void read_lens_shading(const JsonReader& json, _tag_RAWFrameInfo& info) {
    info.bEnableLSC = 1;
    for (int channel = 0; channel < 4; ++channel) {
        const JsonReader gains = json[kChannels[channel]];
        gains.length(kGridPoints, kGridPoints);
        info.nLscChannelLength[channel] = kGridPoints;
        for (std::size_t i = 0; i < kGridPoints; ++i) info.lscTable[channel][i] = gains[i].number();
    }
}

CapturedFrame read_frame(const JsonReader& json) {
    CapturedFrame frame;
    frame.ev = json["ev"].number();
    frame.info.shutter = json["shutter"].number();
    frame.info.sensorGain = json["sensorGain"].number();
    frame.info.ispGain = json["ispGain"].number();
    frame.info.totalGain = frame.info.sensorGain * frame.info.ispGain;
    frame.info.adrc_gain = json.has("adrcGain") ? json["adrcGain"].number() : 1;
    frame.info.luxIndex = static_cast<std::uint32_t>(json["luxIndex"].whole(0, kLargest));
    frame.info.expIndex = static_cast<std::uint32_t>(json["expIndex"].whole(0, kLargest));
    const JsonReader gains = json["wbGain"], blacks = json["blackLevel"];
    gains.length(4, 4);
    blacks.length(4, 4);
    for (std::size_t i = 0; i < 4; ++i) {
        frame.info.wbGain[i] = gains[i].number();
        frame.info.blackLevel[i] = static_cast<std::uint32_t>(blacks[i].whole(0, 0xFFFF));
    }
    return frame;
}

// Frames lie in the folder itself, so that a capture from elsewhere reads no other files.
std::string read_file_name(const JsonReader& json) {
    const std::string name = json.text();
    // The length of 3 keeps the NUL character in the set; taken as a plain C string, the literal
    // would end after the backslash.
    if (name.empty() || name == "." || name == ".." || name.find_first_of(std::string("/\\\0", 3)) != std::string::npos)
        json.fail("must be the name of a file in the same folder");
    return name;
}

void read_samples(const std::filesystem::path& path, const std::string& key, const Capture& capture,
                  std::vector<std::uint16_t>& samples) {
    // Opened at the end, so that tellg gives the size.
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file) throw CaptureError(path.string() + ": cannot be read (" + key + ")");
    // The product is formed in the wider type: a pitch of 131072 and a height of 32768 give 2^32
    // bytes, more than a 32-bit int holds.
    const std::streamoff size = file.tellg(), wanted = std::streamoff{capture.pitch} * capture.height;
    if (size != wanted)
        throw CaptureError(path.string() + ": has " + std::to_string(size) +
                           " bytes, but width, height and pitch ask for " + std::to_string(wanted) + " (" + key + ")");
    // The pitch is even, so halving loses nothing. The samples include whatever padding the rows
    // have.
    samples.resize(static_cast<std::size_t>(wanted) / 2);
    file.seekg(0);
    if (!file.read(reinterpret_cast<char*>(samples.data()), wanted))
        throw CaptureError(path.string() + ": cannot be read to its end");
}

void write(const std::filesystem::path& path, const char* data, std::size_t size) {
    std::ofstream file(path, std::ios::binary);
    // The flush belongs to the check: a full disk may show up only when the buffer is written out,
    // and the destructor would hide it.
    if (!file.write(data, static_cast<std::streamsize>(size)) || !file.flush())
        throw CaptureError(path.string() + ": cannot be written");
}

Json describe(const CapturedFrame& frame, const std::string& file) {
    const _tag_RAWFrameInfo& info = frame.info;
    // totalGain is left out, as read_frame works it out from sensorGain and ispGain.
    return {{"file", file},
            {"ev", frame.ev},
            {"shutter", info.shutter},
            {"sensorGain", info.sensorGain},
            {"ispGain", info.ispGain},
            {"adrcGain", info.adrc_gain},
            {"luxIndex", info.luxIndex},
            {"expIndex", info.expIndex},
            {"wbGain", info.wbGain},
            {"blackLevel", info.blackLevel}};
}

} // namespace

// Checks the description alone and opens no file. Entry i of the returned files belongs to frame
// i, whose samples are still empty.
CaptureDescription parse_capture(std::string_view json, const std::string& name) {
    nlohmann::json document;
    try {
        document = nlohmann::json::parse(json);
    } catch (const nlohmann::json::exception& error) {
        throw CaptureError(name + ": is no JSON: " + error.what());
    }
    const JsonReader root(document, name, "");
    CaptureDescription description;
    Capture& capture = description.capture;
    capture.width = root["width"].whole(1, kLargestSide);
    capture.height = root["height"].whole(1, kLargestSide);
    capture.depth = root["depth"].whole(10, 14);
    // The range lets 11 and 13 through, which are refused here.
    if (capture.depth % 2 != 0) root["depth"].fail("must be 10, 12 or 14");
    capture.bayer = root["bayer"].whole(0, 3);
    capture.camera_mode = root["cameraMode"].whole(0, kLargest);
    // The pitch counts bytes and defaults to rows without padding, two bytes per sample: a width
    // of 640 gives 1280.
    capture.pitch = 2 * capture.width;
    if (root.has("pitch")) capture.pitch = root["pitch"].whole(2 * capture.width, 4 * kLargestSide);
    if (capture.pitch % 2 != 0) root["pitch"].fail("must be even");
    if (root.has("sceneMode")) capture.scene_mode = root["sceneMode"].whole(-kLargest, kLargest);
    if (root.has("faceRotation")) capture.face_rotation = root["faceRotation"].whole(-360, 360);
    if (root.has("faces")) {
        capture.faces.resize(root["faces"].length(0, 1000));
        for (std::size_t i = 0; i < capture.faces.size(); ++i) read_rect(root["faces"][i], capture.faces[i]);
    }
    // Stays zero when the file has no lensShading, which leaves bEnableLSC at 0. Otherwise one
    // table serves the whole capture, and each frame gets a copy.
    _tag_RAWFrameInfo lens = {};
    if (root.has("lensShading")) read_lens_shading(root["lensShading"], lens);

    const JsonReader frames = root["frames"];
    const std::size_t count = frames.length(1, KEL_NYXE_MAX_FRAMES);
    for (std::size_t i = 0; i < count; ++i) {
        CapturedFrame frame = read_frame(frames[i]);
        frame.info.bEnableLSC = lens.bEnableLSC;
        std::memcpy(frame.info.nLscChannelLength, lens.nLscChannelLength, sizeof lens.nLscChannelLength);
        std::memcpy(frame.info.lscTable, lens.lscTable, sizeof lens.lscTable);
        capture.frames.push_back(std::move(frame));
        description.files.push_back(read_file_name(frames[i]["file"]));
    }
    return description;
}

Capture read_capture(const std::filesystem::path& folder) {
    const std::filesystem::path path = folder / "capture.json";
    std::ifstream file(path, std::ios::binary);
    std::ostringstream text;
    // Copying from rdbuf sets the fail bit when not a single character arrives, so an empty file
    // is reported here too.
    if (!file || !(text << file.rdbuf())) throw CaptureError(path.string() + ": cannot be read");
    CaptureDescription description = parse_capture(text.str(), path.string());
    Capture& capture = description.capture;
    for (std::size_t i = 0; i < capture.frames.size(); ++i)
        read_samples(folder / description.files[i], "frames[" + std::to_string(i) + "].file", capture,
                     capture.frames[i].samples);
    // capture is a reference into description, so without the move the return would copy all
    // samples.
    return std::move(capture);
}

// Needs at least one frame, because the first one provides the lens shading for the whole capture.
// The JSON is gathered while the samples are written and goes out last, so in a new folder
// capture.json appears only after the sample files were written in full.
void write_capture(const std::filesystem::path& folder, const Capture& capture) {
    std::error_code failure;
    // A folder that exists already is no error.
    std::filesystem::create_directories(folder, failure);
    if (failure) throw CaptureError(folder.string() + ": " + failure.message());

    Json json = {{"width", capture.width},          {"height", capture.height},
                 {"pitch", capture.pitch},          {"depth", capture.depth},
                 {"bayer", capture.bayer},          {"cameraMode", capture.camera_mode},
                 {"sceneMode", capture.scene_mode}, {"faceRotation", capture.face_rotation},
                 {"faces", Json::array()},          {"frames", Json::array()}};
    for (const __tag_rect& face : capture.faces)
        json["faces"].push_back({face.left, face.top, face.right, face.bottom});
    const _tag_RAWFrameInfo& first = capture.frames.front().info;
    if (first.bEnableLSC)
        for (int channel = 0; channel < 4; ++channel)
            json["lensShading"][kChannels[channel]] =
                std::vector<float>(first.lscTable[channel], first.lscTable[channel] + kGridPoints);
    for (std::size_t i = 0; i < capture.frames.size(); ++i) {
        // Two digits keep the names in frame order when sorted, up to 99: 3 becomes frame-03.raw
        // and 12 becomes frame-12.raw.
        const std::string name = "frame-" + std::string(i < 10 ? "0" : "") + std::to_string(i) + ".raw";
        const CapturedFrame& frame = capture.frames[i];
        json["frames"].push_back(describe(frame, name));
        write(folder / name, reinterpret_cast<const char*>(frame.samples.data()), 2 * frame.samples.size());
    }
    const std::string text = json.dump(1) + "\n";
    write(folder / "capture.json", text.data(), text.size());
}

} // namespace nyxe::tools

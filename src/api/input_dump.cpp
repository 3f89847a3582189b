/*
 * Describes the input of a capture in a text file, if the settings ask for it. dump_input_info
 * passes the request to write_input_info, which names the file after the local time, a running
 * number and the size of frame 0, and fills it with the result of input_info_text. That text has a
 * section for each frame, followed by the lens shading of frame 0. Pieces are gathered in a Text
 * object and written in one go; the running number is the one thing that calls share.
 */
#include "api/input_dump.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "api/frame_record.h"
#include "api/settings.h"
#include "base/raw_format.h"

namespace nyxe {

namespace {

// Collects formatted pieces in one string. A piece is cut after 1023 characters, so long content
// has to be added in several calls, as the tables are. take moves the string out and belongs at
// the end.
class Text {
public:
    // The format is argument 2 for the attribute, because the hidden object pointer counts as 1.
    void add(const char* format, ...) __attribute__((format(printf, 2, 3))) {
        char line[1024];
        va_list values;
        va_start(values, format);
        std::vsnprintf(line, sizeof line, format, values);
        va_end(values);
        text_ += line;
    }

    std::string take() { return std::move(text_); }

private:
    std::string text_;
};

// Lists the faces as the caller gave them: unlike read_faces, it neither limits their number nor
// skips boxes without an area.
void add_faces(Text& text, const KEL_NYXE_Faces* faces) {
    if (faces == nullptr || faces->rects == nullptr || faces->face_cnt < 1) {
        text.add("face_cnt:0\r\n");
        return;
    }
    text.add("face_cnt:%d\r\n", faces->face_cnt);
    for (int i = 0; i < faces->face_cnt; ++i) {
        const __tag_rect& box = faces->rects[i];
        text.add("left:%d\r\ntop:%d\r\nright:%d\r\nbottom:%d\r\n", box.left, box.top, box.right, box.bottom);
        text.add("rotation:%d\r\n", faces->rotation);
    }
}

void add_frame(Text& text, const DumpRequest& request, int index) {
    const InputFrame& frame = request.capture.frames[static_cast<std::size_t>(index)];
    const _tag_RAWFrameInfo& info = frame.info;
    const InputFrame& first = request.capture.frames[0];
    // Format and Bayer order of frame 0 serve for every section.
    const std::uint32_t raw_format = first.image.pixelFormat;
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(raw_format, depth, bayer);
    const std::array<float, 3> gains = white_balance(info, bayer);

    if (index > 0) text.add("\r\n");
    text.add("[InputFrameIndex:%d]\r\n", index);
    text.add("redGain:%f\r\nblueGain:%f\r\n", gains[0], gains[2]);
    // A frame without a total gain, as when its isp gain is missing, is listed with that of frame
    // 0.
    text.add("totalGain:%f\r\n", is_missing(info.totalGain) ? first.info.totalGain : info.totalGain);
    text.add("sensorGain:%f\r\n", info.sensorGain);
    text.add("ispGain:%f\r\nadrc_gain:%f\r\n", info.ispGain, info.adrc_gain);
    text.add("EV[%d]:%f\r\n", index, frame.ev);
    // This value and the nine of CCM below are constants, not read from the capture.
    text.add("bFlashUsed:%d\r\n", 0);
    text.add("CCM:");
    for (int i = 0; i < 9; ++i) text.add("%f%s", 1.0, i < 8 ? ", " : "\r\n");
    text.add("shutter:%f\r\nluxIndex:%u\r\nexpIndex:%u\r\n", info.shutter, info.luxIndex, info.expIndex);
    for (int i = 0; i < 4; ++i) text.add("blackLevel[%d]:%u\r\n", i, info.blackLevel[i]);
    text.add("scene_mode:%d\r\ncamera_state:%u\r\n", request.scene_mode, request.capture.camera_state);
    text.add("camera_mode:%d\r\nraw_format:%u\r\n", request.camera_mode, raw_format);
    add_faces(text, request.faces);
}

void add_lens_shading(Text& text, const _tag_RAWFrameInfo& info) {
    constexpr const char* kNames[] = {"R", "Gr", "Gb", "B"};
    text.add("\r\nbEnableLSC:%lld\r\n", static_cast<long long>(info.bEnableLSC));
    text.add("nLscChannelLength:%d\r\n", info.nLscChannelLength[0]);
    text.add("i32LSCWidth:%d\r\ni32LSCHeight:%d\r\n", kLensShadingWidth, kLensShadingHeight);
    for (int channel = 0; channel < 4; ++channel) {
        text.add(" =======LSC Table %s=======\r\n", kNames[channel]);
        // Keeps a wrong length from the caller within the table; a length of 0 or less prints just
        // the heading.
        const int length = std::clamp(info.nLscChannelLength[channel], 0, KEL_NYXE_LSC_POINTS);
        for (int i = 0; i < length; ++i) {
            text.add("%f", info.lscTable[channel][i]);
            // Rows have 17 values: the break follows i = 16, 33 and so on. The last value gets no
            // comma.
            if (i < length - 1) text.add("%s%s", ", ", i % kLensShadingWidth == kLensShadingWidth - 1 ? "\r\n" : "");
        }
        text.add("\r\n\r\n");
    }
}

} // namespace

// Frame 0 is read for the lens shading whatever the count is, so it must be present.
std::string input_info_text(const DumpRequest& request) {
    Text text;
    text.add("Telvane NyxelarRaw Algorithm\r\n");
    for (int i = 0; i < static_cast<int>(request.capture.count); ++i) add_frame(text, request, i);
    add_lens_shading(text, request.capture.frames[0].info);
    return text.take();
}

std::string write_input_info(const std::string& directory, const DumpRequest& request) {
    // Tells apart files written within the same second, also from several threads. The third dump
    // of a process, at 4000 x 3000, ends in 0003_4000x3000.txt.
    static std::atomic<int> counter{0};
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    // Fills a local record, where std::localtime would share one between threads.
    localtime_r(&now, &local);
    const OvlxImage& first = request.capture.frames[0].image;
    Text name;
    name.add("/%d%02d%02d%02d%02d%02d%04d_%dx%d.txt", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
             local.tm_hour, local.tm_min, local.tm_sec, ++counter, first.width, first.height);
    const std::string path = directory + name.take();

    // The directory must exist already. When the file cannot be opened, an empty path is returned
    // and the text is not built.
    std::FILE* file = std::fopen(path.c_str(), "wb");
    if (file == nullptr) return {};
    const std::string text = input_info_text(request);
    std::fwrite(text.data(), 1, text.size(), file);
    std::fclose(file);
    return path;
}

void dump_input_info(const DumpRequest& request) {
    if (dump_requested()) write_input_info("/data/vendor/camera", request);
}

} // namespace nyxe

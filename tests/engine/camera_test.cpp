// A picture in every camera format, with padded rows, against OpenCV.
#include "engine/layers/camera.h"

#include <opencv2/imgproc.hpp>

#include "engine/layers/arrangement.h"
#include "engine/reference.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

// Builds camera pictures in memory, sends them through small nets and holds the output against
// values worked out by OpenCV, by plain loops or by hand. The larger tests share one path:
// picture() gives each pixel its luma and chroma, camera_buffer() lays them out as a format wants
// them with padded rows, run() takes that buffer through one layer, and to_bgr() turns the same
// pixels into the colours to expect. A row of the format table names the layout and the layers of
// one format, so a test just loops over it. Later tests use tiny pictures for odd sizes, chroma
// order, refusals and crops.
struct Format {
    const char* name;
    std::uint32_t layout;
    int rows_sharing_chroma;
    Op to_rgb, crop, rotate, from_rgb;
};

// NV12 goes through the layers of NV21; its layout alone tells which chroma byte comes first. It
// names no layer for the way back, and Op::Output in that place is the mark by which
// ColoursGoBackIntoEveryFormat skips it.
constexpr Format kFormats[] = {
    {"NV21", kNv21, 2, Op::NV21ToRGB, Op::Crop_NV21ToRGB_Resize, Op::Crop_NV21ToRGB_Rotate_Resize, Op::RGBToNV21},
    {"NV12", kNv12, 2, Op::NV21ToRGB, Op::Crop_NV21ToRGB_Resize, Op::Crop_NV21ToRGB_Rotate_Resize, Op::Output},
    {"I420", kI420, 2, Op::I420ToRGB, Op::Crop_I420ToRGB_Resize, Op::Crop_I420ToRGB_Rotate_Resize, Op::RGBToI420},
    {"YV12", kYv12, 2, Op::YV12ToRGB, Op::Crop_YV12ToRGB_Resize, Op::Crop_YV12ToRGB_Rotate_Resize, Op::RGBToYV12},
    {"4:2:2", kYuv422P, 1, Op::YUV422PToRGB, Op::Crop_YUV422PToRGB_Resize, Op::Crop_YUV422PToRGB_Rotate_Resize,
     Op::RGBToYUV422P},
    {"YUYV", kYuyv, 1, Op::YUYVToRGB, Op::Crop_YUYVToRGB_Resize, Op::Crop_YUYVToRGB_Rotate_Resize, Op::RGBToYUYV},
};

// A width of 250 is no multiple of 64, so the rows have gaps in all these formats: 250 bytes of
// luma take 256, 125 of a separate chroma plane take 128, and 500 of YUYV take 512.
constexpr int kWidth = 250, kHeight = 130;
constexpr std::size_t kRow = 64; // alignment of the caller's rows

// Luma and chroma of every pixel. Those that share chroma have the same; an odd last row has that of the rows above.
cv::Mat picture(const Format& format, int height = kHeight) {
    const int chroma_rows = height / format.rows_sharing_chroma;
    cv::Mat yuv(height, kWidth, CV_8UC3);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const double cx = x / 2 * 2;
            // Of 129 rows with 64 rows of chroma, row 128 would ask for chroma row 64. The cap
            // makes it 63, which gives 126, the same as for rows 126 and 127.
            const double cy = std::min(y / format.rows_sharing_chroma, chroma_rows - 1) * format.rows_sharing_chroma;
            // Luma stays within 68 to 188 and chroma within 93 to 163. Blue goes farthest, to 188
            // + 1.772 * 35 = 250 and 68 - 62 = 6, so no colour is cut at 0 or 255. Wider waves
            // would lose colours there and spoil the way back.
            yuv.at<cv::Vec3b>(y, x) = {cv::saturate_cast<uchar>(128 + 60 * std::sin(x * 0.05) * std::cos(y * 0.07)),
                                       cv::saturate_cast<uchar>(128 + 35 * std::sin(cx * 0.03 + 1)),
                                       cv::saturate_cast<uchar>(128 + 35 * std::cos(cy * 0.04 + cx * 0.01))};
        }
    return yuv;
}

std::size_t aligned(std::size_t size) { return (size + kRow - 1) / kRow * kRow; }

std::vector<std::uint8_t> camera_buffer(const Format& format, const cv::Mat& yuv) {
    const std::size_t row = aligned(kWidth), half = aligned(kWidth / 2);
    const auto height = static_cast<std::size_t>(yuv.rows);
    const auto rows = height / static_cast<std::size_t>(format.rows_sharing_chroma);
    // The planar size is that of 4:2:2, the largest: 256 bytes of luma a row and twice 128 of
    // chroma. Formats with half the chroma rows leave the end unused. Gaps and that end keep the 0
    // of a new vector, which expect_colours_to_go_back() counts on.
    std::vector<std::uint8_t> buffer(format.layout == kYuyv ? aligned(2 * kWidth) * height : row * height * 2);
    for (int y = 0; y < yuv.rows; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const cv::Vec3b p = yuv.at<cv::Vec3b>(y, x);
            const auto line = static_cast<std::size_t>(y), column = static_cast<std::size_t>(x);
            if (format.layout == kYuyv) {
                buffer[line * aligned(2 * kWidth) + 2 * column] = p[0];
                // An even column puts U behind its luma and an odd one V, so two pixels read Y U Y
                // V. V may come from the second pixel because picture() gave both the same chroma.
                buffer[line * aligned(2 * kWidth) + 2 * column + 1] = p[1 + x % 2];
                continue;
            }
            std::uint8_t* chroma = &buffer[row * height];
            const std::size_t below = std::min(line / static_cast<std::size_t>(format.rows_sharing_chroma), rows - 1);
            buffer[line * row + column] = p[0];
            if (format.layout == kNv21 || format.layout == kNv12) {
                // U goes to even columns in NV12 and to odd ones in NV21, V to the others. Column
                // 0 of NV21 compares true with false, so it takes p[2], which is V.
                chroma[below * row + column] = p[(x % 2 == 0) == (format.layout == kNv12) ? 1 : 2];
            } else {
                const bool v_first = format.layout == kYv12;
                chroma[below * half + column / 2] = p[v_first ? 2 : 1];
                chroma[(rows + below) * half + column / 2] = p[v_first ? 1 : 2];
            }
        }
    return buffer;
}

// Luma counts in full and chroma from 128. saturate_cast rounds to the nearest level and clips, so
// a layer that rounds may still be one level away. The channels stand as blue, green, red to match
// kBgr.
cv::Mat to_bgr(const cv::Mat& yuv) {
    cv::Mat bgr(yuv.size(), CV_8UC3);
    for (int y = 0; y < yuv.rows; ++y)
        for (int x = 0; x < yuv.cols; ++x) {
            const cv::Vec3d p = yuv.at<cv::Vec3b>(y, x);
            const double u = p[1] - 128, v = p[2] - 128;
            bgr.at<cv::Vec3b>(y, x) = {cv::saturate_cast<uchar>(p[0] + 1.772 * u),
                                       cv::saturate_cast<uchar>(p[0] - 0.344 * u - 0.714 * v),
                                       cv::saturate_cast<uchar>(p[0] + 1.402 * v)};
        }
    return bgr;
}

// Runs one layer on a picture of the camera and gives its three planes as a picture.
template <class Record, class Set> cv::Mat run(const Format& format, Op type, const cv::Mat& yuv, const Set& set) {
    NetWriter writer;
    const auto height = static_cast<std::uint32_t>(yuv.rows);
    // Two channels of full height stand for luma and chroma together in all layouts but YUYV, even
    // where half the chroma rows fill less than that.
    TensorForm form{{1, 2, height, kWidth, 1}, kU8, format.layout};
    if (format.layout == kYuyv) form.shape = {1, 1, height, 2 * kWidth, 1};
    const std::uint32_t in = writer.input(form), out = writer.tensor({.type = kU8});
    const std::uint32_t layer = writer.layer(type, {&in, 1}, {&out, 1});
    set(writer.parameters<Record>(layer));
    // Has to follow the parameters, as the crops take their output size from them, and to precede
    // the reading of the size, which the output buffer is made from.
    writer.infer_shape(layer);
    const cv::Size size(static_cast<int>(writer.tensor_at(out).shape[kW]),
                        static_cast<int>(writer.tensor_at(out).shape[kH]));
    writer.output(out);
    LoadedNet net(writer.finish());
    EXPECT_EQ(net.create(), kNetOk);
    const std::vector<std::uint8_t> buffer = camera_buffer(format, yuv);
    // Declares the gaps that camera_buffer() left behind the rows. The output gets no such call:
    // its rows are dense, as the picture that receives them is.
    const std::uint32_t alignment[] = {kRow, 1, 1, 1};
    qubo_set_input_shape4d(net.get(), 0, alignment);
    qubo_set_input_data(net.get(), 0, buffer.data());
    std::vector<cv::Mat> planes(3);
    cv::Mat all(3 * size.height, size.width, CV_8UC1);
    qubo_set_output_data(net.get(), 0, all.data);
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    for (int c = 0; c < 3; ++c)
        planes[static_cast<std::size_t>(c)] = all.rowRange(c * size.height, (c + 1) * size.height);
    cv::Mat result;
    cv::merge(planes, result);
    return result;
}

double largest_difference(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF); }

// Interpolation drops fractions twice for luma and for chroma, so that single samples lose up to five levels.
void expect_alike(const cv::Mat& a, const cv::Mat& b, const cv::Mat& where, const char* name) {
    cv::Mat difference;
    cv::absdiff(a, b, difference);
    const cv::Scalar mean = cv::mean(difference, where);
    EXPECT_LE(std::max({mean[0], mean[1], mean[2]}), 2) << name;
    // Blanks what lies outside the mask, because the norm below looks at the whole picture. The
    // mean was given the mask itself.
    difference.setTo(cv::Scalar::all(0), where == 0);
    EXPECT_LE(cv::norm(difference, cv::NORM_INF), 5) << name;
}

TEST(Camera, ConvertsEveryFormat) {
    for (const Format& format : kFormats) {
        const cv::Mat yuv = picture(format);
        const cv::Mat bgr = run<KelN_ColorConvertLayer>(format, format.to_rgb, yuv, [](auto& p) { p.chlorder = kBgr; });
        EXPECT_LE(largest_difference(bgr, to_bgr(yuv)), 1) << format.name;
        // Left alone, the layer gives red, green, blue. After the exchange the two pictures must
        // be equal to the last bit, so the order of the channels may not change the rounding.
        const cv::Mat rgb = run<KelN_ColorConvertLayer>(format, format.to_rgb, yuv, [](auto&) {});
        cv::Mat swapped;
        cv::cvtColor(rgb, swapped, cv::COLOR_RGB2BGR);
        EXPECT_EQ(largest_difference(bgr, swapped), 0) << format.name;

        const cv::Mat odd = picture(format, kHeight - 1);
        const cv::Mat odd_bgr =
            run<KelN_ColorConvertLayer>(format, format.to_rgb, odd, [](auto& p) { p.chlorder = kBgr; });
        EXPECT_LE(largest_difference(odd_bgr, to_bgr(odd)), 1) << format.name << " with an odd height";
    }
}

TEST(Camera, CropsPastTheEdgeAndResizes) {
    // Both starts are odd, so the crop begins on the second pixel of a pair and, where rows share
    // chroma, on the second row of two.
    const cv::Rect crop(171, 61, 100, 90); // ends 21 columns and 21 rows behind the picture
    for (const Format& format : kFormats)
        for (const std::uint32_t mode : {kBilinear, kNearest}) {
            const cv::Mat yuv = picture(format);
            const cv::Mat bgr = run<KelN_CropToRgbResizeLayer>(format, format.crop, yuv, [&](auto& p) {
                // The layer wants the height before the width, unlike cv::Rect.
                p.crop = {crop.x, crop.y, crop.height, crop.width};
                p.chlorder = kBgr;
                p.mode = mode;
                p.width = 80;
                p.height = 120;
            });
            cv::Mat wide, resized;
            // OpenCV takes no rectangle that leaves its picture, so the last row and column are
            // repeated 50 times, of which the crop needs 21. The resizing then works on luma and
            // chroma, and the colours are made last.
            cv::copyMakeBorder(yuv, wide, 0, 50, 0, 50, cv::BORDER_REPLICATE);
            cv::resize(wide(crop), resized, {80, 120}, 0, 0, mode == kBilinear ? cv::INTER_LINEAR : cv::INTER_NEAREST);
            if (mode == kNearest) {
                EXPECT_LE(largest_difference(bgr, to_bgr(resized)), 1) << format.name;
            } else {
                expect_alike(bgr, to_bgr(resized), cv::Mat(bgr.size(), CV_8UC1, cv::Scalar(255)), format.name);
            }
        }
}

TEST(Camera, TurnsAndResizes) {
    for (const Format& format : kFormats) {
        const cv::Mat yuv = picture(format);
        const cv::Mat bgr = run<KelN_CropRotateResizeLayer>(format, format.rotate, yuv, [](auto& p) {
            p.crop_width = 120;
            p.crop_height = 90;
            p.angle = 30;
            p.source_x = 215;
            p.source_y = 50;
            p.output_x = 48;
            p.output_y = 36;
            p.zoom = 1;
            p.width = 96;
            p.height = 72;
            p.chlorder = kBgr;
        });
        const double scale = 120.0 / 96, c = scale * std::cos(CV_PI / 6), s = scale * std::sin(CV_PI / 6);
        // Leads from the output back to the source, as WARP_INVERSE_MAP says. At (48, 36) the
        // terms with c and s cancel and (215, 50) remains. At (95, 36) the column is 215 + 47 *
        // 1.0825, about 266, so this part lies outside the 250 columns.
        const cv::Matx23d back(c, s, 215 - c * 48 - s * 36, -s, c, 50 + s * 48 - c * 36);
        cv::Mat turned, inside, outside;
        cv::warpAffine(yuv, turned, back, {96, 72}, cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
        cv::warpAffine(cv::Mat(yuv.size(), CV_8UC1, cv::Scalar(255)), inside, back, {96, 72},
                       cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
        // Both masks shrink, so that the seam, where samples blend with what is outside, belongs
        // to neither. An empty kernel means one of 3 x 3.
        cv::erode(inside == 0, outside, cv::Mat());
        cv::erode(inside, inside, cv::Mat(), {-1, -1}, 2);
        inside = inside == 255;
        // A mask that is almost empty would let the comparison pass without testing much. The
        // output has 6912 pixels.
        EXPECT_GT(cv::countNonZero(inside), 4000);
        expect_alike(bgr, to_bgr(turned), inside, format.name);
        EXPECT_GT(cv::countNonZero(outside), 100);
        // Outside, the colours themselves must be zero. The reference cannot serve here: to_bgr()
        // makes a green of 135 out of zero luma and chroma.
        EXPECT_EQ(cv::norm(bgr, cv::NORM_INF, outside), 0) << format.name << " is not black outside";
    }
}

void expect_colours_to_go_back(const Format& format, std::uint32_t between) {
    SCOPED_TRACE(::testing::Message() << format.name << " through type " << between);
    const cv::Mat yuv = picture(format);
    // There and back again: the buffer that comes out is the one that went in, but for rounding.
    NetWriter writer;
    TensorForm form{{1, 2, kHeight, kWidth, 1}, kU8, format.layout};
    if (format.layout == kYuyv) form.shape = {1, 1, kHeight, 2 * kWidth, 1};
    const std::uint32_t in = writer.input(form), rgb = writer.tensor({.type = between}),
                        out = writer.tensor({.type = kU8, .layout = format.layout});
    writer.layer(format.to_rgb, {&in, 1}, {&rgb, 1});
    writer.layer(format.from_rgb, {&rgb, 1}, {&out, 1});
    writer.output(out);
    LoadedNet net(writer.finish());
    // A failure leaves just this function, so the caller's loop goes on with the next format.
    ASSERT_EQ(net.create(), kNetOk);
    const std::vector<std::uint8_t> buffer = camera_buffer(format, yuv);
    std::vector<std::uint8_t> back(buffer.size());
    const std::uint32_t alignment[] = {kRow, 1, 1, 1};
    qubo_set_input_shape4d(net.get(), 0, alignment);
    qubo_set_output_shape4d(net.get(), 0, alignment);
    qubo_set_input_data(net.get(), 0, buffer.data());
    qubo_set_output_data(net.get(), 0, back.data());
    ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    int largest = 0;
    // Gaps and unused bytes are compared too. Both buffers began as zeros, so a layer that writes
    // picture data into the gaps is noticed. The bytes become int before the subtraction and
    // cannot wrap.
    for (std::size_t i = 0; i < back.size(); ++i) largest = std::max(largest, std::abs(back[i] - buffer[i]));
    EXPECT_LE(largest, 2);
}

TEST(Camera, ColoursGoBackIntoEveryFormat) {
    for (const Format& format : kFormats)
        if (format.from_rgb != Op::Output) expect_colours_to_go_back(format, kU8);
    expect_colours_to_go_back(kFormats[0], kF32);
}

TEST(Camera, KnownColours) {
    const auto planes = [](int a, int b, int c) {
        return Values<std::uint8_t>({1, 3, 2, 2}, [=](std::size_t i) { return i < 4 ? a : i < 8 ? b : c; });
    };
    // A colour, then its Y, U and V. Red has a luma of 0.299 * 255 = 76.2, and its V of 128 + (255
    // - 76.2) / 1.402 = 255.5 is held at 255.
    const std::array<int, 3> cases[][2] = {{{255, 0, 0}, {76, 85, 255}},
                                           {{0, 255, 0}, {150, 44, 21}},
                                           {{0, 0, 255}, {29, 255, 107}},
                                           {{10, 20, 30}, {18, 135, 122}}};
    for (const auto& [rgb, yuv] : cases) {
        OneLayer layer(Op::RGBToYUYV, {{.type = kU8}});
        const auto out = layer.input(planes(rgb[0], rgb[1], rgb[2])).run<std::uint8_t>();
        EXPECT_EQ(out.data[0], yuv[0]);
        EXPECT_EQ(out.data[1], yuv[1]);
        EXPECT_EQ(out.data[3], yuv[2]);
    }
    OneLayer wrong(Op::RGBToYUYV, {{.type = kU8}});
    wrong.input(planes(1, 2, 3)).parameters<KelN_ColorConvertLayer>().chlorder = 2;
    EXPECT_EQ(wrong.run_code(), kNetUnsupported);
    OneLayer u_first(Op::YV12ToRGB, {{.type = kU8}});
    // The layer expects V first, but the layout says U first. It has to refuse, since going ahead
    // would exchange the two chroma planes without a word.
    u_first.input(Values<std::uint8_t>({1, 2, 4, 8}, [](std::size_t) { return 0; }), {.layout = kI420});
    EXPECT_EQ(u_first.run_code(), kNetUnsupported);
    OneLayer floats(Op::YUYVToRGB);
    EXPECT_EQ(floats.input(Values<std::uint8_t>({1, 1, 2, 8}, [](std::size_t) { return 0; })).run_code(),
              kNetUnsupported);
}

// On the way in they keep what lies beyond a byte, on the way out they lose their fraction.
TEST(Camera, FloatColours) {
    // Green gives 149 here but 150 from bytes in KnownColours, as its luma of 149.7 is cut, not
    // rounded. The second luma is 0.299 * 300 - 0.587 * 50 = 60.35; with colours clipped to a byte
    // beforehand it would be 76. NAN ends as 255 in all three bytes.
    const struct {
        float rgb[3];
        std::vector<std::uint8_t> yvu;
    } cases[] = {{{0, 255, 0}, {149, 21, 43}}, {{300, -50, 0}, {60, 255, 93}}, {{NAN, 0, 0}, {255, 255, 255}}};
    // Luma and V are 0, and U, the sixth byte, is 10. Red is then 1.402 * (0 - 128) = -179.456 and
    // blue 1.772 * (10 - 128) = -209.096, both far below a byte.
    const Values<std::uint8_t> dark({1, 2, 2, 2}, [](std::size_t i) { return i == 5 ? 10 : 0; });
    for (const std::uint32_t order : {kRgb, kBgr}) {
        // This mapping is its own inverse, so it finds the colour of a plane on the way in and the
        // plane of a colour on the way out.
        const auto plane = [&](std::size_t colour) { return order == kBgr ? 2 - colour : colour; };
        for (const auto& [rgb, yvu] : cases) {
            const Values<float> colours({1, 3, 2, 2}, [&](std::size_t i) { return rgb[plane(i / 4)]; });
            OneLayer layer(Op::RGBToNV21, {{.type = kU8, .layout = kNv21}});
            layer.input(colours).parameters<KelN_ColorConvertLayer>().chlorder = order;
            const auto out = layer.run<std::uint8_t>();
            EXPECT_EQ(std::vector<std::uint8_t>(&out.data[3], &out.data[6]), yvu);
        }
        OneLayer layer(Op::NV21ToRGB);
        layer.input(dark, {.layout = kNv21}).parameters<KelN_ColorConvertLayer>().chlorder = order;
        const auto out = layer.run();
        EXPECT_NEAR(out.data[4 * plane(0)], -179.456, 1e-3);
        EXPECT_NEAR(out.data[4 * plane(1)], 132.0185, 1e-3);
        EXPECT_NEAR(out.data[4 * plane(2)], -209.096, 1e-3);
    }
}

TEST(Camera, OddLastRowsAndColumnsTakeTheChromaBesideThem) {
    // From a luma of 100 they make red 100 + 1.402 * 72 = 201, green 100 - 0.714 * 72 = 49 and
    // blue 100. The filler of 100 read as chroma would give other colours.
    constexpr std::uint8_t u = 128, v = 200;
    // Chroma sizes round down. For 3 rows of 5 pixels, I420 has one row of two samples in a plane
    // and 4:2:2 has three such rows. NV21 has one row of five bytes, where the last column finds a
    // V but must borrow the U before it.
    const struct {
        std::uint32_t layout;
        Op type;
        std::vector<std::uint8_t> chroma; // of 3 x 5 pixels
    } cases[] = {{kNv21, Op::NV21ToRGB, {v, u, v, u, v}},
                 {kI420, Op::I420ToRGB, {u, u, v, v}},
                 {kYuv422P, Op::YUV422PToRGB, {u, u, u, u, u, u, v, v, v, v, v, v}}};
    for (const auto& [layout, type, chroma] : cases) {
        Values<std::uint8_t> picture({1, 2, 3, 5}, [](std::size_t) { return 100; });
        std::copy(chroma.begin(), chroma.end(), picture.data.begin() + 15);
        OneLayer layer(type, {{.type = kU8}});
        const auto out = layer.input(picture, {.layout = layout}).run<std::uint8_t>();
        EXPECT_EQ(out.data, expected<std::uint8_t>({1, 3, 3, 5, 1},
                                                   [](auto, auto c, auto, auto) {
                                                       return c == 0 ? 201 : c == 1 ? 49 : 100;
                                                   })
                                .data)
            << layout;
        if (layout != kNv21) continue;
        OneLayer exact(type);
        const auto floats = exact.input(picture, {.layout = layout}).run();
        for (std::size_t i = 0; i < out.data.size(); ++i) EXPECT_NEAR(floats.data[i], out.data[i], 0.5) << i;
    }
}

// Runs a net on a buffer of this layout, whatever that of its input, and gives its output in the other one.
std::vector<std::uint8_t> run_as(Op type, const TensorForm& input, const TensorForm& output, std::uint32_t from,
                                 std::uint32_t to, const std::vector<std::uint8_t>& data) {
    NetWriter writer;
    const std::uint32_t in = writer.input(input), out = writer.tensor(output);
    writer.layer(type, {&in, 1}, {&out, 1});
    writer.output(out);
    LoadedNet net(writer.finish());
    EXPECT_EQ(net.create(), kNetOk);
    // Room for three planes of 4 x 8. A camera picture fills less and the rest stays 0, so that
    // whole vectors can be compared.
    std::vector<std::uint8_t> result(3 * 4 * 8);
    // These name the layouts of the caller's buffers, which may differ from those the net was
    // written with. They are set before the run, which has to bridge the difference.
    qubo_set_input_layout(net.get(), 0, from);
    qubo_set_output_layout(net.get(), 0, to);
    qubo_set_input_data(net.get(), 0, data.data());
    qubo_set_output_data(net.get(), 0, result.data());
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    return result;
}

TEST(Camera, PairsOfChromaHaveAnOrder) {
    std::vector<std::uint8_t> v_first(2 * 4 * 8), rgb(3 * 4 * 8);
    // After 32 bytes of luma, V climbs from 92 at even places and U falls from 157 at odd ones.
    // Within the 16 bytes of chroma they stay far apart, so an exchange changes the colours.
    for (std::size_t i = 0; i < v_first.size(); ++i)
        v_first[i] = static_cast<std::uint8_t>(i < 32 ? 100 + i : i % 2 == 0 ? 60 + i : 190 - i);
    for (std::size_t i = 0; i < rgb.size(); ++i) rgb[i] = static_cast<std::uint8_t>(i * 37);
    const auto exchanged = [](std::vector<std::uint8_t> picture) {
        for (std::size_t i = 32; i < 48; i += 2) std::swap(picture[i], picture[i + 1]);
        return picture;
    };
    const TensorForm colours{.type = kU8}, nv21{{1, 2, 4, 8, 1}, kU8, kNv21}, nv12{{1, 2, 4, 8, 1}, kU8, kNv12};
    const auto wanted = run_as(Op::NV21ToRGB, nv21, colours, kNv21, kPlanar, v_first);
    // Proves that the order can be seen at all. Otherwise a layer that ignored it would pass the
    // equalities below.
    EXPECT_NE(wanted, run_as(Op::NV21ToRGB, nv21, colours, kNv21, kPlanar, exchanged(v_first)));
    for (const TensorForm& net : {nv21, nv12}) {
        EXPECT_EQ(run_as(Op::NV21ToRGB, net, colours, kNv21, kPlanar, v_first), wanted);
        EXPECT_EQ(run_as(Op::NV21ToRGB, net, colours, kNv12, kPlanar, exchanged(v_first)), wanted);
    }
    const TensorForm planes{{1, 3, 4, 8, 1}, kU8};
    const auto back = run_as(Op::RGBToNV21, planes, {.type = kU8, .layout = kNv21}, kPlanar, kNv21, rgb);
    EXPECT_EQ(run_as(Op::RGBToNV21, planes, {.type = kU8, .layout = kNv21}, kPlanar, kNv12, rgb), exchanged(back));
    EXPECT_EQ(run_as(Op::RGBToNV21, planes, {.type = kU8, .layout = kNv12}, kPlanar, kNv12, rgb), exchanged(back));
}

TEST(Camera, PicturesPassThroughLayersThatLeaveThemAlone) {
    const auto run = [](Op first, std::uint32_t layout, Op convert) {
        NetWriter writer;
        std::uint32_t in = writer.input({{1, 2, 6, 10, 1}, kU8, layout}); // the rows have gaps
        // Op::Input stands for no layer in front, which gives the result the others are compared
        // with.
        if (first != Op::Input) {
            const std::uint32_t passed = writer.tensor({.type = kU8, .layout = layout});
            const std::uint32_t layer = writer.layer(first, {&in, 1}, {&passed, 1});
            if (first == Op::Reshape) std::fill_n(writer.parameters<KelN_ReshapeLayer>(layer).shape, 4, 0);
            constexpr std::uint32_t kStay[] = {0, 1, 2, 3};
            if (first == Op::Permute) std::copy_n(kStay, 4, writer.parameters<KelN_PermuteLayer>(layer).order);
            in = passed;
        }
        const std::uint32_t out = writer.tensor({.type = kU8});
        writer.layer(convert, {&in, 1}, {&out, 1});
        writer.output(out);
        LoadedNet net(writer.finish());
        EXPECT_EQ(net.create(), kNetOk);
        std::vector<std::uint8_t> data(120), result(180);
        for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::uint8_t>(60 + i);
        qubo_set_input_data(net.get(), 0, data.data());
        qubo_set_output_data(net.get(), 0, result.data());
        EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
        return result;
    };
    for (const auto& [layout, convert] : {std::pair{kI420, Op::I420ToRGB}, {kYv12, Op::YV12ToRGB}}) {
        const auto wanted = run(Op::Input, layout, convert);
        for (const Op first : {Op::Copy, Op::Reshape, Op::Permute, Op::ChannelShuffle, Op::Slice})
            EXPECT_EQ(run(first, layout, convert), wanted) << static_cast<int>(first);
    }
}

TEST(Camera, PixelsNeedNotComeInPairs) {
    constexpr std::uint8_t u = 128, v = 200;
    // Three pixels a row, as luma and chroma in turns.
    OneLayer packed(Op::YUYVToRGB, {{.type = kU8}});
    // The third pixel of a row has a U but no V, and takes the V of the pair before.
    const auto out = packed
                         .input(Values<std::uint8_t>({1, 1, 2, 6}, {100, u, 100, v, 100, u, 100, u, 100, v, 100, u}),
                                {.layout = kYuyv})
                         .run<std::uint8_t>();
    OneLayer apart(Op::NV21ToRGB, {{.type = kU8}});
    const auto same =
        apart.input(Values<std::uint8_t>({1, 1, 2, 3}, [](std::size_t) { return 100; }), {.layout = kYPlane})
            .input(Values<std::uint8_t>({1, 1, 1, 3}, {v, u, v}), {.layout = kVuPlane})
            .run<std::uint8_t>();
    const auto wanted = expected<std::uint8_t>({1, 3, 2, 3, 1}, [](auto, auto c, auto, auto) {
        return c == 0 ? 201 : c == 1 ? 49 : 100;
    });
    expect_near(out, wanted);
    expect_near(same, wanted);
    OneLayer back(Op::RGBToYUYV, {{.type = kU8}});
    const auto yuyv = back.input(wanted).run<std::uint8_t>();
    ASSERT_EQ(yuyv.shape, (Shape{1, 1, 2, 6, 1}));
    for (const std::size_t luma : {0, 2, 4, 6, 8, 10}) EXPECT_NEAR(yuyv.data[luma], 100, 1);
    EXPECT_NEAR(yuyv.data[3], v, 1);
}

TEST(Camera, PlainCrops) {
    const auto in = noise<float>({2, 3, 7, 9});
    // None begins before the picture; behind it, its last row and column go on.
    for (const auto& [left, top] : {std::pair{6, 4}, {-6, 2}, {3, -4}}) {
        OneLayer layer(Op::Crop);
        layer.input(in).parameters<KelN_CropLayer>().crop = {left, top, 5, 5};
        const auto x0 = static_cast<std::uint32_t>(std::max(left, 0)),
                   y0 = static_cast<std::uint32_t>(std::max(top, 0));
        expect_near(layer.run(), expected<float>({2, 3, 5, 5, 1}, [&](auto n, auto c, auto y, auto x) {
                        return at(in, n, c, std::min(y0 + y, 6u), std::min(x0 + x, 8u));
                    }));
    }
    const auto bytes = noise<std::uint8_t>({2, 3, 20, 30});
    OneLayer resized(Op::Crop_Resize, {{.type = kU8}});
    // Twelve columns shrink to six and ten rows stay ten, so the nearest samples are columns 3, 5,
    // 7 and so on, with the rows taken one by one.
    resized.input(bytes).parameters<KelN_CropResizeLayer>() = {{}, {3, 5, 10, 12}, kNearest, 6, 10, {}};
    expect_near(resized.run<std::uint8_t>(),
                expected<std::uint8_t>({2, 3, 10, 6, 1}, [&](auto n, auto c, auto y, auto x) {
                    return at(bytes, n, c, 5 + y, 3 + 2 * x);
                }));
    for (const std::uint32_t mode : {kBilinear, kNearest}) {
        // The start moves to the first pixel and the size does not change, so both modes have to
        // give an exact copy.
        resized.parameters<KelN_CropResizeLayer>() = {{}, {-7, -9, 10, 12}, mode, 12, 10, {}};
        expect_near(resized.run<std::uint8_t>(),
                    expected<std::uint8_t>({2, 3, 10, 12, 1}, [&](auto... place) { return at(bytes, place...); }));
    }
    resized.parameters<KelN_CropResizeLayer>().crop.width = 0;
    EXPECT_EQ(resized.run_code(), kNetInvalid);
}

TEST(Camera, CropsOfPairsRepeatTheLastRowsOfBothPlanes) {
    // Every byte tells its row and column; the chroma has 4 rows.
    const auto sample = [](std::uint32_t y, std::uint32_t x) { return 16 * y + x; };
    const Values<std::uint8_t> in({1, 2, 8, 10}, [&](std::size_t i) { return sample(i / 10, i % 10); });
    OneLayer layer(Op::Crop, {{.type = kU8, .layout = kNv21}});
    layer.input(in, {.layout = kNv21}).parameters<KelN_CropLayer>().crop = {3, 4, 6, 4};
    const auto out = layer.run<std::uint8_t>();
    ASSERT_EQ(out.shape, (Shape{1, 2, 6, 4, 1}));
    for (std::uint32_t y = 0; y < 6; ++y)
        for (std::uint32_t x = 0; x < 4; ++x) {
            EXPECT_EQ(out.data[y * 4 + x], sample(std::min(4 + y, 7u), 3 + x) % 256);
            if (y >= 3) continue;
            // Chroma starts at column 2, because a start at 3 would split a pair and exchange V
            // and U. Its rows start at 4 / 2 = 2 and end at 3, so the three output rows are 2, 3
            // and 3.
            EXPECT_EQ(out.data[24 + y * 4 + x], sample(8 + std::min(2 + y, 3u), 2 + x) % 256);
        }
}

TEST(Camera, TurnsPicturesOf16Bits) {
    const Values<std::uint16_t> in({2, 1, 12, 12}, [](std::size_t i) { return 65535 - i * 100; });
    OneLayer layer(Op::Crop_Rotate_Resize, {{.type = kU16}});
    auto& p = layer.input(in).parameters<KelN_CropRotateResizeLayer>();
    p.crop_height = p.crop_width = p.height = p.width = 4;
    p.source_x = 10; // the last column counts only as a neighbour
    p.source_y = 1;
    p.output_x = p.output_y = 2;
    p.zoom = 1;
    // With the matrix of TurnsAndResizes, cosine 0 and sine 1, output (x, y) comes from column 10
    // + (y - 2) = 8 + y and row 1 - (x - 2) = 3 - x. For y = 3 that is column 11, the last, and
    // the output is 0.
    p.angle = 90;
    const auto out = layer.run<std::uint16_t>();
    // A row of the output walks up a column of the picture.
    expect_near(
        out,
        expected<std::uint16_t>({2, 1, 4, 4, 1},
                                [&](auto n, auto, auto y, auto x) { return y == 3 ? 0 : at(in, n, 0, 3 - x, 8 + y); }),
        1e-4);
}

} // namespace
} // namespace nyxe::engine::testing

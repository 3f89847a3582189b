// Whole pictures from one format to another.
#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/camera/camera.h"
#include "engine/cpu/camera/colours.h"
#include "engine/cpu/camera/refusals.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/layers/camera.h"

namespace nyxe::engine {
namespace {

// Even, so that each stretch starts on the first column of a pair and ChromaRow needs half as many
// entries.
constexpr std::int32_t kStretch = 1024; // columns at a time

// What the chroma of a row adds to its colours, for every pair of columns.
struct ChromaRow {
    // Sixteen bits are enough: the widest shift is that of blue, from -227 to 225.
    std::int16_t red[kStretch / 2], green[kStretch / 2], blue[kStretch / 2];

    // kStep is the distance between chroma samples in memory, while the results are packed.
    // `first` lets a single pair be put behind those already there.
    template <int kStep>
    void fill(const std::uint8_t* u, const std::uint8_t* v, std::int32_t pairs, std::int32_t first = 0) {
        for (std::int32_t i = 0; i < pairs; ++i) {
            const ChromaShift shift = chroma_shift(u[i * kStep], v[i * kStep]);
            red[first + i] = static_cast<std::int16_t>(shift.red);
            green[first + i] = static_cast<std::int16_t>(shift.green);
            blue[first + i] = static_cast<std::int16_t>(shift.blue);
        }
    }
};

template <int kStep>
void add_luma(const std::uint8_t* luma_row, const std::int16_t* shift, std::uint8_t* out, std::int32_t count) {
    for (std::int32_t i = 0; i < count / 2; ++i) {
        out[2 * i] = clamped(luma_row[2 * i * kStep] + shift[i]);
        out[2 * i + 1] = clamped(luma_row[(2 * i + 1) * kStep] + shift[i]);
    }
    // An odd count leaves one column with a pair of its own: for 5 columns the loop writes 0 to 3,
    // and column 4 takes shift[2].
    if (count % 2 != 0) out[count - 1] = clamped(luma_row[(count - 1) * kStep] + shift[count / 2]);
}

// `planes` are those of red, green and blue. Steps between samples are known to the compiler.
template <int kLumaStep, int kChromaStep>
void convert(const Picture<const std::uint8_t>& picture, const Component<std::uint8_t> (&planes)[3]) {
    const auto& [luma_plane, u, v] = picture.components;
    // Rows that share their chroma are converted together.
    const std::int32_t together = u.odd_row == 0 ? 2 : 1;
    // Filled once per stretch and then used by every row of the group, so shared chroma is not
    // computed twice.
    ChromaRow chroma;
    for (std::int32_t y = 0; y < picture.height; y += together)
        for (std::int32_t x = 0; x < picture.width; x += kStretch) {
            const std::int32_t count = std::min(kStretch, picture.width - x);
            // Columns of this stretch that have chroma of their own. With a width of 7 and a
            // last_column of 5 this is 6: three pairs are filled, and column 6 gets a copy of the
            // last pair at index 3. If the stretch begins behind last_column it is 0, and only the
            // copy is made.
            const std::int32_t with_chroma = std::min(count - 1, u.last_column - x) + 1;
            chroma.fill<kChromaStep>(&u.row(y)[x], &v.row(y)[x], (with_chroma + 1) / 2);
            if (with_chroma < count)
                chroma.fill<kChromaStep>(&u.row(y)[u.last_column], &v.row(y)[v.last_column], 1, count / 2);
            // The bound on the height cuts the group to one row at the end of a picture of odd
            // height.
            for (std::int32_t row = y; row < std::min(y + together, picture.height); ++row) {
                const std::uint8_t* luma_row = &luma_plane.row(row)[x];
                add_luma<kLumaStep>(luma_row, chroma.red, &planes[0].row(row)[x], count);
                add_luma<kLumaStep>(luma_row, chroma.green, &planes[1].row(row)[x], count);
                add_luma<kLumaStep>(luma_row, chroma.blue, &planes[2].row(row)[x], count);
            }
        }
}

// Neither rounded nor cut: networks take these as they are.
void convert_to_floats(const Picture<const std::uint8_t>& picture, const Grid<float>& out, bool blue_first) {
    const auto& [luma_plane, u, v] = picture.components;
    for (std::int32_t y = 0; y < picture.height; ++y) {
        // Only the first and third planes change places. The batch index is 0 because the caller
        // passes a grid already placed at its picture.
        float* const red = out.row(0, blue_first ? 2 : 0, 0, y);
        float* const green = out.row(0, 1, 0, y);
        float* const blue = out.row(0, blue_first ? 0 : 2, 0, y);
        for (std::int32_t x = 0; x < picture.width; ++x) {
            const auto light = static_cast<float>(luma_plane.row(y)[x]);
            // Columns behind the last one with chroma reuse that one, as in convert.
            const std::int32_t pair = std::min(x, u.last_column);
            const float from_u = static_cast<float>(u.row(y)[pair]) - 128.0f,
                        from_v = static_cast<float>(v.row(y)[pair]) - 128.0f;
            // Results can leave the range of a byte: luma 255 with v at 255 gives about 433.
            red[x] = light + 1.402f * from_v;
            green[x] = light - 0.34414f * from_u - 0.71414f * from_v;
            blue[x] = light + 1.772f * from_u;
        }
    }
}

bool has_size(const KelN_Tensor& tensor, std::uint32_t channels, std::int32_t width, std::int32_t height) {
    return tensor.shape[kC] == channels && tensor.shape[kW] == static_cast<std::uint32_t>(width) &&
           tensor.shape[kH] == static_cast<std::uint32_t>(height);
}

// A row of the colours that become luma and chroma.
struct ByteRow {
    // Indexed by column without a step, so the samples of a row must be adjacent. The pointers are
    // borrowed from the input.
    const std::uint8_t *red, *green, *blue;

    // The qualifier is needed because the member hides the function of the same name.
    std::uint8_t luma(std::int32_t x) const { return engine::luma(red[x], green[x], blue[x]); }
    std::uint8_t u(std::int32_t x) const { return chroma_u(red[x], green[x], blue[x]); }
    std::uint8_t v(std::int32_t x) const { return chroma_v(red[x], green[x], blue[x]); }
};

// Floats lose their fraction instead of being rounded.
struct FloatRow {
    const float *red, *green, *blue;

    std::uint8_t luma(std::int32_t x) const {
        return to_sample(0.299f * red[x] + 0.587f * green[x] + 0.114f * blue[x]);
    }
    // The three weights add up to zero, here and in v, so grey of any brightness ends up at about
    // 128.
    std::uint8_t u(std::int32_t x) const {
        return to_sample(-0.1687f * red[x] - 0.3313f * green[x] + 0.5f * blue[x] + 128.0f);
    }
    std::uint8_t v(std::int32_t x) const {
        return to_sample(0.5f * red[x] - 0.4187f * green[x] - 0.0813f * blue[x] + 128.0f);
    }
};

template <class Row> void write_luma(const Row& colours, const SampleRow<std::uint8_t>& out, std::int32_t width) {
    // Kept apart so that the compiler sees adjacent output and can work on many pixels at once.
    if (out.step == 1) {
        NYXE_INDEPENDENT_STEPS
        for (std::int32_t x = 0; x < width; ++x) out.data[x] = colours.luma(x);
    } else {
        for (std::int32_t x = 0; x < width; ++x) out.data[x * out.step] = colours.luma(x);
    }
}

// Luma of every pixel; chroma of the lower right one of those that share it.
template <class RowAt> void write_picture(const Picture<std::uint8_t>& out, const RowAt& row_at) {
    const auto& [luma_plane, u, v] = out.components;
    const bool shares_rows = u.odd_row == 0;
    for (std::int32_t y = 0; y < out.height; ++y) {
        const auto colours = row_at(y);
        write_luma(colours, luma_plane.row(y), out.width);
        // Of two rows that share chroma the lower one writes it, so the upper one is passed over
        // unless it is the last. With a height of 5, chroma is written at rows 1, 3 and 4.
        if (shares_rows && y % 2 == 0 && y + 1 < out.height) continue;
        const SampleRow<std::uint8_t> u_row = u.row(y), v_row = v.row(y);
        for (std::int32_t pair = 0; 2 * pair < out.width; ++pair) {
            // Pair 1 takes column 3. At a width of 5, pair 2 would take column 5, which does not
            // exist, and falls back to 4.
            const std::int32_t x = std::min(2 * pair + 1, out.width - 1);
            u_row.data[pair * u_row.step] = colours.u(x);
            v_row.data[pair * v_row.step] = colours.v(x);
        }
    }
}

std::uint32_t refuse_odd_size(PictureFormat format) {
    // This format is refused for its height alone and with another code than the rest. kYuyv does
    // not get here, as the caller exempts it.
    if (format == PictureFormat::kNv)
        return KELN_FAIL(kNetUnsupported, "[ERROR] The height of NV21 should be even in RGBTONV21.");
    const char* name = format == PictureFormat::kI420   ? "RGBTOI420"
                       : format == PictureFormat::kYv12 ? "RGBTOYV12"
                                                        : "RGBTOYUV422P";
    return KELN_FAIL(kNetInvalid, "[ERROR] The height or width of output should be even in %s", name);
}

} // namespace

std::uint32_t convert_to_rgb(const OperatorCall& call, PictureFormat format) {
    const std::uint32_t order = call.layer<KelN_ColorConvertLayer>().chlorder;
    if (const std::uint32_t code = check_types(call); code != kNetOk) return code;
    // From here on the order is at most kBgr, so the tests against kBgr below are enough to tell
    // where red lies.
    if (order > kBgr) return refuse_order(call, order);
    // The layout is checked only when the whole picture comes in one tensor.
    if (format == PictureFormat::kYv12 && call.inputs() == 1 && call.input().layout != kYv12)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Input Data Layout (datalayout:%u, chlorder:%u).",
                         call.input().layout, order);
    const KelN_Tensor& result = call.output();
    // Pictures are checked and converted one by one, so a failure at a later one leaves the
    // earlier ones written.
    for (std::uint32_t n = 0; n < result.shape[kN]; ++n) {
        Picture<const std::uint8_t> picture;
        if (const std::uint32_t code = find_picture(call, format, n, picture); code != kNetOk) return code;
        if (!has_size(result, 3, picture.width, picture.height))
            return KELN_FAIL(kNetInvalid, "[ERROR] The output has another size than the picture.");
        // Floats bypass find_output_picture, which fills a picture of bytes.
        if (result.type == kF32 && format == PictureFormat::kNv) {
            convert_to_floats(picture, grid<float>(result).at(kBatch, n), order == kBgr);
            continue;
        }
        Picture<std::uint8_t> out;
        if (const std::uint32_t code = find_output_picture(call, PictureFormat::kPlanes, n, out); code != kNetOk)
            return code;
        // convert always writes red to the first component, so exchanging the planes is all that
        // the other order needs.
        if (order == kBgr) std::swap(out.components[0], out.components[2]);
        // The chroma step tells how the samples lie: 4 goes with luma at every second byte, 2 with
        // chroma pairs beside plain luma, and 1 with separate planes.
        const std::ptrdiff_t step = picture.components[1].step;
        (step == 4 ? convert<2, 4> : step == 2 ? convert<1, 2> : convert<1, 1>)(picture, out.components);
    }
    return kNetOk;
}

std::uint32_t convert_from_rgb(const OperatorCall& call, PictureFormat format) {
    const std::uint32_t order = call.layer<KelN_ColorConvertLayer>().chlorder;
    const KelN_Tensor& in = call.input();
    const bool floats = in.type == kF32 && format == PictureFormat::kNv;
    // More than three channels are accepted; the rows below use the first three.
    if (in.shape[kC] < 3) return KELN_FAIL(kNetInvalid, "[ERROR] The picture has no three colours.");
    // The sizes are tested before the types, so a call that is wrong in both gets the code for its
    // size. An odd width is refused below only for formats other than kNv and kYuyv.
    if (format != PictureFormat::kYuyv && in.shape[kH] % 2 != 0) return refuse_odd_size(format);
    if (format != PictureFormat::kYuyv && format != PictureFormat::kNv && in.shape[kW] % 2 != 0)
        return refuse_odd_size(format);
    if (const std::uint32_t code = check_types(call); code != kNetOk) return code;
    if (order > kBgr) return refuse_order(call, order);
    // Blue is at 2 - red, which gives 2 or 0, and green stays at 1 in both orders.
    const int red = order == kBgr ? 2 : 0;
    for (std::uint32_t n = 0; n < in.shape[kN]; ++n) {
        Picture<std::uint8_t> out;
        if (const std::uint32_t code = find_output_picture(call, format, n, out); code != kNetOk) return code;
        if (out.width != static_cast<std::int32_t>(in.shape[kW]) ||
            out.height != static_cast<std::int32_t>(in.shape[kH]))
            return KELN_FAIL(kNetInvalid, "[ERROR] The output has another size than the picture.");
        if (floats) {
            // The grid covers the whole batch, so n is passed to each row, unlike in
            // convert_to_floats.
            const auto all = grid<const float>(in);
            write_picture(out, [&](std::int32_t y) -> FloatRow {
                return {all.row(n, red, 0, y), all.row(n, 1, 0, y), all.row(n, 2 - red, 0, y)};
            });
            continue;
        }
        Picture<const std::uint8_t> colours;
        if (const std::uint32_t code = find_picture(call, PictureFormat::kPlanes, n, colours); code != kNetOk)
            return code;
        const auto& planes = colours.components;
        // write_picture asks for each row once and uses it before the next, so the lambda can
        // refer to the local picture.
        write_picture(out, [&](std::int32_t y) -> ByteRow {
            return {planes[red].row(y).data, planes[1].row(y).data, planes[2 - red].row(y).data};
        });
    }
    return kNetOk;
}

} // namespace nyxe::engine

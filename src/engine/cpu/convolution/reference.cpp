/*
 * Computes convolutions tap by tap with plain loops, for floats and for 8-bit data. The float path
 * refuses bad pads and sizes before it writes anything, then copies a padded input with its border
 * into scratch memory, so that its loops need no bounds checks. The byte path makes no copy: it
 * maps each row and column outside the input to one inside or to a constant, and requantises each
 * finished sum. Nothing is kept between calls. The scratch memory has to be sized by
 * bordered_bytes for the same layer and input, since both sides must agree on the layout of the
 * copy.
 */
#include "engine/cpu/convolution/reference.h"

#include <algorithm>
#include <cstring>

#include "engine/core/log.h"

namespace nyxe {
namespace {

// Planes of the copy start at multiples of this many floats. make_border places them by it and
// bordered_bytes sizes them by it, so the two have to change together.
constexpr std::size_t kPlaneStep = 4;

bool has_pads(const KelN_ConvLayer& conv) {
    return std::max({conv.pad_top, conv.pad_left, conv.pad_bottom, conv.pad_right}) > 0;
}

// A view of either the caller's input or the bordered copy, so that one loop serves both. It owns
// nothing.
struct Plane {
    const float* data;
    std::size_t width, stride; // of a row, of a plane
};

// A row of the bordered copy. `from` is null for a row of zeros.
void border_row(float* to, const float* from, std::size_t left, std::size_t width, std::size_t right, bool replicate) {
    if (from == nullptr) {
        std::fill_n(to, left + width + right, 0.f);
        return;
    }
    // Replication reads the first and the last element of the row, so `width` must be at least 1
    // here.
    std::fill_n(to, left, replicate ? from[0] : 0.f);
    std::memcpy(to + left, from, width * sizeof(float));
    std::fill_n(to + left + width, right, replicate ? from[width - 1] : 0.f);
}

// Lays the channels out one after another in `copy`, each with its pads, and returns a view whose
// first element is the corner of the border. Output row 0 therefore starts at row 0 of the copy.
Plane make_border(const ConvolutionPart& part, const KelN_ConvLayer& conv, float* copy, bool replicate) {
    const auto top = static_cast<std::size_t>(conv.pad_top);
    const auto left = static_cast<std::size_t>(conv.pad_left);
    const auto right = static_cast<std::size_t>(conv.pad_right);
    const std::size_t width = left + part.width + right;
    const std::size_t height = top + part.height + static_cast<std::size_t>(conv.pad_bottom);
    // Rounded up to whole steps: a 5 by 5 input with pads of 1 has 7 * 7 = 49 elements, and its
    // planes stand 52 apart.
    const std::size_t stride = (width * height + kPlaneStep - 1) / kPlaneStep * kPlaneStep;
    for (std::size_t c = 0; c < part.input_channels; ++c)
        for (std::size_t y = 0; y < height; ++y) {
            const bool inside = y >= top && y < top + part.height;
            // Rows above the input take its first row and rows below take its last. With top 2 and
            // height 3, y = 0 gives row 0 and y = 6 gives row 2. The range of the clamp is valid
            // only if the input has a row.
            const std::size_t row = std::clamp(y, top, top + part.height - 1) - top;
            const float* from = part.input + c * part.input_plane + row * part.width;
            border_row(copy + c * stride + y * width, inside || replicate ? from : nullptr, left, part.width, right,
                       replicate);
        }
    return {copy, width, stride};
}

std::int64_t output_extent(std::int64_t input, std::int64_t pads, std::int64_t kernel, std::int64_t dilation,
                           std::int64_t stride) {
    // Input 7, pads 2, kernel 3, dilation 1 and stride 2 give (9 - 2 - 1) / 2 + 1 = 4. A stride of
    // zero gives 0 instead of a division by zero.
    return stride != 0 ? (input + pads - (kernel - 1) * dilation - 1) / stride + 1 : 0;
}

} // namespace

bool sizes_agree(const KelN_ConvLayer& conv, const std::uint32_t* in, const std::uint32_t* out) {
    // The input span that a window covers: 3 taps with dilation 2 reach over 5. It is compared
    // with the padded input first, because division rounds towards zero, and a window slightly too
    // large could otherwise still seem to yield one output.
    const std::int64_t reach_h = (std::int64_t{conv.kernel_h} - 1) * conv.dilation_h + 1;
    const std::int64_t reach_w = (std::int64_t{conv.kernel_w} - 1) * conv.dilation_w + 1;
    const std::int64_t pads_h = std::int64_t{conv.pad_top} + conv.pad_bottom;
    const std::int64_t pads_w = std::int64_t{conv.pad_left} + conv.pad_right;
    return conv.kernel_h > 0 && conv.kernel_w > 0 && in[kH] + pads_h >= reach_h && in[kW] + pads_w >= reach_w &&
           output_extent(in[kH], pads_h, conv.kernel_h, conv.dilation_h, conv.stride_h) == out[kH] &&
           output_extent(in[kW], pads_w, conv.kernel_w, conv.dilation_w, conv.stride_w) == out[kW];
}

std::uint64_t bordered_bytes(const KelN_ConvLayer& conv, std::uint32_t channels, std::uint32_t height,
                             std::uint32_t width) {
    if (!has_pads(conv)) return 0;
    const auto extent = [](std::int64_t size, std::int64_t a, std::int64_t b) {
        // Negative pads are refused only later, by the convolution itself, so an extent that falls
        // below zero counts as empty here.
        return static_cast<std::uint64_t>(std::max<std::int64_t>(0, size + a + b));
    };
    KelN_Tensor copy{};
    copy.type = kF32;
    std::fill_n(copy.alignment, 5, 1);
    copy.alignment[kC] = kPlaneStep;
    const std::uint64_t sizes[] = {1, channels, extent(height, conv.pad_top, conv.pad_bottom),
                                   extent(width, conv.pad_left, conv.pad_right), 1};
    // Extents too large for 32 bits are cut to the maximum, because a plain cast could wrap them
    // to a small size.
    std::transform(std::begin(sizes), std::end(sizes), copy.shape, [](std::uint64_t size) {
        return static_cast<std::uint32_t>(std::min<std::uint64_t>(size, UINT32_MAX));
    });
    return tensor_bytes(copy);
}

std::uint32_t mf_KelN_Conv_C_FL(const ConvolutionPart& part, const KelN_ConvLayer& conv, std::byte* scratch,
                                KelN_BorderType border) {
    // Batch and channels are filled with 1, as sizes_agree looks at height and width alone.
    const std::uint32_t in[] = {1, 1, static_cast<std::uint32_t>(part.height), static_cast<std::uint32_t>(part.width)};
    const std::uint32_t out[] = {1, 1, static_cast<std::uint32_t>(part.output_height),
                                 static_cast<std::uint32_t>(part.output_width)};
    if (std::min({conv.pad_top, conv.pad_left, conv.pad_bottom, conv.pad_right}) < 0)
        return KELN_FAIL(kNetInvalid, "Error: Padding(Top, Left, Bottom, Right): %d %d %d %d", conv.pad_top,
                         conv.pad_left, conv.pad_bottom, conv.pad_right);
    if (has_pads(conv) && border != kBorderConstant && border != kBorderReplicate)
        return KELN_FAIL(kNetInvalid, "Error: the padding type (%d).", border);
    if (!sizes_agree(conv, in, out)) return KELN_FAIL(kNetInvalid, "%x ", kNetInvalid);

    // Without pads the input is read where it stands, and `scratch` is not touched.
    Plane source{part.input, part.width, part.input_plane};
    if (has_pads(conv)) source = make_border(part, conv, reinterpret_cast<float*>(scratch), border == kBorderReplicate);

    const float* weight = part.weights;
    for (std::size_t o = 0; o < part.output_channels; ++o) {
        // Kernels lie one after another: with 3 inputs and a 3 by 3 window, output 2 starts at
        // weight 2 * 27 = 54.
        const float* kernels = weight + o * part.input_channels * conv.kernel_h * conv.kernel_w;
        for (std::size_t y = 0; y < part.output_height; ++y) {
            float* row = part.output + o * part.output_plane + y * part.output_width;
            // The output row itself holds the running sums, starting from the bias, so it must not
            // overlap the input.
            std::fill_n(row, part.output_width, part.bias != nullptr ? part.bias[o] : 0.f);
            const float* factor = kernels;
            for (std::size_t c = 0; c < part.input_channels; ++c)
                for (std::size_t i = 0; i < conv.kernel_h; ++i)
                    for (std::size_t j = 0; j < conv.kernel_w; ++j, ++factor) {
                        // No pad is subtracted, since the copy already starts with them. The loop
                        // over x is innermost, yet each output still receives its products in the
                        // order of the weights.
                        const float* from = source.data + c * source.stride +
                                            (y * conv.stride_h + i * conv.dilation_h) * source.width +
                                            j * conv.dilation_w;
                        for (std::size_t x = 0; x < part.output_width; ++x) row[x] += from[x * conv.stride_w] * *factor;
                    }
        }
    }
    return kNetOk;
}

std::uint8_t Requantisation::operator()(std::int64_t sum) const {
    // Half of the divisor rounds to the nearest: sum 5, multiplier 3, shift 2 and zero point 10
    // give (15 + 2) >> 2 = 4, then 14. Shift 0 is set apart because a shift by -1 is undefined.
    // The clamp precedes the cast, so 300 becomes 255 and does not wrap to 44.
    const std::int64_t half = shift > 0 ? std::int64_t{1} << (shift - 1) : 0;
    return static_cast<std::uint8_t>(
        std::clamp<std::int64_t>(((sum * multiplier + half) >> shift) + output_zero, 0, 255));
}

namespace {

// The input index that a place outside stands for; -1: the border's constant.
std::int64_t reflect(std::int64_t index, std::int64_t size, std::uint32_t border) {
    if (index >= 0 && index < size) return index;
    if (border == kBorderConstant) return -1;
    if (border == kBorderReplicate) return std::clamp<std::int64_t>(index, 0, size - 1);
    const std::int64_t repeat = border == kBorderSymmetric ? 1 : 0; // the edge itself counts twice
    // For size 5, index -1 becomes 1 when reflected and 0 when symmetric; index 5 becomes 3 or 4.
    // There is a single mirroring, and what still lies outside after it is cut to an edge.
    const std::int64_t mirrored = index < 0 ? -index - repeat : 2 * size - 2 + repeat - index;
    return std::clamp<std::int64_t>(mirrored, 0, size - 1);
}

} // namespace

void convolve_bytes(const ByteChannel& part, const KelN_ConvLayer& conv, const Requantisation& requantise) {
    std::uint8_t constant;
    // Takes the first byte of the field as it lies in memory, without converting its value.
    std::memcpy(&constant, &conv.border_value, 1);
    const std::size_t inputs = part.input.channels / conv.groups;
    // The first input channel of this output's group. With 8 inputs, 4 outputs and 2 groups,
    // channel 3 is in group 3 / 2 = 1 and reads inputs 4 to 7. Each group needs at least one
    // output channel, or this divides by zero.
    const std::size_t first = part.channel / (part.output.channels / conv.groups) * inputs;
    for (std::size_t y = 0; y < part.output.height; ++y)
        for (std::size_t x = 0; x < part.output.width; ++x) {
            std::int64_t sum = 0;
            const std::uint8_t* weight = part.weights;
            for (std::size_t c = 0; c < inputs; ++c)
                for (std::int64_t i = 0; i < conv.kernel_h; ++i) {
                    const std::int64_t row =
                        reflect(static_cast<std::int64_t>(y) * conv.stride_h - conv.pad_top + i * conv.dilation_h,
                                static_cast<std::int64_t>(part.input.height), conv.border_type);
                    // `weight` moves on for taps outside too, which keeps it in step with the
                    // window.
                    for (std::int64_t j = 0; j < conv.kernel_w; ++j, ++weight) {
                        const std::int64_t column =
                            reflect(static_cast<std::int64_t>(x) * conv.stride_w - conv.pad_left + j * conv.dilation_w,
                                    static_cast<std::int64_t>(part.input.width), conv.border_type);
                        const bool inside = row >= 0 && column >= 0;
                        const std::uint8_t value =
                            inside ? part.input.at(part.batch, first + c, static_cast<std::size_t>(row),
                                                   static_cast<std::size_t>(column))
                                   : constant;
                        // Border taps are multiplied like the others, so a constant has to be on
                        // the same scale as the input bytes.
                        sum += std::int64_t{*weight - requantise.weight_zero} * value;
                    }
                }
            part.output.at(part.batch, part.channel, y, x) = requantise(sum + part.bias);
        }
}

} // namespace nyxe

/*
 * Pooling layers are compared here with averages and maxima worked out one window at a time in
 * double. For each row of kCases, check copies the numbers into a layer's parameters, runs it on
 * noise, and lets expected call pooled once for each place of the output. The shape for that comes
 * from the layer's own result, so these cases compare values and not extents. The other tests set
 * parameters by hand for what the table doesn't reach: whole planes, large sums, rounding of
 * halves, places of maxima, values that are no number, and volumes.
 */
#include "engine/layers/convolution.h"
#include "engine/reference.h"

namespace nyxe::engine::testing {
namespace {

struct Case {
    std::uint32_t method, rule, kernel_h, kernel_w, stride, pad_top, pad_left, pad_bottom, pad_right, given_pads = 0,
                                                                                                      ceiling = 0;
};

// Averages count the padding that the layer names unless it asks for given pads, but never what lies beyond that.
template <class T>
double pooled(const Values<T>& in, const Case& c, std::uint8_t padding, auto n, auto ch, auto y, auto x) {
    // Rule 0 counts padding whatever given_pads says and rule 1 leaves it out; the other rules go
    // by given_pads.
    const bool counts = c.rule == 0 || (c.rule != 1 && c.given_pads == 0);
    const int height = static_cast<int>(in.shape[2]), width = static_cast<int>(in.shape[3]);
    double largest = -1e30, sum = 0;
    int count = 0;
    for (std::uint32_t ky = 0; ky < c.kernel_h; ++ky)
        for (std::uint32_t kx = 0; kx < c.kernel_w; ++kx) {
            // The cast to int comes before the pad is taken off, as unsigned arithmetic would wrap
            // where a window starts ahead of the plane: with y = 0, ky = 0 and a pad of 1, iy has
            // to be -1.
            const int iy = static_cast<int>(y * c.stride + ky) - static_cast<int>(c.pad_top);
            const int ix = static_cast<int>(x * c.stride + kx) - static_cast<int>(c.pad_left);
            const bool inside = iy >= 0 && ix >= 0 && iy < height && ix < width;
            // The near side needs no test, because a window starts at most the pad ahead of the
            // plane. On the far side, a window from column 49 of 50 with a right pad of 1 covers
            // 49, 50 and 51: the first holds an element, the second is counted padding and the
            // third is neither.
            const bool named =
                iy < height + static_cast<int>(c.pad_bottom) && ix < width + static_cast<int>(c.pad_right);
            if (inside) largest = std::max<double>(largest, at(in, n, ch, iy, ix));
            if (inside) sum += at(in, n, ch, iy, ix);
            if (!inside && counts && named && std::is_same_v<T, std::uint8_t>) sum += padding;
            count += inside || (counts && named) ? 1 : 0;
        }
    if (c.method == kMaximum) return largest;
    // Bytes round to the nearest whole number with halves going up. Layers with windows of 4 by 4
    // bytes round halves down, as a test below expects, so a row with such a kernel would differ
    // by one on bytes.
    return std::is_same_v<T, std::uint8_t> ? std::floor(sum / count + 0.5) : sum / count;
}

constexpr Case kCases[] = {
    {kMaximum, 1, 2, 2, 2, 0, 0, 0, 0},       {kMaximum, 1, 3, 3, 2, 1, 1, 1, 1},
    {kMaximum, 1, 3, 3, 1, 1, 1, 1, 1},       {kMaximum, 1, 5, 5, 1, 2, 2, 2, 2},
    {kMaximum, 0, 3, 3, 2, 0, 0, 0, 0},       {kMaximum, 2, 3, 3, 2, 0, 1, 0, 0},
    {kAverage, 1, 2, 2, 2, 0, 0, 0, 0},       {kAverage, 1, 3, 3, 2, 1, 1, 1, 1},
    {kAverage, 1, 3, 3, 1, 1, 1, 1, 1},       {kAverage, 0, 3, 3, 1, 1, 1, 1, 1},
    {kAverage, 2, 3, 3, 2, 1, 1, 1, 1, 0, 1}, {kAverage, 2, 3, 3, 2, 1, 1, 1, 1, 1, 1},
    {kAverage, 1, 5, 4, 4, 0, 0, 0, 0},       {kAverage, 2, 2, 3, 3, 0, 2, 1, 0},
};

template <class T> void check(const Case& c, const Values<T>& in) {
    OneLayer layer(KelN_OpType::Pooling, {{.type = type_of<T>()}});
    auto& p = layer.input(in).template parameters<KelN_PoolingLayer>();
    p.method = c.method;
    p.size_rule = c.rule;
    p.kernel_h = c.kernel_h;
    p.kernel_w = c.kernel_w;
    p.stride_h = p.stride_w = c.stride;
    p.pad_top = static_cast<int>(c.pad_top);
    p.pad_left = static_cast<int>(c.pad_left);
    p.pad_bottom = static_cast<int>(c.pad_bottom);
    p.pad_right = static_cast<int>(c.pad_right);
    p.given_pads = c.given_pads;
    p.ceiling = c.ceiling;
    // Must equal the 90 handed to pooled below. It isn't zero, so that bytes show whether padding
    // entered the sum; pooled adds nothing for the padding of floats.
    p.pad_value = 90;
    const Values<T> out = layer.run<T>();
    expect_near(out, expected<T>(out.shape, [&](auto... place) { return pooled(in, c, 90, place...); }), 1e-5);
}

TEST(Pooling, AgreesWithItsDefinition) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(::testing::Message() << "case " << &c - kCases);
        check(c, noise<float>({2, 3, 13, 50}));
        check(c, noise<float>({1, 2, 9, 10}));
        check(c, noise<std::uint8_t>({2, 3, 13, 50}));
        check(c, noise<std::uint8_t>({1, 2, 9, 10}));
    }
}

TEST(Pooling, WholePlanes) {
    for (const std::uint32_t method : {kMaximum, kAverage}) {
        const auto in = noise<float>({2, 5, 7, 9});
        OneLayer layer(KelN_OpType::Pooling);
        auto& p = layer.input(in).parameters<KelN_PoolingLayer>();
        p.global = 1;
        p.method = method;
        // The layer gets no kernel. The reference takes one as large as the plane, 7 by 9, and its
        // single window starts at 0.
        const Case whole{method, 1, 7, 9, 1, 0, 0, 0, 0};
        expect_near(layer.run(),
                    expected<float>({2, 5, 1, 1, 1}, [&](auto... place) { return pooled(in, whole, 0, place...); }),
                    1e-5);
    }
}

TEST(Pooling, AveragesWholeFramesOfBytes) {
    OneLayer layer(KelN_OpType::Pooling, {{.type = kU8}});
    // 3072 * 4096 elements of 200 add up to 2516582400, which is more than a signed 32-bit sum can
    // hold.
    layer.input(Values<std::uint8_t>({1, 1, 3072, 4096}, [](std::size_t) { return 200; }));
    layer.parameters<KelN_PoolingLayer>().global = 1;
    layer.parameters<KelN_PoolingLayer>().method = kAverage;
    EXPECT_EQ(layer.run<std::uint8_t>().data[0], 200);
}

TEST(Pooling, AveragesOfFourByFourBytesRoundHalvesDown) {
    // Sixteen elements share each sum: 24 / 16 = 1.5 gives 1, 40 / 16 = 2.5 gives 2, and 41 / 16
    // is above the half and gives 3. Rounding halves to even would turn 1.5 into 2, and cutting
    // off the fraction would turn 41 into 2.
    for (const auto& [sum, wanted] : {std::pair{24, 1}, {40, 2}, {41, 3}}) {
        Values<std::uint8_t> in({1, 1, 4, 4}, [](std::size_t) { return 0; });
        in.data[5] = static_cast<std::uint8_t>(sum);
        OneLayer layer(KelN_OpType::Pooling, {{.type = kU8}});
        auto& p = layer.input(in).parameters<KelN_PoolingLayer>();
        p.kernel_h = p.kernel_w = p.stride_h = p.stride_w = 4;
        p.method = kAverage;
        EXPECT_EQ(layer.run<std::uint8_t>().data[0], wanted);
    }
}

TEST(Pooling, PlacesOfMaximaCountWithinThePlane) {
    const auto in = noise<float>({2, 3, 6, 7});
    OneLayer layer(KelN_OpType::Pooling, {{}, {}});
    auto& p = layer.input(in).parameters<KelN_PoolingLayer>();
    p.size_rule = 1;
    p.kernel_h = p.kernel_w = 3;
    p.stride_h = p.stride_w = 2;
    p.pad_top = p.pad_left = p.pad_bottom = p.pad_right = 1;
    const auto values = layer.run<float>(0);
    const auto places = layer.run<float>(1);
    // Six rows give (6 + 2 - 3) / 2 + 1 = 3, rounded down; seven columns give 4.
    ASSERT_EQ(values.shape, (Shape{2, 3, 3, 4, 1}));
    for_all(values.shape, [&](auto n, auto c, auto y, auto x) {
        const auto place = static_cast<std::uint32_t>(at(places, n, c, y, x));
        EXPECT_EQ(at(values, n, c, y, x), at(in, n, c, place / 7, place % 7));
        // The window of output row y covers the input rows 2y - 1 to 2y + 1, so the row of its
        // maximum is at most one away from 2y.
        EXPECT_LE(std::abs(static_cast<int>(place / 7) - static_cast<int>(2 * y)), 1);
    });
    // With two outputs, averages are refused, since they have no place to report.
    p.method = kAverage;
    EXPECT_EQ(layer.run_code(), kNetUnsupported);
}

TEST(Pooling, MaximaKeepWhatIsNoNumber) {
    // The windows are the first and the last four elements. In the first a larger number, 9,
    // follows the one that is no number and must not replace it. The places, 1 and 6, are those of
    // the elements that are no numbers.
    const Values<float> in({1, 1, 1, 8}, {1, std::nanf(""), 9, 3, 4, 5, std::nanf(""), 6});
    OneLayer plain(KelN_OpType::Pooling), with_places(KelN_OpType::Pooling, {{}, {}});
    for (OneLayer* layer : {&plain, &with_places}) {
        auto& p = layer->input(in).parameters<KelN_PoolingLayer>();
        p.kernel_h = p.stride_h = 1;
        p.kernel_w = p.stride_w = 4;
        const auto out = layer->run();
        EXPECT_TRUE(std::isnan(out.data[0]) && std::isnan(out.data[1])) << out.data[0] << ' ' << out.data[1];
    }
    EXPECT_EQ(with_places.run<float>(1).data, (std::vector<float>{1, 6}));
}

TEST(Pooling, Volumes) {
    // Ones everywhere: an average is the share of the window that holds elements, unless padding is left out.
    for (const auto& [rule, corner] : {std::pair{0u, 8.0f / 27}, {1u, 1.0f}}) {
        OneLayer layer(KelN_OpType::Pooling3D, {{.layout = kPlanar5D}});
        layer.input(Values<float>({2, 5, 4, 6, 4}, [](std::size_t) { return 1; }), {.layout = kPlanar5D});
        auto& p = layer.parameters<KelN_Pooling3DLayer>();
        p.kernel_d = p.kernel_h = p.kernel_w = 3;
        p.stride_d = p.stride_h = p.stride_w = 1;
        p.pad_front = p.pad_top = p.pad_left = p.pad_back = p.pad_bottom = p.pad_right = 1;
        p.size_rule = rule;
        p.method = kAverage;
        const auto out = layer.run();
        ASSERT_EQ(out.shape, (Shape{2, 5, 4, 6, 4}));
        // A corner window covers 2 * 2 * 2 = 8 elements. Over all 27 places that is 8 / 27, and
        // over the elements alone it is 1.
        EXPECT_FLOAT_EQ(out.data.front(), corner);
        EXPECT_FLOAT_EQ(out.data.back(), corner);
        // Plane 1, row 1, column 1, with planes of 4 rows by 6 columns: its window lies wholly
        // inside, so both rules give 1.
        EXPECT_FLOAT_EQ(out.data[(1 * 4 + 1) * 6 + 1], 1.0f);
    }
}

} // namespace
} // namespace nyxe::engine::testing

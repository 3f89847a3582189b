/*
 * Checks layers that change the height and width of planes: bilinear and nearest resizing,
 * repetition by a factor, and unpooling. For bilinear layers position maps an output sample to a
 * place in the input and between blends the four samples around that place, in double. One test
 * bypasses OneLayer and writes a net whose model carries its own table of neighbours and weights,
 * then moves that table about to see bad places refused. The remaining tests compare with short
 * lists or with a plain index calculation.
 */
#include "engine/layers/resampling.h"

#include "engine/reference.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

// Where output sample i lies in the input.
double position(std::uint32_t i, double in, double out, bool corners, bool half_pixels) {
    // With corners aligned, the first and last samples of both sides coincide: 7 samples to 3 give
    // a step of 6 / 2 = 3 and the places 0, 3 and 6. A single output sample would divide by zero,
    // so it falls back to the plain ratio.
    const double scale = corners && out > 1 ? (in - 1) / (out - 1) : in / out;
    // Half pixels line up the centres, so places may fall outside: from 7 to 14 samples the first
    // lies at -0.25 and the last at 6.25.
    return half_pixels ? (i + 0.5) * scale - 0.5 : i * scale;
}

template <class T> double between(const Values<T>& v, auto n, auto c, double y, double x) {
    // Clamping happens in double, before the cast to unsigned, which a row of -1 would not
    // survive.
    const auto near = [](double p, std::uint32_t extent) { return std::clamp(p, 0.0, extent - 1.0); };
    // The weights come from the place before clamping. At -0.25 the neighbours are -1 and 0, both
    // end up as sample 0, and the blend is that sample whatever the weights are.
    const double y0 = std::floor(y), x0 = std::floor(x), fy = y - y0, fx = x - x0;
    const auto get = [&](double row, double column) {
        return static_cast<double>(at(v, n, c, static_cast<std::uint32_t>(near(row, v.shape[2])),
                                      static_cast<std::uint32_t>(near(column, v.shape[3]))));
    };
    return (1 - fy) * ((1 - fx) * get(y0, x0) + fx * get(y0, x0 + 1)) +
           fy * ((1 - fx) * get(y0 + 1, x0) + fx * get(y0 + 1, x0 + 1));
}

template <class T> void check_bilinear(const Values<T>& in, std::uint32_t height, std::uint32_t width) {
    for (const auto& [corners, half_pixels] : {std::pair{false, true}, {true, false}, {false, false}}) {
        OneLayer layer(Op::ResizeBilinear, {{.type = type_of<T>()}});
        auto& p = layer.input(in).template parameters<KelN_ResizeBilinearLayer>();
        p.aligns_corners = corners;
        p.half_pixels = half_pixels;
        p.height = height;
        p.width = width;
        p.fraction_bits = half_pixels ? 23 : 11;
        const auto out = layer.template run<T>();
        // Bytes lose up to one in each of two steps.
        const double tolerance = std::is_same_v<T, float> ? 1e-4 : 2.1;
        // A wrong shape has to end the check here, since at() computes its index from the shape of
        // the result.
        ASSERT_EQ(out.shape, (Shape{in.shape[0], in.shape[1], height, width, 1}));
        // ASSERT_NEAR returns from the lambda alone, so the remaining places are still visited and
        // reported.
        for_all(out.shape, [&](auto n, auto c, auto y, auto x) {
            ASSERT_NEAR(at(out, n, c, y, x),
                        between(in, n, c, position(y, in.shape[2], height, corners, half_pixels),
                                position(x, in.shape[3], width, corners, half_pixels)),
                        tolerance);
        });
    }
}

TEST(Resampling, Bilinear) {
    // From 7 by 13 these double both sides, shrink them, keep them, mix fewer rows with very many
    // columns, and go down to the smallest output tried.
    for (const auto& [height, width] : {std::pair{14u, 26u}, {3u, 5u}, {7u, 13u}, {5u, 2050u}, {2u, 2u}}) {
        check_bilinear(noise<float>({2, 3, 7, 13}), height, width);
        check_bilinear(noise<std::uint8_t>({2, 3, 7, 13}), height, width);
    }
    // A height of 1 is refused, although position could answer for it.
    OneLayer thin(Op::ResizeBilinear);
    thin.input(noise<float>({1, 1, 4, 4})).parameters<KelN_ResizeBilinearLayer>().height = 1;
    thin.parameters<KelN_ResizeBilinearLayer>().width = 4;
    EXPECT_EQ(thin.run_code(), kNetInvalid);
}

// Models may say for each column, then for each row, between which samples it lies: here from the last to the first.
template <class T, class Weight> void check_carried_table(Weight half) {
    struct Entry {
        std::int32_t left, right;
        Weight weight;
    };
    // Three columns, then two rows; the weight belongs to the right sample. Column 0 is sample 4,
    // column 1 lies midway between 3 and 2, and the 9 and -9 of column 2 are clamped to 4 and 0.
    // Row 0 is sample 2, and row 1 is sample 1, as its weight for sample 0 is 0.
    const std::vector<Entry> table{{4, 4, 0}, {3, 2, half}, {9, -9, half}, {2, 2, half}, {1, 0, 0}};
    const auto in = noise<T>({2, 2, 3, 5});
    NetWriter writer;
    const std::uint32_t from = writer.input({in.shape, type_of<T>()}), to = writer.tensor({.type = type_of<T>()});
    const std::uint32_t layer = writer.layer(Op::ResizeBilinear, {&from, 1}, {&to, 1});
    auto& p = writer.parameters<KelN_ResizeBilinearLayer>(layer);
    p.width = 3;
    p.height = 2;
    p.fraction_bits = 11;
    const std::uint32_t constant = writer.constant(layer, {{5, 3, 1, 1, 1}, kI32}, table.data());
    writer.output(to);
    Model model = writer.finish();
    KelN_Net& net = header(model);
    // Points into the model, so run writes the place of the table there first and then loads the
    // net anew.
    auto* environment = &net.at<std::uint32_t>(net.at<KelN_Layer>(layer).environment);
    const auto run = [&](std::uint32_t place) {
        environment[1] = place;
        LoadedNet loaded(model);
        EXPECT_EQ(loaded.create(), kNetOk);
        Values<T> out({2, 2, 2, 3}, [](std::size_t) { return 0; });
        qubo_set_input_data(loaded.get(), 0, in.data.data());
        qubo_set_output_data(loaded.get(), 0, out.data.data());
        return std::pair{qubo_net_run(loaded.get(), 0), out};
    };
    const std::uint32_t place = net.at<KelN_Tensor>(constant).block;
    const auto [code, out] = run(place);
    EXPECT_EQ(code, kNetOk);
    for_all(out.shape, [&](auto n, auto c, auto y, auto x) {
        const double row = y == 0 ? 2 : 1, column = x == 0 ? 4 : x == 1 ? 2.5 : 2;
        // Column 2 blends samples 4 and 0, which aren't neighbours, so between cannot give it and
        // their mean is taken directly.
        const double wanted = x < 2 ? between(in, n, c, row, column)
                                    : (at(in, n, c, 2 - y, 4) + static_cast<double>(at(in, n, c, 2 - y, 0))) / 2;
        EXPECT_NEAR(at(out, n, c, y, x), wanted, (std::is_same_v<T, float> ? 1e-6 : 1));
    });
    // The table has 5 entries of 12 bytes, 60 in all, but only 48 are left from there.
    EXPECT_EQ(run(net.weights_size - 48).first, kNetInvalid) << "the table ends behind the weights";
    EXPECT_EQ(run(place + 2).first, kNetInvalid);
}

TEST(Resampling, BilinearByATableOfTheModel) {
    check_carried_table<float>(0.5f);
    // With 11 bits of fraction 2048 stands for one, so 1 << 10 is the half.
    check_carried_table<std::uint8_t>(1 << 10);
}

TEST(Resampling, Nearest) {
    // The column that each of five outputs takes from three, for modes 0, 1 and 2. Mode 0 rounds i
    // * 3 / 5 down: 0, 0.6, 1.2, 1.8 and 2.4 give 0, 0, 1, 1 and 2.
    const std::vector<float> sources[] = {{0, 0, 1, 1, 2}, {0, 1, 1, 2, 2}, {0, 1, 1, 2, 2}};
    for (std::uint32_t mode = 0; mode < 3; ++mode) {
        OneLayer layer(Op::ResizeNearestNeighbor);
        // The first row holds 0, 1, 2, so each value in the output names the column it came from.
        auto& p = layer.input(Values<float>({1, 1, 2, 3}, {0, 1, 2, 10, 11, 12}))
                      .parameters<KelN_ResizeNearestNeighborLayer>();
        p.mode = mode;
        p.height = 2;
        p.width = 5;
        const auto out = layer.run();
        EXPECT_EQ(std::vector<float>(out.data.begin(), out.data.begin() + 5), sources[mode]) << mode;
    }
    const auto in = noise<std::uint8_t>({2, 3, 5, 10});
    OneLayer layer(Op::ResizeNearestNeighbor, {{.type = kU8}});
    auto& p = layer.input(in).parameters<KelN_ResizeNearestNeighborLayer>();
    p.height = 15;
    p.width = 20;
    expect_near(layer.run<std::uint8_t>(),
                expected<std::uint8_t>({2, 3, 15, 20, 1},
                                       [&](auto n, auto c, auto y, auto x) { return at(in, n, c, y / 3, x / 2); }));
}

TEST(Resampling, UpSampleRepeatsAndScales) {
    const auto in = noise<float>({2, 3, 5, 7});
    for (const std::uint32_t factor : {2u, 3u}) {
        OneLayer layer(Op::UpSample);
        // The assignment replaces the whole struct, so its leading KelN_Layer part is read from
        // the layer and passed along.
        layer.input(in).parameters<KelN_UpSampleLayer>() = {layer.parameters<KelN_Layer>(), 0.5f, factor, {}};
        expect_near(layer.run(),
                    expected<float>({2, 3, 5 * factor, 7 * factor, 1}, [&](auto n, auto c, auto y, auto x) {
                        return 0.5f * at(in, n, c, y / factor, x / factor);
                    }));
    }
}

TEST(Resampling, UnpoolingPutsMaximaBack) {
    OneLayer layer(Op::Unpooling);
    layer.input(Values<float>({1, 1, 2, 2}, {1, 2, 3, 4})).input(Values<float>({1, 1, 2, 2}, {0, 3, 12, 99}));
    auto& p = layer.parameters<KelN_UnpoolingLayer>();
    // Factors of 2 turn the 2 by 2 plane into 4 by 4, so places run from 0 to 15: 12 is the start
    // of the last row, and the 4 meant for 99 is left out.
    p.factors[0] = p.factors[1] = 2;
    // A place outside the plane is passed over.
    EXPECT_EQ(layer.run().data, (std::vector<float>{1, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0}));
}

} // namespace
} // namespace nyxe::engine::testing

/*
 * Runs layers that reorder, join, cut or repeat values, one layer at a time, and compares the
 * output with what plain index arithmetic gives. A test builds a OneLayer, attaches inputs, sets
 * the parameters and runs it; run_code() serves where a refusal is expected. The expected values
 * come from a function that maps a place in the output back to its place in the input, or from
 * short lists worked out by hand.
 */
#include "engine/layers/arrangement.h"

#include "engine/layers/resampling.h"
#include "engine/reference.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

// Counts 0 to 250 and starts again, which fits a byte. As 251 is prime and longer than the axes
// used here, the repeats don't line up with rows or planes, and a value in the wrong place is
// noticed.
template <class T> Values<T> numbered(std::initializer_list<std::uint32_t> shape) {
    return Values<T>(shape, [](std::size_t i) { return i % 251; });
}

// Runs `check` for floats and bytes.
template <class Check> void both_types(const Check& check) {
    // The argument matters only for its type, which the check takes with decltype.
    check(float{});
    check(std::uint8_t{});
}

TEST(Arrangement, ReshapeKeepsTheSequence) {
    both_types([](auto element) {
        using T = decltype(element);
        const auto in = numbered<T>({2, 3, 5, 10});
        // All of these hold the input's 300 values. The last leaves two lengths to the layer: with
        // 0 standing for the input's 2, the open one must be 300 / (2 * 25 * 2) = 3.
        for (const auto& shape :
             {std::array<std::uint32_t, 4>{2, 5, 3, 10}, {2, 150, 1, 1}, {1, 4, 15, 5}, {0, 0xffffffff, 25, 2}}) {
            OneLayer layer(Op::Reshape, {{.type = type_of<T>()}});
            std::copy_n(shape.data(), 4, layer.input(in).template parameters<KelN_ReshapeLayer>().shape);
            EXPECT_EQ(layer.template run<T>().data, in.data);
        }
        OneLayer flatten(Op::Flatten, {{.type = type_of<T>()}});
        const auto flat = flatten.input(in).template run<T>();
        EXPECT_EQ(flat.shape, (Shape{2, 150, 1, 1, 1}));
        EXPECT_EQ(flat.data, in.data);
    });
    // Channels first of each pixel
    OneLayer layer(Op::Reshape);
    auto& p = layer.input(numbered<float>({1, 2, 2, 2})).parameters<KelN_ReshapeLayer>();
    // The planes hold 0 to 3 and 4 to 7. Reading both channels of a pixel before the next pixel
    // gives 0, 4, then 1, 5, and so on.
    p.order = kInterleaved;
    p.shape[1] = 8;
    EXPECT_EQ(layer.run().data, (std::vector<float>{0, 4, 1, 5, 2, 6, 3, 7}));
    // Into five dimensions
    OneLayer deep(Op::Reshape, {{.layout = kPlanar5D}});
    auto& d = deep.input(numbered<float>({2, 6, 3, 5})).parameters<KelN_ReshapeLayer>();
    d.order = kPlanar5D;
    // The 6 channels split into 3 channels of depth 2, so the count stays 2 * 3 * 2 * 3 * 5 = 180
    // and the sequence is kept.
    d.depth = 2;
    std::copy_n(std::array<std::uint32_t, 4>{2, 3, 3, 5}.data(), 4, d.shape);
    EXPECT_EQ(deep.run().data, numbered<float>({2, 6, 3, 5}).data);
}

TEST(Arrangement, PermuteAndTransposeFollowTheirShapes) {
    const auto check = [](const auto& in) {
        using T = typename std::remove_cvref_t<decltype(in.data)>::value_type;
        std::array<std::uint32_t, 4> order{0, 1, 2, 3};
        // The order starts sorted, so next_permutation goes through all 24 orders before it
        // returns false.
        do {
            OneLayer layer(Op::Permute, {{.type = type_of<T>()}});
            std::copy_n(order.data(), 4, layer.input(in).template parameters<KelN_PermuteLayer>().order);
            // Permute refuses an order that moves the batch axis, while Transpose takes it for
            // floats. Bytes have nothing left to compare in that case and go on to the next order.
            const bool leaves_batch = order[0] == 0;
            if (!leaves_batch) {
                EXPECT_EQ(layer.run_code(), kNetUnsupported);
            }
            if (!leaves_batch && !std::is_same_v<T, float>) continue;
            Values<T> out;
            if (leaves_batch) out = layer.template run<T>();
            if (std::is_same_v<T, float> && order != std::array<std::uint32_t, 4>{0, 1, 2, 3}) {
                OneLayer transpose(Op::Transpose);
                std::copy_n(order.data(), 4, transpose.input(in).template parameters<KelN_TransposeLayer>().order);
                const auto transposed = transpose.template run<T>();
                if (leaves_batch) {
                    EXPECT_EQ(transposed.data, out.data);
                }
                // For floats the comparison below then judges Transpose; Permute, where it ran,
                // has just been found equal to it.
                out = transposed;
            }
            Shape shape{1, 1, 1, 1, 1};
            for (int k = 0; k < 4; ++k) shape[k] = in.shape[order[k]];
            expect_near(out, expected<T>(shape, [&](auto... place) {
                            const std::uint32_t of_output[] = {place...};
                            std::uint32_t of_input[4];
                            // Axis k of the output is axis order[k] of the input. With the order
                            // 0, 2, 3, 1 the output place (n, a, b, c) comes from the input place
                            // (n, c, a, b). The fifth entry, depth, is not used.
                            for (int k = 0; k < 4; ++k) of_input[order[k]] = of_output[k];
                            return at(in, of_input[0], of_input[1], of_input[2], of_input[3]);
                        }));
        } while (std::next_permutation(order.begin(), order.end()));
    };
    check(numbered<float>({2, 3, 5, 10}));
    check(numbered<float>({1, 70, 3, 67}));
    check(numbered<std::uint8_t>({2, 3, 5, 10}));
}

TEST(Arrangement, PermuteFollowsAsManyAxesAsItNames) {
    // Equal sides keep the shape the same whichever way the axes turn, so these cases look at the
    // movement of the values alone.
    const auto cube = numbered<float>({1, 3, 3, 3});
    const struct {
        std::uint32_t count;
        // `order` is what the layer is given, `does` what it then carries out: the first `count`
        // axes as named, followed by the others in ascending order. Two axes of 0, 3, 2, 1 thus
        // give 0, 3, 1, 2. A count of 5, more than there are axes, moves nothing.
        std::array<std::uint32_t, 4> order, does;
    } cases[] = {
        {0, {0, 2, 3, 1}, {0, 1, 2, 3}}, {1, {0, 2, 3, 1}, {0, 1, 2, 3}}, {2, {0, 3, 2, 1}, {0, 3, 1, 2}},
        {2, {0, 2, 3, 1}, {0, 2, 1, 3}}, {3, {0, 2, 3, 1}, {0, 2, 3, 1}}, {5, {0, 3, 2, 1}, {0, 1, 2, 3}},
    };
    for (const auto& c : cases) {
        OneLayer layer(Op::Permute);
        auto& p = layer.input(cube).parameters<KelN_PermuteLayer>();
        std::copy_n(c.order.data(), 4, p.order);
        p.order_count = c.count;
        expect_near(layer.run(), expected<float>({1, 3, 3, 3, 1}, [&](auto... place) {
                        const std::uint32_t of_output[] = {place...};
                        std::uint32_t of_input[4];
                        for (int k = 0; k < 4; ++k) of_input[c.does[k]] = of_output[k];
                        return at(cube, of_input[0], of_input[1], of_input[2], of_input[3]);
                    }));
    }
    OneLayer stays(Op::Permute); // while the shape turns
    stays.input(numbered<float>({1, 3, 2, 5})).parameters<KelN_PermuteLayer>().order_count = 1;
    EXPECT_EQ(stays.run_code(), kNetInvalid);
}

TEST(Arrangement, ChannelsAreShuffledInGroups) {
    const auto first_of_planes = [](OneLayer& layer) {
        const auto out = layer.run();
        std::vector<float> channels;
        for (std::uint32_t c = 0; c < 6; ++c) channels.push_back(at(out, 0, c, 0, 0));
        return channels;
    };
    // A plane has 15 values, so dividing by 15 fills it with its own number, and one sample tells
    // which channel arrived.
    const Values<float> in({2, 6, 3, 5}, [](std::size_t i) { return i / 15; });
    OneLayer shuffle(Op::ChannelShuffle);
    shuffle.input(in).parameters<KelN_ChannelShuffleLayer>().groups = 2;
    EXPECT_EQ(first_of_planes(shuffle), (std::vector<float>{0, 3, 1, 4, 2, 5}));
    // 6 channels cannot be split into 4 equal groups.
    shuffle.parameters<KelN_ChannelShuffleLayer>().groups = 4;
    EXPECT_EQ(shuffle.run_code(), kNetInvalid);
    OneLayer transpose(Op::Transpose);
    auto& p = transpose.input(in).parameters<KelN_TransposeLayer>();
    std::copy_n(std::array<std::uint32_t, 5>{0, 1, 2, 4, 3}.data(), 5, p.order);
    // The same shuffle as a transpose: the view splits a batch into 3 rows, 5 columns, 2 groups
    // and 3 channels of a group, and the order swaps the last two axes.
    std::copy_n(std::array<std::int32_t, 4>{3, 5, 2, 3}.data(), 4, p.view);
    EXPECT_EQ(first_of_planes(transpose), (std::vector<float>{0, 3, 1, 4, 2, 5}));
}

TEST(Arrangement, DepthBecomesSpace) {
    const auto in = noise<float>({2, 18, 3, 5});
    for (const auto& [block, order] : {std::pair{3u, 1u}, {3u, 0u}, {1u, 0u}}) {
        OneLayer layer(Op::Depth2Space);
        auto& p = layer.input(in).parameters<KelN_Depth2SpaceLayer>();
        p.block = block;
        p.order = order;
        const std::uint32_t channels = 18 / block / block;
        expect_near(
            layer.run(), expected<float>({2, channels, 3 * block, 5 * block, 1}, [&](auto n, auto c, auto y, auto x) {
                // Position within the block, counted row by row. For block 3, y = 4 and x = 5 it
                // is 1 * 3 + 2 = 5; output channel 1 then reads input channel 5 * 2 + 1 = 11 with
                // order 0, and 9 + 5 = 14 with order 1.
                const auto place = y % block * block + x % block;
                return at(in, n, order == 0 ? place * channels + c : c * block * block + place, y / block, x / block);
            }));
    }
    // a, b and c, d are the channels of each output channel's block
    OneLayer layer(Op::Depth2Space);
    layer.input(Values<float>({1, 8, 1, 1}, [](std::size_t i) { return i; }))
        .parameters<KelN_Depth2SpaceLayer>()
        .block = 2;
    EXPECT_EQ(layer.run().data, (std::vector<float>{0, 2, 4, 6, 1, 3, 5, 7}));
}

TEST(Arrangement, JoinedPiecesCanBeCutAgain) {
    both_types([](auto element) {
        using T = decltype(element);
        const TensorForm form{.type = type_of<T>()};
        for (const std::uint32_t axis : {1u, 2u, 3u}) {
            std::array<std::uint32_t, 4> a{2, 3, 5, 10}, b = a;
            b[axis] = 7;
            const auto first = noise<T>({a[0], a[1], a[2], a[3]}), second = noise<T>({b[0], b[1], b[2], b[3]}, 2);
            OneLayer concat(Op::Concat, {form});
            auto& p = concat.input(first).input(second).template parameters<KelN_ConcatLayer>();
            p.axis = axis;
            // For bytes this is a factor of one, so the pieces come back unchanged; the next test
            // shows the scale with other factors.
            p.multipliers[0] = p.multipliers[1] = 1 << 22;
            const auto joined = concat.template run<T>();
            expect_near(joined, expected<T>(joined.shape, [&](auto... place) {
                            std::uint32_t at_place[] = {place...};
                            const Values<T>& source = at_place[axis] < a[axis] ? first : second;
                            // Places past the first piece count from the start of the second: on
                            // axis 1, channel 4 of the output is channel 1 of `second`.
                            if (at_place[axis] >= a[axis]) at_place[axis] -= a[axis];
                            return at(source, at_place[0], at_place[1], at_place[2], at_place[3]);
                        }));
            OneLayer slice(Op::Slice, {form, form});
            auto& s = slice.input(joined).template parameters<KelN_SliceLayer>();
            s.axis = axis;
            s.count = 2;
            // One cut makes two pieces; it lies where the first input ended.
            s.points[0] = static_cast<int>(a[axis]);
            expect_near(slice.template run<T>(0), first);
            expect_near(slice.template run<T>(1), second);
        }
    });
}

TEST(Arrangement, ConcatJoinsConstantsAndScales) {
    OneLayer layer(Op::Concat);
    layer.input(Values<float>({1, 1, 1, 3}, {1, 2, -3})).constant(Values<float>({1, 2, 1, 3}, {4, 5, -6, 7, 8, 9}));
    // The activation turns negative values into 0, those of the constant included: -3 and -6 both
    // vanish.
    layer.parameters<KelN_ConcatLayer>().activation = 1;
    EXPECT_EQ(layer.run().data, (std::vector<float>{1, 2, 0, 4, 5, 0, 7, 8, 9}));

    OneLayer bytes(Op::Concat, {{.type = kU8}});
    bytes.input(Values<std::uint8_t>({1, 1, 1, 4}, {10, 11, 12, 255}), {.zero_point = 10})
        .input(Values<std::uint8_t>({1, 1, 1, 4}, {0, 100, 200, 255}));
    // 1 << 21 halves and 1 << 23 doubles. With the zero point of 10 taken off, 11 gives 0.5 and
    // becomes 1, and 255 gives 122.5 and becomes 123. In the second input 200 doubles to 400 and
    // stops at 255.
    bytes.parameters<KelN_ConcatLayer>().multipliers[0] = 1 << 21;
    bytes.parameters<KelN_ConcatLayer>().multipliers[1] = 1 << 23;
    EXPECT_EQ(bytes.run<std::uint8_t>().data, (std::vector<std::uint8_t>{0, 1, 1, 123, 0, 200, 255, 255}));

    OneLayer shuffle(Op::ShuffleChannelConcat);
    // Within a batch the channels are taken from the inputs in turn: 0, 1 and 2, 3 become 0, 2, 1,
    // 3.
    shuffle.input(Values<float>({2, 2, 1, 1}, {0, 1, 4, 5})).input(Values<float>({2, 2, 1, 1}, {2, 3, 6, 7}));
    EXPECT_EQ(shuffle.run().data, (std::vector<float>{0, 2, 1, 3, 4, 6, 5, 7}));
}

TEST(Arrangement, TilesRepeat) {
    const auto in = noise<float>({1, 2, 3, 5});
    OneLayer layer(Op::Tile);
    auto& p = layer.input(in).parameters<KelN_TileLayer>();
    std::copy_n(std::array<std::int32_t, 4>{2, 3, 2, 4}.data(), 4, p.repeats);
    expect_near(layer.run(), expected<float>({2, 6, 6, 20, 1}, [&](auto, auto c, auto h, auto w) {
                    // The place wraps around at the input's length, so column 7 shows column 2
                    // again. The input has a single batch, which both output batches repeat.
                    return at(in, 0, c % 2, h % 3, w % 5);
                }));
}

} // namespace
} // namespace nyxe::engine::testing

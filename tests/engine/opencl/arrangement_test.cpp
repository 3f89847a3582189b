/*
 * Makes the cases for layers that rearrange, cut, join or pad tensors and hands them to the
 * GpuOperator tests. Four functions return lists of cases, one for each suite at the end. A case
 * holds a net of one layer with its inputs and parameters; some also carry `expected`, a function
 * that works out the right result element by element by looking up with at() where each one came
 * from. Those functions run after the list was built, so they hold copies of the locals they use
 * and refer directly only to kInput, which outlives the functions that make the cases.
 */
#include "engine/layers/arrangement.h"

#include "engine/layers/camera.h"
#include "engine/layers/resampling.h"
#include "gpu_operator.h"

namespace nyxe::engine::testing {
namespace {

// The four extents differ, so a result with two axes exchanged also has another shape. It holds 2
// * 8 * 6 * 20 = 1920 elements, a number the reshapes below have to keep.
const Floats kInput({2, 8, 6, 20}, noise);

// Makes a case of one layer with one input and lets `set` fill in its parameters. `set` is called
// before this returns, so a setter may hold references to the caller's locals. It leaves
// `expected` as a new Case has it.
template <class Record>
Case moved(const char* name, Op type, const std::function<void(Record&)>& set, const Floats& input = kInput) {
    Case one{name, OneLayer(type)};
    one.layer.input(input);
    set(one.layer.parameters<Record>());
    return one;
}

std::vector<Case> orders() {
    std::vector<Case> all;
    for (const auto& order :
         {std::array{0u, 2u, 3u, 1u}, {0u, 3u, 1u, 2u}, {0u, 1u, 3u, 2u}, {0u, 2u, 1u, 3u}, {0u, 3u, 2u, 1u}})
        all.push_back(
            moved<KelN_PermuteLayer>(("permute_" + std::to_string(order[1] * 100 + order[2] * 10 + order[3])).c_str(),
                                     Op::Permute, [&](KelN_PermuteLayer& layer) {
                                         // The first entry is 0 in each of these orders, so
                                         // batches stay in place. The name is made of the other
                                         // three: {0, 2, 3, 1} gives 2 * 100 + 3 * 10 + 1,
                                         // "permute_231".
                                         std::copy(order.begin(), order.end(), layer.order);
                                         layer.order_count = 4;
                                     }));
    all.push_back(moved<KelN_TransposeLayer>("transpose_axis_hw", Op::Transpose, [](KelN_TransposeLayer& layer) {
        // The layer takes five axes, so the order needs a fifth entry though the input has four.
        // This one exchanges rows and columns: 6 x 20 becomes 20 x 6.
        const std::uint32_t order[] = {0, 1, 3, 2, 0};
        std::copy_n(order, 5, layer.order);
    }));
    all.push_back(moved<KelN_TransposeLayer>("transpose_of_batches", Op::Transpose, [](KelN_TransposeLayer& layer) {
        // Exchanges batches and channels, which turns {2, 8, 6, 20} into {8, 2, 6, 20}.
        const std::uint32_t order[] = {1, 0, 2, 3, 0};
        std::copy_n(order, 5, layer.order);
    }));
    all.push_back(moved<KelN_ChannelShuffleLayer>("shuffle_channel", Op::ChannelShuffle,
                                                  [](KelN_ChannelShuffleLayer& layer) { layer.groups = 4; }));
    all.push_back(moved<KelN_ReshapeLayer>("reshape_chw", Op::Reshape, [](KelN_ReshapeLayer& layer) {
        // 2 * 3 * 10 * 32 is 1920 again. Eight channels become three, so elements have to change
        // their channel and not just their row.
        const std::uint32_t shape[] = {2, 3, 10, 32};
        std::copy_n(shape, 4, layer.shape);
    }));
    all.push_back(moved<KelN_ReshapeLayer>("reshape_hwc", Op::Reshape, [](KelN_ReshapeLayer& layer) {
        const std::uint32_t shape[] = {2, 3, 10, 32};
        std::copy_n(shape, 4, layer.shape);
        // The same shape as above, but elements are counted off with the channel as the fastest
        // axis, so they land elsewhere.
        layer.order = kInterleaved;
    }));
    all.push_back(moved<KelN_Layer>("flatten", Op::Flatten, [](KelN_Layer&) {}));
    for (const std::uint32_t nothing : {275, 278, 302}) {
        all.push_back(
            moved<KelN_Layer>(("nothing_" + std::to_string(nothing)).c_str(), Op::Flatten, [](KelN_Layer&) {}));
        // The number goes to the layer after moved() has made it, since moved() knows only
        // parameters. The three cases differ in nothing else, and the number in the name keeps
        // them apart.
        all.back().layer.by(nothing);
    }
    all.push_back(moved<KelN_TileLayer>(
        "tile_common", Op::Tile,
        [](KelN_TileLayer& layer) {
            // Repeats three axes at once: {2, 3, 5, 7} becomes {2, 6, 10, 21}. Three channels do
            // not fill a group of four, so the copies of the channels do not begin at a multiple
            // of four.
            const std::int32_t repeats[] = {1, 2, 2, 3};
            std::copy_n(repeats, 4, layer.repeats);
        },
        Floats({2, 3, 5, 7}, noise)));
    all.push_back(moved<KelN_TileLayer>("tile_axis_c", Op::Tile, [](KelN_TileLayer& layer) {
        const std::int32_t repeats[] = {1, 3, 1, 1};
        std::copy_n(repeats, 4, layer.repeats);
    }));
    all.push_back(moved<KelN_TileLayer>("tile_axis_hw", Op::Tile, [](KelN_TileLayer& layer) {
        const std::int32_t repeats[] = {1, 1, 4, 2};
        std::copy_n(repeats, 4, layer.repeats);
    }));
    return all;
}

std::vector<Case> cuts() {
    std::vector<Case> all;
    for (const std::uint32_t axis : {1u, 2u, 3u})
        for (const std::uint32_t output : {0u, 2u}) {
            // Three outputs are made, and each case looks at one of them. The first and the last
            // are the parts that touch the ends of the axis.
            Case one{"slice_axis_" + std::to_string(axis) + "_part_" + std::to_string(output),
                     OneLayer(Op::Slice, {{}, {}, {}})};
            one.layer.input(kInput);
            one.output = output;
            auto& layer = one.layer.parameters<KelN_SliceLayer>();
            layer.axis = axis;
            // Three parts need two points. Cutting at 1 and 3 gives [0, 1), [1, 3) and [3, end),
            // so part 2 has 5 channels, 3 rows or 17 columns, depending on the axis.
            layer.count = 3;
            layer.points[0] = 1;
            layer.points[1] = 3;
            all.push_back(one);
        }
    for (const std::uint32_t axis : {1u, 2u, 3u}) {
        Case one{"concat_axis_" + std::to_string(axis), OneLayer(Op::Concat)};
        for (const std::uint32_t extent : {3u, 5u, 18u}) {
            Shape shape = kInput.shape;
            // The inputs may differ only along the joined axis. Their extents 3, 5 and 18 put the
            // second at place 3 and the third at place 8, in a result of 26.
            shape[axis] = extent;
            one.layer.input(Floats({shape[0], shape[1], shape[2], shape[3]}, noise));
        }
        one.layer.parameters<KelN_ConcatLayer>().axis = axis;
        one.layer.parameters<KelN_ConcatLayer>().activation = 1;
        all.push_back(one);
    }
    Case shuffled{"shuffle_channel_concat", OneLayer(Op::ShuffleChannelConcat)};
    // The two inputs have one shape but come from different generators, so taking an element from
    // the wrong one shows.
    shuffled.layer.input(Floats({1, 4, 5, 19}, noise)).input(Floats({1, 4, 5, 19}, positive));
    all.push_back(shuffled);

    Case strided{"strided_slice", OneLayer(Op::StridedSlice)};
    strided.layer.input(kInput);
    auto& slice = strided.layer.parameters<KelN_StridedSliceLayer>();
    for (std::int32_t axis = 1; axis < 4; ++axis) {
        slice.axes[axis] = axis;
        slice.begins[axis] = axis;
        // 100 lies beyond each extent, so the end has to be cut back to the extent. Channels then
        // start at 1 in steps of 1 and leave 7, rows 2 and 4 leave 2, and columns 3, 6, 9, 12, 15
        // and 18 leave 6.
        slice.ends[axis] = 100;
        slice.strides[axis] = axis;
    }
    strided.expected = [] {
        return made({2, 7, 2, 6}, [](Index i) { return at(kInput, {i.n, 1 + i.c, 2 + 2 * i.h, 3 + 3 * i.w, 0}); });
    };
    Case crop = moved<KelN_CropLayer>("strided_slice_of_a_crop", Op::Crop, [](KelN_CropLayer& layer) {
        layer.crop = {3, 1, 4, 16};
    });
    Case before =
        moved<KelN_CropLayer>("strided_slice_of_a_crop_that_begins_outside", Op::Crop, [](KelN_CropLayer& layer) {
            // Differs from the crop above only in its first two numbers, which are negative here.
            layer.crop = {-3, -1, 4, 16};
        });
    Case gather{"gather", OneLayer(Op::Gather)};
    // The indices are 0, 7, 14, 1 and 8. They do not rise steadily, so a kernel that took them as
    // a range would fail.
    gather.layer.input(kInput).input(
        Floats({1, 1, 1, 5}, [](std::size_t i) { return static_cast<float>(i * 7 % 20); }));
    gather.layer.parameters<KelN_PickLayer>().axis = kW;
    gather.expected = [] {
        return made({2, 8, 6, 5}, [](Index i) { return at(kInput, {i.n, i.c, i.h, i.w * 7 % 20, 0}); });
    };
    Case turned = gather;
    turned.name = "gather_with_columns_first";
    turned.layer.parameters<KelN_PickLayer>().value = kInterleaved;
    // The copy brought the other case's `expected` along, so it has to be replaced. The picked
    // columns now come second, and channels and rows move back by one: element {n, 1, c, h} is
    // column 7 of row h in channel c.
    turned.expected = [] {
        return made({2, 5, 8, 6}, [](Index i) { return at(kInput, {i.n, i.h, i.w, i.c * 7 % 20, 0}); });
    };
    all.insert(all.end(), {strided, crop, before, gather, turned});
    return all;
}

// A border by each rule.
std::vector<Case> borders() {
    // Gives the place in the input that a place on the border copies, or -1 where the constant
    // belongs. With 6 rows, place -2 copies row 2 by reflection, which skips the edge row, and row
    // 1 by symmetry, which repeats it; place 7 copies row 3 or row 4. It mirrors once, so a pad
    // must stay smaller than the extent.
    const auto source = [](std::uint32_t mode, int at, int size) -> int {
        if (mode == 0) return at < 0 || at >= size ? -1 : at;
        if (mode == 3) return std::min(std::max(at, 0), size - 1);
        const int apart = mode == 1 ? 1 : 0;
        return at < 0 ? -at - 1 + apart : at >= size ? 2 * size - 1 - apart - at : at;
    };
    constexpr const char* kNames[] = {"constant", "reflect", "symmetric", "replicate"};
    std::vector<Case> all;
    for (std::uint32_t mode = 0; mode < 4; ++mode) {
        Case one{std::string("padding_") + kNames[mode], OneLayer(Op::Padding)};
        one.layer.input(kInput);
        auto* words = &one.layer.parameters<std::uint32_t>();
        words[8] = mode;
        reinterpret_cast<float*>(words)[9] = 0.5f;
        // Pairs of before and after for each axis: 2 rows above and 1 below make 9 of 6, 3 columns
        // left and 4 right make 27 of 20. The expected function subtracts 2 and 3 to get back to
        // places of the input.
        const std::uint32_t pads[] = {0, 0, 0, 0, 2, 1, 3, 4};
        std::copy_n(pads, 8, words + 10);
        one.expected = [=] {
            return made({2, 8, 9, 27}, [&](Index i) {
                const int h = source(mode, static_cast<int>(i.h) - 2, 6),
                          w = source(mode, static_cast<int>(i.w) - 3, 20);
                return h < 0 || w < 0
                           ? 0.5f
                           : at(kInput, {i.n, i.c, static_cast<std::uint32_t>(h), static_cast<std::uint32_t>(w), 0});
            });
        };
        all.push_back(one);
    }
    Case expand{"constexpand_axis_c", OneLayer(Op::ConstExpand)};
    expand.layer.input(kInput);
    auto* words = &expand.layer.parameters<std::uint32_t>();
    reinterpret_cast<float*>(words)[8] = 0.25f;
    words[9] = 2;
    words[10] = 1;
    // The input's 8 channels come first, and channels 8 and 9 hold the constant throughout.
    expand.expected = [] { return made({2, 10, 6, 20}, [](Index i) { return i.c < 8 ? at(kInput, i) : 0.25f; }); };
    all.push_back(expand);
    return all;
}

// Channels that become places, and back.
std::vector<Case> blocks() {
    std::vector<Case> all;
    for (const std::uint32_t block : {2u, 3u})
        for (const std::uint32_t order : {0u, 1u}) {
            if (block == 3 && order == 0) continue; // which the processor lacks
            Case one{(block == 2 ? "depth2space_order_" : "depth2space_common_order_") + std::to_string(order),
                     OneLayer(Op::Depth2Space)};
            one.layer.input(Floats({2, 2 * block * block, 5, 11}, noise));
            one.layer.parameters<KelN_Depth2SpaceLayer>().block = block;
            one.layer.parameters<KelN_Depth2SpaceLayer>().order = order;
            all.push_back(one);
        }
    // Finds an element of the large picture from its block and its part within the block, counted
    // row by row. In blocks of 3, part 5 lies 5 / 3 = 1 row down and 5 % 3 = 2 columns to the
    // right.
    const auto place = [](Index i, std::uint32_t block, std::uint32_t part) {
        return Index{i.n, i.c, i.h * block + part / block, i.w * block + part % block, 0};
    };
    for (const std::uint32_t block : {2u, 3u}) {
        // 6 and 30 can be divided by 2 and by 3, so both blocks fit without a rest.
        const Floats input({1, 3, 6, 30}, noise);
        Case one{block == 2 ? "space2depth" : "space2depth_common", OneLayer(Op::Space2Depth)};
        one.layer.input(input);
        (&one.layer.parameters<std::uint32_t>())[9] = block;
        one.expected = [=] {
            return made({1, 3 * block * block, 6 / block, 30 / block}, [&](Index i) {
                // The three source channels are the faster count among the result's channels. With
                // blocks of 2, channel 7 is channel 1 of part 2, which is one row down.
                return at(input, place({0, i.c % 3, i.h, i.w, 0}, block, i.c / 3));
            });
        };
        all.push_back(one);
    }
    const Floats pictures({1, 3, 6, 20}, noise), parts({4, 3, 3, 10}, noise);
    Case apart{"space2depth_of_batches", OneLayer(Op::Space2Batch)};
    apart.layer.input(pictures);
    (&apart.layer.parameters<std::uint32_t>())[8] = 2;
    apart.expected = [=] {
        // Here the part is the batch and the channel stays the same, so batch 3 collects the odd
        // rows' odd columns.
        return made({4, 3, 3, 10}, [&](Index i) { return at(pictures, place({0, i.c, i.h, i.w, 0}, 2, i.n)); });
    };
    Case together{"depth2space_of_batches", OneLayer(Op::Batch2Space)};
    together.layer.input(parts);
    (&together.layer.parameters<std::uint32_t>())[8] = 2;
    together.expected = [=] {
        return made({1, 3, 6, 20}, [&](Index i) {
            // The way back: row 3, column 4 comes from batch 1 * 2 + 0 = 2, at row 1 and column 2.
            return at(parts, {i.h % 2 * 2 + i.w % 2, i.c, i.h / 2, i.w / 2, 0});
        });
    };
    all.insert(all.end(), {apart, together});
    return all;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Orders, GpuOperator, ::testing::ValuesIn(orders()), name_of);
INSTANTIATE_TEST_SUITE_P(Cuts, GpuOperator, ::testing::ValuesIn(cuts()), name_of);
INSTANTIATE_TEST_SUITE_P(Borders, GpuOperator, ::testing::ValuesIn(borders()), name_of);
INSTANTIATE_TEST_SUITE_P(Blocks, GpuOperator, ::testing::ValuesIn(blocks()), name_of);

} // namespace nyxe::engine::testing

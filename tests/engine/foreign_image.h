// A model image as another program would write it: number by number, by the format alone and not with the engine's own
// records or writer. Its net is
//
//   input --3x3, PReLU--> first --1x1--> second --3x3 turned around, twice the size--> third
//
// and gives the third tensor and the second.
#pragma once

#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "engine/one_layer.h"

namespace nyxe::engine::testing {

// Builds the image as a vector of 32-bit words and the weights as a vector of bytes. Both grow at
// the end until `finish` completes the header and copies them into a Model. Objects name each
// other by their byte offset from the image's start, which stays right when the vector moves.
// Callers make tensors first, because ends and layers need their offsets, then enter lists and
// plan in the header, and call `finish` last, because the sizes it writes are those of that
// moment.
class ForeignImage {
public:
    static constexpr std::uint32_t kId = 0x80000000; // marks classes by their id

    // `place` counts words from the object's start, while `at`, `list` and the offsets count
    // bytes: place 17 of a tensor is the word that others reach as `made + 68`.
    struct Word {
        std::uint32_t place, value;
    };
    using Words = std::initializer_list<Word>;

    // The header has to be the first object, so that its fields stand at fixed offsets: the lists
    // of tensors, inputs, layers and outputs at 104, 116, 128 and 140, the plan at 152, and the
    // last word at 196.
    ForeignImage() { object(200); }

    // Room for an object, with some of its words set. The rest is 0.
    std::uint32_t object(std::uint32_t bytes, Words set = {}) {
        const auto offset = static_cast<std::uint32_t>(words_.size() * 4);
        // Rounded up to eight bytes, so that each object starts at a multiple of eight: 36 bytes
        // take (36 + 7) / 8 * 2 = 10 words, which is 40 bytes.
        words_.resize(words_.size() + (bytes + 7) / 8 * 2);
        for (const Word& word : set) at(offset + 4 * word.place) = word.value;
        return offset;
    }
    // The reference is good until the next object is added, which may move the vector. `at(x) =
    // values_of(...)` still works, because since C++17 the right side of an assignment is
    // evaluated first.
    std::uint32_t& at(std::uint32_t offset) { return words_[offset / 4]; }

    // An array of the header: what it can hold, what it holds, where it is.
    void list(std::uint32_t place, std::initializer_list<std::uint32_t> values) {
        const std::uint32_t array = values_of(values);
        // Three words in a row: for four tensors at 104, the words at 104 and 108 hold 4 and the
        // one at 112 holds the array's offset.
        at(place) = at(place + 4) = static_cast<std::uint32_t>(values.size());
        at(place + 8) = array;
    }
    std::uint32_t values_of(std::initializer_list<std::uint32_t> values) {
        const std::uint32_t array = object(static_cast<std::uint32_t>(values.size()) * 4);
        std::copy(values.begin(), values.end(), &at(array));
        return array;
    }

    // Puts the numbers into the weights and a tensor that points to them into the image. The bytes
    // are copied as they come, so the caller has to bring them into the order that `layout` asks
    // for. Their count is not compared with `shape`, and the processor's blocks need that: 108
    // floats go with a shape of 81.
    template <class T>
    std::uint32_t constant(const std::vector<T>& values, std::initializer_list<std::uint32_t> shape,
                           std::uint32_t layout, std::initializer_list<std::uint32_t> extents = {1, 1, 1}) {
        // Each constant starts at a multiple of 128. The first one lies at 128; if it has 432
        // bytes it ends at 560, and the next starts at 640.
        weights_.resize((weights_.size() + 127) / 128 * 128);
        // The block of a constant is its place in the weights plus 8, so 136 for the first. It has
        // to be taken before the insertion below, while the size is still the place where the
        // numbers will start.
        const std::uint32_t made = tensor(static_cast<std::uint32_t>(weights_.size() + 8), shape, layout, extents);
        at(made + 16) = type_of<T>();
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(values.data());
        weights_.insert(weights_.end(), bytes, bytes + values.size() * sizeof(T));
        return made;
    }
    // `block` is the number of a piece of workspace, counted from 1, or for a constant its place
    // in the weights plus 8. The type is 20 until a caller overwrites the word at byte 16.
    std::uint32_t tensor(std::uint32_t block, std::initializer_list<std::uint32_t> shape, std::uint32_t layout,
                         std::initializer_list<std::uint32_t> extents) {
        const std::uint32_t made =
            object(112, {{2, block}, {4, 20}, {5, layout}, {16, std::bit_cast<std::uint32_t>(1.f)}});
        // Words 6 to 10 are the extents and 11 to 15 the shape. Both start as ones, so a shorter
        // list such as {3} means 3, 1, 1, 1, 1.
        std::fill_n(&at(made + 24), 10, 1);
        std::copy(extents.begin(), extents.end(), &at(made + 24));
        std::copy(shape.begin(), shape.end(), &at(made + 44));
        return made;
    }

    // An input (7) or output (8) of the net.
    std::uint32_t end(std::uint32_t id, std::uint32_t tensor, std::uint32_t environment) {
        // Type and shape are copied from the tensor, so both must be final before this call. An
        // output's record ends exactly with the shape: 68 + 5 * 4 = 88 bytes.
        const std::uint32_t made =
            object(id == 7 ? 104 : 88, {{0, kId | id}, {1, environment}, {10, at(tensor + 16)}, {16, 1}});
        std::fill_n(&at(made + 48), 4, 1);
        std::copy_n(&at(tensor + 44), 5, &at(made + 68));
        // These are the places that a layer's record has for the same purpose: an input of the net
        // writes its tensor, so it uses words 2 and 3, and an output reads its tensor, so it uses
        // words 4 and 5.
        at(made + (id == 7 ? 8 : 16)) = tensor;
        at(made + (id == 7 ? 12 : 20)) = 1;
        return made;
    }

    // Adds the last objects, completes the header and gives copies of both vectors. `workspace`
    // has to be the size for which the plan's starts were laid out.
    Model finish(std::uint32_t runner, std::uint32_t workspace) {
        const std::uint32_t range = values_of({8, 0xC0000000}); // the whole workspace
        // Taken before the 440 bytes are added, so that it points at their start, while the
        // header's first word is computed afterwards and counts them in.
        const auto first_free = static_cast<std::uint32_t>(words_.size() * 4);
        object(440);
        weights_.resize((weights_.size() + 127) / 128 * 128);
        constexpr std::uint64_t model = 0x1234567890;
        const auto bytes = static_cast<std::uint32_t>(weights_.size());
        const std::uint32_t header[] = {static_cast<std::uint32_t>(words_.size() * 4),
                                        1,
                                        0,
                                        0,
                                        1,
                                        2,
                                        0,
                                        318,
                                        std::uint32_t(model),
                                        model >> 32,
                                        first_free,
                                        runner};
        // Overwrites the first twelve words, 48 bytes, and so leaves alone the lists and the plan
        // that were entered from byte 104 on.
        std::copy(std::begin(header), std::end(header), words_.begin());
        at(72) = bytes;
        at(88) = workspace;
        // A list written by hand, because `list` would count the two words of the range as two
        // entries instead of one.
        at(92) = at(96) = 1;
        at(100) = range;
        at(156) = 0x10000007;
        // The same six words as words 4 to 9 of the header, the model's number among them. They
        // fit into the 128 bytes with which `weights_` begins, in front of the first constant.
        const std::uint32_t blob[] = {1, 2, 0, 318, std::uint32_t(model), model >> 32};
        std::memcpy(weights_.data(), blob, sizeof blob);
        Model result;
        result.image.resize(words_.size() * 4);
        std::memcpy(result.image.data(), words_.data(), result.image.size());
        result.weights = weights_;
        return result;
    }

private:
    std::vector<std::uint32_t> words_;
    std::vector<std::uint8_t> weights_ = std::vector<std::uint8_t>(128);
};

// Holds the net's numbers once, writes them in the processor's or the GPU's order, and computes
// from the same members what has to come out. A member changed before the model is built therefore
// changes both sides. `bound` is the exception: it is written for the GPU alone, so with the
// processor it has to keep its default.
struct ForeignNet {
    static constexpr std::uint32_t kId = ForeignImage::kId;

    // The slopes differ by channel, so that mixed up channels show: a sum of -0.4 becomes -0.2,
    // -0.8 or 0.4.
    std::vector<float> first = numbers(81, 1), bias = {0.5f, -0.25f, 1}, slopes = {0.5f, 2, -1};
    std::vector<float> points = numbers(9, 2), point_bias = {1, 2, 3};
    std::vector<float> turned = numbers(54, 3), turned_bias = {-1, 1};
    float bound = std::numeric_limits<float>::max(); // of what leaves the first layer; the GPU alone has it

    // Depends on nothing but count and seed. `check` and `expected` rely on that, as each calls
    // `input` anew.
    static std::vector<float> numbers(std::size_t count, std::size_t seed) {
        std::vector<float> all(count);
        for (std::size_t i = 0; i < count; ++i) all[i] = std::sin(static_cast<float>((i + 1) * seed) * 1.7f);
        return all;
    }
    static std::vector<float> input() { return numbers(126, 5); }

    // For the processor, or its likes with the same images.
    Model for_processor(std::uint32_t runner) const {
        ForeignImage image;
        // In blocks of four outputs for each input and tap. The tensor has the shape of the kernels.
        std::vector<float> blocks(4 * 27);
        // Tap 5 of output 2 is first[59] and goes to blocks[4 * 5 + 2] = blocks[22]. There are
        // three outputs, so the fourth place of each block stays 0.
        for (std::size_t o = 0; o < 3; ++o)
            for (std::size_t i = 0; i < 27; ++i) blocks[4 * i + o] = first[27 * o + i];
        constexpr std::uint32_t kBlocks = 36;
        const std::initializer_list<std::uint32_t> flat = {1, 4, 1}; // planes in steps of four
        // The first argument numbers the blocks 1 to 5, scratch included; the plan's starts below
        // follow that order.
        const std::uint32_t in = image.tensor(1, {1, 3, 6, 7}, 0, flat), one = image.tensor(2, {1, 3, 6, 7}, 0, flat),
                            two = image.tensor(3, {1, 3, 6, 7}, 0, flat),
                            three = image.tensor(4, {1, 2, 12, 14}, 0, flat);
        const std::uint32_t scratch = image.tensor(5, {1, 1, 1, 1024}, 0, {1, 1, 1});
        image.at(scratch + 4) = 1;
        image.at(196) = scratch;
        // 64 bytes for the turned kernels, right before the second tensor. Their third word is an offset, no size.
        const std::uint32_t plan = image.object(28, {{0, kId | 106}, {1, 7088}, {6, 5}});
        // Each start is 8 more than the place in the workspace. Three planes of 42 floats, in
        // steps of four, take 3 * 44 * 4 = 528 bytes, so `one` starts at 536 and ends at 1064.
        // With the 64 bytes between, `two` starts at 1128 and `three` at 1656. That one takes 2 *
        // 168 * 4 = 1344 bytes, and behind it the scratch takes 4096: 3000 + 4096 - 8 = 7088, the
        // whole workspace.
        image.at(plan + 20) = image.values_of({8, 536, 1128, 1656, 3000});
        image.at(152) = plan;
        // The environments stand in running order: the input's, those of the three layers, then
        // those of both outputs. 1064 in two of them is the start of the 64 bytes from the plan.
        layers(image, {in, one, two, three},
               {image.object(36, {{0, kId | 107}}), image.object(40, {{0, kId | 879}}),
                image.object(40, {{0, kId | 109}, {1, 1064}}),
                image.object(48, {{0, kId | 132}, {1, 1064}, {2, 1 << 20}}), image.object(36, {{0, kId | 108}}),
                image.object(36, {{0, kId | 108}})},
               {image.constant(blocks, {3, 3, 3, 3}, kBlocks), image.constant(points, {3, 3, 1, 1}, 0),
                image.constant(turned, {2, 3, 3, 3}, 0)},
               [&](const std::vector<float>& values) {
                   return image.constant(values, {static_cast<std::uint32_t>(values.size())}, 0);
               });
        image.list(104, {in, one, two, three, scratch});
        return image.finish(runner, 7088);
    }

    Model for_gpu(std::uint32_t workspace = 16) const {
        ForeignImage image;
        // Width, height and channels, each rounded up to a multiple of four: 7, 6 and 3 become 8,
        // 8 and 4, while 14, 12 and 2 become 16, 12 and 4.
        const std::initializer_list<std::uint32_t> small = {8, 8, 4}, large = {16, 12, 4};
        const std::uint32_t in = image.tensor(1, {1, 3, 6, 7}, 0, small), one = image.tensor(2, {1, 3, 6, 7}, 0, small),
                            two = image.tensor(3, {1, 3, 6, 7}, 0, small),
                            three = image.tensor(4, {1, 2, 12, 14}, 0, large);
        // The second tensor takes the input's place.
        const std::uint32_t numbers[] = {image.values_of({0}), image.values_of({1}), image.values_of({2})};
        // A block is eight bytes with a tensor's record right behind them. Nothing may be added
        // between the two calls, since the offset of the eight bytes stands for both.
        const auto block = [&](std::initializer_list<std::uint32_t> extents) {
            const std::uint32_t made = image.object(8);
            image.tensor(0, {}, 0, extents);
            return made;
        };
        const std::uint32_t blocks[] = {block(small), block(small), block(large)};
        const std::uint32_t plan = image.object(28, {{0, kId | 130}});
        // One entry for each tensor, in their order, with the number of its block: 0, 1, 0, 2. The
        // second tensor can take the input's block because the first layer alone reads the input,
        // and it has finished by then.
        image.list(plan + 4, {numbers[0], numbers[1], numbers[0], numbers[2]});
        image.list(plan + 16, {blocks[0], blocks[1], blocks[2]});
        image.at(152) = plan;

        std::vector<float> by_input(9); // single points stand by input, then by output
        // Output 2 from input 1, points[7], goes to by_input[5].
        for (std::size_t o = 0; o < 3; ++o)
            for (std::size_t i = 0; i < 3; ++i) by_input[3 * i + o] = points[3 * o + i];
        // As an upper bound the largest float changes nothing. The first layer gets `bound`
        // instead, which `expected` applies too.
        const std::uint32_t largest = std::bit_cast<std::uint32_t>(std::numeric_limits<float>::max());
        layers(image, {in, one, two, three},
               {image.object(324, {{0, kId | 124}}),
                image.object(404,
                             {{0, kId | 123}, {65, ~0u}, {66, 1}, {67, 1}, {68, std::bit_cast<std::uint32_t>(bound)}}),
                image.object(404, {{0, kId | 123}, {65, ~0u}, {68, largest}}),
                image.object(612, {{0, kId | 276}, {118, 1}, {120, largest}, {124, 1}, {125, 1}}),
                image.object(324, {{0, kId | 125}}), image.object(324, {{0, kId | 125}})},
               {image.constant(first, {3, 3, 3, 3}, 1, {9, 3, 4}), image.constant(by_input, {3, 3, 1, 1}, 1, {1, 3, 4}),
                image.constant(turned, {2, 3, 3, 3}, 1, {9, 3, 4})},
               [&](const std::vector<float>& values) {
                   return image.constant(values, {static_cast<std::uint32_t>(values.size())}, 2, {1, 1, 4});
               });
        image.list(104, {in, one, two, three});
        return image.finish(3, workspace);
    }

    // The third tensor and the second, summed term by term.
    std::vector<std::vector<float>> expected() const {
        const std::vector<float> in = input();
        std::vector<float> one(126), two(126), three(336);
        const auto at = [](std::vector<float>& of, int c, int y, int x) -> float& { return of[(c * 6 + y) * 7 + x]; };
        for (int o = 0; o < 3; ++o)
            for (int y = 0; y < 6; ++y)
                for (int x = 0; x < 7; ++x) {
                    float sum = bias[o];
                    // Tap 14 is input channel 14 / 9 = 1, row 1 and column 2 of the kernel, so it
                    // reads one column to the right of the output element. Taps outside the
                    // picture are left out, which is the same as padding with zeros.
                    for (int i = 0; i < 27; ++i) {
                        const int row = y + i / 3 % 3 - 1, column = x + i % 3 - 1;
                        if (row >= 0 && row < 6 && column >= 0 && column < 7)
                            sum += first[27 * o + i] * in[(i / 9 * 6 + row) * 7 + column];
                    }
                    // The slope comes first and the bound second; there is no lower bound.
                    at(one, o, y, x) = std::min(sum < 0 ? sum * slopes[o] : sum, bound);
                }
        for (int i = 0; i < 126; ++i) {
            // A plane has 42 elements: element 50 belongs to output 1 at position 8 and sums
            // points[3 + c] * one[c * 42 + 8] over the inputs.
            two[i] = point_bias[i / 42];
            for (int c = 0; c < 3; ++c) two[i] += points[i / 42 * 3 + c] * one[c * 42 + i % 42];
        }
        // The bias has to be there before the loops, because several input elements add to the
        // same output element.
        for (int o = 0; o < 2; ++o) std::fill_n(three.begin() + o * 168, 168, turned_bias[o]);
        for (int o = 0; o < 2; ++o)
            for (int c = 0; c < 3; ++c)
                for (int y = 0; y < 6; ++y)
                    for (int x = 0; x < 7; ++x)
                        for (int tap = 0; tap < 9; ++tap) {
                            // Each input element spreads over 3x3 outputs from twice its position
                            // on. Row 5 reaches rows 10 to 12 and column 6 reaches columns 12 to
                            // 14; row 12 and column 14 lie outside and are dropped.
                            const int row = 2 * y + tap / 3, column = 2 * x + tap % 3;
                            if (row < 12 && column < 14)
                                three[(o * 12 + row) * 14 + column] += turned[(o * 3 + c) * 9 + tap] * at(two, c, y, x);
                        }
        return {three, two};
    }

    // Creates, runs and compares, twice.
    void check(LoadedNet& net) const {
        const std::vector<float> in = input();
        // The second round shows that the net can be created again after its release. The buffers
        // are new each time, so results of the first round cannot pass for those of the second.
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(net.create(), kNetOk);
            std::vector<std::vector<float>> given{std::vector<float>(336), std::vector<float>(126)};
            qubo_set_input_data(net.get(), 0, in.data());
            for (std::uint32_t i = 0; i < 2; ++i) qubo_set_output_data(net.get(), i, given[i].data());
            ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
            // A failed ASSERT leaves `expect_near` alone, so the net is still released below.
            expect_near(given);
            ASSERT_EQ(net.release(), kNetOk);
        }
    }

    void expect_near(const std::vector<std::vector<float>>& given) const {
        const std::vector<std::vector<float>> wanted = expected();
        for (std::size_t i = 0; i < wanted.size(); ++i)
            for (std::size_t k = 0; k < wanted[i].size(); ++k)
                ASSERT_NEAR(given[i][k], wanted[i][k], 1e-4) << "output " << i << ", element " << k;
    }

private:
    // `weights` are those of the three layers; `more(values)` writes a bias or slopes.
    template <class More>
    void layers(ForeignImage& image, const std::array<std::uint32_t, 4>& tensors,
                const std::array<std::uint32_t, 6>& environments, const std::array<std::uint32_t, 3>& weights,
                const More& more) const {
        const std::uint32_t in = image.end(7, tensors[0], environments[0]);
        image.list(116, {in});

        // By layer: weights, bias, slopes. The second and third layer get zeros as slopes.
        const std::uint32_t ones[] = {image.values_of({weights[0], more(bias), more(slopes)}),
                                      image.values_of({weights[1], more(point_bias), more({0, 0, 0})}),
                                      image.values_of({weights[2], more(turned_bias), more({0, 0})})};
        // Layer `index` reads tensor `index` and writes the next one. Its environment stands at
        // `index + 1` too, because number 0 is the input's. Words 16 and 17 are the steps; words
        // not named here, such as the pads 20 to 23, are 0 unless set below.
        const auto layer = [&](std::uint32_t id, std::uint32_t index, std::uint32_t outputs, std::uint32_t size) {
            return image.object(172, {{0, kId | id},
                                      {1, environments[index + 1]},
                                      {2, tensors[index + 1]},
                                      {3, 1},
                                      {4, tensors[index]},
                                      {5, 1},
                                      {6, ones[index]},
                                      {7, 3},
                                      {12, 1},
                                      {13, outputs},
                                      {14, size},
                                      {15, size},
                                      {16, 1},
                                      {17, 1},
                                      {18, 1},
                                      {19, 1},
                                      {24, 1},
                                      {25, 1}});
        };
        const std::uint32_t one = layer(2, 0, 3, 3), two = layer(2, 1, 3, 1), three = layer(61, 2, 2, 3);
        std::fill_n(&image.at(one + 80), 4, 1); // pads
        image.at(one + 136) = 3;                // PReLU
        image.at(three + 64) = image.at(three + 68) = 2;
        // The last two pads cut a row and a column at the far sides: (6 - 1) * 2 + 3 - 1 = 12 and
        // (7 - 1) * 2 + 3 - 1 = 14. `expected` drops the same ones.
        image.at(three + 88) = image.at(three + 92) = 1;
        image.list(128, {one, two, three});
        // The third tensor is output 0 and the second is output 1; `expected` and `check` keep
        // this order.
        image.list(140, {image.end(8, tensors[3], environments[4]), image.end(8, tensors[2], environments[5])});
    }
};

// The same for bytes, with a single 3x3 convolution of three channels.
struct ForeignBytes {
    // The scale is 3 * 2^20 / 2^30 = 3 / 1024, so a sum of 1024 becomes 3 and leaves as 93.
    static constexpr int kIn = 37, kWeight = 120, kOut = 90, kMultiplier = 3 << 20,
                         kShift = 30; // zero points and scale

    static std::vector<std::uint8_t> numbers(std::size_t count) {
        std::vector<std::uint8_t> all(count);
        for (std::size_t i = 0; i < count; ++i) all[i] = static_cast<std::uint8_t>(i * 2654435761u >> 13);
        return all;
    }

    static Model model(std::uint32_t runner) {
        constexpr std::uint32_t kId = ForeignImage::kId;
        ForeignImage image;
        // Type and zero point have to be set before `end` is called, which copies the type.
        const auto bytes = [&](std::uint32_t block, std::uint32_t zero) {
            const std::uint32_t made = image.tensor(block, {1, 3, 6, 7}, 0, {1, 1, 1, 8}); // rows in steps of eight
            image.at(made + 16) = 49;
            image.at(made + 68) = zero;
            return made;
        };
        const std::uint32_t in = bytes(1, kIn), out = bytes(2, kOut);
        const std::uint32_t plan = image.object(28, {{0, kId | 106}, {1, 288}, {6, 2}});
        // Three planes of six rows, each in a step of eight bytes, take 144 bytes: starts 8 and
        // 152, and 288 in all.
        image.at(plan + 20) = image.values_of({8, 152});
        image.at(152) = plan;
        const std::uint32_t weights = image.constant(numbers(81), {3, 3, 3, 3}, 0);
        image.at(weights + 68) = kWeight;
        const std::uint32_t constants =
            image.values_of({weights, image.constant(std::vector<std::int32_t>{100, 2000, -3000}, {3}, 0)});
        const std::uint32_t environment = image.object(40, {{0, kId | 109}});
        // Two constants, as there are no slopes. Words 20 to 23 pad each side by one, which keeps
        // the size of 6x7, and the shift stands in the top byte of word 30.
        const std::uint32_t layer = image.object(
            172, {{0, kId | 2},   {1, environment}, {2, out}, {3, 1},  {4, in},           {5, 1},
                  {6, constants}, {7, 2},           {12, 1},  {13, 3}, {14, 3},           {15, 3},
                  {16, 1},        {17, 1},          {18, 1},  {19, 1}, {20, 1},           {21, 1},
                  {22, 1},        {23, 1},          {24, 1},  {25, 1}, {29, kMultiplier}, {30, kShift << 24}});
        image.list(104, {in, out});
        image.list(116, {image.end(7, in, image.object(36, {{0, kId | 107}}))});
        image.list(128, {layer});
        image.list(140, {image.end(8, out, image.object(36, {{0, kId | 108}}))});
        return image.finish(runner, 288);
    }

    static std::vector<std::uint8_t> expected() {
        const std::vector<std::uint8_t> in = numbers(126), weights = numbers(81);
        std::vector<std::uint8_t> out(126);
        for (int i = 0; i < 126; ++i) {
            const int o = i / 42, y = i / 7 % 6, x = i % 7;
            std::int64_t sum = std::array{100, 2000, -3000}[o];
            for (int tap = 0; tap < 27; ++tap) {
                const int row = y + tap / 3 % 3 - 1, column = x + tap % 3 - 1;
                const bool inside = row >= 0 && row < 6 && column >= 0 && column < 7;
                // The weights' zero point is taken off, the input's is not: an input byte counts
                // as it stands, and a tap outside the picture counts as 37.
                sum += (inside ? in[(tap / 9 * 6 + row) * 7 + column] : kIn) * (weights[27 * o + tap] - kWeight);
            }
            // The product needs 64 bits. Half of the divisor is added before the shift, so that it
            // rounds to the nearest; the output's zero point comes after that, and the clamp last.
            out[i] = static_cast<std::uint8_t>(
                std::clamp<std::int64_t>(((sum * kMultiplier + (1 << (kShift - 1))) >> kShift) + kOut, 0, 255));
        }
        return out;
    }
};

} // namespace nyxe::engine::testing

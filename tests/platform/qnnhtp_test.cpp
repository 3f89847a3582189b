#include "qnnhtp/qnnhtp.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "qnnhtp/qnnhtp_test.h"
#include "qnnhtp/upna.h"

using namespace platform;

namespace {

constexpr int kSide = 4;
using Tile = std::array<std::uint16_t, kSide * kSide>;

struct UpnaBlob {
    int size;
    int channels;
    int tensors;
    std::vector<UpnaLayer> layers;
    std::vector<float> weights; // as the blob has them, and exact as 16-bit floats

    std::vector<std::uint8_t> bytes() const {
        const UpnaHeader header = {{'U', 'P', 'N', 'A'}, 1, size, channels, tensors, static_cast<int>(layers.size())};
        std::vector<std::uint8_t> blob;
        const auto append = [&](const void* data, std::size_t count) {
            const std::size_t end = blob.size();
            blob.resize(end + count);
            std::memcpy(blob.data() + end, data, count);
        };
        append(&header, sizeof header);
        append(layers.data(), layers.size() * sizeof(UpnaLayer));
        for (const float weight : weights) {
            const std::uint32_t magnitude = std::bit_cast<std::uint32_t>(std::abs(weight) * 0x1p-112f) >> 13;
            const auto half = static_cast<std::uint16_t>(magnitude | (weight < 0 ? 0x8000u : 0u));
            append(&half, sizeof half);
        }
        return blob;
    }
};

// One plane through every kind of layer: averages of 2 x 2, those brought back to full size with a weight for each of
// the four places, and the difference of every sample to its left neighbour added.
UpnaBlob small_network() {
    UpnaBlob blob = {kSide, 1, 3, {}, {}};
    blob.layers = {{UpnaLayer::kAverage, 0, 1, 1, 0, 0, 0},
                   {UpnaLayer::kDeconvolution, 1, 2, 1, 2, 1, 0},
                   {UpnaLayer::kConvolution, 0, 2, 1, 3, 1, 1},
                   {UpnaLayer::kConvolution, 2, 0, 1, 1, 0, 0}};
    blob.weights = {0.25f, 0.5f, -1, 0.125f, 0, 0, 0, 0};                     // the negative place comes out as 0
    blob.weights.insert(blob.weights.end(), {0, 0, 0, -1, 1, 0, 0, 0, 0, 0}); // the last one is the bias
    blob.weights.insert(blob.weights.end(), {1, 0});
    return blob;
}

int execute(void* model, Tile& input, Tile& output, int job) {
    const HtpTensor from = {kSide, kSide, 1, 2, sizeof input, 0, input.data(), 0};
    HtpTensor to = from;
    to.data = output.data();
    return KelHtpModelExecute(model, &from, 1, &to, 1, job, 3);
}

} // namespace

TEST(TensorProcessor, RunsEveryKindOfLayerOnThreeThreads) {
    const std::vector<std::uint8_t> blob = small_network().bytes();
    void* model = nullptr;
    ASSERT_EQ(KelHtpModelCreate(&model, 0, blob.data(), static_cast<std::int64_t>(blob.size()), 3), 0);
    Tile input, expected;
    for (int i = 0; i < kSide * kSide; ++i)
        input[static_cast<std::size_t>(i)] = static_cast<std::uint16_t>(i * i * 100);
    for (int y = 0; y < kSide; ++y) {
        for (int x = 0; x < kSide; ++x) {
            const auto at = [&](int column, int row) { return input[static_cast<std::size_t>(row * kSide + column)]; };
            const int left = x & ~1, top = y & ~1;
            const float mean =
                static_cast<float>(at(left, top) + at(left + 1, top) + at(left, top + 1) + at(left + 1, top + 1)) / 4;
            constexpr float kPlaces[4] = {0.25f, 0.5f, 0, 0.125f};
            const int step = at(x, y) - (x > 0 ? at(x - 1, y) : 0);
            expected[static_cast<std::size_t>(y * kSide + x)] = static_cast<std::uint16_t>(
                mean * kPlaces[(y & 1) * 2 + (x & 1)] + static_cast<float>(std::max(step, 0)) + 0.5f);
        }
    }
    std::array<Tile, 3> outputs;
    std::vector<std::thread> jobs;
    for (int job = 0; job < 3; ++job)
        jobs.emplace_back(
            [&, job] { EXPECT_EQ(execute(model, input, outputs[static_cast<std::size_t>(job)], job), 0); });
    for (std::thread& job : jobs) job.join();
    for (const Tile& output : outputs)
        for (std::size_t i = 0; i < output.size(); ++i) EXPECT_NEAR(output[i], expected[i], 1) << i;

    htp_execute_fault().arm(2);
    EXPECT_EQ(execute(model, input, outputs[0], 0), 0);
    EXPECT_NE(execute(model, input, outputs[0], 0), 0);
    EXPECT_NE(execute(model, input, outputs[0], 3), 0);
    EXPECT_EQ(KelHtpModelDestroy(&model, 3), 0);
    EXPECT_EQ(live_htp_models(), 0);
}

// Two convolutions. The first one takes half the sample that lies as far above as it sees, and a bias; the second one
// adds what lies as far above and below in the first of its channels.
UpnaBlob two_layers(int size, int kernel, int channels) {
    const auto taps = static_cast<std::size_t>(kernel * kernel), above = static_cast<std::size_t>(kernel / 2);
    const std::size_t all = taps * static_cast<std::size_t>(channels);
    std::vector<float> first(all + static_cast<std::size_t>(channels)), second(all + 1);
    first[above] = 0.5f;
    first[all] = 0.125f;
    second[above] = 0.25f;
    second[taps - 1 - above] = 0.5f;
    first.insert(first.end(), second.begin(), second.end());
    return {size,
            1,
            2,
            {{UpnaLayer::kConvolution, 0, 1, channels, kernel, 1, 0}, {UpnaLayer::kConvolution, 1, 0, 1, kernel, 0, 1}},
            first};
}

// The cores share each layer, some rows at a time, and all of them have to be done before the next one reads them.
TEST(TensorProcessor, SeesRowsOfOneTileThroughTwoLayers) {
    const struct {
        int size, kernel, channels;
    } cases[] = {{512, 3, 1}, {64, 15, 256}}; // of the latter, a core's cache holds fewer rows than a layer sees
    for (const auto& [size, kernel, channels] : cases) {
        const std::vector<std::uint8_t> blob = two_layers(size, kernel, channels).bytes();
        void* model = nullptr;
        ASSERT_EQ(KelHtpModelCreate(&model, 0, blob.data(), static_cast<std::int64_t>(blob.size()), 3), 0);
        std::vector<std::uint16_t> input(static_cast<std::size_t>(size * size)), output(input.size());
        for (std::size_t i = 0; i < input.size(); ++i) input[i] = static_cast<std::uint16_t>(i * 7919 % 30011);
        const auto side = static_cast<std::uint32_t>(size);
        const HtpTensor from = {side, side, 1, 2, 2 * side * side, 0, input.data(), 0};
        HtpTensor to = from;
        to.data = output.data();
        ASSERT_EQ(KelHtpModelExecute(model, &from, 1, &to, 1, 0, 3), 0);
        EXPECT_EQ(KelHtpModelDestroy(&model, 3), 0);

        const int border = kernel / 2;
        int differing = 0;
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                const auto sample = [&, size = size](int row) {
                    return row >= 0 ? static_cast<float>(input[static_cast<std::size_t>(row * size + x)]) : 0;
                };
                const auto between = [&, size = size](int row) {
                    return row >= 0 && row < size ? 0.5f * sample(row - border) + 0.125f * 65535 : 0;
                };
                const float expected = sample(y) + 0.25f * between(y - border) + 0.5f * between(y + border);
                const float found = output[static_cast<std::size_t>(y * size + x)];
                if (std::abs(found - expected) > 1 && ++differing < 5)
                    ADD_FAILURE() << x << ", " << y << ": " << found << " for " << expected;
            }
        EXPECT_EQ(differing, 0) << "kernel " << kernel;
    }
}

TEST(TensorProcessor, RefusesDamagedBlobs) {
    const auto refused = [](std::vector<std::uint8_t> bytes) {
        void* model = nullptr;
        return KelHtpModelCreate(&model, 0, bytes.data(), static_cast<std::int64_t>(bytes.size()), 3) != 0 &&
               model == nullptr;
    };
    const std::vector<std::uint8_t> blob = small_network().bytes();
    for (std::size_t length = 0; length < blob.size(); ++length)
        EXPECT_TRUE(refused({blob.begin(), blob.begin() + static_cast<std::ptrdiff_t>(length)})) << length;

    using Damage = void (*)(UpnaBlob&);
    constexpr Damage kDamages[] = {
        [](UpnaBlob& net) { net.layers[0].from = 7; },
        [](UpnaBlob& net) { net.layers[0].to = -1; },
        [](UpnaBlob& net) { net.layers[0].from = 2; }, // that nobody has written yet
        [](UpnaBlob& net) { net.layers[1].channels = 1 << 30; },
        [](UpnaBlob& net) { net.layers[2].kernel = 2; },
        [](UpnaBlob& net) { net.layers[3].kind = static_cast<UpnaLayer::Kind>(9); },
        [](UpnaBlob& net) { net.size = 3; },
        [](UpnaBlob& net) { net.size = 1 << 20; },
        [](UpnaBlob& net) { net.tensors = 4; },
        [](UpnaBlob& net) { net.weights.push_back(1); },
    };
    for (std::size_t i = 0; i < std::size(kDamages); ++i) {
        UpnaBlob network = small_network();
        kDamages[i](network);
        EXPECT_TRUE(refused(network.bytes())) << i;
    }
}

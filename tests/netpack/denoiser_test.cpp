// The trained denoiser from end to end: as ONNX through netpack, on a noisy tile, against the tensor processor's
// runtime.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>

#include "base/mat.h"
#include "engine/one_layer.h"
#include "netpack/denoiser_exporter.h"
#include "netrun/quantise.h"
#include "qnnhtp/network.h"
#include "qnnhtp/qnnhtp.h"
#include "quietnet/engine_weights.h"
#include "quietnet/networks.h"
#include "quietnet/transfer.h"
#include "simulator/capture.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using engine::testing::LoadedNet;

// The side of one plane. A raw frame has four planes in 2 by 2 cells, so it measures 1024 by 1024.
constexpr std::int64_t kSide = 512;
constexpr std::int64_t kPlanes = DenoiserExporter::kPlanes;

// One frame of a scene, interleaved, on the network's curve.
std::vector<std::uint16_t> shoot(const sim::Scene& scene, float noise = 1) {
    // The same scene with noise 0 gives the clean picture that the noisy one is judged against.
    sim::CaptureSettings settings = sim::burst(1, true);
    settings.noise = noise;
    sim::SimulatedCapture capture(scene, settings);
    const _tag_RAWImage frame = capture.records()[0];
    QuietnetParam param;
    param.iOutputBits = 16;
    const quietnet::TransferTable curve(1, param);
    std::vector<std::uint16_t> tile(static_cast<std::size_t>(kPlanes * kSide * kSide));
    const cv::Mat samples = as_mat(frame);
    // Each 2 by 2 cell becomes four neighbouring values. The sample at x = 5, y = 2 lies in row 1,
    // column 2 of the cells, at place 1 within its cell, and so goes to (512 + 2) * 4 + 1 = 2057.
    for (int y = 0; y < 2 * kSide; ++y)
        for (int x = 0; x < 2 * kSide; ++x)
            tile[static_cast<std::size_t>((y / 2 * kSide + x / 2) * 4 + y % 2 * 2 + x % 2)] =
                curve.to_curve(samples.at<std::uint16_t>(y, x));
    return tile;
}

// The tile's planes one after the other, from 0 to 1.
Array as_input(const std::vector<std::uint16_t>& tile) {
    Array input{{1, kPlanes, kSide, kSide}, onnx::TensorProto::FLOAT, std::vector<double>(tile.size())};
    const std::size_t plane = kSide * kSide;
    // Undoes the interleaving: value 2057 belongs to plane 2057 % 4 = 1 at position 2057 / 4 =
    // 514, which is index 262144 + 514 = 262658.
    for (std::size_t i = 0; i < tile.size(); ++i) input.values[i % 4 * plane + i / 4] = tile[i] / 65535.0;
    return input;
}

Array denoise(const PackedNet& packed, const Array& input) {
    NetRun net(packed);
    net.set_input(0, input);
    net.run();
    return net.output(0);
}

// Takes its own copy of the tile because the tensor needs a pointer to data that isn't const.
// Unlike NetRun, this runtime gets the values interleaved and as 16-bit numbers.
std::vector<std::uint16_t> run_on_tensor_processor(std::vector<std::uint16_t> tile) {
    const std::span<const std::uint8_t> blob = quietnet::network(11);
    std::vector<std::uint16_t> result(tile.size());
    const auto tensor = [](std::vector<std::uint16_t>& data) {
        // The tensor borrows the vector's memory, so the vector may not be resized before the
        // model has run. Its size is in bytes, two for each value: 2097152 for a whole tile.
        return HtpTensor{kSide, kSide, kPlanes, 2, static_cast<std::uint32_t>(data.size() * 2), 0, data.data(), 0};
    };
    HtpTensor input = tensor(tile);
    HtpTensor output = tensor(result);
    void* model = nullptr;
    EXPECT_EQ(KelHtpInit(0, 0, 0, 0), 0);
    EXPECT_EQ(KelHtpModelCreate(&model, 0, blob.data(), static_cast<std::int64_t>(blob.size()), 0), 0);
    EXPECT_EQ(KelHtpModelExecute(model, &input, 1, &output, 1, 0, 0), 0);
    EXPECT_EQ(KelHtpModelDestroy(&model, 0), 0);
    EXPECT_EQ(KelHtpUninit(0), 0);
    return result;
}

sim::Scene street() { return sim::street_scene(2 * kSide, 2 * kSide).dimmed(0.125f); }

// The middle of a tile: enough to judge by, and quick under the sanitizers.
Array middle(const Array& tile) {
    constexpr std::int64_t kPart = kSide / 2;
    Array part{{1, kPlanes, kPart, kPart}, tile.type, {}};
    for (std::int64_t c = 0; c < kPlanes; ++c)
        for (std::int64_t y = 0; y < kPart; ++y) {
            // Skips 128 rows and 128 columns on each side. The first row of plane 1 starts at (512
            // + 128) * 512 + 128 = 327808.
            const auto row = tile.values.begin() + (c * kSide + kPart / 2 + y) * kSide + kPart / 2;
            part.values.insert(part.values.end(), row, row + kPart);
        }
    return part;
}

// In decibels, for values up to 1.
double quality(const Array& picture, const Array& truth) {
    // The network may overshoot, so its values are held to 0 to 1 before they are compared. A mean
    // square error of 0.001 gives 30 decibels; two identical pictures give infinity.
    double sum = 0;
    for (std::size_t i = 0; i < truth.values.size(); ++i)
        sum += std::pow(std::clamp(picture.values[i], 0., 1.) - truth.values[i], 2);
    return -10 * std::log10(sum / static_cast<double>(truth.values.size()));
}

TEST(Denoiser, LosesLittleInBytes) {
    const DenoiserExporter exporter(quietnet::network(11), kSide / 2);
    const PackedNet floats = pack(Graph(exporter.model(), {}), {});
    // Calibrated on other scenes than it is judged on.
    std::vector<Range> ranges;
    // Both rounds pass the same ranges on to measure, so the calibration sees full light as well
    // as the eighth at which the street is judged.
    for (const float light : {1.f, 0.125f}) {
        NetRun net(floats);
        net.set_input(0, middle(as_input(shoot(sim::room_scene(2 * kSide, 2 * kSide).dimmed(light)))));
        net.measure(ranges);
    }
    const PackedNet bytes = quantise(floats, ranges);
    const Array input = middle(as_input(shoot(street()))), truth = middle(as_input(shoot(street(), 0)));
    const double before = quality(input, truth), in_floats = quality(denoise(floats, input), truth);
    const double in_bytes = quality(denoise(bytes, input), truth);
    std::ostringstream all;
    all << before << ", " << in_floats << ", " << in_bytes;
    RecordProperty("decibels", all.str());
    // 3 decibels are half the mean square error. In bytes the network may lose 0.75 of its result,
    // which is about 19 percent more error than in floats.
    EXPECT_GT(in_floats, before + 3);
    EXPECT_GT(in_bytes, in_floats - 0.75) << "noisy " << before << ", floats " << in_floats;
}

TEST(Denoiser, GivesWhatTheTensorProcessorGives) {
    const std::vector<std::uint16_t> tile = shoot(street());
    const std::size_t plane = kSide * kSide;
    // Packed for larger tiles than it gets.
    const DenoiserExporter exporter(quietnet::network(11), kSide * 3 / 2);
    const Array result = denoise(pack(Graph(exporter.model(), {}), {}), as_input(tile));

    const std::vector<std::uint16_t> expected = run_on_tensor_processor(tile);
    double largest = 0;
    double change = 0;
    // The result comes in planes, while expected and tile are interleaved, so its index is
    // converted the same way as in as_input.
    for (std::size_t i = 0; i < tile.size(); ++i) {
        const double value = std::clamp(result.values[i % 4 * plane + i / 4], 0., 1.);
        largest = std::max(largest, std::abs(value - expected[i] / 65535.0));
        change += std::abs(value - tile[i] / 65535.0) / static_cast<double>(tile.size());
    }
    EXPECT_LT(largest, 1e-3);
    // Guards the comparison above, which would also hold if both sides merely handed the tile
    // back.
    EXPECT_GT(change, 1e-3) << "the network did nothing";
    RecordProperty("largest", std::to_string(largest));
}

// The library packs the networks' weights itself, into model images that serve for all of them.
TEST(Denoiser, FindsTheEnginesWeightsInItsBlobs) {
    for (const std::uint32_t index : {11, 12, 40})
        for (const std::uint32_t runner : {kRunnerCpu, kRunnerOpenCl}) {
            SCOPED_TRACE(index);
            const std::span<const std::uint8_t> blob = quietnet::network(index);
            const PackedNet packed = pack(Graph(DenoiserExporter(blob).model(), {}), {runner});
            const auto image = runner == kRunnerCpu ? quietnet::cpu_model() : quietnet::gpu_model();
            OwnedNet::Memory model(image.size());
            std::copy(image.begin(), image.end(), model.begin());
            auto& net = *reinterpret_cast<KelN_Net*>(model.data());
            // The library's image is shared by several networks, so its id can't match each packed
            // net. With the id copied over, every other byte has to agree.
            net.model_id = reinterpret_cast<const KelN_Net*>(packed.model.image.data())->model_id;
            ASSERT_TRUE(std::equal(packed.model.image.begin(), packed.model.image.end(), model.begin(), model.end()));
            // Weights are worked out from the blob for the layout in the model image, and must
            // equal those netpack made by way of ONNX.
            const OwnedNet::Memory weights = quietnet::engine_weights(model, blob);
            EXPECT_TRUE(
                std::equal(packed.model.weights.begin(), packed.model.weights.end(), weights.begin(), weights.end()));
            // A blob that is two bytes short must give nothing at all, not weights that are partly
            // filled.
            EXPECT_FALSE(quietnet::engine_weights(model, blob.first(blob.size() - 2)));
        }
}

TEST(Denoiser, RunsAsOftenAsItIsCreated) {
    constexpr std::int64_t kSmall = 16;
    const DenoiserExporter exporter(quietnet::network(11), kSmall);
    const PackedNet packed = pack(Graph(exporter.model(), {}), {});
    Array input{{1, kPlanes, kSmall, kSmall}, onnx::TensorProto::FLOAT, {}};
    for (int i = 0; i < kPlanes * kSmall * kSmall; ++i) input.values.push_back(0.3 + 0.1 * std::sin(i));
    // Loaded once, then created and released a hundred times, so a round that changed the loaded
    // model or weights would show in a later one.
    LoadedNet net(packed.model);
    std::vector<float> first;
    for (int round = 0; round < 100; ++round) {
        ASSERT_EQ(net.create(), kNetOk);
        const std::vector<float> in = input.floats();
        std::vector<float> out(in.size());
        // The buffers are new in each round, so their addresses have to be set again after create
        // and before the run.
        qubo_set_input_data(net.get(), 0, in.data());
        qubo_set_output_data(net.get(), 0, out.data());
        ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
        ASSERT_EQ(net.release(), kNetOk);
        // The first round sets the measure, and later ones must match it exactly, without a
        // tolerance.
        if (first.empty()) first = out;
        ASSERT_EQ(out, first);
    }
}

} // namespace
} // namespace nyxe::tools

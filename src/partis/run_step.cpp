/*
 * Runs the single network of an engine on a prepared picture, in the way its model type wants.
 * Some types also take masks as input, either woven into the picture's pixels or as inputs of
 * their own. For types 1 and 4 the result of one picture is written to `maskA` and fed in again
 * with the next, so pictures must come in order. Other types pick planes of single instances or
 * lay several outputs end to end in `scores`.
 */
#include <algorithm>

#include "partis/instances.h"
#include "partis/run.h"
#include "partis/scores.h"

namespace nyxe::partis {

namespace {

bool one_of(std::int32_t id, std::initializer_list<std::int32_t> ids) {
    return std::find(ids.begin(), ids.end(), id) != ids.end();
}

// The mask of the people found, for the next picture. Models differ in what they want to see there.
void remember_people(PARTIS_Engine& engine, float* scores) {
    // Scores are read as two planes, the first class at i and the second at pixels + i, so
    // `scores` must hold both.
    const std::size_t pixels = engine.output_pixels();
    std::uint8_t* mask = engine.maskA.data();
    // A tie counts as the second class, since the difference must be above 0.
    const auto mark = [&](std::uint8_t first_class, std::uint8_t second_class) {
        for (std::size_t i = 0; i < pixels; ++i)
            mask[i] = scores[i] - scores[pixels + i] > 0 ? first_class : second_class;
    };
    const std::int32_t id = engine.modelId;
    // Other models of this type leave `maskA` as it was.
    if (engine.modelType == 4) {
        if (id == 957) mark(0, 127);
        // This also replaces the first plane of `scores` by probabilities, which the caller of
        // PARTIS_RunStep then gets.
        if (id == 2006) spread_first_class(scores, pixels, mask);
    } else if (one_of(id, {8000, 8001, 8002, 8011, 8012, 8201, 8208, 8209, 8215, 8304, 5057})) {
        mark(255, 0);
    } else if (one_of(id, {3, 1003})) {
        mark(0, 127);
    } else if (one_of(id, {8007, 8008, 8020, 8021})) {
        // Keeps a graded mask made from the first plane instead of a hard choice between two
        // values.
        PARTIS_ScoresToMask(engine, scores, mask);
    } else if (!one_of(id, {8022, 8023})) {
        // For the two models excluded above, `maskA` stays untouched.
        mark(0, 255);
    }
}

std::int32_t run_instances(PARTIS_Engine& engine, const std::uint8_t* prepared, float* scores) {
    float* const outputs[] = {engine.workOut0.data(), engine.workOut1.data()};
    const std::int32_t result = engine.nets[0]->Run({&prepared, 1}, outputs);
    if (result != 0) return result;
    const PARTIS_TensorDesc& classes = engine.nets[0]->outputs()[0];
    const PARTIS_TensorDesc& masks = engine.nets[0]->outputs()[1];
    // The result lists which mask planes to keep, as indices into the second output.
    const std::vector<std::size_t> cells = PARTIS_SelectInstances(classes, outputs[0], masks.pixels(), outputs[1]);
    engine.instanceCount = static_cast<std::uint32_t>(cells.size());
    // The number of mask planes that fit into `scores`. With an output of 64 x 64 in 8 channels
    // and masks of 64 x 64, it is 8.
    const std::size_t room = engine.output_pixels() * engine.outputChannels / masks.pixels();
    for (std::size_t i = 0; i < std::min(cells.size(), room); ++i)
        std::copy_n(outputs[1] + cells[i] * masks.pixels(), masks.pixels(), scores + i * masks.pixels());
    return 0;
}

std::int32_t run_all_outputs(PARTIS_Net& net, const std::uint8_t* prepared, float* scores) {
    std::vector<float*> outputs;
    for (const PARTIS_TensorDesc& output : net.outputs()) {
        // Outputs of 2000 and 500 values start at 0 and 2000, so `scores` must have room for the
        // sum of all outputs.
        outputs.push_back(scores);
        scores += output.size();
    }
    return net.Run({&prepared, 1}, outputs);
}

} // namespace

Buffer<std::uint8_t> join(const std::uint8_t* picture, std::size_t channels,
                          std::initializer_list<const std::uint8_t*> masks, std::size_t pixels) {
    // Three channels and two masks give five bytes for each pixel: the picture's three, then one
    // of each mask in the order of the list.
    auto joined = take<std::uint8_t>(pixels * (channels + masks.size()), nullptr);
    std::uint8_t* out = joined.data();
    for (std::size_t i = 0; i < pixels; ++i) {
        out = std::copy_n(picture + i * channels, channels, out);
        for (const std::uint8_t* mask : masks) *out++ = mask[i];
    }
    return joined;
}

std::int32_t run_with_masks(PARTIS_Net& net, const std::uint8_t* picture,
                            std::initializer_list<const std::uint8_t*> masks, float* scores) {
    if (net.inputs().size() == 1) {
        const PARTIS_TensorDesc& input = net.inputs()[0];
        // The picture's channels are what the masks leave over: an input of 5 channels with 2
        // masks takes 3. The input must have at least as many channels as there are masks, or the
        // unsigned difference wraps round.
        const auto joined = join(picture, input.channels - masks.size(), masks, input.pixels());
        const std::uint8_t* const data = joined.data();
        return net.Run({&data, 1}, {&scores, 1});
    }
    // The network's inputs must be in this order: the picture, then the masks as listed.
    std::vector<const std::uint8_t*> inputs = {picture};
    inputs.insert(inputs.end(), masks.begin(), masks.end());
    return net.Run(inputs, {&scores, 1});
}

std::int32_t PARTIS_RunStep(PARTIS_Engine& engine, const std::uint8_t* prepared, float* scores) {
    PARTIS_Net& net = *engine.nets[0];
    std::int32_t result = 0;
    switch (engine.modelType) {
    case 0:
    case 8: return net.Run({&prepared, 1}, {&scores, 1});
    case 1:
        result = run_with_masks(net, prepared, {engine.maskA.data()}, scores);
        // Only after success, so that a failed run leaves the mask of the last good picture for
        // the next one.
        if (result == 0) remember_people(engine, scores);
        return result;
    case 3: return run_with_masks(net, prepared, {engine.maskB.data()}, scores);
    case 4:
        result = run_with_masks(net, prepared, {engine.maskA.data(), engine.maskB.data()}, scores);
        if (result == 0) remember_people(engine, scores);
        return result;
    case 5: return run_with_masks(net, prepared, {engine.maskB.data(), engine.maskImage.data()}, scores);
    case 7: return run_instances(engine, prepared, scores);
    case 16: return run_all_outputs(net, prepared, scores);
    case 18:
        if (!engine.instances.empty()) return run_with_masks(net, prepared, {engine.maskB.data()}, scores);
        // With no instances to look for, the network is not run, and zeros keep the scores of an
        // earlier picture from showing through.
        std::fill_n(scores, engine.output_pixels() * engine.outputChannels, 0.0f);
        return 0;
    default: return KEL_NYXE_ERR_INVALID_PARAM;
    }
}

} // namespace nyxe::partis

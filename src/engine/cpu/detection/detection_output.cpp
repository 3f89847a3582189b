// Turns the answers of a single-shot detector into a list of finds: decodes its boxes, keeps the sure ones, drops those
// that overlap a better one of their class, and ranks the rest.
#include <cmath>
#include <memory>
#include <new>

#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/detection/detection.h"
#include "engine/layers/statistics.h"

namespace nyxe::engine {
namespace {

struct Box {
    float left, top, right, bottom;
    float area() const { return (right - left) * (bottom - top); }
};

struct Find {
    Box box;
    float score;
    std::int32_t kind;
};

// Shared area over joint area. Two 2 x 2 boxes, one shifted right by 1, share 2 and give 2 / (4 +
// 4 - 2), a third.
float overlap(const Box& a, const Box& b) {
    // Boxes apart on both axes would have two negative sides below, whose product looks like a
    // shared area, so they must leave here.
    if (a.left > b.right || a.right < b.left || a.top > b.bottom || a.bottom < b.top) return 0;
    const float shared = (std::min(a.right, b.right) - std::max(a.left, b.left)) *
                         (std::min(a.bottom, b.bottom) - std::max(a.top, b.top));
    return shared / (a.area() + b.area() - shared);
}

// Best first. The order of equal scores is part of a model's results, so this is no library's sort. Which part comes
// first does not matter to it; the shorter one keeps the stack small.
void mf_KelN_QuickSortBoxesByScore(Find* finds, std::ptrdiff_t low, std::ptrdiff_t high) {
    // A range of one find, or the range 0 to -1 that callers pass for none, needs no work.
    while (low < high) {
        // A copy of the score, because the swaps may move the find it came from.
        const float pivot = finds[(low + high) / 2].score;
        std::ptrdiff_t i = low, j = high;
        do {
            while (finds[i].score > pivot) ++i;
            while (finds[j].score < pivot) --j;
            // Finds equal to the pivot stop both scans and are swapped too, so two finds of 0.5
            // change places. The case i == j must count, as the indexes would otherwise never pass
            // each other and the loop would not end.
            if (i <= j) std::swap(finds[i++], finds[j--]);
        } while (i <= j);
        if (j - low < high - i) {
            mf_KelN_QuickSortBoxesByScore(finds, low, j);
            low = i;
        } else {
            mf_KelN_QuickSortBoxesByScore(finds, i, high);
            high = j;
        }
    }
}

// The predicted offsets move and stretch the prior box, each by its variance.
Box decode(const Box& prior, const float* variances, const float (&offsets)[4]) {
    const float prior_width = prior.right - prior.left, prior_height = prior.bottom - prior.top;
    // Offsets count in sizes of the prior. A prior from 0.2 to 0.4 with variance 0.1 and offset 1
    // moves its centre from 0.3 to 0.3 + 0.2 * 0.1 = 0.32.
    const float x = (prior.left + prior.right) * 0.5f + prior_width * (variances[0] * offsets[0]);
    const float y = (prior.top + prior.bottom) * 0.5f + prior_height * (variances[1] * offsets[1]);
    // The exponential makes an offset of 0 keep the prior's size, and no offset can turn a size
    // negative.
    const auto stretched = [](float size, float by) {
        return static_cast<float>(std::exp(static_cast<double>(by)) * static_cast<double>(size));
    };
    const float half_width = stretched(prior_width, variances[2] * offsets[2]) * 0.5f;
    const float half_height = stretched(prior_height, variances[3] * offsets[3]) * 0.5f;
    return {x - half_width, y - half_height, x + half_width, y + half_height};
}

// Working state of one call, with buffers that are allocated once and reused for each batch. The
// constructor does not report a failed allocation, so the three pointers must be checked before
// run. The layer is held by reference and has to outlive this.
struct Detector {
    const KelN_DetectionOutputLayer& layer;
    Grid<const float> places, scores, priors;
    // The initializers run in the order of these fields: count needs priors, most_of_a_kind needs
    // count, and the size of kept needs most_of_a_kind. Moving a field would size buffers from
    // unset values.
    std::ptrdiff_t count;          // of priors
    std::ptrdiff_t most_of_a_kind; // finds that take part in the comparison
    std::unique_ptr<Box[]> boxes;
    // candidates holds one class at a time, at most a find for each prior. kept collects all
    // classes: 100 priors, a limit of 400 and 21 classes give it room for 100 * 21 finds, so
    // add_kind cannot run past its end.
    std::unique_ptr<Find[]> candidates, kept;

    Detector(const OperatorCall& call, const KelN_DetectionOutputLayer& parameters)
        : layer(parameters), places(grid<const float>(call.input(0))), scores(grid<const float>(call.input(1))),
          priors(grid<const float>(call.input(2))), count(priors.extent[kRow] / 4),
          most_of_a_kind(std::clamp<std::ptrdiff_t>(layer.candidates, 0, count)), boxes(new (std::nothrow) Box[count]),
          candidates(new (std::nothrow) Find[count]),
          kept(new (std::nothrow) Find[most_of_a_kind * static_cast<std::ptrdiff_t>(layer.classes)]) {}

    void decode_boxes(std::ptrdiff_t batch) {
        const float *prior = priors.row(0, 0, 0, 0), *variances = priors.row(0, 1, 0, 0);
        for (std::ptrdiff_t i = 0; i < count; ++i) {
            float offsets[4];
            // Each offset is a channel of its own, so those of box 2 come from channels 8 to 11
            // and not from neighbouring floats.
            for (std::ptrdiff_t k = 0; k < 4; ++k) offsets[k] = *places.row(batch, 4 * i + k, 0, 0);
            const float* p = prior + 4 * i;
            boxes[i] = decode({p[0], p[1], p[2], p[3]}, variances + 4 * i, offsets);
        }
    }

    // Appends the finds of a class to those kept before.
    std::ptrdiff_t add_kind(std::ptrdiff_t batch, std::int32_t kind, std::ptrdiff_t kept_before) {
        std::ptrdiff_t found = 0;
        for (std::ptrdiff_t i = 0; i < count; ++i) {
            // Scores run through all classes of a prior before the next prior: with 21 classes,
            // class 3 of prior 2 is channel 45.
            const float score = *scores.row(batch, i * static_cast<std::ptrdiff_t>(layer.classes) + kind, 0, 0);
            // A score that is not a number fails this comparison and is left out.
            if (score > layer.confidence_threshold) candidates[found++] = {boxes[i], score, kind};
        }
        // Sorting has to come before the limit below, which would otherwise cut off by place among
        // the priors instead of by score.
        mf_KelN_QuickSortBoxesByScore(candidates.get(), 0, found - 1);
        std::ptrdiff_t end = kept_before;
        for (std::ptrdiff_t i = 0; i < std::min(found, most_of_a_kind); ++i) {
            const Box& box = candidates[i].box;
            // The search starts at kept_before, so a find is dropped only for one of its own
            // class. Those already kept score at least as high, and a find that was dropped covers
            // nothing itself.
            const bool covered = std::any_of(kept.get() + kept_before, kept.get() + end, [&](const Find& better) {
                return overlap(box, better.box) > layer.overlap_threshold;
            });
            if (!covered) kept[end++] = candidates[i];
        }
        return end;
    }

    // Fills the records of one batch, 7 floats each. The classes are appended one after another in
    // kept, and the second sort ranks them against each other, so that a short output loses the
    // weakest finds of all classes.
    void run(std::ptrdiff_t batch, float* record, std::ptrdiff_t records) {
        decode_boxes(batch);
        std::ptrdiff_t end = 0;
        for (std::uint32_t kind = 0; kind < layer.classes; ++kind)
            if (kind != layer.background) end = add_kind(batch, static_cast<std::int32_t>(kind), end);
        mf_KelN_QuickSortBoxesByScore(kept.get(), 0, end - 1);
        // Clears all records first: with 3 finds and room for 5, the last two stay zero. This
        // takes the records of a batch to lie back to back.
        std::fill_n(record, 7 * records, 0.0f);
        for (std::ptrdiff_t i = 0; i < std::min(end, records); ++i, record += 7) {
            const auto& [box, score, kind] = kept[i];
            const float values[7] = {
                static_cast<float>(batch), static_cast<float>(kind), score, box.left, box.top, box.right, box.bottom};
            std::copy_n(values, 7, record);
        }
    }
};

// Both ends are refused, and so is a value that is not a number.
bool is_share(float value) { return value > 0.0f && value < 1.0f; }

} // namespace

std::uint32_t mf_KelN_DetectionOutput_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_DetectionOutputLayer>();
    if (!all_are(kF32, call))
        return KELN_FAIL(kNetInvalid, "[ERROR] The data type (U8) is not supported in detectionoutput.");
    if (!is_share(layer.overlap_threshold) || !is_share(layer.confidence_threshold))
        return KELN_FAIL(kNetInvalid, "[ERROR] fNmsThreshold:%f and fConfidenceThreshold:%f.",
                         static_cast<double>(layer.overlap_threshold), static_cast<double>(layer.confidence_threshold));
    const std::uint32_t *places = call.input(0).shape, *scores = call.input(1).shape, *priors = call.input(2).shape;
    // In 64 bits, so that the products compared below do not wrap.
    const std::uint64_t boxes = priors[kH] / 4;
    const auto out = grid<float>(call.output());
    // Detector indexes places and scores by the number of priors without further checks, so these
    // counts must agree before it is built.
    if (places[kC] != boxes * 4 || scores[kC] != boxes * layer.classes || layer.classes < 1 || priors[kC] != 2 ||
        places[kN] != scores[kN] || out.extent[kColumn] != 7)
        return KELN_FAIL(kNetInvalid, "[ERROR] Places, scores and boxes in detectionoutput differ in number.");
    Detector detector(call, layer);
    if (detector.boxes == nullptr || detector.candidates == nullptr || detector.kept == nullptr)
        return KELN_FAIL(kNetTooSmall, "[ERROR] Malloc the whole memory in detectionoutput.");
    for (std::ptrdiff_t n = 0; n < std::min<std::ptrdiff_t>(out.extent[kBatch], places[kN]); ++n)
        detector.run(n, out.row(n, 0, 0, 0), out.extent[kRow]);
    return kNetOk;
}

} // namespace nyxe::engine

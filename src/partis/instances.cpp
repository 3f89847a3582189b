/*
 * Chooses the grid cells that stand for separate people. Each cell first becomes a candidate if
 * its best class and its mask are strong enough; candidates are then sorted and limited in number,
 * weakened where better ones of their class cover the same pixels, and finally held against a last
 * threshold. Candidates point into the caller's masks, which must stay in place throughout.
 */
#include "partis/instances.h"

#include <algorithm>
#include <cmath>

namespace nyxe::partis {

namespace {

constexpr float kLeastClassScore = 0.55f;
constexpr double kLeastArea = 0.001; // of the mask
constexpr float kMaskWeight = 0.8f;  // of the mask's certainty beside the class score
constexpr float kLeastScore = 0.7f;  // after others have taken their share
constexpr float kOverlapSpread = 0.5f;
constexpr std::size_t kMostCandidates = 500;
constexpr std::size_t kMostInstances = 10;

bool covers(float probability) { return probability > 0.5f; }

// The score settles the order of the result and is fixed once the candidate is found; only left
// falls while candidates are compared.
struct Candidate {
    std::size_t cell;
    std::uint32_t label;
    const float* mask;
    float score;
    float left = score; // of the score, when better candidates cover the same people
};

// Pixels covered by both masks over pixels covered by either. The divisor cannot be zero, since
// find_candidates drops masks that cover nothing.
float overlap(const Candidate& a, const Candidate& b, std::size_t pixels) {
    std::size_t both = 0;
    std::size_t either = 0;
    for (std::size_t i = 0; i < pixels; ++i) {
        both += covers(a.mask[i]) && covers(b.mask[i]);
        either += covers(a.mask[i]) || covers(b.mask[i]);
    }
    return static_cast<float>(both) / static_cast<float>(either);
}

std::vector<Candidate> find_candidates(const PARTIS_TensorDesc& grid, const float* class_scores, std::size_t pixels,
                                       const float* masks) {
    std::vector<Candidate> found;
    for (std::size_t cell = 0; cell < grid.pixels(); ++cell) {
        // Label 0 is never tried, and a score must be above zero to replace it. A cell without
        // such a score falls at the next threshold.
        Candidate candidate{cell, 0, masks + cell * pixels, 0};
        for (std::uint32_t label = 1; label < grid.channels; ++label) {
            // Scores lie class by class, each class with one value for every cell.
            const float score = class_scores[label * grid.pixels() + cell];
            if (score > candidate.score) candidate = {cell, label, candidate.mask, score};
        }
        if (candidate.score <= kLeastClassScore) continue;
        std::size_t area = 0;
        float certainty = 0;
        for (std::size_t i = 0; i < pixels; ++i) {
            // Certainty is 0 for a probability of 0.5 and 1 for 0 or 1; a value of 0.9 gives 4 *
            // 0.4 * 0.4 = 0.64. Clear background counts as much as clear cover.
            const double margin = candidate.mask[i] - 0.5;
            area += covers(candidate.mask[i]);
            certainty += static_cast<float>(4 * margin * margin);
        }
        // A mask of 320 x 320 has 102400 pixels, so at least 103 must be covered.
        if (static_cast<float>(area) <= static_cast<float>(static_cast<double>(pixels) * kLeastArea)) continue;
        // A mean certainty of 0.9 and a class score of 0.6 give 0.72 + 0.12 = 0.84.
        candidate.score = kMaskWeight * certainty / static_cast<float>(pixels) + (1 - kMaskWeight) * candidate.score;
        // The initializer of left ran before the score was mixed, so it has to be set again.
        candidate.left = candidate.score;
        found.push_back(candidate);
    }
    return found;
}

// The best candidate left weakens all of its class that overlap it, then the next best, and so on.
void PARTIS_SoftNms(std::vector<Candidate>& candidates, std::size_t pixels) {
    std::vector<Candidate*> waiting;
    for (Candidate& candidate : candidates) waiting.push_back(&candidate);
    while (!waiting.empty()) {
        const auto best = std::max_element(waiting.begin(), waiting.end(),
                                           [](const Candidate* a, const Candidate* b) { return a->left < b->left; });
        // Refers to the candidate itself and not to the slot in waiting, so it outlives the erase
        // below.
        const Candidate& chosen = **best;
        waiting.erase(best);
        for (Candidate* other : waiting) {
            if (other->label != chosen.label) continue;
            const float shared = overlap(chosen, *other, pixels);
            // An overlap of 0.5 multiplies by exp(-0.5), about 0.61: a candidate at 0.9 falls to
            // about 0.55 and misses kLeastScore. Without overlap the factor is 1.
            other->left *= std::exp(-shared * shared / kOverlapSpread);
        }
    }
}

} // namespace

std::vector<std::size_t> PARTIS_SelectInstances(const PARTIS_TensorDesc& grid, const float* class_scores,
                                                std::size_t mask_pixels, const float* masks) {
    std::vector<Candidate> candidates = find_candidates(grid, class_scores, mask_pixels, masks);
    // Sorting comes before the cut so that the weakest are lost. Equal scores keep the order of
    // the grid.
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.score > b.score; });
    if (candidates.size() > kMostCandidates) candidates.erase(candidates.begin() + kMostCandidates, candidates.end());
    PARTIS_SoftNms(candidates, mask_pixels);
    std::vector<std::size_t> cells;
    // Goes by the original score, not by what is left, so a weakened candidate can still come
    // before one that kept its full score.
    for (const Candidate& candidate : candidates)
        if (candidate.left > kLeastScore && cells.size() < kMostInstances) cells.push_back(candidate.cell);
    return cells;
}

} // namespace nyxe::partis

#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace platform {

// Where the results of layers lie in a job's memory. Those that are never needed at the same time share a place.
class Places {
public:
    // Of a result that layer `step` writes. Sizes and places count floats.
    int add(int step, std::size_t size) {
        constexpr std::size_t kLine = 16;
        size = (size + kLine - 1) / kLine * kLine;
        results_.push_back({step, step, size, 0});
        return static_cast<int>(results_.size()) - 1;
    }
    void keep_until(int result, int step) { at(result).last = std::max(at(result).last, step); }

    // Gives the largest results the first choice. Returns how much there is to hold.
    std::size_t arrange() {
        std::vector<Result*> placed, left;
        for (Result& result : results_) left.push_back(&result);
        std::stable_sort(left.begin(), left.end(), [](const Result* a, const Result* b) { return a->size > b->size; });
        std::size_t end = 0;
        for (Result* result : left) {
            for (const Result* other : placed) // from the lowest place up
                if (result->meets(*other)) result->place = other->place + other->size;
            placed.insert(std::upper_bound(placed.begin(), placed.end(), result,
                                           [](const Result* a, const Result* b) { return a->place < b->place; }),
                          result);
            end = std::max(end, result->place + result->size);
        }
        return end;
    }
    int count() const { return static_cast<int>(results_.size()); }
    std::size_t place(int result) const { return results_[static_cast<std::size_t>(result)].place; }

private:
    struct Result {
        int first, last; // steps
        std::size_t size, place;

        bool meets(const Result& other) const {
            return first <= other.last && other.first <= last && place < other.place + other.size &&
                   other.place < place + size;
        }
    };
    Result& at(int result) { return results_[static_cast<std::size_t>(result)]; }

    std::vector<Result> results_;
};

} // namespace platform

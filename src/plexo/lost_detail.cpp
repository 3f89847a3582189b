#include "plexo/lost_detail.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "base/parallel.h"

namespace nyxe::plexo {

using namespace raw;

namespace {

static_assert(kWaves == WAVE_PATCH && PatchNoise::kStops == NOISE_STOPS);

constexpr std::size_t kCells = kWaves * kWaves;
constexpr std::size_t kValues = 8; // of a cell: four colours of the reference, then of the mean of the others

// The first cells of patches all over the picture.
std::vector<cv::Point> choose_patches(int width, int height) {
    constexpr double kEnough = 1000;
    const int step = std::max(static_cast<int>(std::sqrt(width * height / kEnough)), kWaves / 2);
    std::vector<cv::Point> corners;
    for (int y = 0; y + kWaves <= height; y += step)
        for (int x = 0; x + kWaves <= width; x += step) corners.emplace_back(x, y);
    return corners;
}

// The patches in which the other frames are merged.
struct Patches {
    std::vector<cv::Point> corners;
    std::vector<PatchStack> stacks;

    Patches(const std::vector<std::int16_t>& cells, const std::vector<cv::Point>& all) {
        std::vector<const std::int16_t*> shown;
        for (std::size_t i = 0; i < all.size(); ++i) {
            const std::int16_t* patch = &cells[i * kCells * kValues];
            bool complete = true;
            for (std::size_t cell = 0; cell < kCells; ++cell) complete &= patch[cell * kValues + 4] != NOT_SHOWN;
            if (!complete) continue;
            corners.push_back(all[i]);
            shown.push_back(patch);
        }
        stacks.resize(shown.size(), PatchStack(2));
        parallel_ranges(static_cast<int>(shown.size()), 32, [&](int begin, int end) {
            for (auto i = static_cast<std::size_t>(begin); i < static_cast<std::size_t>(end); ++i)
                for (std::size_t value = 0; value < kValues; ++value)
                    stacks[i].load(value / 4, value % 4, [&](int x, int y) {
                        return shown[i][static_cast<std::size_t>(y * kWaves + x) * kValues + value];
                    });
        });
    }
};

template <class Table> OclMem upload(OclEnv& env, const Table& table) {
    const OclMem memory = OclMem::OclMemCreate(env, 1, sizeof(table) / sizeof(float), Elem::kF32);
    memory.OclMemWrite(env, &table, sizeof(table));
    return memory;
}

} // namespace

LostDetail::LostDetail(OclEnv& env, const plexo_tuning& param, SpareMemory& spare)
    : env_(env), param_(param), counted_(spare.take(env, param.halfRows, param.halfCols, Elem::kU16)) {}

void LostDetail::count(const OclMem& weight) {
    env_.launch("Knl_count", "count", {(weight.cols + 7) / 8, weight.rows}, {64, 4}, weight, counted_,
                shape_of(counted_), frames_ == 0 ? 1 : 0);
    ++frames_;
}

std::vector<std::int16_t> LostDetail::cut_patches(const OclMem& reference, const OclMem& mean,
                                                  const std::vector<cv::Point>& corners) const {
    const auto count = static_cast<int>(corners.size());
    const OclMem places = OclMem::OclMemCreate(env_, 1, 2 * count, Elem::kI32);
    places.OclMemWrite(env_, corners.data(), sizeof(cv::Point) * corners.size());
    std::vector<std::int16_t> cells(kValues * kCells * corners.size());
    const OclMem cut = OclMem::OclMemCreate(env_, 1, static_cast<int>(cells.size()), Elem::kI16);
    env_.launch("Knl_cut_cells", "cut_patches", {static_cast<int>(kCells), count}, {static_cast<int>(kCells), 1},
                reference, shape_of(reference), mean, shape_of(mean), counted_, shape_of(counted_), frames_, places,
                cut);
    cut.OclMemRead(env_, cells.data(), sizeof(std::int16_t) * cells.size());
    return cells;
}

LostDetail::Findings LostDetail::look(const OclMem& reference, const OclMem& mean) const {
    const int cols = param_.halfCols, rows = param_.halfRows;
    Findings found = {BlurMeter(2), {cols, rows}};
    const std::vector<cv::Point> corners = choose_patches(cols, rows);
    if (corners.empty()) return found;
    const std::vector<std::int16_t> cells = cut_patches(reference, mean, corners);
    if (env_.failed()) return found;
    const Patches patches(cells, corners);
    for (std::size_t i = 0; i < patches.stacks.size(); ++i)
        found.noise.learn(patches.corners[i].x, patches.corners[i].y, patches.stacks[i]);
    found.noise.settle();
    constexpr std::size_t kGroups = 8;
    std::vector<BlurMeter> meters(kGroups, BlurMeter(2));
    parallel_each(kGroups, [&](int group) {
        for (auto i = static_cast<std::size_t>(group); i < patches.stacks.size(); i += kGroups)
            meters[static_cast<std::size_t>(group)].add(
                patches.stacks[i], found.noise.at(patches.corners[i].x, patches.corners[i].y, patches.stacks[i]));
    });
    for (const BlurMeter& meter : meters) found.blur.add(meter);
    return found;
}

void LostDetail::restore(const OclMem& reference, const OclMem& mean, const OclMem& spare) const {
    constexpr int kSmall = 128;    // cells across: such pictures have too few patches
    constexpr float kSharp = 0.9f; // sharp frames that lie a little apart lose fine structure too
    if (frames_ == 0 || param_.halfCols < kSmall) return;
    const Findings found = look(reference, mean);
    if (found.blur.kept() < kSharp) give_back(found, reference, mean, spare);
}

void LostDetail::give_back(const Findings& found, const OclMem& reference, const OclMem& mean,
                           const OclMem& spare) const {
    constexpr const char* kName = "give_back";
    constexpr WorkSize kLocal = {64, 4};
    const gpu::Shape cells = shape_of(counted_);
    const OclMem back = spare.viewed_as(env_, cells.rows, 4 * cells.pitch, Elem::kI16);
    const OclMem products = spare.viewed_as(env_, cells.rows, 2 * cells.pitch, Elem::kF32, aligned(back.byte_size()));
    const OclMem shown = upload(env_, found.blur.shown(1));
    const OclMem variance = upload(env_, found.noise.in_the_middle());
    bool first = true;
    for (const int top : {-kWaves / 2, 0})
        for (const int left : {-kWaves / 2, 0}) {
            const int across = (cells.cols - left + kWaves - 1) / kWaves;
            const int down = (cells.rows - top + kWaves - 1) / kWaves;
            const int groups = (across * down + PATCHES_IN_GROUP - 1) / PATCHES_IN_GROUP;
            constexpr int kGroup = PATCHES_IN_GROUP * kWaves;
            env_.launch("Knl_find_lost", kName, {groups * kGroup, 1}, {kGroup, 1}, reference, shape_of(reference),
                        counted_, cells, frames_, gpu::WavePatches{across, left, top, first ? 1 : 0}, shown, variance,
                        back);
            first = false;
        }
    env_.launch("Knl_compare_lost", kName, {cells.cols, cells.rows}, kLocal, reference, shape_of(reference), mean,
                shape_of(mean), back, cells, products);
    env_.launch("Knl_add_lost", kName, {cells.cols, cells.rows}, kLocal, back, products, cells, mean, shape_of(mean));
}

} // namespace nyxe::plexo

/*
 * Measures on the processor how much fine structure the mean of a burst has lost, and has kernels
 * add it back to the mean in place. count() has to run for each merged frame first: its sums and
 * frames_ tell the later steps how much of a cell comes from frames other than the reference.
 * restore() then looks at sample patches, and starts the kernels only if these show enough blur.
 */
#include "plexo/lost_detail.h"

#include <algorithm>
#include <cmath>

namespace nyxe::plexo {

using namespace raw;

namespace {

// Both tables go to the kernels as bare floats, so the sizes on the two sides have to agree.
static_assert(kWaves == WAVE_PATCH && PatchNoise::kStops == NOISE_STOPS);

// The first cells of patches all over the picture.
std::vector<cv::Point> choose_patches(int width, int height) {
    constexpr double kEnough = 1000;
    // Large pictures get about a thousand corners: 2000 x 1500 cells give sqrt(3000), so a step of
    // 54. Small ones stop at half a patch and get fewer, and one smaller than a patch gets none.
    const int step = std::max(static_cast<int>(std::sqrt(width * height / kEnough)), kWaves / 2);
    std::vector<cv::Point> corners;
    for (int y = 0; y + kWaves <= height; y += step)
        for (int x = 0; x + kWaves <= width; x += step) corners.emplace_back(x, y);
    return corners;
}

// What the processor sees of the merge.
struct Pictures {
    ocl::Mapped reference, mean, counted;
    int others; // frames beside the reference

    // Takes in what the reference shows of a patch, then the mean of the others. False where too little of them counts.
    bool load(const cv::Point& corner, PatchStack& patch) const {
        constexpr int kAll = 1024, kEnough = kAll / 2;
        const auto counts = counted.view<std::uint16_t>();
        // A single cell below half the full count rejects the patch: with 3 others, a sum under
        // 1536. This also keeps the divisor below above 0.
        for (int y = 0; y < kWaves; ++y)
            for (int x = 0; x < kWaves; ++x)
                if (counts.at(corner.x + x, corner.y + y) < kEnough * others) return false;
        const auto own = reference.view<std::int16_t>(), all = mean.view<std::int16_t>();
        for (int colour = 0; colour < 4; ++colour) {
            const int left = 2 * corner.x + colour % 2, top = 2 * corner.y + colour / 2;
            const auto place = static_cast<std::size_t>(colour);
            patch.load(0, place, [&](int x, int y) { return own.at(left + 2 * x, top + 2 * y); });
            if (patch.size() == 1) continue;
            patch.load(1, place, [&](int x, int y) {
                // The mean is taken over others + 1 frames, with the reference in place of what
                // did not count. Scaling the change takes the reference out again: with 3 others,
                // a count of 1536 and a change of 6, they differ from the sample by 6 * 4096 /
                // 1536 = 16.
                const auto sample = static_cast<float>(own.at(left + 2 * x, top + 2 * y));
                const auto change = static_cast<float>(all.at(left + 2 * x, top + 2 * y)) - sample;
                return sample + change * static_cast<float>(kAll * (others + 1)) /
                                    static_cast<float>(counts.at(corner.x + x, corner.y + y));
            });
        }
        return true;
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
    // The last argument marks the first frame, as counted_ is spare memory that is not cleared
    // here. So frames_ goes up only after the launch.
    env_.launch("Knl_count", "count", {(weight.cols + 7) / 8, weight.rows}, {64, 4}, weight, counted_,
                shape_of(counted_), frames_ == 0 ? 1 : 0);
    ++frames_;
}

BurstFindings LostDetail::look(const OclMem& reference, const OclMem& mean) const {
    const int cols = param_.halfCols, rows = param_.halfRows;
    const Pictures pictures = {
        {env_, reference, CL_MAP_READ}, {env_, mean, CL_MAP_READ}, {env_, counted_, CL_MAP_READ}, frames_};
    std::vector<cv::Point> corners;
    // After a failure the pictures may not be mapped; without corners none is read.
    if (!env_.failed()) corners = choose_patches(cols, rows);
    return look_at_patches(corners, {cols, rows}, 2,
                           [&](std::size_t i, PatchStack& patch) { return pictures.load(corners[i], patch); });
}

void LostDetail::restore(const OclMem& reference, const OclMem& mean, const OclMem& spare) const {
    constexpr int kSmall = 128;    // cells across: such pictures have too few patches
    constexpr float kSharp = 0.9f; // sharp frames that lie a little apart lose fine structure too
    if (frames_ == 0 || param_.halfCols < kSmall) return;
    const BurstFindings found = look(reference, mean);
    if (found.blur.kept() < kSharp) give_back(found, reference, mean, spare);
}

void LostDetail::give_back(const BurstFindings& found, const OclMem& reference, const OclMem& mean,
                           const OclMem& spare) const {
    constexpr const char* kName = "give_back";
    constexpr WorkSize kLocal = {64, 4};
    const gpu::Shape cells = shape_of(counted_);
    const OclMem back = spare.viewed_as(env_, cells.rows, 4 * cells.pitch, Elem::kI16);
    // Begins behind `back` in the same memory, as both are in use at once.
    const OclMem products = spare.viewed_as(env_, cells.rows, 2 * cells.pitch, Elem::kF32, aligned(back.byte_size()));
    const OclMem shown = upload(env_, found.blur.shown(1));
    const OclMem variance = upload(env_, found.noise.in_the_middle());
    bool first = true;
    // Four grids, shifted by half a patch each way, so that every cell lies in four patches. A
    // width of 10 patches takes 10 across from 0, but 11 from -kWaves / 2.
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

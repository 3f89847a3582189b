/*
 * Denoises a raw burst tile by tile: each frame's samples are moved onto the reference, weighed
 * and averaged, and the tile's core is written back in the frames' own depth. The maps that steer
 * the weights are made either by prepare as frames arrive, and kept by tile, or during the merge,
 * and kept by worker. In the first case prepare must have seen each frame that is merged, the
 * reference before the others, when FastBurstDenoise runs. Workers share the tiles, and one more
 * thread may take the central ones, each with scratch memory of its own.
 */
#include "vanto/plain/burst_denoise.h"

#include <algorithm>
#include <future>
#include <new>
#include <system_error>
#include <vector>

#include "base/guard.h"
#include "base/log.h"
#include "kinetta/images.h"
#include "vanto/tile_grid.h"

namespace nyxe::vanto::plain {

namespace {

// The last slot of maps_ when maps are kept by worker.
constexpr std::size_t kCentralWorker = kWorkers; // beside the others
constexpr int kTilesAtOnce = 56;                 // before the caller is asked again

cv::Mat as_mat(View<std::uint8_t> plane) { return {plane.height(), plane.width(), CV_8UC1, plane.data()}; }

// The longest sides may belong to different tiles, so their product is enough for each of them.
std::size_t cells_of(const MergeGrid& grid) {
    return static_cast<std::size_t>(grid.across.longest()) * static_cast<std::size_t>(grid.down.longest());
}

} // namespace

// Support peaks at middle gains: the ramp is 32 at gain 2 (iso 100), 48 at gain 8 (iso 400) and 33
// at gain 16 (iso 800). Half of `base` comes on top: 1.2 at gain 6 gives 0.6 + 43, cut to 43.
MergeGains ComputeMergeGains(float base, float capture_gain) {
    const GuideFilter filter = capture_gain < 6    ? GuideFilter::kMedian
                               : capture_gain < 10 ? GuideFilter::kBox3
                                                   : GuideFilter::kBox5;
    // The cap keeps the product within the range of int.
    const int iso = static_cast<int>(std::min(capture_gain, 1e6f) * 50);
    int ramp = 32; // up to 48 in between, where noise and faint detail are hardest to tell apart
    if (iso > 100 && iso <= 400) ramp = (16 * iso - 1450) / 300 + 32;
    if (iso > 400 && iso <= 800) ramp = (6600 - 16 * iso) / 400 + 48;
    return {filter, std::clamp(static_cast<int>(base * 0.5f + static_cast<float>(ramp)), 32, 100)};
}

// Gain 50 gives 10 + 40 / 8 = 15. Just below 256 the result is 40, and from there on 50.
int dead_zone(float gain) {
    // Put as a negation so that NaN gets 10 too and never reaches the cast.
    if (!(gain >= 10)) return 10;
    return gain >= 256 ? 50 : 10 + (static_cast<int>(gain) - 10) / 8;
}

// The memory of one thread, enough for the largest tile.
class BurstDenoise::Worker {
public:
    // Four samples to a cell, for each frame and once more for the mended tile; tones_ holds two
    // guides of that size.
    explicit Worker(const BurstDenoise& burst)
        : cells_(cells_of(burst.grid_)), cols_(burst.grid_.across.longest()),
          guides(burst.tone_, burst.filter_, 2 * cols_, burst.memory_manager_),
          merger(cols_, burst.grid_.down.longest(), burst.memory_manager_),
          samples_(4 * cells_ * (burst.burst_.frames.size() + 1), burst.memory_manager_),
          tones_(8 * cells_, burst.memory_manager_),
          box_work_(10 * static_cast<std::size_t>(cols_), burst.memory_manager_) {
        if (!guides || !merger || !samples_ || !tones_ || !box_work_) throw std::bad_alloc();
        tiles.resize(burst.burst_.frames.size());
    }

    // Must come before samples are cut. It only lays out views for this tile's size and clears
    // nothing; frames stay 4 * cells_ apart however small the tile is.
    void begin_tile(const GridSide::Span& cols, const GridSide::Span& rows) {
        const int width = 2 * cols.size, height = 2 * rows.size;
        const auto samples = [&](std::size_t i) {
            return View<std::uint16_t>(samples_.data() + 4 * cells_ * i, width, height);
        };
        for (std::size_t i = 0; i < tiles.size(); ++i) tiles[i] = samples(i);
        mended = samples(tiles.size());
        reference_guide = {tones_.data(), width, height};
        guide = {tones_.data() + 4 * cells_, width, height};
    }

    void smooth(View<std::uint8_t> map) const {
        const auto pitch = static_cast<std::uint32_t>(map.pitch());
        kinetta_BoxFilterU8(map.data(), map.data(), box_work_.data(), 3, static_cast<std::uint32_t>(map.width()),
                            static_cast<std::uint32_t>(map.height()), pitch);
    }

private:
    // These stand ahead of the public members because members are initialised in order of
    // declaration, and guides and merger need cols_.
    std::size_t cells_;
    int cols_;

public:
    ToneGuides guides;
    BlockMerger merger;
    std::vector<View<std::uint16_t>> tiles; // by frame
    View<std::uint16_t> mended;
    View<std::uint8_t> reference_guide, guide;

private:
    Buffer<std::uint16_t> samples_;
    Buffer<std::uint8_t> tones_;
    Buffer<std::uint8_t> box_work_;
};

// Read by all threads of one merge. It refers to the caller's motions, so it must not outlive the
// call.
struct BurstDenoise::Run {
    const Motions& motions;
    Normaliser normaliser;
    BlockStrength strength;
    int dead_zone;
    View<std::uint16_t> result, weights;
};

// The burst is kept by reference, must outlive this object and needs at least one frame. Maps take
// 5 / 4 bytes a cell: one for the difference and a quarter for sharpness, which is known by 2 x 2
// cells. The filter depends on the gain alone, so ComputeMergeGains gets a `base` of 0 here.
BurstDenoise::BurstDenoise(const Burst& burst, const VANTOrawInfo& info, bool one_by_one, void* memory_manager)
    : burst_(burst), frames_(burst.frames.size()), memory_manager_(memory_manager), one_by_one_(one_by_one),
      grid_(burst.frames[0].width(), burst.frames[0].height()),
      // Balance is counted from black in the frames' own depth, also where samples have 14 bits by now.
      tone_{burst.layout.black[0] >> burst.layout.shift, info.fWBGain, BuildToneLut(burst.layout.black[0] >> 4)},
      gain_(info.fISPGain), capture_gain_(info.fSensorGain * info.fISPGain * info.fGainFactor),
      filter_(ComputeMergeGains(0, capture_gain_).filter), bayer_(burst.layout.green == 0 ? ZBP_GRBG : ZBP_RGGB),
      map_size_(cells_of(grid_) * 5 / 4),
      maps_(map_size_ * burst.frames.size() * static_cast<std::size_t>(one_by_one ? grid_.count() : kWorkers + 1),
            memory_manager) {
    if (!maps_) throw std::bad_alloc();
}

// Offsets go by the number of frames at construction, so leaving out the last one later moves no
// other map. Sharpness follows this tile's differences directly: for 64 x 48 cells it begins at
// byte 3072.
FrameMaps BurstDenoise::maps(std::size_t slot, std::size_t frame, int tile) const {
    const int cols = grid_.cols(tile).size, rows = grid_.rows(tile).size;
    std::uint8_t* begin = maps_.data() + map_size_ * (slot * frames_ + frame);
    return {{begin, cols, rows}, {begin + cols * rows, cols / 2, rows / 2}};
}

// The worker's reference_guide must already be built from the same tile; its `guide` is
// overwritten for each frame.
void BurstDenoise::compare(const Worker& worker, std::size_t frame, int dead_zone, const FrameMaps& to) const {
    worker.guides.build(worker.tiles[frame], worker.guide);
    const int excused = filter_ == GuideFilter::kMedian ? 0 : dead_zone; // with so little gain every difference counts
    CompareGuides(worker.reference_guide, worker.guide, burst_.layout.green, excused, to.differences);
}

void BurstDenoise::prepare(std::size_t frame, const registration::PictureMotion& motion) {
    std::vector<Worker> workers;
    for (int i = 0; i < kWorkers; ++i) workers.emplace_back(*this);
    // Each tile has a slot of its own, so workers never write to the same maps.
    share_tiles(0, grid_.count(), [&](std::size_t worker, int tile) {
        PrepareBurstTileFrame(workers[worker], tile, frame, motion.camera);
    });
}

void BurstDenoise::PrepareBurstTileFrame(Worker& worker, int tile, std::size_t frame, const Homography& motion) const {
    const auto reference = static_cast<std::size_t>(burst_.reference);
    const GridSide::Span cols = grid_.cols(tile), rows = grid_.rows(tile);
    const Normaliser normaliser(burst_.layout, 1);
    const auto cut = [&](std::size_t i, const Homography& from) {
        ExtractBurstTile(burst_.frames[i], from, cols.begin, rows.begin, worker.tiles[i]);
        normaliser.NormalizeTileTo14Bit(worker.tiles[i]);
    };
    worker.begin_tile(cols, rows);
    cut(frame, motion);
    const auto slot = static_cast<std::size_t>(tile);
    const FrameMaps to = maps(slot, frame, tile), own = maps(slot, reference, tile);
    const cv::Mat sharpness = raw::block_sharpness(raw::BuildGreenBoxGuide(worker.tiles[frame], tone_, bayer_));
    // The reference leaves its plain sharpness, not a ratio, for later frames to be measured
    // against. The merge doesn't read it as a weight, and its difference map is filled only there.
    if (frame == reference) {
        sharpness.copyTo(as_mat(to.sharpness));
        return;
    }
    raw::BuildSharpnessRatioMap(sharpness, as_mat(own.sharpness)).copyTo(as_mat(to.sharpness));
    // Only maps outlast a call, not samples, so the reference is cut anew for each frame.
    cut(reference, kIdentity);
    worker.guides.build(worker.tiles[reference], worker.reference_guide);
    compare(worker, frame, dead_zone(capture_gain_), to);
}

void BurstDenoise::MergeBurstTile(Worker& worker, std::size_t slot, int tile, const Run& run) const {
    const auto reference = static_cast<std::size_t>(burst_.reference);
    const GridSide::Span cols = grid_.cols(tile), rows = grid_.rows(tile);
    worker.begin_tile(cols, rows);
    std::vector<FrameMaps> all;
    for (std::size_t i = 0; i < worker.tiles.size(); ++i) {
        ExtractBurstTile(burst_.frames[i], run.motions[i].camera, cols.begin, rows.begin, worker.tiles[i]);
        run.normaliser.NormalizeTileTo14Bit(worker.tiles[i]);
        all.push_back(maps(slot, i, tile));
    }
    // Nothing was prepared, so the frames are compared now. Equal sharpness throughout leaves the
    // weights to the differences alone.
    if (!one_by_one_) {
        worker.guides.build(worker.tiles[reference], worker.reference_guide);
        for (std::size_t i = 0; i < all.size(); ++i) {
            if (i != reference) compare(worker, i, run.dead_zone, all[i]);
            std::fill_n(all[i].sharpness.data(), cols.size * rows.size / 4, std::uint8_t{raw::kSameSharpness});
        }
    }
    // Has to happen before the merge, which overwrites the reference's tile. The reference has no
    // differences from itself, so its map carries the greens that guide the mending.
    BuildGreenToneGuide(worker.tiles[reference], burst_.layout.green, tone_, all[reference].differences);
    worker.smooth(all[reference].differences);
    worker.merger.MergeTileBlocks(worker.tiles, all, reference, run.strength, worker.mended);

    // What lies before the core only served as surroundings. With begin 56, core 64 and end 120,
    // 16 samples are skipped and 112 written.
    const int left = cols.core - cols.begin, width = 2 * (cols.end - cols.core);
    for (int y = 2 * rows.core; y < 2 * rows.end; ++y) {
        const std::uint16_t* from = worker.mended.row(y - 2 * rows.begin) + 2 * left;
        std::uint16_t* to = run.result.row(y) + 2 * cols.core;
        // Back from 14 bits: with a shift of 4, 16383 becomes 1023.
        for (int x = 0; x < width; ++x) to[x] = static_cast<std::uint16_t>(from[x] >> burst_.layout.shift);
    }
    const View<const std::uint16_t> totals = worker.merger.totals();
    const int last_col = std::min(cols.end / 2, run.weights.width());
    const int last_row = std::min(rows.end / 2, run.weights.height());
    // Other frames weigh at most 256 and the reference 255, so the mean stays within 255: four
    // frames give at most (768 + 255) / 4, cut to 255.
    for (int y = rows.core / 2; y < last_row; ++y)
        for (int x = cols.core / 2; x < last_col; ++x)
            run.weights.at(x, y) = static_cast<std::uint16_t>(
                (totals.at(x - (cols.begin >> 1), y - (rows.begin >> 1)) + kFullWeight) / std::ssize(worker.tiles));
}

// With memory of its own, so that it depends on no other thread.
int BurstDenoise::merge_central_region(const Run& run) const {
    // Covers the Worker as well, whose constructor throws when memory runs out. Nothing in here
    // asks whether the merge was cancelled, so a cancelled one still waits for the central tiles.
    return guarded([&] {
        Worker worker(*this);
        for (int tile = 0; tile < grid_.count(); ++tile)
            if (grid_.is_central(tile))
                MergeBurstTile(worker, one_by_one_ ? static_cast<std::size_t>(tile) : kCentralWorker, tile, run);
        return static_cast<int>(KEL_NYXE_OK);
    });
}

int BurstDenoise::FastBurstDenoise(const Motions& motions, const BurstRunParams& params, View<std::uint16_t> result,
                                   View<std::uint16_t> weights, const std::function<bool()>& cancelled) {
    // At least 1.2, which keeps the weight table from dividing by 0.
    const float base = 1.2f * static_cast<float>(std::max(params.gainLevel, 1));
    // Fewer than five frames are held to the standard of five: with a support of 43, the two
    // others of three frames must together weigh 172.
    const int others = std::max(static_cast<int>(motions.size()) - 1, 4);
    // DiffTor counts only where the merge itself compares frames; prepare has used
    // dead_zone(capture_gain_) instead. Likewise the gain is 1 for frames that came one by one, as
    // it was in prepare.
    const Run run = {
        motions,
        Normaliser(burst_.layout, one_by_one_ ? 1 : gain_),
        {BuildMergeWeightTable(base), params.distanceScale, ComputeMergeGains(base, capture_gain_).support * others},
        params.DiffTor,
        result,
        weights};
    std::vector<Worker> workers;
    for (int i = 0; i < kWorkers; ++i) workers.emplace_back(*this);
    std::vector<int> tiles;
    // Central tiles are left out when the extra thread takes them, or two threads would write the
    // same samples.
    for (int tile = grid_.count() - 1; tile >= 0; --tile)
        if (!params.centralRegion || !grid_.is_central(tile)) tiles.push_back(tile);
    // Declared after `run`, so that on an early return the thread has ended before what it reads
    // is gone.
    std::future<int> central; // waits for its thread when it goes
    if (params.centralRegion) {
        try {
            central = std::async(std::launch::async, [&] { return merge_central_region(run); });
        } catch (const std::system_error&) {
            return kNoMergeThread;
        }
    }
    const int count = static_cast<int>(tiles.size());
    for (int first = 0; first < count; first += kTilesAtOnce) {
        // Asked before each batch: 130 tiles go as 56, 56 and 18. What earlier batches wrote stays
        // in `result`.
        if (cancelled()) return KEL_NYXE_ERR_CANCELLED;
        share_tiles(first, std::min(first + kTilesAtOnce, count), [&](std::size_t worker, int place) {
            const int tile = tiles[static_cast<std::size_t>(place)];
            MergeBurstTile(workers[worker], one_by_one_ ? static_cast<std::size_t>(tile) : worker, tile, run);
        });
    }
    // Without a central thread the future is not valid, and get() must not be called on it.
    const int Error_HVX = central.valid() ? central.get() : KEL_NYXE_OK;
    if (Error_HVX == KEL_NYXE_OK) return KEL_NYXE_OK;
    // The caller gets one code for whatever went wrong there; the particular one goes to the log.
    PRAX_qv::logPrint(PRAX_qv::kInfo, "pVANTOHandle->Error_HVX = %d\n", Error_HVX);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "FastBurstDenoise ret=%d\n", kCentralRegionFailed);
    return kCentralRegionFailed;
}

} // namespace nyxe::vanto::plain

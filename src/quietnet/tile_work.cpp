/*
 * Puts a frame through the network tile by tile, on several threads of the pool, and gathers the
 * tiles in the result. A tile goes through pack, run_network and blend: samples become curve
 * values in four channels, and what the network makes of them goes back through the tables into
 * the frame. Hands draw tile numbers from atomic counters and share the first failure, which stops
 * the others before their next run of the network. Where the context has a network for whole
 * frames on the GPU, that one does the work instead.
 */
#include "quietnet/tile_work.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <span>
#include <vector>

#include "base/view.h"
#include "quietnet/covered.h"
#include "quietnet/fade.h"
#include "quietnet/shown_tiles.h"
#include "quietnet/transfer.h"

namespace nyxe::quietnet {
namespace {

constexpr std::uint32_t kTensorBytes = kTensorValues * 2;

// One frame on its way through the network.
class TileWork {
public:
    TileWork(QuietnetContext& context, const QuietnetParam& param, View<const std::uint16_t> noisy,
             View<std::uint16_t> denoised, const Progress& progress)
        : context_(context), progress_(progress), shown_(param.shown), black_(param.iBlack),
          shift_(first_red(param.iBayerPhase)), tables_(param), tiles_(shown_tiles(context.plan, shown_)),
          frame_(noisy), result_(denoised) {}

    bool has_tables() const { return static_cast<bool>(tables_); }

    // The pool begins with the tiles of the next frame when nobody is left to take one of this.
    int run() {
        // This has to come before the first hand is submitted: cleared later, a sample would lose
        // the shares already added to it.
        fill_covered(frame_, black_, result_, shift_, context_.plan.count(),
                     [&](int y, int begin, int end) { clear(y, begin, end); });
        // The split is fixed beforehand, and neither side takes from the other. Of 30 tiles the
        // helping GPU gets the last 8, numbers 22 to 29; of 3 it gets none, since 24 / 30 is 0.
        const int tiles = static_cast<int>(tiles_.size()), for_gpu = context_.gpu_helps() ? tiles * 8 / 30 : 0;
        Tiles shared{{0}, tiles - for_gpu}, gpu{{shared.end}, tiles};
        Hand hands[QuietnetContext::kHands + 1];
        const std::span all(hands, static_cast<std::size_t>(context_.hands()));
        for (Hand& hand : all) {
            const bool for_tensors = &hand < hands + QuietnetContext::kHands;
            // Filled before it is submitted, because the job may start at once. The job doesn't
            // read `task`, which is stored while it may already run.
            hand = {this, 0, for_tensors ? &shared : &gpu, !for_tensors};
            hand.task = kinetta_ThreadPool_Submit(context_.pool, Quietnet_TileJob, &hand);
        }
        // The hands and both counters lie on this stack, so all jobs must have ended before this
        // returns, even after a failure.
        for (Hand& hand : all) {
            if (hand.task >= 0)
                kinetta_ThreadPool_Wait(context_.pool, hand.task);
            else
                Quietnet_TileJob(&hand); // no place in the pool: this thread does its share
        }
        return failure_;
    }

private:
    // Those from `next` to `end` that nobody has taken yet.
    struct Tiles {
        // Runs past `end`, as each hand that finds nothing left still counts it up.
        std::atomic<int> next;
        const int end;
    };

    struct Hand {
        TileWork* work;
        std::int32_t task;
        Tiles* tiles;
        bool on_gpu; // which helps the tensor processor
    };

    static void Quietnet_TileJob(void* argument) {
        const Hand& hand = *static_cast<Hand*>(argument);
        hand.work->run_tiles(*hand.tiles, hand.on_gpu);
    }

    // What tiles write is 0 first, since they add up what they share. The rest keeps its noise.
    void clear(int y, int begin, int end) const {
        // Areas count from the first red sample: with `begin` 1, x = 129 lies in area 128 / 64 =
        // 2.
        const auto shows = [&](int x) {
            return shown_.empty() || shown_.at((x - begin) / kQuietnetArea, (y - shift_.y) / kQuietnetArea) != 0;
        };
        for (int x = begin; x < end; x += kQuietnetArea) {
            const int count = std::min(kQuietnetArea, end - x);
            if (shows(x))
                std::fill_n(result_.row(y) + x, count, std::uint16_t{0});
            else
                copy_above(black_, frame_.row(y) + x, count, result_.row(y) + x);
        }
    }

    // Takes the next tile until none is left, or one has failed.
    void run_tiles(Tiles& tiles, bool on_gpu) {
        // Kept for all tiles of this job, and taken before any job seat or the GPU's lock. Whoever
        // holds one of those never waits for a desk, so the two waits can't block each other.
        const Seat desk(*context_.desks);
        // Each desk has an input and an output tensor, one behind the other: desk 2 reads at 4 *
        // kTensorValues and writes at 5 * kTensorValues.
        std::uint16_t* input = context_.tensors->data() + 2 * kTensorValues * static_cast<std::size_t>(desk.number());
        std::uint16_t* output = input + kTensorValues;
        for (int index = tiles.next++; index < tiles.end; index = tiles.next++) {
            const Tile& tile = tiles_[static_cast<std::size_t>(index)];
            pack(tile, input);
            if (const int result = run_network(on_gpu, tile, input, output)) return fail(result);
            for (const Piece& piece : tile) blend(piece, output);
        }
    }

    // 0 unless the work shall end.
    int may_go_on() const { return progress_.cancelled() ? int{KEL_NYXE_ERR_CANCELLED} : failure_.load(); }

    int run_network(bool on_gpu, const Tile& tile, std::uint16_t* input, std::uint16_t* output) {
        const auto run = [&](EngineTiles& network) { return network.run(tile.rows(), tile.columns(), input, output); };
        if (on_gpu) {
            const std::lock_guard alone(context_.gpu);
            // Asked only once the lock is held, since the work may have been cancelled or have
            // failed during the wait.
            const int end = may_go_on();
            return end != 0 ? end : run(context_.on_gpu);
        }
        // Held for the network alone, not while packing or blending. Its number is the runtime's
        // job or picks the processor's network, so no two callers use the same one at once.
        const Seat job(context_.jobs);
        if (const int end = may_go_on()) return end;
        return context_.on_tensors ? context_.on_tensors.run(job.number(), context_.tensors, input, output)
                                   : run(context_.on_cpu[job.number()]);
    }

    void fail(int code) {
        // Only the first code is kept: the exchange does nothing once failure_ holds another value
        // than KEL_NYXE_OK.
        int none = KEL_NYXE_OK;
        failure_.compare_exchange_strong(none, code);
    }

    // The last cell of a shifted frame reaches one sample past the edge. Two samples back lies the same colour.
    const std::uint16_t* frame_row(int y) const { return frame_.row(y < frame_.height() ? y : y - 2); }

    void pack(const Tile& tile, std::uint16_t* tensor) const {
        int covered = 0;
        for (const Piece& piece : tile) covered += piece.rows.length * piece.columns.length;
        // Pieces don't overlap, so a smaller sum means gaps, in which the desk's previous tile
        // would still stand.
        if (covered < kTileSide * kTileSide) std::memset(tensor, 0, kTensorBytes);
        for (const Piece& piece : tile) pack(piece, tensor);
    }

    void pack(const Piece& piece, std::uint16_t* tensor) const {
        constexpr std::size_t kCell = 4, kRow = kTileSide * kCell;
        const int top = piece.rows.first, left = piece.columns.first;
        // Cells that lie in the frame. The rest of the piece is mirrored below, which needs a
        // length of at most 2 * height - 1, and the same across.
        const int height = std::min(piece.rows.length, frame_.height() / 2 - top);
        const int width = std::min(piece.columns.length, frame_.width() / 2 - left);
        const auto row_of = [&](int y) {
            return tensor + static_cast<std::size_t>(piece.rows.place + y) * kRow +
                   static_cast<std::size_t>(piece.columns.place) * kCell;
        };
        const TransferTable &red = tables_[0], &green = tables_[1], &blue = tables_[3];
        const int first = shift_.x + 2 * left;
        // With a shift of 1 and 100 samples, the last of 50 cells would need sample 100. It takes
        // the one two back instead, of the same colour.
        const bool past_edge = first + 2 * width > frame_.width();
        for (int y = 0; y < height; ++y) {
            const std::uint16_t* even = frame_row(shift_.y + 2 * (top + y)) + first;
            const std::uint16_t* odd = frame_row(shift_.y + 2 * (top + y) + 1) + first;
            std::uint16_t* out = row_of(y);
            const auto cell = [&](int x, int beside) {
                out[4 * x] = red.to_curve(even[2 * x]);
                out[4 * x + 1] = green.to_curve(even[beside]);
                out[4 * x + 2] = green.to_curve(odd[2 * x]);
                out[4 * x + 3] = blue.to_curve(odd[beside]);
            };
            for (int x = 0; x < width - past_edge; ++x) cell(x, 2 * x + 1);
            if (past_edge) cell(width - 1, 2 * width - 3);
            // Mirrors about the last cell without repeating it: at a width of 10, cell 10 copies
            // cell 8 and cell 11 copies cell 7.
            for (int x = width; x < piece.columns.length; ++x)
                std::copy_n(out + 4 * (2 * width - 2 - x), 4, out + 4 * x);
        }
        // Comes after the columns, so that the copied rows bring their mirrored cells along and
        // the corner is filled too.
        for (int y = height; y < piece.rows.length; ++y)
            std::copy_n(row_of(2 * height - 2 - y), kCell * static_cast<std::size_t>(piece.columns.length), row_of(y));
    }

    void blend(const Piece& piece, const std::uint16_t* tensor) const {
        piece.for_shown(shown_, [&](const TileAxis::Window& rows, const TileAxis::Window& columns) {
            for (int y = rows.begin; y < rows.end; ++y)
                for (const int lower : {0, 1})
                    if (shift_.y + 2 * y + lower < result_.height()) blend_row(piece, y, lower, columns, tensor);
        });
    }

    // One of the two rows of samples that these cells of a row have.
    void blend_row(const Piece& piece, int y, int lower, const TileAxis::Window& cells,
                   const std::uint16_t* tensor) const {
        const TileAxis::Span &rows = piece.rows.span, &columns = piece.columns.span;
        const std::uint16_t* values =
            tensor + static_cast<std::size_t>(piece.rows.in_tile(y)) * kTileSide * 4 + 2 * lower;
        // Counted from the whole tile's beginning and not from the piece's place, so a cell gets
        // the same noise however its tile was cut or moved.
        const std::int16_t* noise = context_.noise.data() + static_cast<std::size_t>(y - rows.seen) * kTileSide;
        std::uint16_t* out = result_.row(shift_.y + 2 * y + lower) + shift_.x;
        const auto sample = [&](int x, int second) {
            // Summed as int and clamped before the cast, which would wrap: 65530 + 20 gives 65535,
            // and 5 - 20 gives 0.
            const int value = values[4 * piece.columns.in_tile(x) + second] + noise[x - columns.seen];
            return tables_[2 * lower + second].from_curve(static_cast<std::uint16_t>(std::clamp(value, 0, 65535)));
        };
        const Fade row_fade = Fade::at(y, rows);
        // Another job may be adding its share at the same time.
        const auto add = [&](int x, int second) {
            const std::uint32_t share = Fade::at(x, columns).share(row_fade.share(sample(x, second)));
            // Relaxed order is enough: only the sum counts, and run waits for the jobs before
            // anyone reads it.
            std::atomic_ref(out[2 * x + second])
                .fetch_add(static_cast<std::uint16_t>(share), std::memory_order_relaxed);
        };
        const auto add_cells = [&](int begin, int end) {
            for (int x = begin; x < end; ++x) {
                add(x, 0);
                add(x, 1);
            }
        };
        // Cells with both samples in the frame. At a width of 100 and a shift of 1 these are 49;
        // cell 49 has only its first sample, number 99.
        const int end = std::min(cells.end, (result_.width() - shift_.x) / 2);
        if (end < cells.end) add(end, 0); // the last cell reaches past the edge
        // The core is what no other tile adds to: a span from 100 to 300 that fades over 8 cells
        // at both ends has it from 108 to 292. In a row that is itself shared it is empty, and all
        // cells are added.
        const int core_begin = row_fade.shared ? end : std::clamp(columns.start + columns.fade_in, cells.begin, end);
        const int core_end = std::clamp(columns.end - columns.fade_out, core_begin, end);
        add_cells(cells.begin, core_begin);
        for (int x = core_begin; x < core_end; ++x) {
            // A plain store will do, as nobody else writes here.
            out[2 * x] = sample(x, 0);
            out[2 * x + 1] = sample(x, 1);
        }
        add_cells(core_end, end);
    }

    QuietnetContext& context_;
    const Progress progress_;
    const View<const std::uint8_t> shown_;
    const std::uint32_t black_;
    const Shift shift_;
    const TransferTables tables_;
    // Built from shown_, which must therefore be declared before it.
    const std::vector<Tile> tiles_;
    const View<const std::uint16_t> frame_;
    const View<std::uint16_t> result_;
    std::atomic<int> failure_{KEL_NYXE_OK};
};

} // namespace

int Quietnet_RunTiles(QuietnetContext& context, const QuietnetParam& param, View<const std::uint16_t> noisy,
                      View<std::uint16_t> denoised, const Progress& progress) {
    if (context.gpu_frame != nullptr) {
        // Held for the whole frame, so a second one waits until this is done. The tiles below take
        // the lock one at a time.
        const std::lock_guard alone(context.gpu);
        return context.gpu_frame->run(context.plan, param, noisy, denoised, progress);
    }
    TileWork work(context, param, noisy, denoised, progress);
    return work.has_tables() ? work.run() : static_cast<int>(KEL_NYXE_ERR_NO_MEMORY);
}

} // namespace nyxe::quietnet

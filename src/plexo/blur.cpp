// The hand moves while the shutter is open, so each frame is blurred in a way of its own. Beside a reference that is
// blurred alike it still shows what else has moved, and what it holds of coarse structure.
#include <algorithm>
#include <cmath>
#include <vector>

#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

constexpr int kSide = HandPath::kSide;
constexpr int kWithMargin = kSide + 2 * HandPath::kMargin;
constexpr int kPieces = 32;
constexpr float kAstray = 1.6f; // pixels: what errors of the flow look like in a sharp frame

// Where the reference, in gray and at half the size, shows the most structure: corners of pieces, at most one in each
// part of the picture, without their margin.
std::vector<cv::Point> choose_pieces(const cv::Mat& small) {
    constexpr int kStep = kWithMargin / 2; // a part; a piece fills it
    constexpr int kNearWhite = 240;
    struct Candidate {
        int structure;
        cv::Point corner;
    };
    std::vector<Candidate> candidates;
    for (int top = 0; top + kStep < small.rows; top += kStep)
        for (int left = 0; left + kStep < small.cols; left += kStep) {
            int structure = 0;
            bool clipped = false;
            for (int y = top; y < top + kStep; ++y) {
                const auto* row = small.ptr<std::uint8_t>(y);
                const auto* below = small.ptr<std::uint8_t>(y + 1);
                for (int x = left; x < left + kStep; ++x) {
                    const int across = row[x + 1] - row[x], down = below[x] - row[x];
                    structure += across * across + down * down;
                    clipped |= row[x] >= kNearWhite;
                }
            }
            if (!clipped)
                candidates.push_back(
                    {structure, cv::Point(left, top) * 2 + cv::Point(HandPath::kMargin, HandPath::kMargin)});
        }
    const std::size_t count = std::min<std::size_t>(candidates.size(), kPieces);
    std::partial_sort(candidates.begin(), candidates.begin() + static_cast<std::ptrdiff_t>(count), candidates.end(),
                      [](const Candidate& a, const Candidate& b) { return a.structure > b.structure; });
    std::vector<cv::Point> corners;
    for (std::size_t i = 0; i < count; ++i) corners.push_back(candidates[i].corner);
    return corners;
}

// Cuts the pieces out of a luminance image, each `margin` larger on every side; `moved` takes them from where the flow
// found them.
std::vector<cv::Mat> cut_pieces(OclMfState& state, const OclMem& lum, int margin, bool moved) {
    const int side = kSide + 2 * margin;
    const int count = static_cast<int>(state.pieces.size());
    const OclMem cut = OclMem::OclMemCreate(state.env, count * side, side, Elem::kF32);
    state.env.launch("Knl_cut_pieces", "cut_pieces", {side, count * side}, {side, 1}, lum, state.flow,
                     merge_shapes(state), state.pieceCorners, gpu::Pieces{kSide, margin, moved ? 1 : 0}, cut,
                     cut.pitch);
    cv::Mat all(count * side, side, CV_32FC1, cv::Scalar(0));
    cut.OclMemRead(state.env, all.data, all.step);
    std::vector<cv::Mat> pieces;
    for (int i = 0; i < count; ++i) pieces.push_back(all.rowRange(i * side, (i + 1) * side));
    return pieces;
}

void take_reference(OclMfState& state) {
    const int count = static_cast<int>(state.pieces.size());
    ensure_size(state.env, state.pieceCorners, 1, 2 * kPieces, Elem::kI32);
    std::vector<int> corners(2 * kPieces);
    for (int i = 0; i < count; ++i) {
        corners[2 * i] = state.pieces[i].x;
        corners[2 * i + 1] = state.pieces[i].y;
    }
    state.pieceCorners.OclMemWrite(state.env, corners.data(), sizeof(int) * corners.size());
    const std::vector<cv::Mat> sharp = cut_pieces(state, state.lumRef, HandPath::kMargin, false);
    std::vector<float> noise;
    for (const cv::Mat& piece : sharp)
        noise.push_back((state.param.noiseA * static_cast<float>(cv::mean(piece)[0]) + state.param.noiseB) *
                        state.noise_scale / kNoiseOfTwo);
    state.hand.emplace(sharp, noise);
}

} // namespace

gpu::HandWay as_argument(const HandSteps& way) { return {way.step.x, way.step.y, way.half, way.whole}; }

void OclChoosePieces(OclMfState& state) {
    state.pieces = state.small_gray.empty() ? std::vector<cv::Point>() : choose_pieces(state.small_gray);
    state.hand.reset();
}

void OclFindBlur(OclMfState& state) {
    state.way = {};
    if (state.pieces.empty()) return;
    if (!state.hand) take_reference(state);
    const std::vector<cv::Mat> pieces = cut_pieces(state, state.lumCur, 0, true);
    if (state.env.failed()) return;
    const cv::Point2f way = state.hand->find(pieces);
    const float squares = way.dot(way) - kAstray * kAstray;
    if (squares <= 0) return;
    state.way = way * std::sqrt(squares / way.dot(way));
    const OclMem& lum = state.lumRef;
    ensure_size(state.env, state.lumBlurred, lum.rows, lum.cols, Elem::kI16);
    state.env.launch("Knl_blur", "OclFindBlur", {lum.cols, lum.rows}, {32, 16}, lum, state.lumBlurred, shape_of(lum),
                     as_argument(HandSteps(state.way)));
}

} // namespace nyxe::plexo

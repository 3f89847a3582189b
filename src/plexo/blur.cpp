/*
 * Measures how a frame is smeared compared with a reference, and blurs the reference alike when
 * the smear is long enough. OclChoosePieces comes first for a new reference: it picks small
 * textured squares and drops the path model of the old one. OclFindBlur builds that model on its
 * first call, cuts the same squares from the frame with help of the flow, and lets the model find
 * the way. The way and the blurred flag describe the latest call, while the blurred luminance is
 * renewed only if the flag is set.
 */
#include "plexo/blur.h"

#include <algorithm>
#include <cmath>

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
    // Strictly less leaves one more row and column after the part, which the differences to the
    // right and below read.
    for (int top = 0; top + kStep < small.rows; top += kStep)
        for (int left = 0; left + kStep < small.cols; left += kStep) {
            int structure = 0;
            bool clipped = false;
            for (int y = top; y < top + kStep; ++y) {
                const auto* row = small.ptr<std::uint8_t>(y);
                const auto* below = small.ptr<std::uint8_t>(y + 1);
                for (int x = left; x < left + kStep; ++x) {
                    // For a pixel of 10 with 14 to the right and 7 below, this adds 4 * 4 + 3 * 3
                    // = 25.
                    const int across = row[x + 1] - row[x], down = below[x] - row[x];
                    structure += across * across + down * down;
                    clipped |= row[x] >= kNearWhite;
                }
            }
            // A single pixel near white drops the part. The corner is doubled to reach full size
            // and moved in by the margin, so a cut with margin starts at the part's own corner.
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

} // namespace

// Each is `margin` larger on every side; `moved` takes them from where the flow found them.
std::vector<cv::Mat> HandBlur::cut_pieces(const OclMem& lum, const OclMem& flow, int margin, bool moved) const {
    // The pieces are stacked in one image, so one launch and one read serve them all. The returned
    // matrices share that memory, which OpenCV's reference count keeps alive.
    const int side = kSide + 2 * margin;
    const int count = static_cast<int>(pieces_.size());
    const OclMem cut = OclMem::OclMemCreate(env_, count * side, side, Elem::kF32);
    env_.launch("Knl_cut_pieces", "cut_pieces", {side, count * side}, {side, 1}, lum, shape_of(lum), flow,
                shape_of(flow, 2), pieceCorners_, gpu::Pieces{kSide, margin, moved ? 1 : 0}, cut, shape_of(cut));
    cv::Mat all(count * side, side, CV_32FC1, cv::Scalar(0));
    cut.OclMemRead(env_, all.data, all.step);
    std::vector<cv::Mat> pieces;
    for (int i = 0; i < count; ++i) pieces.push_back(all.rowRange(i * side, (i + 1) * side));
    return pieces;
}

void HandBlur::take_reference(const OclMem& lum, const OclMem& flow, float noise_scale) {
    ensure_size(env_, pieceCorners_, 1, 2 * static_cast<int>(pieces_.size()), Elem::kI32);
    // A point is two 32-bit integers, just as the buffer holds them. cut_pieces reads this buffer,
    // so it is filled first, and later frames use it again.
    pieceCorners_.OclMemWrite(env_, pieces_.data(), sizeof(cv::Point) * pieces_.size());
    const std::vector<cv::Mat> sharp = cut_pieces(lum, flow, HandPath::kMargin, false);
    std::vector<float> noise;
    // Noise grows linearly with brightness: with noiseA 0.5, noiseB 2, a mean of 100 and a scale
    // of 2.6 it is 52 * 2.6 / 2.6 = 52.
    for (const cv::Mat& piece : sharp)
        noise.push_back((param_.noiseA * static_cast<float>(cv::mean(piece)[0]) + param_.noiseB) * noise_scale /
                        kNoiseOfTwo);
    hand_.emplace(sharp, noise);
}

void HandBlur::OclChoosePieces(const cv::Mat& small_gray) {
    pieces_ = small_gray.empty() ? std::vector<cv::Point>() : choose_pieces(small_gray);
    hand_.reset();
}

void HandBlur::OclFindBlur(const OclMem& lum, const OclMem& reference, const OclMem& flow, float noise_scale) {
    // Cleared first, so that the early returns below report no blur.
    way_ = {};
    blurred_ = false;
    if (pieces_.empty()) return;
    // Done once for each choice of pieces; the noise scale of later calls has no effect until
    // pieces are chosen again.
    if (!hand_) take_reference(reference, flow, noise_scale);
    const std::vector<cv::Mat> pieces = cut_pieces(lum, flow, 0, true);
    if (env_.failed()) return;
    way_ = hand_->find(pieces);
    // A way of (3, 4) has the square 25, which leaves 22.44 and shortens its length from 5 to
    // about 4.74. A positive rest also means that the division below is never by zero.
    const float squares = way_.dot(way_) - kAstray * kAstray;
    blurred_ = squares > 0;
    if (!blurred_) return;
    const cv::Point2f way = way_ * std::sqrt(squares / way_.dot(way_));
    ensure_size(env_, lumBlurred_, reference.rows, reference.cols, Elem::kI16);
    env_.launch("Knl_blur", "OclFindBlur", {(reference.cols + 7) / 8, reference.rows}, {32, 16}, reference, lumBlurred_,
                shape_of(reference), as_argument(HandSteps(way)));
}

} // namespace nyxe::plexo

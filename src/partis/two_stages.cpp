// Models that refine a coarse mask: with a second network around the people found, or with a second output.
#include <algorithm>
#include <cmath>

#include "kinetta/images.h"
#include "partis/area_resize.h"
#include "partis/rectangles.h"
#include "partis/run.h"
#include "partis/scores.h"
#include "partis/trimap.h"

namespace nyxe::partis {

namespace {

using Plane = View<std::uint8_t>;
using ConstPlane = View<const std::uint8_t>;

// The scratch memory depends on the target's width alone: 10 bytes a column, so 2560 for a target
// 256 wide. The result is the resizer's own code, which callers take as success when it is 0.
std::int32_t resize_plane(ConstPlane source, Plane target, void* memory_manager) {
    const std::int32_t work_size = 10 * target.width();
    const auto work = take<std::uint8_t>(static_cast<std::size_t>(work_size), memory_manager);
    return kinetta_Resize_A(work.data(), work_size, source.data(), source.width(), source.height(),
                            static_cast<std::int32_t>(source.pitch()), target.data(), target.width(), target.height(),
                            static_cast<std::int32_t>(target.pitch()));
}

// Gives a view into the plane instead of a copy, so the plane's memory must outlive it.
ConstPlane part(const ConstPlane& plane, const __tag_rect& box) {
    return plane.part(box.left, box.top, width_of(box), height_of(box));
}

// Lives for one picture. The first network gives a small coarse mask, thresholds turn that into a
// trimap, and the second network settles the unsure pixels inside the trimap's bounding box. The
// engine, the picture and the mask are borrowed from the caller.
class TwoStages {
public:
    // The picture is read with the output's width and height, so it must be prepared at the size
    // of the mask, in three bytes a pixel without gaps between rows.
    TwoStages(PARTIS_Engine& engine, const std::uint8_t* prepared, std::uint8_t* mask)
        : engine_(engine), width_(static_cast<int>(engine.outputWidth)), height_(static_cast<int>(engine.outputHeight)),
          prepared_(prepared), mask_(mask, width_, height_),
          feeds_back_(engine.modelId == 8005 || engine.modelId == 8006) {}

    // Returns the first code that is not 0. An early return may leave the mask untouched, coarse
    // or cleared, depending on the step that ended it.
    std::int32_t run() {
        const PARTIS_TensorDesc& small = engine_.nets[0]->inputs()[0];
        const auto coarse_bytes = take<std::uint8_t>(small.pixels(), nullptr);
        const Plane coarse = coarse_bytes.plane(width_of(small), height_of(small));
        std::int32_t result = find_people(coarse);
        if (result != 0) return result;

        const auto small_trimap = take<std::uint8_t>(small.pixels(), nullptr);
        const Plane narrow = small_trimap.plane(coarse.width(), coarse.height());
        // The trimap is made at the network's size and enlarged afterwards, so erosion and
        // dilation count small pixels: 3 of them cover 12 in a mask four times as wide.
        PARTIS_MakeTrimap(coarse, narrow, trimap_limits(coarse));
        const auto trimap_bytes = take<std::uint8_t>(engine_.output_pixels(), nullptr);
        const Plane trimap = trimap_bytes.plane(width_, height_);
        result = resize_plane(narrow, trimap, engine_.memMgr);
        const bool by_person = engine_.modelType == 11;
        // Type 11 needs the coarse mask in place before refinement, because blend_people mixes the
        // fine values into what is already there.
        if (by_person && result == 0) result = resize_plane(coarse, mask_, engine_.memMgr);
        if (result != 0) return result;

        // The other types write nothing but the box later, so what lies outside it has to be
        // cleared here.
        if (!by_person) std::fill_n(mask_.data(), engine_.output_pixels(), std::uint8_t{0});
        __tag_rect box;
        // An empty trimap is no error. The mask then stays as prepared above: coarse for type 11,
        // zero for the others.
        if (!PARTIS_MaskBounds(trimap.data(), height_, width_, box)) return 0;
        if (by_person) {
            if (engine_.instances.empty()) return 0; // nobody to refine: the coarse mask stays
            // The box is changed in place, so this must come before the fine buffer is sized and
            // before the trimap and picture are cut with it.
            PARTIS_AlignRect(height_, width_, box);
        }
        const auto fine_bytes = take<std::uint8_t>(
            static_cast<std::size_t>(width_of(box)) * static_cast<std::size_t>(height_of(box)), nullptr);
        const Plane fine = fine_bytes.plane(width_of(box), height_of(box));
        result = refine(trimap, box, fine);
        if (result != 0) return result;
        if (by_person) {
            blend_people(fine, box);
            return 0;
        }
        // The fine plane is as wide as the box and the mask as wide as the picture, hence the copy
        // row by row.
        for (int y = 0; y < fine.height(); ++y)
            std::copy_n(fine.row(y), fine.width(), mask_.row(box.top + y) + box.left);
        return 0;
    }

private:
    // Shrinks the picture to the first network's size, runs it with or without an earlier mask,
    // and writes the probability of people into `coarse` as bytes. For type 13 with feedback it
    // also replaces maskA, so pictures must come in order.
    std::int32_t find_people(const Plane& coarse) {
        PARTIS_Net& net = *engine_.nets[0];
        const std::size_t pixels = net.inputs()[0].pixels();
        const auto reduced = take<std::uint8_t>(3 * pixels, nullptr);
        const OvlxImage from = {
            kPixelsBgr, width_, height_, {const_cast<std::uint8_t*>(prepared_)}, {3 * width_}}; // only read
        const OvlxImage to = {kPixelsBgr, coarse.width(), coarse.height(), {reduced.data()}, {3 * coarse.width()}};
        std::int32_t result = kinetta_Resize_C(&from, &to);
        if (result != 0) return result;

        // Two classes for each pixel, stored as one full plane after the other.
        const auto scores = take<float>(2 * pixels, nullptr);
        if (engine_.modelType == 9) {
            const std::uint8_t* const input = reduced.data();
            float* const output = scores.data();
            result = net.Run({&input, 1}, {&output, 1});
        } else {
            // Type 13 reads maskA, the mask that it may replace below. The other types in this
            // branch read maskB.
            const Buffer<std::uint8_t>& before = engine_.modelType == 13 ? engine_.maskA : engine_.maskB;
            const std::uint8_t* beside = before.data();
            const auto small = take<std::uint8_t>(pixels, nullptr);
            // A network with a mask input of its own gets the stored mask at the size it has.
            // `small` is declared outside this block because `beside` may point into it until the
            // run is over.
            if (net.inputs().size() == 1) { // joined with the picture, so of its size
                result = resize_plane(before.plane(width_, height_), small.plane(coarse.width(), coarse.height()),
                                      engine_.memMgr);
                beside = small.data();
            }
            if (result == 0) result = run_with_masks(net, reduced.data(), {beside}, scores.data());
        }
        if (result != 0) return result;
        // This has to read the scores before softmax rewrites them in place. It also comes after
        // the run, so a failed run leaves maskA as it was for the next picture.
        if (engine_.modelType == 13 && feeds_back_) {
            const auto next = take<std::uint8_t>(pixels, nullptr);
            spread_first_class(scores.data(), pixels, next.data());
            result = resize_plane(next.plane(coarse.width(), coarse.height()), engine_.maskA.plane(width_, height_),
                                  engine_.memMgr);
            if (result != 0) return result;
        }
        if (!net.outputs()[0].isProbability) PARTIS_SoftmaxClasses(scores.data(), pixels, 2);
        // Models with feedback keep people in the first class, the others in the second. With 4
        // pixels the second class starts at index 4.
        const float* people = scores.data() + (feeds_back_ ? 0 : pixels);
        std::transform(people, people + pixels, coarse.data(), probability_to_byte);
        return 0;
    }

    // The values stand in the order high, low, erode, dilate. The checks go from special to
    // general, so their order decides which limits a model gets.
    TrimapLimits trimap_limits(const Plane& coarse) const {
        // Feedback wins over model id and type. Above 210 is somebody, 30 or less is nobody, and
        // the doubt reaches 5 pixels inwards and 8 outwards.
        if (feeds_back_) return {210, 30, 5, 8};
        // These ids are looked up before the type, so they keep fixed limits even if their type is
        // 10.
        switch (engine_.modelId) {
        case 1054:
        case 102: return {245, 30, 4, 4};
        default: break;
        }
        if (engine_.modelType == 10) { // the wider the people, the wider the doubt
            __tag_rect box;
            PARTIS_MaskBounds(coarse.data(), coarse.height(), coarse.width(), box);
            // The smaller of the two shares counts. A box half as wide and three quarters as high
            // as the mask gives 0.5, so erosion is 2 (2.5 cut off) and dilation 3. A box that
            // fills the mask gives 5 and 6, and tiny ones stay at 2.
            const double share = std::min(static_cast<double>(width_of(box)) / coarse.width(),
                                          static_cast<double>(height_of(box)) / coarse.height());
            return {247, 55, std::max(2, static_cast<int>(5 * share)), std::max(2, static_cast<int>(6 * share))};
        }
        switch (engine_.modelId) {
        case 7994:
        case 121: return {250, 30, 5, 4};
        case 105: return {250, 30, 5, 5};
        default: return {235, 40, 3, 3};
        }
    }

    // The second network decides where the trimap is unsure.
    std::int32_t refine(const Plane& trimap, const __tag_rect& box, const Plane& fine) {
        // Trimap and picture are cut to the same box and scaled to the same input size, so that
        // one index means the same place in `doubt`, `picture` and `scores`.
        PARTIS_Net& net = *engine_.nets[1];
        const PARTIS_TensorDesc& input = net.inputs()[0];
        const int width = width_of(input);
        const int height = height_of(input);
        const auto doubt = take<std::uint8_t>(input.pixels(), nullptr);
        // `doubt` starts as the trimap for the network and is turned into the refined mask in
        // place after the run.
        std::int32_t result = resize_plane(part(trimap, box), doubt.plane(width, height), engine_.memMgr);
        if (result != 0) return result;
        const auto picture = take<std::uint8_t>(3 * input.pixels(), nullptr);
        // The offset leads to the box's first pixel: for a picture 640 wide and a box at left 20,
        // top 10, it is 3 * (6400 + 20) = 19260 bytes. The row step stays that of the whole
        // picture.
        PARTIS_ResizeArea(prepared_ + 3 * (std::ptrdiff_t{width_} * box.top + box.left), 3 * width_, width_of(box),
                          height_of(box), picture.data(), 3 * width, width, height);
        const auto scores = take<float>(input.pixels(), nullptr);
        // The order of inputs differs: this way the picture goes first and the trimap second,
        // while the branch below hands over the trimap first.
        if (net.inputs().size() == 1 || feeds_back_) {
            result = run_with_masks(net, picture.data(), {doubt.data()}, scores.data());
        } else {
            const std::uint8_t* const inputs[] = {doubt.data(), picture.data()};
            float* const output = scores.data();
            result = net.Run(inputs, {&output, 1});
        }
        if (result != 0) return result;
        // Raw scores are stretched so that the lowest becomes 0 and the highest 1. With scores
        // from -2 to 6, a score of 2 becomes (2 + 2) / 8 = 0.5. Probabilities pass through
        // unchanged with these starting values.
        float low = 0;
        float range = 1;
        if (!net.outputs()[0].isProbability) {
            const auto [least, most] = std::minmax_element(scores.begin(), scores.end());
            low = *least;
            range = *most - low;
        }
        for (std::size_t i = 0; i < input.pixels(); ++i) {
            // After resizing, the trimap may hold more than its three values, so ranges are tested
            // instead of equality. From 100 to 200, which includes 127, the network decides;
            // outside that range the trimap does.
            if (doubt[i] > 200)
                doubt[i] = 255;
            else if (doubt[i] < 100)
                doubt[i] = 0;
            else
                doubt[i] = range > 0 ? probability_to_byte((scores[i] - low) / range) : std::uint8_t{0};
        }
        return resize_plane(doubt.plane(width, height), fine, engine_.memMgr);
    }

    // The fine mask around each person, faded into the coarse one at the edges inside the picture.
    void blend_people(const Plane& fine, const __tag_rect& box) {
        constexpr double kFade = 0.05; // of the rectangle's shorter side
        // The loop below reads and writes the same mask, so a pixel lying in two rectangles would
        // be mixed twice. Merging comes first for that reason.
        std::vector<__tag_rect> people =
            PARTIS_MergeRects(PARTIS_ExpandRects(engine_.instances, box, {0.55f, 0.65f, 0.55f, 0.3f}));
        for (__tag_rect& rect : people) {
            PARTIS_AlignRect(height_, width_, rect);
            // `fine` covers the box and nothing more, so the rectangle is cut to it after
            // alignment, which may have moved its sides.
            rect = {std::max(rect.left, box.left), std::max(rect.top, box.top), std::min(rect.right, box.right),
                    std::min(rect.bottom, box.bottom)};
            // A shorter side of 210 gives a fade of 10 pixels. Below 20 the fade is 0, and the
            // fine mask is taken at full strength up to the edge.
            const int fade = static_cast<int>(kFade * std::min(width_of(rect), height_of(rect)));
            // Right and bottom belong to the rectangle, hence <= in both loops.
            for (int y = rect.top; y <= rect.bottom; ++y)
                for (int x = rect.left; x <= rect.right; ++x) {
                    int distance = fade;
                    // The nearest fading side decides. A side that coincides with the box's does
                    // not fade, so the fine mask keeps its full weight there.
                    if (rect.left > box.left) distance = std::min(distance, x - rect.left);
                    if (rect.right < box.right) distance = std::min(distance, rect.right - x);
                    if (rect.top > box.top) distance = std::min(distance, y - rect.top);
                    if (rect.bottom < box.bottom) distance = std::min(distance, rect.bottom - y);
                    // On a fading edge the share is 0 and the coarse value stays. At distance 5 of
                    // a fade of 10 it is 0.5, so coarse 100 and fine 200 give 150.
                    const float share = fade > 0 ? static_cast<float>(distance) / static_cast<float>(fade) : 1.0f;
                    std::uint8_t& pixel = mask_.at(x, y);
                    pixel = truncate<std::uint8_t>((1 - share) * pixel + share * fine.at(x - box.left, y - box.top));
                }
        }
    }

    PARTIS_Engine& engine_;
    int width_, height_; // of the picture and of the mask
    const std::uint8_t* prepared_;
    Plane mask_;
    // Set by model id. It decides which class means people, the trimap limits, the input order of
    // the second network and, for type 13, whether maskA is renewed.
    bool feeds_back_;
};

// One network with a coarse output and a fine one.
std::int32_t run_matting(PARTIS_Engine& engine, const std::uint8_t* prepared, std::uint8_t* mask) {
    PARTIS_Net& net = *engine.nets[0];
    const PARTIS_TensorDesc& input = net.inputs()[0];
    const std::size_t pixels = input.pixels();
    // The mask is written at the network's size with no resize afterwards, so the pixel counts
    // must agree.
    if (pixels != engine.output_pixels()) return KEL_NYXE_ERR_INVALID_PARAM;
    const int width = width_of(input);
    const int height = height_of(input);
    const auto picture = take<std::uint8_t>(3 * pixels, nullptr);
    PARTIS_ResizeArea(prepared, 3 * static_cast<std::ptrdiff_t>(engine.inputWidth), static_cast<int>(engine.inputWidth),
                      static_cast<int>(engine.inputHeight), picture.data(), 3 * width, width, height);
    const auto scores = take<float>(2 * pixels, nullptr);
    const auto matting = take<float>(pixels, nullptr);
    const std::uint8_t* const data = picture.data();
    float* const outputs[] = {scores.data(), matting.data()};
    const std::int32_t result = net.Run({&data, 1}, outputs);
    if (result != 0) return result;
    PARTIS_SoftmaxClasses(scores.data(), pixels, 2);
    const auto coarse = take<std::uint8_t>(pixels, nullptr);
    // People are the first class here, so the first plane is converted.
    std::transform(scores.data(), scores.data() + pixels, coarse.data(), probability_to_byte);
    // The trimap goes straight into the output mask, where its unsure pixels mark the places that
    // the next loop fills from the matting output. No resize lies between, so comparing with
    // exactly kUnsure is enough.
    PARTIS_MakeTrimap(coarse.plane(width, height), Plane(mask, width, height), {235, 40, 3, 3});
    for (std::size_t i = 0; i < pixels; ++i)
        if (mask[i] == kUnsure) mask[i] = score_to_byte(matting[i]);
    return 0;
}

// One network that takes the picture and the mask before it at two sizes.
std::int32_t run_two_sizes(PARTIS_Engine& engine, const std::uint8_t* prepared, std::uint8_t* mask) {
    // The second input is the small one and sets the size of the reduced copies. The first takes
    // the picture and maskA at full size, so maskA must have the engine's input size.
    PARTIS_Net& net = *engine.nets[0];
    const PARTIS_TensorDesc& input = net.inputs()[1];
    const int width = static_cast<int>(engine.inputWidth);
    const int height = static_cast<int>(engine.inputHeight);
    const auto picture = take<std::uint8_t>(3 * input.pixels(), nullptr);
    PARTIS_ResizeArea(prepared, 3 * width, width, height, picture.data(), 3 * width_of(input), width_of(input),
                      height_of(input));
    const auto before = take<std::uint8_t>(input.pixels(), nullptr);
    std::int32_t result =
        resize_plane(engine.maskA.plane(width, height), before.plane(width_of(input), height_of(input)), engine.memMgr);
    if (result != 0) return result;
    // Both joined buffers must stay alive until the run is over, since the network gets pointers
    // to them. Full size comes first, as in the network's inputs.
    const auto full = join(prepared, 3, {engine.maskA.data()}, engine.input_pixels());
    const auto small = join(picture.data(), 3, {before.data()}, input.pixels());
    const auto people = take<float>(engine.output_pixels(), nullptr);
    const std::uint8_t* const inputs[] = {full.data(), small.data()};
    float* const output = people.data();
    result = net.Run(inputs, {&output, 1});
    // The mask is written after a successful run and stays untouched otherwise. maskA is read here
    // but not renewed.
    if (result == 0) std::transform(people.begin(), people.end(), mask, probability_to_byte);
    return result;
}

} // namespace

// Types 14 and 15 do their work with the first network alone. Whatever else arrives goes through
// TwoStages, which needs a second network as soon as there is something to refine.
std::int32_t PARTIS_RunModelType9to15(PARTIS_Engine& engine, const std::uint8_t* prepared, std::uint8_t* mask) {
    if (engine.modelType == 14) return run_matting(engine, prepared, mask);
    if (engine.modelType == 15) return run_two_sizes(engine, prepared, mask);
    return TwoStages(engine, prepared, mask).run();
}

} // namespace nyxe::partis

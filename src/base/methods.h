// Which method each stage of a capture uses. Cameras take the one whose pictures are best; the plain one beside it has
// strengths and tables of its own to tune, and shows what the other is worth.
#pragma once

namespace nyxe {

enum class Method { kBest, kPlain };

// Only what runs a stage reads this; the stage itself is told, or a plain one is called in its place.
struct Methods {
    Method frame_choice = Method::kBest;  // which frame of the burst leads, and what becomes of blurred ones
    Method camera_motion = Method::kBest; // between frames and between exposures
    Method merge = Method::kBest;         // each of the four merges
    Method warp = Method::kBest;          // of the darker exposures
    Method calming = Method::kBest;       // of the noise in the darker exposures
    Method ghosts = Method::kBest;
    Method sharpening = Method::kBest;
    Method fusion = Method::kBest;
    Method tone = Method::kBest;
    bool demosaiced = false; // all exposures are fused at once, by their brightness
};

// Plain throughout. Camera states 3 and 6 fuse RAW frames, the others demosaiced ones.
constexpr Methods plain_methods(int camera_state) {
    constexpr Method plain = Method::kPlain;
    return {plain, plain, plain, plain, plain, plain, plain, plain, plain, camera_state != 3 && camera_state != 6};
}

} // namespace nyxe

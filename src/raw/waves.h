// Takes patches of a picture apart into waves, of which blur weakens some and spares others.
#pragma once

#include <array>

namespace nyxe::raw {

constexpr int kWaves = 16; // samples of one colour across a patch

// Samples, or the strengths of waves. For each direction come first the constant and the cosines from the slowest to
// the fastest, then the fastest wave of all and the sines.
struct Waves {
    alignas(64) float values[kWaves][kWaves];
};
constexpr float kWhiteNoise = 0.25f; // variance of a wave's strength where that of the samples is 1

// The samples count less towards the border of the patch. Patches that begin kWaves / 2 samples apart, each taken apart
// and put together again, add up to the picture.
void to_waves(const Waves& samples, Waves& waves);
void from_waves(const Waves& waves, Waves& samples);

// Moves what the patch shows to the left and up by a part of a sample.
void shift(Waves& waves, float left, float up);

// How much such patches count at each sample of one direction; both that cover a sample add up to 1.
const std::array<float, kWaves>& patch_shares();

// Weakens each wave by a factor of its own.
class WaveFilter {
public:
    // Factors of the waves that rise and fall by `across` and `down` periods a patch, each up to kWaves / 2.
    void set(int down, int across, float falling, float rising);

    // to += factor * (from, filtered)
    void add(const Waves& from, float factor, Waves& to) const;

private:
    Waves own_{}, mirrored_{};
};

} // namespace nyxe::raw

#include "raw/blurred_burst.h"

#include <algorithm>
#include <cmath>

namespace nyxe::raw {

namespace {

constexpr int kHalf = kWaves / 2;
constexpr float kCells = kWaves * kWaves;
constexpr float kWhiteNoise = 0.25f; // variance of a wave's strength where that of the samples is 1
constexpr int kTextures = 8;         // degrees of texture, each four times as strong as the one before
constexpr int kUsual = 2;            // the degree that most of the picture has
constexpr int kFine = 3;             // periods a patch from which structure counts as fine
constexpr int kClear = 6;            // up to here it stands out from the noise

// Values for the waves by their periods down and across: first those that fall, then those that rise.
using Spectrum = std::array<std::array<std::array<double, kHalf + 1>, kHalf + 1>, 2>;

template <class Body> void each_wave(Body&& body) {
    for (std::size_t slope = 0; slope < 2; ++slope)
        for (int down = 0; down <= kHalf; ++down)
            for (int across = 0; across <= kHalf; ++across) body(slope, down, across);
}

double& at(Spectrum& s, std::size_t slope, int down, int across) {
    return s[slope][static_cast<std::size_t>(down)][static_cast<std::size_t>(across)];
}
double at(const Spectrum& s, std::size_t slope, int down, int across) {
    return s[slope][static_cast<std::size_t>(down)][static_cast<std::size_t>(across)];
}

// How many of all the waves of a patch run like this.
double share_of(int down, int across) {
    return (down % kHalf == 0 ? 1 : 2) * (across % kHalf == 0 ? 1 : 2) / (2.0 * kWaves * kWaves);
}

// From the products of sines and cosines to the waves that fall and rise.
Spectrum spectrum_of(const Waves& own, const Waves& mirrored, double patches) {
    Spectrum result{};
    each_wave([&](std::size_t slope, int down, int across) {
        const int rows = down % kHalf == 0 ? 1 : 2, cols = across % kHalf == 0 ? 1 : 2;
        double sum = 0;
        for (int i = 0; i < rows; ++i)
            for (int j = 0; j < cols; ++j) {
                const int y = down + i * kHalf, x = across + j * kHalf;
                sum += own.values[y][x];
                if (rows == 2 && cols == 2) sum += ((i == j) == (slope == 0) ? -1 : 1) * mirrored.values[y][x];
            }
        at(result, slope, down, across) = sum / (rows * cols * patches);
    });
    return result;
}

// Pictures have the less structure the finer it is, about by the square: that is taken out while neighbours are
// averaged.
Spectrum smoothed(const Spectrum& from) {
    Spectrum to{};
    each_wave([&](std::size_t slope, int down, int across) {
        double sum = 0, weights = 0;
        for (int y = std::max(down - 1, 0); y <= std::min(down + 1, kHalf); ++y)
            for (int x = std::max(across - 1, 0); x <= std::min(across + 1, kHalf); ++x) {
                if (x + y == 0) continue;
                const double weight = (y == down ? 2 : 1) * (x == across ? 2 : 1);
                sum += weight * (x * x + y * y) * at(from, slope, y, x);
                weights += weight * (x * x + y * y);
            }
        at(to, slope, down, across) = sum / weights;
    });
    return to;
}

// White noise is the same in all waves, and the finest hold little else.
constexpr int kFinest = kWaves - 4;

double noise_of(const std::vector<Spectrum>& frames) {
    double noise = 0;
    int count = 0;
    each_wave([&](std::size_t slope, int down, int across) {
        if (down + across < kFinest) return;
        double structure = 0;
        for (std::size_t i = 1; i < frames.size(); ++i)
            structure += at(frames[i], slope, down, across) / static_cast<double>(frames.size() - 1);
        noise += at(frames[0], slope, down, across) - structure;
        ++count;
    });
    return std::max(noise / count, 1e-3);
}

// The same for all directions: a single wave says too little about the texture.
Spectrum rounded(const Spectrum& from) {
    constexpr std::size_t kRings = 2 * kHalf;
    const auto ring = [](int down, int across) { return static_cast<std::size_t>(std::hypot(down, across) + 0.5); };
    std::array<double, kRings> sums{}, counts{};
    each_wave([&](std::size_t slope, int down, int across) {
        sums[ring(down, across)] += at(from, slope, down, across);
        counts[ring(down, across)] += 1;
    });
    Spectrum to{};
    each_wave([&](std::size_t slope, int down, int across) {
        at(to, slope, down, across) = std::max(sums[ring(down, across)] / counts[ring(down, across)], 0.0);
    });
    return to;
}

// `shown` tells how much of the reference's waves each frame shows, `texture` how strong they are, to be multiplied by
// `strength`.
// Without texture all frames count alike, which leaves the least noise. With much of it they count by what they show,
// so that nothing is lost: the best estimate of the reference from frames that show a part of it.
BurstBlur::Shares shares_for(const std::vector<Spectrum>& shown, const Spectrum& texture, double strength) {
    const auto count = static_cast<double>(shown.size());
    BurstBlur::Shares result;
    result.frames.resize(shown.size());
    double noise = 0;
    for (int down = 0; down <= kHalf; ++down)
        for (int across = 0; across <= kHalf; ++across) {
            std::array<double, 2> careful{}, all{};
            for (std::size_t slope = 0; slope < 2; ++slope) {
                const double structure = strength * at(texture, slope, down, across);
                careful[slope] = structure / (1 + structure);
                for (const Spectrum& frame : shown) all[slope] += std::pow(at(frame, slope, down, across), 2);
            }
            for (std::size_t i = 0; i < shown.size(); ++i) {
                std::array<float, 2> part{}, taken{}, given{};
                for (std::size_t slope = 0; slope < 2; ++slope) {
                    const double own = at(shown[i], slope, down, across);
                    const double take = (1 - careful[slope]) / count + careful[slope] * own / all[slope];
                    part[slope] = static_cast<float>(own);
                    taken[slope] = static_cast<float>(take);
                    given[slope] =
                        static_cast<float>((1 - careful[slope]) / count + careful[slope] * own * own / all[slope]);
                    noise += share_of(down, across) * take * take;
                }
                result.frames[i].shown.set(down, across, part[0], part[1]);
                result.frames[i].taken.set(down, across, taken[0], taken[1]);
                result.frames[i].given.set(down, across, given[0], given[1]);
            }
        }
    result.noise = static_cast<float>(noise);
    return result;
}

// Without what all patches have, whatever they show.
bool is_fine(int y, int x) { return y % kHalf + x % kHalf >= kFine; }

float product(const Waves& a, const Waves& b) {
    float sum = 0;
    for (int y = 0; y < kWaves; ++y)
        for (int x = 0; x < kWaves; ++x) sum += a.values[y][x] * b.values[y][x];
    return sum;
}

} // namespace

float noise_in(const Waves& waves) {
    float sum = 0;
    int count = 0;
    for (int y = 0; y < kWaves; ++y)
        for (int x = 0; x < kWaves; ++x) {
            const auto periods = [](int wave) { return wave == kHalf ? kHalf : wave % kHalf; };
            if (periods(y) + periods(x) < kFinest) continue;
            sum += waves.values[y][x] * waves.values[y][x];
            ++count;
        }
    return sum / (kWhiteNoise * static_cast<float>(count));
}

void PatchStack::take(Waves& samples, std::size_t frame, std::size_t colour) {
    static const std::array<float, kWaves> weights = [] {
        std::array<float, kWaves> result{};
        float sum = 0;
        for (int i = 0; i < kWaves; ++i) sum += std::sqrt(patch_share(i));
        for (int i = 0; i < kWaves; ++i) result[static_cast<std::size_t>(i)] = std::sqrt(patch_share(i)) / sum;
        return result;
    }();
    std::array<float, kWaves> columns{};
    for (std::size_t y = 0; y < kWaves; ++y)
        for (std::size_t x = 0; x < kWaves; ++x) columns[x] += weights[y] * samples.values[y][x];
    float mean = 0;
    for (std::size_t x = 0; x < kWaves; ++x) mean += weights[x] * columns[x];
    for (auto& row : samples.values)
        for (float& sample : row) sample -= mean;
    means_[frame][colour] = mean;
    to_waves(samples, waves_[frame][colour]);
}

void BlurMeter::add(const PatchStack& patch, const ColourValues& variances) {
    for (std::size_t colour = 0; colour < 4; ++colour) {
        const Waves& reference = patch.waves(0, colour);
        // Few strong edges must not speak for the whole picture.
        const float strength = product(reference, reference) / (kCells * variances[colour]);
        const float share = 1 / std::max(strength, 1.0f);
        patches_ += share;
        for (std::size_t i = 0; i < patch.size(); ++i) {
            const Waves& waves = patch.waves(i, colour);
            for (int y = 0; y < kWaves; ++y)
                for (int x = 0; x < kWaves; ++x) {
                    const float scaled = share / variances[colour] * waves.values[y][x];
                    own_[i].values[y][x] += scaled * reference.values[y][x];
                    mirrored_[i].values[y][x] += scaled * reference.values[y ^ kHalf][x ^ kHalf];
                }
        }
    }
}

void BlurMeter::add(const BlurMeter& other) {
    patches_ += other.patches_;
    for (std::size_t i = 0; i < own_.size(); ++i)
        for (int y = 0; y < kWaves; ++y)
            for (int x = 0; x < kWaves; ++x) {
                own_[i].values[y][x] += other.own_[i].values[y][x];
                mirrored_[i].values[y][x] += other.mirrored_[i].values[y][x];
            }
}

BurstBlur BlurMeter::result(double careful) const {
    BurstBlur blur;
    if (patches_ <= 0 || own_.size() < 2) return blur;
    std::vector<Spectrum> frames;
    for (std::size_t i = 0; i < own_.size(); ++i)
        frames.push_back(spectrum_of(own_[i], mirrored_[i], static_cast<double>(patches_)));
    const double noise = noise_of(frames);
    each_wave([&](std::size_t slope, int down, int across) { at(frames[0], slope, down, across) -= noise; });
    const Spectrum reference = frames[0];
    const double others = static_cast<double>(frames.size()) - 1;
    const double error = noise / std::sqrt(2 * static_cast<double>(patches_)); // of a single value
    double fine = 0, all = 0, texture = 0, weights = 0, squares = 0;
    each_wave([&](std::size_t slope, int down, int across) {
        if (down + across < kFine) return;
        double structure = 0;
        for (std::size_t i = 1; i < frames.size(); ++i) structure += at(frames[i], slope, down, across) / others;
        texture += share_of(down, across) * structure;
        if (down + across > kClear) return;
        const double weight = down * down + across * across;
        fine += weight * structure;
        all += weight * at(reference, slope, down, across);
        weights += weight;
        squares += weight * weight;
    });
    blur.texture = static_cast<float>(std::max(texture, 1e-3 * noise));
    // In the dark, a little more or less noise looks like much structure, and noise is white to about a hundredth.
    constexpr double kSure = 2, kWhite = 0.01;
    const double doubt = kSure * std::hypot(error * std::sqrt(3 * squares), kWhite * noise * weights);
    if (all - doubt > fine) blur.kept = static_cast<float>(std::max(fine / (all - doubt), 0.0));

    for (Spectrum& frame : frames) frame = smoothed(frame);
    const Spectrum whole = frames[0];
    for (Spectrum& frame : frames)
        each_wave([&](std::size_t slope, int down, int across) {
            double& value = at(frame, slope, down, across);
            const double most = std::max(at(whole, slope, down, across), 0.0) + error;
            value = &frame == &frames[0] || down + across == 0 ? 1 : std::clamp((value + error) / most, 0.0, 1.0);
        });
    const Spectrum usual = rounded(whole);
    for (int degree = 0; degree < kTextures; ++degree)
        blur.shares.push_back(shares_for(frames, usual, careful / blur.texture * std::pow(4.0, degree - kUsual)));
    return blur;
}

const BurstBlur::Shares& BurstBlur::for_texture(float found) const {
    const float degree = std::log2(std::max(found / texture, 1e-3f)) / 2 + kUsual;
    return shares[static_cast<std::size_t>(std::clamp(static_cast<int>(std::lround(degree)), 0, kTextures - 1))];
}

namespace {

// The fine structure that the reference shares with the other frames: noise is not part of it.
float texture_of(const PatchStack& patch, const ColourValues& variances) {
    float texture = 0;
    for (std::size_t colour = 0; colour < 4; ++colour) {
        Waves sum{};
        for (std::size_t i = 1; i < patch.size(); ++i)
            for (int y = 0; y < kWaves; ++y)
                for (int x = 0; x < kWaves; ++x) sum.values[y][x] += patch.waves(i, colour).values[y][x];
        for (int y = 0; y < kWaves; ++y)
            for (int x = 0; x < kWaves; ++x)
                if (!is_fine(y, x)) sum.values[y][x] = 0;
        texture += product(patch.waves(0, colour), sum) / variances[colour];
    }
    return texture / (4 * kCells * static_cast<float>(patch.size() - 1));
}

// How far a frame departs from what it would show if only the hand had moved.
float difference(const PatchStack& patch, std::size_t frame, const WaveFilter& shown, const ColourValues& variances) {
    constexpr float kMeanNoise = 2 * 1.52f / kCells; // variance of the difference of two means
    float all = 0, shade = 0;
    for (std::size_t colour = 0; colour < 4; ++colour) {
        Waves rest = patch.waves(frame, colour);
        shown.add(patch.waves(0, colour), -1, rest);
        all += product(rest, rest) / variances[colour];
        const float step = patch.mean(frame, colour) - patch.mean(0, colour);
        shade = std::max(shade, step * step / variances[colour]);
    }
    return std::max(all / (4 * kCells * kWhiteNoise) - 2, shade - 4 * kMeanNoise);
}

} // namespace

float merge_patch(const PatchStack& patch, const BurstBlur& blur, const ColourValues& variances,
                  const PatchDoubts& doubts, std::array<Waves, 4>& merged) {
    const BurstBlur::Shares& shares = blur.for_texture(texture_of(patch, variances));
    const auto count = static_cast<float>(patch.size());
    std::array<Waves, 4> waves;
    ColourValues means;
    for (std::size_t colour = 0; colour < 4; ++colour) {
        waves[colour] = patch.waves(0, colour);
        means[colour] = patch.mean(0, colour);
    }
    float trusted = 0;
    for (std::size_t i = 1; i < patch.size(); ++i) {
        const BurstBlur::Frame& frame = shares.frames[i];
        const float wrong = std::max(difference(patch, i, frame.shown, variances), doubts.frames[i]);
        const float trust = 1 / (1 + doubts.strict * std::max(wrong - doubts.excused, 0.0f));
        if (!(trust > 0)) continue;
        trusted += trust / (count - 1);
        for (std::size_t colour = 0; colour < 4; ++colour) {
            frame.taken.add(patch.waves(i, colour), trust, waves[colour]);
            frame.given.add(patch.waves(0, colour), -trust, waves[colour]);
            means[colour] += trust / count * (patch.mean(i, colour) - patch.mean(0, colour));
        }
    }
    for (std::size_t colour = 0; colour < 4; ++colour) {
        from_waves(waves[colour], merged[colour]);
        for (int y = 0; y < kWaves; ++y)
            for (int x = 0; x < kWaves; ++x)
                merged[colour].values[y][x] += means[colour] * patch_share(y) * patch_share(x);
    }
    return trusted * shares.noise + 1 - trusted;
}

} // namespace nyxe::raw

// What a run gives to the denoiser, and how it takes it back.
#include <algorithm>
#include <chrono>

#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "nyxa/capture_run.h"
#include "nyxa/denoise/clouds.h"
#include "nyxa/denoise/colour_noise.h"
#include "nyxa/denoise/highlights.h"
#include "nyxa/denoise/lost_patterns.h"
#include "nyxa/denoise/noise_backfill.h"
#include "raw/raw_filters.h"

namespace nyxe {

// In either mode `frame` is where the picture goes on: in mode 1 once the denoiser has finished,
// otherwise at once, as a plain copy above black. The stages after take_back() therefore need not
// know which it was.
void CaptureRun::lend(const _tag_RAWImage& noisy, const _tag_RAWImage& frame, View<const std::uint8_t> shown,
                      float gain) {
    if (engine_.ai_workmode == 1)
        engine_.denoiser.start(noisy, frame, shown, gain);
    else
        copy_above_black(noisy, frame.view());
}

void CaptureRun::lend_darker() {
    if (set_.tuning.one_exposure != 0) return;
    _tag_RAWImage& noisy = set_.hdr_frames[set_.hdr_frames.size() - 2];
    // The single white pixel stands for highlights everywhere: the mask is not empty, so the later
    // stages run, and it counts as bright below, since 2 * 1 > 1.
    highlights_ = fuses_at_once() ? cv::Mat(1, 1, CV_8UC1, cv::Scalar(255)) : find_highlights(reference(), noisy);
    if (highlights_.empty() || engine_.ai_workmode != 1) return;
    // `noisy` refers into hdr_frames, so its record must be copied before detach() moves it to the
    // output plane. The denoiser then reads there and writes to the old samples, which
    // take_back_darker() reaches through set_.frames.
    const _tag_RAWImage frame = noisy;
    detach(noisy, output_samples());
    // A plain fusion shows it wherever something bright has moved, and any does so in very bright scenes.
    const bool bright = 2 * cv::countNonZero(highlights_) > static_cast<int>(highlights_.total());
    const bool everywhere = fuses_at_once() || bright || param_.methods.fusion == Method::kPlain;
    lend(noisy, frame, everywhere ? View<const std::uint8_t>() : view_of<const std::uint8_t>(highlights_));
}

void CaptureRun::take_back_darker() {
    const std::size_t next = set_.hdr_frames.size() - 2;
    PRAX_qv::logPrint(PRAX_qv::kInfo, "%s %d\n", "ai_intensity_low:", set_.tuning.ai_intensity_low);
    take_back(set_.hdr_frames[next], set_.frames[next], set_.tuning.ai_intensity_low);
}

// The caller may lose interest meanwhile.
void CaptureRun::wait_for_denoiser(const _tag_RAWImage& frame) {
    // After each 100 ms without a result the caller is asked again, so a cancel need not wait for
    // the denoiser to finish.
    constexpr std::chrono::milliseconds kPatience(100);
    while (!cancelled_ && !engine_.denoiser.wait_for(frame, kPatience)) ask(0, 0);
    if (cancelled_) engine_.denoiser.abandon();
}

// Waits for the denoiser. When it fails, the frame keeps its noise.
void CaptureRun::take_back(const _tag_RAWImage& noisy, const _tag_RAWImage& frame, int denoise_intensity) {
    wait_for_denoiser(frame);
    const int result = engine_.denoiser.finish(frame);
    if (cancelled_) return;
    if (result != KEL_NYXE_OK) {
        PRAX_qv::notice("a frame is not denoised: error code %d", result);
        copy_above_black(noisy, frame.view());
    }
    // This follows a failure too, and then works on the copy just made.
    if (engine_.ai_workmode == 1) backfill_raw_noise(noisy, frame, std::clamp(denoise_intensity, 0, 100));
}

void CaptureRun::take_back_merged() {
    const CaptureTuning& tuning = set_.tuning;
    const _tag_RAWImage noisy = noisy_merged();
    // The denoiser may still be reading the noisy samples, so it has to be done before raw_GIC()
    // works on them.
    wait_for_denoiser(merged());
    if (tuning.even_noisy_greens != 0 && engine_.ai_workmode == 1 && !cancelled_) {
        cv::Mat samples = as_mat(noisy), work;
        PRAX_qv::logPrint(PRAX_qv::kDebug, "raw_GIC begin");
        constexpr int kBits = kWorkingBits + 1; // of white above its black
        raw_GIC(samples, work, 128, kBits, merged().bayer, GreenNeighbours::kWide);
        PRAX_qv::logPrint(PRAX_qv::kDebug, "raw_GIC end");
    }
    PRAX_qv::logPrint(PRAX_qv::kInfo, "%s %d\n", "ai_intensity:", tuning.ai_intensity);
    take_back(noisy, merged(), tuning.ai_intensity);
    if (engine_.ai_workmode != 1) return;
    correct_denoised(noisy, merged());
}

// The patterns come last, so that neither of the other two steps can smooth them away again.
void CaptureRun::correct_denoised(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) const {
    dissolve_clouds(noisy, denoised, set_.black_doubt);
    calm_colours(noisy, denoised);
    restore_patterns(noisy, denoised);
}

void CaptureRun::denoise_picture() {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "quietnet_version=%ld\n", static_cast<long>(Quietnet_GetVersion()->revision));
    const _tag_RAWImage picture = output_frame();
    // The merged frame is no longer needed after the fusion. It takes the noisy picture, so that
    // the denoiser can write straight into the output plane and the back-fill still has the noise
    // to draw on.
    copy_plane(picture.view(), merged().view());
    engine_.denoiser.start(merged(), picture);
    wait_for_denoiser(picture);
    const int result = engine_.denoiser.finish(picture);
    if (result != KEL_NYXE_OK) PRAX_qv::notice("the picture is not denoised: error code %d", result);
    // The denoiser may have written part of the output by then, so the whole picture is put back
    // from the copy.
    if (result != KEL_NYXE_OK || cancelled_)
        copy_plane(merged().view(), picture.view());
    else
        backfill_raw_noise(merged(), picture, std::clamp(set_.tuning.ai_intensity, 0, 100));
}

} // namespace nyxe

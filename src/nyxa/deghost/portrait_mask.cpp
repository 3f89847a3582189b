#include "nyxa/deghost/portrait_mask.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/buffer.h"
#include "base/convert.h"
#include "base/log.h"
#include "kinetta/images.h"
#include "kinetta/turn.h"
#include "partis/partis.h"

namespace nyxe {

namespace {

constexpr std::size_t kWorkingMemory = 30 << 20;

// The segmentation with its memory, for one picture: starting it costs a hundredth of a run.
class Segmentation {
public:
    Segmentation()
        : memory_(kWorkingMemory),
          manager_(memory_ ? OstMemMgrCreate(memory_.data(), static_cast<std::int64_t>(memory_.size())) : nullptr) {}
    Segmentation(const Segmentation&) = delete;
    ~Segmentation() {
        PARTIS_Uninit(&engine_);
        if (manager_ != nullptr) OstMemMgrDestroy(manager_);
    }

    int start() {
        if (manager_ == nullptr) return KEL_NYXE_ERR_NO_MEMORY;
        return step("PARTIS_Init", [&] { return PARTIS_Init(manager_, kPartisPortraitModel, &engine_); });
    }

    // The people in a picture that is turned upright by `angle` degrees clockwise. The mask stays turned. `mirrored`:
    // as the network sees them in a mirror, where it errs in other places.
    int find(const cv::Mat& picture, std::uint32_t angle, bool mirrored, cv::Mat& mask) {
        std::uint32_t width = 0, height = 0, classes = 0;
        int result = step("PARTIS_GetSegWHC", [&] { return PARTIS_GetSegWHC(engine_, &width, &height, &classes); });
        if (result != 0) return result;
        cv::Mat input(static_cast<int>(height), static_cast<int>(width), CV_8UC3);
        mask.create(input.size(), CV_8UC1);
        const OvlxImage source = {
            kPixelsBgr, picture.cols, picture.rows, {picture.data}, {static_cast<std::int32_t>(picture.step)}};
        constexpr std::uint8_t kMeans = 1; // of areas: they leave the least noise
        result = step("PARTIS_PreProcess",
                      [&] { return PARTIS_PreProcess(engine_, &source, nullptr, angle, input.data, kMeans); });
        if (result != 0) return result;
        if (mirrored) cv::flip(input, input, 1);
        result = step("PARTIS_DoSegment_SoftMaskOut",
                      [&] { return PARTIS_DoSegment_SoftMaskOut(engine_, input.data, mask.data); });
        if (mirrored) cv::flip(mask, mask, 1);
        return result;
    }

private:
    template <class Call> static int step(const char* name, Call&& call) {
        PRAX_qv::logPrint(PRAX_qv::kDebug, "%s begin", name);
        const int result = call();
        PRAX_qv::logPrint(PRAX_qv::kDebug, "%s end and ret %d", name, result);
        return result;
    }

    Buffer<std::uint8_t> memory_;
    void* manager_;
    PARTIS_Engine* engine_ = nullptr;
};

// The network knows photographs by day. A night is brought to their brightness, or it loses the people in it.
cv::Mat brighten(const cv::Mat& picture) {
    constexpr double kDaylight = 0.25; // mean of all samples, 1 = white
    const cv::Scalar means = cv::mean(picture);
    const double mean = std::max((means[0] + means[1] + means[2]) / (3 * 255), 1.0 / 255);
    if (mean >= kDaylight) return picture;
    const double power = std::log(kDaylight) / std::log(mean);
    cv::Mat curve(1, 256, CV_8UC1);
    for (int i = 0; i < 256; ++i) curve.at<std::uint8_t>(i) = truncate<std::uint8_t>(255 * std::pow(i / 255.0, power));
    cv::Mat bright;
    cv::LUT(picture, curve, bright);
    return bright;
}

// Whoever surely stands in one picture is there. Where the surest is in doubt, the one that sees least has a say.
cv::Mat weigh(const cv::Mat& most, const cv::Mat& least) {
    cv::Mat people(most.size(), CV_8UC1);
    std::transform(
        most.begin<std::uint8_t>(), most.end<std::uint8_t>(), least.begin<std::uint8_t>(), people.begin<std::uint8_t>(),
        [](int sure, int other) { return static_cast<std::uint8_t>((sure * sure + (255 - sure) * other) / 255); });
    return people;
}

// Back to how the picture lies.
cv::Mat rotate_mask(const cv::Mat& mask, int angle) {
    if (angle != 90 && angle != 180 && angle != 270) return mask;
    cv::Mat turned(angle == 180 ? mask.size() : cv::Size(mask.rows, mask.cols), CV_8UC1);
    kinetta::turn(360 - angle, mask, turned);
    return turned;
}

} // namespace

int get_portrait_mask(const std::vector<cv::Mat>& thumbs, const faceInfo& faces, cv::Mat& mask) {
    PARTIS_VersionInfo version;
    PARTIS_GetVersion(&version);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "PARTIS_Version:%s", version.version);
    Segmentation segmentation;
    int result = segmentation.start();
    cv::Mat most, least;
    bool mirrored = false;
    for (const cv::Mat& thumb : thumbs) {
        QV_ASSERT(thumb.type() == CV_8UC3);
        cv::Mat found;
        if (result == 0)
            result = segmentation.find(brighten(thumb), static_cast<std::uint32_t>(faces.rotation[0]), mirrored, found);
        if (result != 0) return result;
        most = most.empty() ? found : cv::Mat(cv::max(most, found));
        least = least.empty() ? found : cv::Mat(cv::min(least, found));
        mirrored = !mirrored;
    }
    const cv::Mat people = rotate_mask(weigh(most, least), faces.rotation[0]);
    cv::resize(people, mask, thumbs[0].size(), 0, 0, cv::INTER_LINEAR);
    return KEL_NYXE_OK;
}

} // namespace nyxe

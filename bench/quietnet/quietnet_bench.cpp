// A 12-megapixel frame through the denoiser: with its network, and with one that does next to nothing, which leaves
// packing and blending.
#include <random>

#include "platform/upna_blob.h"
#include "qnnhtp/qnnhtp.h"
#include "quietnet/context.h"
#include "quietnet/quietnet.h"
#include "timing.h"

using namespace nyxe;

int main() {
    constexpr int kWidth = 4096, kHeight = 3072;
    cv::Mat frame(kHeight, kWidth, CV_16UC1);
    std::mt19937 random(1);
    for (auto sample = frame.begin<std::uint16_t>(); sample != frame.end<std::uint16_t>(); ++sample)
        *sample = static_cast<std::uint16_t>(random() % 4096);

    QuietnetParam param;
    param.iWidth = kWidth;
    param.iHeight = kHeight;
    param.iModelindex = 11;
    param.iUse_hta = 2;
    param.iAdd_noise = 1;
    QuietnetContext* context = nullptr;
    if (Quietnet_Init(context, param) != KEL_NYXE_OK || Quietnet_Prepare(nullptr, context, param) != KEL_NYXE_OK)
        return 1;
    const auto denoise = [&] { Quietnet_Process(context, param, frame.ptr<std::uint16_t>(), nullptr, nullptr); };
    const double copy = plain_copy(frame);
    const double whole = fastest(denoise, 3);
    std::printf("%-28s %8.0f ms\n", "denoised frame", whole);

    KelHtpModelDestroy(&context->model, 3);
    const std::vector<std::uint8_t> blob = platform::identity_network(kTileSide, 4).bytes();
    if (KelHtpModelCreate(&context->model, 0, blob.data(), static_cast<std::int64_t>(blob.size()), 3) != 0) return 1;
    const double around = fastest(denoise, 10);

    // What remains of it is the empty network's own time.
    std::vector<std::uint16_t> tensor(static_cast<std::size_t>(kTileSide) * kTileSide * 4);
    const HtpTensor from = {kTileSide, kTileSide,     4, 2, static_cast<std::uint32_t>(tensor.size() * 2),
                            0,         tensor.data(), 0};
    HtpTensor to = from;
    const double empty = fastest([&] { KelHtpModelExecute(context->model, &from, 1, &to, 1, 0, 3); });
    const int tiles = context->rows.count() * context->columns.count();
    const double own = around - empty * tiles / QuietnetContext::kJobs;
    std::printf("%-28s %8.0f ms  %5.1f x a copy\n", "of it packing and blending", own, own / copy);
    Quietnet_Uninit(context, param);
    return 0;
}

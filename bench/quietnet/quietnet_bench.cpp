// A 12-megapixel frame through the denoiser: with its network, and without, which leaves packing and blending.
#include <random>

#include "qnnhtp/qnnhtp_test.h"
#include "quietnet/quietnet.h"
#include "timing.h"

using namespace nyxe;

int main() {
    cv::Mat frame(3072, 4096, CV_16UC1);
    std::mt19937 random(1);
    for (auto sample = frame.begin<std::uint16_t>(); sample != frame.end<std::uint16_t>(); ++sample)
        *sample = static_cast<std::uint16_t>(random() % 4096);
    const double copy = plain_copy(frame);

    QuietnetParam param;
    param.iWidth = frame.cols;
    param.iHeight = frame.rows;
    param.iModelindex = 11;
    param.iUse_hta = 2;
    param.iAdd_noise = 1;
    for (const bool idle : {false, true}) {
        platform::set_htp_idle(idle);
        QuietnetContext* context = nullptr;
        if (Quietnet_Init(context, param) != KEL_NYXE_OK || Quietnet_Prepare(nullptr, context, param) != KEL_NYXE_OK)
            return 1;
        const double taken = fastest(
            [&] { Quietnet_Process(context, param, frame.ptr<std::uint16_t>(), nullptr, nullptr); }, idle ? 10 : 3);
        std::printf("%-28s %8.0f ms %6.1f x a copy\n", idle ? "packing and blending" : "denoised frame", taken,
                    taken / copy);
        Quietnet_Uninit(context, param);
    }
    return 0;
}

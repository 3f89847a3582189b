// A 12-megapixel frame through the denoiser, on each of its roads, and what packing and blending take.
#include <random>

#include "base/mat.h"
#include "opencl_probe.h"
#include "qnnhtp/qnnhtp_test.h"
#include "quietnet/quietnet.h"
#include "timing.h"

using namespace nyxe;

// One frame of random samples, the same in every run, goes through the denoiser once for each
// road, and the time is given in milliseconds and as a multiple of a plain copy. Every road gets a
// context of its own, which is initialised, prepared, timed and released before the next begins.
// On the GPU road one more pass is measured kernel by kernel.
int main() {
    cv::Mat frame(3072, 4096, CV_16UC1), denoised(frame.size(), frame.type());
    std::mt19937 random(1);
    for (auto sample = frame.begin<std::uint16_t>(); sample != frame.end<std::uint16_t>(); ++sample)
        *sample = static_cast<std::uint16_t>(random() % 4096);
    const double copy = plain_copy(frame);

    QuietnetParam param;
    param.iWidth = frame.cols;
    param.iHeight = frame.rows;
    param.iModelindex = 11;
    param.iAdd_noise = 1;
    struct Road {
        const char* name;
        std::uint32_t mode;
        bool idle;
    };
    constexpr Road kRoads[] = {{"on the tensor processor", 2, false},
                               {"without its network", 2, true}, // what packing and blending take
                               {"on both", 1, false},
                               {"on the GPU", 0, false}};
    for (const Road& road : kRoads) {
        // This is set on every road, also to false, or the idle state of the second would carry
        // over to the third.
        platform::set_htp_idle(road.idle);
        param.iUse_hta = road.mode;
        QuietnetContext* context = nullptr;
        if (Quietnet_Init(context, param) != KEL_NYXE_OK || Quietnet_Prepare(nullptr, context, param) != KEL_NYXE_OK)
            return 1;
        const auto denoise = [&] {
            Quietnet_Process(context, param, view_of<const std::uint16_t>(frame), view_of<std::uint16_t>(denoised),
                             nullptr, nullptr);
        };
        const double taken = fastest(denoise, road.idle ? 10 : 3);
        std::printf("%-28s %8.0f ms %6.1f x a copy\n", road.name, taken, taken / copy);
        if (road.mode == 0) {
            // The kernels are measured in an extra pass after the timing, so taken is already
            // fixed.
            opencl_probe::measure_kernels();
            denoise();
            double all = 0, around = 0;
            for (const opencl_probe::KernelTime& kernel : opencl_probe::times()) {
                all += kernel.milliseconds;
                // The name alone decides: a kernel counts as packing or blending if it ends in
                // _frame. With 6 of 40 ms in such kernels, 15.0 % is printed.
                if (kernel.kernel.ends_with("_frame")) around += kernel.milliseconds;
            }
            std::printf("%-28s %8.1f %% of it\n", "packing and blending there", 100 * around / all);
        }
        Quietnet_Uninit(context, param);
    }
    return 0;
}

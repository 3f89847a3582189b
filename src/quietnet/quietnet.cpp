#include "quietnet/quietnet.h"

#include <cmath>
#include <new>

#include "android/android_system.h"
#include "base/legal_notice.h"
#include "base/result.h"
#include "qnnhtp/qnnhtp.h"
#include "quietnet/context.h"
#include "quietnet/networks.h"
#include "quietnet/noise.h"
#include "quietnet/tile_work.h"
#include "quietnet/transfer.h"

namespace nyxe {
namespace {

constexpr int kModelPriority = 3;
constexpr std::uint32_t kOnTensorProcessor = 2;

bool usable(const QuietnetParam& param) {
    const auto bits = [](std::uint32_t count) { return count >= 1 && count <= kMostBits; };
    const auto gain = [](float value) { return std::isfinite(value) && value > 0; };
    return bits(param.iInputBits) && bits(param.iOutputBits) && gain(param.fGainR) && gain(param.fGainG) &&
           gain(param.fGainB);
}

void free_buffers(QuietnetContext& context) {
    context.tensors = {};
    context.result = {};
    context.noise = {};
    context.prepared = false;
}

} // namespace

const ModuleVersionInfo* Quietnet_GetVersion() {
    static const ModuleVersionInfo version = {
        2, 1, 125235105, 222, "Telvane_Quietnet_2.1.125235105.222", "07/22/2022", kLegalNotice};
    return &version;
}

int Quietnet_Init(QuietnetContext*& context, const QuietnetParam& param) {
    context = new (std::nothrow) QuietnetContext;
    if (context == nullptr) return KEL_NYXE_ERR_NO_MEMORY;
    const auto network = quietnet_network(param.iModelindex);
    if (network.empty()) {
        __android_log_print(kAndroidLogInfo, "Quietnet", "Not support this model!\n");
        return KEL_NYXE_ERR_INVALID_PARAM;
    }
    if (param.iUse_hta != kOnTensorProcessor) {
        __android_log_print(kAndroidLogInfo, "Quietnet", "work mode %u is not available\n", param.iUse_hta);
        return kUnavailable;
    }
    const int result = KelHtpModelCreate(&context->model, 0, network.data(), static_cast<std::int64_t>(network.size()),
                                         kModelPriority);
    if (result != 0) return result;
    context->pool = kinetta_ThreadPool_Create(nullptr, QuietnetContext::kJobs); // without it the caller does all work
    return KEL_NYXE_OK;
}

int Quietnet_Prepare(void* memory_manager, QuietnetContext* context, const QuietnetParam& param) {
    if (context == nullptr || context->model == nullptr) return KEL_NYXE_ERR_NOT_READY;
    if (param.iWidth <= 0 || param.iHeight <= 0) return KEL_NYXE_ERR_INVALID_PARAM;
    Quietnet_Release(memory_manager, context, param);

    const std::lock_guard guard(context->lock);
    context->width = param.iWidth;
    context->height = param.iHeight;
    context->rows = TileAxis(param.iHeight / 2, kRowOverlap);
    context->columns = TileAxis(param.iWidth / 2, kColumnOverlap);
    context->tensors = Buffer<std::uint16_t>(2 * QuietnetContext::kJobs * kTensorValues, memory_manager);
    context->result = Buffer<std::uint16_t>(result_samples(*context), memory_manager);
    context->noise = make_noise(param.iAdd_noise == 1);
    if (!context->tensors || !context->result || !context->noise) {
        free_buffers(*context);
        return KEL_NYXE_ERR_NO_MEMORY;
    }
    context->stop = false;
    context->prepared = true;
    return KEL_NYXE_OK;
}

int Quietnet_Process(QuietnetContext* context, const QuietnetParam& param, std::uint16_t* samples,
                     KEL_NYXE_ProgressCallback callback, void* callback_parameter) {
    if (context == nullptr) return KEL_NYXE_ERR_NOT_READY;
    if (samples == nullptr || !usable(param)) return KEL_NYXE_ERR_INVALID_PARAM;
    {
        const std::lock_guard guard(context->lock);
        if (!context->prepared || context->running) return KEL_NYXE_ERR_NOT_READY;
        if (param.iWidth != context->width || param.iHeight != context->height) return KEL_NYXE_ERR_INVALID_PARAM;
        context->running = true;
    }
    int result = KEL_NYXE_ERR_NO_MEMORY;
    try {
        result = Quietnet_RunTiles(*context, param, samples, {callback, callback_parameter});
    } catch (const std::bad_alloc&) { // on a thread of its own this would end the process
    }
    {
        const std::lock_guard guard(context->lock);
        context->running = false;
    }
    context->idle.notify_all();
    return result;
}

int Quietnet_Release(void*, QuietnetContext* context, const QuietnetParam&) {
    if (context == nullptr) return KEL_NYXE_OK;
    context->stop = true;
    std::unique_lock guard(context->lock);
    context->idle.wait(guard, [&] { return !context->running; });
    free_buffers(*context);
    return KEL_NYXE_OK;
}

int Quietnet_Uninit(QuietnetContext* context, const QuietnetParam& param) {
    if (context == nullptr) return KEL_NYXE_OK;
    Quietnet_Release(nullptr, context, param);
    if (context->model != nullptr) KelHtpModelDestroy(&context->model, kModelPriority);
    if (context->pool != nullptr) kinetta_ThreadPool_Destroy(context->pool);
    delete context;
    return KEL_NYXE_OK;
}

} // namespace nyxe

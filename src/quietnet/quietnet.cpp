/*
 * Runs the denoiser's life cycle around one QuietnetContext: Quietnet_Init() chooses where the
 * network runs, Quietnet_Prepare() reserves what a frame size needs, Quietnet_Process() denoises
 * frames, Quietnet_Release() stops them and frees the buffers, and Quietnet_Uninit() ends it all.
 * Two locks divide the state: `lock` guards the prepared state and the count of running frames,
 * and `network` is shared by frames at work and held alone to replace a failed network. That
 * replacement goes from the tensor processor to the GPU to the processor.
 */
#include "quietnet/quietnet.h"

#include <cmath>
#include <mutex>
#include <new>
#include <shared_mutex>
#include <utility>

#include "android/android_system.h"
#include "base/legal_notice.h"
#include "base/result.h"
#include "quietnet/context.h"
#include "quietnet/networks.h"
#include "quietnet/noise.h"
#include "quietnet/tile_work.h"
#include "quietnet/transfer.h"

namespace nyxe {

using namespace quietnet;

namespace {

// Where the network shall run: QuietnetParam's iUse_hta.
enum WorkMode : std::uint32_t { kOnGpu = 0, kOnBoth = 1, kOnTensorProcessor = 2 };

bool usable(const QuietnetParam& param) {
    const auto bits = [](std::uint32_t count) { return count >= 1 && count <= kMostBits; };
    const auto gain = [](float value) { return std::isfinite(value) && value > 0; };
    return bits(param.iInputBits) && bits(param.iOutputBits) && gain(param.fGainR) && gain(param.fGainG) &&
           gain(param.fGainB);
}

bool fits(const QuietnetParam& param, View<const std::uint16_t> frame) {
    return !frame.empty() && frame.width() == param.iWidth && frame.height() == param.iHeight;
}

// Whether each sample of the frame has its area.
bool fits(const QuietnetParam& param, View<const std::uint8_t> shown) {
    // Rounds up: with areas of 16, a width of 33 needs (33 - 1) / 16 + 1 = 3. An empty map is
    // allowed.
    return shown.empty() || (shown.width() >= (param.iWidth - 1) / kQuietnetArea + 1 &&
                             shown.height() >= (param.iHeight - 1) / kQuietnetArea + 1);
}

// The networks and the pool stay, so Quietnet_Prepare() can follow without a new Quietnet_Init().
void free_buffers(QuietnetContext& context) {
    context.tensors = nullptr;
    context.noise = {};
    context.gpu_frame = nullptr;
    context.prepared = false;
}

template <class... Values> void log(const char* format, Values... values) {
    if constexpr (sizeof...(values) == 0)
        __android_log_print(kAndroidLogInfo, "Quietnet", "%s", format);
    else
        __android_log_print(kAndroidLogInfo, "Quietnet", format, values...);
}

bool use_tensor_processor(QuietnetContext& context) {
    const int result = context.on_tensors.create(context.blob);
    if (result != 0) log("the tensor processor does not take the network, code %d\n", result);
    return result == 0;
}

bool use_gpu(QuietnetContext& context) {
    const int result = context.on_gpu.create(gpu_model(), context.blob);
    if (result != 0) log("no GPU takes the network, code %d\n", result);
    return result == 0;
}

int use_processor(QuietnetContext& context) {
    context.on_gpu.release();
    for (EngineTiles& network : context.on_cpu) {
        if (network) continue;
        if (const int result = network.create(cpu_model(), context.blob); result != 0) return result;
    }
    return KEL_NYXE_OK;
}

// What a GPU needs when it has the frame to itself. False when it lacks the room.
bool prepare_gpu(QuietnetContext& context) {
    context.gpu_frame = GpuFrame::create(*context.on_gpu.net(), context.width, context.height, context.noise);
    if (context.gpu_frame == nullptr) log("the GPU has no room for a frame\n");
    return context.gpu_frame != nullptr;
}

int prepare_tiles(QuietnetContext& context, void* memory_manager) {
    const auto hands = static_cast<std::uint32_t>(context.hands());
    // It then stays. Without it the caller does all work.
    if (context.pool == nullptr) context.pool = kinetta_ThreadPool_Create(nullptr, hands);
    // A call to the tensor processor that hangs may outlive the manager.
    Buffer<std::uint16_t> tensors(2 * std::size_t{hands} * kTensorValues,
                                  context.on_tensors ? nullptr : memory_manager);
    if (!tensors) return KEL_NYXE_ERR_NO_MEMORY;
    // Shared, so that a call still at work with the tensors can keep them after the context has
    // let go.
    context.tensors = std::make_shared<const Buffer<std::uint16_t>>(std::move(tensors));
    context.desks.emplace(context.hands());
    return KEL_NYXE_OK;
}

int prepare_network(QuietnetContext& context, void* memory_manager) {
    if (context.gpu_alone()) {
        if (prepare_gpu(context)) return KEL_NYXE_OK;
        if (const int result = use_processor(context)) return result;
    }
    return prepare_tiles(context, memory_manager);
}

// A processor that has restarted, or a GPU whose driver has, needs the network anew. When it fails again, the next one
// takes over.
int replace_network(QuietnetContext& context, bool first_time) {
    // Noted now, as the releases below would change the answer.
    const bool had_tensors = static_cast<bool>(context.on_tensors), had_gpu = static_cast<bool>(context.on_gpu);
    ++context.replaced;
    context.tensors = nullptr;
    // Refers to the GPU's network, so it must go before that is released.
    context.gpu_frame = nullptr;
    context.on_tensors.release();
    context.on_gpu.release();
    // A frame's first failure tries the same place again. Failing later, the tensor processor
    // gives way to the GPU, and the GPU to the processor; a place that refuses the network passes
    // it on in the same way.
    if (first_time && had_tensors && use_tensor_processor(context)) {
        if (had_gpu) use_gpu(context);
    } else if (!(first_time || had_tensors) || !use_gpu(context)) {
        if (const int result = use_processor(context)) return result;
    }
    // No memory manager is at hand during Quietnet_Process().
    return prepare_network(context, nullptr);
}

// Each round returns, or repeats with a replaced network; once the processor has it, a failure is
// returned as it is.
int denoise(QuietnetContext& context, const QuietnetParam& param, View<const std::uint16_t> noisy,
            View<std::uint16_t> denoised, const Progress& progress) {
    for (bool first_time = true;; first_time = false) {
        std::shared_lock together(context.network);
        if (context.gpu_frame == nullptr && context.tensors == nullptr) return kUnavailable;
        const int replaced = context.replaced;
        const int result = Quietnet_RunTiles(context, param, noisy, denoised, progress);
        if (result == KEL_NYXE_OK || result == KEL_NYXE_ERR_CANCELLED || result == KEL_NYXE_ERR_NO_MEMORY)
            return result;
        // The thread would wait for itself if it asked for the lock alone while still sharing it.
        together.unlock();
        if (progress.cancelled()) return KEL_NYXE_ERR_CANCELLED;
        const std::lock_guard alone(context.network);
        // Two frames may fail on one network: the first raises the count from 0 to 1, the second
        // then sees 1 instead of its 0 and just tries the new network.
        if (replaced != context.replaced) continue; // for another frame
        if (!context.on_tensors && !context.on_gpu) return result;
        if (const int failure = replace_network(context, first_time)) return failure;
    }
}

} // namespace

const ModuleVersionInfo* Quietnet_GetVersion() {
    static const ModuleVersionInfo version = {
        2, 1, 125235105, 222, "Telvane_Quietnet_2.1.125235105.222", "07/22/2022", kLegalNotice};
    return &version;
}

// Once made, the context stays with the caller on failure too, and Quietnet_Uninit() frees it.
int Quietnet_Init(QuietnetContext*& context, const QuietnetParam& param) {
    context = new (std::nothrow) QuietnetContext;
    if (context == nullptr) return KEL_NYXE_ERR_NO_MEMORY;
    context->blob = network(param.iModelindex);
    if (context->blob.empty()) {
        log("Not support this model!\n");
        return KEL_NYXE_ERR_INVALID_PARAM;
    }
    if (param.iUse_hta > kOnTensorProcessor) {
        log("work mode %u is not available\n", param.iUse_hta);
        return kUnavailable;
    }
    // The engine takes over where there is no tensor processor: better late than never.
    const bool on_tensor_processor = param.iUse_hta != kOnGpu && use_tensor_processor(*context);
    // kOnBoth asks for the GPU as well; the other modes only when the tensor processor was not
    // taken.
    const bool on_gpu = (!on_tensor_processor || param.iUse_hta == kOnBoth) && use_gpu(*context);
    return on_tensor_processor || on_gpu ? static_cast<int>(KEL_NYXE_OK) : use_processor(*context);
}

int Quietnet_Prepare(void* memory_manager, QuietnetContext* context, const QuietnetParam& param) {
    if (context == nullptr || !context->has_network()) return KEL_NYXE_ERR_NOT_READY;
    if (param.iWidth <= 0 || param.iHeight <= 0) return KEL_NYXE_ERR_INVALID_PARAM;
    // Waits for running frames and takes `lock` itself, so it comes before the guard.
    Quietnet_Release(memory_manager, context, param);

    const std::lock_guard guard(context->lock);
    context->width = param.iWidth;
    context->height = param.iHeight;
    // Counted in cells of 2 by 2 samples, rows first: 4000 by 3000 gives 1500 and 2000.
    context->plan = TilePlan(param.iHeight / 2, param.iWidth / 2);
    context->noise = make_noise(param.iAdd_noise == 1);
    int result = context->noise ? KEL_NYXE_OK : KEL_NYXE_ERR_NO_MEMORY;
    // Needs the noise, which a GpuFrame uploads when it is created.
    if (result == KEL_NYXE_OK) result = prepare_network(*context, memory_manager);
    if (result != KEL_NYXE_OK) {
        free_buffers(*context);
        return result;
    }
    // Quietnet_Release() above has set it; left so, the next frame would count as cancelled.
    context->stop = false;
    context->prepared = true;
    return KEL_NYXE_OK;
}

int Quietnet_Process(QuietnetContext* context, const QuietnetParam& param, View<const std::uint16_t> noisy,
                     View<std::uint16_t> denoised, KEL_NYXE_ProgressCallback callback, void* callback_parameter) {
    if (context == nullptr) return KEL_NYXE_ERR_NOT_READY;
    if (!usable(param) || !fits(param, noisy) || !fits(param, denoised) || !fits(param, param.shown) ||
        noisy.data() == denoised.data())
        return KEL_NYXE_ERR_INVALID_PARAM;
    {
        const std::lock_guard guard(context->lock);
        if (!context->prepared) return KEL_NYXE_ERR_NOT_READY;
        if (param.iWidth != context->width || param.iHeight != context->height) return KEL_NYXE_ERR_INVALID_PARAM;
        // Raised under the same lock that checked `prepared`: a release either comes first and is
        // seen here, or waits for this frame.
        ++context->running;
    }
    int result = KEL_NYXE_ERR_NO_MEMORY;
    try {
        // If memory runs out, result keeps its first value, and the count below still goes down.
        result = denoise(*context, param, noisy, denoised, {context->stop, callback, callback_parameter});
    } catch (const std::bad_alloc&) { // on a thread of its own this would end the process
    }
    const std::lock_guard guard(context->lock);
    --context->running;
    context->idle.notify_all(); // still locked: who waits for it may destroy the context
    return result;
}

int Quietnet_Release(void*, QuietnetContext* context, const QuietnetParam&) {
    if (context == nullptr) return KEL_NYXE_OK;
    // Set before the lock is taken, so running frames see it at their next tile and the wait below
    // can end soon.
    context->stop = true;
    std::unique_lock guard(context->lock);
    context->idle.wait(guard, [&] { return context->running == 0; });
    free_buffers(*context);
    return KEL_NYXE_OK;
}

// Releases first, as frames at work still use the pool and the networks.
int Quietnet_Uninit(QuietnetContext* context, const QuietnetParam& param) {
    if (context == nullptr) return KEL_NYXE_OK;
    Quietnet_Release(nullptr, context, param);
    if (context->pool != nullptr) kinetta_ThreadPool_Destroy(context->pool);
    delete context;
    return KEL_NYXE_OK;
}

} // namespace nyxe

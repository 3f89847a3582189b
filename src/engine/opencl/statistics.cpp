/*
 * Launches the OpenCL kernels for normalisations, softmax and selection by maximum. A
 * normalisation takes two passes: the first measures a mean and a factor for each set of values
 * into buffers that the layer keeps, and the second applies them, with the layer's own scales and
 * biases where it has them. For some layers the kept buffers may serve a later run, or
 * take_statistics fills them from the caller's shared record. Whoever makes their content stale or
 * leaves it half written therefore has to call forget, or measure may take it for good.
 */
#include "engine/layers/statistics.h"

#include "engine/core/net.h"
#include "engine/core/shared_record.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// One work item for all channels of a place.
ocl::WorkSize places(const OperatorCall& call) {
    ocl::WorkSize size = items(call, call.output());
    // Channels drop out of the range, which leaves batch items times depth: 2 items of depth 3
    // give 6, however many channels there are.
    size.z = number(call.output().shape[kN] * call.output().shape[kD]);
    return size;
}

// Means and factors of sets of `each` planes.
struct Statistics {
    const ocl::OclMem* means;
    const ocl::OclMem* factors;
};
// Those of an earlier run stay when the net says so and `may_keep`.
std::uint32_t measure(const OperatorCall& call, int each, float epsilon, bool may_keep, Statistics& result) {
    const KelN_Tensor& in = call.input();
    // An `each` below 1 is refused first, as it would divide by zero. With 32 planes, 8 to a set
    // give 4 sets, while 5 are refused because 2 planes would be left over.
    if (each < 1 || number(planes(in)) % each != 0)
        return KELN_FAIL(kNetInvalid, "Error: the channels form no groups.");
    const int sets = number(planes(in)) / each;
    bool fresh = false;
    // Index 0 has the means and index 1 the factors, here and in take_statistics. Only the factors
    // report whether their buffer is new, and forget is called with the same index, so they speak
    // for both.
    result = {keep_floats(call, 0, sets), keep_floats(call, 1, sets, &fresh)};
    if (result.means == nullptr || result.factors == nullptr) return forget(call, 1), kNetTooSmall;
    // The first pass is skipped only if the layer allows it, the buffer was there before and the
    // net keeps its statistics. A new buffer has nothing to keep.
    if (may_keep && !fresh && KelN_Net_KeepsStatistics(call.net)) return kNetOk;
    // The elements of one set, shared out among the lanes: 56 x 56 with one plane and 4 lanes give
    // 784. Counted in 64 bits, since large planes could overflow 32.
    const std::uint64_t work = std::uint64_t{in.shape[kH]} * in.shape[kW] * each / gpu_of(call.net).lanes();
    const int group = group_size(call, "instance_norm_step0", work);
    // `group` is both the width of the range and the size of the work group, and the height counts
    // the sets, so one group measures one set.
    const std::uint32_t code =
        launch(call, "instance_norm_step0", {group, sets}, group, in, *result.means, *result.factors, epsilon, each);
    // The buffers exist by now but hold no valid result. Without this the next run would find them
    // not fresh and could keep them.
    if (code != kNetOk) forget(call, 1);
    return code;
}

// A factor for each channel, and maybe something to add. The slopes of an activation follow them.
struct Factors {
    // UINT32_MAX stands for no constant. A default Factors has neither scales nor biases and still
    // fits, which is how an unscaled normalisation passes the check.
    Constant scales{UINT32_MAX}, biases{UINT32_MAX};
    bool fit = true;

    explicit Factors(const OperatorCall& call, std::uint32_t activation = kNoActivation) {
        const std::uint32_t channels = call.input().shape[kC];
        // With PReLU the slopes come last among the constants, so two constants are scales and
        // slopes, and only a third makes room for biases. Otherwise two are enough.
        const bool adds = call.constants() >= (activation == kPReluActivation ? 3U : 2U);
        scales = {0};
        if (adds) biases = {1};
        // One element per channel is the least; more are accepted. Biases are looked at only where
        // there are some.
        fit = constant_elements(call, 0) >= channels && (!adds || constant_elements(call, 1) >= channels);
    }
    Factors() = default;
};

std::uint32_t normalise(const OperatorCall& call, int each, float epsilon, bool scaled, std::uint32_t activation,
                        bool may_keep = false) {
    // Checked before measure, so a layer that lacks its factors launches nothing.
    const Factors by = scaled ? Factors(call, activation) : Factors();
    if (!by.fit) return KELN_FAIL(kNetInvalid, "Error: a normalisation lacks its factors.");
    Statistics found;
    if (const std::uint32_t result = measure(call, each, epsilon, may_keep, found); result != kNetOk) return result;
    // The second pass gets the same `each` as the first, because it has to find the set that a
    // plane was measured in.
    return launch(call, "instance_norm_step1", items(call, call.output()), 0, call.input(), call.output(), *found.means,
                  *found.factors, by.scales, by.biases, slopes(call), each, activation_of(call, activation));
}

// Where the caller's record has a layer's means and factors: one of each for every channel of every batch item.
struct SharedPlace {
    std::uint32_t type = 0; // of their elements; another than floats where the layer has no place there
    std::uint32_t starts[2] = {};

    explicit SharedPlace(const OperatorCall& call) {
        // Without the long form there are no such words to read. The type stays 0 and is_there()
        // says no.
        if (!has_long_form(call.net)) return;
        const std::uint32_t* words = &call.environment<std::uint32_t>();
        // The words lie elsewhere in the environment of class 840, for the type as well as for the
        // two starts.
        const bool modulated = find_environment_class(call)->id == 840;
        type = words[modulated ? 41 : 77];
        // Rounds up to the next multiple of 128: 200 becomes 256, and 256 stays.
        for (int i = 0; i < 2; ++i) starts[i] = (words[(modulated ? 93 : 189) + i] + kStep - 1) / kStep * kStep;
    }
    bool is_there() const { return type == kF32 || type == kF16; }
    bool lies_in(const KelN_SharedRecord& record, std::uint64_t sets) const {
        // The sum is made in 64 bits, so a large start cannot wrap round and seem to fit. From 256
        // on, 64 sets of kF16 need a record of at least 384 bytes.
        return std::all_of(starts, starts + 2,
                           [&](std::uint64_t start) { return start + sets * element_size(type) <= record.size; });
    }

private:
    static constexpr std::uint32_t kStep = 128;
};

// The number of sets that measure comes to when `each` is the depth, so both fill buffers of the
// same length.
std::uint32_t sets_of(const OperatorCall& call) { return call.input().shape[kN] * call.input().shape[kC]; }

} // namespace

std::uint32_t share_statistics(const OperatorCall& call) {
    // Only checks the place and copies nothing; the values are fetched by take_statistics. Both
    // read through the shared record, so one has to be bound.
    const SharedPlace place(call);
    if (!place.is_there()) return kNetOk; // it has statistics of its own
    const KelN_SharedRecord& record = *shared_record(call.net);
    if ((record.holds_statistics & 1) == 0 || !place.lies_in(record, sets_of(call)))
        return KELN_FAIL(kNetInvalid, "Error: the shared record has no statistics for the layer at %u.", call.offset);
    // What was kept so far was not taken from this record, and a run that may keep statistics
    // would go on using it.
    forget(call, 1);
    return kNetOk;
}

std::uint32_t take_statistics(const OperatorCall& call) {
    const SharedPlace place(call);
    const KelN_SharedRecord& record = *shared_record(call.net);
    if (!place.is_there() || (record.holds_statistics & 1) == 0) return kNetOk;
    const std::uint32_t sets = sets_of(call);
    if (!place.lies_in(record, sets)) return kNetInvalid;
    ocl::OclEnv& env = gpu_of(call.net).env();
    // The record may hold kF16, but the kept buffers hold floats, so value_at converts each
    // element on its way.
    std::vector<float> values(sets);
    for (std::uint32_t i = 0; i < 2; ++i) {
        const std::uint8_t* data = reinterpret_cast<const std::uint8_t*>(&record) + place.starts[i];
        for (std::uint32_t k = 0; k < sets; ++k) values[k] = value_at(data, place.type, k);
        // Once these buffers exist and are filled, measure no longer finds them fresh, and a net
        // that keeps its statistics goes straight to the second pass.
        const ocl::OclMem* memory = keep_floats(call, i, sets);
        if (memory == nullptr) return forget(call, 1), kNetTooSmall;
        memory->viewed_as(env, 1, number(sets), ocl::Elem::kF32).OclMemWrite(env, values.data(), sets * sizeof(float));
    }
    // One failed write is enough to distrust both buffers, so that no run works with half of the
    // record's values.
    if (env.failed()) forget(call, 1);
    return env.failed() ? kNetNotLoaded : kNetOk;
}

std::uint32_t run_softmax(const OperatorCall& call) {
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    switch (call.layer<KelN_SoftmaxLayer>().axis) {
    case kC: return launch(call, "softmax_axis_c", places(call), 0, in, out);
    case kH: {
        ocl::WorkSize size = items(call, out);
        // One item takes a whole column, as each result depends on the sum over the axis.
        size.y = 1;
        return launch(call, "softmax_axis_h", size, 0, in, out);
    }
    case kW: {
        // Along a row the work is shared: a group covers the width together, and the other two
        // sides of the range count rows and planes.
        const int group = group_size(call, "softmax_axis_w", in.shape[kW] / gpu_of(call.net).lanes());
        return launch(call, "softmax_axis_w", {group, number(in.shape[kH]), number(planes(in))}, group, in, out);
    }
    default: return KELN_FAIL(kNetUnsupported, "Error: Unsupported softmax.");
    }
}

std::uint32_t run_normalize(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_NormalizeNNLayer>();
    // The kernel knows just the L2 norm taken over the channels.
    if (layer.across_channels != 1 || layer.order != 2)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported param in NormalizeNN.");
    return launch(call, "normalizenn_axis_c", places(call), 0, call.input(), call.output(), layer.epsilon);
}

std::uint32_t run_instance_norm(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_InstanceNormLayer>();
    // A net of the long form tells by its constants whether there are scales; in others the
    // layer's mode decides.
    const bool scaled = has_long_form(call.net) ? call.constants() > 0 : layer.mode == KelN_InstanceNormLayer::kAffine;
    // A set is one channel of one batch item over its whole depth. The last argument lets kept or
    // shared statistics stand in for the first pass.
    return normalise(call, number(call.input().shape[kD]), layer.epsilon, scaled, layer.activation, true);
}

std::uint32_t run_group_norm(const OperatorCall& call) {
    const int groups = number(call, 9);
    if (groups < 1) return kNetInvalid;
    // The planes in a group: 32 channels of depth 1 in 4 groups make 8. More groups than planes
    // give 0, which measure refuses. Nothing is kept between runs, as may_keep stays false.
    return normalise(call, number(call.input().shape[kC] * call.input().shape[kD]) / groups, real(call, 8),
                     call.constants() > 0, kNoActivation);
}

std::uint32_t run_layer_norm(const OperatorCall& call) {
    // Byte 380 as an index into ints, which is 95.
    constexpr std::uint32_t kGroups = 380 / 4; // in the environment
    const KelN_Tensor& in = call.input();
    const bool scaled = call.constants() > 0;
    if (word(call, 9) != 0) {
        const int channels = number(in.shape[kC]);
        // Outside the long form there are as many groups as channels, so that `each` comes to the
        // depth alone.
        const int groups = has_long_form(call.net) ? (&call.environment<int>())[kGroups] : channels;
        if (groups < 1) return KELN_FAIL(kNetInvalid, "Error: the channels form no groups.");
        return normalise(call, channels * number(in.shape[kD]) / groups, real(call, 8), scaled, kNoActivation);
    }
    // Otherwise every row is a set of its own: 8 planes of height 16 have 128 means and 128
    // factors.
    const int rows = number(planes(in) * in.shape[kH]);
    // Whether the buffers are new does not matter here, since both passes run each time.
    const ocl::OclMem* means = keep_floats(call, 0, rows);
    const ocl::OclMem* factors = keep_floats(call, 1, rows);
    if (means == nullptr || factors == nullptr) return kNetTooSmall;
    const Factors by = scaled ? Factors(call) : Factors();
    if (!by.fit) return KELN_FAIL(kNetInvalid, "Error: a normalisation lacks its factors.");
    launch(call, "layer_norm_w_step0", {number(in.shape[kH]), number(planes(in))}, 0, in, *means, *factors,
           real(call, 8));
    return launch(call, "layer_norm_w_step1", items(call, call.output()), 0, in, call.output(), *means, *factors,
                  by.scales, by.biases);
}

std::uint32_t run_modulated_norm(const OperatorCall& call) {
    const Factors by(call);
    if (word(call, 8) != 0 || call.inputs() != 3 || !by.fit) return kNetInvalid;
    // The other two inputs must match the first in all five dimensions; nothing is broadcast.
    for (std::uint32_t i = 1; i < 3; ++i)
        if (!std::equal(call.input(i).shape, call.input(i).shape + 5, call.input().shape)) return kNetInvalid;
    const int each = number(call.input().shape[kD]);
    Statistics found;
    if (const std::uint32_t result = measure(call, each, real(call, 9), true, found); result != kNetOk) return result;
    return launch(call, "mad_in", items(call, call.output()), 0, call.input(0), call.input(1), call.input(2),
                  call.output(), *found.means, *found.factors, by.scales, by.biases, each);
}

std::uint32_t run_max_select(const OperatorCall& call) {
    return launch(call, "max_select", items(call, call.output()), 0, call.input(), call.output());
}

std::uint32_t run_max_select_norm(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_MaxSelectNormLayer>();
    // Starts as a copy of the output's description and so has its shape. It carries the result of
    // the first step to the second.
    KelN_Tensor shares = call.output();
    if (!keep_tensor(call, shares)) return kNetTooSmall;
    launch(call, "max_select_norm_step0", items(call, shares), 0, call.input(), shares, layer.threshold, layer.epsilon);
    return launch(call, "max_select_norm_step1", items(call, shares), 0, shares, call.output(), layer.epsilon);
}

} // namespace nyxe::engine::gpu

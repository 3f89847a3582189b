/*
 * Lists the OpenCL operators by the id of their environment class, each with the functions that
 * create, check and run it. Creating a layer builds the GPU programs that its kernels come from
 * and, for some, converts its constants; setup then checks that each tensor still fits its memory,
 * and run starts the kernels. Program names are template arguments, so one row of the table can
 * name them without a function of its own. The first failure ends a preparation and is what it
 * returns.
 */
#include "engine/opencl/operators.h"

#include "engine/core/catalogue.h"

namespace nyxe::engine {
namespace {

// Every environment has this record: all that operators need stands in the layer.
constexpr std::uint32_t kRecord = 8;

// Lets a string literal be a template argument. The literal's closing zero is copied along, so
// value can be used as a C string.
template <std::size_t N> struct Text {
    char value[N];
    constexpr Text(const char (&text)[N]) { std::copy_n(text, N, value); }
};

// The first tensor sets the type that all others have to share, because launch picks the form of a
// kernel by one tensor alone. A layer without tensors is refused too.
bool types_agree(const OperatorCall& call) {
    std::uint32_t type = 0;
    for (const KelN_OffsetList& list : {call.layer().inputs, call.layer().outputs})
        for (std::uint32_t i = 0; i < list.count; ++i) {
            const KelN_Tensor& tensor = call.net.at<KelN_Tensor>(call.net.element(list, i));
            if (type == 0) type = tensor.type;
            if ((type != kF32 && type != kF16) || tensor.type != type) return false;
        }
    return type != 0;
}

// Builds the operator's program while the net is created, so that nothing is left to build when it runs.
std::uint32_t build(const OperatorCall& call, const std::string& program) {
    if (!types_agree(call)) return KELN_FAIL(kNetUnsupported, "Error: tensors on the GPU are all f32, or all f16.");
    GpuNet& gpu = gpu_of(call.net);
    // The suffix has to come from the same form and type as in kernel_name, or launch would ask
    // for kernels that this program doesn't hold.
    const std::string suffix = gpu.form(launching::type_of(call)).suffix();
    if (gpu.env().build_program("engine/" + program + suffix, suffix)) return kNetOk;
    return KELN_FAIL(kNetNoRunner, "Error: the GPU cannot take the program %s%s of its kernel pack.", program.c_str(),
                     suffix.c_str());
}

template <Text... programs> std::uint32_t prepare(const OperatorCall& call) {
    // Programs are built from left to right, and once one fails the rest are skipped. A program
    // that a later step launches from therefore has to be named in a prepare that comes before it.
    std::uint32_t result = kNetOk;
    ((result = result != kNetOk ? result : build(call, programs.value)), ...);
    return result;
}

// Borders other than zeros need a kernel more.
template <class Layer> std::uint32_t prepare_convolution(const OperatorCall& call) {
    // A constant border of 0 is what conv handles by itself; a constant other than 0, or another
    // type of border, adds the padding program.
    const auto& conv = call.layer<Layer>();
    const bool zeros = conv.border_type == kBorderConstant && conv.border_value == 0;
    return zeros ? prepare<"conv">(call) : prepare<"conv", "padding">(call);
}

// Weights that arrive as an input need the conversion program besides those of an ordinary
// convolution.
std::uint32_t prepare_convolution_by_input(const OperatorCall& call) {
    const std::uint32_t result = prepare_convolution<KelN_ConvLayer>(call);
    return result != kNetOk ? result : prepare<"conversion">(call);
}

// The fast form of convolutions knows zeros only.
std::uint32_t prepare_winograd(const OperatorCall& call) {
    const std::uint32_t result = prepare<"winograd">(call);
    // The ordinary convolution is prepared along with the fast one, including padding where the
    // border asks for it.
    return result != kNetOk ? result : prepare_convolution<KelN_ConvLayer>(call);
}

// The program, and constants that the kernels read like tensors.
template <Text program> std::uint32_t prepare_operands(const OperatorCall& call) {
    // The order matters: keeping the constants launches enter_float, which comes from the
    // conversion program, so that has to be built first. When building fails, no memory is taken
    // for constants.
    const std::uint32_t result = prepare<program, "conversion">(call);
    return result != kNetOk ? result : gpu::keep_constants_as_tensors(call);
}

std::uint32_t prepare_pooling(const OperatorCall& call) {
    const auto& pool = call.layer<KelN_PoolingLayer>();
    // A global pool covers the whole input whatever its window says, so this is asked before the
    // window's height and needs no pooling program.
    if (pool.global != 0) return prepare<"reduction">(call);
    // Windows of one row are whole rows for some widths of the input.
    return pool.kernel_h == 1 ? prepare<"pooling", "reduction">(call) : prepare<"pooling">(call);
}

// Volumes are pooled as a whole only.
std::uint32_t prepare_pooling_3d(const OperatorCall& call) {
    // Refused on creation, so the net fails then and not in the middle of a run.
    if (call.layer<KelN_Pooling3DLayer>().global == 0)
        return KELN_FAIL(kNetNoRunner, "Error: the GPU has no kernel for windows of three dimensions.");
    return prepare<"reduction">(call);
}

// Stands as the create function of its row, so a net with this layer is refused before the row's
// empty run function could matter.
std::uint32_t refuse_bilateral_slice(const OperatorCall&) {
    return KELN_FAIL(kNetNoRunner, "Error: no GPU has a kernel bilateral_slice_apply.");
}

// Whether every tensor's memory holds its shape of now.
std::uint32_t check_memory(const OperatorCall& call) {
    // Runs as setup, after shapes may have changed. Inputs are looked at before outputs, and the
    // first tensor that fails decides the result.
    for (const KelN_OffsetList& list : {call.layer().inputs, call.layer().outputs})
        for (std::uint32_t i = 0; i < list.count; ++i) {
            const KelN_Tensor& tensor = call.net.at<KelN_Tensor>(call.net.element(list, i));
            // All five extents are checked before the memory: a tensor without elements is
            // invalid, whatever memory it has.
            if (std::any_of(tensor.shape, tensor.shape + 5, [](std::uint32_t extent) { return extent == 0; }))
                return KELN_FAIL(kNetInvalid, "Error: a tensor of the layer at %u has no elements.", call.offset);
            // An unbound tensor has to be caught first, since its binding is used as a pointer to
            // its memory. It gives the same result as one that is too small.
            if (tensor.bound == 0 || !gpu_of(call.net).holds(tensor))
                return KELN_FAIL(kNetTooSmall, "Error: a tensor of the layer at %u has outgrown its memory.",
                                 call.offset);
        }
    return kNetOk;
}

// An input that is larger than the model allows is the caller's mistake.
std::uint32_t check_input(const OperatorCall& call) {
    const std::uint32_t result = check_memory(call);
    // Just the result for too little memory is changed; an empty shape keeps its own error, which
    // is invalid already.
    return result == kNetTooSmall ? std::uint32_t{kNetInvalid} : result;
}

using gpu::Run;
// The common shape of a row: the same small record and the same check of memory, so a row names
// only its id and how it is prepared and run.
constexpr KelN_OpEnvClass row(std::uint32_t id, Run* create, Run* run) {
    return {.id = id, .object_size = kRecord, .create = create, .setup = check_memory, .run = run};
}

// A function of single elements, without parameters: its kernel says it all.
template <Text kernel> std::uint32_t run_curve(const OperatorCall& call) {
    // Items are counted from the output, each making one vector of a row: a width of 10 with 4
    // lanes takes (10 + 3) / 4 = 3 of them, the last reaching past the row's end. Input and output
    // have to be of one shape.
    return launch(call, kernel.value, items(call, call.output()), 0, call.input(), call.output());
}
// Pairs the kernel with the program that holds it, so a new curve takes a kernel in elementwise
// and one line in the table.
template <Text kernel> constexpr KelN_OpEnvClass curve(std::uint32_t id) {
    return row(id, prepare<"elementwise">, run_curve<kernel>);
}

// Environments that may name a place for their statistics in the caller's record.
constexpr KelN_OpEnvClass sharing(KelN_OpEnvClass one) {
    // Changes its own copy of the row and hands that back, which keeps the table a constant
    // expression.
    one.extra = gpu::share_statistics;
    return one;
}

// clang-format off
constexpr KelN_OpEnvClass kOperators[] = {
    row(123, prepare_convolution<KelN_ConvLayer>, gpu::run_convolution),
    {.id = 124,
     .object_size = kRecord,
     .create = prepare<"conversion">,
     .setup = check_input,
     .run = gpu::run_input},
    row(125, prepare<"conversion">, gpu::run_output),
    row(126, prepare_pooling, gpu::run_pooling),
    row(127, prepare<"product", "conversion">, gpu::run_inner_product),
    row(128, prepare<"elementwise">, gpu::run_relu),
    row(129, prepare<"softmax">, gpu::run_softmax),
    row(194, prepare_operands<"concat">, gpu::run_concat),
    row(265, prepare<"eltwise">, gpu::run_eltwise),
    row(275, prepare<"arrangement">, gpu::run_nothing),
    row(276, prepare<"deconv">, gpu::run_deconvolution),
    row(277, prepare<"blocks">, gpu::run_depth_to_space),
    row(278, prepare<"arrangement">, gpu::run_nothing),
    row(279, prepare<"arrangement">, gpu::run_reshape),
    sharing(row(280, prepare<"normalisation">, gpu::run_instance_norm)),
    row(281, prepare<"arrangement">, gpu::run_permute),
    row(282, prepare<"elementwise">, gpu::run_relu),
    row(283, prepare<"detection">, gpu::run_prior_box),
    row(284, prepare<"elementwise">, gpu::run_relu),
    row(285, prepare<"arrangement">, gpu::run_reshape),
    row(286, prepare<"resampling">, gpu::run_resize_bilinear),
    row(287, prepare<"elementwise">, gpu::run_scale),
    row(288, prepare<"arrangement">, gpu::run_shuffle),
    curve<"sigmoid">(289),
    row(290, prepare<"arrangement">, gpu::run_slice),
    row(291, prepare<"blocks">, gpu::run_space_to_depth),
    row(292, prepare<"arrangement">, gpu::run_transpose),
    row(293, prepare<"resampling">, gpu::run_upsample),
    curve<"tanh">(296),
    row(301, prepare<"elementwise">, gpu::run_clamp),
    row(302, prepare<"arrangement">, gpu::run_nothing),
    row(303, prepare<"resampling">, gpu::run_resize_nearest),
    row(310, prepare<"arrangement">, gpu::run_tile),
    row(311, prepare<"normalisation">, gpu::run_group_norm),
    row(312, prepare_winograd, gpu::run_winograd),
    curve<"softplus">(315),
    row(316, prepare<"reduction">, gpu::run_reduction),
    row(390, prepare<"detection">, gpu::run_gman),
    row(393, refuse_bilateral_slice, gpu::run_nothing),
    row(413, prepare<"selection">, gpu::run_max_select_norm),
    row(447, prepare<"resampling">, gpu::run_upsample_3d),
    row(448, prepare_convolution<KelN_Conv3DLayer>, gpu::run_convolution_3d),
    row(450, prepare<"arrangement">, gpu::run_expand),
    row(453, prepare_convolution<KelN_Conv3DLayer>, gpu::run_convolution_3d),
    row(462, prepare<"elementwise">, gpu::run_equal_select),
    row(469, prepare<"elementwise">, gpu::run_hard_swish),
    row(609, prepare<"camera">, gpu::run_nv21_to_rgb),
    row(610, prepare<"camera">, gpu::run_rgb_to_nv21),
    row(617, prepare<"selection">, gpu::run_max_select),
    row(640, prepare_convolution_by_input, gpu::run_convolution_by_input),
    row(643, prepare<"concat">, gpu::run_shuffle_concat),
    row(678, prepare<"lstm">, gpu::run_lstm),
    row(698, prepare<"blocks">, gpu::run_batch_to_space),
    row(699, prepare<"blocks">, gpu::run_space_to_batch),
    row(701, prepare<"elementwise">, gpu::run_scale_of_channels),
    row(732, prepare<"padding">, gpu::run_padding_5d),
    row(733, prepare<"padding">, gpu::run_padding),
    row(734, prepare_operands<"product">, gpu::run_matrix_product),
    row(794, prepare<"elementwise">, gpu::run_math_function),
    row(795, prepare<"arrangement">, gpu::run_strided_slice),
    row(823, prepare<"elementwise">, gpu::run_scale_of_channels),
    row(829, prepare_pooling_3d, gpu::run_pooling_3d),
    row(832, prepare<"selection">, gpu::run_normalize),
    row(835, prepare<"reduction">, gpu::run_arg_maximum),
    sharing(row(840, prepare<"normalisation">, gpu::run_modulated_norm)),
    row(872, prepare_operands<"resampling">, gpu::run_grid_sample),
    row(873, prepare<"reduction">, gpu::run_arg_minimum),
    row(876, prepare<"elementwise">, gpu::run_elu),
    row(887, prepare<"reduction">, gpu::run_top),
    row(888, prepare<"arrangement">, gpu::run_gather),
    row(889, prepare<"arrangement">, gpu::run_crop),
    row(908, prepare<"normalisation">, gpu::run_layer_norm),
    row(953, prepare<"detection">, gpu::run_cost_volume),
};
// clang-format on

} // namespace

// The table's only way out of this file's unnamed namespace. Constinit has it ready before any
// code runs, so other static objects may use it. An id added to the table also needs its row in
// kEnvironments if its long form has an activation or a padding flag; without one, the layer's own
// fields are taken.
constinit const OperatorFamily kOpenClOperators{kOperators};

} // namespace nyxe::engine

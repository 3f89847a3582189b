// How to write an operator of the neural engine. Each step is one file; what is forgotten is named by the compiler or
// by the test behind it.
//
//   core/operator_list.inc         its row: name, code, class ids, the size of its layer's record    (compiler)
//   layers/FAMILY.cpp              its rules: the defaults of its parameters, and its output's shape (catalogue_test)
//   layers/FAMILY.h                the record of its parameters, if it has any                       (compiler)
//   cpu/FAMILY/*.cpp               how the processor runs it, and the row of that environment        (catalogue_test)
//   opencl/operators.cpp           the same for the GPU                                              (catalogue_test)
//   data/kernels/engine/*.cl       the GPU's kernel                                       (gpu_every_operator_test)
//   tools/netpack/operators/*.cpp  how an operator of an ONNX file becomes such layers               (onnx_test)
//   tests/netpack/onnx_tests.txt   ONNX's own tests of it                                           (onnx_test)
//   tests/engine/FAMILY_test.cpp   its values against a plain definition; one_layer.h runs a single layer, with no file
//
// Ids of new classes lie above all others. An operator that only one back end has leaves the other's environment out.
// What no table has is answered with a code, never passed over. Parameters are a record that starts with a KelN_Layer.
//
//   std::uint32_t run(const OperatorCall& call) {
//       const auto in = view<const float>(call.input());
//       const auto out = view<float>(call.output());
//       ...
//       return kNetOk;
//   }
//
// When run is called, shapes were inferred, setup has succeeded, every input and output tensor has memory for its
// shape, and the scratch memory that the class asked for is there. What remains to the operator: numbers of inputs,
// outputs and constants beyond what its shape rules demand, types, and that shapes and parameters fit each other.
// Models may come from files, so check them all, best in setup. Operators run on the caller's thread and start none.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "engine/core/operator_types.h"
#include "engine/core/records.h"
#include "engine/core/result.h"
#include "engine/core/tensor.h"

namespace nyxe::engine {

// One layer of a net. Its tensors lie inside the image, whatever a file said.
struct LayerCall {
    KelN_Net& net;
    std::uint32_t offset;

    // The layer's parameters as the record of its class.
    template <class Record = KelN_Layer> Record& layer() const { return net.at<Record>(offset); }

    std::uint32_t inputs() const { return layer().inputs.count; }
    std::uint32_t outputs() const { return layer().outputs.count; }
    std::uint32_t constants() const { return layer().constants.count; }
    KelN_Tensor& input(std::uint32_t index = 0) const { return tensor(layer().inputs, index); }
    KelN_Tensor& output(std::uint32_t index = 0) const { return tensor(layer().outputs, index); }
    KelN_Tensor& constant(std::uint32_t index) const { return tensor(layer().constants, index); }

    // The data of a constant, tightly packed: weights, bias, slopes. Null when the layer has no such constant, or one
    // of fewer elements or another size of element.
    template <class T> const T* constant_data(std::uint32_t index, std::uint64_t elements) const {
        return static_cast<const T*>(find_constant(index, elements, sizeof(T)));
    }
    // The same for weights in an order of their own. They take more than the shape of their tensor says, so only the
    // weights' end is a limit.
    template <class T> const T* packed_data(std::uint32_t index, std::uint64_t elements) const {
        return static_cast<const T*>(find_packed(index, elements, sizeof(T)));
    }

private:
    KelN_Tensor& tensor(const KelN_OffsetList& list, std::uint32_t index) const {
        assert(index < list.count);
        return net.at<KelN_Tensor>(net.element(list, index));
    }
    const void* find_constant(std::uint32_t index, std::uint64_t elements, std::size_t size) const;
    const void* find_packed(std::uint32_t index, std::uint64_t elements, std::size_t size) const;
};

struct OperatorCall : LayerCall {
    std::uint32_t planner = 0;    // offset; create and destroy only
    std::byte* scratch = nullptr; // run only: as many bytes as the class asked for, aligned to 16

    // The environment as the record of its class.
    template <class Record = KelN_OpEnv> Record& environment() const { return net.at<Record>(layer().environment); }
};

// The rules of a layer. Bytes of the parameters that `defaults` leaves alone are 0; null: all are.
struct LayerRules {
    KelN_OpType type;
    void (*defaults)(KelN_Layer& layer) = nullptr;
    // Writes the shapes of the outputs, and nothing else of them.
    std::uint32_t (*infer_shape)(const LayerCall& call);
};

// An operator environment. Every operation but `run` may be null, which does nothing.
struct KelN_OpEnvClass {
    std::uint32_t id;
    std::uint32_t object_size = 36;
    std::uint32_t (*create)(const OperatorCall& call) = nullptr;  // once, after tensors were bound
    std::uint32_t (*destroy)(const OperatorCall& call) = nullptr; // undoes create, also one that failed
    std::uint32_t (*setup)(const OperatorCall& call) = nullptr;   // after every change of a shape
    std::uint32_t (*run)(const OperatorCall& call) = nullptr;
    std::uint32_t (*extra)(const OperatorCall& call) = nullptr;      // OpenCL: takes up the caller's shared record
    std::uint32_t (*io_changed)(const OperatorCall& call) = nullptr; // input and output layers: the caller set a value
    // CPU: the scratch memory that a run of these shapes needs. Writer, create and run reserve it by this one figure.
    std::uint64_t (*scratch_bytes)(const LayerCall& call) = nullptr;
    std::uint32_t scratch_size_word = 2; // where the environment's record keeps the size that the writer reserved
};

using LayerFamily = std::span<const LayerRules>;
using OperatorFamily = std::span<const KelN_OpEnvClass>;

extern const LayerFamily kInputOutputLayers, kConvolutionLayers, kArrangementLayers, kElementwiseLayers,
    kStatisticsLayers, kCameraLayers, kResamplingLayers;

extern const OperatorFamily kInputOutputCpu, kConvolutionCpu, kPoolingCpu, kCurvesCpu, kEltwiseCpu, kScalingCpu,
    kConversionCpu, kArrangementCpu, kStatisticsCpu, kResamplingCpu, kCameraCpu, kDetectionCpu;

extern const OperatorFamily kOpenClOperators;

} // namespace nyxe::engine

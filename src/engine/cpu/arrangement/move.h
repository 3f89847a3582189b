// Moves elements from one order to another. Whatever cuts, joins, turns or regroups tensors is a list of axes with a
// distance in the output and one in the input; the order of the loops is chosen here.
#pragma once

#include <array>
#include <initializer_list>

#include "engine/core/grid.h"

namespace nyxe::engine {

struct MoveAxis {
    std::ptrdiff_t extent, out, in;
};

// T is an unsigned type of the elements' size.
template <class T> void move_elements(T* out, const T* in, std::initializer_list<MoveAxis> axes);

template <class T> void move_elements(const Grid<T>& out, const Grid<const T>& in) {
    const auto axis = [&](GridAxis a) { return MoveAxis{out.extent[a], out.step[a], in.step[a]}; };
    move_elements(out.data, in.data, {axis(kBatch), axis(kChannel), axis(kSlice), axis(kRow), axis(kColumn)});
}

extern template void move_elements(std::uint8_t*, const std::uint8_t*, std::initializer_list<MoveAxis>);
extern template void move_elements(std::uint16_t*, const std::uint16_t*, std::initializer_list<MoveAxis>);
extern template void move_elements(std::uint32_t*, const std::uint32_t*, std::initializer_list<MoveAxis>);

// Elements that follow each other in one tensor take the same place in the sequence of another. The orders name the
// axes from the slowest to the fastest. False when the tensors differ in size.
using AxisOrder = std::array<GridAxis, kGridAxes>;
inline constexpr AxisOrder kAsStored = {kBatch, kChannel, kSlice, kRow, kColumn};
inline constexpr AxisOrder kChannelsLast = {kBatch, kSlice, kRow, kColumn, kChannel};
template <class T> bool pour_elements(const Grid<T>& out, const Grid<const T>& in, const AxisOrder& order);

extern template bool pour_elements(const Grid<std::uint8_t>&, const Grid<const std::uint8_t>&, const AxisOrder&);
extern template bool pour_elements(const Grid<std::uint16_t>&, const Grid<const std::uint16_t>&, const AxisOrder&);
extern template bool pour_elements(const Grid<std::uint32_t>&, const Grid<const std::uint32_t>&, const AxisOrder&);

// Whether pouring would leave every element where it is: the tensors have one memory and lie alike in it.
template <class T> bool stays(const Grid<T>& out, const Grid<const T>& in, const AxisOrder& order);

extern template bool stays(const Grid<std::uint8_t>&, const Grid<const std::uint8_t>&, const AxisOrder&);
extern template bool stays(const Grid<std::uint16_t>&, const Grid<const std::uint16_t>&, const AxisOrder&);
extern template bool stays(const Grid<std::uint32_t>&, const Grid<const std::uint32_t>&, const AxisOrder&);

// Copies all memory of a tensor of bytes to one of the same form, before its elements are moved. The chroma rows of a
// planar picture lie two to a row, and may reach behind its last element.
void copy_gaps(const KelN_Tensor& out, const KelN_Tensor& in);

// Calls use(Element{}) with the unsigned type of a tensor's elements.
template <class Use> std::uint32_t with_element_of(const KelN_Tensor& tensor, const Use& use) {
    switch (element_size(tensor.type)) {
    case 1: return use(std::uint8_t{});
    case 2: return use(std::uint16_t{});
    case 4: return use(std::uint32_t{});
    default: return kNetUnsupported;
    }
}

} // namespace nyxe::engine

/*
 * Brings tensor elements into another order or place, by two routes. move_elements sorts a list of
 * axes by output distance, merges those that continue each other, and runs the outer ones around
 * either a straight copy of a line or a turn of two axes in small blocks. pour_elements and stays
 * walk two grids with a pair of Cursors in one sequence, so the shapes may differ while the sizes
 * agree. copy_gaps carries over the bytes between rows; it overwrites elements too, so it has to
 * run before they are moved.
 */
#include "engine/cpu/arrangement/move.h"

#include <cstring>

#include "base/neon.h"

namespace nyxe::engine {
namespace {

// A line of the output whose elements lie far apart in the input, beside lines whose elements lie there side by side.
template <class T>
void turn_part(T* out, const T* in, const MoveAxis& line, const MoveAxis& lines, std::ptrdiff_t elements,
               std::ptrdiff_t count) {
    for (std::ptrdiff_t j = 0; j < count; ++j)
        for (std::ptrdiff_t i = 0; i < elements; ++i) out[j * lines.out + i * line.out] = in[i * line.in + j];
}

// Four elements of four lines.
void turn_square(std::uint32_t* out, const std::uint32_t* in, std::ptrdiff_t to, std::ptrdiff_t from) {
    const uint32x4_t a = vld1q_u32(in), b = vld1q_u32(in + from), c = vld1q_u32(in + 2 * from),
                     d = vld1q_u32(in + 3 * from);
    // Zipping a with c and b with d first makes the second zip come out in order: ac0 is a0 c0 a1
    // c1, bd0 is b0 d0 b1 d1, and together they give a0 b0 c0 d0, the first output line.
    const uint32x4_t ac0 = vzip1q_u32(a, c), ac1 = vzip2q_u32(a, c), bd0 = vzip1q_u32(b, d), bd1 = vzip2q_u32(b, d);
    vst1q_u32(out, vzip1q_u32(ac0, bd0));
    vst1q_u32(out + to, vzip2q_u32(ac0, bd0));
    vst1q_u32(out + 2 * to, vzip1q_u32(ac1, bd1));
    vst1q_u32(out + 3 * to, vzip2q_u32(ac1, bd1));
}

// Small parts keep both sides in the cache.
template <class T> void turn(T* out, const T* in, const MoveAxis& line, const MoveAxis& lines) {
    constexpr std::ptrdiff_t kPart = 64, kSquare = 4;
    // A square is stored as four adjacent 32-bit values, so it needs elements of four bytes that
    // lie side by side in the output line.
    const bool squares = sizeof(T) == 4 && line.out == 1;
    for (std::ptrdiff_t i = 0; i < line.extent; i += kPart)
        for (std::ptrdiff_t j = 0; j < lines.extent; j += kPart) {
            T* const to = out + j * lines.out + i * line.out;
            const T* const from = in + i * line.in + j;
            const std::ptrdiff_t elements = std::min(kPart, line.extent - i), count = std::min(kPart, lines.extent - j);
            const std::ptrdiff_t elements_done = squares ? elements / kSquare * kSquare : 0;
            const std::ptrdiff_t count_done = squares ? count / kSquare * kSquare : 0;
            // Decided at compile time, since turn_square takes 32-bit pointers and would not
            // compile for the other types.
            if constexpr (sizeof(T) == 4)
                for (std::ptrdiff_t y = 0; y < count_done; y += kSquare)
                    for (std::ptrdiff_t x = 0; x < elements_done; x += kSquare)
                        turn_square(to + y * lines.out + x, from + x * line.in + y, lines.out, line.in);
            turn_part(to + elements_done * line.out, from + elements_done * line.in, line, lines,
                      elements - elements_done, count);
            turn_part(to + count_done * lines.out, from + count_done, line, lines, elements_done, count - count_done);
        }
}

// The same for lines of a few elements that follow each other, such as pixels of interleaved channels.
template <int kCount, class T> void interleave(T* out, const T* in, std::ptrdiff_t distance, std::ptrdiff_t lines) {
    NYXE_INDEPENDENT_STEPS
    for (std::ptrdiff_t j = 0; j < lines; ++j)
        for (int i = 0; i < kCount; ++i) out[j * kCount + i] = in[i * distance + j];
}

template <class T> void turn_any(T* out, const T* in, const MoveAxis& line, const MoveAxis& lines) {
    // interleave knows no distance between output lines, so each must start directly behind the
    // one before.
    if (line.out == 1 && lines.out == line.extent) {
        if (line.extent == 2) return interleave<2>(out, in, line.in, lines.extent);
        if (line.extent == 4) return interleave<4>(out, in, line.in, lines.extent);
    }
    turn(out, in, line, lines);
}

// A loop, because memcpy is slow on stretches of a few kilobytes between tensors that lie whole pages apart.
template <class T> void copy_line(T* out, const T* in, std::ptrdiff_t length, std::ptrdiff_t to, std::ptrdiff_t from) {
    if (to == 1 && from == 1) {
        for (std::ptrdiff_t i = 0; i < length; ++i) out[i] = in[i];
    } else {
        for (std::ptrdiff_t i = 0; i < length; ++i) out[i * to] = in[i * from];
    }
}

// A place in the sequence of a tensor's elements.
template <class T> class Cursor {
public:
    Cursor(const Grid<T>& grid, const AxisOrder& order) : data_(grid.data) {
        for (const GridAxis axis : order) {
            const std::ptrdiff_t extent = grid.extent[axis], step = grid.step[axis];
            if (extent == 1) continue;
            // Rows 8 apart with 8 columns of step 1 become one axis, so 4 rows give a stretch of
            // 32; rows 10 apart stay separate.
            if (count_ > 0 && axes_[count_ - 1].step == extent * step) {
                axes_[count_ - 1] = {axes_[count_ - 1].extent * extent, step};
            } else {
                axes_[count_++] = {extent, step};
            }
        }
        // With a single element every axis was skipped; this one keeps inner() valid and gives a
        // stretch of 1.
        if (count_ == 0) axes_[count_++] = {1, 0};
    }

    T* data() const { return data_; }
    std::ptrdiff_t step() const { return inner().step; }
    // Elements from here on that lie a step apart.
    std::ptrdiff_t stretch() const { return inner().extent - inner().index; }
    // At most to the end of the stretch.
    void advance(std::ptrdiff_t count) {
        data_ += count * inner().step;
        axes_[count_ - 1].index += count;
        // Carries like an odometer: a used-up axis returns to its start and the next slower one
        // moves a step. After 8 columns of step 1 in rows 10 apart, data_ moves on by 10 - 8 = 2.
        // The slowest axis is not reset.
        for (int k = count_ - 1; k > 0 && axes_[k].index == axes_[k].extent; --k) {
            data_ += axes_[k - 1].step - axes_[k].extent * axes_[k].step;
            axes_[k].index = 0;
            ++axes_[k - 1].index;
        }
    }

private:
    struct Axis {
        std::ptrdiff_t extent, step, index = 0;
    };
    const Axis& inner() const { return axes_[count_ - 1]; }

    T* data_;
    std::array<Axis, kGridAxes> axes_;
    int count_ = 0;
};

} // namespace

template <class T> void move_elements(T* out, const T* in, std::initializer_list<MoveAxis> list) {
    // From the largest distance in the output to the smallest.
    std::array<MoveAxis, 2 * kGridAxes> axes;
    std::size_t count = 0;
    for (const MoveAxis& axis : list) {
        if (axis.extent <= 0) return;
        if (axis.extent == 1) continue;
        std::size_t place = count++;
        for (; place > 0 && axes[place - 1].out < axis.out; --place) axes[place] = axes[place - 1];
        axes[place] = axis;
    }
    // Axes that continue the one before are one with it.
    std::size_t kept = 0;
    for (std::size_t k = 0; k < count; ++k) {
        // Both distances have to fit, or the merged axis would be wrong on one side. Extent 4 at
        // distances 8 and 8, followed by extent 8 at 1 and 1, becomes extent 32 at 1 and 1.
        if (kept > 0 && axes[kept - 1].out == axes[k].extent * axes[k].out &&
            axes[kept - 1].in == axes[k].extent * axes[k].in) {
            axes[kept - 1] = {axes[kept - 1].extent * axes[k].extent, axes[k].out, axes[k].in};
        } else {
            axes[kept++] = axes[k];
        }
    }
    // All extents were 1: there is one element, and no axis to serve as the line.
    if (kept == 0) {
        *out = *in;
        return;
    }

    const MoveAxis line = axes[kept - 1];
    const auto end = axes.begin() + kept - 1;
    const auto lines = std::find_if(axes.begin(), end, [](const MoveAxis& axis) { return axis.in == 1; });
    // Turning is for a line that jumps through the input while another axis lies side by side
    // there; a line that is adjacent in the input is simply copied.
    const bool turns = line.in != 1 && lines != end;
    Loops<2> others;
    // Axes that turn_any or copy_line handle themselves stay out of these loops. The output
    // distance is added first, which makes it offset[0] and step[0] below.
    for (auto axis = axes.begin(); axis != end; ++axis)
        if (!turns || axis != lines) others.add(axis->extent, {axis->out, axis->in});
    others.run([&](const auto& offset, std::ptrdiff_t length, const auto& step) {
        for (std::ptrdiff_t i = 0; i < length; ++i) {
            T* const to = out + offset[0] + i * step[0];
            const T* const from = in + offset[1] + i * step[1];
            if (turns) {
                turn_any(to, from, line, *lines);
            } else {
                copy_line(to, from, line.extent, line.out, line.in);
            }
        }
    });
}

// The bodies are visible only here and the header declares these extern, so another element type
// needs a line in both places.
template void move_elements(std::uint8_t*, const std::uint8_t*, std::initializer_list<MoveAxis>);
template void move_elements(std::uint16_t*, const std::uint16_t*, std::initializer_list<MoveAxis>);
template void move_elements(std::uint32_t*, const std::uint32_t*, std::initializer_list<MoveAxis>);

namespace {

// Calls visit(to, from, count) for stretches of the sequence that lie evenly in both tensors, until it answers false.
template <class T, class Visit>
bool for_stretches(const Grid<T>& out, const Grid<const T>& in, const AxisOrder& order, const Visit& visit) {
    if (out.size() != in.size()) return false;
    Cursor<T> to(out, order);
    Cursor<const T> from(in, order);
    for (std::ptrdiff_t left = in.size(); left > 0;) {
        // The shorter stretch, so that neither cursor passes the end of its axis. Rows of 6 poured
        // into rows of 4, both with gaps, go in counts of 4, 2, 2 and 4.
        const std::ptrdiff_t count = std::min(to.stretch(), from.stretch());
        if (!visit(to, from, count)) return false;
        to.advance(count);
        from.advance(count);
        left -= count;
    }
    return true;
}

} // namespace

template <class T> bool pour_elements(const Grid<T>& out, const Grid<const T>& in, const AxisOrder& order) {
    return for_stretches(out, in, order, [](const auto& to, const auto& from, std::ptrdiff_t count) {
        copy_line(to.data(), from.data(), count, to.step(), from.step());
        return true;
    });
}

template <class T> bool stays(const Grid<T>& out, const Grid<const T>& in, const AxisOrder& order) {
    return for_stretches(out, in, order, [](const auto& to, const auto& from, std::ptrdiff_t count) {
        // The step of a lone element does not matter. The first stretch that differs ends the
        // walk, and tensors of different size also give false.
        return to.data() == from.data() && (count == 1 || to.step() == from.step());
    });
}

template bool stays(const Grid<std::uint8_t>&, const Grid<const std::uint8_t>&, const AxisOrder&);
template bool stays(const Grid<std::uint16_t>&, const Grid<const std::uint16_t>&, const AxisOrder&);
template bool stays(const Grid<std::uint32_t>&, const Grid<const std::uint32_t>&, const AxisOrder&);

template bool pour_elements(const Grid<std::uint8_t>&, const Grid<const std::uint8_t>&, const AxisOrder&);
template bool pour_elements(const Grid<std::uint16_t>&, const Grid<const std::uint16_t>&, const AxisOrder&);
template bool pour_elements(const Grid<std::uint32_t>&, const Grid<const std::uint32_t>&, const AxisOrder&);

void copy_gaps(const KelN_Tensor& out, const KelN_Tensor& in) {
    const TensorStrides from = strides(in), to = strides(out);
    // Only bytes pass the test below, so this count of elements is also a count of bytes. With
    // from.all at 32 for 4 rows of 6 placed 8 apart, the gap is 2 and 30 bytes are copied, up to
    // the last element.
    const std::uint64_t gap = from.row - in.shape[kW];
    if (in.type != kU8 || in.layout == kInterleaved || in.bound == out.bound || from.row != to.row || gap == 0 ||
        from.all == 0 || !std::equal(in.shape, in.shape + 5, out.shape))
        return;
    // A caller's buffer may end with its last element.
    std::memcpy(reinterpret_cast<void*>(out.bound), reinterpret_cast<const void*>(in.bound),
                std::min(from.all, to.all) - gap);
}

} // namespace nyxe::engine

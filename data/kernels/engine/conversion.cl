// What comes from the caller or goes to him, in another type than the tensor's. His elements lie in a buffer, tightly
// packed.
#include "tensor.clh"

#define ENTER(name, type, read)                                                                                        \
    kernel void kernel_enter_##name(global const type* in, Target out, Shape out_shape) {                              \
        HERE;                                                                                                          \
        global const type* at = in + ((long)plane * out_shape.height + y) * out_shape.width + x;                       \
        store(out, out_shape, x, y, plane, read);                                                                      \
    }
#define LEAVE(name, type, write)                                                                                       \
    kernel void kernel_leave_##name(Source in, Shape in_shape, global type* out) {                                     \
        HERE;                                                                                                          \
        global type* at = out + ((long)plane * in_shape.height + y) * in_shape.width + x;                              \
        float one[LANES];                                                                                              \
        GLUE(vstore, LANES)(load(in, in_shape, x, y, plane), 0, one);                                                  \
        for (int i = 0; i < LANES && x + i < in_shape.width; ++i) write;                                               \
    }

#define BYTE(i) at[x + i < out_shape.width ? i : 0]
ENTER(uchar, uchar, EACH_LANE(Lanes, BYTE))
ENTER(float, float, READ_FLOATS(LANES, at))
ENTER(half, half, READ_HALVES(LANES, at))
LEAVE(uchar, uchar, at[i] = convert_uchar_sat_rtz(one[i]))
LEAVE(float, float, at[i] = one[i])
LEAVE(half, half, vstore_half(one[i], i, at))

// Channels that become square blocks of places, and back. The channels of a block are the outer part of the channel's
// number, or the inner one.
#include "tensor.clh"

INLINE int channel_in(int inner, int block, int part, int channel, int channels) {
    return inner ? channel * block * block + part : part * channels + channel;
}

kernel void kernel_depth2space(Source in, Shape in_shape, Target out, Shape out_shape, int block, int inner) {
    HERE;
    const int channel = plane % out_shape.channels, batch = plane / out_shape.channels;
    const int row = y / block, part = y % block * block, first = batch * in_shape.channels;
#define PART(j) channel_in(inner, block, part + (j), channel, out_shape.channels)
    if (block == 2) {
        const Lanes a = load(in, in_shape, x / 2, row, first + PART(0));
        const Lanes b = load(in, in_shape, x / 2, row, first + PART(1));
        Lanes mixed;
        mixed.even = a.lo;
        mixed.odd = b.lo;
        store(out, out_shape, x, y, plane, mixed);
        return;
    }
#define FROM_BLOCK(i) load1(in, in_shape, min(x + i, out_shape.width - 1) / block, row, first + PART((x + i) % block))
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, FROM_BLOCK));
}

kernel void kernel_space2depth(Source in, Shape in_shape, Target out, Shape out_shape, int block, int inner) {
    HERE;
    const int channel = plane % out_shape.channels, batch = plane / out_shape.channels;
    const int part = inner ? channel % (block * block) : channel / in_shape.channels;
    const int source = inner ? channel / (block * block) : channel % in_shape.channels;
    store(out, out_shape, x, y, plane,
          load_every(block, in, in_shape,
                     spot(in, in_shape, x * block + part % block, y * block + part / block,
                          batch * in_shape.channels + source)));
}

// Tensors of another height and width.
#include "tensor.clh"

kernel void kernel_resize_nearest(Source in, Shape in_shape, Target out, Shape out_shape, Scale scale, int rounds) {
    HERE;
    const float middle = rounds ? 0.5f : 0;
    const int row = min((int)(scale.height * y + middle), in_shape.height - 1);
#define NEAREST(i) load1(in, in_shape, min((int)(scale.width * (x + i) + middle), in_shape.width - 1), row, plane)
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, NEAREST));
}

// Twice as wide: columns beside each other share what they blend.
INLINE Lanes doubled_row(Source in, Shape in_shape, int x, int y, int plane, int half_pixel) {
    const Lanes middle = load(in, in_shape, x, y, plane);
    const LaneNumbers more = columns_there(1, in_shape, x + 1);
    const Lanes right = select(middle, load_spot(in, spot(in, in_shape, x + 1, y, plane)), more);
    Lanes result;
    if (half_pixel) {
        const LaneNumbers less = columns_there(1, in_shape, x - 1);
        const Lanes left = select(middle, load_there(less, 1, in, in_shape, spot(in, in_shape, x - 1, y, plane)), less);
        result.even = mix(left.lo, middle.lo, 0.75f);
        result.odd = mix(middle.lo, right.lo, 0.25f);
    } else {
        result.even = middle.lo;
        result.odd = mix(middle.lo, right.lo, 0.5f);
    }
    return result;
}

kernel void kernel_resize_bilinear(Source in, Shape in_shape, Target out, Shape out_shape, Scale scale,
                                   int half_pixel) {
    HERE;
    const float middle = half_pixel ? 0.5f : 0;
    const float row = scale.height * (y + middle) - middle;
    const int above = clamp((int)floor(row), 0, in_shape.height - 1);
    const int below = clamp((int)floor(row) + 1, 0, in_shape.height - 1);
    const float down = row - floor(row);
    if (scale.width == 0.5f) {
        store(out, out_shape, x, y, plane,
              mix(doubled_row(in, in_shape, x / 2, above, plane, half_pixel),
                  doubled_row(in, in_shape, x / 2, below, plane, half_pixel), (Lanes)down));
        return;
    }
    const Lanes column = scale.width * (GLUE(convert_float, LANES)(x + LANE_NUMBERS) + middle) - middle;
    const Lanes whole = floor(column);
    const LaneNumbers left = clamp(GLUE(convert_int, LANES)(whole), 0, in_shape.width - 1);
    const LaneNumbers right = clamp(GLUE(convert_int, LANES)(whole) + 1, 0, in_shape.width - 1);
    int lefts[LANES], rights[LANES];
    GLUE(vstore, LANES)(left, 0, lefts);
    GLUE(vstore, LANES)(right, 0, rights);
#define TOP_LEFT(i) load1(in, in_shape, lefts[i], above, plane)
#define TOP_RIGHT(i) load1(in, in_shape, rights[i], above, plane)
#define LOW_LEFT(i) load1(in, in_shape, lefts[i], below, plane)
#define LOW_RIGHT(i) load1(in, in_shape, rights[i], below, plane)
    const Lanes across = column - whole;
    const Lanes upper = mix(EACH_LANE(Lanes, TOP_LEFT), EACH_LANE(Lanes, TOP_RIGHT), across);
    const Lanes lower = mix(EACH_LANE(Lanes, LOW_LEFT), EACH_LANE(Lanes, LOW_RIGHT), across);
    store(out, out_shape, x, y, plane, mix(upper, lower, (Lanes)down));
}

kernel void kernel_upsample(Source in, Shape in_shape, Target out, Shape out_shape, int width, int height, int depth,
                            float factor) {
    HERE;
    const int from = plane / out_shape.depth * in_shape.depth + plane % out_shape.depth / depth;
    if (width == 2) {
        const Lanes v = load(in, in_shape, x / 2, y / height, from);
        Lanes doubled;
        doubled.even = v.lo;
        doubled.odd = v.lo;
        store(out, out_shape, x, y, plane, doubled * factor);
        return;
    }
#define REPEATED(i) load1(in, in_shape, min(x + i, out_shape.width - 1) / width, y / height, from)
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, REPEATED) * factor);
}

float position(Sampling how, float at, int size) {
    const float p = how.corners ? (at + 1) / 2 * (size - 1) : ((at + 1) * size - 1) / 2;
    return how.border ? clamp(p, 0.0f, size - 1.0f) : clamp(p, -2.0f, size + 1.0f);
}
INLINE float sample1(Source in, Shape shape, int x, int y, int z, int channel) {
    const bool there = x >= 0 && x < shape.width && y >= 0 && y < shape.height && z >= 0 && z < shape.depth;
    return there ? load1(in, shape, x, y, channel * shape.depth + z) : 0;
}
float sample(Sampling how, Source in, Shape shape, float x, float y, float z, int channel) {
    if (how.nearest) return sample1(in, shape, (int)rint(x), (int)rint(y), (int)rint(z), channel);
    const int left = (int)floor(x), top = (int)floor(y), front = (int)floor(z);
    float result = 0;
    for (int i = 0; i < 8; ++i) {
        const int dx = i & 1, dy = i >> 1 & 1, dz = i >> 2;
        const float weight =
            (dx ? x - left : 1 - x + left) * (dy ? y - top : 1 - y + top) * (dz ? z - front : 1 - z + front);
        if (weight > 0) result += weight * sample1(in, shape, left + dx, top + dy, front + dz, channel);
    }
    return result;
}

// The grid's channels are rows, its rows columns, and its columns the place.
kernel void kernel_grid_sample_4d(Source in, Shape in_shape, Source grid, Shape grid_shape, Target out, Shape out_shape,
                                  Sampling how) {
    HERE;
    const int first = plane / out_shape.channels * grid_shape.channels;
    float one[LANES];
    for (int i = 0; i < LANES; ++i) {
        const int at = min(x + i, out_shape.width - 1);
        one[i] = sample(how, in, in_shape, position(how, load1(grid, grid_shape, 0, at, first + y), in_shape.width),
                        position(how, load1(grid, grid_shape, 1, at, first + y), in_shape.height), 0, plane);
    }
#define TAKEN(i) one[i]
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, TAKEN));
}

kernel void kernel_grid_sample_5d(Source in, Shape in_shape, Source grid, Shape grid_shape, Target out, Shape out_shape,
                                  Sampling how) {
    HERE;
    const int channel = plane / out_shape.depth, z = plane % out_shape.depth;
    const int from = (channel / out_shape.channels * grid_shape.channels + z) * grid_shape.depth + y;
    float one[LANES];
    for (int i = 0; i < LANES; ++i) {
        const int at = min(x + i, out_shape.width - 1);
        one[i] = sample(how, in, in_shape, position(how, load1(grid, grid_shape, 0, at, from), in_shape.width),
                        position(how, load1(grid, grid_shape, 1, at, from), in_shape.height),
                        position(how, load1(grid, grid_shape, 2, at, from), in_shape.depth), channel);
    }
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, TAKEN));
}

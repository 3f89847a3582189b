// The plain merge: sums of demosaiced frames. Each frame adds WHOLE a pixel, which its weight shares out between what
// the flow finds in it and the reference.

#include "launch.h"
#include "number.clh"
#include "window.clh"

// Between four pixels.
typedef struct {
    int left, top;
    float2 part; // of the right and of the lower ones
} Place;

Place place_in(Shape shape, float2 at) {
    const int left = clamp((int)at.x, 0, shape.cols - 2), top = clamp((int)at.y, 0, shape.rows - 2);
    const Place place = {left, top, at - (float2)(left, top)};
    return place;
}

// A pixel has so many `values`.
float value_at(global const short* image, int pitch, int values, Place place) {
    global const short* from = image + place.top * pitch + place.left * values;
    return mix(mix((float)from[0], (float)from[values], place.part.x),
               mix((float)from[pitch], (float)from[pitch + values], place.part.x), place.part.y);
}

// The squared difference between the reference and the frame where the flow leads. What lies outside the frame matches
// nothing.
kernel void Knl_warp_diff_plain(global const short* frame, global const short* reference, Shape shape,
                                global const float* flow, Shape flow_shape, global int* difference) {
    const int x = get_global_id(0), y = get_global_id(1);
    const int at = y * shape.pitch + x;
    const Place place = place_in(shape, (float2)(x, y) + vload2(x, flow + y * flow_shape.pitch));
    const float apart = value_at(frame, shape.pitch, 1, place) - reference[at];
    const bool inside = all(place.part >= 0.0f) && all(place.part <= 1.0f);
    difference[at] = inside ? (int)(apart * apart + 0.5f) : 2047 * 2047;
}

// The sum of seven pixels of a row, the outermost ones repeated.
kernel void Knl_Box_7x7_step1_plain(global const int* difference, global int* sums, Shape shape) {
    const int x = get_global_id(0), row = get_global_id(1) * shape.pitch;
    int sum = 0;
    for (int k = x - 3; k <= x + 3; ++k) sum += difference[row + clamp(k, 0, shape.cols - 1)];
    sums[row + x] = sum;
}

// The share of the expected noise in it and in what was found over 7 x 7 pixels. Eight columns a work item.
kernel void Knl_Box_7x7_step2_plain(global const int* sums, global const float* noise, global short* weight,
                                    Shape shape) {
    const int x = get_global_id(0) * 8, y = get_global_id(1);
    const int at = y * shape.pitch + x;
    const float8 found = convert_float8(window_sum(sums, shape, x, y)) * (1.0f / 49.0f);
    const float8 expected = vload8(0, noise + at);
    vstore8(convert_short8(WHOLE * expected / (expected + found) + 0.5f), 0, weight + at);
}

// Starts the sums with the reference.
kernel void Knl_Fusion_1_plain(global const short* reference, global int* sums, Shape shape) {
    const int at = get_global_id(1) * shape.pitch + 3 * get_global_id(0);
    for (int i = at; i < at + 3; ++i) sums[i] = WHOLE * reference[i];
}

// Adds a frame. Flow and weight hold for 2 x 2 pixels each.
kernel void Knl_Fusion_25_plain(global const short* frame, global const short* reference, global int* sums, Shape shape,
                                global const float* flow, Shape flow_shape, global const short* weight,
                                Shape weight_shape) {
    const int x = get_global_id(0), y = get_global_id(1);
    const float2 move = 2.0f * vload2(x / 2, flow + y / 2 * flow_shape.pitch);
    const float2 last = (float2)(shape.cols - 1, shape.rows - 1);
    const Place place = place_in(shape, clamp((float2)(x, y) + move, 0.0f, last));
    const int share = weight[y / 2 * weight_shape.pitch + x / 2];
    const int at = y * shape.pitch + 3 * x;
    for (int i = 0; i < 3; ++i)
        sums[at + i] +=
            share * nearest(value_at(frame + i, shape.pitch, 3, place)) + (WHOLE - share) * reference[at + i];
}

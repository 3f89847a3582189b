// From the RAW frame to the small pictures that the alignment and the motion test look at.
#include "number.clh"
#include "vectors.clh"

// The lens-shading gains of every 2 x 2 cell, interpolated from a grid that spans the frame from edge to edge. A grid
// point holds one gain for each position of the cell; the map holds them in units of 1/1024. Weights and gains are cut
// to steps as in the correction of frames that are not merged here, so that both are equally bright.
kernel void Knl_lenshade(global const float* table, int tablecols, global short* lscbuf, int lscbuf_step, int cols,
                         int rows, float xmul, float ymul, int border_x, int border_y) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;

    const float column = fmax((x - border_x + 0.5f) * xmul, 0.0f);
    const float row = fmax((y - border_y + 0.5f) * ymul, 0.0f);
    const int left = column;
    const int top = row;
    const float part_x = 1.0f - (int)((left + 1 - column) * 256.0f) * (1.0f / 256.0f);
    const float part_y = 1.0f - (int)((top + 1 - row) * 256.0f) * (1.0f / 256.0f);
    global const float* above = table + top * tablecols + 4 * left;
    global const float* below = above + tablecols;
    const float4 upper = mix(vload4(0, above), vload4(1, above), part_x);
    const float4 lower = mix(vload4(0, below), vload4(1, below), part_x);
    const float4 gain = fmin(mix(upper, lower, part_y) * 1024.0f, 32767.0f);
    vstore4(convert_short4(gain), x, lscbuf + y * lscbuf_step);
}

// Brings one sample to the scale of all later stages: black is 0, white 16383, gains applied. Noise below black stays
// negative, or the mean of many frames would be too bright in the shadows. The sample is written back in place.
float normalise(global short* sample, float gain, float dark) {
    const float level = clamp((*sample - dark) * gain, -16383.0f, 16383.0f);
    *sample = nearest(level);
    return level;
}

// 0 to 2047.
short to_luminance(float level, float dmul) { return clamp(level * dmul, 0.0f, 2047.0f) + 0.5f; }

// One work item a cell.
kernel void Knl_Luminary(global short* restrict src, int src_step, global const short* restrict lscbuf, int lsc_step,
                         global short* restrict pDst, int dst_step, float dwb0, float dwb1, float dwb2, float dwb3,
                         float dmul, float dark) {
    const size_t x = get_global_id(0);
    const size_t y = get_global_id(1);
    global const short* shading = lscbuf + y * lsc_step + 4 * x;
    global short* cell = src + 2 * (y * src_step + x);
    const float sum = normalise(cell, dwb0 * shading[0] * (1.0f / 1024.0f), dark) +
                      normalise(cell + 1, dwb1 * shading[1] * (1.0f / 1024.0f), dark) +
                      normalise(cell + src_step, dwb2 * shading[2] * (1.0f / 1024.0f), dark) +
                      normalise(cell + src_step + 1, dwb3 * shading[3] * (1.0f / 1024.0f), dark);
    pDst[y * dst_step + x] = to_luminance(sum * 0.25f, dmul);
}

// Without a lens-shading map.
kernel void Knl_Luminary0(global short* restrict src, int src_step, global short* restrict pDst, int dst_step, int cols,
                          int rows, float dwb0, float dwb1, float dwb2, float dwb3, float dmul, float dark) {
    const size_t x = get_global_id(0);
    const size_t y = get_global_id(1);
    global short* cell = src + 2 * (y * src_step + x);
    const float sum = normalise(cell, dwb0, dark) + normalise(cell + 1, dwb1, dark) +
                      normalise(cell + src_step, dwb2, dark) + normalise(cell + src_step + 1, dwb3, dark);
    pDst[y * dst_step + x] = to_luminance(sum * 0.25f, dmul);
}

// Counts the brighter sample of each column alone, which shows coloured light better.
kernel void Knl_Luminary1(global short* restrict src, int src_step, global const short* restrict lscbuf, int lsc_step,
                          global short* restrict pDst, int dst_step, float dwb0, float dwb1, float dwb2, float dwb3,
                          float dmul, float dark) {
    const size_t x = get_global_id(0);
    const size_t y = get_global_id(1);
    global const short* shading = lscbuf + y * lsc_step + 4 * x;
    global short* cell = src + 2 * (y * src_step + x);
    const float first = fmax(normalise(cell, dwb0 * shading[0] * (1.0f / 1024.0f), dark),
                             normalise(cell + src_step, dwb2 * shading[2] * (1.0f / 1024.0f), dark));
    const float second = fmax(normalise(cell + 1, dwb1 * shading[1] * (1.0f / 1024.0f), dark),
                              normalise(cell + src_step + 1, dwb3 * shading[3] * (1.0f / 1024.0f), dark));
    pDst[y * dst_step + x] = to_luminance((first + second) * 0.5f, dmul);
}

// An 8-bit picture of the luminance through the BT.709 curve.
kernel void Knl_CalGrayImg(global const ushort* pSrc, int src_width, int src_height, int src_pitch, global uchar* pDst,
                           int dst_width, int dst_height, int dst_pitch, float ddiv, float a0, float b0, float c0,
                           float d0, float g0) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= dst_width || y >= dst_height) return;
    const float light = pSrc[y * src_pitch + x] * ddiv;
    const float curve = light < d0 ? c0 * light : a0 * power(light, g0) + b0;
    pDst[y * dst_pitch + x] = fmin(curve * 255.0f, 255.0f) + 0.5f;
}

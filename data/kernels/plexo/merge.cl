// The merge: each frame is moved onto the reference, compared with it, and added where both show the same thing.

#include "accumulator.clh"
#include "vectors.clh"
#include "way.clh"

// The sum of seven pixels of a row around each of four columns from `x` on, the outermost pixels repeated.
#define ROW_SUM(name, type)                                                                                            \
    int4 name(global const type* row, int x, int width) {                                                              \
        int4 sum = 0;                                                                                                  \
        if (x >= 3 && x + 7 <= width) {                                                                                \
            for (int k = -3; k <= 3; ++k) sum += convert_int4(vload4(0, row + x + k));                                 \
            return sum;                                                                                                \
        }                                                                                                              \
        for (int k = x - 3; k <= x + 3; ++k)                                                                           \
            sum += (int4)(row[clamp(k, 0, width - 1)], row[clamp(k + 1, 0, width - 1)],                                \
                          row[clamp(k + 2, 0, width - 1)], row[clamp(k + 3, 0, width - 1)]);                           \
        return sum;                                                                                                    \
    }
ROW_SUM(row_sum_short, short)
ROW_SUM(row_sum_int, int)

// Completes the 7 x 7 mean from row sums, for eight columns.
float8 window_mean(global const int* sums, int pitch, int x, int y, int rows) {
    int8 sum = 0;
    for (int k = y - 3; k <= y + 3; ++k) sum += vload8(0, sums + clamp(k, 0, rows - 1) * pitch + x);
    return convert_float8(sum) * (1.0f / 49.0f);
}

kernel void Knl_Box0_7x7_step1(global const short* pSrc, int src_step, global int* pDst, int dst_step, int cols,
                               int rows) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x < cols && y < rows) vstore4(row_sum_short(pSrc + y * src_step, x, cols), 0, pDst + y * dst_step + x);
}

// The variance that noise alone gives to the reference luminance, from its local mean.
kernel void Knl_Box0_7x7_step2(global const int* src, int src_step, global float* pDst, int dst_step, int cols,
                               int rows, float rawA, float rawB) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    vstore8(rawA * window_mean(src, src_step, x, y, rows) + rawB, 0, pDst + y * dst_step + x);
}

// How far beside an edge the flow may find it, squared, in pixels.
#define ASTRAY 0.05f

// The squared difference between the reference luminance and the frame's at the place where the flow found it. Beside
// edges that both show, it counts against what the flow's errors explain: one bright edge would outweigh all the noise
// around it, and nothing would be merged there.
kernel void Knl_warp_diff(global const short* restrict pimgSrcY, int lPitchSrcY, int lWidthSrc, int lHeightSrc,
                          global const float* restrict flow, int lPitchFlow, int hlimit, int wlimit, int shift,
                          float scale, global const short* restrict pimgSrcY0, global const float* restrict noise,
                          global int* restrict pimgOut, int lPitchOut, int lWidthDst, int lHeightDst) {
    const size_t column = get_global_id(0); // as size_t, compilers see that neighbours lie beside each other
    const int x = column;
    const int y = get_global_id(1);
    const size_t to = y * lPitchOut + column;

    global const float* move = flow + y * lPitchFlow + 2 * column;
    const float from_x = x + move[0] * scale;
    const float from_y = y + move[1] * scale;
    const int left = clamp((int)from_x, 0, lWidthSrc - 2);
    const int top = clamp((int)from_y, 0, lHeightSrc - 2);
    const float part_x = from_x - left;
    const float part_y = from_y - top;
    global const short* at = pimgSrcY + top * lPitchSrcY + left;
    const float upper = at[0] + (at[1] - at[0]) * part_x;
    const float lower = at[lPitchSrcY] + (at[lPitchSrcY + 1] - at[lPitchSrcY]) * part_x;
    global const short* own = pimgSrcY0 + to;
    const float apart = upper + (lower - upper) * part_y - own[0];
    const float across = at[1] - at[0], down = at[lPitchSrcY] - at[0];
    const float own_across = own[x + 1 < lWidthDst] - own[0],
                own_down = own[y + 1 < lHeightDst ? lPitchOut : 0] - own[0];
    const float edge = min(across * across + down * down, own_across * own_across + own_down * own_down);
    const float expected = noise[to];
    const float squared = apart * apart * expected / (expected + ASTRAY * edge);
    // What lies outside the frame matches nothing.
    const bool inside = part_x >= 0.0f && part_x <= 1.0f && part_y >= 0.0f && part_y <= 1.0f;
    pimgOut[to] = inside ? (int)(squared + 0.5f) : 2047 * 2047;
}

// The weight of the colours' squares beside those of the luminance.
#define COLOUR_SHARE 0.0008f
#define COLOUR_ASTRAY 1.0f // as above, for whole cells
#define SPREAD 2           // cells from the middle of five to the others

// Adds the difference in colour, which alone tells blue trousers from a floor that is as bright. Colour is noisy but
// changes slowly, so it is summed over five cells before it is squared, and once for 2 x 2 cells.
kernel void Knl_warp_diff_colour(global const short* restrict yuv, global const short* restrict yuv_ref, int yuv_pitch,
                                 global const float* restrict flow, int flow_pitch, global const float* restrict noise,
                                 global int* restrict difference, int pitch, int cols, int rows) {
    const size_t column = get_global_id(0) * 2;
    const int x = column;
    const int y = get_global_id(1) * 2;

    global const float* move = flow + y * flow_pitch + 2 * column;
    const int left = clamp((int)(x + move[0] + 0.5f), 0, cols - 1);
    const int top = clamp((int)(y + move[1] + 0.5f), 0, rows - 1);
    const bool room =
        min(min(x, y), min(left, top)) >= SPREAD && max(x, left) < cols - SPREAD && max(y, top) < rows - SPREAD;
    const int step = room ? SPREAD : 0;
    global const short* found = yuv + 2 * top * yuv_pitch + 6 * left + 1;
    global const short* own = yuv_ref + 2 * y * yuv_pitch + 6 * column + 1;
    const int further = 2 * step * yuv_pitch;
    const int2 found_middle = convert_int2(vload2(0, found)), own_middle = convert_int2(vload2(0, own));
    int2 apart = found_middle - own_middle;
    int2 found_least = found_middle, found_most = found_middle, own_least = own_middle, own_most = own_middle;
#pragma unroll
    for (int corner = 0; corner < 4; ++corner) {
        const int right = (corner & 1) * 2 - 1, down = (corner & 2) - 1;
        const int from = down * further + right * 6 * step;
        const int2 found_corner = convert_int2(vload2(0, found + from)),
                   own_corner = convert_int2(vload2(0, own + from));
        apart += found_corner - own_corner;
        found_least = min(found_least, found_corner), found_most = max(found_most, found_corner);
        own_least = min(own_least, own_corner), own_most = max(own_most, own_corner);
    }
    const float2 edge = convert_float2(min(found_most - found_least, own_most - own_least));
    const float2 colour = convert_float2(apart);
    const float expected = noise[y * pitch + column];
    const float squares =
        COLOUR_SHARE * dot(colour, colour) * expected / (expected + COLOUR_ASTRAY * COLOUR_SHARE * dot(edge, edge));
    global int* above = difference + y * pitch + column;
    global int* below = y + 1 < rows ? above + pitch : above;
    const int upper0 = above[0], upper1 = above[1], lower0 = below[0], lower1 = below[1];
    above[0] = min(upper0 + squares, 2047.0f * 2047.0f);
    above[1] = min(upper1 + squares, 2047.0f * 2047.0f);
    below[0] = min(lower0 + squares, 2047.0f * 2047.0f);
    below[1] = min(lower1 + squares, 2047.0f * 2047.0f);
}

// Cuts pieces out of an image, one below the other, each `margin` larger on all sides; `moved` takes them from where
// the flow found them.
kernel void Knl_cut_pieces(global const short* lum, int pitch, int cols, int rows, global const float* flow,
                           int flow_pitch, int moved, global const int* corners, int margin, global float* out,
                           int out_pitch, int side) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    const int piece = row / side;
    const int x = corners[2 * piece] - margin + column;
    const int y = corners[2 * piece + 1] - margin + row % side;
    const float2 move = moved ? vload2(x, flow + y * flow_pitch) : 0.0f;
    const float2 from = clamp((float2)(x, y) + move, 0.0f, (float2)(cols - 2, rows - 2));
    const int2 corner = convert_int2(from);
    const float2 part = from - convert_float2(corner);
    global const short* at = lum + corner.y * pitch + corner.x;
    out[row * out_pitch + column] =
        mix(mix((float)at[0], (float)at[1], part.x), mix((float)at[pitch], (float)at[pitch + 1], part.x), part.y);
}

// The reference's luminance as the hand would have blurred it. The way is as long as the frame's.
kernel void Knl_blur(global const short* restrict lum, global short* restrict blurred, int pitch, int cols, int rows,
                     float4 way) {
    const size_t column = get_global_id(0);
    const int x = column;
    const int y = get_global_id(1);
    const int reach = way_reach(way);
    float sum = 0.0f;
    for (int i = -reach; i <= reach; ++i) {
        const float2 at = way.xy * i;
        const int2 whole = convert_int2(floor(at));
        const float2 part = at - convert_float2(whole); // one of them is 0
        const int left = clamp(x + whole.x, 0, cols - 1), top = clamp(y + whole.y, 0, rows - 1);
        const int right = min(left + (part.x > 0.0f), cols - 1), bottom = min(top + (part.y > 0.0f), rows - 1);
        sum += way_share(way, i) *
               mix((float)lum[top * pitch + left], (float)lum[bottom * pitch + right], part.x + part.y);
    }
    blurred[y * pitch + column] = sum + 0.5f;
}

// What blur takes away, squared: row sums as above.
kernel void Knl_lost_7x7_step1(global const short* sharp, global const short* blurred, int pitch, global int* sums,
                               int cols, int rows) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    global const short* a = sharp + y * pitch;
    global const short* b = blurred + y * pitch;
    const bool inside = x >= 3 && x + 7 <= cols;
    int4 sum = 0;
    for (int k = x - 3; k <= x + 3; ++k) {
        const int4 at = clamp(k + (int4)(0, 1, 2, 3), 0, cols - 1);
        const int4 lost =
            inside ? convert_int4(vload4(0, a + k)) - convert_int4(vload4(0, b + k))
                   : (int4)(a[at.s0] - b[at.s0], a[at.s1] - b[at.s1], a[at.s2] - b[at.s2], a[at.s3] - b[at.s3]);
        sum += lost * lost;
    }
    vstore4(sum, 0, sums + y * pitch + x);
}

kernel void Knl_Box_7x7_step1(global const int* pSrc, int src_step, global int* pDst, int dst_step, int cols,
                              int rows) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x < cols && y < rows) vstore4(row_sum_int(pSrc + y * src_step, x, cols), 0, pDst + y * dst_step + x);
}

// Between the middles of the four nearest patches, which lie `stride` pixels apart from `first` on.
float between_patches(global const float* values, int ws, int hs, int stride, int first, int x, int y) {
    const float column = clamp((float)(x - first) / stride, 0.0f, ws - 1.0f);
    const float row = clamp((float)(y - first) / stride, 0.0f, hs - 1.0f);
    const int left = column, top = row;
    const int right = min(left + 1, ws - 1), bottom = min(top + 1, hs - 1);
    return mix(mix(values[top * ws + left], values[top * ws + right], column - left),
               mix(values[bottom * ws + left], values[bottom * ws + right], column - left), row - top);
}

// Eight pixels of a row from `x` on, the outermost repeated.
float8 pixels_from(global const short* row, int x, int cols) {
    if (x >= 0 && x + 8 <= cols) return convert_float8(vload8(0, row + x));
    const int8 at = clamp(x + (int8)(0, 1, 2, 3, 4, 5, 6, 7), 0, cols - 1);
    return (float8)(row[at.s0], row[at.s1], row[at.s2], row[at.s3], row[at.s4], row[at.s5], row[at.s6], row[at.s7]);
}

// How steep the reference is at each of eight pixels, squared.
float8 steepness(global const short* lum, int pitch, int x, int y, int cols, int rows) {
    global const short* row = lum + y * pitch;
    const float8 across = pixels_from(row, x + 1, cols) - pixels_from(row, x - 1, cols);
    const float8 down =
        pixels_from(lum + min(y + 1, rows - 1) * pitch, x, cols) - pixels_from(lum + max(y - 1, 0) * pitch, x, cols);
    return across * across + down * down;
}

#define OWN_EDGE 0.01f // of its steepness: what an edge itself would lose by being merged

// How much of the frame counts, 0 to 1024: all of it where the difference is noise, nothing where it is far more. The
// steep curve keeps faint ghosts out without a loss where nothing moves.
kernel void Knl_Box_7x7_step2(global const int* src, global const float* ref, global const short* lum, int src_step,
                              global short* pDst, int dst_step, int cols, int rows, global const float* trust, int ws,
                              int hs, int stride, int first) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    const float8 noise = vload8(0, ref + y * src_step + x);
    const float8 found = window_mean(src, src_step, x, y, rows) + OWN_EDGE * steepness(lum, src_step, x, y, cols, rows);
    const float8 excess = found / (2.5f * noise); // 1: counts half
    const float8 square = excess * excess;
    float4 left = 1024.0f, right = 1024.0f; // at most
    if (ws > 0) {
        left *= between_patches(trust, ws, hs, stride, first, x + 2, y);
        right *= between_patches(trust, ws, hs, stride, first, x + 6, y);
    }
    vstore8(convert_short8((float8)(left, right) / (1.0f + square * square) + 0.5f), 0, pDst + y * dst_step + x);
}

#define SURE 0.1f  // of the noise: less structure than this may be chance
#define CARE 10.0f // for structure against noise: 1 would leave the smallest error, but blur faint texture

// How much of the fine structure that the frame lacks may be taken from it all the same, 0 to 31 above the bits of the
// weight: where the reference shows none, what differs is noise. `left` is the part of the reference's noise among it.
kernel void Knl_lost_7x7_step2(global const int* sums, global const float* noise, int pitch, global ushort* weight,
                               int cols, int rows, float left) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    const float8 expected = vload8(0, noise + y * pitch + x) * left;
    const float8 structure = fmax(window_mean(sums, pitch, x, y, rows) / expected - 1.0f - SURE, 0.0f);
    const ushort8 smooth = convert_ushort8(31.0f / (1.0f + CARE * structure) + 0.5f);
    vstore8(vload8(0, weight + y * pitch + x) | (smooth << (ushort8)(11)), 0, weight + y * pitch + x);
}

// Starts the mean with the reference.
kernel void Knl_Fusion_1(global const short* pimgSrcYUV, int lPitchSrcYUV, global int* pimgOut, int lPitchOut,
                         int lWidthDst, int lHeightDst) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= lWidthDst || y >= lHeightDst) return;
    const int3 yuv = convert_int3(vload3(x, pimgSrcYUV + y * lPitchSrcYUV));
    vstore3(convert_ushort3(yuv * STEPS + ZERO), x, (global ushort*)pimgOut + y * lPitchOut);
}

// Y, U and V of the two pixels of one row, `part_x` to the right of where the pointer stands.
float8 place_row(global const short* yuv, float part_x) {
    const float8 here = convert_float8(vload8(0, yuv));
    const float8 next = convert_float8(vload8(0, yuv + 3));
    return here + (next - here) * part_x;
}

// Two cells beside each other, six values of each. The last four are of no use, as everywhere here.
float16 both(float8 left, float8 right) {
    return (float16)(left.s0, left.s1, left.s2, left.s3, left.s4, left.s5, right.s0, right.s1, right.s2, right.s3,
                     right.s4, right.s5, right.s4, right.s5, right.s6, right.s7);
}

// `change` is what a frame would add to the reference.
void add_row(global ushort* mean, float16 own, float16 change, int count) {
    const float part = 1.0f / count;
    float16 before = own * STEPS + ZERO;
    if (count > 2) before = convert_float16((ushort16)(vload8(0, mean), vload4(2, mean), vload4(2, mean)));
    const float16 level = before * (1.0f - part) + own * (STEPS * part) + change * (STEPS * part);
    // Beside lamps that clip, a blurred frame may ask for more than white.
    const ushort16 after = convert_ushort16(clamp(level + (ZERO * part + 0.5f), 0.0f, 65535.0f));
    vstore8(after.lo, 0, mean);
    vstore4(after.s89ab, 2, mean);
}

float16 four_pixels(global const short* yuv) {
    return convert_float16((short16)(vload8(0, yuv), vload4(2, yuv), vload4(2, yuv)));
}

// Two rows of the reference as the hand would have blurred them.
void blur_rows(global const short* reference, int pitch, int x, int y, int cols, int rows, float4 way, float16* upper,
               float16* lower) {
    const int reach = way_reach(way);
    *upper = *lower = 0.0f;
    for (int i = -reach; i <= reach; ++i) {
        const int2 at = convert_int2(floor(way.xy * i + 0.5f));
        const int top = clamp(y + at.y, 0, rows - 2), left = clamp(x + at.x, 0, max(cols - 4, x));
        global const short* from = reference + top * pitch + 3 * left;
        const float share = way_share(way, i);
        *upper += share * four_pixels(from);
        *lower += share * four_pixels(from + pitch);
    }
}

// The mean of each of two cells, at all its pixels.
float16 cell_means(float16 upper, float16 lower) {
    const float16 sum = (upper + lower) * 0.25f;
    const float16 beside = {sum.s345, sum.s012, sum.s9ab, sum.s678, sum.s9abc};
    return sum + beside;
}

// Brings one frame into the mean, which is one of `count` frames then: `weight` / 1024 of the frame where the flow
// found the pixel, the rest of the reference. The mean begins with the second frame. Flow and weight hold for a whole 2
// x 2 cell. A work item takes two cells of a row, whose end has room for both.
//
// A blurred frame is compared with a reference that is blurred alike, and so takes nothing from its fine structure; but
// where there is none, with the reference itself, whose noise it then takes away.
void merge_cells(global const short* pimgSrcYUV, int lPitchSrcYUV, int lWidth, int lHeight, global const float* flow,
                 int lPitchFlow, global const short* pimgSrcYUV0, int lPitchSrcYUV0, global const ushort* weight,
                 int lPitchweight, global int* pimgOut, int lPitchOut, int count, bool blurred, float4 way) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    const float4 from = (float4)(4 * x, 2 * y, 4 * x + 2, 2 * y) + 2.0f * vload4(x, flow + y * lPitchFlow);
    // A cell and its neighbours to the right and below, all inside the frame; else the reference stands alone.
    const int4 corner = clamp(convert_int4(from), 0, (int4)(lWidth - 4, lHeight - 3, lWidth - 4, lHeight - 3));
    const float4 between = from - convert_float4(corner);
    const float4 outside = fabs(between - 0.5f);
    const ushort2 packed = vload2(x, weight + y * lPitchweight);
    const float2 found = convert_float2(packed & (ushort2)(2047)) * (1.0f / 1024.0f);
    const float share0 = max(outside.s0, outside.s1) <= 0.5f ? found.s0 : 0.0f;
    const float share1 = max(outside.s2, outside.s3) <= 0.5f ? found.s1 : 0.0f;
    const float16 share = both(share0, share1);

    global const short* cell0 = pimgSrcYUV + corner.s1 * lPitchSrcYUV + 3 * corner.s0;
    global const short* cell1 = pimgSrcYUV + corner.s3 * lPitchSrcYUV + 3 * corner.s2;
    const float16 row0 = both(place_row(cell0, between.s0), place_row(cell1, between.s2));
    const float16 row1 = both(place_row(cell0 + lPitchSrcYUV, between.s0), place_row(cell1 + lPitchSrcYUV, between.s2));
    const float16 row2 =
        both(place_row(cell0 + 2 * lPitchSrcYUV, between.s0), place_row(cell1 + 2 * lPitchSrcYUV, between.s2));
    const float16 part_y = both(between.s1, between.s3);

    global const short* reference = pimgSrcYUV0 + 2 * y * lPitchSrcYUV0 + 12 * x;
    global ushort* mean = (global ushort*)pimgOut + 2 * y * lPitchOut + 12 * x;
    const float16 own0 = four_pixels(reference), own1 = four_pixels(reference + lPitchSrcYUV0);
    float16 change0 = row0 + (row1 - row0) * part_y - own0, change1 = row1 + (row2 - row1) * part_y - own1;
    if (blurred) {
        float16 blurred0, blurred1;
        blur_rows(pimgSrcYUV0, lPitchSrcYUV0, 4 * x, 2 * y, lWidth, lHeight, way, &blurred0, &blurred1);
        const float16 coarse = cell_means(change0 + own0 - blurred0, change1 + own1 - blurred1);
        const float2 smooth = convert_float2(packed >> (ushort2)(11)) * (1.0f / 31.0f);
        const float16 fine = both(smooth.s0, smooth.s1);
        change0 = mix(coarse, change0, fine);
        change1 = mix(coarse, change1, fine);
    }
    add_row(mean, own0, change0 * share, count);
    add_row(mean + lPitchOut, own1, change1 * share, count);
}

kernel void Knl_Fusion_25(global const short* pimgSrcYUV, int lPitchSrcYUV, int lWidth, int lHeight,
                          global const float* flow, int lPitchFlow, global const short* pimgSrcYUV0, int lPitchSrcYUV0,
                          global const ushort* weight, int lPitchweight, global int* pimgOut, int lPitchOut,
                          int count) {
    merge_cells(pimgSrcYUV, lPitchSrcYUV, lWidth, lHeight, flow, lPitchFlow, pimgSrcYUV0, lPitchSrcYUV0, weight,
                lPitchweight, pimgOut, lPitchOut, count, false, 0.0f);
}

kernel void Knl_Fusion_blurred(global const short* yuv, int yuv_pitch, int cols, int rows, global const float* flow,
                               int flow_pitch, global const short* reference, int reference_pitch,
                               global const ushort* weight, int weight_pitch, global int* mean, int mean_pitch,
                               int count, float4 way) {
    merge_cells(yuv, yuv_pitch, cols, rows, flow, flow_pitch, reference, reference_pitch, weight, weight_pitch, mean,
                mean_pitch, count, true, way);
}

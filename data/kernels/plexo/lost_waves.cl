// A mean of blurred frames has lost waves along the ways that the hand took. Where they stand out from the noise, they
// are given back from the reference.

#include "accumulator.clh"
#include "cell_waves.clh"
#include "launch.h"
#include "number.clh"
#include "vectors.clh"

float4 four(const float* values) { return (float4)(values[0], values[1], values[2], values[3]); }

// What the sensor sees at the four places of a cell: Y, U and V of its two pixels above, then below.
float4 colours_of(float8 upper, float8 lower, CellColours colours) {
    return (float4)(upper.s03, lower.s03) + four(colours.of_u) * (float4)(upper.s14, lower.s14) +
           four(colours.of_v) * (float4)(upper.s25, lower.s25);
}
float4 reference_cell(global const short* yuv, int pitch, CellColours colours) {
    global const short* below = yuv + pitch;
    return colours_of(convert_float8((short8)(vload4(0, yuv), vload2(2, yuv), 0, 0)),
                      convert_float8((short8)(vload4(0, below), vload2(2, below), 0, 0)), colours);
}
float4 mean_cell(global const ushort* yuv, int pitch, CellColours colours) {
    global const ushort* below = yuv + pitch;
    const float8 upper = convert_float8((ushort8)(vload4(0, yuv), vload2(2, yuv), 0, 0)) - ZERO;
    const float8 lower = convert_float8((ushort8)(vload4(0, below), vload2(2, below), 0, 0)) - ZERO;
    return colours_of(upper, lower, colours) * (1.0f / STEPS);
}

// Notes how much of a frame counts, 1024 for all of it, on top of those before. Eight cells a work item.
kernel void Knl_count(global const ushort* weight, global ushort* counted, Shape shape, int first) {
    const int at = get_global_id(1) * shape.pitch + 8 * get_global_id(0);
    const ushort8 own = vload8(0, weight + at);
    vstore8(first ? own : vload8(0, counted + at) + own, 0, counted + at);
}

#define ENOUGH 0.5f // of the other frames

// Cuts out patches that begin at `corners`: what the reference shows in each cell, then the mean of the `others`, which
// is NOT_SHOWN where too little of them counts. One work item a cell.
kernel void Knl_cut_cells(global const short* reference, global const ushort* mean, Shape yuv,
                          global const ushort* counted, Shape cells, int others, CellColours colours,
                          global const int* corners, global short* out) {
    const int i = get_global_id(0), patch = get_global_id(1);
    const int x = corners[2 * patch] + i % WAVE_PATCH, y = corners[2 * patch + 1] + i / WAVE_PATCH;
    const int from = 2 * y * yuv.pitch + 6 * x;
    const float4 own = reference_cell(reference + from, yuv.pitch, colours);
    const float4 all = mean_cell(mean + from, yuv.pitch, colours);
    const float count = counted[y * cells.pitch + x] * (1.0f / 1024.0f);
    const float4 rest = clamp(own + (all - own) * ((others + 1) / count), NOT_SHOWN + 1.0f, 32767.0f);
    const float8 both = (float8)(own, count < ENOUGH * others ? NOT_SHOWN : rest);
    vstore8(nearest8(both), patch * WAVE_PATCH * WAVE_PATCH + i, out);
}

#define CHANCE (float2)(1.2f, 1.5f) // of the noise: less may be noise
#define CARE 4.0f                  // how much worse lost detail is than noise

// How much of a wave is given back when `lost` of it is gone: of what the colours have in common, and of what sets them
// apart. Its neighbours tell of it too.
float2 given_back(local const float2 (*strengths)[WAVE_ROW + 2], float lost, int down, int column, float others) {
    float2 strength = 0.0f;
    for (int y = 0; y < 3; ++y) {
        local const float2* row = &strengths[down + y][column];
        strength += (y == 1 ? 2.0f : 1.0f) * (row[0] + 2.0f * row[1] + row[2]);
    }
    const int across = abs(column - HALF);
    const int constant_part = down < 2 && across < 2 ? (2 - down) * (2 - across) : 0; // which is no wave
    const int weights = (across == HALF - 1 ? 3 : 4) * (down == HALF - 1 ? 3 : 4) - constant_part;
    const float2 sure = CARE * fmax(strength / max(weights, 1) - CHANCE, 0.0f);
    return fmax(lost * sure - 1.0f / others, 0.0f) / (1.0f + sure);
}

// By the patch's own mean, and its place: lens shading is made up for by gain.
float4 noise_of(global const float4* noise, float4 level, float x, float y) {
    const int4 stop = clamp(convert_int4(log2(fmax(level, 1.0f))), 0, NOISE_STOPS - 1);
    const float4 variance = {noise[stop.s0].s0, noise[stop.s1].s1, noise[stop.s2].s2, noise[stop.s3].s3};
    return variance * (1.0f + 0.5f * (x * x + y * y));
}

#define FINE 4       // periods a patch, squared: slower waves don't tell the tint of fine structure
#define WHITE 300.0f // in all waves together, beside the noise: fainter structure is taken to be white

// What the colours show of a patch's structure, 1 where it is white, from what they show in each column of waves.
float4 colours_in(local const float4* sums) {
    float4 colours = WHITE;
    for (int i = 0; i < WAVE_PATCH; ++i) colours += sums[i];
    const float mean = 0.25f * dot(colours, 1.0f);
    return mean > 0.0f ? fmax(colours / mean, 0.2f) : 1.0f;
}

#define BACK_STEPS 2 // a level

short4 nearest4(float4 value) {
    return convert_short4(convert_int4(clamp(value, -32767.0f, 32767.0f) + 32768.5f) - 32768);
}

// Beyond the border the picture is mirrored.
int inside(int at, int count) { return clamp(at < 0 ? -1 - at : at < count ? at : 2 * count - 1 - at, 0, count - 1); }

// Finds what the reference shows of the waves that the others have lost, as much as they count. Patches that overlap
// belong to different launches, which add up. A patch has WAVE_PATCH work items: one for
// each column of its cells, or for each row.
kernel __attribute__((reqd_work_group_size(WAVE_PATCH * PATCHES_IN_GROUP, 1, 1))) void
Knl_find_lost(global const short* reference, Shape yuv, global const ushort* counted, Shape cells, int others,
              CellColours colours, WavePatches patches, global const float* shown, global const float4* noise,
              global short* back) {
    local float4 all_waves[PATCHES_IN_GROUP][WAVE_PATCH][WAVE_PATCH];
    local float4 all_sums[PATCHES_IN_GROUP][WAVE_PATCH];
    local float2 all_strengths[PATCHES_IN_GROUP][HALF + 2][WAVE_ROW + 2];
    local float2 all_kept[PATCHES_IN_GROUP][HALF][WAVE_ROW];
    const int own = get_local_id(0) / WAVE_PATCH, i = get_local_id(0) % WAVE_PATCH;
    local float4(*waves)[WAVE_PATCH] = all_waves[own];
    local float2(*strengths)[WAVE_ROW + 2] = all_strengths[own];
    const int patch = get_global_id(0) / WAVE_PATCH;
    const int left = patches.left + patch % patches.cols * WAVE_PATCH;
    const int top = patches.top + patch / patches.cols * WAVE_PATCH;

    float4 sum = 0.0f;
    const int column = inside(left + i, cells.cols);
    for (int y = 0; y < WAVE_PATCH; ++y) {
        const int row = inside(top + y, cells.rows);
        const float4 cell = reference_cell(reference + 2 * row * yuv.pitch + 6 * column, yuv.pitch, colours);
        waves[y][i] = cell;
        sum += window(y) * cell;
    }
    all_sums[own][i] = window(i) * sum;
    barrier(CLK_LOCAL_MEM_FENCE);

    // The mean would leak into the slow waves.
    float4 level = 0.0f;
    for (int x = 0; x < WAVE_PATCH; ++x) level += all_sums[own][x];
    level *= 1.0f / (WINDOW_SUM * WINDOW_SUM);
    Cells values;
    for (int y = 0; y < WAVE_PATCH; ++y) values[y] = waves[y][i] - level;
    to_waves(values);
    for (int y = 0; y < WAVE_PATCH; ++y) waves[y][i] = values[y];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int x = 0; x < WAVE_PATCH; ++x) values[x] = waves[i][x];
    to_waves(values);
    for (int x = 0; x < WAVE_PATCH; ++x) waves[i][x] = values[x];
    barrier(CLK_LOCAL_MEM_FENCE);

    const float4 clear = 4.0f / noise_of(noise, level, 2.0f * (left + HALF) / cells.cols - 1.0f,
                                         2.0f * (top + HALF) / cells.rows - 1.0f);
    float4 share = 0.0f;
    for (int down = 0; down < HALF; ++down)
        if (i > 0 && down * down + (i - HALF) * (i - HALF) >= FINE)
            share += product_of(fair_wave_at(waves, down, i - HALF), clear, down, i - HALF);
    all_sums[own][i] = share;
    barrier(CLK_LOCAL_MEM_FENCE);
    const Tint tint = tint_of(colours_in(all_sums[own]), clear);

    for (int down = 0; down < HALF; ++down) {
        const bool wave = i > 0 && down + abs(i - HALF) > 0;
        strengths[down + 1][i + 1] =
            wave ? strength_of(fair_wave_at(waves, down, i - HALF), clear, tint, down, i - HALF) : 0.0f;
    }
    // What runs down by -1 is what runs down by 1, seen from the other end. All else around them is empty.
    strengths[0][WAVE_ROW + 1 - i] = strengths[2][i + 1];
    strengths[0][1] = 0.0f;
    strengths[HALF + 1][i + 1] = 0.0f;
    if (i < HALF + 2) strengths[i][WAVE_ROW + 1] = 0.0f;
    barrier(CLK_LOCAL_MEM_FENCE);

    for (int down = 0; down < HALF; ++down)
        all_kept[own][down][i] =
            i > 0 ? given_back(strengths, 1.0f - shown[down * WAVE_ROW + i], down, i, others) : 0.0f;
    barrier(CLK_LOCAL_MEM_FENCE);
    if (i <= HALF)
        for (int down = 0; down <= HALF; ++down) weaken(waves, all_kept[own], tint, down, i);
    barrier(CLK_LOCAL_MEM_FENCE);

    for (int y = 0; y < WAVE_PATCH; ++y) values[y] = waves[y][i];
    from_waves(values);
    for (int y = 0; y < WAVE_PATCH; ++y) waves[y][i] = values[y];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int x = 0; x < WAVE_PATCH; ++x) values[x] = waves[i][x];
    from_waves(values);

    const int y = top + i;
    if (y < 0 || y >= cells.rows) return;
    const float scale = BACK_STEPS / (1024.0f * (others + 1));
    for (int x = max(-left, 0); x < min(WAVE_PATCH, cells.cols - left); ++x) {
        const int cell = y * cells.pitch + left + x;
        const float4 own_back = scale * counted[cell] * values[x];
        vstore4(nearest4(patches.first ? own_back : own_back + convert_float4(vload4(cell, back))), cell, back);
    }
}

// How much of what was found the mean lacks indeed: the product of the two, and the square of what was found. Where
// things moved, or stood still while all around them moved, the mean has lost more or less than elsewhere.
kernel void Knl_compare_lost(global const short* reference, global const ushort* mean, Shape yuv,
                             global const short* back, Shape cells, CellColours colours, global float* products) {
    const int x = get_global_id(0), y = get_global_id(1);
    const int from = 2 * y * yuv.pitch + 6 * x, cell = y * cells.pitch + x;
    const float4 lacks =
        reference_cell(reference + from, yuv.pitch, colours) - mean_cell(mean + from, yuv.pitch, colours);
    const float4 found = convert_float4(vload4(cell, back)) * (1.0f / BACK_STEPS);
    vstore2((float2)(dot(found, lacks), dot(found, found)), cell, products);
}

// Brings Y of a cell of the mean nearer to black or white, but not beyond.
void add_to_cell(global ushort* yuv, int pitch, float4 change) {
    const float4 before = {yuv[0], yuv[3], yuv[pitch], yuv[pitch + 3]};
    const ushort4 after = convert_ushort4(clamp(before + change + 0.5f, 0.0f, 65535.0f));
    yuv[0] = after.s0;
    yuv[3] = after.s1;
    yuv[pitch] = after.s2;
    yuv[pitch + 3] = after.s3;
}

#define IN_NOISE 1.3f // makes up for what noise takes from the product where structure is faint

// Gives the mean what it lacks.
kernel void Knl_add_lost(global const short* back, global const float* products, Shape cells, global ushort* mean,
                         Shape yuv) {
    const int x = get_global_id(0), y = get_global_id(1);
    float2 sums = 0.0f;
    for (int row = max(y - 1, 0); row <= min(y + 1, cells.rows - 1); ++row)
        for (int column = max(x - 1, 0); column <= min(x + 1, cells.cols - 1); ++column)
            sums += vload2(row * cells.pitch + column, products);
    const float share = clamp(IN_NOISE * sums.s0 / (sums.s1 + 1e-3f), 0.0f, 1.0f);
    const float4 found = convert_float4(vload4(y * cells.pitch + x, back)) * ((float)STEPS / BACK_STEPS);
    add_to_cell(mean + 2 * y * yuv.pitch + 6 * x, yuv.pitch, share * found);
}

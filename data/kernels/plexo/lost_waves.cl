// Finds what blur has taken from the mean in waves that stand out from the noise.

#include "cell_waves.clh"
#include "cells.clh"
#include "number.clh"

#define CHANCE 2.0f // of the noise: fainter structure would come back as little more than scratches
#define CARE 3.0f   // how much worse lost detail is than noise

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

// Beyond the border the picture is mirrored.
int inside(int at, int count) { return clamp(at < 0 ? -1 - at : at < count ? at : 2 * count - 1 - at, 0, count - 1); }

// The work items of a patch take it apart together, `i` being one of its columns or rows. `level` is left out: it would
// leak into the slow waves.
void take_apart(local float4 (*patch)[WAVE_PATCH], float4 level, int i) {
    Cells values;
    for (int y = 0; y < WAVE_PATCH; ++y) values[y] = patch[y][i] - level;
    to_waves(values);
    for (int y = 0; y < WAVE_PATCH; ++y) patch[y][i] = values[y];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int x = 0; x < WAVE_PATCH; ++x) values[x] = patch[i][x];
    to_waves(values);
    for (int x = 0; x < WAVE_PATCH; ++x) patch[i][x] = values[x];
    barrier(CLK_LOCAL_MEM_FENCE);
}

// And together again: `row` gets the cells of row `i`.
void put_together(local float4 (*waves)[WAVE_PATCH], int i, Cells row) {
    for (int y = 0; y < WAVE_PATCH; ++y) row[y] = waves[y][i];
    from_waves(row);
    for (int y = 0; y < WAVE_PATCH; ++y) waves[y][i] = row[y];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int x = 0; x < WAVE_PATCH; ++x) row[x] = waves[i][x];
    from_waves(row);
}

// What one column of waves shows of the patch's structure, beside the noise.
float4 products_in(local const float4 (*waves)[WAVE_PATCH], float4 clear, int column) {
    float4 sum = 0.0f;
    const int across = column - HALF;
    for (int down = 0; down < HALF; ++down)
        if (column > 0 && down * down + across * across >= FINE)
            sum += product_of(fair_wave_at(waves, down, across), clear, down, across);
    return sum;
}

// How strong the waves of a column are beside the noise.
void find_strengths(local const float4 (*waves)[WAVE_PATCH], float4 clear, Tint tint, int column,
                    local float2 (*strengths)[WAVE_ROW + 2]) {
    const int across = column - HALF;
    for (int down = 0; down < HALF; ++down) {
        const bool wave = column > 0 && down + abs(across) > 0;
        strengths[down + 1][column + 1] =
            wave ? strength_of(fair_wave_at(waves, down, across), clear, tint, down, across) : 0.0f;
    }
    // What runs down by -1 is what runs down by 1, seen from the other end. All else around them is empty.
    strengths[0][WAVE_ROW + 1 - column] = strengths[2][column + 1];
    strengths[0][1] = 0.0f;
    strengths[HALF + 1][column + 1] = 0.0f;
    if (column < HALF + 2) strengths[column][WAVE_ROW + 1] = 0.0f;
}

// Finds what the frames show of the waves that the mean has lost, as much as the other frames count. `shown` is
// what these show of each wave. Patches that overlap belong to different launches, which add up. A patch has WAVE_PATCH
// work items: one for each column of its cells, or for each row.
kernel __attribute__((reqd_work_group_size(WAVE_PATCH * PATCHES_IN_GROUP, 1, 1))) void
Knl_find_lost(global const short* reference, Shape reference_shape, global const ushort* counted, Shape cells,
              int others, WavePatches patches, global const float* shown, global const float4* noise,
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
        waves[y][i] = cell_at(reference, reference_shape, column, inside(top + y, cells.rows));
        sum += window(y) * waves[y][i];
    }
    all_sums[own][i] = window(i) * sum;
    barrier(CLK_LOCAL_MEM_FENCE);

    float4 level = 0.0f;
    for (int x = 0; x < WAVE_PATCH; ++x) level += all_sums[own][x];
    level *= 1.0f / (WINDOW_SUM * WINDOW_SUM);
    const float4 clear = 4.0f / noise_of(noise, level, 2.0f * (left + HALF) / cells.cols - 1.0f,
                                         2.0f * (top + HALF) / cells.rows - 1.0f);
    take_apart(waves, level, i);
    all_sums[own][i] = products_in(waves, clear, i);
    barrier(CLK_LOCAL_MEM_FENCE);
    const Tint tint = tint_of(colours_in(all_sums[own]), clear);

    find_strengths(waves, clear, tint, i, strengths);
    barrier(CLK_LOCAL_MEM_FENCE);

    for (int down = 0; down < HALF; ++down) {
        const float lost = 1.0f - shown[down * WAVE_ROW + i];
        all_kept[own][down][i] = i > 0 ? given_back(strengths, lost, down, i, others) : 0.0f;
    }
    barrier(CLK_LOCAL_MEM_FENCE);
    if (i <= HALF)
        for (int down = 0; down <= HALF; ++down) weaken(waves, all_kept[own], tint, down, i);
    barrier(CLK_LOCAL_MEM_FENCE);

    Cells values;
    put_together(waves, i, values);
    const int y = top + i;
    if (y < 0 || y >= cells.rows) return;
    const float scale = BACK_STEPS / (1024.0f * (others + 1));
    for (int x = max(-left, 0); x < min(WAVE_PATCH, cells.cols - left); ++x) {
        const int cell = y * cells.pitch + left + x;
        const float4 own_back = scale * counted[cell] * values[x];
        vstore4(nearest4(patches.first ? own_back : own_back + convert_float4(vload4(cell, back))), cell, back);
    }
}

// From the moves of patches to a field of moves.

// The move of every pixel: between the middles of the four nearest patches, those that fit this pixel well counting
// most. Here i1 has no border.
kernel void Knl_densification(global const float2* restrict S_ptr, global const uchar* restrict i0,
                              global const uchar* restrict i1, int w, int h, int p, int ws,
                              global float2* restrict U_ptr, int u_pitch, int patch_size, int patch_stride,
                              int patch_size_half, int border_size) {
    const size_t column = get_global_id(0); // as size_t, compilers see that neighbours lie beside each other
    const int x = column;
    const int y = get_global_id(1);

    const int hs = (h - patch_size) / patch_stride + 1;
    // Beyond the middles of the outermost patches the field goes on a little, where large patches keep it smooth.
    const float beyond = patch_size > 8 ? 0.35f : 0.0f;
    const float from_left = clamp((x + 0.5f - patch_size_half) / patch_stride, -beyond, ws - 1 + beyond);
    const float from_top = clamp((y + 0.5f - patch_size_half) / patch_stride, -beyond, hs - 1 + beyond);
    const int left = clamp((int)from_left, 0, max(ws - 2, 0)), top = clamp((int)from_top, 0, max(hs - 2, 0));
    const int right = min(left + 1, ws - 1), bottom = min(top + 1, hs - 1);
    const bool between = from_left >= 0.0f && from_top >= 0.0f && from_left <= ws - 1 && from_top <= hs - 1;

    const int here = i0[y * p + column];
    float sum_x = 0.0f, sum_y = 0.0f, weights = 0.0f;
#pragma unroll
    for (int corner = 0; corner < 4; ++corner) {
        const float share_x = (corner & 1) ? from_left - left : left + 1 - from_left;
        const float share_y = (corner & 2) ? from_top - top : top + 1 - from_top;
        global const float* move =
            (global const float*)S_ptr + 2 * (((corner & 2) ? bottom : top) * ws + ((corner & 1) ? right : left));
        const int there_x = clamp((int)(x + move[0] + 0.5f), 0, w - 1);
        const int there_y = clamp((int)(y + move[1] + 0.5f), 0, h - 1);
        const int difference = i1[there_y * p + there_x] - here;
        const int apart = max(difference, -difference);
        const float weight = share_x * share_y / (between ? max(2, apart) : 2);
        sum_x += weight * move[0];
        sum_y += weight * move[1];
        weights += weight;
    }
    global float* to = (global float*)U_ptr + y * u_pitch + 2 * column;
    to[0] = sum_x / weights;
    to[1] = sum_y / weights;
}

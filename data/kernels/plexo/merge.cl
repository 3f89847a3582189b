// The lens-shading gains, the noise statistic of the reference, and both ends of the accumulator.

// Four gains for every filter cell, interpolated between the points of the grid; 1024 = 1.0.
__kernel void Knl_lenshade(__global const float* table, int tablecols, __global short* lscbuf, int lscbuf_step, int cols,
                           int rows, float xmul, float ymul, int border_x, int border_y) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    const float column = max((x + border_x + 0.5f) * xmul, 0.0f);
    const float row = max((y + border_y + 0.5f) * ymul, 0.0f);
    const int c = (int)column;
    const int r = (int)row;
    const __global float* top = table + r * tablecols + 4 * c;
    const __global float* bottom = top + tablecols;
    const float4 upper = mix(vload4(0, top), vload4(1, top), column - c);
    const float4 lower = mix(vload4(0, bottom), vload4(1, bottom), column - c);
    vstore4(convert_short4_sat_rte(mix(upper, lower, row - r) * 1024.0f), 0, lscbuf + y * lscbuf_step + 4 * x);
}

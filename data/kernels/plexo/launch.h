// What the kernels share with those who launch them: the records of their arguments.
#ifndef NYXE_PLEXO_LAUNCH_H
#define NYXE_PLEXO_LAUNCH_H

#define FULL_RANGE 16383 // white in normalised samples, whose black is 0

// An image in a buffer: pixels in a row, rows, and elements from one row to the next.
typedef struct {
    int cols, rows, pitch;
} Shape;

// How samples become light, by position in the 2 x 2 cell.
typedef struct {
    float black[4];
    float gain[4];       // to 14 bits, with white balance
    float to_luminance;  // from 14 bits
    float cells_to_grid; // from columns of cells to those of the lens-shading grid
} Levels;

// A gray value of 8 bits for light from 0 to 1: a straight toe, then gain * light^exponent + offset.
typedef struct {
    float from_luminance;
    float toe, slope;
    float gain, exponent, offset;
} GrayCurve;

#define AREA 4 // cells across: the frames' light and colours are compared in such squares, too

#define WHOLE 1024 // what the plain merge adds to its sums for each frame

#define PPG_EDGE 3 // pixels at the edge, in which green is the cell's own

// Pixels that the interpolation along rows and columns leaves out at each edge.
#define DIRECTED_MARGIN 2

// Pixels of one image for each pixel of another.
typedef struct {
    float x, y;
} Ratio;

// Every `stride`th point from `first` on, in both directions.
typedef struct {
    int first, stride;
} Points;

// One pyramid level of the motion search. The patches are squares of the reference, `cols` in a row and `rows` of them,
// that begin every `stride` pixels. Whatever is stored for patches has rows of `cols`.
typedef struct {
    Shape reference;
    Shape frame; // inside a border that is never narrower than a patch
    int border;
    int cols, rows;
    int size, stride;
} Patches;

// How the squared differences around a patch grow with its move, in units of their noise: how steeply along x and y,
// and the steepness times the move that leaves the fewest.
typedef struct {
    float xx, xy, yy, x, y;
} Pull;

// The images that a merge compares.
typedef struct {
    Shape yuv;   // of full size, with three elements a pixel: the frame
    Shape cells; // of half that size, likewise: the reference's first pixel of each cell
    Shape lum;   // as large: luminance, noise, differences and weights
    Shape flow;  // as large, with two elements a pixel
} MergeShapes;

// The variance of the luminance as a function of its mean.
typedef struct {
    float by_light, always;
} NoiseModel;

// What the four places of a Bayer cell see of U and V, beside all of Y.
typedef struct {
    float of_u[4], of_v[4];
} CellColours;

#define WAVE_PATCH 16      // cells across
#define PATCHES_IN_GROUP 4 // of work items
#define NOISE_STOPS 15
#define BACK_STEPS 2 // a level of what is given back to the mean

// Patches that lie side by side, so many in a row, from this cell on.
typedef struct {
    int cols;
    int left, top;
    int first; // no launch has written before
} WavePatches;

#endif

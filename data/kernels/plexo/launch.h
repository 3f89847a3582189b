// What the kernels share with those who launch them: the records of their arguments.
#ifndef NYXE_PLEXO_LAUNCH_H
#define NYXE_PLEXO_LAUNCH_H

// An image in a buffer: pixels in a row, rows, and elements from one row to the next.
typedef struct {
    int cols, rows, pitch;
} Shape;

// The images that a merge compares and adds up.
typedef struct {
    Shape yuv;  // of full size, with three elements a pixel: the frame, the reference and the mean
    Shape lum;  // of half that size: luminance, noise, differences and weights
    Shape flow; // as large, with two elements a pixel
} MergeShapes;

// The variance of the luminance as a function of its mean.
typedef struct {
    float by_light, always;
} NoiseModel;

// Values for points that lie `stride` pixels apart from `first` on, in both directions. None when `cols` is 0.
typedef struct {
    int cols, rows, stride, first;
} Grid;

// The way of the hand while the shutter of a frame was open: straight, its middle at 0, in steps of one pixel along the
// axis that it follows more.
typedef struct {
    float step_x, step_y;
    float half_way; // in steps
    float whole;    // makes all shares one
} HandWay;

// Square pieces of an image, one below the other, each `margin` larger on all sides.
typedef struct {
    int side;
    int margin;
    int moved; // cut out where the flow found them
} Pieces;

#endif

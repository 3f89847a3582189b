// What the kernels share with those who launch them: the shapes of their work and the records of their arguments.
#ifndef NYXE_ENGINE_LAUNCH_H
#define NYXE_ENGINE_LAUNCH_H

// What a work item makes, beside its elements of a row.
#define PIECES(lanes) ((lanes) > 4 ? 8 : 1) // convolutions: pieces of a row one after the other
#define CONV_OUTPUTS 4
#define CONV_ROWS 4
#define DEPTHWISE_ROWS 4
#define DECONV_OUTPUTS(stride) ((stride) <= 2 ? 8 : 4)
#define MATMUL_ROWS 4
#define PRODUCT_BATCHES 4
#define PRODUCT_OUTPUTS 4
#define WINOGRAD_OUTPUTS 8
#define MOST_IN_GROUP 256

#define WEIGHT_TEXELS 1024 // in a row of weights that are an image, four elements each

// Planes are counted over depth, then channels, then batches.
typedef struct {
    int width, height, depth, channels, batches;
    int row, plane; // elements from one to the next, in buffers
} Shape;

// What layers do to their results at the end: those below zero are multiplied by their channel's slope, or become 0,
// and none goes above the bound.
enum ActivationKind { ACTIVATION_NONE, ACTIVATION_RELU, ACTIVATION_RELU6, ACTIVATION_SLOPES };
typedef struct {
    int kind;
    float bound;
} Activation;

typedef struct {
    int kernel_depth, kernel_height, kernel_width;
    int stride_depth, stride_height, stride_width;
    int dilation_depth, dilation_height, dilation_width;
    int front, top, left;
    int groups;
} Convolution;

typedef struct {
    int kernel_height, kernel_width, stride_height, dilation_height, dilation_width, top, left;
    int groups;
} Deconvolution;

typedef struct {
    int height, width, stride_height, stride_width, top, left;
    int average;
    int counted_bottom, counted_right; // where windows end when averages count what lies outside; 0 when they don't
    float border;                      // the value of what is counted there
} Window;

// The indexes of an element.
typedef struct {
    int n, c, h, w, d;
} Place;

typedef struct {
    float width, height; // input elements for each output element
} Scale;

typedef struct {
    int nearest; // the nearest element, else a blend of neighbours
    int border;  // the edges go on outside, else zeros stand there
    int corners; // -1 and 1 are the middles of the outer elements, else their outer edges
} Sampling;

typedef struct {
    int blue_first; // among the three channels
    int u_first;    // among the chroma pairs
} ColourOrder;

typedef struct {
    int width, height; // of the feature map
    float image_width, image_height;
    float step_width, step_height, offset;
    float variances[4];
    int smallest, largest, ratios; // how many of each
    int clipped;
} Priors;

// A tensor of the four planes of a Bayer frame. A cell is 2 x 2 samples; the first one begins at the first red sample.
typedef struct {
    int width, height; // of the frame, in samples
    int red_x, red_y;  // the first red sample
    int left, top;     // the tensor's first cell
} FrameTile;

// Past its right and lower edge a frame goes on mirrored for so many cells: a network that saw it end there would take
// the border for an edge in the picture.
#define MIRRORED_CELLS 16

// The cells that a tile writes along one side. The first and the last of them are shared with its neighbours.
typedef struct {
    int start, end, fade_in, fade_out;
} TileCells;

enum EltwiseMethod { ELTWISE_PRODUCT, ELTWISE_SUM, ELTWISE_MAXIMUM };
enum ReduceOperation { REDUCE_SUM, REDUCE_MAXIMUM, REDUCE_MINIMUM };
enum PaddingMode { PADDING_CONSTANT, PADDING_REFLECT, PADDING_SYMMETRIC, PADDING_REPLICATE };
enum MathFunction {
    MATH_ABS,
    MATH_SQRT,
    MATH_RSQRT,
    MATH_SQUARE,
    MATH_EXP,
    MATH_POWER,
    MATH_RECIPROCAL,
    MATH_LOG,
    MATH_SIN,
    MATH_COS,
    MATH_FLOOR,
    MATH_CEIL,
    MATH_ROUND
};

#endif

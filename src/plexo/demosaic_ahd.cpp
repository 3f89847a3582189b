// Adaptive homogeneity-directed demosaicing.
#include "plexo/demosaic.h"

namespace nyxe::plexo {
namespace {

// The margin is left out on both sides, and one item covers two columns. A plane 100 wide with a
// margin of 4 would take 46 items across.
constexpr WorkSize without_margin(const OclMem& plane) {
    return {(plane.cols - 2 * DIRECTED_MARGIN) / 2, plane.rows - 2 * DIRECTED_MARGIN};
}

// Fills the planes of both directions from the same input in one launch, so they start out from
// the same samples.
void Ocl_Merge(OclEnv& env, int pattern, const OclMem& input, const std::array<ColourPlanes, 2>& planes) {
    const auto& [across, down] = planes;
    env.launch("Knl_Merge2", "Ocl_Merge", {input.cols / 2, input.rows}, {8, 16}, input, shape_of(input), across.blue,
               across.green, across.red, down.blue, down.green, down.red, shape_of(across.blue), pattern);
}

// Of the second direction only green is passed: the two directions differ first in how green is
// interpolated. It has to run before fill_colours, which reads green.
void Ocl_InterGG(OclEnv& env, int pattern, const std::array<ColourPlanes, 2>& planes) {
    const auto& [across, down] = planes;
    env.launch("Knl_InterGG2", "Ocl_InterGG", without_margin(across.blue), {32, 8}, across.blue, across.green,
               across.red, down.green, shape_of(across.blue), pattern);
}

void fill_colours(OclEnv& env, const std::string& layout, const ColourPlanes& planes) {
    const WorkSize rows = without_margin(planes.green);
    // The width is already halved, so halving the height makes one item for each cell of 2 x 2
    // pixels.
    const WorkSize cells = {rows.x, rows.y / 2};
    env.launch("Knl_AHD_InterR" + layout, "Ocl_InterR", cells, {32, 1}, planes.red, planes.green,
               shape_of(planes.green));
    env.launch("Knl_AHD_InterB" + layout, "Ocl_InterB", cells, {32, 1}, planes.blue, planes.green,
               shape_of(planes.green));
}

// Ocl_CIElab or Ocl_CIEYuv.
void to_lab(OclEnv& env, bool yuv, const ColourPlanes& planes, const OclMem& lab) {
    // Program and kernel name must change together, while the arguments are the same for both
    // colour spaces.
    const OclMem& plane = planes.green;
    env.launch(yuv ? "Knl_CIEYuv" : "Knl_CIELab2", yuv ? "Ocl_CIEYuv" : "Ocl_CIElab", {plane.cols, plane.rows},
               {256, 1}, planes.blue, plane, planes.red, shape_of(plane), lab, shape_of(lab));
}

void Ocl_HomoMap(OclEnv& env, const AhdImages& images) {
    const OclMem& homo = images.homo[0];
    // The kernel reads the images and not the buffers that to_lab wrote, so they are brought up to
    // date before the launch.
    for (const OclMem& lab : images.lab) lab.update_image(env);
    env.launch("Knl_HomoMap", "Ocl_HomoMap", {homo.cols - 2, homo.rows - 2}, {32, 2}, images.lab[0].image(),
               images.lab[1].image(), homo, images.homo[1], shape_of(homo));
}

void Ocl_Box(OclEnv& env, const OclMem& homo, const OclMem& sums) {
    // One item covers four columns, rounded up: 10 columns take 3 items.
    env.launch("Knl_Box", "Ocl_Box", {(sums.cols + 3) / 4, sums.rows}, {16, 32}, homo, sums, shape_of(sums));
}

// Takes the box sums and the colours of both directions and leaves the result in the planes of
// direction 0, which makes those of direction 1 free for other use.
void Ocl_HO2BGR(OclEnv& env, const AhdImages& images) {
    const auto& [across, down] = images.planes;
    const OclMem& box = images.homoBox[0];
    env.launch("Knl_HO2BGR", "Ocl_HO2BGR", {(box.cols - 1) / 2, box.rows - 2}, {64, 2}, box, images.homoBox[1],
               across.blue, across.green, across.red, down.blue, down.green, down.red, shape_of(box));
}

// Ocl_MedianFilter0 to Ocl_MedianFilter2. `spare` is overwritten.
void take_specks_out(OclEnv& env, const ColourPlanes& planes, const ColourPlanes& spare) {
    const gpu::Shape shape = shape_of(planes.blue);
    const WorkSize quarters = {(shape.cols + 3) / 4, shape.rows};
    env.launch("Knl_MedianFilter0_1", "Ocl_MedianFilter0", quarters, {2, 32}, planes.blue, planes.green, planes.red,
               shape);
    // Blue and red go to the spare planes here and come back from them in the last step, so
    // neither launch has to read a plane that it is writing.
    env.launch("Knl_MedianFilter1_1", "Ocl_MedianFilter1", {shape.cols, shape.rows}, {2, 32}, planes.blue, planes.red,
               spare.blue, spare.red, shape);
    env.launch("Knl_MedianFilter2_1", "Ocl_MedianFilter2", quarters, {2, 32}, spare.blue, spare.red, planes.green,
               planes.blue, planes.red, shape);
}

} // namespace

AhdImages::AhdImages(OclEnv& env, const OclMem& green) {
    const int H = green.rows, W = green.cols;
    for (int direction = 0; direction < 2; ++direction) {
        const auto plane = [&] { return OclMem::OclMemCreate(env, H, W, Elem::kI16); };
        // Direction 0 takes the caller's green plane instead of a new one. Five planes are created
        // in all, two for the first direction and three for the second.
        planes[direction] = {plane(), direction == 0 ? green : plane(), plane()};
        lab[direction] = OclMem::create_with_image(env, H, W);
        homo[direction] = OclMem::OclMemCreate(env, H, W, Elem::kU8);
        homoBox[direction] = OclMem::OclMemCreate(env, H, W, Elem::kU8);
    }
}

void OclDemosaicAHD(OclEnv& env, const plexo_tuning& param, const OclMem& input, const AhdImages& images,
                    const AhdOptions& options) {
    const auto pattern = static_cast<int>(param.pattern);
    Ocl_Merge(env, pattern, input, images.planes);
    Ocl_InterGG(env, pattern, images.planes);
    // Both directions must be complete before the homogeneity maps, since that kernel takes the
    // colours of both.
    for (int direction = 0; direction < 2; ++direction) {
        fill_colours(env, cell_variant(param.pattern), images.planes[direction]);
        to_lab(env, options.yuv, images.planes[direction], images.lab[direction]);
    }
    Ocl_HomoMap(env, images);
    for (int direction = 0; direction < 2; ++direction) Ocl_Box(env, images.homo[direction], images.homoBox[direction]);
    Ocl_HO2BGR(env, images);
    // This must come last, because it overwrites blue and red of direction 1, which Ocl_HO2BGR
    // still needs.
    if (options.median) take_specks_out(env, images.planes[0], images.planes[1]);
}

} // namespace nyxe::plexo

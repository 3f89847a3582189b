/*
 * Makes new scenes from a given one, dimmed or cut to a smaller frame, or picks a drawn one by
 * name.
 */
#include "simulator/scene.h"

namespace nyxe::sim {

Scene Scene::dimmed(float factor) const {
    Scene scene = *this;
    for (cv::Mat& plane : scene.light) plane = cv::Mat(plane * factor); // a copy: the samples are shared
    // Wraps the old function, so dimming twice multiplies both factors.
    for (Mover& mover : scene.movers)
        mover.draw = [draw = mover.draw, factor](float time) {
            // The clone keeps the loop below from writing into samples that the function may still
            // hold.
            cv::Mat picture = draw(time).clone();
            picture.forEach<cv::Vec4f>([&](cv::Vec4f& pixel, const int*) {
                // The fourth channel is coverage, not light, and stays as it is.
                for (int colour = 0; colour < 3; ++colour) pixel[colour] *= factor;
            });
            return picture;
        };
    return scene;
}

Scene Scene::middle(int frame_width, int frame_height) const {
    // The planes stay whole, so the margin grows: 1128 columns leave 64 around a frame of 1000,
    // but 164 around one of 800. Positions count from the frame's corner and must shift with it.
    const cv::Point corner((width - frame_width) / 2, (height - frame_height) / 2);
    Scene scene = *this;
    scene.width = frame_width;
    scene.height = frame_height;
    for (Mover& mover : scene.movers) mover.position -= cv::Point2f(corner);
    for (__tag_rect& face : scene.faces)
        face = {face.left - corner.x, face.top - corner.y, face.right - corner.x, face.bottom - corner.y};
    return scene;
}

std::optional<Scene> drawn_scene(const std::string& name, int width, int height) {
    if (name == "street") return street_scene(width, height);
    if (name == "room") return room_scene(width, height);
    if (name == "portrait") return portrait_scene(width, height);
    if (name == "dusk") return dusk_scene(width, height);
    return std::nullopt;
}

} // namespace nyxe::sim

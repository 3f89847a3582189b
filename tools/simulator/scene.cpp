#include "simulator/scene.h"

namespace nyxe::sim {

Scene Scene::dimmed(float factor) const {
    Scene scene = *this;
    for (cv::Mat& plane : scene.light) plane = cv::Mat(plane * factor); // a copy: the samples are shared
    for (Mover& mover : scene.movers)
        mover.draw = [draw = mover.draw, factor](float time) {
            cv::Mat picture = draw(time).clone();
            picture.forEach<cv::Vec4f>([&](cv::Vec4f& pixel, const int*) {
                for (int colour = 0; colour < 3; ++colour) pixel[colour] *= factor;
            });
            return picture;
        };
    return scene;
}

} // namespace nyxe::sim

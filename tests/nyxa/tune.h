// What the library chooses for a capture.
#pragma once

#include <vector>

#include "nyxa/tuning/tuning.h"

namespace nyxe::test {

struct Scene {
    int mode = 530; // has no tuning of its own
    int state = 2;
    float gain = 100;
    std::uint32_t lux = 300;
    bool faces = false;
    float sensor_gain = 0; // 0: the total gain
    int scene_mode = 0;
    std::vector<float> ev = {0, 0, 0}; // darkest first
    Methods methods = {};
};

// Builds the capture that config_ny_param takes and returns the tuning chosen for it. The frames
// are copies of one another but for ev, so the length of scene.ev also decides how many there are.
inline CaptureTuning tune(const Scene& scene, user_param user = {}) {
    DSKMG_Param param;
    param.cameramode = scene.mode;
    param.camerastate = scene.state;
    param.scene_mode = scene.scene_mode;
    // The flag turns into a count of 1 or 0, so a scene here has at most one face.
    param.faceInfo.face_cnt = scene.faces;
    param.user_param = user;
    param.methods = scene.methods;
    _tag_RAWImage frame;
    frame.totalGain = scene.gain;
    frame.sensorGain = scene.sensor_gain != 0 ? scene.sensor_gain : scene.gain;
    frame.luxIndex = scene.lux;
    frame.shutter = 0.1f;
    std::vector<_tag_RAWImage> frames(scene.ev.size(), frame);
    for (std::size_t i = 0; i < frames.size(); ++i) frames[i].ev = scene.ev[i];
    return config_ny_param(param, frames);
}

} // namespace nyxe::test

/*
 * Brings the face rotations to degrees, has the people segmented in a single developed picture,
 * and then reads the face light through that mask.
 */
#include "nyxa/deghost/people.h"

#include "nyxa/deghost/daylight.h"
#include "nyxa/deghost/portrait_mask.h"

namespace nyxe {

namespace {

// Camera software may code the rotation as 1..4 in place of degrees.
int in_degrees(int rotation) { return rotation >= 1 && rotation <= 4 ? (rotation - 1) * 90 : rotation; }

} // namespace

People find_people(const std::vector<AlignedExposure>& exposures, const _tag_RAWImage& picture, const faceInfo& faces,
                   const effect_param& tuning) {
    People people;
    if (faces.face_cnt <= 0) return people;
    faceInfo upright = faces;
    // A code of 2 becomes 90: the mask is turned back only for exactly 90, 180 or 270.
    for (int i = 0; i < faces.face_cnt; ++i) upright.rotation[i] = in_degrees(faces.rotation[i]);
    // The reference lies last, so the exposure before it, at size() - 2, needs at least two.
    const bool from_darker = tuning.portrait_mode != 0 && exposures.size() > 1;
    get_portrait_mask(from_darker ? std::vector{move_colours(exposures[exposures.size() - 2])}
                                  : develop_by_day(picture),
                      upright, people.mask);
    people.any = true;
    people.light = calc_face_adrcgain(exposures.back().matched, upright, people.mask);
    return people;
}

} // namespace nyxe

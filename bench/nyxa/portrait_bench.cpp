// Finding the people of a 12-megapixel capture: the whole call, and what starting the network anew costs in it.
#include "base/log.h"
#include "nyxa/deghost/portrait_mask.h"
#include "partis/partis.h"
#include "timing.h"

int main() {
    using namespace nyxe;
    PRAX_qv::setLogLevel(0);
    cv::Mat thumb(768, 1024, CV_8UC3);
    cv::randu(thumb, 0, 60);
    const double copy = plain_copy(thumb);
    std::printf("%-28s %8.2f ms\n", "plain copy", copy);
    faceInfo faces;
    faces.face_cnt = 1;
    cv::Mat mask;
    report("portrait mask", thumb, copy, [&] { get_portrait_mask({thumb, thumb}, faces, mask); });
    report("start and stop alone", thumb, copy, [] {
        PARTIS_Engine* engine = nullptr;
        PARTIS_Init(nullptr, kPartisPortraitModel, &engine);
        PARTIS_Uninit(&engine);
    });
}

/*
 * Builds the client's records from a simulated capture, counts what the platform has lent out, and
 * sets system properties for a scope. A Shot owns the samples, output and faces that its record
 * points at.
 */
#include "fixture.h"

#include "android/android_test.h"
#include "cdsprpc/cdsprpc_test.h"
#include "ostrel/ostrel_test.h"
#include "qnnhtp/qnnhtp_test.h"

namespace nyxe::test {

Shot::Shot(const tools::Capture& capture) : capture_(capture) {
    const OvlxImage image = capture_.descriptor(0);
    // The pitch is in bytes and a sample takes two: a pitch of 1056 over 528 rows needs 528 * 528
    // samples.
    output_.resize(static_cast<std::size_t>(image.pitches[0] / 2 * image.height));
    client_.camera_mode = capture_.camera_mode;
    client_.width = image.width;
    client_.height = image.height;
    client_.format = image.pixelFormat;
    client_.pitch = image.pitches[0];
    client_.count = static_cast<std::int32_t>(capture_.frames.size());
}

// The pointers are set anew at each call and lead into this Shot, which must outlive the record
// and stay in place.
ClientCapture& Shot::client() {
    for (std::size_t i = 0; i < capture_.frames.size(); ++i) {
        tools::CapturedFrame& frame = capture_.frames[i];
        client_.frames[i] = {frame.samples.data(), &frame.info, frame.ev};
    }
    client_.output = output_.data();
    faces_ = {static_cast<std::int32_t>(capture_.faces.size()), capture_.faces.data(), capture_.face_rotation};
    client_.faces = &faces_;
    return client_;
}

Balance Balance::now() {
    return {platform::live_memory_blocks(),     platform::live_memory_managers(), platform::live_rpc_blocks(),
            platform::live_rpc_registrations(), platform::live_htp_processes(),   platform::live_htp_models()};
}

Property::Property(const char* name, const char* value) : name_(name) { platform::set_property(name, value); }
Property::~Property() { platform::set_property(name_, ""); }

} // namespace nyxe::test

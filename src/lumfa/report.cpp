#include "lumfa/report.h"

#include "android/android_system.h"

namespace nyxe::lumfa {

namespace {

template <class... Values> void print(const char* format, Values... values) {
    __android_log_print(kAndroidLogInfo, "lumfa::printf", format, values...);
}

void print_record(const md& record) {
    const auto number = [](const char* name, int value) { print("%16s = %d\n", name, value); };
    const auto real = [](const char* name, float value) { print("%16s = %f\n", name, static_cast<double>(value)); };
    number("verbose", static_cast<int>(record.verbose));
    number("spatial", static_cast<int>(record.spatial));
    number("tilesize", record.tilesize);
    number("stepmask", static_cast<int>(record.stepmask));
    real("csvar", record.csvar);
    number("blacklevel[0]", record.blacklevel[0]);
    number("whitelevel[0]", record.whitelevel[0]);
    print("%16s = %f, %f, %f\n", "wbbgr", static_cast<double>(record.wbbgr[0]), static_cast<double>(record.wbbgr[1]),
          static_cast<double>(record.wbbgr[2]));
    real("ispgain", record.ispgain);
    real("sensorgain", record.sensorgain);
    real("luxindex", record.luxindex);
    number("cameramode", record.cameramode);
    number("count", record.count);
    number("idxref", record.idxref);
    number("chktime", record.chktime);
    const OvlxImage& first = record.input[0];
    print("%16s = %dx%d, step %d, format %u\n", "input[0]", first.width, first.height, first.pitches[0],
          first.pixelFormat);
}

} // namespace

Report::Report(const md& record) : verbose_(record.verbose) {
    if ((verbose_ & kLumfaTellRecord) != 0) print_record(record);
}

void Report::end_stage(const char* name) {
    const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - start_;
    if ((verbose_ & kLumfaTellTimes) != 0) print("├─%d %9.3f %s\n", stage_, passed.count(), name);
    ++stage_;
}

} // namespace nyxe::lumfa

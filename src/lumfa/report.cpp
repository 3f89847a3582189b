/*
 * Prints a run's settings and step times to standard output, as the bits in the record's verbose
 * field ask. The record and the values found during a run hang on kLumfaTellRecord, the times on
 * kLumfaTellTimes, so either can be had alone.
 */
#include "lumfa/report.h"

#include "base/module_log.h"

namespace nyxe::lumfa {

namespace {

constexpr char kWithin[] = "│ │"; // the lines of a step

bool asked(const md& record) { return (record.verbose & kLumfaTellRecord) != 0; }

} // namespace

// The time runs from the construction of this object, not from the previous step, so a step's own
// cost is the difference between two lines. Without an indent nothing is printed, but the step
// still counts.
void StepTimes::end(const char* name) {
    const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - start_;
    if (indent_ != nullptr) printf("%s├─%d %9.3f %s\n", indent_, step_, passed.count(), name);
    ++step_;
}

// lumfa_run calls this before its check, so a rejected record is logged too, and idxref is still
// the caller's request rather than the frame chosen.
void tell_record(const md& record) {
    if (!asked(record)) return;
    const auto number = [](const char* name, std::int64_t value) {
        printf("%16s = %d\n", name, static_cast<int>(value));
    };
    const auto real = [](const char* name, float value) { printf("%16s = %f\n", name, static_cast<double>(value)); };
    const auto image = [](const char* name, const OvlxImage& shown) {
        printf("%16s = %dx%d, step %d, format %u\n", name, shown.width, shown.height, shown.pitches[0],
               shown.pixelFormat);
    };
    number("verbose", record.verbose);
    number("spatial", record.spatial);
    number("tilesize", record.tilesize);
    number("stepmask", record.stepmask);
    real("csvar", record.csvar);
    real("bdlarge", record.bdlarge);
    number("blacklevel[0]", record.blacklevel[0]);
    number("whitelevel[0]", record.whitelevel[0]);
    printf("%16s = %f, %f, %f\n", "wbbgr", static_cast<double>(record.wbbgr[0]), static_cast<double>(record.wbbgr[1]),
           static_cast<double>(record.wbbgr[2]));
    real("ispgain", record.ispgain);
    real("sensorgain", record.sensorgain);
    real("adrcgain", record.adrcgain);
    real("shutter", record.shutter);
    real("luxindex", record.luxindex);
    number("scenemode", record.scenemode);
    number("camerastate", record.camerastate);
    number("cameramode", record.cameramode);
    number("facecnt", record.facecnt);
    number("count", record.count);
    number("idxref", record.idxref);
    number("chktime", record.chktime);
    number("chkcount", record.chkcount);
    image("input[0]", record.input[0]);
    image("lsctable", record.lsctable);
}

void tell_gain(const md& record) {
    if (asked(record)) printf("%-40sispgain = %f\n", kWithin, static_cast<double>(record.ispgain));
}

// Right and bottom are exclusive: left 8 and right 3992 print a width of 3984.
void tell_crop(const md& record) {
    const __tag_rect& crop = record.croprect;
    if (asked(record))
        printf("%-40scroprect: %d×%d+%d+%d\n", kWithin, crop.right - crop.left, crop.bottom - crop.top, crop.left,
               crop.top);
}

// Silent for frame 0, where the result needs no move to the first input.
void tell_reference(const md& record) {
    if (asked(record) && record.idxref != 0) printf("%-40sidxref = %d\n", kWithin, record.idxref);
}

void tell_brightening(const md& record, double gain) {
    if (asked(record)) printf("%-40sdgain = %f\n", kWithin, gain);
}

} // namespace nyxe::lumfa

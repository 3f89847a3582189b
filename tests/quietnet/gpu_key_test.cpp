/*
 * Checks the key that quietnet::gpu_key builds from an OpenCL device and a product name, together
 * with how much it logs on the way. One table holds the inputs, the expected key and the expected
 * number of log lines. For each row the loop fills a new device, empties the log, asks for the key
 * and then counts what was logged.
 */
#include "quietnet/gpu_key.h"

#include <gtest/gtest.h>

#include "android/android_test.h"

using namespace nyxe;
using ocl::Vendor;

// Several models share a key: a Mali-G710 with driver v1.r38p1 gets the G77's,
// arm64_mali_g77_r38p1. What is not known is left out of the key and logged: a G720 keeps only
// arm64_r38p1 and costs one line, a G99 with driver "v9" keeps only arm64 and costs two.
TEST(GpuKey, NamesFamilyAndDriver) {
    const struct {
        Vendor vendor;
        const char *name, *driver, *product, *key;
        std::size_t lines; // in the log, about what is not known
    } cases[] = {
        {Vendor::kArm, "Mali-G77 r0p1", "3.0 v1.r32p1-01eac0", "", "arm64_mali_g77_r32p1", 0},
        {Vendor::kArm, "Mali-G710", "v1.r38p1", "", "arm64_mali_g77_r38p1", 0},
        {Vendor::kArm, "Mali-G71", "v1.r26p0", "", "arm64_mali_g71_r26p0", 0},
        {Vendor::kArm, "Mali-G57", "v1.r26p0", "", "arm64_mali_g77_r26p0", 0},
        {Vendor::kArm, "Mali-G76", "v1.r19p0", "MERLO-KT5", "arm64_mali_g76_merlo_kt5_r19p0", 0},
        {Vendor::kArm, "Mali-G76", "v1.r19p0", "MERLO-KT3", "arm64_mali_g76_r19p0", 0},
        {Vendor::kArm, "Mali-G99", "v9", "", "arm64", 2},
        {Vendor::kArm, "Mali-G715 r0p0", "v1.r38p1", "", "arm64_r38p1", 1},
        {Vendor::kArm, "Mali-G720", "v1.r38p1", "", "arm64_r38p1", 1},
        {Vendor::kQualcomm, "QUALCOMM Adreno(TM)", "Compiler E031 Adreno(TM) 740", "", "arm64_adreno_730", 0},
        {Vendor::kQualcomm, "QUALCOMM Adreno(TM)", "Compiler E031 Adreno(TM) 612", "", "arm64_adreno_640", 0},
        {Vendor::kQualcomm, "QUALCOMM Adreno(TM)", "Compiler E031 Adreno(TM) 505", "", "arm64_adreno_730", 1},
        {Vendor::kAmd, "gfx1040", "", "", "arm64_amd_gfx1040_3213", 0},
        {Vendor::kAmd, "gfx900", "", "", "arm64_amd_3213", 1},
        {Vendor::kUnknown, "Samsung Xclipse 920", "", "", "arm64_amd_gfx1040_3213", 0},
        {Vendor::kUnknown, "Samsung Xclipse 940", "", "", "arm64_amd", 1},
    };
    for (const auto& expected : cases) {
        ocl::Device device;
        device.vendor = expected.vendor;
        device.name = expected.name;
        device.driver = expected.driver;
        // Drops what earlier rows or tests logged, which the count below would otherwise include.
        platform::take_log();
        EXPECT_EQ(quietnet::gpu_key(device, expected.product), expected.key);
        EXPECT_EQ(platform::take_log().size(), expected.lines) << expected.key;
    }
}

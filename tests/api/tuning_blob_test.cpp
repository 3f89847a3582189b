#include "api/tuning_blob.h"

#include <algorithm>
#include <cstring>

#include <gtest/gtest.h>

#include "android/android_test.h"
#include "api/tuning_store.h"
#include "blob_writer.h"
#include "ostrel/ostrel_test.h"

using namespace nyxe;
using namespace nyxe::test;

TEST(TuningBlob, ReadsWhatTheToolWrites) {
    const std::vector<std::uint8_t> payload = table(960, 64);
    for (const BlobHeader& header :
         {BlobHeader{}, BlobHeader{.rows = 30}, BlobHeader{.key = 0}, BlobHeader{.extra_length = 17}}) {
        TuningTable loaded;
        ASSERT_EQ(load_bin_data(write_blob(payload, header), loaded), KEL_NYXE_OK);
        ASSERT_EQ(loaded.payload.size(), payload.size());
        EXPECT_EQ(std::memcmp(loaded.payload.data(), payload.data(), payload.size()), 0);
        EXPECT_EQ(param_table(loaded).body, loaded.payload.data() + 64);
        ASSERT_EQ(loaded.extra.size(), header.extra_length);
        EXPECT_EQ(std::ranges::count(loaded.extra, kExtraByte), header.extra_length);
    }
}

TEST(TuningBlob, RefusesWhatDoesNotFit) {
    const std::vector<std::uint8_t> good = write_blob(table(64));
    const auto changed = [&](std::size_t offset, std::uint32_t word) {
        std::vector<std::uint8_t> blob = good;
        std::memcpy(blob.data() + offset, &word, sizeof word);
        return blob;
    };
    std::vector<std::uint8_t> extra_outside = write_blob(table(64), {.extra_length = 17});
    ++extra_outside[80];
    std::vector<std::uint8_t> longer = good;
    longer.push_back(0);
    const std::vector<std::uint8_t> cases[] = {
        {good.begin(), good.begin() + 127},
        {good.begin(), good.end() - 1},
        longer,
        changed(0, 0),
        changed(4, 0x1000002),
        changed(8, 0x801),
        changed(76, 2),
        changed(88, 0xFFFFFFFF),
        changed(16, 0x40000001), // rows x pitch is 64 again in 32 bits
        changed(56, 0x80000000),
        write_blob(table(31)),
        extra_outside,
    };
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        TuningTable loaded;
        EXPECT_EQ(load_bin_data(cases[i], loaded), KEL_NYXE_ERR_INVALID_PARAM) << "case " << i;
        EXPECT_FALSE(loaded.payload);
    }
}

// A tool that scrambles the table in another way must not cost the camera its pictures.
TEST(TuningBlob, LeavesOutWhatAnotherToolHasScrambled) {
    for (const std::uint64_t body : {std::uint64_t{65}, ~std::uint64_t{0}}) { // behind the end
        TuningStore store;
        platform::take_log();
        EXPECT_EQ(store.set(write_blob(table(64, body))), KEL_NYXE_OK);
        EXPECT_EQ(platform::take_log().size(), 1u);
        EXPECT_EQ(store.param_table().body, nullptr);
    }
}

TEST(TuningStore, KeepsTheLastGoodTable) {
    TuningStore store;
    const auto last_byte_of_body = [&] { return store.param_table().body[31]; };
    ASSERT_EQ(store.set(write_blob(table(96, 40))), KEL_NYXE_OK);
    ASSERT_EQ(store.set(write_blob(table(64))), KEL_NYXE_OK);
    EXPECT_EQ(last_byte_of_body(), table(64).back());
    EXPECT_EQ(store.set(std::vector<std::uint8_t>(200)), KEL_NYXE_ERR_INVALID_PARAM);
    platform::memory_fault().arm(1);
    EXPECT_EQ(store.set(write_blob(table(96))), KEL_NYXE_ERR_NO_MEMORY);
    EXPECT_EQ(last_byte_of_body(), table(64).back());
}

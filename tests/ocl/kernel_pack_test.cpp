/*
 * Writes a pack of compiled kernels to a temporary file and checks that it loads unchanged for the
 * same device, and not at all for another driver or after damage. The fixture writes a new pack
 * before each of its tests and removes it afterwards, so a test may overwrite the file. The last
 * test loads the pack at pack_path() instead and needs a working OpenCL device.
 */
#include "ocl/kernel_pack.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include <unistd.h>

namespace {

using namespace nyxe::ocl;

class KernelPackTest : public testing::Test {
protected:
    void SetUp() override {
        // The process id keeps test processes that run side by side off each other's file.
        path = testing::TempDir() + "/kernels-" + std::to_string(getpid()) + ".pack";
        device.name = "device";
        device.driver = "driver";
        ASSERT_TRUE(KernelPack::write(path, device, programs));
    }
    void TearDown() override { std::filesystem::remove(path); }

    std::string read() const {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // The temporary stream closes at the end of the statement, so the bytes are in the file before
    // the next load.
    void write(const std::string& bytes) const { std::ofstream(path, std::ios::binary) << bytes; }

    std::string path;
    Device device;
    // The second program has nothing but a name, which covers fields of length zero.
    const std::vector<PackedProgram> programs = {{"a/one", "-D X=1", "first;second", {1, 2, 3}}, {"a/two", "", "", {}}};
};

TEST_F(KernelPackTest, ComesBackAsWritten) {
    const auto pack = KernelPack::load(path, device);
    ASSERT_NE(pack, nullptr);
    ASSERT_EQ(pack->programs().size(), programs.size());
    for (std::size_t i = 0; i < programs.size(); ++i) {
        EXPECT_EQ(pack->programs()[i].name, programs[i].name);
        EXPECT_EQ(pack->programs()[i].options, programs[i].options);
        EXPECT_EQ(pack->programs()[i].kernels, programs[i].kernels);
        EXPECT_EQ(pack->programs()[i].binary, programs[i].binary);
    }
}

TEST_F(KernelPackTest, IsRefusedWhenMissingForeignOrDamagedAnywhere) {
    EXPECT_EQ(KernelPack::load(path + ".absent", device), nullptr);
    EXPECT_EQ(KernelPack::load(testing::TempDir(), device), nullptr);
    Device other = device;
    other.driver = "next driver";
    EXPECT_EQ(KernelPack::load(path, other), nullptr);

    const std::string good = read();
    for (std::size_t i = 0; i < good.size(); ++i) {
        std::string damaged = good;
        // Flipping one bit is sure to change the byte, whatever it was.
        damaged[i] ^= 0x10;
        write(damaged);
        EXPECT_EQ(KernelPack::load(path, device), nullptr) << "byte " << i;
        // Lengths run from an empty file to one byte short.
        write(good.substr(0, i));
        EXPECT_EQ(KernelPack::load(path, device), nullptr) << "cut at " << i;
    }
}

// The pack that the build made fits the device that this process finds.
TEST(BuiltPack, FitsThisMachine) {
    const auto api = load_library();
    ASSERT_NE(api, nullptr);
    const Device device = choose_device(*api);
    ASSERT_TRUE(device);
    const auto pack = KernelPack::load(pack_path(), device);
    ASSERT_NE(pack, nullptr);
    EXPECT_FALSE(pack->programs().empty());
}

} // namespace

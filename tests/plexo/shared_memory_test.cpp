// The GPU works on the caller's memory in place. What lies beside that, or behind its own, belongs to somebody else.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include <sys/mman.h>
#include <unistd.h>

#include "opencl_probe.h"
#include "plexo/picture_taker.h"

namespace {

using namespace nyxe;

constexpr int kFrames = 3;

// Memory between two pages that nobody may touch, close to the one before it or to the one behind.
class FencedMemory {
public:
    FencedMemory(std::size_t bytes, bool at_end) : page_(static_cast<std::size_t>(sysconf(_SC_PAGESIZE))) {
        // Rounds up to whole pages, as protection works by the page. With pages of 4096 bytes, a
        // frame of 768 by 530 samples has 814080 bytes and takes 199 pages, 1024 bytes more than
        // it needs; at_end moves data up by those 1024, so that its last byte touches the fence.
        const std::size_t inside = (bytes + page_ - 1) / page_ * page_;
        size_ = inside + 2 * page_;
        start_ = static_cast<std::uint8_t*>(
            mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        // From here on the processor faults on touching either outer page.
        mprotect(start_, page_, PROT_NONE);
        mprotect(start_ + page_ + inside, page_, PROT_NONE);
        data = start_ + page_ + (at_end ? inside - bytes : 0);
    }
    ~FencedMemory() { munmap(start_, size_); }
    // A copy would unmap the same pages a second time.
    FencedMemory(const FencedMemory&) = delete;
    FencedMemory& operator=(const FencedMemory&) = delete;

    std::uint8_t* data;

private:
    std::size_t page_;
    std::size_t size_;
    std::uint8_t* start_;
};

// Fills fresh frames for each call, since working in place changes them, and returns the picture.
// in_place has a 1 for each frame whose memory is to be used directly.
std::vector<std::uint16_t> merge(plexo_param& plexo, int width, int height, std::array<int, kFrames> in_place,
                                 bool at_end) {
    const std::size_t samples = static_cast<std::size_t>(width) * height;
    std::vector<std::unique_ptr<FencedMemory>> frames;
    for (int i = 0; i < kFrames; ++i) {
        frames.push_back(std::make_unique<FencedMemory>(2 * samples, at_end));
        auto* out = reinterpret_cast<std::uint16_t*>(frames[i]->data);
        // Frame i shows the pattern shifted by i samples, so there is motion to follow. The
        // largest value is 910 + 5 * 529 + 1000 = 4555, well within 14 bits.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) *out++ = static_cast<std::uint16_t>((x + i) * 37 % 911 + 5 * y + 1000);
        plexo.inputImages[i] = {KEL_NYXE_RAW14, width, height, {frames[i]->data}, {2 * width}};
    }
    // plexo keeps a pointer to the taker, so each call sets its own before processing.
    PictureTaker taker;
    taker.listen(plexo);
    plexo.frameCount = kFrames;
    plexo.sensorGain = 1;
    std::ranges::copy(in_place, plexo.fds);
    EXPECT_EQ(plexo_process(&plexo), 0);
    EXPECT_EQ(taker.picture.size(), 3 * samples);
    return taker.picture;
}

TEST(SharedMemory, IsUsedInPlaceAndNothingBesideIt) {
    for (const auto& [demosaic, method] : {std::pair{0, Method::kBest}, {1, Method::kBest}, {0, Method::kPlain}}) {
        plexo_param plexo;
        ASSERT_EQ(plexo_initialize(&plexo, demosaic), 0);
        plexo.method = method;
        // Even widths that lie 0, 2, 6 and 14 samples beyond a round 768.
        for (const int width : {768, 770, 774, 782}) {
            const int height = 530;
            // The buffer guard is on only for the merge that copies its frames; the fences watch
            // over the caller's memory in the others.
            opencl_probe::guard_buffers(true);
            const std::vector<std::uint16_t> copied = merge(plexo, width, height, {0, 0, 0}, false);
            opencl_probe::guard_buffers(false);
            for (const bool at_end : {false, true})
                EXPECT_EQ(merge(plexo, width, height, {1, 1, 1}, at_end), copied) << demosaic << ' ' << width;
            // Copied and shared frames may be mixed within one burst without changing a sample.
            EXPECT_EQ(merge(plexo, width, height, {0, 1, 0}, false), copied) << demosaic << ' ' << width;
        }
        plexo_uninitialize(&plexo);
    }
}

} // namespace

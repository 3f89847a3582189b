// Statistics that the signal processor hands to a net on the GPU.
#include "engine/dsp/dsp_net.h"

#include <cmath>
#include <limits>

namespace nyxe::engine::testing {
namespace {

constexpr TensorForm kForm{{1, 1, 3, 4, 1}};

// An image of the exchange in memory of exactly its size.
class ExchangeImage {
public:
    // Word 11 of the 72 byte header is the runner type. Words 16 and 17 stay zero until `finish`
    // fills them in.
    explicit ExchangeImage(std::uint32_t runner_type) { words(72 / 4)[11] = runner_type; }

    // Elements, and two tensors of `record` words each, with their data at steps of 128.
    void entry(std::uint32_t elements, std::vector<std::uint32_t> record, const std::vector<std::uint8_t>& first,
               const std::vector<std::uint8_t>& second) {
        std::uint32_t tensors[2];
        for (int i = 0; i < 2; ++i) {
            const std::vector<std::uint8_t>& data = i == 0 ? first : second;
            bytes_.resize((bytes_.size() + 127) / 128 * 128);
            // Word 2 is the offset of the data in both kinds of record. `record` is a copy, and
            // the first tensor's has been written out before the second round changes this word.
            record[2] = size();
            bytes_.insert(bytes_.end(), data.begin(), data.end());
            bytes_.resize((bytes_.size() + 3) / 4 * 4);
            tensors[i] = size();
            std::copy(record.begin(), record.end(), words(record.size()));
        }
        // The entry's own offset goes into the table, so it has to be taken before the four words
        // are appended.
        entries_.push_back(size());
        std::copy_n(std::array{elements, 0u, tensors[0], tensors[1]}.begin(), 4, words(4));
    }

    // Ends the image with the table of entry offsets and copies it to a block aligned to 128, so
    // that data at steps of 128 have aligned addresses too. No spare byte follows the image, which
    // lets the address sanitizer notice a read past its end. The span lasts only as long as this
    // object, or until the next `finish`.
    std::span<std::uint8_t> finish() {
        const std::uint32_t table = size();
        std::copy(entries_.begin(), entries_.end(), words(entries_.size()));
        reinterpret_cast<std::uint32_t*>(bytes_.data())[16] = static_cast<std::uint32_t>(entries_.size());
        reinterpret_cast<std::uint32_t*>(bytes_.data())[17] = table;
        void* block = nullptr;
        EXPECT_EQ(posix_memalign(&block, 128, bytes_.size()), 0);
        block_.reset(static_cast<std::uint8_t*>(block));
        std::copy(bytes_.begin(), bytes_.end(), block_.get());
        return {block_.get(), bytes_.size()};
    }

private:
    struct Free {
        void operator()(std::uint8_t* block) const { std::free(block); }
    };

    std::uint32_t size() const { return static_cast<std::uint32_t>(bytes_.size()); }
    // Room for so many more, behind what is there.
    std::uint32_t* words(std::size_t count) {
        const std::size_t at = bytes_.size();
        bytes_.resize(at + count * 4);
        return reinterpret_cast<std::uint32_t*>(bytes_.data() + at);
    }

    std::vector<std::uint8_t> bytes_;
    std::vector<std::uint32_t> entries_;
    std::unique_ptr<std::uint8_t, Free> block_;
};

template <class T> std::vector<std::uint8_t> bytes_of(const std::vector<T>& values) {
    const auto* first = reinterpret_cast<const std::uint8_t*>(values.data());
    return {first, first + values.size() * sizeof(T)};
}

// A record of the signal processor's side: the type in word 12, the bits of the scale in 16, the
// zero point in 17. `ExchangeImage::entry` fills in word 2.
std::vector<std::uint32_t> source(std::uint32_t type, float scale, std::int32_t zero_point) {
    std::vector<std::uint32_t> record(18);
    record[12] = type;
    record[16] = std::bit_cast<std::uint32_t>(scale);
    record[17] = static_cast<std::uint32_t>(zero_point);
    return record;
}

// The GPU's record is shorter and has its type in word 4.
std::vector<std::uint32_t> target(std::uint32_t type) { return {0, 0, 0, 0, type}; }

// Gives each test a created net. The destructor removes the watcher first, since a test's lambda
// refers to locals of that test, and releases the net before it counts the live ones.
class SharedBuffer : public ::testing::Test {
protected:
    SharedBuffer() : net_(for_dsp(positive_parts(kForm))) { EXPECT_EQ(net_.create(), kNetOk); }
    ~SharedBuffer() override {
        platform::watch_remote_calls({});
        net_.release();
        EXPECT_EQ(platform::live_dsp_nets(), 0);
    }

    // The reply stays bound to the net, so that a test can go on with `import` alone.
    std::uint32_t exchange(std::span<std::uint8_t> reply, std::span<std::uint8_t> image) {
        EXPECT_EQ(net_->runner->bind_shared_record(*net_.get(), reply.data(), reply.size()), kNetOk);
        return import(image);
    }
    std::uint32_t import(std::span<std::uint8_t> image) {
        return net_->runner->import_shared_buffer(*net_.get(), image.data(), static_cast<std::uint32_t>(image.size()));
    }

    LoadedNet net_;
};

// 33 elements: a whole block and one that starts the next.
constexpr std::uint32_t kCount = 33;

// Positions in the second tensor hold their own number, plus one.
std::vector<std::uint8_t> numbered() {
    std::vector<float> values(64);
    for (std::size_t i = 0; i < 64; ++i) values[i] = static_cast<float>(i + 1);
    return bytes_of(values);
}

TEST_F(SharedBuffer, GivesStatisticsToTheGpusNet) {
    std::vector<std::uint16_t> samples(kCount);
    for (std::size_t i = 0; i < kCount; ++i) samples[i] = static_cast<std::uint16_t>(i * 300);
    ExchangeImage from(0), to(kRunnerOpenCl);
    const std::vector<std::uint8_t> floats(kCount * 4), halves(kCount * 2);
    from.entry(kCount, source(kF32, 1, 0), bytes_of(samples), numbered()); // not one of the types that it takes
    to.entry(kCount, target(kF32), floats, floats);
    from.entry(kCount, source(kU16, 0.5f, 100), bytes_of(samples), numbered());
    to.entry(kCount, target(kF32), floats, floats);
    from.entry(kCount, source(kU8, 0.5f, 3), bytes_of(samples), numbered());
    to.entry(kCount, target(kF16), halves, halves);
    const std::span<std::uint8_t> reply = from.finish(), image = to.finish();
    EXPECT_EQ(import(image), kNetUnsupported) << "before there is a buffer";
    ASSERT_EQ(exchange(reply, image), kNetOk);

    // Follows byte offsets, hence the divisions by 4: header word 17 to the table, the table to
    // the entry, the entry's third or fourth word to a record, and the record's word 2 to the
    // data.
    const auto data = [&](int entry, int tensor) {
        const auto* words = reinterpret_cast<const std::uint32_t*>(image.data());
        const std::uint32_t record = words[words[words[17] / 4 + entry] / 4 + 2 + tensor];
        return image.data() + words[record / 4 + 2];
    };
    EXPECT_EQ(reinterpret_cast<const float*>(data(0, 0))[5], 0.f);
    for (std::uint32_t i = 0; i < kCount; ++i) {
        // The second tensor comes in blocks of 32, with the even elements in the first half and
        // the odd ones in the second. Element 3 is at 1 + 16 = 17, where `numbered` put 18;
        // element 32 opens the next block and finds 33.
        const std::uint32_t place = i == 32 ? 33 : i / 2 + (i % 2) * 16 + 1;
        const float plain = (static_cast<float>(samples[i]) - 100) * 0.5f;
        // For kU8 the samples still have 16 bits, the lower eight of them a fraction: 300 counts
        // as 1.171875, and (1.171875 - 3) * 0.5 is -0.9140625.
        const float fraction = (static_cast<float>(samples[i]) / 256 - 3) * 0.5f;
        const float reciprocal = 1 / (0.5f * static_cast<float>(place));
        EXPECT_EQ(reinterpret_cast<const float*>(data(1, 0))[i], plain);
        EXPECT_EQ(reinterpret_cast<const float*>(data(1, 1))[i], reciprocal);
        EXPECT_EQ(reinterpret_cast<const Half*>(data(2, 0))[i], static_cast<Half>(fraction));
        EXPECT_EQ(reinterpret_cast<const Half*>(data(2, 1))[i], static_cast<Half>(reciprocal));
    }
}

TEST_F(SharedBuffer, RoundsToHalves) {
    // Reciprocals at the limits of a half: 70000 becomes infinity, but -65519 is still short of
    // the halfway point 65520 and rounds to -65504, 0xfbff. 2^-26 vanishes, 2^-24 is the smallest
    // half above zero, and a divisor of zero gives infinity.
    const std::vector<float> divisors = {1 / 70000.f, -1 / 65519.f, 0x1p26f, 0x1p24f, 0.f, NAN, -1 / 1.5f};
    std::vector<float> blocks(32, 1);
    for (std::size_t i = 0; i < divisors.size(); ++i) blocks[i / 2 + i % 2 * 16] = divisors[i];
    const auto count = static_cast<std::uint32_t>(divisors.size());
    ExchangeImage from(0), to(kRunnerOpenCl);
    from.entry(count, source(kU16, 1, 0), std::vector<std::uint8_t>(count * 2), bytes_of(blocks));
    to.entry(count, target(kF16), std::vector<std::uint8_t>(count * 2), std::vector<std::uint8_t>(count * 2));
    const std::span<std::uint8_t> reply = from.finish(), image = to.finish();
    ASSERT_EQ(exchange(reply, image), kNetOk);
    // The second tensor's data follow the first's at the next step of 128.
    const auto* halves = reinterpret_cast<const std::uint16_t*>(image.data() + 256);
    EXPECT_EQ(std::vector<std::uint16_t>(halves, halves + count),
              (std::vector<std::uint16_t>{0x7c00, 0xfbff, 0, 1, 0x7c00, 0x7fff, 0xbe00}));
}

TEST_F(SharedBuffer, TakesNothingThatDoesNotFit) {
    // Bytes of 1 make 16 bit samples of 0x0101 = 257, which scale 1 and zero point 0 leave as they
    // are.
    const std::vector<std::uint8_t> samples(kCount * 2, 1), floats(kCount * 4);
    ExchangeImage from(0), to(kRunnerOpenCl), cpu(kRunnerCpu), fewer(kRunnerOpenCl), other(kRunnerOpenCl);
    for (int i = 0; i < 2; ++i) {
        from.entry(kCount, source(kU16, 1, 0), samples, numbered());
        to.entry(kCount, target(kF32), floats, floats);
        cpu.entry(kCount, target(kF32), floats, floats);
        other.entry(kCount - i, target(kF32), floats, floats);
    }
    fewer.entry(kCount, target(kF32), floats, floats);
    const std::span<std::uint8_t> reply = from.finish(), image = to.finish(), last = other.finish();
    EXPECT_EQ(exchange(reply, cpu.finish()), kNetUnsupported);
    EXPECT_EQ(exchange(reply, fewer.finish()), kNetUnsupported);
    // Entries are converted in turn, so the second one, an element short, fails the import when
    // the first has already been written.
    EXPECT_EQ(exchange(reply, last), kNetInvalid);
    EXPECT_EQ(reinterpret_cast<const float*>(last.data() + 128)[0], 257.f) << "the first entry fitted";

    // Any wrong number in the reply, in front of the address sanitizer.
    int refused = 0;
    // Puts each wrong value at each word in turn. Some are no multiple of 4, some overflow once a
    // length is added, and the last is inside the reply with only four bytes left behind it. A
    // changed sample is still a sample, so not every import has to fail and the test only counts
    // refusals.
    for (std::size_t place = 0; place + 4 <= reply.size(); place += 4)
        for (const std::uint32_t wrong : {1u, 0x31u, 0x7fffffffu, 0x80000000u, 0xffffffffu, 0xffffff80u,
                                          static_cast<std::uint32_t>(reply.size() - 4)}) {
            platform::watch_remote_calls([&](std::uint32_t, RemoteBuffer* buffers) {
                std::memcpy(static_cast<std::uint8_t*>(buffers[3].data) + place, &wrong, sizeof wrong);
            });
            refused += import(image) != kNetOk;
        }
    EXPECT_GT(refused, 50);
}

} // namespace
} // namespace nyxe::engine::testing

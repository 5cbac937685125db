#include "Base/compress/CmpApi.h"
#include "Base/compress/CmpExpand.h"
#include "Base/compress/CmpHuff.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

using Bytes = std::vector<u8>;

static Bytes Pack(const Bytes& data, const Bytes& reference = {}) {
    Bytes packed(data.size() + 1, 0xEE);
    u32 size = 0;
    CmpCompress(packed.data(), &size, data.data(), u32(data.size()), reference.data(), u32(reference.size()), 0);
    EXPECT_EQ(packed.back(), 0xEE);
    packed.resize(size);
    return packed;
}
static bool Unpacks(const Bytes& packed, const Bytes& data, const Bytes& reference = {}) {
    Bytes out(data.size() + 1, 0xEE);
    bool good = CmpDecompress(out.data(), u32(data.size()), packed.data(), u32(packed.size()), reference.data(),
                              u32(reference.size()));
    EXPECT_EQ(out.back(), 0xEE);
    out.pop_back();
    return good && out == data;
}

// A stream written out as text of 0 and 1.
static Bytes Stream(const std::string& bits) {
    Bytes out((bits.size() + 31) / 32 * 4);
    for (size_t i = 0; i < bits.size(); ++i)
        if (bits[i] == '1')
            out[i / 32 * 4 + 3 - i % 32 / 8] |= u8(0x80 >> i % 8);
    return out;
}
static std::string Bits(u32 value, u32 count) {
    std::string bits;
    while (count-- > 0)
        bits += value >> count & 1 ? '1' : '0';
    return bits;
}
static std::string Repeat(const std::string& bits, u32 times) {
    std::string out;
    while (times-- > 0)
        out += bits;
    return out;
}
// A byte of a code table: a length, or several equal ones.
static std::string Lengths(u32 length, u32 repeats = 1) {
    CmpCode codes[256];
    CmpAssignCodes(CmpRunLengths, 256, codes);
    const CmpCode& code = codes[length + (repeats - 1) * 32];
    return Bits(code.bits, code.length);
}

static const std::string Plain = "00000010";
static const std::string OneUnit = "0000";

static bool Expands(const std::string& bits, Bytes& out) {
    Bytes packed = Stream(bits);
    return CmpExpand(out.data(), u32(out.size()), packed.data(), u32(packed.size()), nullptr, 0);
}

TEST(Compress, ReadsTheFormatAsWrittenDown) {
    // Codes of 8 bits for "f" and for a copy with the 8th length, one of 0 bits for distance 1.
    const std::string fAndCopy = Bits(264, 16) + "111" + Repeat("01000", 20) + "111" + Repeat("01000", 12) +
        Repeat("1001", 6) + Bits(1, 16) + "1001" + OneUnit + "11111111" + "11111110";
    struct { const char* what; std::string bits; Bytes out; } cases[] = {
        {"one symbol, free of charge", Plain + Bits(1, 16) + "1001" + Bits(0, 16) + OneUnit, Bytes(50, 0)},
        {"no lengths: the last symbol", Plain + Bits(3, 16) + "001001" + Bits(0, 16) + OneUnit, Bytes(50, 2)},
        {"a copy that repeats a byte", Plain + fAndCopy, Bytes(11, 'f')},
        {"copies shorter by one", "00000001" + fAndCopy, Bytes(10, 'f')},
        {"nothing at all", Plain, {}},
    };
    for (const auto& c : cases) {
        Bytes out(c.out.size());
        EXPECT_TRUE(Expands(c.bits, out)) << c.what;
        EXPECT_EQ(out, c.out) << c.what;
    }
}

TEST(Compress, RefusesWhatNoEncoderWrites) {
    const std::string zeros = Bits(1, 16) + "1001", none = Bits(0, 16);
    const std::string copyFirst = Bits(257, 16) + Lengths(8) + Repeat(Lengths(0, 8), 32);      // only copies of 3 bytes
    struct { const char* what; std::string bits; } cases[] = {
        {"unknown mode", "0010" + Repeat("0", 28)},
        {"too many symbols", Plain + Bits(286, 16) + Repeat(Lengths(0, 8), 35) + Lengths(0, 6) + none + OneUnit},
        {"too many distances", Plain + zeros + Bits(33, 16) + Repeat(Lengths(0, 8), 4) + Lengths(0) + OneUnit},
        {"lengths beyond the first symbol", Plain + Bits(3, 16) + Lengths(8, 4) + none + OneUnit},
        {"more codes than there are", Plain + Bits(3, 16) + Lengths(1, 3) + none + OneUnit},
        {"bits that stand for nothing", Plain + Bits(2, 16) + Lengths(8, 2) + none + OneUnit + "00000000"},
        {"long bits that stand for nothing", Plain + Bits(2, 16) + Lengths(14, 2) + none + OneUnit + Bits(0, 14)},
        {"a copy from before the start", Plain + copyFirst + zeros + OneUnit + "11111111"},
        {"a copy past the end", Plain + Bits(285, 16) + Lengths(1) + Repeat(Lengths(0, 8), 35) + Lengths(0, 3) + Lengths(1) + zeros +
                                    OneUnit + "10"},
        {"distance symbol 30", Plain + Bits(257, 16) + Lengths(1) + Repeat(Lengths(0, 8), 31) + Lengths(0, 7) + Lengths(1) +
                                   Bits(31, 16) + Lengths(8) + Lengths(0, 8) + Lengths(0, 8) + Lengths(0, 8) + Lengths(0, 6) + OneUnit +
                                   "1111" + "0" + "11111111"},
    };
    for (const auto& c : cases) {
        Bytes out(100);
        EXPECT_FALSE(Expands(c.bits, out)) << c.what;
    }

    LogReader* log = LogReaderCreate(false);
    u8 mode2[12] = {0, 0, 0, 0x20}, out[40];
    EXPECT_FALSE(CmpDecompress(out, 40, mode2, 12));
    EXPECT_FALSE(CmpDecompress(out, 11, mode2, 12));
    for (u32 i = 0; i < 2; ++i) {
        LogLevel level;
        EXPECT_EQ(StrToUtf8(LogReaderNext(log, &level)), "CmpDecompress(): corrupt data");
        EXPECT_EQ(level, LOG_ERROR);
    }
    LogReaderDestroy(log);
}

// What archives hold: text, pictures, geometry, runs, noise.
static std::vector<Bytes> Samples() {
    std::mt19937 random(7);
    std::vector<Bytes> samples(5);
    static const char* const words[] = {"the ", "client ",  "of ",   "a ",     "role",
                                        "-",    "playing ", "game ", "keeps ", "\n"};
    while (samples[0].size() < 200000)
        for (const char* c = words[random() % 10]; *c; ++c)
            samples[0].push_back(u8(*c));
    for (u32 i = 0; i < 150000; ++i)
        samples[1].push_back(i % 4 == 3 ? 255 : u8(i / 4 % 200 + i / 800 + random() % 3));
    for (u32 i = 0; i < 30000; ++i) {
        f32 value = f32(i % 300) * 0.25f;
        u8 bytes[4];
        std::memcpy(bytes, &value, 4);
        samples[2].insert(samples[2].end(), bytes, bytes + 4);
    }
    for (u32 i = 0; i < 400; ++i) {
        const u8 value = u8(random() % 3);
        samples[3].insert(samples[3].end(), random() % 1000, value);
    }
    for (u32 i = 0; i < 70000; ++i)
        samples[4].push_back(u8(random()));
    return samples;
}

TEST(Compress, GivesBackWhatItPacked) {
    for (const Bytes& sample : Samples()) {
        for (size_t size : {sample.size(), size_t(5000), size_t(20), size_t(6), size_t(3), size_t(0)}) {
            Bytes data(sample.begin(), sample.begin() + std::ptrdiff_t(size));
            EXPECT_TRUE(Unpacks(Pack(data), data)) << size;

            // A newer version: something inserted, something changed, something moved.
            Bytes newer = data;
            if (size >= 5000) {
                newer.insert(newer.begin() + 1000, data.begin() + 3000, data.begin() + 3500);
                newer[4000] ^= 1;
                std::rotate(newer.begin(), newer.begin() + 2000, newer.end());
            }
            Bytes patch = Pack(newer, data);
            EXPECT_TRUE(Unpacks(patch, newer, data)) << size;
        }
    }
}

// Archives of the same content are equal byte for byte, on every machine and in every build.
TEST(Compress, WritesTheSameBytesForEver) {
    u32 crc = 0;
    for (const Bytes& sample : Samples()) {
        Bytes packed = Pack(sample), patch = Pack(sample, Bytes(sample.rbegin(), sample.rend()));
        crc = Crc32(crc, packed.data(), packed.size());
        crc = Crc32(crc, patch.data(), patch.size());
    }
    EXPECT_EQ(crc, 2564247385u);
}

TEST(Compress, KeepsDataThatDoesNotShrinkAsItIs) {
    Bytes noise = Samples()[4], changed = noise;
    EXPECT_EQ(Pack(noise), noise);
    changed[30000] ^= 1;
    EXPECT_LT(Pack(changed, noise).size(), noise.size() / 100);
    EXPECT_EQ(Pack({1, 1, 1}), Bytes({1, 1, 1}));
    EXPECT_EQ(Pack({}), Bytes());
}

TEST(Compress, UsesReferenceDataOfSimilarSizeOnly) {
    Bytes data(300, 'x');
    struct { u32 referenceSize, mode; } cases[] = {{0, 0}, {100, 0}, {149, 0}, {150, 1}, {600, 1}, {601, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(Pack(data, Bytes(c.referenceSize, 'y'))[3] >> 4, c.mode) << c.referenceSize;
}

TEST(Compress, CodeLengthsStayWithinTheLimit) {
    // Each symbol as frequent as all rarer ones together: the deepest tree there is.
    u32 frequencies[46];
    u8 lengths[46];
    for (u32 i = 0; i < 46; ++i)
        frequencies[i] = i < 2 ? 1 : frequencies[i - 1] + frequencies[i - 2];
    ASSERT_EQ(CmpBuildLengths(frequencies, 46, lengths), 46u);
    f64 space = 0;
    for (u8 length : lengths) {
        EXPECT_TRUE(length > 0 && length <= CmpMaxCodeLength);
        space += std::ldexp(1.0, -length);
    }
    EXPECT_EQ(space, 1.0);
}

TEST(CompressDeathTest, MisuseEndsTheProgram) {
    u8 data[100] = {};
    u32 size;
    EXPECT_EXIT(CmpCompress(data, &size, data + 50, 60, nullptr, 0, 0), testing::ExitedWithCode(1), "Overlap");
    EXPECT_EXIT(CmpCompress(data, &size, data + 50, 50, nullptr, 0, 1), testing::ExitedWithCode(1), "flags == 0");
}

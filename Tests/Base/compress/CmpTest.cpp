/*
 * The tests compress and expand data with and without reference data, and feed the expander with
 * streams written bit by bit. Compress and DecompressesTo wrap the public calls and watch a guard
 * byte behind each output buffer. MakeStream, ToBits, Repeat and CodeLengths build streams from
 * text: a header, a code table for bytes and copies, a code table for distances, the block size,
 * and then the coded data. MakeSamples supplies the same input on every run, on which the checksum
 * of the output depends.
 */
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

// The output may be as large as the input but not larger, so the buffer has just one more byte.
// That byte must keep its value 0xEE.
static Bytes Compress(const Bytes& data, const Bytes& reference = {}) {
    Bytes compressed(data.size() + 1, 0xEE);
    u32 size = 0;
    CmpCompress(compressed.data(), &size, data.data(), u32(data.size()), reference.data(), u32(reference.size()), 0);
    EXPECT_EQ(compressed.back(), 0xEE);
    compressed.resize(size);
    return compressed;
}
static bool DecompressesTo(const Bytes& compressed, const Bytes& data, const Bytes& reference = {}) {
    Bytes decompressed(data.size() + 1, 0xEE);
    bool isValid = CmpDecompress(decompressed.data(), u32(data.size()), compressed.data(), u32(compressed.size()),
                                 reference.data(), u32(reference.size()));
    EXPECT_EQ(decompressed.back(), 0xEE);
    decompressed.pop_back();
    return isValid && decompressed == data;
}

// Converts a stream from text that consists of 0 and 1.
static Bytes MakeStream(const std::string& bits) {
    Bytes stream((bits.size() + 31) / 32 * 4);
    for (size_t i = 0; i < bits.size(); ++i)
        if (bits[i] == '1')
            stream[i / 32 * 4 + 3 - i % 32 / 8] |= u8(0x80 >> i % 8);
    return stream;
}
// The highest bit comes first: ToBits(5, 4) is "0101". Bits of the value above count are dropped.
static std::string ToBits(u32 value, u32 count) {
    std::string bits;
    while (count-- > 0)
        bits += value >> count & 1 ? '1' : '0';
    return bits;
}
static std::string Repeat(const std::string& bits, u32 times) {
    std::string result;
    while (times-- > 0)
        result += bits;
    return result;
}
// Returns the bits of a byte in a code table: one code length, or several equal ones in a row.
static std::string CodeLengths(u32 length, u32 repeats = 1) {
    CmpCode codes[256];
    CmpAssignCodes(CmpRunLengths, 256, codes);
    const CmpCode& code = codes[length + (repeats - 1) * 32];
    return ToBits(code.bits, code.length);
}

// The first fields of a stream without reference data, in which copies have at least 3 bytes.
static const std::string Header = "00000010";
// The field for the number of symbols in a block, with the smallest value.
static const std::string BlockSize = "0000";
// Code tables without symbols, and with one symbol that has a code of 0 bits.
static const std::string NoSymbols = ToBits(0, 16);
static const std::string OneSymbol = ToBits(1, 16) + "1001";

static bool Expand(const std::string& bits, Bytes& output) {
    Bytes stream = MakeStream(bits);
    return CmpExpand(output.data(), u32(output.size()), stream.data(), u32(stream.size()), nullptr, 0);
}

TEST(Compress, DecompressesHandWrittenStreams) {
    // Codes of 8 bits for "f" and for a copy of 10 bytes. The only distance is 1. The data is "f" and a copy.
    const std::string length8 = "111", length0 = "1001", eightTimesLength0 = "01000";
    const std::string copyOfF = ToBits(264, 16) + length8 + Repeat(eightTimesLength0, 20) + length8 +
        Repeat(eightTimesLength0, 12) + Repeat(length0, 6) + OneSymbol + BlockSize + "11111111" + "11111110";
    // If no symbol in a table has a code, the last one is meant and takes no bits from the stream.
    // One symbol gives bytes of 0, and three give bytes of 2. With copies of at least 2 bytes,
    // symbol 263 copies 9 instead of 10, so the output shrinks from 11 to 10 bytes.
    struct { const char* description; std::string bits; Bytes output; } cases[] = {
        {"a single symbol", Header + OneSymbol + NoSymbols + BlockSize, Bytes(50, 0)},
        {"three symbols without codes", Header + ToBits(3, 16) + "001001" + NoSymbols + BlockSize, Bytes(50, 2)},
        {"a copy that repeats a byte", Header + copyOfF, Bytes(11, 'f')},
        {"copies of at least 2 bytes", "00000001" + copyOfF, Bytes(10, 'f')},
        {"no output", Header, {}},
    };
    for (const auto& c : cases) {
        Bytes output(c.output.size());
        EXPECT_TRUE(Expand(c.bits, output)) << c.description;
        EXPECT_EQ(output, c.output) << c.description;
    }
}

TEST(Compress, RejectsCorruptStreams) {
    // Code tables in which only these symbols have a code.
    const std::string shortestCopy = ToBits(257, 16) + CodeLengths(8) + Repeat(CodeLengths(0, 8), 32);
    // The first length belongs to symbol 284, the last one to byte 0: 1 + 280 + 3 + 1 = 285
    // lengths. Code 1 is the byte and code 0 the copy, so "10" writes one byte and then starts a
    // copy that doesn't fit into the remaining 99.
    const std::string zeroAndLongestCopy =
        ToBits(285, 16) + CodeLengths(1) + Repeat(CodeLengths(0, 8), 35) + CodeLengths(0, 3) + CodeLengths(1);
    // In the stream below, 1111 writes four bytes first, so there is something to copy when the
    // code 0 follows.
    const std::string zeroAndShortestCopy =
        ToBits(257, 16) + CodeLengths(1) + Repeat(CodeLengths(0, 8), 31) + CodeLengths(0, 7) + CodeLengths(1);
    const std::string distanceSymbol30 =
        ToBits(31, 16) + CodeLengths(8) + Repeat(CodeLengths(0, 8), 3) + CodeLengths(0, 6);
    // Limits are exceeded by small amounts: a run of 4 lengths for 3 symbols, or three codes of 1
    // bit where only two can exist. In the two cases with unused codes, the symbols take the
    // highest codes, which leaves the code of all zeros free.
    struct { const char* description; std::string bits; } cases[] = {
        {"unknown mode", "0010" + Repeat("0", 28)},
        {"too many symbols",
         Header + ToBits(286, 16) + Repeat(CodeLengths(0, 8), 35) + CodeLengths(0, 6) + NoSymbols + BlockSize},
        {"too many distances",
         Header + OneSymbol + ToBits(33, 16) + Repeat(CodeLengths(0, 8), 4) + CodeLengths(0) + BlockSize},
        {"more code lengths than symbols", Header + ToBits(3, 16) + CodeLengths(8, 4) + NoSymbols + BlockSize},
        {"too many codes of 1 bit", Header + ToBits(3, 16) + CodeLengths(1, 3) + NoSymbols + BlockSize},
        {"unused code", Header + ToBits(2, 16) + CodeLengths(8, 2) + NoSymbols + BlockSize + "00000000"},
        {"long unused code", Header + ToBits(2, 16) + CodeLengths(14, 2) + NoSymbols + BlockSize + ToBits(0, 14)},
        {"copy from before the start", Header + shortestCopy + OneSymbol + BlockSize + "11111111"},
        {"copy past the end", Header + zeroAndLongestCopy + OneSymbol + BlockSize + "10"},
        {"distance symbol 30", Header + zeroAndShortestCopy + distanceSymbol30 + BlockSize + "1111" + "0" + "11111111"},
    };
    for (const auto& c : cases) {
        Bytes output(100);
        EXPECT_FALSE(Expand(c.bits, output)) << c.description;
    }

    // The reader exists before the two failing calls, because their messages are what it must
    // return.
    LogReader* reader = LogReaderCreate(false);
    // The top 4 bits of the first word are the mode, and 0x20 in byte 3 makes it 2. The second
    // call fails for the size as well, as 12 bytes of input are more than the 11 bytes of output.
    u8 mode2[12] = {0, 0, 0, 0x20}, out[40];
    EXPECT_FALSE(CmpDecompress(out, 40, mode2, 12));
    EXPECT_FALSE(CmpDecompress(out, 11, mode2, 12));
    for (u32 i = 0; i < 2; ++i) {
        LogLevel level;
        EXPECT_EQ(StrToUtf8(LogReaderNext(reader, &level)), "CmpDecompress(): corrupt data");
        EXPECT_EQ(level, LOG_ERROR);
    }
    LogReaderDestroy(reader);
}

// Data of the types that archives contain: text, images, geometry, runs of equal bytes, and noise.
static std::vector<Bytes> MakeSamples() {
    std::mt19937 random(7);
    std::vector<Bytes> samples(5);
    static const char* const words[] = {"the ", "client ",  "of ",   "a ",     "role",
                                        "-",    "playing ", "game ", "keeps ", "\n"};
    while (samples[0].size() < 200000)
        for (const char* c = words[random() % 10]; *c; ++c)
            samples[0].push_back(u8(*c));
    // Every fourth byte is a constant 255, and a row has 200 groups of 4, or 800 bytes.
    for (u32 i = 0; i < 150000; ++i)
        samples[1].push_back(i % 4 == 3 ? 255 : u8(i / 4 % 200 + i / 800 + random() % 3));
    for (u32 i = 0; i < 30000; ++i) {
        f32 value = f32(i % 300) * 0.25f;
        u8 bytes[4];
        std::memcpy(bytes, &value, 4);
        samples[2].insert(samples[2].end(), bytes, bytes + 4);
    }
    for (u32 i = 0; i < 400; ++i) {
        // The value is drawn in its own statement. As two arguments of one call, the two random
        // numbers could be drawn in either order, depending on the compiler.
        const u8 value = u8(random() % 3);
        samples[3].insert(samples[3].end(), random() % 1000, value);
    }
    for (u32 i = 0; i < 70000; ++i)
        samples[4].push_back(u8(random()));
    return samples;
}

TEST(Compress, RoundTripsData) {
    for (const Bytes& sample : MakeSamples()) {
        for (size_t size : {sample.size(), size_t(5000), size_t(20), size_t(6), size_t(3), size_t(0)}) {
            Bytes data(sample.begin(), sample.begin() + std::ptrdiff_t(size));
            EXPECT_TRUE(DecompressesTo(Compress(data), data)) << size;

            // A newer version of the data, with some bytes inserted, changed and moved.
            Bytes newerData = data;
            if (size >= 5000) {
                newerData.insert(newerData.begin() + 1000, data.begin() + 3000, data.begin() + 3500);
                newerData[4000] ^= 1;
                std::rotate(newerData.begin(), newerData.begin() + 2000, newerData.end());
            }
            Bytes patch = Compress(newerData, data);
            EXPECT_TRUE(DecompressesTo(patch, newerData, data)) << size;
        }
    }
}

// Archives with the same content must be equal, byte for byte, on every machine and in every build.
TEST(Compress, CompressedOutputIsTheSameInEveryBuild) {
    u32 crc = 0;
    for (const Bytes& sample : MakeSamples()) {
        // The reversed sample has the same size, so its size doesn't keep it from being used as
        // reference.
        Bytes compressed = Compress(sample), patch = Compress(sample, Bytes(sample.rbegin(), sample.rend()));
        crc = Crc32(crc, compressed.data(), compressed.size());
        crc = Crc32(crc, patch.data(), patch.size());
    }
    EXPECT_EQ(crc, 2564247385u);
}

TEST(Compress, StoresIncompressibleDataUnchanged) {
    Bytes noise = MakeSamples()[4], changed = noise;
    // A result as long as the input marks data that is stored as it is.
    EXPECT_EQ(Compress(noise), noise);
    changed[30000] ^= 1;
    // One changed byte in 70000 must cost less than 700 bytes, which is only possible with copies
    // from the reference.
    EXPECT_LT(Compress(changed, noise).size(), noise.size() / 100);
    EXPECT_EQ(Compress({1, 1, 1}), Bytes({1, 1, 1}));
    EXPECT_EQ(Compress({}), Bytes());
}

TEST(Compress, UsesOnlyReferenceDataOfSimilarSize) {
    Bytes data(300, 'x');
    // For 300 bytes of data, a reference counts from half the size to twice the size, 150 to 600,
    // both included. The mode is read from the upper half of byte 3, the start of the stream.
    struct { u32 referenceSize, mode; } cases[] = {{0, 0}, {100, 0}, {149, 0}, {150, 1}, {600, 1}, {601, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(Compress(data, Bytes(c.referenceSize, 'y'))[3] >> 4, c.mode) << c.referenceSize;
}

TEST(Compress, LimitsCodeLengths) {
    // Each frequency is the sum of the next smaller two, which gives the deepest possible tree.
    u32 frequencies[46];
    u8 lengths[46];
    // The values are 1, 1, 2, 3, 5 and so on up to 1836311903. Each one fits into 32 bits, but
    // their sum doesn't.
    for (u32 i = 0; i < 46; ++i)
        frequencies[i] = i < 2 ? 1 : frequencies[i - 1] + frequencies[i - 2];
    ASSERT_EQ(CmpBuildLengths(frequencies, 46, lengths), 46u);
    f64 codeSpace = 0;
    for (u8 length : lengths) {
        EXPECT_TRUE(length > 0 && length <= CmpMaxCodeLength);
        codeSpace += std::ldexp(1.0, -length);
    }
    // A sum of 1 means that the code is complete: no bit pattern is left over and none is used
    // twice. Powers of two add up without rounding here, so the exact comparison works.
    EXPECT_EQ(codeSpace, 1.0);
}

TEST(CompressDeathTest, OverlappingBuffersAndUnknownFlagsAreFatal) {
    u8 data[100] = {};
    u32 size;
    EXPECT_EXIT(CmpCompress(data, &size, data + 50, 60, nullptr, 0, 0), testing::ExitedWithCode(1), "Overlap");
    // The ranges of 50 bytes touch but don't overlap, so the check of the flags is reached.
    EXPECT_EXIT(CmpCompress(data, &size, data + 50, 50, nullptr, 0, 1), testing::ExitedWithCode(1), "flags == 0");
}

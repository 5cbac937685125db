/*
 * Tests a container of chunks, which starts with "ffmq" and a version byte. A chunk is an id, a
 * size and that many bytes of data. The helpers build such bytes by hand and pass chunks through
 * the lock and write functions, whose calls must come in pairs. The tests then compare what
 * RiffWrite produces.
 */
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

std::string GetWrittenBytes(HRiff riff) {
    TArray<u8> output;
    RiffWrite(riff, output);
    return std::string(output.begin(), output.end());
}

// The header has 8 bytes: the id and the size of the data, which doesn't include the header.
std::string MakeChunk(u32 id, const std::string& data) {
    u32 header[] = {id, u32(data.size())};
    return std::string(reinterpret_cast<char*>(header), 8) + data;
}

// The array returned by RiffBeginChunkWrite is the chunk's content, to be filled before
// RiffEndChunkWrite.
void WriteChunk(HRiff riff, u32 id, const std::string& data) {
    TArray<u8>& content = RiffBeginChunkWrite(riff, id);
    content.AddMany(reinterpret_cast<const u8*>(data.data()), data.size());
    RiffEndChunkWrite(riff, id);
}

std::string ReadChunk(HRiff riff, u32 id) {
    u32 size;
    const u8* data = RiffLockChunk(riff, id, &size);
    std::string text(data, data + size);
    // A missing chunk gives null and isn't locked, so it must not be unlocked. Its size has to be
    // 0 for the empty string above.
    if (data)
        RiffUnlockChunk(riff, id);
    return text;
}

}

// Version 0 means invalid: the version byte is missing, the first four characters are wrong, or
// the version is 0 or 9.
TEST(Riff, ReturnsVersionOfValidContainers) {
    struct { std::string data; u8 version; } cases[] = {
        {"ffmq\3"s, 3}, {"ffmq"s, 0}, {"ffmp\3"s, 0}, {"ffmq\x9"s, 0}, {"ffmq\0"s, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(RiffGetVersion(u32(c.data.size()), c.data.data()), c.version);
}

TEST(Riff, ReadsAndWritesCompleteChunks) {
    struct { std::string data, written; } cases[] = {
        {"ffmq\3", "ffmq\3"},
        // The id 5 occurs twice: the later data is written at the earlier position. Empty and incomplete chunks are
        // left out.
        {"ffmq\2" + MakeChunk(5, "old data") + MakeChunk(6, "six") + MakeChunk(5, "new") + MakeChunk(7, "") +
             MakeChunk(8, "cut").substr(0, 10),
         "ffmq\2" + MakeChunk(5, "new") + MakeChunk(6, "six")},
        {"ffmq\2" + MakeChunk(5, "x") + std::string("\1\0\0\0\xFF\xFF\xFF\xFF", 8), "ffmq\2" + MakeChunk(5, "x")},
    };
    for (const auto& c : cases) {
        // Reading in place must give the same result as reading without flags. The data outlives
        // the container in both cases.
        for (u32 flags : {0u, u32(RiffInPlace)}) {
            HandlePtr<HRiff> riff(RiffOpen(flags, u32(c.data.size()), c.data.data()));
            EXPECT_EQ(GetWrittenBytes(riff.get()), c.written);
            // The header of chunk 8 promises 3 bytes but only 2 follow, so it counts as missing.
            EXPECT_EQ(ReadChunk(riff.get(), 8), "");
        }
    }
}

TEST(Riff, ReplacedChunksKeepTheirPosition) {
    HandlePtr<HRiff> riff(RiffCreate(4));
    WriteChunk(riff.get(), 7, "seven");
    WriteChunk(riff.get(), 3, "three");
    WriteChunk(riff.get(), 9, "");
    // Chunk 7 gets new content but stays in front of 3, and the empty chunk 9 isn't written.
    WriteChunk(riff.get(), 7, "7");
    EXPECT_EQ(ReadChunk(riff.get(), 7), "7");
    // RiffWrite appends, so the two bytes that are already there must remain.
    TArray<u8> output{'a', 'b'};
    RiffWrite(riff.get(), output);
    EXPECT_EQ(std::string(output.begin(), output.end()), "abffmq\4" + MakeChunk(7, "7") + MakeChunk(3, "three"));
}

TEST(Riff, CursorsReadOnlyCompleteValues) {
    u8 data[] = {'a', 'b', 0, 'c', 0};
    const u8* cursor = data;
    EXPECT_STREQ(StrCursorNext(&cursor, data + 4), "ab");
    // The end lies before the last zero, so "c" has no terminator in range. A failed read returns
    // null and leaves the cursor where it was.
    EXPECT_EQ(StrCursorNext(&cursor, data + 4), nullptr);
    EXPECT_EQ(cursor, data + 3);
    EXPECT_EQ(WStrCursorNext(&cursor, data + 5), nullptr);
    // Only 2 bytes are left, so taking 3 fails and taking 2 succeeds.
    EXPECT_EQ(ByteCursorTake(&cursor, data + 5, 3), nullptr);
    EXPECT_EQ(ByteCursorTake(&cursor, data + 5, 2), data + 3);
    char16_t wide[] = u"x\0y";
    cursor = reinterpret_cast<u8*>(wide);
    // The limit of 7 bytes cuts the second terminator in half: "x" is complete with 4 bytes, "y"
    // isn't.
    EXPECT_EQ(WStrCursorNext(&cursor, cursor + 7), wide);
    EXPECT_EQ(WStrCursorNext(&cursor, reinterpret_cast<u8*>(wide) + 7), nullptr);
}

TEST(RiffDeathTest, ReadingAndWritingSameChunkIsFatal) {
    HRiff riff = RiffCreate(1);
    WriteChunk(riff, 1, "one");
    u32 size;
    // These statements run in child processes, so the locks they take don't affect the container
    // here or the next check.
    EXPECT_EXIT(RiffUnlockChunk(riff, 1), testing::ExitedWithCode(1), "lockCount");
    EXPECT_EXIT((RiffLockChunk(riff, 1, &size), RiffBeginChunkWrite(riff, 1)), testing::ExitedWithCode(1), "lockCount");
    EXPECT_EXIT((RiffBeginChunkWrite(riff, 1), RiffLockChunk(riff, 1, &size)), testing::ExitedWithCode(1), "isWriting");
    HandleClose(riff);
}

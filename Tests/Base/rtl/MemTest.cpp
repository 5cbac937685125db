/*
 * Tests the allocation functions, then the report that is written when memory runs out. MemSetHeap
 * replaces the heap for the whole process, so that is done only inside EXPECT_EXIT, in a process
 * that ends afterwards. TestHeap reports invented blocks, so the text of the log is known exactly.
 */
#include "Base/rtl/Mem.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

TEST(Mem, ResizingKeepsData) {
    // Even an empty block has an address of its own and must be freed.
    void* empty = MemAlloc(0);
    EXPECT_NE(empty, nullptr);
    MemFree(empty);
    MemFree(nullptr);

    u8* block = static_cast<u8*>(MemAlloc(100, MEM_FLAG_ZERO));
    EXPECT_EQ(std::count(block, block + 100, 0), 100);
    MemFill(block, 7, 100);
    size_t large = 10'000'000;
    // When a block can't grow in place, the result is null and the old block stays valid. So the
    // result must not replace the pointer, or the block would be lost.
    EXPECT_EQ(MemRealloc(block, large, MEM_FLAG_IN_PLACE), nullptr);
    EXPECT_EQ(std::count(block, block + 100, 7), 100);
    block = static_cast<u8*>(MemRealloc(block, large));
    EXPECT_EQ(std::count(block, block + 100, 7), 100);
    EXPECT_GE(MemSize(block), large);
    MemFree(block);

    // Without an old block this is a plain allocation, which the in-place flag doesn't prevent.
    block = static_cast<u8*>(MemRealloc(nullptr, 8, MEM_FLAG_IN_PLACE | MEM_FLAG_ZERO));
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(block[7], 0);
    MemFree(block);
}

TEST(Mem, ComparesBytesAsUnsigned) {
    // As signed bytes, 0x80 would be -128 and thus smaller than 0x7F.
    EXPECT_EQ(MemCompare("a\x80", "a\x7F", 2), 1);
    EXPECT_EQ(MemCompare("a\x7F", "a\x80", 2), -1);
    EXPECT_EQ(MemCompare("a\x7F", "a\x80", 1), 0);
}

TEST(MemDeathTest, OversizedRequestIsNotReportedAsOutOfMemory) {
    EXPECT_EXIT(MemAlloc(MEM_SIZE_MAX + 1), testing::ExitedWithCode(1), "MEM_SIZE_MAX");
    void* block = MemAlloc(1);
    // 2^33 doesn't fit in 32 bits and would become 0 if it were shortened before the check. The
    // size_t is needed for the shift itself.
    EXPECT_EXIT(MemRealloc(block, size_t(1) << 33), testing::ExitedWithCode(1), "MEM_SIZE_MAX");
    MemFree(block);
}

// A heap with a list of allocated blocks, like one that detects leaks.
class TestHeap final : public ExeHeap {
public:
    explicit TestHeap(u32 blockCount) : m_blockCount(blockCount) {}
    void* ExeHeapAlloc(size_t size, u32, const char*, int) override { return std::malloc(size); }
    void* ExeHeapRealloc(void* block, size_t size, u32, const char*, int) override { return std::realloc(block, size); }
    void ExeHeapFree(void* block) override { std::free(block); }
    size_t ExeHeapSize(const void*) override { return 0; }
    void ExeHeapWalk(BlockProc callback, void* context) override {
        // The addresses are mere numbers that nobody may access. Sizes count up from 10 to tell
        // the blocks apart.
        for (u32 i = 0; i < m_blockCount; ++i)
            callback(context, reinterpret_cast<void*>(0xABCD0000 + i), 10 + i, "Game/Client/Party.cpp", 77);
    }

private:
    u32 m_blockCount;
};

TEST(MemDeathTest, OutOfMemoryReportsCallerAndListsBlocks) {
    // EXPECT_EXIT runs this test again in a new process, which must use the same folder. So it is one in the build
    // folder.
    const std::filesystem::path folder = std::filesystem::absolute("MemDeathTest");
    std::filesystem::create_directories(folder);
    // 0 comes first, because a log written for 2 blocks would still be in the folder and be found
    // by the check for none.
    for (u32 blockCount : {0, 2}) {
        EXPECT_EXIT(
            {
                std::filesystem::current_path(folder);
                static TestHeap heap(blockCount);
                MemSetHeap(heap);
                MemOutOfMemory("Caller.cpp", 12);
            },
            testing::ExitedWithCode(1), "Caller.cpp.*12.*Out of memory");
        // Binary mode keeps the \r\n that the log is expected to contain. If the file doesn't
        // exist, the text below is empty.
        std::ifstream file(folder / "MemErr.log", std::ios::binary);
        EXPECT_EQ(file.is_open(), blockCount > 0);
        const std::string text(std::istreambuf_iterator<char>(file), {});
        // Only the last part of the source path is written: "Game/Client/Party.cpp" becomes
        // "Party.cpp".
        EXPECT_EQ(text,
                  blockCount ? "offset ABCD0000 size 10 Party.cpp:77\r\noffset ABCD0001 size 11 Party.cpp:77\r\n" : "");
    }
    // The current folder was changed in the child processes only, so this process doesn't stand in
    // the folder it removes.
    std::filesystem::remove_all(folder);
}

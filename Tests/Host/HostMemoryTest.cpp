/*
 * Checks the size and growth of heap blocks, the probing and copying of memory that may be
 * unreadable, and the plausibility of the system's memory figures.
 */
#include "Host/HostMemory.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <sys/mman.h>

TEST(HostMemory, HeapBlocksOnlyGrowInPlace) {
    void* block = std::calloc(1, 100);
    // The allocator may round 100 bytes up, so growth is tested against the real size of the
    // block.
    const size_t size = HostHeapSize(block);
    EXPECT_GE(size, 100u);
    EXPECT_EQ(HostHeapExpand(block, 1), block);
    EXPECT_EQ(HostHeapExpand(block, size), block);
    // A failed expansion leaves the block valid, so it is still freed below.
    EXPECT_EQ(HostHeapExpand(block, size + 1), nullptr);
    std::free(block);
}

TEST(HostMemory, DetectsUnreadableMemory) {
    constexpr size_t page = 4096;
    u8* pages = static_cast<u8*>(HostPagesAlloc(3 * page));
    ASSERT_NE(pages, nullptr);
    EXPECT_EQ(pages[3 * page - 1], 0);
    // Makes a hole in the middle, so that ranges can start in it, end in it or span it.
    mprotect(pages + page, page, PROT_NONE);
    // A range is readable only if each of its bytes is: 2 bytes from page - 1 reach into the hole.
    // An empty range counts as readable even there.
    struct { size_t offset; u32 size; bool isReadable; } cases[] = {
        {0, page, true}, {page - 1, 1, true}, {page - 1, 2, false}, {page, 1, false}, {2 * page - 1, 2, false},
        {0, 3 * page, false}, {2 * page, page, true}, {page, 0, true},
    };
    pages[page - 1] = 7;
    std::vector<u8> copy(3 * page);
    for (const auto& c : cases) {
        EXPECT_EQ(HostMemoryReadable(pages + c.offset, c.size), c.isReadable) << c.offset << " " << c.size;
        EXPECT_EQ(HostMemoryCopy(copy.data(), pages + c.offset, c.size), c.isReadable) << c.offset << " " << c.size;
    }
    EXPECT_TRUE(HostMemoryCopy(copy.data(), pages + page - 2, 2));
    EXPECT_EQ(copy[1], 7);
    EXPECT_FALSE(HostMemoryReadable(nullptr, 1));
    // Adding 8 to the highest address wraps around to a small number, which must not pass as a
    // valid end.
    EXPECT_FALSE(HostMemoryReadable(reinterpret_cast<void*>(~uintptr_t(0)), 8));
    HostPagesFree(pages, 3 * page);
}

TEST(HostMemory, MemoryInfoIsConsistent) {
    HostMemoryInfo info;
    HostMemoryGetInfo(info);
    EXPECT_GT(info.physicalFree, 0u);
    EXPECT_GT(info.physical, info.physicalFree);
    EXPECT_GE(info.page, info.physical);
    EXPECT_EQ(info.space, u64(1) << 47);
    EXPECT_LT(info.spaceFree, info.space);
    EXPECT_EQ(info.load, 100 * (info.physical - info.physicalFree) / info.physical);
}

/*
 * The tests check the containers for arrays, bits, queues and map tiles, mainly at the points
 * where memory is reallocated or an index crosses a word, a wrap or a tile border. Most of them
 * bring a container into such a state first and then compare its content with values worked out by
 * hand. Wrong indices and sizes must end the program, which the death tests check in a child
 * process.
 */
#include "Base/rtl/Array.h"

#include <gtest/gtest.h>
#include <string>

TEST(Array, GrowsInIncreasingSteps) {
    TArray<int> array;
    std::vector<u32> capacities;
    for (int i = 0; i < 2049; ++i) {
        array.Add(i);
        if (capacities.empty() || capacities.back() != array.Alloc())
            capacities.push_back(array.Alloc());
    }
    // The capacity doubles up to 64, then grows by 64 up to 1024, by 128 up to 2048 and then by
    // 256. The last of the 2049 elements needs 2048 + 256 = 2304.
    std::vector<u32> expected = {1, 2, 4, 8, 16, 32};
    for (u32 size = 64; size <= 1024; size += 64)
        expected.push_back(size);
    for (u32 size = 1152; size <= 2048; size += 128)
        expected.push_back(size);
    expected.push_back(2304);
    EXPECT_EQ(capacities, expected);
    EXPECT_EQ(array.Chunk(), 256u);
    for (int i = 0; i < 2049; ++i)
        ASSERT_EQ(array[i], i);
}

TEST(Array, HasCorrectCapacityAfterResizingAndAssigning) {
    TArray<u32> array;
    array.Grow(10, 10);
    EXPECT_EQ(array.Alloc(), 10u);

    array.Reallocate(8, 7);
    // This also fills the unused eighth slot, so the zero expected in array[7] later shows that
    // new elements are really cleared.
    MemFill(array.Data(), 0xFF, 8 * sizeof(u32));
    // A count below the current 7 changes nothing, as this call only ever enlarges the array.
    array.SetCountZeroed(5);
    EXPECT_EQ(array.Count(), 7u);
    array.SetCountZeroed(9);
    EXPECT_EQ(array.Alloc(), 16u);
    EXPECT_EQ(array[6], 0xFFFFFFFF);
    EXPECT_EQ(array[7], 0u);
    EXPECT_EQ(array[8], 0u);

    TArray<u32> large(16);
    large.Grow(100, 100);
    large = TArray<u32>(array);
    EXPECT_EQ(large.Count(), 9u);
    TArray<u32> copy(32);
    copy.Grow(100, 100);
    copy = array;
    EXPECT_EQ(copy.Alloc(), 100u);    // an assignment doesn't reduce the capacity
    EXPECT_EQ(copy.Chunk(), 64u);
    EXPECT_EQ(copy.Count(), 9u);

    array.Reallocate(0, 0);
    EXPECT_EQ(array.Data(), nullptr);
}

// A std::string may contain a pointer to itself, so it must be moved and not copied byte by byte.
TEST(Array, MovesElementsThatOwnMemory) {
    TArray<std::string> array;
    array.Add("first");
    for (int i = 0; i < 200; ++i)
        array.Add(array[0]);    // an element of the same array, even while the array moves to a new block
    array.InsertAt(1, "a text that is too long to be stored inside the string object");
    array.RemoveAt(0);
    // Adding gives 201 elements, inserting 202, and the first removal leaves the long text and 200
    // times "first". Taking 199 from index 2 on leaves two elements.
    array.RemoveAt(2, 199);
    TArray<std::string> copy = array;
    // The count rises from 2 to 3, and the new element is an empty string.
    copy.Reallocate(50, 3);
    EXPECT_TRUE(std::ranges::equal(copy, std::vector<std::string>{
        "a text that is too long to be stored inside the string object", "first", ""}));
}

TEST(ArrayDeathTest, InvalidIndicesAndSizesAreFatal) {
    TArray<u64> array;
    array.Grow(3, 3);
    EXPECT_EXIT(array[3], testing::ExitedWithCode(1), "index < m_count");
    EXPECT_EXIT(array.Truncate(4), testing::ExitedWithCode(1), "newCount <= m_count");
    // Three elements moved by one position would end at index 4, behind the last of the 3
    // elements.
    EXPECT_EXIT(array.MoveElements(1, 0, 3), testing::ExitedWithCode(1), "Array.h");
    // 2^29 + 1 elements of 8 bytes would be 8 bytes in 32-bit arithmetic.
    EXPECT_EXIT(array.Grow((1u << 29) + 1, 0), testing::ExitedWithCode(1), "MEM_SIZE_MAX");
}

TEST(BitArray, StoresFieldsAcrossWordsAndRemovesTrailingZeroWords) {
    TBitArray bits;
    EXPECT_EQ(bits.FindSet(), -1);
    // Bits 40 to 47 are bits 8 to 15 of the second word.
    bits.SetBits(40, 8, 0xFF);
    EXPECT_TRUE(std::ranges::equal(bits.Words(), std::vector<u32>{0, 0xFF00}));
    EXPECT_EQ(bits.FindSet(), 40);
    // The search starts in word 1 and the mask hides its bits below 15, so the first hit is 32 +
    // 15 = 47.
    EXPECT_EQ(bits.FindSet(1, 0xFFFF8000), 47);
    EXPECT_EQ(bits.FindClear(1, 0xFFFFFF00), 48);
    bits.SetBits(40, 8, 0);
    EXPECT_TRUE(bits.IsEmpty());

    bits.SetBits(20, 32, 0xDEADBEEF);
    EXPECT_EQ(bits.GetBits(20, 32), 0xDEADBEEFu);
    // Bit 28 is bit 8 of the value at 20, so BE becomes 5A. This field crosses the word border
    // too, with 4 bits on each side.
    bits.SetBits(28, 8, 0x5A);
    EXPECT_EQ(bits.GetBits(20, 32), 0xDEAD5AEFu);

    // The ninth byte would start a third word, but that word is zero and is dropped.
    u8 bytes[] = {1, 0, 0, 0, 0x80, 0, 0, 0, 0};
    bits.SetBytes(bytes, sizeof bytes);
    EXPECT_TRUE(std::ranges::equal(bits.Words(), std::vector<u32>{1, 0x80}));
    TBitArray other;
    other.Set(70);
    // Bit 70 is in the third word, so the array has to grow from two words to three.
    bits.OrWith(other);
    EXPECT_TRUE(bits.Get(0) && bits.Get(39) && bits.Get(70) && !bits.Get(71));
}

TEST(BitArrayDeathTest, ValueLargerThanItsFieldIsFatal) {
    TBitArray bits;
    // Four bits hold at most 15, and 16 >> 4 leaves 1.
    EXPECT_EXIT(bits.SetBits(0, 4, 16), testing::ExitedWithCode(1), "value >> width");
}

TEST(Fifo, KeepsOrderWhenGrowingWhileWrappedAround) {
    TFifo<int> fifo;
    fifo.Resize(4, 0);
    for (int i = 0; i < 3; ++i)
        fifo.PushBack(-1);
    for (int i = 0; i < 3; ++i)
        fifo.PopFront();
    // The next three elements are in the last slot and the first two.
    for (int i = 0; i < 500; ++i) {
        fifo.PushBack(i);
        // One of three elements is taken out, so the queue grows steadily while its start moves
        // on. Element 0 leaves after 2 was added, and element 1 after 5.
        if (i % 3 == 2) {
            EXPECT_EQ(fifo.PopFront(), i / 3);
        }
    }
    // The smaller count drops the oldest element. The loop has taken out 0 to 165, so 166 is
    // dropped here and the next one is 500 / 3 + 1 = 167.
    fifo.Resize(fifo.Alloc(), fifo.Count() - 1);
    for (int i = 500 / 3 + 1; i < 500; ++i)
        ASSERT_EQ(fifo.PopFront(), i);
    EXPECT_TRUE(fifo.IsEmpty());
}

TEST(MapTileIter, RunsStayInsideOneTile) {
    // The tiles point into this vector, so it gets its full size at the start and must not be
    // resized.
    std::vector<u16> cells(4 * 32 * 32);
    MapTileGrid<u16> grid{2, {}};
    for (u32 tile = 0; tile < 4; ++tile)
        grid.tiles.Add(&cells[tile * 1024]);
    for (u32 row = 0; row < 64; ++row)
        for (u32 column = 0; column < 64; ++column)
            grid.tiles[row / 32 * 2 + column / 32][row % 32 * 32 + column % 32] = u16(row * 64 + column);

    MapTileIter<u16> iterator(grid, 16, 48);
    iterator.Seek(16, 0);
    for (u32 row = 0; row < 64; ++row) {
        // Columns 16 to 47 cross the tile border at 32, so each row comes as two runs of 16 cells.
        for (u32 column : {16, 32}) {
            ASSERT_EQ(iterator.Row(), row);
            ASSERT_EQ(iterator.Column(), column);
            ASSERT_EQ(iterator.Run().size(), 16u);
            ASSERT_EQ(iterator.Run().front(), row * 64 + column);
            ASSERT_EQ(iterator.Run().back(), row * 64 + column + 15);
            iterator.NextRun();
        }
    }
    EXPECT_EQ(iterator.Row(), 0u);    // after the last tile, the iteration continues at the origin
    EXPECT_EQ(iterator.Column(), 0u);
}

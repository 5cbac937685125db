/*
 * Tests two lookup structures that store pointers to elements owned by the caller. THash chains
 * elements through a link inside them, so they must stay at their address while linked, and they
 * leave the table when destroyed. TIdMgr hands out ids from 1 and reuses freed ones.
 */
#include "Base/rtl/Hash.h"
#include "Base/rtl/IdMgr.h"

#include <gtest/gtest.h>
#include <map>

namespace {

struct Item {
    u32       id;
    THashLink hashLink;
};
using Items = THash<Item, &Item::id, &Item::hashLink>;

struct Word {
    std::u16string text;
    THashLink      hashLink;
};

}

TEST(Hash, GrowsWhenChainsGetLongAndKeepsOrder) {
    // Requested counts are rounded up to a power of two, and to at least 8.
    struct { u32 requestedCount, bucketCount; } sizes[] = {{5, 8}, {20, 32}, {1, 8}};
    for (const auto& size : sizes) {
        Items items;
        items.Initialize(size.requestedCount);
        EXPECT_EQ(items.BucketCount(), size.bucketCount);
    }

    // The vector has its full size from the start. If it grew, the linked elements would move.
    std::vector<Item> elements(3000);
    Items items;
    u32 maxBucketCount = 0;
    for (u32 i = 0; i < 3000; ++i) {
        elements[i].id = i * 7;
        items.Add(&elements[i], 5);    // the same hash, so all are in one bucket
        maxBucketCount = std::max(maxBucketCount, items.BucketCount());
        // The fifth element in one bucket (i = 4) doubles the table to 16, and each further one
        // doubles it again up to 1024 at i = 10. There growth stops, although the chain gets
        // longer.
        ASSERT_EQ(items.BucketCount(), i < 4 ? 8u : 8u << std::min(i - 3, 7u));
    }
    EXPECT_EQ(maxBucketCount, 1024u);
    u32 index = 0;
    for (Item& item : items)
        EXPECT_EQ(item.id, 7 * index++);
    EXPECT_EQ(items.Find(7 * 2999, 5), &elements[2999]);
    EXPECT_EQ(items.Find(8, 5), nullptr);    // an existing hash, but no such key
}

TEST(Hash, FindsOnlyExistingKeys) {
    Items items;
    EXPECT_EQ(items.Find(1), nullptr);
    // A std::map doesn't move its elements when others are inserted or erased, so their links stay
    // valid.
    std::map<u32, Item> elements;
    for (u32 i = 0; i < 5000; ++i)
        items.Add(&(elements[i * 0x10001] = {i * 0x10001}));
    for (u32 i = 0; i < 5000; i += 2)
        elements.erase(i * 0x10001);
    for (u32 i = 0; i < 5000; ++i)
        ASSERT_EQ(items.Find(i * 0x10001) != nullptr, i % 2 == 1);

    THash<Word, &Word::text, &Word::hashLink> words;
    Word word{u"Pilgrim"};
    words.Add(&word);
    // Both the hash and the comparison of text keys must ignore case for this to be found.
    EXPECT_EQ(words.Find(u"PILGRIM"), &word);
    EXPECT_EQ(words.Find(u"PILGRIMS"), nullptr);
    words.Remove(&word);
    EXPECT_EQ(words.Find(u"pilgrim"), nullptr);
}

TEST(IdMgr, ReusesLastFreedIdFirst) {
    int object[6];
    TIdMgr<int> ids;
    EXPECT_EQ(ids.Get(0), nullptr);
    for (u32 i = 0; i < 3; ++i)
        EXPECT_EQ(ids.Add(&object[i]), i + 1);
    ids.Remove(2);
    ids.Remove(1);
    // 1 was freed last, so it comes back first, then 2. With no freed id left, the next is 4, as 3
    // is in use.
    EXPECT_EQ(ids.Add(&object[3]), 1u);
    EXPECT_EQ(ids.Add(&object[4]), 2u);
    EXPECT_EQ(ids.Add(&object[5]), 4u);
    EXPECT_EQ(ids.Get(2), &object[4]);
    // Find returns null for an unknown id, where Get is fatal.
    EXPECT_EQ(ids.Find(77), nullptr);
}

TEST(IdMgrDeathTest, UsingUnassignedIdIsFatal) {
    int object;
    TIdMgr<int> ids;
    ids.Add(&object);
    ids.Remove(1);
    EXPECT_EXIT(ids.Get(1), testing::ExitedWithCode(1), "IdMgr.h");
    EXPECT_EXIT(ids.Remove(1), testing::ExitedWithCode(1), "IdMgr.h");
    EXPECT_EXIT(ids.Get(9), testing::ExitedWithCode(1), "IdMgr.h");
}

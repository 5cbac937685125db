#include "Engine/Model/CpsApi.h"
#include "Engine/Model/CpsData.h"

#include <gtest/gtest.h>

namespace {

struct Builder {
    std::vector<u8> bytes;
    void Put(u32 value, u32 size) {
        for (u32 i = 0; i < size; ++i)
            bytes.push_back(u8(value >> 8 * i));
    }
    // For every race, profession and type
    void Lists(u32 races, std::vector<u16> (*ids)(u32 race, u32 profession, u32 type)) {
        Put(races, 1);
        for (u32 i = 0; i < races * 11 * 20; ++i) {
            const auto list = ids(i / 220, i / 20 % 11, i % 20);
            Put(u32(list.size()), 2);
            for (u16 id : list)
                Put(id, 2);
        }
    }
};
constexpr u32 Header(u32 type, u32 profession, u32 fields) { return type << 22 | profession << 18 | fields; }

std::vector<u16> Ids(std::span<const u16> ids) { return {ids.begin(), ids.end()}; }

}  // namespace

TEST(CompositeData, ListsAndRecordsAreFoundAndBorrowed) {
    Builder file;
    file.Lists(2, [](u32 race, u32 profession, u32 type) -> std::vector<u16> {
        if (type == 3 && profession == 8)
            return race == 1 ? std::vector<u16>{2, 9, 1} : std::vector<u16>{};         // there is no 9
        return type == 4 && race == 0 ? std::vector<u16>{1} : std::vector<u16>{};
    });
    file.Put(0, 4);
    file.Put(Header(3, 8, 0x21), 4);
    file.Put(500, 4);
    file.Put(600, 4);
    file.Put(Header(15, 2, 0x400), 4);
    file.Put(700, 4);
    file.Put(Header(25, 2, 0), 4);                // no such type
    file.Put(0xFFFF, 2);                          // what is left over doesn't matter
    ASSERT_TRUE(CompositeDataParse(file.bytes));

    EXPECT_EQ(Ids(CompositeGetList(3, 1, 8)), (std::vector<u16>{2, 1}));
    EXPECT_EQ(Ids(CompositeGetList(3, 0, 8)), (std::vector<u16>{2, 1})) << "of the race that brought the profession";
    EXPECT_EQ(Ids(CompositeGetList(4, 1, 1)), (std::vector<u16>{1})) << "of the first race";
    EXPECT_TRUE(CompositeGetList(3, 2, 8).empty());
    EXPECT_EQ(CompositeDataFind(1)->fields[5], 600u);
    EXPECT_EQ(CompositeDataFind(2)->fields[10], 700u);
    EXPECT_TRUE(CompositeIsItem(2) && !CompositeIsItem(1) && !CompositeIsItem(0) && !CompositeIsItem(3));
    EXPECT_TRUE(CompositeMatches(2, 2, 15));
    EXPECT_EQ(CompositeGetType(0), 20u);
    EXPECT_EQ(CompositeGetType(3), 20u);
}

TEST(CompositeData, DamagedListsAreRefused) {
    EXPECT_TRUE(CompositeDataParse(std::vector<u8>{0}));
    EXPECT_FALSE(CompositeDataParse({}));
    EXPECT_FALSE(CompositeDataParse(std::vector<u8>{1, 0, 0}));
    Builder file;
    file.Put(0, 1);
    file.Put(Header(3, 1, 0x3), 4);               // two fields, one of them there
    file.Put(1, 4);
    EXPECT_FALSE(CompositeDataParse(file.bytes));
}

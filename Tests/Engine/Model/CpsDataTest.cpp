/*
 * Builds composite files in memory and checks how the parser and the lookups treat them. A file
 * holds the race count, then the lists of component ids, then the components, whose ids are their
 * positions. CompositeDataParse keeps its result in shared state that the lookups read, so it has
 * to run first.
 */
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/CpsData.h"

#include <gtest/gtest.h>

namespace {

struct CompositeFileWriter {
    std::vector<u8> bytes;
    // Writes the lowest byte first: Put(500, 2) gives F4 01. The size may be at most 4.
    void Put(u32 value, u32 size) {
        for (u32 i = 0; i < size; ++i)
            bytes.push_back(u8(value >> 8 * i));
    }
    // Writes a list for each race, profession and type.
    void PutLists(u32 raceCount, std::vector<u16> (*getIds)(u32 race, u32 profession, u32 type)) {
        constexpr u32 professionCount = 11, typeCount = 20;
        Put(raceCount, 1);
        for (u32 race = 0; race < raceCount; ++race)
            for (u32 profession = 0; profession < professionCount; ++profession)
                for (u32 type = 0; type < typeCount; ++type) {
                    const std::vector<u16> ids = getIds(race, profession, type);
                    Put(u32(ids.size()), 2);
                    for (u16 id : ids)
                        Put(id, 2);
                }
    }
};
constexpr u32 MakeHeader(u32 type, u32 profession, u32 fields) { return type << 22 | profession << 18 | fields; }

std::vector<u16> ToVector(std::span<const u16> ids) { return {ids.begin(), ids.end()}; }

}  // namespace

TEST(CompositeData, FindsComponentsByIdRaceAndProfession) {
    CompositeFileWriter file;
    file.PutLists(2, [](u32 race, u32 profession, u32 type) -> std::vector<u16> {
        if (type == 3 && profession == 8)
            return race == 1 ? std::vector<u16>{2, 9, 1} : std::vector<u16>{};         // there is no component 9
        return type == 4 && race == 0 ? std::vector<u16>{1} : std::vector<u16>{};
    });
    file.Put(0, 4);
    // A value follows for each set bit of the mask. 0x21 has bits 0 and 5, so 600, the second
    // value, ends up in fields[5].
    file.Put(MakeHeader(3, 8, 0x21), 4);
    file.Put(500, 4);
    file.Put(600, 4);
    file.Put(MakeHeader(15, 2, 0x400), 4);
    file.Put(700, 4);
    file.Put(MakeHeader(25, 2, 0), 4);            // no such type
    file.Put(0xFFFF, 2);                          // remaining bytes are ignored
    ASSERT_TRUE(CompositeDataParse(file.bytes));

    EXPECT_EQ(ToVector(CompositeGetList(3, 1, 8)), (std::vector<u16>{2, 1}));
    EXPECT_EQ(ToVector(CompositeGetList(3, 0, 8)), (std::vector<u16>{2, 1})) << "list of the race with this profession";
    EXPECT_EQ(ToVector(CompositeGetList(4, 1, 1)), (std::vector<u16>{1})) << "list of the first race";
    // Race 2 is past the race count of 2, so no other race's list stands in.
    EXPECT_TRUE(CompositeGetList(3, 2, 8).empty());
    EXPECT_EQ(CompositeDataFind(1)->fields[5], 600u);
    EXPECT_EQ(CompositeDataFind(2)->fields[10], 700u);
    EXPECT_TRUE(CompositeIsItem(2) && !CompositeIsItem(1) && !CompositeIsItem(0) && !CompositeIsItem(3));
    EXPECT_TRUE(CompositeMatches(2, 2, 15));
    // Types run from 0 to 19, so 20 means none. Id 0 gets it although the file has an entry there.
    EXPECT_EQ(CompositeGetType(0), 20u);
    EXPECT_EQ(CompositeGetType(3), 20u);
}

TEST(CompositeData, RejectsCorruptData) {
    // Zero races need no lists, so one byte is a complete file.
    EXPECT_TRUE(CompositeDataParse(std::vector<u8>{0}));
    EXPECT_FALSE(CompositeDataParse({}));
    // One race needs 11 * 20 = 220 lists, but only one empty list follows.
    EXPECT_FALSE(CompositeDataParse(std::vector<u8>{1, 0, 0}));
    CompositeFileWriter file;
    file.Put(0, 1);
    file.Put(MakeHeader(3, 1, 0x3), 4);           // two fields, but only one follows
    file.Put(1, 4);
    EXPECT_FALSE(CompositeDataParse(file.bytes));
}

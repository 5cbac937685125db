/*
 * Looks up what guild services cost and which texture files make up a cape. A service number must
 * be in range, while the cape functions take any number: an unknown emblem or shape gives file 0,
 * and an unknown pattern falls back to a real one.
 */
#include "Game/Const/ConstGuild.h"

#include "Game/Const/ConstTable.h"

#include <iterator>

constexpr u32 EMBLEM_COUNT = 174, PATTERN_COUNT = 9, SHAPE_COUNT = 32;    // emblem 0 and shape 0 mean none

struct TextureFile { u32 file = 0; };

u32 ConstGuildGetServiceCost(u32 service) {
    static constexpr u32 costs[] = {1000,  10000, 100000, 50000, 100000, 100000, 25000, 50000,
                                    100000, 10000, 25000, 10000, 10000,  10000,  10000};
    ASSERT(service < std::size(costs));
    return costs[service];
}

u32 ConstGuildGetEmblem(u32 emblem) {
    static const ConstTable<TextureFile, EMBLEM_COUNT> emblems{
#include "Game/Const/Data/Emblems.txt"
    };
    return emblem < EMBLEM_COUNT ? emblems[emblem].file : 0;
}
// Entry 0 is counted too, so the highest valid emblem is 173.
u32 ConstGuildGetEmblemCount() { return EMBLEM_COUNT; }

GuildPattern ConstGuildGetPattern(u32 pattern) {
    static constexpr GuildPattern patterns[PATTERN_COUNT] = {
        {90043, 170907}, {90045, 170909}, {90047, 170911}, {90049, 170913}, {90051, 170915},
        {90053, 170917}, {91634, 170919}, {91636, 170921}, {91638, 170923},
    };
    // Patterns have no entry for none: 0 is a real one, and 9 or more also gives files 90043 and
    // 170907.
    return patterns[pattern < PATTERN_COUNT ? pattern : 0];
}
u32 ConstGuildGetPatternCount() { return PATTERN_COUNT; }

u32 ConstGuildGetTabardFile(u32 shape) {
    static const ConstTable<TextureFile, SHAPE_COUNT> shapes{
#include "Game/Const/Data/CapeShapes.txt"
    };
    return shape < SHAPE_COUNT ? shapes[shape].file : 0;
}
u32 ConstGuildGetTabardFileCount() { return SHAPE_COUNT; }

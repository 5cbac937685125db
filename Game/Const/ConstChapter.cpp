/*
 * Looks up a campaign's text ids in a table with one row per campaign and one column per public
 * function. Only the campaign is checked, because the callers pass fixed columns.
 */
#include "Game/Const/ConstChapter.h"

static u32 GetText(u32 chapter, u32 column) {
    static constexpr u32 texts[CHAPTER_COUNT][3] = {
        {41844, 2153, 2154}, {41845, 2155, 40923}, {41846, 40924, 40925},
        {41847, 40926, 40927}, {57896, 57897, 57898}, {72577, 72578, 72579},
    };
    ASSERT(chapter < CHAPTER_COUNT);
    return texts[chapter][column];
}

u32 ConstChapterGetText1(u32 chapter) { return GetText(chapter, 0); }
u32 ConstChapterGetText2(u32 chapter) { return GetText(chapter, 1); }
u32 ConstChapterGetText3(u32 chapter) { return GetText(chapter, 2); }

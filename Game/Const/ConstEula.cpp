/*
 * Looks up licence documents by number, and picks two weekly entries from the clock alone, without
 * stored state. Both lists share the week count but wrap at their own lengths, 9 and 6, so a pair
 * of entries recurs after 18 weeks.
 */
#include "Game/Const/ConstEula.h"

#include "Base/rtl/Time.h"

#include <span>

// The row is found by position, so its first column must equal its index.
const ConstEulaRecord& ConstEulaGet(u32 document) {
    // {document, version, {a text file for each language}}
    static constexpr ConstEulaRecord records[ConstEulaCount] = {
        {0, 17, {144741, 144741, 151419, 144741, 144741, 156337, 144741, 144741, 144741, 144741, 144741}},
        {1, 1, {350944, 350944, 350944, 350944, 350944, 350944, 350944, 350944, 350944, 350944, 350944}},
        {2, 23, {144742, 144742, 144743, 144744, 144745, 144746, 144742, 144742, 144742, 276452, 331960}},
        {3, 10, {156332, 156332, 156332, 156332, 156332, 156332, 156332, 156332, 156332, 156332, 156332}},
        {4, 0, {144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741}},
        {5, 0, {144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741}},
        {6, 0, {144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741, 144741}},
    };
    ASSERT(document < ConstEulaCount);
    return records[document];
}

// Returns this week's entry. The lists of ConstEulaWeeklyEntryA and ConstEulaWeeklyEntryB advance at the same time.
static u32 GetEntryOfWeek(std::span<const u32> entries) {
    constexpr u32 startMinute = 222'660, minutesPerWeek = 10'080;
    // Counts whole weeks since startMinute and wraps them to the list. After ten weeks, list A
    // gives 10 % 9 = 1, entry 130, and list B gives 10 % 6 = 4, entry 6.
    return entries[(TimeGetMinutes() - startMinute) / minutesPerWeek % entries.size()];
}

u32 ConstEulaWeeklyEntryA() {
    static constexpr u32 entries[] = {12, 130, 25, 24, 131, 129, 23, 132, 128};
    return GetEntryOfWeek(entries);
}

u32 ConstEulaWeeklyEntryB() {
    static constexpr u32 entries[] = {28, 9, 14, 92, 6, 30};
    return GetEntryOfWeek(entries);
}

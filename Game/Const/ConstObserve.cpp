/*
 * Turns categories and game values of observed matches into text ids, the former by index and the
 * latter by ranges.
 */
#include "Game/Const/ConstObserve.h"

#include "Engine/Text/Text.h"

#include <iterator>

u32 ConstObserveGetCategory(u32 category) {
    static constexpr u32 names[] = {2663, 2664, 2665, 2666, 2667, 2668, 2669, 65454, 69103, 69104};
    ASSERT(category < std::size(names));
    return names[category];
}

u32 ConstObserveGetGameValue(u32 value) {
    static constexpr struct { u32 first, last, firstText, step; } rows[] = {
        {1, 17, 222119, 2}, {18, 24, 257672, 2}, {100, 101, 2697, 1}, {102, 102, 31743, 0},
    };
    for (const auto& row : rows) {
        // Value 3 gives 222119 + 2 * 2 = 222123. Values between the ranges, such as 25, reach
        // TextIdNone.
        if (value >= row.first && value <= row.last)
            return row.firstText + (value - row.first) * row.step;
    }
    return TextIdNone;
}

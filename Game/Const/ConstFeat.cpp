/*
 * Serves the feats by index, and the skill hints of one group through a cursor that the caller
 * keeps between calls.
 */
#include "Game/Const/ConstFeat.h"

#include "Engine/Text/Text.h"

#include <algorithm>
#include <array>
#include <vector>

static constexpr FeatSetRecord FEATS[] = {
    {0, 3, TextIdNone, 10}, {1, 272, 32475, 50}, {2, 230, 32476, 50},  {3, 273, 32474, 50},  {4, 234, 32477, 50},
    {5, 274, 32473, 50},    {6, 545, 40966, 50}, {7, 554, 40968, 50},  {8, 555, 40970, 50},  {9, 467, 58567, 100},
    {10, 467, 58567, 100},  {11, 37, 62388, 50}, {12, 868, 97484, 100},
};
// ConstFeatGet checks only against FEAT_COUNT, so the table must have exactly that many rows, each
// at the index in its first column.
static_assert(std::size(FEATS) == FEAT_COUNT);

const FeatSetRecord& ConstFeatGet(u32 feat) {
    ASSERT(feat < FEAT_COUNT);
    return FEATS[feat];
}

const SkillHint* ConstFeatNextHint(u32 group, u32& cursor) {
    static const std::vector<SkillHint> hints = {
#include "Game/Const/Data/SkillHints.txt"
    };
    while (cursor < hints.size()) {
        if (hints[cursor++].group == group)
            return &hints[cursor - 1];
    }
    return nullptr;
}

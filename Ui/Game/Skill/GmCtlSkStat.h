#pragma once
#include "Engine/Frame/Frame.h"

// A cost or time of a skill: a number with an icon. Create parameter: SkStat.
intptr_t GmCtlSkStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum SkStatKind : u32 {
    SK_STAT_NONE = 0, SK_STAT_ADRENALINE = 1, SK_STAT_ENERGY = 3, SK_STAT_SACRIFICE = 4, SK_STAT_ACTIVATION = 5,
    SK_STAT_RECHARGE = 6, SK_STAT_UPKEEP = 7, SK_STAT_STRAIN = 9,
};
struct SkStat { u32 skill; SkStatKind kind; };

bool SkStatExists(const SkStat& stat);              // whether the skill has this cost or time
u32  SkStatGetAdrenalineStrikes(u32 skill);         // adrenaline cost, in strikes

// Lists and cards show up to four costs and times of a skill. From the left: an additional cost, the main cost,
// activation and recharge.
constexpr u32 SK_STAT_COLUMNS = 4;
constexpr f32 SK_STAT_WIDTH = 35;
SkStatKind SkStatGetKindInColumn(u32 skill, u32 column);

#pragma once
#include "Engine/Frame/Frame.h"

// One of a skill's costs or times: a number and its sign. Create parameter: an SkStat.
intptr_t GmCtlSkStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum SkStatKind : u32 {
    SK_STAT_NONE = 0, SK_STAT_ADRENALINE = 1, SK_STAT_ENERGY = 3, SK_STAT_SACRIFICE = 4, SK_STAT_ACTIVATION = 5,
    SK_STAT_RECHARGE = 6, SK_STAT_UPKEEP = 7, SK_STAT_STRAIN = 9,
};
struct SkStat { u32 skill; SkStatKind kind; };

bool SkStatApplies(const SkStat& stat);
u32  SkStatGetStrikes(u32 skill);                   // of adrenaline that it needs

// Lists and cards have room for four: from the left what else it costs, its cost, activation and recharge.
constexpr u32 SK_STAT_COLUMNS = 4;
constexpr f32 SK_STAT_WIDTH = 35;
SkStatKind SkStatOfColumn(u32 skill, u32 column);

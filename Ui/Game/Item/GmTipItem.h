#pragma once
#include "Engine/Frame/Frame.h"
#include "Item/ItCliName.h"

// Procedures of item tooltips, for FrameSetTooltip. The comment after each names the record to pass.

struct TipItemRecord { u32 item, nameFlags = ITEM_NAME_ALL; };
struct TipItemCountRecord { u32 item, count, nameFlags = ITEM_NAME_ALL; };
struct TipItemPairRecord { u32 first, second, nameFlags = ITEM_NAME_ALL; };
constexpr u32 TIP_ITEM_FOR_OWNER = 0x400;           // style: describes the effects at the owner's level

intptr_t GmTipItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);            // TipItemRecord
intptr_t GmTipPvpItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // TipItemRecord
intptr_t GmTipPvpModProc(const FrameMsg& msg, FrameArg a, FrameArg b);          // TipItemRecord
intptr_t GmTipItemCountProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // TipItemCountRecord
intptr_t GmTipItemUnitProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // TipItemCountRecord: a batch's size
intptr_t GmTipItemPairProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // TipItemPairRecord
intptr_t GmTipMaterialProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // u32: the material

void GmTipItemSet(HFrame frame, u32 item);          // sets GmTipItemProc; 0: no tooltip

#pragma once
#include "Engine/Frame/Frame.h"
#include "Item/ItCliName.h"

// The tooltips of items, for FrameSetTooltip. Each takes the record named.

struct TipItemRecord { u32 item, nameFlags = ITEM_NAME_ALL; };
struct TipItemCountRecord { u32 item, count, nameFlags = ITEM_NAME_ALL; };
struct TipItemPairRecord { u32 first, second, nameFlags = ITEM_NAME_ALL; };
constexpr u32 TIP_ITEM_FOR_OWNER = 0x400;           // style: as it works for the level of its owner

intptr_t GmTipItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);            // TipItemRecord
intptr_t GmTipPvpItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // TipItemRecord
intptr_t GmTipPvpModProc(const FrameMsg& msg, FrameArg a, FrameArg b);          // TipItemRecord
intptr_t GmTipItemCountProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // TipItemCountRecord
intptr_t GmTipItemUnitProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // TipItemCountRecord: a batch
intptr_t GmTipItemPairProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // TipItemPairRecord
intptr_t GmTipMaterialProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // u32: its kind

void GmTipItemSet(HFrame frame, u32 item);          // the usual one; 0: none

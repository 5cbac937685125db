#pragma once
#include "Base/rtl/Types.h"

// The looks of agents that differ from their definition, and their equipment.

// An override model replaces an agent's equipment with five pieces of its own.
constexpr u32 CHAR_PIECES = 5;
u32 CharCliGetAgentOverrideModel(u32 agent);                // 0: none
u32 CharCliGetAgentOverridePiece(u32 agent, u32 piece);     // file id in the low half, flags in the high half
u32 CharCliGetAgentOverrideColor(u32 agent, u32 piece);

u32 CharCliGetAgentLevel(u32 agent);

// Slots as numbered by character models; the server numbers them differently.
constexpr u32 CHAR_EQUIP_SLOTS = 9;
u32 CharCliGetAgentEquipment(u32 agent, u32 slot);          // the item, 0: none
u32 CharCliGetAgentBundle(u32 agent);                       // the item that it carries in its hands, 0: none
u32 CharCliSlotToView(u32 serverSlot);
u32 CharCliSlotFromView(u32 viewSlot);

u32 CharCliGetKind64Agent();                                // the agent that property 64 named last

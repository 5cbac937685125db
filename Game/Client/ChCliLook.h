#pragma once
#include "Base/rtl/Types.h"

// The equipment of agents, and changes to the appearance that their definition describes.

// An override model replaces an agent's equipment with five pieces.
constexpr u32 CHAR_PIECES = 5;
u32 CharCliGetAgentOverrideModel(u32 agent);                // 0: none
// Returns the item model or file in the low half, and the dye material in the high half.
u32 CharCliGetAgentOverridePiece(u32 agent, u32 piece);
u32 CharCliGetAgentOverrideColor(u32 agent, u32 piece);

u32 CharCliGetAgentLevel(u32 agent);

// Equipment slots as character models number them. The server uses other numbers.
constexpr u32 CHAR_EQUIP_SLOT_COUNT = 9;
u32 CharCliGetAgentEquipment(u32 agent, u32 slot);          // the item, or 0
u32 CharCliGetAgentBundle(u32 agent);                       // the item carried in both hands, or 0
u32 CharCliSlotToView(u32 serverSlot);
u32 CharCliSlotFromView(u32 viewSlot);

u32 CharCliGetKind64Agent();                                // the agent that property 64 named last

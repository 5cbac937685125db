#pragma once
#include "Engine/Frame/Frame.h"
#include "Ui/Game/GmViewEvent.h"

// What the windows share that handle items.

// Dragging. The payload is the item.
struct FrameDragMsg;
void GmItemBeginDrag(HFrame source, u32 flags, u32 kind, u32 item);
u32  GmItemOfDrag(const FrameDragMsg& drag);
bool GmItemDragSplits(const FrameDragMsg& drag);            // the player holds the key that takes a part of a stack
void GmItemShowDropCursor(HFrame source, bool isAccepted);
void GmItemShowGrabCursor(HFrame frame, bool canGrab);

// Asks the game view for a move, as UI_MSG_MOVE_REQUESTED. Only a stack can be split.
void GmItemAskMove(u32 item, u32 bag, u32 slot, bool wantsSplit);

// b: u32, an agent, which the window overwrites that shows somebody's equipment
constexpr u32 UI_MSG_QUERY_EQUIPMENT_AGENT = 0x1000019A;

// Masks have a bit for each equipment slot.
bool GmItemHasArmorSlot(u32 mask);
bool GmItemHasWeaponSlot(u32 mask);

// The player's character and heroes have inventories; 0 for all others.
u32  GmItemGetItemsAgent(u32 inventory);
u32  GmItemGetAgentItems(u32 agent);

void GmItemEquip(u32 item, u32 agent);
void GmItemUnequipToBag(u32 agent, u32 equipSlot, u32 bag, u32 slot);
// Moves, splits or takes off. A bag that isn't empty stays: the answer is how many items it holds, else 0.
u32  GmItemMoveToBag(u32 item, u32 quantity, u32 bag, u32 slot);

bool GmDyeCanDye(u32 item);

#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Ui/Game/GmViewEvent.h"

// Functions that the windows with items share.

// Dragging items. The payload of the drag is the item.
struct FrameDragMsg;
void GmItemBeginDrag(HFrame source, u32 flags, u32 kind, u32 item);
u32  GmItemGetDragged(const FrameDragMsg& drag);
bool GmItemIsSplitDrag(const FrameDragMsg& drag);           // with Shift, the player drags part of a stack
void GmItemShowDropCursor(HFrame source, bool isAccepted);
void GmItemShowGrabCursor(HFrame frame, bool canGrab);

// Requests that the game view moves an item (UI_MSG_MOVE_REQUESTED). `isSplit` only has an effect for stacks.
void GmItemRequestMove(u32 item, u32 bag, u32 slot, bool isSplit);

// Asks whose equipment is open. The equipment window sets the value to that agent, unless the window is closed.
constexpr FrameEvent<u32&> UI_MSG_QUERY_EQUIPMENT_AGENT = 0x1000019A;

// `mask` has a bit for each equipment slot.
bool GmItemHasArmorSlot(u32 mask);
bool GmItemHasWeaponSlot(u32 mask);

// Convert between an agent and its inventory. Only the player's character and heroes have one; returns 0 for others.
u32  GmItemGetItemsAgent(u32 inventory);
u32  GmItemGetAgentItems(u32 agent);

void GmItemEquip(u32 item, u32 agent);
void GmItemUnequipToBag(u32 agent, u32 equipSlot, u32 bag, u32 slot);
// Moves an item into a bag, splits a stack or takes off a worn item. A bag that contains items isn't moved: returns the
// number of these items, otherwise 0.
u32  GmItemMoveToBag(u32 item, u32 quantity, u32 bag, u32 slot);

bool GmDyeCanDye(u32 item);

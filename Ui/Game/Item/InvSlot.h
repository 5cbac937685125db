#pragma once
#include "Engine/Frame/Frame.h"

// A slot for one item, based on GmCtlItemImageProc. The item can be dragged out of it. Other items can be dropped into
// the slot, or used on the item in it.
intptr_t InvSlotProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum InvSlotFlag : u32 {
    INV_SLOT_TAKES_EMPTY_BAG = 0x1, INV_SLOT_TAKES_FULL_BAG = 0x2, INV_SLOT_TAKES_ITEM = 0x4,
    INV_SLOT_GREY = 0x8,
    INV_SLOT_IN_USE = 0x20, INV_SLOT_PROTECTED = 0x40, INV_SLOT_TIP_LEFT = 0x80,
    INV_SLOT_FIXED = 0x100,                         // items can't be dragged out or equipped here
    INV_SLOT_NO_SWAP_WITH_WORN = 0x200,             // if it has an item, refuses equipped ones
    INV_SLOT_COUNT = 0x800,
};
enum InvSlotImage : u32 {                           // cells of a sheet with 5 columns and 4 rows
    INV_IMAGE_HEAD, INV_IMAGE_CHEST, INV_IMAGE_GLOVES, INV_IMAGE_LEGS, INV_IMAGE_BOOTS = 5,
    INV_IMAGE_MAIN_HAND, INV_IMAGE_OFF_HAND, INV_IMAGE_COSTUME_HEAD = 9, INV_IMAGE_BACKPACK, INV_IMAGE_BAG,
    INV_IMAGE_POUCH, INV_IMAGE_OPEN, INV_IMAGE_COSTUME, INV_IMAGE_NONE, INV_IMAGE_WORN, INV_IMAGE_NO_CAPE,
    INV_IMAGE_CAPE,
};
void InvSlotDrawImage(HFrame frame, const FrameRect& rect, u32 image);

struct InvUseDrag {
    u32 kind;                                       // GM_DRAG_USE or one of GM_DRAG_USE_...
    HGrTexture image;                               // shown at the pointer, or null
};
enum : u32 {
    INV_SLOT_BEGIN_USE = 71,                        // a: InvUseDrag; the player then clicks the target
    INV_SLOT_SET_IMAGE = 72,                        // a: InvSlotImage
    INV_SLOT_SET_EQUIP_MASK = 73,                   // a: mask of the equipment slots that it represents
    INV_SLOT_SET_FLAGS = 74,
    INV_SLOT_SET_ITEM = 76,
    INV_SLOT_SET_OFFERED = 77,                      // a: whether the item is offered in a trade
};
struct InvDrop { u32 item; bool isSplit; };
enum : u32 {
    INV_SLOT_NOTIFY_BOOK_PAGE = 6,                  // a: BookPageDrag, dropped
    INV_SLOT_NOTIFY_CLICK = 7, INV_SLOT_NOTIFY_DOUBLE_CLICK = 8,
    INV_SLOT_NOTIFY_DRAG_HOVER = 9,
    INV_SLOT_NOTIFY_DROP = 10,                      // a: InvDrop
    INV_SLOT_NOTIFY_EQUIP = 11,                     // a: the item
    INV_SLOT_NOTIFY_DRAG_ENDED = 12,
};
constexpr f32 INV_DRAG_HOVER_SECONDS = 0.5f;

// Returns what happens when a salvage kit is dropped on the item: GM_DROP_SALVAGE, GM_DROP_SALVAGE_PARTS or
// GM_DROP_REFUSE.
s32  InvGetSalvageDropAnswer(u32 kit, u32 item);
bool InvHasMaterials(u32 item);                     // that can be salvaged
bool InvCanSalvageMaterials(u32 kit, u32 item);
enum InvKitKind : u32 {
    KIT_IDENTIFY = 1,
    KIT_SALVAGE = 2,
    KIT_PLAIN_SALVAGE = 3,
    KIT_SAFE_SALVAGE = 6,
    KIT_WITHOUT_TARGET = 7
};

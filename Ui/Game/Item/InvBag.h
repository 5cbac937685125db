#pragma once
#include "Ui/Game/Item/Inv.h"

// The views of bags that the inventory's windows are made of.

enum : u32 {                                        // style of InvBagProc and InvElementBagProc
    INV_BAG_BARE = 0x400,                           // without a panel behind it
    INV_BAG_FLOWS = 0x800,                          // has as many columns as there is room for, at least five
    INV_BAG_JOINED = 0x1000,                        // its first row goes on where the bag before it ends
};
enum : u32 { INV_BAG_TAKE = 64 };                   // a: InvDrop; into any slot
enum : u32 { INV_BAG_NOTIFY_DRAG_ENDED = 6, INV_BAG_NOTIFY_RESIZED = 7 };
constexpr FrameSize INV_SLOT_PITCH = {41, 50};
constexpr u32 INV_BAG_COLUMNS = 5;

// The storage of materials: a count for each kind. Create parameter: the bag's index.
intptr_t InvElementBagProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The five carried bags, and the trash.
intptr_t InvBagsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { INV_BAGS_SET_OPEN = 64 };              // a: bag index
enum : u32 { INV_BAGS_NOTIFY_CLICK = 6, INV_BAGS_NOTIFY_DRAG_RESTS = 7 };       // a: bag index

// For both kinds of view: the panel behind it, and the border that it has as a window of its own.
void InvBagAddPanel(HFrame view);
struct FrameContentMsg;
void InvBagDrawBorder(HFrame view, const FrameContentMsg& content);

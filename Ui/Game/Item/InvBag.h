#pragma once
#include "Ui/Game/Item/Inv.h"

// Parts of the inventory's windows that show bags.

enum : u32 {                                        // style of InvBagProc and InvElementBagProc
    INV_BAG_NO_PANEL = 0x400,                       // without a panel behind the slots
    INV_BAG_FIT_COLUMNS = 0x800,                    // as many columns as fit, but at least five
    INV_BAG_JOINED = 0x1000,                        // the first row continues the last row of the previous bag
};
enum : u32 { INV_BAG_MOVE_ITEM = 64 };              // a: InvDrop; moves the item into any slot
enum : u32 { INV_BAG_NOTIFY_DRAG_ENDED = 6, INV_BAG_NOTIFY_RESIZED = 7 };
constexpr FrameSize INV_SLOT_PITCH = {41, 50};
constexpr u32 INV_BAG_COLUMNS = 5;

// The storage for materials, with a count for each material. Create parameter: the bag index.
intptr_t InvElementBagProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The five carried bags and the trash.
intptr_t InvBagsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { INV_BAGS_SET_OPEN = 64 };              // a: bag index
enum : u32 { INV_BAGS_NOTIFY_CLICK = 6, INV_BAGS_NOTIFY_DRAG_HOVER = 7 };       // a: bag index

// For InvBagProc and InvElementBagProc: add the panel behind the slots, and draw the border that a bag has if it is a
// separate window.
void InvBagAddPanel(HFrame view);
struct FrameContentMsg;
void InvBagDrawBorder(HFrame view, const FrameContentMsg& content);

#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Net/Conn/GcAccount.h"

#include <memory>

class UiChModel;

// The screen for selecting, creating, renaming and deleting the account's characters. The parent displays their models
// and chooses their outfits.
intptr_t UiChSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    UI_SELECT_GET_SLOT = 64,                      // returns the selected slot, -1: none
    UI_SELECT_PLAY = 65,                          // a: name
    UI_SELECT_SELECT = 66,                        // a: name; without a notification
    UI_SELECT_RELOAD = 67,                        // the account may have changed
};
struct UiChSlot {
    GcCharacterRecord character = {};
    std::shared_ptr<UiChModel> model;             // null: the slot is empty
};
enum : u32 {
    UI_SELECT_NOTIFY_ACCOUNT = 6,
    UI_SELECT_NOTIFY_ADD = 7,                     // a: UiChSlot, for the next slot
    UI_SELECT_NOTIFY_CREATE = 8,                  // a: slot
    UI_SELECT_NOTIFY_CLEAR = 9,                   // after every change, before all slots are added again
    UI_SELECT_NOTIFY_LOG_OUT = 11,
    UI_SELECT_NOTIFY_STORE = 12,                  // a: StoreOpening
    UI_SELECT_NOTIFY_PLAY = 14,                   // a: UiPlayRecord
    UI_SELECT_NOTIFY_SELECTED = 15,               // a: name, empty for none
};
struct StoreOpening;
constexpr FrameEvent<StoreOpening&> UI_MSG_GET_STORE_OPENING = 0x1000017D;      // answered by this screen

// ---- Parts of the screen ----

// Shows a card for each slot, with an animated portrait.
intptr_t UiChSelectorProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_SELECTOR_ADD = 64,                         // a: UiChSlot
    UI_SELECTOR_CLEAR = 65,
    UI_SELECTOR_SELECT = 66,                      // a: name; an empty name deselects the current character
    UI_SELECTOR_GET_SLOT = 67,                    // returns the selected slot, -1: none
};
constexpr u32 UI_SELECTOR_NOTIFY_PICKED = 7;      // a: name, empty for a free slot; b: whether by a double click

// Describes a character: name, profession, level and so on.
intptr_t UiChInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_CH_INFO_SHOW = 69;               // a: GcCharacterRecord

// Advertises something that the account doesn't have yet. Create parameter: the current promotions, as a mask from the
// auth server.
intptr_t UiChOfferProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_CH_OFFER_NOTIFY_CLICK = 6;

// Dialogs for a character. Create parameter: the character's name. Those for renaming send the request themselves. The
// one for deleting only asks the player, and the parent has to send the request.
intptr_t UiChRenameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiChPaidRenameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiChDeleteProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_CH_DIALOG_NOTIFY_DONE = 6,                 // a: GcRenameResult, or the name of the character to delete
    UI_CH_DIALOG_NOTIFY_CANCELLED = 7,
};

#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/ChCliEvent.h"

// The window of somebody who offers services: a page for each offer.
intptr_t VnFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { VENDOR_ADD_OFFER = 64 };               // a: VendorOffer

// Of an offer, and of the requests that its page sends.
enum VendorKind : u32 {
    VENDOR_ACCOUNT_NAME, VENDOR_BUY, VENDOR_COLLECT, VENDOR_CRAFT, VENDOR_CUSTOMIZE, VENDOR_GUILD_SERVICE,
    VENDOR_GUILD_FACTION, VENDOR_GUILD_REGISTER = 8, VENDOR_GUILD_CAPE, VENDOR_LEARN_SKILL, VENDOR_SELL,
    VENDOR_TRADER_BUY, VENDOR_TRADER_SELL, VENDOR_UNLOCK_HERO, VENDOR_UNLOCK_ITEM, VENDOR_UNLOCK_SKILL,
};

// The pages. Create parameter: the VendorOffer, valid during that message.
enum : u32 { VENDOR_PAGE_TAB_CHOSEN = 64 };         // to every page, whichever tab it was
enum : u32 { VENDOR_PAGE_NOTIFY_EXIT = 6 };         // closes the window
intptr_t VnAcctNameSetProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnBuyProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnCollectProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnCraftProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnCustomizeProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnSellProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnTradeBuyProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnTradeSellProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { VENDOR_TEXT_EXIT = 967, VENDOR_TEXT_YOUR_GOLD = 1043 };
enum VendorSound : u32 {
    VENDOR_SOUND_BOUGHT = 144759,
    VENDOR_SOUND_MADE = 144760,
    VENDOR_SOUND_SOLD = 144761,
    VENDOR_SOUND_CUSTOMIZED = 144762,
};
u32  VnResultTextId(u32 kind, u32 result);
void VnShowNotice(HFrame page, u32 childId, u32 text, const char16_t* name = nullptr);      // in place of the last one

// The requests of a page that wait for their answers. The page hands it UI_MSG_VENDOR_RESULT and UI_MSG_VENDOR_DONE.
class VnRequest {
public:
    void Listen(HFrame page, u32 kind, u32 noticeChildId, u32 soundFile);       // registers the two; sound 0: none
    void Sent(bool wasSent);
    bool IsPending() const { return m_pending; }
    bool IsAwaited() const;                         // who clicks again now only wonders why nothing happens

    // True when it was the answer to one of them. The notice is shown then, or the sound played.
    bool OnResult(const VendorMsg& answer, const char16_t* name = nullptr);     // for a notice that names something
    bool OnDone(const VendorMsg& answer);

private:
    HFrame m_page = 0;
    u32  m_kind = 0, m_notice = 0, m_sound = 0;
    u32  m_pending = 0;                             // a merchant takes several orders at once
    u32  m_sentMs = 0;
};

#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/ChCliEvent.h"

#include <set>
#include <span>
#include <vector>

// The window of somebody who offers services: a page for each offer.
intptr_t VnFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { VENDOR_ADD_OFFER = 64 };               // a: VendorOffer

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
constexpr f32 VENDOR_BUTTON_WIDTH = 120;            // of the buttons at the bottom of each page
enum VendorSound : u32 {
    VENDOR_SOUND_BOUGHT = 144759,
    VENDOR_SOUND_MADE = 144760,
    VENDOR_SOUND_SOLD = 144761,
    VENDOR_SOUND_CUSTOMIZED = 144762,
};
u32  VnResultTextId(u32 kind, u32 result);
void VnShowNotice(HFrame page, u32 childId, u32 text, const char16_t* name = nullptr);      // in place of the last one

// What the player still has of an item when all that he has asked for is granted. The next order is worked out from it.
u32 VnGetLeft(u32 item);
constexpr u32 VN_GOLD = ~0u;                        // in the place of an item: what he carries
struct VnShare { u32 item, quantity; };
constexpr u32 UI_MSG_VENDOR_LEFT = 0x100001D0;      // ItemMsg: that has changed

// What a page has asked for, until it is answered, however late, or the page goes. The page hands it
// UI_MSG_VENDOR_RESULT and UI_MSG_VENDOR_DONE, each of which is for the oldest order.
class VnRequest {
public:
    VnRequest();
    VnRequest(const VnRequest&) = delete;
    ~VnRequest();

    void Listen(HFrame page, u32 kind, u32 noticeChildId, u32 soundFile);       // of the answers; sound 0: none
    // about: what can't be asked for again until then, 0: nothing. given: what the player gives away of his own.
    void Sent(bool wasSent, u32 about = 0, std::span<const VnShare> given = {});
    bool IsPending() const { return !m_orders.empty(); }
    bool IsPending(u32 about) const;
    bool WasGranted(u32 about) const { return m_granted.contains(about); }      // a successful order was about it

    // True when it was the answer to one of them. The notice is shown then, or the sound played.
    bool OnResult(const VendorMsg& answer, const char16_t* name = nullptr);     // for a notice that names something
    bool OnDone(const VendorMsg& answer);

private:
    friend u32 VnGetLeft(u32 item);
    struct Order {
        u32 about;
        std::vector<VnShare> left;                  // what he keeps of what he gives
    };
    bool IsAnswered(const VendorMsg& answer);

    HFrame m_page = 0;
    u32  m_kind = 0, m_notice = 0, m_sound = 0;
    std::vector<Order> m_orders;                    // the oldest first
    std::set<u32> m_granted;
};

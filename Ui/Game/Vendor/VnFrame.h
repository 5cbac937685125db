#pragma once
#include "Game/Client/ChCliEvent.h"
#include "Item/ItCliEvent.h"
#include "Ui/UiPage.h"

#include <set>
#include <span>
#include <vector>

// The window of a vendor, a character who offers services. It has a page for each offer.
intptr_t VnFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { VENDOR_ADD_OFFER = 64 };               // a: VendorOffer

// The pages. Create parameter: a VendorOffer that is only valid while the page is being created.
enum : u32 { VENDOR_PAGE_TAB_CHOSEN = 64 };         // sent to all pages when any tab is selected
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
u32  VnResultTextId(u32 kind, u32 result);          // explains why a request failed
void VnShowNotice(HFrame page, u32 childId, u32 text, const char16_t* name = nullptr);      // replaces the last one

// Returns how much of an item the player will still have if all pending orders succeed. This limits further orders.
u32 VnGetRemaining(u32 item);
constexpr u32 VN_GOLD = ~0u;                        // instead of an item: the gold that the player carries
struct VnAmount { u32 item, quantity; };
// Sent when VnGetRemaining returns another amount for an item than before.
constexpr FrameEvent<ItemMsg> UI_MSG_VENDOR_REMAINING_CHANGED = 0x100001D0;

// The orders of a page that the server hasn't answered yet. They are discarded when the answer arrives, however late,
// or when the page is destroyed. The page passes each UI_MSG_VENDOR_RESULT to OnResult and each UI_MSG_VENDOR_DONE to
// OnDone. Both answer the oldest order.
class VnRequest {
public:
    VnRequest();
    VnRequest(const VnRequest&) = delete;
    ~VnRequest();

    // Sets which type of answers to handle, and how to report them: failures in a notice, successes with a sound.
    void Listen(HFrame page, u32 kind, u32 noticeChildId, u32 soundFile);       // `soundFile` 0: none
    // Adds an order if its request was sent. `subject` is what can't be ordered again until the answer arrives, or 0.
    // `given` is what the player gives away.
    void Sent(bool wasSent, u32 subject = 0, std::span<const VnAmount> given = {});
    bool IsPending() const { return !m_orders.empty(); }
    bool IsPending(u32 subject) const;
    bool WasGranted(u32 subject) const { return m_granted.contains(subject); }    // an order of it has succeeded

    // These return true if the message answers one of the orders. OnResult reports why an order failed; some of these
    // notices contain `name`. OnDone plays the sound.
    bool OnResult(const VendorMsg& answer, const char16_t* name = nullptr);
    bool OnDone(const VendorMsg& answer);

private:
    friend u32 VnGetRemaining(u32 item);
    struct Order {
        u32 subject;
        std::vector<VnAmount> remaining;            // what the player keeps of `given`
    };
    bool RemoveAnsweredOrder(const VendorMsg& answer);   // false: the message answers none

    HFrame m_page = 0;
    u32  m_kind = 0, m_notice = 0, m_sound = 0;
    std::vector<Order> m_orders;                    // the oldest first
    std::set<u32> m_granted;
};

// The base class of pages whose orders are answered by UI_MSG_VENDOR_RESULT and UI_MSG_VENDOR_DONE.
class CVnPage : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CVnPage::OnResult>(UI_MSG_VENDOR_RESULT), On<&CVnPage::OnDone>(UI_MSG_VENDOR_DONE),
        };
    }

    virtual void OnResult(const VendorMsg& answer);
    void OnDone(const VendorMsg& answer);

protected:
    ~CVnPage() = default;
    virtual void OnOrderDone() {}                   // an order has succeeded; the page may exit now
    virtual void OnAnswered() = 0;                  // after each answer: updates what depends on pending orders

    VnRequest m_request;
};

/*
 * Runs the vendor window and keeps track of the orders that its pages have sent. The window turns
 * each offer into a tab whose page depends on the kind of the offer. A page based on CVnPage owns
 * a VnRequest: Listen sets it up, Sent records an order, and OnResult or OnDone removes the oldest
 * one. All existing requests are in one shared list, so VnGetRemaining takes the orders of every
 * page into account, not just those of the page that asks.
 */
#include "Ui/Game/Vendor/VnFrame.h"
#include "Base/rtl/Log.h"
#include "Engine/Controls/CtlPage.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnUnlock.h"
#include "Ui/UiError.h"

namespace {

// The kind of an offer is the index, so the order of the entries matters. An entry without a page
// keeps the later ones in place, and AddOffer refuses its kind.
constexpr struct { FrameProc page; u32 title; } PAGES[] = {
    {VnAcctNameSetProc, 58765},     {VnBuyProc, 964},          {VnCollectProc, 968},
    {VnCraftProc, 972},             {VnCustomizeProc, 977},    {VnGuildAddServiceProc, 980},
    {VnGuildAdjustFactionProc, 1008}, {nullptr, TextIdNone},   {VnGuildRegisterProc, 1023},
    {VnGuildTabardProc, 1036},      {VnLearnSkillProc, 1038},  {VnSellProc, 1045},
    {VnTradeBuyProc, 1049},         {VnTradeSellProc, 1056},   {VnUnlockHeroProc, 36206},
    {VnUnlockItemProc, 1071},       {VnUnlockSkillProc, 1077},
};

class CVendor : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CVendor::AddOffer>(VENDOR_ADD_OFFER)}; }

    void OnCreate(FrameArg) override {
        FrameCreate(frame, FRAME_STYLE_FILL | FRAME_STYLE_RESIZE_PARENT | CTL_PAGE_HIDE_SINGLE_TAB, CHILD_PAGES,
                    UiPageTabProc);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, CHILD_PAGES, measure); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_PAGE_NOTIFY_CHANGED) {
            // AddOffer numbers the pages from 0 without gaps, so counting up to m_pageCount
            // reaches each of them.
            for (u32 key = 0; key < m_pageCount; ++key)
                FrameSendMessage(HFrame(Send(CHILD_PAGES, CTL_PAGE_GET, key)), VENDOR_PAGE_TAB_CHOSEN);
        } else if (notify.code == CTL_PAGE_NOTIFY_PAGE &&
                   notify.a.Ref<CtlPageNotify>().code == VENDOR_PAGE_NOTIFY_EXIT) {
            FrameDestroy(frame);
        }
    }

    void AddOffer(const VendorOffer& offer) {
        constexpr u32 maxPageCount = 32;
        const u32 kind = offer.kind;
        // The range is checked first because the second test already reads the table.
        if (kind >= std::size(PAGES) || !PAGES[kind].page || m_pageCount == maxPageCount) {
            LogPrintf(LOG_ERROR, "The vendor window can't add a page for an offer of type %u", kind);
            return;
        }
        // The page gets a pointer to the caller's offer, so it must copy what it needs while it is
        // being created. The old count is the key of the new page.
        CtlPageAdd(Child(CHILD_PAGES), TextEncodeId(PAGES[kind].title), 0, m_pageCount, PAGES[kind].page, &offer);
        ++m_pageCount;
        FrameUpdateSize(frame);
    }

private:
    static constexpr u32 CHILD_PAGES = 0;
    u32 m_pageCount = 0;
};

void NotifyRemainingChanged(std::span<const VnAmount> amounts) {
    for (const VnAmount& amount : amounts)
        NotifyWindows(UI_MSG_VENDOR_REMAINING_CHANGED, ItemMsg{amount.item});
}

// These are plain pointers. Each request adds itself when constructed and removes itself when
// destroyed, so a request must stay at the same address all its life.
std::vector<const VnRequest*> s_requests;           // of all open pages

}  // namespace

intptr_t VnFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CVendor>(msg, a, b); }

// Result 2 means a taken name only for the two kinds that register one; for other kinds the table
// gives the general text. Results of 20 and above are past the table and get that text, too.
u32 VnResultTextId(u32 kind, u32 result) {
    constexpr u32 failedText = 1084, resultNameTaken = 2, accountNameTakenText = 58770, guildNameTakenText = 1033;
    constexpr u32 texts[] = {                           // by result
        failedText, 58771, failedText, 1083, failedText, 1085, 1086, 1088, 1089, 1087,
        1055, 1064, 1035, failedText, 1034, 1091, failedText, 1090, 1092, 1093,
    };
    if (result == resultNameTaken && (kind == VENDOR_ACCOUNT_NAME || kind == VENDOR_GUILD_REGISTER))
        return kind == VENDOR_ACCOUNT_NAME ? accountNameTakenText : guildNameTakenText;
    return result < std::size(texts) ? texts[result] : failedText;
}

void VnShowNotice(HFrame page, u32 childId, u32 text, const char16_t* name) {
    // The new notice uses the same child id, so the old one has to go first.
    FrameDestroy(FrameGetChild(page, childId));
    UiMessageBoxCreate(page, childId, name ? TextEncodeIdArgs(text, {{TextStr1, name}}) : TextEncodeId(text));
}

// Returns how many pieces of a stack, or how much gold, are left after the orders that the server hasn't answered yet.
u32 VnGetRemaining(u32 item) {
    // An item without a quantity counts as one.
    u32 remaining = item == VN_GOLD ? ItCliGetGoldCharacter() : std::max(ItCliGetItemQuantity(item), 1u);
    // Each order stores what is left after it and all earlier ones, so the lowest number applies.
    for (const VnRequest* request : s_requests) {
        for (const auto& order : request->m_orders) {
            for (const VnAmount& amount : order.remaining)
                if (amount.item == item)
                    remaining = std::min(remaining, amount.quantity);
        }
    }
    return remaining;
}

VnRequest::VnRequest() { s_requests.push_back(this); }
VnRequest::~VnRequest() { std::erase(s_requests, this); }

void VnRequest::Listen(HFrame page, u32 kind, u32 noticeChildId, u32 soundFile) {
    m_page = page;
    m_kind = kind;
    m_notice = noticeChildId;
    m_sound = soundFile;
}

void VnRequest::Sent(bool wasSent, u32 subject, std::span<const VnAmount> given) {
    // No answer will come for a request that wasn't sent, and recording it would leave its subject
    // pending.
    if (!wasSent)
        return;
    std::vector<VnAmount> remaining;
    for (const VnAmount& amount : given) {
        // Includes the earlier orders. With a stack of 100, an order for 30 stores 70, and a
        // second one for 20 stores 50. Storing what is left, not what is given, avoids subtracting
        // the 30 twice if the stack already shrinks to 70 before the answer is handled.
        const u32 available = VnGetRemaining(amount.item);
        // Giving more than is available leaves 0; without the minimum the unsigned difference
        // would wrap around.
        remaining.push_back({amount.item, available - std::min(available, amount.quantity)});
    }
    m_orders.push_back({subject, remaining});
    NotifyRemainingChanged(remaining);
}

bool VnRequest::IsPending(u32 subject) const {
    // Subject 0 stands for an order that blocks nothing, so it is never pending.
    return subject && std::ranges::count(m_orders, subject, &Order::subject);
}

bool VnRequest::RemoveAnsweredOrder(const VendorMsg& answer) {
    if (answer.kind != m_kind || m_orders.empty())
        return false;
    // Copied because erasing the order destroys its list. The windows are notified only after
    // that, so that VnGetRemaining no longer counts the order when they ask.
    const std::vector<VnAmount> remaining = m_orders.front().remaining;
    m_orders.erase(m_orders.begin());
    NotifyRemainingChanged(remaining);
    return true;
}

bool VnRequest::OnResult(const VendorMsg& answer, const char16_t* name) {
    if (!RemoveAnsweredOrder(answer))
        return false;
    VnShowNotice(m_page, m_notice, VnResultTextId(m_kind, answer.result), name);
    return true;
}

bool VnRequest::OnDone(const VendorMsg& answer) {
    // Read before the order is removed, as it can't be found afterwards.
    const u32 subject = m_orders.empty() ? 0 : m_orders.front().subject;
    if (!RemoveAnsweredOrder(answer))
        return false;
    m_granted.insert(subject);
    if (m_sound)
        ItemPlaySound(m_sound);
    return true;
}

void CVnPage::OnResult(const VendorMsg& answer) {
    // OnAnswered runs even if the answer belongs to none of this page's orders.
    m_request.OnResult(answer);
    OnAnswered();
}

void CVnPage::OnDone(const VendorMsg& answer) {
    if (m_request.OnDone(answer))
        OnOrderDone();
    // OnOrderDone may have closed the page, and then there is nothing left to update.
    if (IsAlive())
        OnAnswered();
}

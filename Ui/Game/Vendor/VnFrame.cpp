#include "Ui/Game/Vendor/VnFrame.h"

#include "Base/rtl/Log.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/NotifyWindows.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnUnlock.h"
#include "Ui/UiError.h"

namespace {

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
    void OnCreate(FrameArg) override {
        FrameCreate(frame, FRAME_STYLE_FILL | FRAME_STYLE_SIZE_PARENTS | CTL_PAGE_HIDE_SINGLE_TAB, CHILD_PAGES,
                    UiPageTabProc);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, CHILD_PAGES, measure); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_PAGE_NOTIFY_CHANGED) {
            for (u32 key = 0; key < m_pages; ++key)
                FrameSendMessage(HFrame(Send(CHILD_PAGES, CTL_PAGE_GET, key)), VENDOR_PAGE_TAB_CHOSEN);
        } else if (notify.code == CTL_PAGE_NOTIFY_PAGE &&
                   notify.a.Ref<CtlPageNotify>().code == VENDOR_PAGE_NOTIFY_EXIT) {
            FrameDestroy(frame);
        }
    }

    void AddOffer(FrameArg a) {
        constexpr u32 mostPages = 32;
        const u32 kind = a.Ref<VendorOffer>().kind;
        if (kind >= std::size(PAGES) || !PAGES[kind].page || m_pages == mostPages) {
            LogPrintf(LOG_ERROR, "There is no page for a vendor's offer of kind %u", kind);
            return;
        }
        CtlPageAdd(Child(CHILD_PAGES), TextEncodeId(PAGES[kind].title), 0, m_pages, PAGES[kind].page, a);
        ++m_pages;
        FrameUpdateSize(frame);
    }
    static constexpr UiMessage<CVendor> MESSAGES[] = {{VENDOR_ADD_OFFER, &CVendor::AddOffer}};

private:
    static constexpr u32 CHILD_PAGES = 0;
    u32 m_pages = 0;
};

void TellLeft(std::span<const VnShare> left) {
    for (const VnShare& kept : left)
        NotifyWindows(UI_MSG_VENDOR_LEFT, ItemMsg{kept.item});
}

std::vector<const VnRequest*> s_requests;           // of all open pages

}  // namespace

intptr_t VnFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CVendor>(msg, a, b); }

u32 VnResultTextId(u32 kind, u32 result) {
    constexpr u32 failed = 1084, nameTaken = 2, accountNameTaken = 58770, guildNameTaken = 1033;
    constexpr u32 texts[] = {failed, 58771, failed, 1083, failed, 1085, 1086,   1088, 1089, 1087,
                             1055,   1064,  1035,   failed, 1034, 1091, failed, 1090, 1092, 1093};
    if (result == nameTaken && (kind == VENDOR_ACCOUNT_NAME || kind == VENDOR_GUILD_REGISTER))
        return kind == VENDOR_ACCOUNT_NAME ? accountNameTaken : guildNameTaken;
    return result < std::size(texts) ? texts[result] : failed;
}

void VnShowNotice(HFrame page, u32 childId, u32 text, const char16_t* name) {
    FrameDestroy(FrameGetChild(page, childId));
    UiMessageBoxCreate(page, childId, name ? TextEncodeIdArgs(text, {{TextStr1, name}}) : TextEncodeId(text));
}

u32 VnGetLeft(u32 item) {
    u32 left = item == VN_GOLD ? ItCliGetGoldCharacter() : std::max(ItCliGetItemQuantity(item), 1u);
    for (const VnRequest* request : s_requests) {
        for (const auto& order : request->m_orders) {
            for (const VnShare& kept : order.left)
                left = kept.item == item ? std::min(left, kept.quantity) : left;
        }
    }
    return left;
}

VnRequest::VnRequest() { s_requests.push_back(this); }
VnRequest::~VnRequest() { std::erase(s_requests, this); }

void VnRequest::Listen(HFrame page, u32 kind, u32 noticeChildId, u32 soundFile) {
    m_page = page;
    m_kind = kind;
    m_notice = noticeChildId;
    m_sound = soundFile;
}

void VnRequest::Sent(bool wasSent, u32 about, std::span<const VnShare> given) {
    if (!wasSent)
        return;
    std::vector<VnShare> left;
    for (const VnShare& share : given)
        left.push_back({share.item, VnGetLeft(share.item) - std::min(VnGetLeft(share.item), share.quantity)});
    m_orders.push_back({about, left});
    TellLeft(left);
}

bool VnRequest::IsPending(u32 about) const { return about && std::ranges::count(m_orders, about, &Order::about); }

bool VnRequest::IsAnswered(const VendorMsg& answer) {
    if (answer.kind != m_kind || m_orders.empty())
        return false;
    const std::vector<VnShare> left = m_orders.front().left;
    m_orders.erase(m_orders.begin());
    TellLeft(left);
    return true;
}

bool VnRequest::OnResult(const VendorMsg& answer, const char16_t* name) {
    if (!IsAnswered(answer))
        return false;
    VnShowNotice(m_page, m_notice, VnResultTextId(m_kind, answer.result), name);
    return true;
}

bool VnRequest::OnDone(const VendorMsg& answer) {
    const u32 about = m_orders.empty() ? 0 : m_orders.front().about;
    if (!IsAnswered(answer))
        return false;
    m_granted.insert(about);
    if (m_sound)
        ItemPlaySound(m_sound);
    return true;
}

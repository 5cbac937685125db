#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstGuild.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliName.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiCtl.h"

namespace {

// From 1 on. The description is the text behind the name.
constexpr struct { u32 name, icon; } SERVICES[] = {
    {},       {986, 0},  {988, 1},  {990, 2},   {992, 3},    {994, 4},    {996, 5},    {998, 6},
    {1000, 7}, {1002, 8}, {1004, 9}, {1006, 10}, {79112, 13}, {79114, 11}, {79116, 12},
};
constexpr u32 NO_SERVICE = 0;
const char16_t* NameOf(u32 service) { return TextEncodeId(SERVICES[service].name); }

// A row of the list, or the pane that describes what is selected.
class CEntry : public CUiPage {
public:
    enum : u32 { DETAIL = 0x400 };                  // style
    enum : u32 { SET = 66 };                        // a: the service, b: whether the guild has it

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_OWNED = 981, OWNED_FONT = 4 };
        FrameShow(AddIcon(ICON, {{VN_FILE_SERVICE_ICONS, {256, 256}, {64, 64}}}), false);
        UiStyleText(AddText(TITLE, nullptr, CTL_TEXT_MIDDLE), HasStyle(DETAIL) ? UI_FONT_LABEL : UI_FONT_BODY, {},
                    FONT_SHADOW_SOFT);
        UiStyleText(AddLine(OWNED, TextEncodeId(TEXT_OWNED)), OWNED_FONT);
        FrameSetMouseFlags(Add(PRICE, GmGoldProc, GOLD_PRICE), 0, ~0u);
        Show(OWNED, false);
        Show(PRICE, false);
        const CtlContent text = {0, CtlTextProc};
        if (HasStyle(DETAIL))
            FrameCreate(frame, CTL_VIEW_VERTICAL, DESCRIPTION, UiViewProc, &text);
    }
    void OnGetInsets(FrameRect& insets) override {
        if (!HasStyle(DETAIL))
            insets = {0, 2, 0, 2};
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::max(2 * FontHeight(), SMALL_ICON) + 4};
    }

    void Describe(FrameArg a, FrameArg isOwned) {
        const u32 service = a.U32();
        Send(ICON, UI_CELL_SET, SERVICES[service].icon);
        CtlTextSetText(Child(TITLE), NameOf(service));
        Send(PRICE, GOLD_SET, ConstGuildGetServiceCost(service));
        if (HasStyle(DETAIL) && std::exchange(m_service, service) != service) {
            CtlTextSetText(CtlViewGetContent(Child(DESCRIPTION)), TextEncodeId(SERVICES[service].name + 1));
            CtlViewSetVertScrollPos(Child(DESCRIPTION), 0);
        }
        Show(ICON, true);
        Show(OWNED, bool(isOwned));
        Show(PRICE, !isOwned);
    }
    static constexpr UiMessage<CEntry> MESSAGES[] = {{SET, &CEntry::Describe}};

private:
    enum : u32 { TITLE = UI_ROW_TEXT, ICON, OWNED, PRICE, DESCRIPTION };
    static constexpr f32 SMALL_ICON = 24, LARGE_ICON = 64;

    void Arrange(UiPlacer& placer) override {
        const f32 icon = HasStyle(DETAIL) ? LARGE_ICON : SMALL_ICON;
        UiPlacer line = placer;
        if (HasStyle(DETAIL)) {
            line.remaining.bottom = line.remaining.top - icon;
            placer.AddGap(MARGINS_TOP, icon + FontHeight() / 2);
            placer.Place(Child(DESCRIPTION), FILL);
        }
        line.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 4);
        line.Place(Child(ICON), UiPlacer::ROW, ExactSize(icon, icon));
        line.AddGap(MARGINS_LEFT, 6);
        line.Place(Child(OWNED), ROW_RIGHT);
        line.Place(Child(PRICE), ROW_RIGHT, {MARGINS_HEIGHT_EXACT, 0, FontHeight()});
        line.Place(Child(TITLE), FILL);
    }

    u32 m_service = NO_SERVICE;
};
intptr_t RowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CEntry>(UiCtlRowProc, msg, a, b);
}

class CServices : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_BUY = 982, TEXT_HELP = 985 };
        const auto& offer = param.Ref<const VendorOffer>();
        m_owned = offer.values[1];
        AddText(HELP, TextEncodeId(TEXT_HELP), SIZES);
        FrameSetTooltipPlacement(AddButton(BUY, TEXT_BUY, SIZES), FRAME_TIP_TOP, FRAME_TIP_BOTTOM, {});
        AddButton(CANCEL, VENDOR_TEXT_EXIT, SIZES);
        Add(DETAIL, UiCtlInstance<CEntry>, CEntry::DETAIL);
        const HFrame list =
            AddList(LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_NEXT | CTL_FRAME_LIST_SELECT_FIRST);
        for (u32 service = 1; service < std::size(SERVICES); ++service)
            if (offer.values[0] >> service & 1)
                Describe(CtlFrameListAddItem(list, 0, service, RowProc), service);
        m_request.Listen(frame, VENDOR_GUILD_SERVICE, NOTICE, 0);
        Refresh();
    }
    void OnMeasure(const FrameMeasureMsg&) override {}

    void OnMessage(u32 event, FrameArg a, FrameArg) {
        constexpr u32 bought = 1834;
        if (event == UI_MSG_VENDOR_RESULT)
            m_request.OnResult(a.Ref<const VendorMsg>());
        if (event == UI_MSG_VENDOR_DONE && m_request.OnDone(a.Ref<const VendorMsg>())) {
            m_owned |= 1u << m_ordered;
            Describe(CtlFrameListGetItem(GetList(LIST), m_ordered), m_ordered);
            CommCliPostText(CHAT_NOTICE, TextEncodeIdArgs(bought, {{TextCoded1, NameOf(m_ordered)}}));
        }
        Refresh();
    }
    static constexpr UiMessage<CServices> MESSAGES[] = {
        UI_MSG_VENDOR_RESULT, UI_MSG_VENDOR_DONE, {UI_MSG_GOLD_CHANGED, &CServices::OnMessage},
    };

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CANCEL && notify.code == CTL_BTN_NOTIFY_CLICK) {
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        } else if (notify.childId == BUY && notify.code == CTL_BTN_NOTIFY_CLICK) {
            m_ordered = Selected();
            m_request.Sent(CharCliSendRequest58(ConstGuildGetServiceCost(m_ordered), m_ordered, {}));
            Refresh();
        } else if (notify.childId == LIST && UiListIsDoubleClick(notify)) {
            Send(BUY, CTL_BTN_CLICK);
        } else if (notify.childId == LIST && notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED) {
            Refresh();
        }
    }

private:
    enum : u32 { HELP, BUY, CANCEL, LIST, DETAIL, NOTICE };

    u32  Selected() const { return UiListGetSelected(GetList(LIST)); }
    bool IsOwned(u32 service) const { return m_owned >> service & 1; }
    void Describe(HFrame entry, u32 service) const { FrameSendMessage(entry, CEntry::SET, service, IsOwned(service)); }

    // Null: nothing stands in the way.
    const char16_t* WhyNot(u32 service) const {
        enum : u32 { TEXT_TOO_POOR = 983, TEXT_OWNED = 984 };
        const u32 price = ConstGuildGetServiceCost(service), gold = ItCliGetGoldCharacter();
        if (IsOwned(service))
            return TextEncodeIdArgs(TEXT_OWNED, {{TextCoded1, NameOf(service)}});
        if (gold >= price)
            return nullptr;
        return TextEncodeIdArgs(TEXT_TOO_POOR,
                                {{TextCoded1, NameOf(service)}, {TextCoded2, ItCliFormatGold(price - gold, false)}});
    }

    void Refresh() const {
        const u32 service = Selected();
        if (service != NO_SERVICE)
            Describe(Child(DETAIL), service);
        const bool isOpen = service != NO_SERVICE && !m_request.IsPending();
        const char16_t* reason = isOpen ? WhyNot(service) : nullptr;
        reason ? UiTipSetText(Child(BUY), reason) : FrameClearTooltip(Child(BUY));
        Enable(BUY, isOpen && !reason);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 detailHeight = 150, gap = 8;
        placer.Place(Child(HELP), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        placer.PlaceButtons({Child(CANCEL), Child(BUY)}, VENDOR_BUTTON_WIDTH);
        FrameShow(Child(DETAIL), placer.remaining.Height() >= 2 * detailHeight);
        placer.Place(Child(DETAIL), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                     {MARGINS_HEIGHT_EXACT, 0, detailHeight});
        placer.AddGap(MARGINS_BOTTOM, gap);
        placer.Place(Child(LIST), FILL);
    }

    u32 m_owned = 0;                                // a bit for each service
    u32 m_ordered = NO_SERVICE;
    VnRequest m_request;
};

}  // namespace

intptr_t VnGuildAddServiceProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CServices>(msg, a, b);
}

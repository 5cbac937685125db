/*
 * Lets the player buy services for the guild from a vendor. CServices lists the offered services
 * as rows and describes the selected one in a panel; both are CEntry controls filled through
 * SetService. A purchase goes from BuySelectedService through m_request, and OnOrderDone then
 * marks the service as owned. Refresh brings the panel, the button and its tooltip in line with
 * the selection, the gold, the owned bits and the pending request, so it has to run after a change
 * to one of these.
 */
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

// Indexed by the service, from 1.
constexpr struct Service {
    // The text id of the name and the cell in the icon file. The cells don't follow the order of
    // the services throughout: service 12 uses cell 13, while 13 and 14 use cells 11 and 12.
    u32 name, icon;

    constexpr u32 GetDescription() const { return name + 1; }       // it is the text after the name
} SERVICES[] = {
    {},       {986, 0},  {988, 1},  {990, 2},   {992, 3},    {994, 4},    {996, 5},    {998, 6},
    {1000, 7}, {1002, 8}, {1004, 9}, {1006, 10}, {79112, 13}, {79114, 11}, {79116, 12},
};
constexpr u32 NO_SERVICE = 0;
const char16_t* GetServiceName(u32 service) { return TextEncodeId(SERVICES[service].name); }

// A row of the list, or the panel that describes the selected service.
class CEntry : public CUiPage {
public:
    enum : u32 { DETAIL = 0x400 };                  // style: the panel, with large icon and description

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_OWNED = 981, OWNED_FONT = 4 };
        const HFrame icon = AddIcon(ICON, {{VN_FILE_SERVICE_ICONS, {256, 256}, {64, 64}}});
        // Icon, note and price stay hidden until SetService is called, so a panel without a
        // selected service looks empty.
        FrameShow(icon, false);
        const u32 titleFont = HasStyle(DETAIL) ? UI_FONT_LABEL : UI_FONT_BODY;
        UiStyleText(AddText(TITLE, nullptr, CTL_TEXT_MIDDLE), titleFont, {}, FONT_SHADOW_SOFT);
        UiStyleText(AddLine(OWNED, TextEncodeId(TEXT_OWNED)), OWNED_FONT);
        UiIgnoreMouse(Add(PRICE, GmGoldProc, GOLD_PRICE));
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
    // The 4 makes up for the insets of 2 above and below a row. With a font height of 10, the icon
    // decides: max(20, 24) + 4 = 28. With 14, the two lines of text do: 28 + 4 = 32. The panel's
    // height comes from CServices::Arrange instead.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::max(2 * FontHeight(), SMALL_ICON) + 4};
    }

    // Shows a service, with its price or with the note that the guild has it.
    void SetService(u32 service, bool isOwned) {
        Send(ICON, UI_CELL_SET, SERVICES[service].icon);
        CtlTextSetText(Child(TITLE), GetServiceName(service));
        Send(PRICE, GOLD_SET, ConstGuildGetServiceCost(service));
        // Only the panel has a DESCRIPTION child. Refresh calls this again for the same service,
        // for example when the gold changes, and the player's scroll position must survive that.
        // It goes back to the top only for a different service.
        if (HasStyle(DETAIL) && service != m_service) {
            m_service = service;
            CtlTextSetText(CtlViewGetContent(Child(DESCRIPTION)), TextEncodeId(SERVICES[service].GetDescription()));
            CtlViewSetVertScrollPos(Child(DESCRIPTION), 0);
        }
        Show(ICON, true);
        Show(OWNED, isOwned);
        Show(PRICE, !isOwned);
    }

private:
    enum : u32 { TITLE = UI_ROW_TEXT, ICON, OWNED, PRICE, DESCRIPTION };
    static constexpr f32 SMALL_ICON = 24, LARGE_ICON = 64;

    // The icon, the title and the price are in one row. In the panel, the description is below them.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 sideGap = 4, iconGap = 6;
        const f32 iconSize = HasStyle(DETAIL) ? LARGE_ICON : SMALL_ICON;
        // A copy, so that what is placed in the title row doesn't use up space of the placer that
        // the description is placed with.
        UiPlacer titleRow = placer;
        if (HasStyle(DETAIL)) {
            // Vertical coordinates grow upwards, so the strip for the icon lies below the top
            // edge: with top at 150 and an icon of 64, bottom becomes 86. The description starts
            // half a line of text further down.
            titleRow.remaining.bottom = titleRow.remaining.top - iconSize;
            placer.AddGap(MARGINS_TOP, iconSize + FontHeight() / 2);
            placer.Place(Child(DESCRIPTION), FILL);
        }
        titleRow.AddGap(MARGINS_LEFT | MARGINS_RIGHT, sideGap);
        titleRow.Place(Child(ICON), UiPlacer::ROW, ExactSize(iconSize, iconSize));
        titleRow.AddGap(MARGINS_LEFT, iconGap);
        // The note and the price share the right end of the row, as SetService shows just one of
        // them. The title is placed last because it fills what they leave.
        titleRow.Place(Child(OWNED), ROW_RIGHT);
        titleRow.Place(Child(PRICE), ROW_RIGHT, {MARGINS_HEIGHT_EXACT, 0, FontHeight()});
        titleRow.Place(Child(TITLE), FILL);
    }

    // The service whose description is loaded. It is set only in the panel; in a row it stays
    // NO_SERVICE.
    u32 m_service = NO_SERVICE;
};

// Unlike the panel, a row shows whether it is selected or under the pointer.
class CRow : public CEntry {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
};

class CServices : public CVnPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CServices::Refresh>(UI_MSG_GOLD_CHANGED), CVnPage::Messages(),
        };
    }

    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_BUY = 982, TEXT_HELP = 985 };
        const auto& offer = param.Ref<const VendorOffer>();
        const u32 offeredServices = offer.values[0];        // one bit for each service, like m_ownedServices
        m_ownedServices = offer.values[1];
        AddText(HELP, TextEncodeId(TEXT_HELP));
        const HFrame buyButton = AddButton(BUY, TEXT_BUY);
        FrameSetTooltipPlacement(buyButton, FRAME_TIP_TOP, FRAME_TIP_BOTTOM, {});
        AddButton(CANCEL, VENDOR_TEXT_EXIT);
        // The first DETAIL is the child id within this page, the last is the style that turns a
        // CEntry into the panel.
        Add(DETAIL, UiCtlInstance<CEntry>, CEntry::DETAIL);
        const HFrame list =
            AddList(LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_NEXT | CTL_FRAME_LIST_SELECT_FIRST);
        // Service n is bit n, and bit 0 is unused: an offer of binary 1010 adds services 1 and 3.
        // The service also serves as the item's id, which is how GetSelectedService and
        // OnOrderDone get from the list to a service and back.
        for (u32 service = NO_SERVICE + 1; service < std::size(SERVICES); ++service)
            if (offeredServices >> service & 1)
                UpdateEntry(CtlFrameListAddItem(list, 0, service, UiCtlInstance<CRow>), service);
        m_request.Listen(frame, VENDOR_GUILD_SERVICE, NOTICE, 0);
        Refresh();
    }
    void OnMeasure(const FrameMeasureMsg&) override {}

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        else if (notify.Is(BUY, CTL_BTN_NOTIFY_CLICK))
            BuySelectedService();
        else if (notify.childId == LIST && UiListIsDoubleClick(notify))
            Send(BUY, CTL_BTN_CLICK);
        else if (notify.Is(LIST, CTL_FRAME_LIST_NOTIFY_SELECTED))
            Refresh();
    }

private:
    enum : u32 { HELP, BUY, CANCEL, LIST, DETAIL, NOTICE };

    u32  GetSelectedService() const { return UiListGetSelected(GetList(LIST)); }
    bool IsOwned(u32 service) const { return m_ownedServices >> service & 1; }

    void BuySelectedService() {
        // Remembered because the player can select another row before the answer arrives. There
        // must be a selection here, which Refresh ensures by enabling BUY only for a selected
        // service.
        m_orderedService = GetSelectedService();
        const u32 price = ConstGuildGetServiceCost(m_orderedService);
        m_request.Sent(CharCliSendRequest58(price, m_orderedService, {}));      // buys the service
        // Disables the button while the request is pending, so that the service isn't ordered
        // twice.
        Refresh();
    }
    void OnOrderDone() override {
        constexpr u32 textBought = 1834;
        // Buying service 3 sets the bit of value 8, so owned bits of 2 become 10. This must
        // precede UpdateEntry, which reads the bits to replace the row's price with the note. The
        // panel isn't touched here; it follows at the next Refresh.
        m_ownedServices |= 1u << m_orderedService;
        UpdateEntry(CtlFrameListGetItem(GetList(LIST), m_orderedService), m_orderedService);
        CommCliPostText(CHAT_NOTICE, TextEncodeIdArgs(textBought, {{TextEncoded1, GetServiceName(m_orderedService)}}));
    }
    void OnAnswered() override { Refresh(); }
    // Works for rows and for the panel alike, since CRow derives from CEntry.
    void UpdateEntry(HFrame entry, u32 service) const {
        UiCall(entry, &CEntry::SetService, service, IsOwned(service));
    }

    // Returns why the guild can't buy the service, or null if it can.
    const char16_t* GetRefusalReason(u32 service) const {
        enum : u32 { TEXT_TOO_POOR = 983, TEXT_OWNED = 984 };
        const u32 price = ConstGuildGetServiceCost(service), gold = ItCliGetGoldCharacter();
        // Ownership comes first, so that a service the guild already has isn't reported as too
        // expensive.
        if (IsOwned(service))
            return TextEncodeIdArgs(TEXT_OWNED, {{TextEncoded1, GetServiceName(service)}});
        // Beyond this point gold is less than price, so the unsigned subtraction below can't wrap.
        // With a price of 500 and 350 gold, the text names the missing 150.
        if (gold >= price)
            return nullptr;
        return TextEncodeIdArgs(
            TEXT_TOO_POOR,
            {{TextEncoded1, GetServiceName(service)}, {TextEncoded2, ItCliFormatGold(price - gold, false)}});
    }

    // Describes the selected service, and enables the button if the guild can buy it.
    void Refresh() const {
        const u32 service = GetSelectedService();
        // Without a selection the panel keeps its content, as there is no service to show.
        if (service != NO_SERVICE)
            UpdateEntry(Child(DETAIL), service);
        // A reason is only looked up if a purchase is otherwise possible. With no selection or a
        // pending request, the button is therefore disabled without a tooltip.
        const bool isReady = service != NO_SERVICE && !m_request.IsPending();
        const char16_t* reason = isReady ? GetRefusalReason(service) : nullptr;
        if (reason)
            UiTipSetText(Child(BUY), reason);
        else
            FrameClearTooltip(Child(BUY));
        Enable(BUY, isReady && !reason);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 detailHeight = 150, gap = 8;
        placer.Place(Child(HELP), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        placer.PlaceButtons({Child(CANCEL), Child(BUY)}, VENDOR_BUTTON_WIDTH);
        // Only show the details if the list keeps at least as much space. A hidden frame takes none.
        FrameShow(Child(DETAIL), placer.remaining.Height() >= 2 * detailHeight);
        // FrameShow has to come before this, since visibility decides whether the panel takes up
        // space. With 300 units left after the help text and the buttons it is shown; with 299 it
        // is hidden and the list gets its space.
        placer.Place(Child(DETAIL), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                     {MARGINS_HEIGHT_EXACT, 0, detailHeight});
        placer.AddGap(MARGINS_BOTTOM, gap);
        placer.Place(Child(LIST), FILL);
    }

    u32 m_ownedServices = 0;                        // one bit for each service
    // The service of the latest order, which OnOrderDone marks as owned.
    u32 m_orderedService = NO_SERVICE;
};

}  // namespace

intptr_t VnGuildAddServiceProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CServices>(msg, a, b);
}

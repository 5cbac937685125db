#include "Base/Platform/Pr.h"
#include "Base/rtl/Log.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/MsCli.h"
#include "Item/ItCliRequest.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/InvBag.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiSkin.h"

#include <bit>

namespace {

// Items that the player hasn't accepted yet. The child id of a slot is the slot's number plus 1.
class CAuxiliary : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CAuxiliary::Refresh>(UI_MSG_ITEM_ADDED, UI_MSG_ITEMS_ARRANGED),
            On<&CAuxiliary::OnItemRemoved>(UI_MSG_ITEM_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textAcceptAll = 803;
        m_slotCount = ItCliGetBagSize(BAG_AUXILIARY);
        for (u32 slot = 0; slot < m_slotCount; ++slot)
            FrameSendMessage(FrameCreate(frame, 0, slot + 1, InvSlotProc), INV_SLOT_SET_FLAGS, INV_SLOT_COUNT);
        const HFrame acceptButton = AddButton(CHILD_ACCEPT, textAcceptAll, 0, u"AcceptAll");
        FrameSetProcFlags(acceptButton, UiCtlBtnProc, UI_BUTTON_SLIM, 0);
        FrameApplyForm(frame, u"Inventory-Aux");
        Refresh();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_ACCEPT, CTL_BTN_NOTIFY_CLICK) && ItCliGetBagItemCount(BAG_AUXILIARY))
            ItCliAcceptAuxBag(BAG_AUXILIARY);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr u32 columns = 4;
        for (u32 slot = 0; slot < m_slotCount; ++slot) {
            const f32 left = INV_SLOT_PITCH.width * f32(slot % columns);
            const f32 top = size.height - INV_SLOT_PITCH.height * f32(slot / columns);
            FrameSetRect(Child(slot + 1), {left, top - ITEM_SLOT_SIZE.height}, ITEM_SLOT_SIZE);
        }
    }

    void Refresh() {
        const std::vector<u32> items = ItCliGetBagItems(BAG_AUXILIARY);
        for (u32 slot = 0; slot < m_slotCount; ++slot)
            Send(slot + 1, INV_SLOT_SET_ITEM, slot < items.size() ? items[slot] : 0);
    }
    void OnItemRemoved(const ItemSlotMsg& event) {
        Refresh();
        if (event.bag == BAG_AUXILIARY && !ItCliGetBagItemCount(BAG_AUXILIARY))
            FrameDestroy(frame);
    }

private:
    static constexpr u32 CHILD_ACCEPT = 0;
    u32 m_slotCount = 0;
};

// Keys of the storage's tabs. The first ones are for the panes, which are bags, and the last one is for the materials.
constexpr u32 MAX_PANES = 14, TAB_MATERIALS = MAX_PANES;
constexpr u32 ICON_EXTRA_PANE = 13;
constexpr struct { u32 cell, tip; } TAB_ICONS[MAX_PANES + 1] = {
    {0, 47760}, {1, 47761},  {2, 47762},  {3, 47763},  {8, 87534},   {9, 87535},   {10, 87536}, {11, 87537},
    {4, 87538}, {5, 100282}, {6, 100283}, {7, 100284}, {12, 100285}, {16, 100279}, {17, 18435},
};
constexpr FrameSize TAB_SIZE = {43, 32};

// Returns the number of panes that belong to the account's campaigns, plus those that were bought.
u32 CountOwnedPanes() {
    constexpr u32 boughtPanes = 100, maxByCampaigns = 4, maxBought = 9;
    const u32 campaignCount = u32(std::popcount(MsCliGetChapterMask() >> 1));
    const u32 panesByCampaigns = std::min(campaignCount + 1, maxByCampaigns);
    return panesByCampaigns + std::min(AcctCliGetFeatureTotal(boughtPanes), maxBought);
}

// Added to a tab: draws an icon in place of the label. An item that is dropped on the tab is moved to its page.
class CStorageTab : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CStorageTab::Measure>(FRAME_MSG_MEASURE), On<&CStorageTab::GetInsets>(FRAME_MSG_GET_INSETS),
            On<&CStorageTab::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CStorageTab::OnDropTarget>(FRAME_MSG_DROP_TARGET),
            On<&CStorageTab::OnDrop>(FRAME_MSG_DROP),
        };
    }

    void OnCreate(FrameArg) override { FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        constexpr UiSheet sheet = {ITEM_FILE_STORAGE_TABS, {256, 256}, {32, 32}};
        constexpr f32 leftEdge = 10, bottomEdge = 4;    // moves the icon, which has transparent edges
        if (!UiIsBuilding(content, layer))
            return;
        const f32 side = std::min(content.width, content.height);
        const FrameRect rect = {leftEdge, -bottomEdge, leftEdge + side, side - bottomEdge};
        sheet.Draw(frame, rect, TAB_ICONS[m_icon].cell, layer);
    }
    // Opens the page when an item has been dragged over the tab for a while.
    void OnTimer(const FrameTimerMsg&) override { FrameSendMessage(frame, CTL_BTN_CLICK); }

    void SetIcon(u32 icon) {                        // index into TAB_ICONS
        m_icon = icon;
        UiTipSetText(frame, TextEncodeId(TAB_ICONS[m_icon].tip));
        ItemTipAtLeft(frame);
    }
    intptr_t Measure(const FrameMeasureMsg& measure) { return *measure.size = TAB_SIZE, 0; }
    intptr_t GetInsets(FrameArg, FrameRect& insets) { return insets = {}, 0; }
    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind == GM_DRAG_ITEM && Accepts(GmItemGetDragged(drag)))
            *drag.accept = GM_DROP_REMOVE;
    }
    void OnDropTarget(bool isOver) {
        if (isOver)
            FrameSetTimer(frame, 0, INV_DRAG_HOVER_SECONDS);
        else
            FrameKillTimer(frame, 0);
    }
    void OnDrop(const FrameDragMsg& drag) {
        const InvDrop drop = {GmItemGetDragged(drag), GmItemIsSplitDrag(drag)};
        FrameKillTimer(frame, 0);
        // The page asks for the quantity, so it must be visible.
        if (drop.isSplit)
            FrameSendMessage(frame, CTL_BTN_CLICK);
        const HFrame page = HFrame(FrameSendMessage(FrameGetParent(frame), CTL_PAGE_GET, FrameGetChildId(frame)));
        if (FrameIsValid(page))
            FrameSendMessage(page, INV_BAG_MOVE_ITEM, &drop);
    }

private:
    // The page for materials takes nothing else.
    bool Accepts(u32 item) const {
        return m_icon != TAB_MATERIALS || ItCliGetMaterialKind(item) != ITEM_NO_MATERIAL;
    }

    u32 m_icon = 0;
};

class CStorage : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CStorage::OnBagChanged>(UI_MSG_BAG_ADDED, UI_MSG_BAG_REMOVED),
            On<&CStorage::OnBagsExchanged>(UI_MSG_BAGS_EXCHANGED), On<&CStorage::OnBagResized>(UI_MSG_BAG_RESIZED),
            On<&CStorage::RecreateTabs>(UI_MSG_ACCOUNT_FEATURE_CHANGED, UI_MSG_ACCOUNT_CAMPAIGNS),
            On<&CStorage::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CStorage::OnDrop>(FRAME_MSG_DROP),
            On<&CStorage::UpdateButtons>(UI_MSG_GOLD_CHANGED, UI_MSG_STORED_GOLD_CHANGED),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr u32 hasMaterials = 0x1, hasExtraPane = 0x2, textDeposit = 796, textWithdraw = 799;
        const u32 flags = param.Ref<ServiceMsg>().flags;
        m_hasMaterials = flags & hasMaterials;
        m_hasExtraPane = flags & hasExtraPane;
        AddTabs();
        FrameAddProc(FrameCreate(frame, SIZES | GOLD_STORED, CHILD_GOLD, GmGoldProc), UiWindowFrameProc);
        AddSlimButton(CHILD_DEPOSIT, textDeposit);
        AddSlimButton(CHILD_WITHDRAW, textWithdraw);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        UpdateButtons();
        if (!ItCliGetStoragePaneCount()) {
            LogPrintf(LOG_ERROR, "The storage was opened, but it has no panes");
            FrameShow(frame, false);
            FrameSetTimer(frame, 0, 0);             // destroys it later, because its owner is still using it
        }
    }
    void OnTimer(const FrameTimerMsg&) override { FrameDestroy(frame); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_TABS, CTL_PAGE_NOTIFY_CHANGED))
            PrSetInt(PrIntStorageBagPage, notify.a.S32());
        else if (notify.Is(CHILD_DEPOSIT, CTL_BTN_NOTIFY_CLICK))
            AskForAmount(DEPOSIT);
        else if (notify.Is(CHILD_WITHDRAW, CTL_BTN_NOTIFY_CLICK))
            AskForAmount(WITHDRAW);
        else if (notify.Is(CHILD_DEPOSIT_AMOUNT, GOLD_SPLIT_NOTIFY_CHOSEN))
            MoveGold(DEPOSIT, notify.a.U32());
        else if (notify.Is(CHILD_WITHDRAW_AMOUNT, GOLD_SPLIT_NOTIFY_CHOSEN))
            MoveGold(WITHDRAW, notify.a.U32());
        else if (notify.Is(CHILD_GOLD, GOLD_NOTIFY_DRAGGED) && notify.a.Ref<FrameDragMsg>().answer)
            Send(CHILD_WITHDRAW, CTL_BTN_CLICK);    // the player dropped the gold on a window that accepts it
    }

    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind == GM_DRAG_GOLD && GmGoldMaxDeposit())
            *drag.accept = GM_DROP_REMOVE;
    }
    void OnDrop() { Send(CHILD_DEPOSIT, CTL_BTN_CLICK); }
    void UpdateButtons() {
        Enable(CHILD_DEPOSIT, GmGoldMaxDeposit());
        Enable(CHILD_WITHDRAW, GmGoldMaxWithdraw());
    }
    // Creates the tabs again when panes are added, removed or exchanged. When an existing pane is resized, its page
    // updates itself.
    void OnBagChanged(const BagMsg& event) {
        if (event.inventory == ItCliGetInventoryAgent() && IsPane(event.bag))
            RecreateTabs();
    }
    void OnBagsExchanged(const BagMsg& event) {
        const u32 otherBag = event.value;
        if (event.inventory == ItCliGetInventoryAgent() && (IsPane(event.bag) || IsPane(otherBag)))
            RecreateTabs();
    }
    void OnBagResized(const BagMsg& event) {
        const bool isAlreadyShown = FrameGetChild(Child(CHILD_TABS), event.bag - BAG_STORAGE);
        if (!isAlreadyShown)
            OnBagChanged(event);
    }
    void RecreateTabs() {
        Close(CHILD_TABS);
        AddTabs();
        Rearrange();
    }

private:
    enum : u32 { CHILD_TABS, CHILD_GOLD, CHILD_DEPOSIT, CHILD_WITHDRAW, CHILD_DEPOSIT_AMOUNT, CHILD_WITHDRAW_AMOUNT };

    static bool IsPane(u32 bag) { return bag >= BAG_STORAGE && bag < BAG_STORAGE + MAX_PANES; }

    void AddSlimButton(u32 id, u32 text) { FrameSetProcFlags(AddButton(id, text), UiCtlBtnProc, UI_BUTTON_SLIM, 0); }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 tabsInARow = 5.5f;
        const f32 lineHeight = FontHeight();
        placer.Place(Child(CHILD_GOLD), UiPlacer::STACK_CENTRED, {MARGINS_HEIGHT_EXACT | MARGINS_WIDTH_EXACT, 140, 24});
        placer.AddGap(MARGINS_TOP, lineHeight / 2);
        for (u32 button : {CHILD_DEPOSIT, CHILD_WITHDRAW})
            placer.Place(Child(button), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MIN, 120});
        placer.AddGap(MARGINS_TOP, lineHeight);
        placer.Place(Child(CHILD_TABS), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MAX, tabsInARow * TAB_SIZE.width});
    }

    // Adds a tab for each of the MAX_PANES panes, and one for the materials. Panes that the server doesn't know, or
    // that the account doesn't own, are locked.
    void AddTabs() {
        FrameCreate(frame, SIZES | CTL_PAGE_HIDE_SINGLE_TAB, CHILD_TABS, UiPageTabProc);
        const u32 ownedCount = CountOwnedPanes();
        const u32 usableCount = m_hasExtraPane ? ownedCount + 1 : ownedCount;
        const u32 knownCount = std::min(ItCliGetStoragePaneCount(), MAX_PANES);
        for (u32 pane = 0; pane < MAX_PANES; ++pane) {
            const bool isKnown = pane < knownCount;
            if (isKnown && !ItCliGetBagSize(BAG_STORAGE + pane))
                continue;                           // without slots: the tab is added when the pane gets some
            const bool isUnlocked = isKnown && pane < usableCount;
            AddTab(pane, GetPaneIcon(pane, ownedCount), isUnlocked ? InvBagProc : nullptr, BAG_STORAGE + pane);
        }
        if (m_hasMaterials)
            AddTab(TAB_MATERIALS, TAB_MATERIALS, InvElementBagProc, BAG_MATERIALS);
    }
    // The extra pane is inserted after the owned ones, and moves the icons of the others by one.
    u32 GetPaneIcon(u32 pane, u32 ownedCount) const {
        if (!m_hasExtraPane || pane < ownedCount)
            return pane;
        return pane == ownedCount ? ICON_EXTRA_PANE : pane - 1;
    }

    // A tab without a page procedure is locked.
    void AddTab(u32 key, u32 icon, FrameProc pageProc, u32 bag) {
        constexpr u32 textStorage = 18434;
        const bool isOnlyPane = !m_hasMaterials && ItCliGetStoragePaneCount() <= 1;
        const u32 style = isOnlyPane ? 0 : u32(INV_BAG_NO_PANEL);
        const HFrame page = CtlPageAdd(Child(CHILD_TABS), nullptr, style, key, pageProc, bag);
        if (page && isOnlyPane)
            FrameSetTitle(page, TextEncodeId(textStorage));
        HFrame tab = FrameGetChild(Child(CHILD_TABS), key);
        FrameAddProc(tab, UiCtlInstance<CStorageTab>);
        UiCall(tab, &CStorageTab::SetIcon, icon);
        const bool wasSelectedLastTime = s32(key) == PrGetInt(PrIntStorageBagPage);
        if (!pageProc)
            FrameSetAlpha(tab, 0.5f);
        else if (wasSelectedLastTime)
            Send(CHILD_TABS, CTL_PAGE_SELECT, key);
    }

    enum Transfer { DEPOSIT, WITHDRAW };            // gold, from or to the player's character

    static u32 GetMaxAmount(Transfer transfer) {
        return transfer == DEPOSIT ? GmGoldMaxDeposit() : GmGoldMaxWithdraw();
    }

    void AskForAmount(Transfer transfer) {
        enum : u32 { TEXT_DEPOSIT = 797, ASK_DEPOSIT = 798, TEXT_WITHDRAW = 800, ASK_WITHDRAW = 801 };
        if (GetMaxAmount(transfer) <= 1)            // there is nothing to choose; without gold, MoveGold does nothing
            return MoveGold(transfer, 1);
        HFrame question;
        if (transfer == DEPOSIT) {
            const GoldSplitRecord texts = {TextEncodeId(ASK_DEPOSIT), TextEncodeId(TEXT_DEPOSIT)};
            question = FrameCreate(frame, GOLD_EDIT_DEPOSIT, CHILD_DEPOSIT_AMOUNT, GmGoldSplitProc, &texts);
        } else {
            const GoldSplitRecord texts = {TextEncodeId(ASK_WITHDRAW), TextEncodeId(TEXT_WITHDRAW)};
            question = FrameCreate(frame, GOLD_EDIT_WITHDRAW, CHILD_WITHDRAW_AMOUNT, GmGoldSplitProc, &texts);
        }
        FrameAddProc(question, UiCtlDlgProc);
    }
    // The player may have less gold now than when the question was asked.
    static void MoveGold(Transfer transfer, u32 requestedAmount) {
        const s64 amount = std::min(requestedAmount, GetMaxAmount(transfer));
        if (!amount)
            return;
        const s64 storedChange = transfer == DEPOSIT ? amount : -amount;
        ItCliSetGold(u32(ItCliGetGoldCharacter() - storedChange), u32(ItCliGetGoldStorage() + storedChange));
    }

    bool m_hasMaterials = false;
    bool m_hasExtraPane = false;                    // a pane that the account doesn't own, but can use here
};

}  // namespace

intptr_t InvAuxiliaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAuxiliary>(msg, a, b); }
intptr_t InvAccountProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStorage>(msg, a, b); }

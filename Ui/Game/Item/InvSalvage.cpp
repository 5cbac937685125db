/*
 * Two windows in which the player answers an offer: what to salvage from an item, and whether to
 * apply an upgrade to one. Each copies its offer at creation. To refuse, it calls FrameClose, and
 * OnQueryClose then sends the cancel request; to accept, it sends the request and calls
 * FrameDestroy, except that the salvage window can stay open for a stack. Both close themselves
 * when an item that the offer needs is lost. In the salvage window, the selected row decides the
 * description of the risk, the warning icon and what the salvage button does.
 */
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/DlgMsg.h"
#include "Game/Client/ChCliCounter.h"
#include "Item/ItCliRequest.h"
#include "Item/ItCliSalvage.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Item/Inv.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiContentFiles.h"

namespace {

constexpr u32 AT_TOP_LEFT = MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH;
constexpr u32 EXACT = MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT;
constexpr f32 TEXT_WIDTH = 340;                     // the width that both windows ask for

// Shows a cell of a sheet. Create parameter: a SheetCell.
struct SheetCell { UiSheet sheet; u32 cell; };
class CSheetImage : public CUiCtl {
public:
    void OnCreate(FrameArg param) override {
        // Copied, because the creators pass a local variable.
        m_image = param.Ref<SheetCell>();
        UiIgnoreMouse(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // The largest square that fits, at the left edge and centred vertically. A frame of 32 by
        // 40 gives a side of 32 and a bottom of 4.
        const f32 side = std::min(content.width, content.height), bottom = (content.height - side) / 2;
        if (UiIsBuilding(content, 1))
            m_image.sheet.Draw(frame, {0, bottom, side, bottom + side}, m_image.cell, 1);
    }

private:
    SheetCell m_image = {};
};

// Draws the background of the selected row.
intptr_t SelectedBackgroundProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0))
        InvSlotDrawImage(msg.frame, a.Ref<FrameContentMsg>().client, INV_IMAGE_OPEN);
    // The default procedure runs for each message, also after the image has been drawn.
    return FrameDefaultProc(msg, a, b);
}

// A row for something that can be salvaged from an item: a component, or materials. Create parameter: the component.
// For materials, it is the item itself if that can be stacked, and otherwise 0, which shows the icon for materials.
class CSalvageRow : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSalvageRow::Select<false>>(CTL_ITEM_DESELECTED), On<&CSalvageRow::Select<true>>(CTL_ITEM_SELECTED),
        };
    }

    void OnCreate(FrameArg param) override {
        const u32 item = param.U32();
        // Remembers which kind of frame CHILD_IMAGE is, because Select may send item image flags
        // to one kind only.
        m_hasItem = item;
        // Stays hidden until the list selects the row.
        UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_BACKGROUND, SelectedBackgroundProc));
        AddImage(item);
        FrameSetPriority(Child(CHILD_IMAGE), 1);    // above the background
        const ItemTexts texts = GetTexts(item);
        FrameSetFont(UiIgnoreMouse(AddMarkup(CHILD_NAME, texts.name)), UI_FONT_LABEL);
        // Without a description there is no such child, although Arrange still passes its id on.
        if (texts.description)
            UiIgnoreMouse(AddMarkup(CHILD_DESCRIPTION, texts.description));
        GmTipItemSet(frame, item);
        ItemTipAtRight(frame);
    }

    template <bool Selected>
    void Select() {
        // One body serves both messages: the template argument tells whether the row has just been
        // selected or deselected.
        Show(CHILD_BACKGROUND, Selected);
        // ITEM_IMAGE_NO_TIP is repeated from AddImage, so that the selection changes nothing but
        // the backdrop.
        if (m_hasItem)                          // the image for materials has no flags
            Send(CHILD_IMAGE, ITEM_IMAGE_SET_FLAGS, ITEM_IMAGE_NO_TIP | (Selected ? u32(ITEM_IMAGE_ON_BACKDROP) : 0));
    }

private:
    enum : u32 {                                    // not UI_ROW_TEXT, whose colour changes with the selection
        CHILD_BACKGROUND = UI_ROW_TEXT + 1, CHILD_IMAGE, CHILD_DESCRIPTION, CHILD_NAME,
    };

    // Adds the item's image or, for 0, the icon for materials.
    void AddImage(u32 item) {
        constexpr SheetCell materials = {{ITEM_FILE_SALVAGE_ICONS, {256, 256}, {64, 64}}, 3};
        const ItemImageCreateRecord image = {.flags = ITEM_IMAGE_NO_TIP, .item = item};
        // The item image has to be told to ignore the mouse, while CSheetImage does so by itself.
        if (item)
            UiIgnoreMouse(FrameCreate(frame, 0, CHILD_IMAGE, GmCtlItemImageProc, &image));
        else
            FrameCreate(frame, 0, CHILD_IMAGE, UiCtlInstance<CSheetImage>, &materials);
    }
    static ItemTexts GetTexts(u32 item) {
        constexpr u32 textForMaterials = 44176;
        // A stackable item stands for the materials here. It shows its own image, but gets the
        // same general text as 0.
        const bool isComponent = item && !(ItCliGetItemInfo(item).flags & ITEM_STACKS);
        if (isComponent)
            return ItCliGetItemNameEx(item, ITEM_NAME_COLOR);
        return {TextEncodeId(textForMaterials)};
    }

    void Arrange(UiPlacer& placer) override {
        const f32 gap = FontHeight() / 2;
        placer.AddGap(MARGINS_TOP | MARGINS_LEFT | MARGINS_BOTTOM, gap);
        // Uses a copy of the placer, so the background takes no space from the row and the image
        // is then placed on top of it.
        UiPlacer(placer).Place(Child(CHILD_BACKGROUND), AT_TOP_LEFT,
                               {EXACT, ITEM_SLOT_SIZE.width, ITEM_SLOT_SIZE.height});
        ItemArrangeImageRow(placer, Child(CHILD_IMAGE), ITEM_SLOT_SIZE, Child(CHILD_NAME), Child(CHILD_DESCRIPTION),
                            gap);
    }

    bool m_hasItem = false;
};

// Returns the chance in percent that salvaging a component destroys the item. The ranks of two titles reduce it.
u32 GetDestroyChance(u32 kit) {
    constexpr u32 titles[] = {45, 46}, baseChance = 50, reductionPerRank = 3;
    if (ItCliGetKitKind(kit) == KIT_SAFE_SALVAGE)
        return 0;
    u64 ranks = 0;
    for (u32 title : titles) {
        // A title for which the player has no value adds nothing.
        if (CharCliGetTitleEntryValue(title))
            ranks += CharCliGetTitleTrack(CharCliGetTitleEntry(title).track).rank;
    }
    // Limited before the subtraction, because an unsigned result would wrap below 0. Ranks 4 and 3
    // give 50 - 21 = 29 percent; from 17 ranks in total on, 51 is cut to 50 and the chance is 0.
    return baseChance - u32(std::min<u64>(reductionPerRank * ranks, baseChance));
}

class CSalvage : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CSalvage::OnItemLost>(UI_MSG_ITEM_LOST)}; }

    void OnCreate(FrameArg param) override {
        constexpr u32 textSalvage = 38526;
        constexpr SheetCell warning = {{UI_FILE_QUESTION_ICONS, {256, 64}, {64, 64}}, 0};
        // Kept as a copy, because the later requests, texts and tests for lost items all read it.
        m_offer = param.Ref<InvSalvageRecord>();
        // Hero armour can't be destroyed, so its window doesn't need a description of the risk.
        const HFrame description = UiIgnoreMouse(AddMarkup(CHILD_DESCRIPTION, nullptr));
        FrameShow(description, !IsHeroArmor(m_offer.target));
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL);
        // Disabled until OnRowSelected has a row to salvage.
        AddButton(CHILD_SALVAGE, textSalvage, FRAME_STYLE_DISABLED);
        FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_WARNING_ICON, UiCtlInstance<CSheetImage>, &warning);
        // The list is created with the style that selects its first row, and OnRowSelected uses
        // the description, the icon and the salvage button. All three must therefore exist before
        // this call.
        AddRows();
        const char16_t* name = ItCliBuildItemName(m_offer.offered, ITEM_NAME_ALL);
        UiIgnoreMouse(AddMarkup(CHILD_HEADING, ItemFormatText(GetHeading(), name)));
    }
    // The cancel button and OnItemLost come here too, because they use FrameClose.
    void OnQueryClose(u32&) override { ItCliCancelSalvage(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_ROWS, CTL_FRAME_LIST_NOTIFY_SELECTED)) {
            OnRowSelected(notify.a.U32());
        } else if (notify.Is(CHILD_QUESTION, DLG_MSG_NOTIFY_YES)) {
            // The player has agreed to lose the components, so the request goes out without
            // another test.
            ItCliSalvageMaterials();
            FrameDestroy(frame);
        } else if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameClose(frame);
        } else if (notify.Is(CHILD_SALVAGE, CTL_BTN_NOTIFY_CLICK)) {
            Salvage();
        }
    }

    void OnItemLost(const ItemMsg& event) {
        // Without the kit or the target, the offer can't be carried out any more.
        if (const u32 item = event.item; item == m_offer.kit || item == m_offer.target)
            FrameClose(frame);
    }

private:
    enum : u32 {
        CHILD_QUESTION,
        CHILD_CANCEL,
        CHILD_SALVAGE,
        CHILD_DESCRIPTION,
        CHILD_HEADING,
        CHILD_ROWS,
        CHILD_WARNING_ICON
    };

    // Comes directly after the components, whose rows are their indices 0 to 2.
    static constexpr u32 ROW_MATERIALS = 3;

    bool IsStack() const { return ItCliGetItemQuantity(m_offer.target) > 1; }
    // The largest entry is 0 just when all entries are 0, which means that there is no component.
    bool HasComponents() const { return std::ranges::max(m_offer.components); }

    u32 GetHeading() const {
        enum : u32 { TEXT_WITH_PARTS = 38527, TEXT_OF_STACK = 50580, TEXT_WITHOUT_PARTS = 51162 };
        // Tested first, so a stack gets this text whether or not it has components.
        if (IsStack())
            return TEXT_OF_STACK;
        return HasComponents() ? TEXT_WITH_PARTS : TEXT_WITHOUT_PARTS;
    }

    // Returns true for armour that is worn, but not by the player's character.
    static bool IsHeroArmor(u32 item) {
        const u32 wornSlot = ItCliGetItemEquipSlot(item);
        // EQUIP_NONE is greater than the armour slots, so an item that isn't worn would pass the
        // second test alone.
        const bool isWornArmor = wornSlot != EQUIP_NONE && wornSlot >= EQUIP_CHEST;      // the hands come before it
        const bool isPlayers = ItCliIsItemPlaced(item);
        return isWornArmor && !isPlayers;
    }

    // Lists the parts that can be removed from the item, and the materials that it is made of.
    void AddRows() {
        HFrame list = FrameCreate(frame, SIZES | CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT, CHILD_ROWS,
                                  CtlFrameListSelectProc);
        for (u32 row = 0; row < ROW_MATERIALS; ++row) {
            // An empty entry gets no row, but the others keep their index as the row number. If
            // just the second entry is set, the only component row is 1, and Salvage sends 1.
            if (m_offer.components[row])
                CtlFrameListAddItem(list, SIZES, row, UiCtlInstance<CSalvageRow>, m_offer.components[row]);
        }
        // The row for materials depends on the kit and the offered item, so the list may hold
        // components alone.
        if (InvCanSalvageMaterials(m_offer.kit, m_offer.offered)) {
            const bool canStack = ItCliGetItemInfo(m_offer.target).flags & ITEM_STACKS;
            const u32 shownItem = canStack ? m_offer.target : 0;    // 0: the icon for materials
            CtlFrameListAddItem(list, SIZES, ROW_MATERIALS, UiCtlInstance<CSalvageRow>, shownItem);
        }
    }

    // From the top: the heading, what can be salvaged, a description of the risk, and the buttons.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 100;
        const f32 gap = FontHeight() / 2;
        if (placer.isMeasuring) {
            placer.totalSize.width = TEXT_WIDTH;
            // The texts wrap at this width while they are measured, which makes the measured
            // height fit the width that is asked for. A narrower limit is kept.
            placer.remaining.right = std::min(placer.remaining.right, TEXT_WIDTH);
        }
        placer.Place(Child(CHILD_HEADING), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, gap);
        // The buttons are placed before the rows and the description, so these share what the
        // buttons leave.
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_SALVAGE)}, buttonWidth);
        placer.AddGap(MARGINS_BOTTOM, gap);
        placer.Place(Child(CHILD_ROWS), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        // The size doesn't depend on the icon, which is only visible for some of the rows.
        if (!placer.isMeasuring)
            PlaceWarningIcon(placer, gap);
        // Three and a half lines of text: with a font height of 12, the gap is 6 and the minimum
        // is 42. Short descriptions thus all take the same height.
        const f32 minDescriptionHeight = 7 * gap;
        placer.Place(Child(CHILD_DESCRIPTION), UiPlacer::STACK, {MARGINS_HEIGHT_MIN, 0, minDescriptionHeight});
    }
    void PlaceWarningIcon(UiPlacer& placer, f32 gap) const {
        constexpr f32 iconSize = 32;
        // Placed before the description, which then gets the space to the right of the icon.
        const FrameSize size = placer.Place(Child(CHILD_WARNING_ICON), AT_TOP_LEFT, {EXACT, iconSize, iconSize});
        // If the icon took no width, the gap is left out too, and the description starts at the
        // left edge.
        if (size.width)
            placer.AddGap(MARGINS_LEFT, gap);
    }

    void OnRowSelected(u32 row) {
        m_selectedRow = row;
        CtlTextMlSetText(Child(CHILD_DESCRIPTION), DescribeRisk(row));
        FrameShow(Child(CHILD_WARNING_ICON), row == ROW_MATERIALS);
        Enable(CHILD_SALVAGE, true);
        // The new description may need another height, and the icon may have appeared or gone, so
        // all children must be arranged again.
        FrameInvalidateLayout(frame);
    }
    const char16_t* DescribeRisk(u32 row) const {
        constexpr u32 textDestroysIt = 52136, textMayDestroy = 38528;
        // Salvaging materials uses up the item for certain, so this text needs no chance. Any
        // other row is a component, for which the text names the chance and the item.
        if (row == ROW_MATERIALS)
            return TextEncodeId(textDestroysIt);
        const TextArg chance = {TextNum1, GetDestroyChance(m_offer.kit)};
        const TextArg name = {TextEncoded1, ItCliBuildItemName(m_offer.target, ITEM_NAME_COLOR)};
        return TextEncodeIdArgs(textMayDestroy, {chance, name});
    }

    // Salvages what the player has selected. If the item's parts would be lost, asks for confirmation first.
    void Salvage() {
        constexpr u32 textPartsWillBeLost = 44177;
        // A component is salvaged without a question, since the description has already named the
        // risk.
        if (m_selectedRow != ROW_MATERIALS) {
            ItCliSalvageComponent(m_selectedRow);
            return FrameDestroy(frame);
        }
        if (HasComponents()) {
            // Nothing is sent yet. OnChildNotify goes on when the answer is yes; after any other
            // answer, the window stays as it was.
            Ask(CHILD_QUESTION, TextEncodeId(textPartsWillBeLost));
            return;
        }
        ItCliSalvageMaterials();
        if (IsStack())
            Enable(CHILD_SALVAGE, false);       // until the server offers the next item of the stack
        else
            FrameDestroy(frame);
    }

    InvSalvageRecord m_offer = {};
    // Row 3 is just a start value: the salvage button is disabled until the first selection
    // replaces it.
    u32 m_selectedRow = ROW_MATERIALS;
};

// Shows the item that the upgrade would produce and asks for consent. Nothing can be selected
// here, so the upgrade button is enabled from the start.
class CUpgrade : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CUpgrade::OnItemLost>(UI_MSG_ITEM_LOST)}; }

    void OnCreate(FrameArg param) override {
        constexpr u32 textQuestion = 52391, textUpgrade = 39909;
        m_upgrade = param.Ref<InvUpgradeRecord>();
        // The numbers of the two arguments decide where the names appear in the question: the
        // component is the first, the item to be upgraded the second.
        const TextArg component = {TextEncoded1, ItCliBuildItemName(m_upgrade.component, ITEM_NAME_COLOR)};
        const TextArg target = {TextEncoded2, ItCliBuildItemName(m_upgrade.target, ITEM_NAME_COLOR)};
        UiIgnoreMouse(AddMarkup(CHILD_QUESTION, TextEncodeIdArgs(textQuestion, {component, target})));
        AddResult(m_upgrade.result);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL);
        AddButton(CHILD_UPGRADE, textUpgrade);
    }
    // Any way of closing the window counts as a refusal, also when OnItemLost closes it.
    void OnQueryClose(u32&) override { ItCliCancelUpgrade(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameClose(frame);
        } else if (notify.Is(CHILD_UPGRADE, CTL_BTN_NOTIFY_CLICK)) {
            ItCliAcceptUpgrade();
            // Not FrameClose, which is the way to refuse and leads to the cancel request.
            FrameDestroy(frame);
        }
    }

    void OnItemLost(const ItemMsg& event) {
        // Losing either of the two items ends the offer. The result isn't compared, as it is just
        // shown.
        if (const u32 item = event.item; item == m_upgrade.target || item == m_upgrade.component)
            FrameClose(frame);
    }

private:
    enum : u32 { CHILD_CANCEL, CHILD_UPGRADE, CHILD_QUESTION, CHILD_DESCRIPTION, CHILD_IMAGE, CHILD_NAME };

    // Adds the image, the name and the description of the upgraded item.
    void AddResult(u32 item) {
        // Unlike in a salvage row, the image isn't given ITEM_IMAGE_NO_TIP, and it doesn't ignore
        // the mouse.
        const ItemImageCreateRecord image = {.item = item};
        FrameCreate(frame, 0, CHILD_IMAGE, GmCtlItemImageProc, &image);
        const char16_t* name = ItCliBuildItemName(item, ITEM_NAME_COLOR);
        FrameSetFont(UiIgnoreMouse(AddMarkup(CHILD_NAME, name)), UI_FONT_LABEL);
        // In spite of its name, this function returns the description.
        const char16_t* description = ItCliGetItemName(item, ITEM_NAME_COLOR | ITEM_NAME_CUSTOMIZED);
        UiIgnoreMouse(AddMarkup(CHILD_DESCRIPTION, description));
    }

    // The question is above the upgraded item.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 100;
        const f32 gap = FontHeight() / 2;
        if (placer.isMeasuring) {
            placer.totalSize.width = TEXT_WIDTH;
            // As in the salvage window, the width is limited before the texts are measured, so
            // their height fits it.
            placer.remaining.right = std::min(placer.remaining.right, TEXT_WIDTH);
        }
        placer.Place(Child(CHILD_QUESTION), UiPlacer::STACK);
        // Placed before the upgraded item, which gets the space between the question and the
        // buttons.
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_UPGRADE)}, buttonWidth);
        // Twice the gap is one full line of text, above and below the item.
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, 2 * gap);
        ItemArrangeImageRow(placer, Child(CHILD_IMAGE), ITEM_CELL_SIZE, Child(CHILD_NAME), Child(CHILD_DESCRIPTION),
                            gap);
    }

    InvUpgradeRecord m_upgrade = {};
};

}  // namespace

intptr_t InvSalvageProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSalvage>(msg, a, b); }
intptr_t InvUpgradeProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CUpgrade>(msg, a, b); }

/*
 * Fills and lays out the tooltips for items, upgrades and materials. The procedures at the end
 * create subclasses of one page, which keeps the record it is given, calls the subclass's Fill to
 * turn it into texts, and places the resulting blocks. When an item changes, the page asks
 * ShowsItem whether the tooltip is about it and, if so, runs Fill again on the same record. Fill
 * must therefore be repeatable, which SetText allows by reusing a child that already exists.
 */
#include "Ui/Game/Item/GmTipItem.h"

#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/AcctCli.h"
#include "Game/Const/ConstItem.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiSkin.h"

namespace {

// A tooltip with one or two blocks. Each has a title above its text; the second title is optional.
class CTip : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc};
    static constexpr auto Messages() { return UiMessages{On<&CTip::OnItemChanged>(UI_MSG_ITEM_CHANGED)}; }

    void OnCreate(FrameArg param) override {
        ASSERT(param);
        // Keeps a reference to the record instead of a copy. The subclasses read it again in each
        // Fill, with the type that belongs to their procedure.
        m_record = param;
        Fill();
    }
    void OnItemChanged(const ItemMsg& event) {
        if (ShowsItem(event.item))
            Fill();
    }

protected:
    enum : u32 { CHILD_BODY, CHILD_TITLE, CHILD_SECOND_BODY, CHILD_SECOND_TITLE };      // a title is its body's id + 1

    ~CTip() = default;
    virtual void Fill() = 0;
    // With this default, a tooltip keeps the texts of its first Fill. Subclasses whose record
    // names an item that can change override it.
    virtual bool ShowsItem(u32 item) const { return false; }

    // Creates the child on first use. A null text hides the child but doesn't remove it, so a
    // later Fill can show it again.
    void SetText(u32 id, const char16_t* textOrNull) {
        if (!Child(id))
            UiIgnoreMouse(FrameCreate(frame, SIZES, id, CtlTextMlProc));
        CtlTextMlSetText(Child(id), textOrNull ? textOrNull : TextEncodeId(UI_TEXT_EMPTY));
        FrameShow(Child(id), textOrNull);
    }
    void SetBlock(ItemTexts texts, u32 bodyId = CHILD_BODY) {
        const u32 titleId = bodyId + 1;
        SetText(bodyId, texts.description);
        SetText(titleId, texts.name);
        // Has to follow SetText, which may only just have created the title.
        FrameSetFont(Child(titleId), UI_FONT_LABEL);
    }
    ItemTexts GetTexts(u32 item, u32 flags, u32 count = 0) const {
        // The owner's level is looked up just for tooltips with this style. Without the style, or
        // if the owner isn't a character, the level is 0.
        const u32 owner = FrameTestStyle(frame, TIP_ITEM_FOR_OWNER) ? GmItemGetItemsAgent(ItCliGetItemOwner(item)) : 0;
        const u32 ownerLevel = owner && AgentViewIsChar(owner) ? AgentViewGetLevel(owner) : 0;
        return ItCliGetItemNameEx(item, flags, count, ownerLevel);
    }

    FrameArg m_record;                              // valid as long as the tooltip is open

private:
    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 400;
        // Caps the right edge and leaves a narrower space as it is: 600 becomes 400, while 250
        // stays.
        placer.remaining.right = std::min(placer.remaining.right, maxWidth);
        PlaceBlock(placer, CHILD_TITLE, CHILD_BODY);
        if (!Child(CHILD_SECOND_BODY))
            return;
        // A second block without a title is set off by a whole line.
        const f32 lineHeight = FrameGetFontHeight(frame);
        // Tests whether the second title exists, not whether it is shown. With a line height of 16
        // the gap is 8 for CPairTip, which creates that title, and 16 for CUnitTip, which doesn't.
        placer.AddGap(MARGINS_TOP, Child(CHILD_SECOND_TITLE) ? lineHeight / 2 : lineHeight);
        PlaceBlock(placer, CHILD_SECOND_TITLE, CHILD_SECOND_BODY);
    }
    // Places a title above its text. Either of them may be hidden.
    void PlaceBlock(UiPlacer& placer, u32 title, u32 body) const {
        constexpr f32 titleGap = 5;
        // A title that takes up no height gets no gap below it, so the body moves up into its
        // place.
        const bool hasTitle = placer.Place(Child(title), UiPlacer::STACK).height != 0;
        if (hasTitle && FrameIsShown(Child(body)))
            placer.AddGap(MARGINS_TOP, titleGap);
        placer.Place(Child(body), UiPlacer::STACK);
    }
};

class CItemTip : public CTip {
    const TipItemRecord& Record() const { return m_record.Ref<TipItemRecord>(); }
    void Fill() override { SetBlock(GetTexts(Record().item, Record().nameFlags)); }
    bool ShowsItem(u32 item) const override { return item == Record().item; }
};

// Doesn't override ShowsItem, so item changes don't refill it. The texts come from a separate
// lookup, without the owner's level.
class CPvpItemTip : public CTip {
    void Fill() override {
        const auto& record = m_record.Ref<TipItemRecord>();
        SetBlock(ItCliGetPvpItemName(record.item, record.nameFlags));
    }
};

class CPvpUpgradeTip : public CTip {
    void Fill() override {
        const auto& record = m_record.Ref<TipItemRecord>();
        const UpgradeTexts texts = AcctCliDescribeUpgrade(record.item, record.nameFlags);
        // Puts the two strings into the type that SetBlock takes, with the name first.
        SetBlock({texts.name, texts.description});
    }
};

class CCountTip : public CTip {
protected:
    const TipItemCountRecord& Record() const { return m_record.Ref<TipItemCountRecord>(); }

private:
    void Fill() override { SetBlock(GetTexts(Record().item, Record().nameFlags, Record().count)); }
    bool ShowsItem(u32 item) const override { return item == Record().item; }
};

// Also says how many batches the player's stack is enough for. Traders and crafters only take whole batches.
class CUnitTip : public CCountTip {
    // The record's count is the size of a batch here, not an amount to show, so it isn't passed to
    // GetTexts. The division rounds down: a stack of 27 with batches of 10 is enough for 2, and a
    // stack of 9 gives 0, which selects the other text.
    void Fill() override {
        constexpr u32 textEnoughForBatches = 1060, textTooFew = 1061;
        const u32 item = Record().item;
        const u32 batchSize = Record().count;
        const u32 nameFlags = Record().nameFlags;
        ASSERT(batchSize);
        SetBlock(GetTexts(item, nameFlags));
        const TextArg name = {TextEncoded1, ItCliBuildItemName(item, nameFlags)};
        const u32 batchCount = ItCliGetItemQuantity(item) / batchSize;
        if (batchCount)
            SetText(CHILD_SECOND_BODY,
                    TextEncodeIdArgs(textEnoughForBatches, {name, {TextNum1, batchCount}, {TextNum2, batchSize}}));
        else
            SetText(CHILD_SECOND_BODY, TextEncodeIdArgs(textTooFew, {name, {TextNum1, batchSize}}));
    }
};

class CPairTip : public CTip {
    const TipItemPairRecord& Record() const { return m_record.Ref<TipItemPairRecord>(); }
    void Fill() override {
        SetBlock(GetTexts(Record().first, Record().nameFlags));
        SetBlock(GetTexts(Record().second, Record().nameFlags), CHILD_SECOND_BODY);
    }
    // A change to either item refills both blocks.
    bool ShowsItem(u32 item) const override { return item == Record().first || item == Record().second; }
};

class CMaterialTip : public CTip {
    void Fill() override {
        constexpr u32 isCommon = 0x1, textCommon = 2458, textRare = 2457;
        // The record is a bare number here, not one of the structs that the other tooltips use.
        const u32 material = m_record.Ref<u32>();
        const u32 rarityText = ConstItemGetKind(material).flags & isCommon ? textCommon : textRare;
        SetBlock({ItCliGetMaterialName(material), TextEncodeId(rarityText)});
    }
};

}  // namespace

// This procedure and those below differ just in the class they create. The class decides how the
// record is read, so the caller must pass the record type that goes with the procedure.
intptr_t GmTipItemProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CItemTip>(msg, a, b); }
intptr_t GmTipPvpItemProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPvpItemTip>(msg, a, b); }
intptr_t GmTipPvpModProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPvpUpgradeTip>(msg, a, b);
}
intptr_t GmTipItemCountProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCountTip>(msg, a, b); }
intptr_t GmTipItemUnitProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CUnitTip>(msg, a, b); }
intptr_t GmTipItemPairProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPairTip>(msg, a, b); }
intptr_t GmTipMaterialProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CMaterialTip>(msg, a, b);
}

void GmTipItemSet(HFrame frame, u32 item) {
    // Leaves nameFlags at its default, ITEM_NAME_ALL.
    const TipItemRecord record = {item};
    if (item)
        FrameSetTooltip(frame, TIP_ITEM_FOR_OWNER, GmTipItemProc, &record, sizeof record);
    else
        FrameClearTooltip(frame);
}

#include "Ui/Game/Item/InvBag.h"

#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/TrdCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstKey.h"
#include "Item/ItCliRequest.h"
#include "Ui/Game/Book/Book.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiArt.h"
#include "Ui/UiSkin.h"

void InvBagAddPanel(HFrame view) {
    if (!FrameTestStyle(view, INV_BAG_NO_PANEL))
        FrameAddProc(view, UiWindowFrameProc);
}

void InvBagDrawBorder(HFrame view, const FrameContentMsg& content) {
    constexpr u32 layer = 7;
    const bool isSeparateWindow = FrameTestStyle(view, FRAME_STYLE_WINDOW) && !FrameTestStyle(view, INV_BAG_JOINED);
    if (isSeparateWindow && UiIsBuilding(content, layer))
        FrameAddNineSlice(view, content.client, FileIdToName(ITEM_FILE_BAG_FRAME), {32, 32}, UI_ART_BLEND,
                          UI_ART_TEXTURE, layer);
}

namespace {

// Lets the player click what the slot's item is to be used on. The pointer shows the image, unless `imageFile` is 0.
void BeginUse(HFrame slot, u32 kind, u32 imageFile, const ColorTransform& color = {}) {
    constexpr u32 privateCopy = 0x44;               // texture flags
    HandlePtr<HGrTexture> image;
    if (imageFile)
        image.reset(GrTextureCreateFromFile(FileIdToName(imageFile), privateCopy));
    if (color != ColorTransform{})
        GrTextureAdjust(image.get(), color.brightness, color.contrast, color.hue, color.saturation, color.lightness);
    const InvUseDrag use = {kind, image.get()};
    FrameSendMessage(slot, INV_SLOT_BEGIN_USE, &use);
}

// Lets the player choose an item for the kit, or uses the kit at once if it needs none.
void UseKit(HFrame slot, u32 kit) {
    switch (ItCliGetKitKind(kit)) {
    case ITEM_NO_KIT: return;
    case KIT_IDENTIFY: BeginUse(slot, GM_DRAG_USE_KIT, ITEM_FILE_CURSOR_LENS); break;
    case KIT_SALVAGE:
    case KIT_PLAIN_SALVAGE:
    case KIT_SAFE_SALVAGE: BeginUse(slot, GM_DRAG_USE_SALVAGE_KIT, 0); break;
    case KIT_WITHOUT_TARGET: ItCliUseItem(kit); break;
    default: BeginUse(slot, GM_DRAG_USE_KIT, ITEM_FILE_CURSOR_TOOL);
    }
    ItemPlaySound(ITEM_SOUND_TAKE_KIT);
}

// Equips the item on the character whose equipment is open, or else on the player's.
void EquipItem(u32 item) {
    EquipRequest request = {item, CharCliGetOwnAgentId()};
    NotifyWindows(UI_MSG_QUERY_EQUIPMENT_AGENT, request.agent);
    NotifyWindows(UI_MSG_EQUIP_REQUESTED, request);
}

// Lets the player choose the item to dye.
void UseDye(HFrame slot, const ItemInfo& dye) {
    ColorTransform cursorColor;
    if (!ConstColorIsDefault(dye.color, dye.flags))
        cursorColor = ConstItemColorTransform(dye.color, dye.flags, dye.dyeMaterial);
    BeginUse(slot, GM_DRAG_USE_DYE, ITEM_FILE_CURSOR_DYE, cursorColor);
    ItemPlaySound(ITEM_SOUND_TAKE_DYE);
}

// Called when the player double clicks an item.
void UseItem(HFrame slot, u32 item) {
    const ItemInfo info = ItCliGetItemInfo(item);
    if (!(info.flags & ITEM_USABLE)) {
        if (ItCliIsItemEquippable(item))
            EquipItem(item);
        else if (info.type == ITEM_TYPE_CONTAINER)
            ItCliEquipBag(item, BAG_FIRST_FREE);
        return;
    }
    switch (info.type) {
    case ITEM_TYPE_UPGRADE: return BeginUse(slot, GM_DRAG_USE_UPGRADE, ITEM_FILE_CURSOR_TOOL);
    case ITEM_TYPE_APPLIED: return BeginUse(slot, GM_DRAG_USE, ITEM_FILE_CURSOR_DYE);
    case ITEM_TYPE_KIT: return UseKit(slot, item);
    case ITEM_TYPE_DYE: return UseDye(slot, info);
    case ITEM_TYPE_USABLE:
    case ITEM_TYPE_SCROLL:
    case ITEM_TYPE_PRESENT:
    case ITEM_TYPE_COMPANION:
    case ITEM_TYPE_BOOK: return ItCliUseItem(item);
    }
}

// The height of a bag that continues the previous one (INV_BAG_JOINED) and has no rows of its own, because all its
// slots fit into the last row of the previous bag.
constexpr f32 NO_ROWS_HEIGHT = 1;

// The child id of a slot is the slot's number.
class CBag : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CBag::MoveItemHere>(INV_BAG_MOVE_ITEM), On<&CBag::OnResized>(UI_MSG_BAG_RESIZED),
            On<&CBag::OnRemoved>(UI_MSG_BAG_REMOVED), On<&CBag::OnExchanged>(UI_MSG_BAGS_EXCHANGED),
            On<&CBag::Refresh>(UI_MSG_BAG_REPLACED, UI_MSG_ITEM_ADDED, UI_MSG_ITEM_REMOVED, UI_MSG_ITEM_CHANGED,
                               UI_MSG_ITEMS_ARRANGED, UI_MSG_ITEM_OFFERED, UI_MSG_ITEM_WITHDRAWN),
        };
    }

    void OnCreate(FrameArg param) override {
        m_bag = param.U32();
        UiIgnoreMouse(frame);
        Refresh();
        OnKeyMapChanged();
        InvBagAddPanel(frame);
    }
    void OnKeyMapChanged() override {
        if (m_bag >= BAG_CARRIED)
            return;
        FrameSetTitle(frame, ItCliBuildItemName(ItCliGetBagItemId(m_bag), ITEM_NAME_QUANTITY));
        u32 iterator = 0, key;
        const bool hasKey = m_bag < INV_HOTKEY_BAG_COUNT && FrameKeyMapFind(GM_KEY_BAG + m_bag, &iterator, &key);
        FrameSetHotkeyText(frame, hasKey ? ConstKeyGetName(key) : TextEncodeId(UI_TEXT_EMPTY));
    }
    void OnContentBuilt(const FrameContentMsg& content) override { InvBagDrawBorder(frame, content); }

    void OnChildNotify(const FrameNotify& notify) override {
        const u32 slot = notify.childId;
        switch (notify.code) {
        case INV_SLOT_NOTIFY_BOOK_PAGE: {
            const auto& page = notify.a.Ref<BookPageDrag>();
            ItCliPlaceBookEntry(page.book, page.pageIndex, m_bag, slot);
            break;
        }
        case INV_SLOT_NOTIFY_DOUBLE_CLICK: {
            const u32 item = u32(CtlQuery(notify.frame, ITEM_IMAGE_GET_ITEM));
            UseItem(notify.frame, item);
            break;
        }
        case INV_SLOT_NOTIFY_DROP: {
            const auto& drop = notify.a.Ref<InvDrop>();
            GmItemRequestMove(drop.item, m_bag, slot, drop.isSplit);
            break;
        }
        case INV_SLOT_NOTIFY_DRAG_ENDED: FrameNotifyParent(frame, INV_BAG_NOTIFY_DRAG_ENDED); break;
        }
    }

    // Joined bags share one grid, so the first slot of this bag may be in the middle of a row.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const Grid grid = GetGrid(size.width);
        const f32 firstRowBottom = GetFirstRowBottom(grid, size.height);
        for (u32 slot = 0; slot < m_slotCount; ++slot) {
            const u32 cell = grid.firstColumn + slot;
            const f32 left = MARGIN + INV_SLOT_PITCH.width * f32(cell % grid.columns);
            const f32 bottom = firstRowBottom - INV_SLOT_PITCH.height * f32(cell / grid.columns);
            FrameSetRect(Child(slot), {left, bottom}, ITEM_SLOT_SIZE);
        }
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 margins = 6;
        const Grid grid = GetGrid(measure.width);
        const u32 ownRowCount = CountOwnRows(grid);
        f32 height = NO_ROWS_HEIGHT;
        if (ownRowCount)
            height = INV_SLOT_PITCH.height * f32(ownRowCount) + (IsJoined() ? 0 : margins);
        *measure.size = {INV_SLOT_PITCH.width * f32(grid.columns) + margins, height};
    }

    // Updates all slots, and creates or closes some of them if the size of the bag has changed.
    void Refresh() {
        const std::vector<u32> items = ItCliGetBagItems(m_bag);
        while (m_slotCount > items.size()) {
            Close(m_slotCount - 1);
            --m_slotCount;
        }
        while (m_slotCount < items.size()) {
            FrameCreate(frame, 0, m_slotCount, InvSlotProc);
            ++m_slotCount;
        }
        for (u32 slot = 0; slot < m_slotCount; ++slot) {
            const u32 item = items[slot];
            const bool isOffered = std::ranges::count(TrdCliGetOwnOffer().entries, item, &TradeEntry::item);
            Send(slot, INV_SLOT_SET_ITEM, item);
            Send(slot, INV_SLOT_SET_FLAGS, GetSlotFlags(item));
            Send(slot, INV_SLOT_SET_OFFERED, isOffered);
        }
    }
    void OnResized(const BagMsg& event) {
        if (!IsThisBag(event))
            return;
        Refresh();
        Rearrange();
        FrameNotifyParent(frame, INV_BAG_NOTIFY_RESIZED);
    }
    void OnRemoved(const BagMsg& event) {
        if (IsThisBag(event))
            FrameDestroy(frame);
    }
    void OnExchanged(const BagMsg& event) {
        const auto& [inventory, first, second] = event;
        if (IsThisBag({inventory, first}) || IsThisBag({inventory, second}))
            FrameDestroy(frame);
    }
    void MoveItemHere(const InvDrop& drop) {
        GmItemRequestMove(drop.item, m_bag, BAG_ANY_SLOT, drop.isSplit);
    }

private:
    static constexpr f32 MARGIN = 4;
    struct Grid {
        u32 columns;
        u32 firstColumn;                            // the slots before it in the first row belong to previous bags

        bool SharesFirstRow() const { return firstColumn != 0; }
    };

    // Returns the number of rows that this bag adds to the grid. If it begins in the last row of the previous bag, that
    // row belongs to the previous bag.
    u32 CountOwnRows(const Grid& grid) const {
        const u32 cellCount = grid.firstColumn + m_slotCount;
        const u32 rowCount = (cellCount + grid.columns - 1) / grid.columns;
        return grid.SharesFirstRow() ? rowCount - 1 : rowCount;
    }

    // Returns the lower edge of the slots in the first row.
    f32 GetFirstRowBottom(const Grid& grid, f32 frameHeight) const {
        if (grid.SharesFirstRow())
            return frameHeight;                     // that row is above this frame, in the previous bag's
        const f32 margin = IsJoined() ? MARGIN / 2 : MARGIN;
        return frameHeight - margin - ITEM_SLOT_SIZE.height;
    }

    static u32 GetSlotFlags(u32 item) {
        u32 flags = INV_SLOT_TAKES_EMPTY_BAG | INV_SLOT_TAKES_ITEM | INV_SLOT_NO_SWAP_WITH_WORN | INV_SLOT_COUNT;
        if (ItCliGetItemWeaponSets(item))
            flags |= INV_SLOT_IN_USE;
        if (ItCliGetItemExtraFlags(item))
            flags |= INV_SLOT_PROTECTED;
        return flags;
    }

    bool IsJoined() const { return FrameTestStyle(frame, INV_BAG_JOINED); }
    bool IsThisBag(const BagMsg& event) const {
        return event.inventory == ItCliGetInventoryAgent() && event.bag == m_bag;
    }

    // Returns the number of columns, and the column of this bag's first slot.
    Grid GetGrid(f32 width) const {
        constexpr f32 reservedWidth = 1;            // stays free next to the last column
        Grid grid = {.columns = INV_BAG_COLUMNS, .firstColumn = 0};
        if (FrameTestStyle(frame, INV_BAG_FIT_COLUMNS)) {
            const u32 fittingColumns = u32(std::max(width - reservedWidth, 0.f) / INV_SLOT_PITCH.width);
            grid.columns = std::max(grid.columns, fittingColumns);
        }
        if (IsJoined()) {
            for (u32 previousBag = 0; previousBag < m_bag; ++previousBag)
                grid.firstColumn += ItCliGetBagSize(previousBag);
        }
        grid.firstColumn %= grid.columns;
        return grid;
    }

    u32 m_bag = BAG_INDEX_NONE;
    u32 m_slotCount = 0;
};

// Arranges the bags from top to bottom, or only returns the size that they need.
FrameSize ArrangeBags(HFrame list, FrameSize availableSize, bool isMeasuring) {
    constexpr f32 gap = 4;
    FrameSize totalSize;
    CtlForEachChild(list, [&](HFrame bag) {
        const bool isJoined = FrameTestStyle(bag, INV_BAG_JOINED);
        const FrameSize size = FrameGetDesiredSize(bag, {availableSize.width, 0});
        const bool hasGapAbove = totalSize.height > 0 && !isJoined;
        const f32 top = hasGapAbove ? totalSize.height + gap : totalSize.height;
        // The slots of a joined bag can all be above its own frame, in the last row of the previous bag. Its frame is
        // then empty, and the next bag may cover it.
        const bool isEmptyFrame = isJoined && size.height <= NO_ROWS_HEIGHT;
        totalSize.width = std::max(totalSize.width, size.width);
        totalSize.height = isEmptyFrame ? top : top + size.height;
        if (!isMeasuring)
            FrameSetRect(bag, {0, availableSize.height - top - size.height}, {availableSize.width, size.height});
    });
    return totalSize;
}
void LayOutBags(HFrame list, FrameSize size) { ArrangeBags(list, size, false); }
FrameSize MeasureBags(HFrame list, FrameSize available) { return ArrangeBags(list, available, true); }

class CAllBags : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CAllBags::Rebuild>(UI_MSG_BAG_ADDED, UI_MSG_BAGS_EXCHANGED, UI_MSG_BAG_REMOVED, UI_MSG_BAG_RESIZED,
                                   UI_MSG_INVENTORY_READY),
            On<&CAllBags::OnPreference>(PrMessageFlag),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 linesPerStep = 2;             // of the scroll bar
        constexpr FrameSize16 minSize = {240, 200}, maxSize = {665, 765};
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        const CtlContent list = {0, CtlFrameListProc};
        FrameCreate(frame, u32(FRAME_STYLE_FILL) | CTL_VIEW_VERTICAL, CHILD_VIEW, UiViewProc, &list);
        Send(CHILD_VIEW, CTL_VIEW_SET_STEP, linesPerStep);
        Send(CHILD_VIEW, CTL_FRAME_LIST_SET_LAYOUT, CtlFromFunction(LayOutBags));
        Send(CHILD_VIEW, CTL_FRAME_LIST_SET_MEASURE, CtlFromFunction(MeasureBags));
        FrameSetDefSize(frame, minSize);
        FrameSetMaxSize(frame, maxSize);
        Rebuild();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, CHILD_VIEW, measure); }

    void Rebuild() {
        u32 style = INV_BAG_FIT_COLUMNS;
        if (PrGetFlag(PrFlagJoinBags))
            style |= INV_BAG_NO_PANEL | INV_BAG_JOINED;
        Send(CHILD_VIEW, CTL_FRAME_LIST_CLEAR);
        for (u32 bag = 0; bag < BAG_EQUIPMENT_PACK; ++bag) {
            if (ItCliGetBagId(bag))
                CtlFrameListAddItem(Child(CHILD_VIEW), style, bag, InvBagProc, bag);
        }
    }
    void OnPreference(const PrChange& event) {
        if (event.index == PrFlagJoinBags)
            Rebuild();
    }

private:
    static constexpr u32 CHILD_VIEW = 0;
};

}  // namespace

intptr_t InvBagProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBag>(msg, a, b); }
intptr_t InvAggregateProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAllBags>(msg, a, b); }

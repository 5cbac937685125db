/*
 * Shows a trade offer as a row of item slots under a line of names, and turns clicks and drags
 * into requests to the owner. A slot keeps no trade rules: it asks its cart through notifications,
 * whose return value is the answer. The cart checks a request and passes it to its own parent
 * without touching its list, which changes only when the owner sends TRADE_CART_SET. Set then
 * refills the slots and rebuilds the names.
 */
#include "Ui/Game/Item/GmTradeCart.h"

#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/TrdCli.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/GmItemSplit.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 {                                        // from a slot to its cart; a: the item
    SLOT_QUERY_LOCKED = FRAME_NOTIFY_USER, SLOT_QUERY_CAN_ADD, SLOT_NOTIFY_DROPPED, SLOT_NOTIFY_TAKEN_OUT,
};

// The item and its count are held by the item image control this is based on, and are read back by
// query. An item of 0 means that the slot is empty.
class CCartSlot : public CUiCtl {
public:
    static constexpr UiBase BASE = {GmCtlItemImageProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCartSlot::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&CCartSlot::OnDragEnd>(FRAME_MSG_DRAG_END),
            On<&CCartSlot::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CCartSlot::OnDropTarget>(FRAME_MSG_DROP_TARGET),
            On<&CCartSlot::OnDrop>(FRAME_MSG_DROP),
        };
    }

    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        SetImageFlags(0);
    }
    void OnMouseDown(const FrameMouseMsg& press) override {
        // The lock is tested only when the press begins. If the cart is locked during a drag,
        // CCart::OnNotify refuses the removal at the end.
        if (press.button != EvtButtonLeft || !GetItem() || FrameNotifyParent(frame, SLOT_QUERY_LOCKED))
            return;
        if (press.doubleClick)
            FrameNotifyParent(frame, SLOT_NOTIFY_TAKEN_OUT, GetItem());
        else
            m_dragSource.OnMouseDown(press);
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        if (!m_dragSource.IsDragStart(move) || !GetItem())
            return;
        // The dragged image gets the offered count, which may be less than the whole stack.
        FrameSendMessage(m_dragSource.BeginDrag(frame, GM_DRAG_CART_ITEM, GetItem()), ITEM_IMAGE_SET_COUNT,
                         CtlQuery(frame, ITEM_IMAGE_GET_COUNT));
        // Must be set before SetImageFlags, which reads it.
        m_isLifted = true;
        SetImageFlags(0);
    }
    void OnMouseUp(const FrameMouseMsg& release) override { m_dragSource.OnMouseUp(release); }

    void OnDragMove(const FrameDragMsg& drag) { GmItemShowDropCursor(frame, drag.answer); }
    void OnDragEnd(const FrameDragMsg& drag) {
        m_dragSource.EndDrag();
        FrameClearCursor(frame);
        m_isLifted = false;
        SetImageFlags(0);
        // The drop target decides: the inventory window answers GM_DROP_REMOVE for cart items.
        // After any other answer the item stays in the offer. The item is taken from the drag, as
        // the owner may have refilled this slot in the meantime.
        if (drag.answer == GM_DROP_REMOVE)
            FrameNotifyParent(frame, SLOT_NOTIFY_TAKEN_OUT, GmItemGetDragged(drag));
    }
    void OnDragOver(const FrameDragMsg& drag) {
        // Cart items aren't accepted, so dragging can't reorder the offer.
        if ((drag.kind == GM_DRAG_ITEM || drag.kind == GM_DRAG_BAG) &&
            FrameNotifyParent(frame, SLOT_QUERY_CAN_ADD, GmItemGetDragged(drag)))
            *drag.accept = GM_DROP_MOVE;
    }
    void OnDropTarget(bool isOver) {
        SetImageFlags(isOver && !FrameNotifyParent(frame, SLOT_QUERY_LOCKED) ? u32(ITEM_IMAGE_TARGET) : 0);
    }
    void OnDrop(const FrameDragMsg& drag) {
        SetImageFlags(0);
        FrameNotifyParent(frame, SLOT_NOTIFY_DROPPED, GmItemGetDragged(drag));
    }

private:
    u32 GetItem() const { return u32(CtlQuery(frame, ITEM_IMAGE_GET_ITEM)); }
    // Sends the complete set of flags each time, so a caller that passes 0 clears the target
    // highlight but keeps the count and the lifted look.
    void SetImageFlags(u32 flags) {
        FrameSendMessage(frame, ITEM_IMAGE_SET_FLAGS,
                         flags | ITEM_IMAGE_COUNT | (m_isLifted ? u32(ITEM_IMAGE_LIFTED) : 0));
    }

    ItemDragSource m_dragSource;
    bool m_isLifted = false;                        // its item is being dragged
};

// The child id of a slot is the slot's number.
class CCart : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCart::OnNotify>(FRAME_MSG_CHILD_NOTIFY), On<&CCart::Set>(TRADE_CART_SET),
            On<&CCart::Lock>(TRADE_CART_LOCK), On<&CCart::OnItemRemoved>(UI_MSG_ITEM_REMOVED),
            On<&CCart::Summarize>(UI_MSG_ITEM_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        FrameCreate(frame, SIZES, CHILD_SUMMARY, CtlTextMlProc);
        for (u32 slot = 0; slot < TRADE_OFFER_SLOTS; ++slot)
            FrameSendMessage(FrameCreate(frame, 0, slot, UiCtlInstance<CCartSlot>), ITEM_IMAGE_SET_SIZE,
                             &ITEM_CELL_SIZE);
        // Not redundant: this picks up the read-only style, which leaves the cart locked from the
        // start.
        Lock(false);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 8;
        constexpr GrColor cover = 0x80FFFFFF;
        // Vertical positions count upwards from the bottom, so the summary's y is its lower edge
        // and the slots lie between 0 and there.
        if (m_isLocked && UiIsBuilding(content, layer))         // covers the slots, but not the summary
            CtlFillRect(frame, {0, 0, content.width, FrameGetGeometry(Child(CHILD_SUMMARY)).position.y}, cover, layer);
    }

    intptr_t OnNotify(const FrameNotify& notify) {
        if (notify.Is(CHILD_PROMPT, ITEM_SPLIT_NOTIFY_CHOSEN)) {
            const auto& chosen = notify.a.Ref<ItemSplitResult>();
            // The offer may have changed or been locked while the prompt was open, so Add checks
            // everything again.
            return Add({chosen.item, chosen.quantity});
        }
        const bool isSlot = notify.childId < TRADE_OFFER_SLOTS;
        if (!isSlot)
            return 0;
        switch (notify.code) {
        case SLOT_QUERY_LOCKED: return m_isLocked;
        case SLOT_QUERY_CAN_ADD: return CanAdd(notify.a.U32());
        case SLOT_NOTIFY_DROPPED: return OnDropped(notify.a.U32());
        case SLOT_NOTIFY_TAKEN_OUT: return m_isLocked ? 0 : Remove(notify.a.U32());
        default: return 0;
        }
    }
    void Set(const std::vector<TradeEntry>& entries) {
        m_entries = entries;
        for (u32 slot = 0; slot < TRADE_OFFER_SLOTS; ++slot) {
            // Slots past the end are given an empty entry, which clears what they showed before.
            // With two entries, slots 0 and 1 are filled and the rest are emptied.
            const TradeEntry entry = slot < m_entries.size() ? m_entries[slot] : TradeEntry{};
            FrameSetDoubleClicks(Child(slot), FRAME_DOUBLE_CLICKS_ACCEPT, entry.item);
            ItemImageSetItem(Child(slot), entry.item);
            Send(slot, ITEM_IMAGE_SET_COUNT, entry.quantity);
        }
        Summarize();
    }
    // Also runs when an item changes, because the names are built from the client's current item
    // data. Three entries give "A. B. C", in slot order.
    void Summarize() {
        constexpr u32 textSingleItem = 75295;
        const char16_t* summary = TextEncodeId(UI_TEXT_EMPTY);
        for (const TradeEntry& entry : m_entries) {
            const char16_t* name = ItCliBuildItemName(entry.item, ITEM_NAME_ALL, entry.quantity);
            // Compares addresses, so the loop variable must remain a reference.
            const bool isFirst = &entry == &m_entries.front();
            if (!isFirst)
                summary = TextAppendIdArgs(summary, TextIdPlain, {{TextStr1, u". "}});
            summary = TextConcat(summary, entry.quantity == 1 ? ItemFormatText(textSingleItem, name) : name);
        }
        CtlTextMlSetText(Child(CHILD_SUMMARY), summary);
    }
    void Lock(bool isLocked) {
        // A read-only cart stays locked even when the owner sends false.
        m_isLocked = isLocked || FrameTestStyle(frame, TRADE_CART_READ_ONLY);
        FrameInvalidate(frame);
    }
    // An item that was only moved to another carried bag stays in the offer. One that is gone is
    // withdrawn even while the cart is locked, since Remove itself doesn't test the lock.
    void OnItemRemoved(const ItemSlotMsg& event) {
        if (!IsCarried(event.item))
            Remove(event.item);
    }

private:
    enum : u32 { CHILD_SUMMARY = TRADE_OFFER_SLOTS, CHILD_PROMPT };

    // The names of the items are above the row of slots.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 rowWidth = TRADE_OFFER_SLOTS * ITEM_CELL_SIZE.width;
        const f32 lineHeight = FontHeight();
        placer.totalSize.width = rowWidth;
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM | MARGINS_LEFT | MARGINS_RIGHT, lineHeight / 2);
        placer.Place(Child(CHILD_SUMMARY), UiPlacer::STACK,
                     {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_MIN, rowWidth, lineHeight});
        placer.AddGap(MARGINS_TOP, lineHeight / 2);
        // The width of the row has already been added, so the slots aren't measured.
        if (!placer.isMeasuring)
            PlaceSlots(placer);
        // Reserves the height of the row in both passes. It follows PlaceSlots because the gap
        // uses up the space in which the slots are placed.
        placer.AddGap(MARGINS_TOP, ITEM_CELL_SIZE.height);
    }
    void PlaceSlots(UiPlacer& placer) const {
        for (u32 slot = 0; slot < TRADE_OFFER_SLOTS; ++slot)
            placer.Place(Child(slot), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
    }

    bool Contains(u32 item) const { return std::ranges::count(m_entries, item, &TradeEntry::item); }
    static bool IsCarried(u32 item) { return ItCliIsItemPlaced(item) && ItCliGetItemBagIndex(item) < BAG_CARRIED; }
    // Used both to answer a drag over a slot and to check the final request. An item that is
    // already offered is refused whatever the quantity, so to offer more of a stack the player
    // must take it out first.
    bool CanAdd(u32 item) const {
        const bool hasSpace = !m_isLocked && m_entries.size() < TRADE_OFFER_SLOTS;
        const bool isBound = ItCliGetItemInfo(item).flags & ITEM_BOUND;
        const bool isBag = ItCliGetItemAsBag(item).bag != BAG_INDEX_NONE;
        return hasSpace && !Contains(item) && IsCarried(item) && !isBound && !isBag;
    }
    intptr_t OnDropped(u32 item) {
        constexpr u32 textOffer = 1097, textHowMany = 1098;
        // A single item is offered at once. For a stack of 20, a prompt opens and nothing is
        // requested until OnNotify receives the chosen quantity.
        if (ItCliGetItemQuantity(item) <= 1)
            return Add({item, 1});
        const ItemSplitRecord question = {item, TextEncodeId(textOffer), TextEncodeId(textHowMany)};
        return FrameAddProc(FrameCreate(frame, 0, CHILD_PROMPT, GmItemSplitProc, &question), UiCtlDlgProc);
    }
    // The notification points to this local entry, so the receiver must copy it before returning.
    // Returns 0 if the item is refused.
    intptr_t Add(TradeEntry entry) {
        return CanAdd(entry.item) ? FrameNotifyParent(frame, TRADE_CART_NOTIFY_ADD, &entry) : 0;
    }
    intptr_t Remove(u32 item) { return Contains(item) ? FrameNotifyParent(frame, TRADE_CART_NOTIFY_REMOVE, item) : 0; }

    std::vector<TradeEntry> m_entries;
    // Also true for the whole life of a read-only cart.
    bool m_isLocked = false;
};

}  // namespace

intptr_t GmTradeCartProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCart>(msg, a, b); }

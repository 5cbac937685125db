#include "Ui/Game/Item/InvSlot.h"

#include "Base/rtl/File.h"
#include "Engine/Model/CpsApi.h"
#include "Game/Client/CharData.h"
#include "Item/ItCliRequest.h"
#include "Item/ItCliSalvage.h"
#include "Ui/Game/Book/Book.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiArt.h"

constexpr u32 UPGRADE_CLASSES = ITEM_PREFIX | ITEM_SUFFIX | ITEM_INSCRIPTION;

// Draws one of the images for slots. They show clothes, so there is a sheet of images for each sex.
void InvSlotDrawImage(HFrame frame, const FrameRect& rect, u32 image) {
    constexpr u32 side = 256, columns = 5, rows = 4;
    constexpr FrameSize cell = {f32(side) / columns, f32(side) / rows};
    CompositePlayerData player;
    const bool isSex1 = CompositePlayerGetData(nullptr, player) && CharCliUnpackAppearance(CHAR_SEX, player.appearance);
    const u32 sheet = isSex1 ? ITEM_FILE_SLOTS_1 : ITEM_FILE_SLOTS_0;
    const f32 left = f32(image % columns) * cell.width;
    const f32 top = f32(image / columns) * cell.height;
    FrameAddTextureQuad(frame, rect, FileIdToName(sheet), {side, side}, {left, top}, cell, UI_ART_BLEND,
                        UI_ART_TEXTURE, 0);
}

bool InvHasMaterials(u32 item) {
    const bool isForbidden = ItCliGetItemInfo(item).flags & (ITEM_BOUND | ITEM_NO_MATERIALS);
    return ItCliGetItemBaseId(item) != ITEM_NO_RECIPE && !isForbidden;
}

bool InvCanSalvageMaterials(u32 kit, u32 item) {
    return InvHasMaterials(item) && ItCliGetKitKind(kit) != KIT_SAFE_SALVAGE;
}

// An item can be salvaged if it yields materials, or parts such as upgrades. If it only yields parts, it must be
// identified first.
s32 InvGetSalvageDropAnswer(u32 kit, u32 item) {
    constexpr u32 unsalvageableTypes[] = {ITEM_TYPE_CONTAINER, ITEM_TYPE_USABLE, ITEM_TYPE_KEY, ITEM_TYPE_KIT,
                                          ITEM_TYPE_SCROLL};
    const ItemInfo& info = ItCliGetItemInfo(item);
    if (info.flags & ITEM_PVP)
        return GM_DROP_REFUSE;
    if (std::ranges::count(unsalvageableTypes, info.type))
        return GM_DROP_REFUSE;
    const bool isUpgrade = ItCliGetUpgradeKind(item) != ITEM_TYPE_NONE;
    if (isUpgrade)
        return GM_DROP_REFUSE;

    const bool hasUpgrades = info.flags & UPGRADE_CLASSES;
    const bool canRemoveUpgrades = hasUpgrades && !(info.flags & ITEM_UNIDENTIFIED);
    if (!InvCanSalvageMaterials(kit, item) && !canRemoveUpgrades)
        return GM_DROP_REFUSE;

    // Rare and uncommon items may have parts that aren't known yet.
    const bool mayHaveParts = hasUpgrades || info.flags & (ITEM_RARE | ITEM_UNCOMMON);
    const bool isForParts = ItCliGetKitKind(kit) != KIT_PLAIN_SALVAGE;
    return mayHaveParts && isForParts ? GM_DROP_SALVAGE_PARTS : GM_DROP_SALVAGE;
}

namespace {

// The values of UpgradeRequest::grade.
enum : u32 { GRADE_PREFIX, GRADE_SUFFIX, GRADE_INSCRIPTION, GRADE_OTHER };
u32 GetUpgradeGrade(u32 component) {
    const u32 flags = ItCliGetItemInfo(component).flags;
    if (flags & ITEM_PREFIX)
        return GRADE_PREFIX;
    if (flags & ITEM_SUFFIX)
        return GRADE_SUFFIX;
    return flags & ITEM_INSCRIPTION ? GRADE_INSCRIPTION : GRADE_OTHER;
}

// Prefixes and suffixes have their own sounds, which depend on the type of weapon that they fit.
u32 GetUpgradeSound(u32 component, u32 grade) {
    constexpr struct { u32 weaponType, prefixSound, suffixSound; } rows[] = {
        {ITEM_TYPE_AXE, 144763, 144764},    {ITEM_TYPE_BOW, 144765, 144766},
        {ITEM_TYPE_HAMMER, 144767, 144768}, {ITEM_TYPE_STAFF, 144769, 144770},
        {ITEM_TYPE_SWORD, 144771, 144772},  {ITEM_TYPE_DAGGERS, 144771, 144772},
        {ITEM_TYPE_SCYTHE, 144770, 144770}, {ITEM_TYPE_SPEAR, 144770, 144770},
    };
    if (grade != GRADE_PREFIX && grade != GRADE_SUFFIX)
        return ITEM_SOUND_UPGRADE;
    for (const auto& row : rows)
        if (row.weaponType == ItCliGetUpgradeKind(component))
            return grade == GRADE_PREFIX ? row.prefixSound : row.suffixSound;
    return ITEM_SOUND_UPGRADE;
}

void RequestUpgrade(u32 component, u32 target) {
    const u32 grade = GetUpgradeGrade(component);
    ItemPlaySound(GetUpgradeSound(component, grade));
    const UpgradeRequest request = {grade, target, component};
    NotifyWindows(UI_MSG_UPGRADE_REQUESTED, request);
}

// The player previews the dye on equipment. Other items are dyed immediately.
void RequestDye(u32 dye, u32 target) {
    const DyeRequest request = {dye, target};
    if (ItCliGetItemEquipSlotMask(target))
        return NotifyWindows(UI_MSG_OPEN_DYE, request);
    ItCliDyeItem(target, {&dye, 1});
    ItemPlaySound(ITEM_SOUND_DYE);
}

void RequestSalvage(u32 kit, u32 target) {
    ItCliStartSalvage(kit, target);
    ItemPlaySound(ITEM_SOUND_USE_KIT);
}

class CSlot : public CUiCtl {
public:
    static constexpr UiBase BASE = {GmCtlItemImageProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSlot::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&CSlot::OnDragEnd>(FRAME_MSG_DRAG_END),
            On<&CSlot::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CSlot::OnDropTarget>(FRAME_MSG_DROP_TARGET),
            On<&CSlot::OnDrop>(FRAME_MSG_DROP), On<&CSlot::BeginUse>(INV_SLOT_BEGIN_USE),
            On<&CSlot::SetImage>(INV_SLOT_SET_IMAGE), On<&CSlot::SetEquipMask>(INV_SLOT_SET_EQUIP_MASK),
            On<&CSlot::SetFlags>(INV_SLOT_SET_FLAGS), On<&CSlot::SetItem>(INV_SLOT_SET_ITEM),
            On<&CSlot::SetOffered>(INV_SLOT_SET_OFFERED),
        };
    }

    void OnCreate(FrameArg) override { FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0); }

    void OnContentBuilt(const FrameContentMsg& content) override {
        const bool isCovered = IsLifted() || m_flags & INV_SLOT_GREY || (m_item && !IsBackdrop());
        if (UiIsBuilding(content, 0) && m_image != INV_IMAGE_NONE && !isCovered)
            InvSlotDrawImage(frame, content.client, m_image);
    }

    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button != EvtButtonLeft)
            return;
        if (!press.doubleClick)
            m_dragSource.OnMouseDown(press);
        else if (m_item)
            FrameNotifyParent(frame, INV_SLOT_NOTIFY_DOUBLE_CLICK);
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        if (!m_dragSource.IsDragStart(move) || !m_item || m_flags & INV_SLOT_FIXED)
            return;
        const bool isBag = ItCliGetItemInfo(m_item).type == ITEM_TYPE_CONTAINER;
        m_dragSource.BeginDrag(frame, isBag ? GM_DRAG_BAG : GM_DRAG_ITEM, m_item);
        SetAndUpdate(m_draggedItem, m_item);
    }
    void OnMouseUp(const FrameMouseMsg& release) override {
        if (m_dragSource.OnMouseUp(release))
            FrameNotifyParent(frame, INV_SLOT_NOTIFY_CLICK);
    }
    // An item has been held over the slot for a while. Opens the slot's bag, unless the item can't go into it.
    void OnTimer(const FrameTimerMsg&) override {
        if (!m_hoveringItem || !IsRefusedByPack(m_hoveringItem))
            FrameNotifyParent(frame, INV_SLOT_NOTIFY_DRAG_HOVER);
    }

    // As the source of a drag
    void BeginUse(const InvUseDrag& use) {
        m_useImage.reset(use.image ? HandleDuplicate(use.image) : nullptr);
        GmItemBeginDrag(frame, FRAME_DRAG_STICKY, use.kind, m_item);
        SetAndUpdate(m_draggedItem, m_item);
    }
    // Changes the pointer to show what dropping the object here would do.
    void OnDragMove(const FrameDragMsg& drag) {
        const bool isMoved = drag.kind == GM_DRAG_ITEM || drag.kind == GM_DRAG_BAG;
        if (isMoved)
            GmItemShowDropCursor(frame, drag.answer);
        else
            ShowUseCursor(drag);
    }
    void OnDragEnd() {
        if (EndDrag())
            FrameNotifyParent(frame, INV_SLOT_NOTIFY_DRAG_ENDED);
    }

    // As the target of a drag
    void OnDragOver(const FrameDragMsg& drag) {
        const bool isMoved = drag.kind == GM_DRAG_ITEM || drag.kind == GM_DRAG_BAG;
        m_hoveringItem = isMoved ? GmItemGetDragged(drag) : 0;
        *drag.accept = GetDropAnswer(drag);
        SetAndUpdate(m_isTarget, *drag.accept != GM_DROP_REFUSE);
    }
    // Called when the drag enters or leaves the slot.
    void OnDropTarget(bool isOver) {
        if (isOver)
            return FrameSetTimer(frame, 0, INV_DRAG_HOVER_SECONDS);
        FrameKillTimer(frame, 0);
        SetAndUpdate(m_isTarget, false);
    }
    // Carries out what GetDropAnswer returns for the dropped object.
    void OnDrop(const FrameDragMsg& drag) {
        SetAndUpdate(m_isTarget, false);
        if (drag.kind == GM_DRAG_BOOK_PAGE)
            return void(FrameNotifyParent(frame, INV_SLOT_NOTIFY_BOOK_PAGE, drag.payload));
        const InvDrop drop = {GmItemGetDragged(drag), GmItemIsSplitDrag(drag)};
        switch (GetDropAnswer(drag)) {
        case GM_DROP_MOVE: FrameNotifyParent(frame, INV_SLOT_NOTIFY_DROP, &drop); break;
        case GM_DROP_EQUIP: FrameNotifyParent(frame, INV_SLOT_NOTIFY_EQUIP, drop.item); break;
        case GM_DROP_UPGRADE: RequestUpgrade(drop.item, m_item); break;
        case GM_DROP_DYE: RequestDye(drop.item, m_item); break;
        case GM_DROP_SALVAGE:
        case GM_DROP_SALVAGE_PARTS: RequestSalvage(drop.item, m_item); break;
        case GM_DROP_KIT:
            ItCliUseKitOnItem(drop.item, m_item);
            ItemPlaySound(ITEM_SOUND_USE_KIT);
            break;
        }
    }

    // Shows another item.
    void SetItem(u32 item) {
        if (m_item == item)
            return;
        m_item = item;
        if (!ItCliGetItemOwner(m_draggedItem) && EndDrag())    // the dragged item no longer exists
            FrameDragCancel();
        m_isOffered = false;
        // Both clicks of a double click have to be on the same item.
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_ACCEPT, m_item);
        ItemImageSetItem(frame, m_item);
        GmItemShowGrabCursor(frame, m_item);
        UpdateImage();
    }
    void SetImage(u32 image) { SetAndUpdate(m_image, image); }
    void SetEquipMask(u32 mask) { SetAndUpdate(m_equipMask, mask); }
    void SetFlags(u32 flags) { SetAndUpdate(m_flags, flags); }
    void SetOffered(bool isOffered) { SetAndUpdate(m_isOffered, isOffered); }

private:
    void ShowUseCursor(const FrameDragMsg& drag) {
        FrameClearCursor(frame);
        FrameSetCursorByName(frame, FileIdToName(GetUseCursor(drag)), {});
        // The next two functions only replace the cursor's image, and keep its hotspot.
        if (!drag.answer)
            FrameSetCursorName(frame, FileIdToName(ITEM_FILE_CURSOR_NO));
        else if (m_useImage)
            FrameSetCursorModel(frame, m_useImage.get());
    }
    static u32 GetUseCursor(const FrameDragMsg& drag) {
        if (drag.kind != GM_DRAG_USE_SALVAGE_KIT)
            return ITEM_FILE_CURSOR_USE;
        return drag.answer == GM_DROP_SALVAGE_PARTS ? ITEM_FILE_CURSOR_SALVAGE_PARTS : ITEM_FILE_CURSOR_TOOL;
    }

    bool IsLifted() const { return (m_draggedItem && m_draggedItem == m_item) || m_isOffered; }
    // Returns true if the image is also shown behind an item.
    bool IsBackdrop() const { return m_image == INV_IMAGE_OPEN || m_image == INV_IMAGE_WORN; }

    // Sets a member, and updates the image if the value is new.
    template <typename T>
    void SetAndUpdate(T& member, T value) {
        if (member != value) {
            member = value;
            UpdateImage();
        }
    }

    // Sets the flags of the item's image, which depend on the state of the slot.
    void UpdateImage() {
        u32 imageFlags = 0;
        if (m_flags & INV_SLOT_COUNT)
            imageFlags |= ITEM_IMAGE_COUNT;
        if (m_flags & INV_SLOT_IN_USE)
            imageFlags |= ITEM_IMAGE_IN_USE;
        if (m_flags & INV_SLOT_PROTECTED)
            imageFlags |= ITEM_IMAGE_PROTECTED;
        if (m_flags & INV_SLOT_TIP_LEFT)
            imageFlags |= ITEM_IMAGE_TIP_LEFT;
        if (m_isTarget)
            imageFlags |= ITEM_IMAGE_TARGET;

        const bool isEmptyWithImage = !m_item && m_image != INV_IMAGE_NONE;
        if (IsLifted())
            imageFlags |= ITEM_IMAGE_LIFTED;
        else if (m_flags & INV_SLOT_GREY)
            imageFlags |= ITEM_IMAGE_BARE | ITEM_IMAGE_GREY;
        else if (IsBackdrop() || isEmptyWithImage)
            imageFlags |= ITEM_IMAGE_ON_BACKDROP;   // the slot's own image takes the place of the cell background
        FrameSendMessage(frame, ITEM_IMAGE_SET_FLAGS, imageFlags);
    }

    // Returns false if nothing was being dragged.
    bool EndDrag() {
        if (!m_draggedItem)
            return false;
        m_dragSource.EndDrag();
        m_useImage.reset();
        GmItemShowGrabCursor(frame, m_item);
        SetAndUpdate(m_draggedItem, 0u);
        return true;
    }

    // An equipment pack only takes equipment.
    bool IsRefusedByPack(u32 item) const {
        return ItCliGetItemAsBag(m_item).bag == BAG_EQUIPMENT_PACK && !ItCliIsItemEquippable(item);
    }

    // Returns what will happen if the player drops the dragged object on this slot.
    s32 GetDropAnswer(const FrameDragMsg& drag) const {
        switch (drag.kind) {
        case GM_DRAG_BOOK_PAGE: return m_item ? GM_DROP_REFUSE : GM_DROP_MOVE;
        case GM_DRAG_CART_ITEM:                     // the cart then removes the item from the offer
            return m_flags & INV_SLOT_TAKES_ITEM ? GM_DROP_REMOVE : GM_DROP_REFUSE;
        case GM_DRAG_ITEM:
        case GM_DRAG_BAG: return GetMoveAnswer(drag);
        case GM_DRAG_USE_UPGRADE:
        case GM_DRAG_USE_DYE:
        case GM_DRAG_USE_KIT:
        case GM_DRAG_USE_SALVAGE_KIT: return GetUseAnswer(drag);
        default: return GM_DROP_REFUSE;
        }
    }
    // Returns the answer for an object that can't be put into the slot itself. If the slot contains a bag, the player
    // can hold the object over the bag to open it.
    s32 OpenBagOrRefuse() const {
        const bool containsBag = ItCliGetItemAsBag(m_item).bag != BAG_INDEX_NONE;
        return containsBag ? GM_DROP_OVER_BAG : GM_DROP_REFUSE;
    }
    s32 GetMoveAnswer(const FrameDragMsg& drag) const {
        const u32 item = GmItemGetDragged(drag);
        if (drag.kind == GM_DRAG_ITEM && CanEquipHere(item))
            return GM_DROP_EQUIP;
        if (item == m_item || !AcceptsMove(drag.kind, item))
            return OpenBagOrRefuse();
        const bool isPartRefused = GmItemIsSplitDrag(drag) && !AcceptsPartOfStack(item);
        const bool isRefused = isPartRefused || IsRefusedByPack(item);
        return isRefused ? GM_DROP_REFUSE : GM_DROP_MOVE;
    }
    bool CanEquipHere(u32 item) const {
        const bool fitsEquipSlot = ItCliIsItemEquippable(item) && ItCliGetItemEquipSlotMask(item) & m_equipMask;
        return fitsEquipSlot && !(m_flags & INV_SLOT_FIXED);
    }
    s32 GetUseAnswer(const FrameDragMsg& drag) const {
        const u32 usedItem = GmItemGetDragged(drag);
        const bool hasTarget = m_item && usedItem != m_item;
        const s32 answer = hasTarget ? GetUseOnItemAnswer(drag.kind, usedItem) : GM_DROP_REFUSE;
        return answer == GM_DROP_REFUSE ? OpenBagOrRefuse() : answer;
    }
    // Whole stacks can swap their slots. A part of a stack needs an empty slot, a stack of the same item, or a bag.
    bool AcceptsPartOfStack(u32 item) const {
        const bool containsBag = ItCliGetItemAsBag(m_item).bag != BAG_INDEX_NONE;
        return !m_item || containsBag || ItCliGetItemQuantity(item) == 1 || ItCliCanStack(item, m_item);
    }
    // Returns true if the slot takes this type of item. `kind` is GM_DRAG_ITEM or GM_DRAG_BAG.
    bool AcceptsMove(u32 kind, u32 item) const {
        if (kind == GM_DRAG_BAG)
            return m_flags & (ItCliGetItemAsBag(item).itemCount ? INV_SLOT_TAKES_FULL_BAG : INV_SLOT_TAKES_EMPTY_BAG);
        const bool wouldSwapWorn = m_item && ItCliGetItemEquipSlot(item) != EQUIP_NONE;
        if (wouldSwapWorn && m_flags & INV_SLOT_NO_SWAP_WITH_WORN)
            return false;
        return m_flags & INV_SLOT_TAKES_ITEM;
    }
    s32 GetUseOnItemAnswer(u32 kind, u32 usedItem) const {
        switch (kind) {
        case GM_DRAG_USE_UPGRADE: return CanUpgradeWith(usedItem) ? GM_DROP_UPGRADE : GM_DROP_REFUSE;
        case GM_DRAG_USE_DYE: return GmDyeCanDye(m_item) ? GM_DROP_DYE : GM_DROP_REFUSE;
        case GM_DRAG_USE_KIT: return GM_DROP_KIT;
        default: return InvGetSalvageDropAnswer(usedItem, m_item);      // GM_DRAG_USE_SALVAGE_KIT
        }
    }
    bool CanUpgradeWith(u32 upgrade) const {
        const bool isInscription = ItCliGetItemInfo(upgrade).flags & ITEM_INSCRIPTION;
        const bool takesInscriptions = ItCliGetItemInfo(m_item).flags & ITEM_TAKES_INSCRIPTION;
        if (isInscription && !takesInscriptions)
            return false;
        return ItCliCanApplyUpgrade(upgrade, m_item);
    }

    u32 m_item = 0;
    u32 m_flags = 0, m_equipMask = 0;
    u32 m_image = INV_IMAGE_NONE;
    u32 m_draggedItem = 0;                          // the item that is being dragged out of the slot
    bool m_isOffered = false, m_isTarget = false;
    u32 m_hoveringItem = 0;                         // the item that is being dragged over the slot
    ItemDragSource m_dragSource;
    HandlePtr<HGrTexture> m_useImage;
};

}  // namespace

intptr_t InvSlotProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSlot>(msg, a, b); }

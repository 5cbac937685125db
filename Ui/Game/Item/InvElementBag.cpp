/*
 * Shows the stored materials as a grid of small cells, each with a count and an icon. The bag
 * creates its cells once, in display order, and lends them one shared set of images. A refresh
 * then gives each cell the item in the storage slot that has the material's number, or 0 if there
 * is none. A drag over the bag lights up the matching cell, and a drop sends a move request for
 * that slot; the counts follow when an item message causes the next refresh. A drag that began in
 * a cell is reported to the bag when it ends, and the bag tells its own parent.
 */
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Const/ConstItem.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Item/InvBag.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiMesh.h"

namespace {

// The range is tested before the table is read, so callers can pass on what ItCliGetMaterialKind
// returns without a check of their own.
bool IsStorable(u32 material) {
    constexpr u32 hidden = 0x2;
    return material < ITEM_KINDS && ConstItemGetKind(material).name != TextIdNone &&
           !(ConstItemGetKind(material).flags & hidden);
}

// Goes from a cell to the bag, which passes it on as INV_BAG_NOTIFY_DRAG_ENDED.
constexpr u32 ELEMENT_NOTIFY_DRAG_ENDED = 9;

// The icons of all materials and the background behind them, with adjusted colours.
struct MaterialImages {
    explicit MaterialImages(f32 saturation = 1, f32 lightness = 1) {
        for (auto [image, file] :
             {std::pair{&background, ITEM_FILE_MATERIAL_BACKGROUND}, {&icons, ITEM_FILE_MATERIALS}}) {
            constexpr u32 privateCopy = 0x70;
            const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), privateCopy));
            // With both values at 1, the texture stays as it was loaded.
            if (saturation != 1 || lightness != 1)
                GrTextureAdjust(texture.get(), 0, 1, 0, saturation, lightness);
            *image = UiMaterialFromTexture(texture.get());
        }
    }
    UiMaterial background, icons;
};
// Each set loads both files again with its own adjustment, so a bag creates six textures. The
// cells share them through a pointer.
struct MaterialImageSet {
    MaterialImages available, highlighted{1, 1.25f}, missing{0.3f, 0.8f};
};

// Shows how much the player has of one material. Its child id is the material. Create parameter: the MaterialImageSet.
class CElementSlot : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CElementSlot::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&CElementSlot::OnDragEnd>(FRAME_MSG_DRAG_END),
        };
    }

    void OnCreate(FrameArg images) override {
        m_images = images.Ptr<const MaterialImageSet>();
        AddText(CHILD_COUNT, nullptr, CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE);
        // m_item is 0 already, so nothing changes here except that the missing tooltip marks the
        // first call, which gives the empty cell its tooltip and count.
        SetItem(0);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr f32 iconWidth = 23;
        // The number gets the width that the icon leaves: 60 - 23 = 37 in a cell of the bag. The
        // clamp keeps the width from becoming negative in a very narrow cell.
        FrameSetRect(Child(CHILD_COUNT), {0, 0}, {std::max(size.width - iconWidth, 0.f), size.height});
    }
    // Draws the material's icon on its background, to the right of the number.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 8;
        if (!UiIsBuilding(content, layer))
            return;
        // A square as high as the cell, at its right edge. In a cell of 60 by 16 it reaches from
        // 44 to 60.
        const FrameRect square = {content.width - content.height, 0, content.width, content.height};
        const MaterialImages& images = GetImages();
        UiMesh background, icon;
        background.AddRect(square);
        background.Draw(frame, images.background.get(), layer);
        // The child id is the material's number, which also selects its cell in the sheet.
        icon.AddRect(square, ITEM_SHEET_MATERIALS.Uv(FrameGetChildId(frame)));
        icon.Draw(frame, images.icons.get(), layer);
    }

    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft)
            m_dragSource.OnMouseDown(press);
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        // An empty cell has m_item 0 and starts no drag.
        if (m_item && m_dragSource.IsDragStart(move))
            m_dragSource.BeginDrag(frame, GM_DRAG_ITEM, m_item);
    }
    void OnMouseUp(const FrameMouseMsg& release) override { m_dragSource.OnMouseUp(release); }

    void OnDragMove(const FrameDragMsg& drag) { GmItemShowDropCursor(frame, drag.answer); }
    void OnDragEnd() {
        m_dragSource.EndDrag();
        GmItemShowGrabCursor(frame, m_item);
        FrameNotifyParent(frame, ELEMENT_NOTIFY_DRAG_ENDED);
    }
    void SetHighlighted(bool isHighlighted) {
        // The bag calls this for all its cells whenever a drag moves over it, so a cell without a
        // change must return before it redraws.
        if (m_isHighlighted == isHighlighted)
            return;
        m_isHighlighted = isHighlighted;
        Update();
    }
    // Shows the material's item, or the empty slot if `item` is 0.
    void SetItem(u32 item) {
        const u32 previousItem = m_item;
        m_item = item;
        const bool isFirstCall = !FrameHasTooltip(frame);       // an empty slot has a tooltip, too
        if (m_item != previousItem || isFirstCall) {
            // This asks about the item that was shown until now. If it still has an owner, it has
            // merely left this slot, and its drag goes on.
            const bool isLost = !ItCliGetItemOwner(previousItem);
            if (isLost && m_dragSource.EndDrag())       // an item that no longer exists can't be dragged
                FrameDragCancel();
            SetTooltip();
            GmItemShowGrabCursor(frame, m_item);
        }
        // Needed for the same item too, because its quantity may have changed.
        Update();
    }

private:
    static constexpr u32 CHILD_COUNT = 1;

    // The highlight comes first, so a material that the player lacks also lights up as a target.
    // GetCountColor tests in the same order, which keeps the number and the icon in step.
    const MaterialImages& GetImages() const {
        if (m_isHighlighted)
            return m_images->highlighted;
        return m_item ? m_images->available : m_images->missing;
    }
    GrColor GetCountColor() const {
        if (m_isHighlighted)
            return UI_WHITE;
        return m_item ? UI_COLOR_LABEL : UI_COLOR_GREY;
    }

    void SetTooltip() const {
        const u32 material = FrameGetChildId(frame);
        // Without an item, the tooltip has to be made from the material's number alone.
        if (m_item)
            GmTipItemSet(frame, m_item);
        else
            FrameSetTooltip(frame, 0, GmTipMaterialProc, &material, sizeof material);
        ItemTipAtRight(frame);
    }

    void Update() {
        CtlTextSetText(Child(CHILD_COUNT), TextEncodeNumber(ItCliGetItemQuantity(m_item)));
        CtlTextSetColor(Child(CHILD_COUNT), GetCountColor());
        FrameInvalidate(frame);
    }

    u32 m_item = 0;
    bool m_isHighlighted = false;
    ItemDragSource m_dragSource;
    const MaterialImageSet* m_images = nullptr;     // belongs to the bag
};

// Each material is stored in the slot with its own number, and is shown by the child with that id.
class CElementBag : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CElementBag::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CElementBag::OnDropTarget>(FRAME_MSG_DROP_TARGET),
            On<&CElementBag::OnDrop>(FRAME_MSG_DROP), On<&CElementBag::MoveItemHere>(INV_BAG_MOVE_ITEM),
            On<&CElementBag::Refresh>(UI_MSG_BAG_REPLACED, UI_MSG_BAG_RESIZED, UI_MSG_ITEM_ADDED, UI_MSG_ITEM_REMOVED,
                                      UI_MSG_ITEMS_ARRANGED, UI_MSG_ITEM_CHANGED),
        };
    }

    void OnCreate(FrameArg param) override {
        m_bag = param.U32();
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        for (u32 material = 0; material < ITEM_KINDS; ++material) {
            if (IsStorable(material))
                m_materials.push_back(material);
        }
        // Materials with the same place stay in the order of their numbers, because the sort is
        // stable.
        std::ranges::stable_sort(m_materials, {}, [](u32 material) { return ConstItemGetKind(material).place; });
        // Cells are found by material and not by position, so the sorted order matters just for
        // creation and layout.
        for (u32 material : m_materials)
            FrameCreate(frame, 0, material, UiCtlInstance<CElementSlot>, &m_images);
        // Has to come after the loop, because it sends an item to each cell.
        Refresh();
        InvBagAddPanel(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override { InvBagDrawBorder(frame, content); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == ELEMENT_NOTIFY_DRAG_ENDED)
            FrameNotifyParent(frame, INV_BAG_NOTIFY_DRAG_ENDED);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr FrameSize slotSize = {60, 16};
        for (u32 i = 0; i < m_materials.size(); ++i) {
            const f32 left = MARGIN + PITCH.width * f32(i % COLUMNS);
            // Rows are filled from the top, and y grows upwards. For i = 4, the column is 1 and
            // the row is 1, so left is 4 + 70 = 74 and bottom is the height - 40.
            const f32 bottom = size.height - PITCH.height * f32(i / COLUMNS + 1);
            FrameSetRect(Child(m_materials[i]), {left, bottom}, slotSize);
        }
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        // Room for three columns: 4 + 70 + 70 + 60, and 4 again at the right.
        constexpr f32 width = 208;
        // Rounds up, so that a last row that isn't full is counted: 36 materials need 12 rows, 37
        // need 13.
        const size_t rowCount = (m_materials.size() + COLUMNS - 1) / COLUMNS;
        *measure.size = {width, MARGIN + PITCH.height * f32(rowCount)};
    }

    void OnDragOver(const FrameDragMsg& drag) {
        // A dragged bag, or anything else that isn't an item, counts as no material.
        const u32 material =
            drag.kind == GM_DRAG_ITEM ? ItCliGetMaterialKind(GmItemGetDragged(drag)) : ITEM_NO_MATERIAL;
        *drag.accept = IsStorable(material) ? GM_DROP_MOVE : GM_DROP_REFUSE;
        // Runs for refused drags too, so that a cell lit by an earlier move doesn't stay lit.
        Highlight(material);
    }
    void OnDropTarget(bool isOver) {
        if (!isOver)
            Highlight(ITEM_NO_MATERIAL);
    }
    void OnDrop(const FrameDragMsg& drag) {
        MoveItemHere({GmItemGetDragged(drag), GmItemIsSplitDrag(drag)});
    }
    // Used for drops and for INV_BAG_MOVE_ITEM. The message doesn't pass through OnDragOver, so
    // the material is tested again here.
    void MoveItemHere(const InvDrop& drop) {
        Highlight(ITEM_NO_MATERIAL);
        if (const u32 material = ItCliGetMaterialKind(drop.item); IsStorable(material))
            GmItemRequestMove(drop.item, m_bag, material, drop.isSplit);
    }
    void Refresh() {
        const std::vector<u32> items = ItCliGetBagItems(m_bag);
        // The list can be shorter than a material's number. With 30 entries, material 36 is shown
        // as empty instead of being read past the end.
        for (u32 material : m_materials)
            UiCall(Child(material), &CElementSlot::SetItem, material < items.size() ? items[material] : 0);
    }

private:
    static constexpr u32 COLUMNS = 3;
    static constexpr f32 MARGIN = 4;
    static constexpr FrameSize PITCH = {70, 20};

    void Highlight(u32 highlighted) {
        for (u32 material : m_materials)
            UiCall(Child(material), &CElementSlot::SetHighlighted, material == highlighted);
    }

    const MaterialImageSet m_images;
    u32 m_bag = BAG_MATERIALS;
    std::vector<u32> m_materials;                   // in the order in which they are shown
};

}  // namespace

intptr_t InvElementBagProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CElementBag>(msg, a, b);
}

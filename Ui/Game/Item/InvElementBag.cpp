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

bool HasPlace(u32 material) {
    constexpr u32 hidden = 0x2;
    return material < ITEM_KINDS && ConstItemGetKind(material).name != TextIdNone &&
           !(ConstItemGetKind(material).flags & hidden);
}

enum : u32 { ELEMENT_SET_LIT = 65, ELEMENT_SET_ITEM = 66 };
constexpr u32 ELEMENT_NOTIFY_DRAG_ENDED = 9;

// The pictures of materials and what lies behind them.
struct MaterialLook {
    explicit MaterialLook(f32 saturation = 1, f32 value = 1) {
        for (auto [material, file] :
             {std::pair{&ground, ITEM_FILE_MATERIAL_BACKGROUND}, {&icons, ITEM_FILE_MATERIALS}}) {
            constexpr u32 ownCopy = 0x70;
            const HandlePtr<HGrTexture> picture(GrTextureCreateFromFile(FileIdToName(file), ownCopy));
            if (saturation != 1 || value != 1)
                GrTextureAdjust(picture.get(), 0, 1, 0, saturation, value);
            *material = UiMaterialFromTexture(picture.get());
        }
    }
    UiMaterial ground, icons;
};
struct MaterialLooks {
    MaterialLook there, lit{1, 1.25f}, missing{0.3f, 0.8f};
};

// How much there is of one material. Its child id is the material. Create parameter: MaterialLooks.
class CElementSlot : public CUiPage {
public:
    void OnCreate(FrameArg looks) override {
        m_looks = looks.Ptr<const MaterialLooks>();
        AddText(CHILD_COUNT, nullptr, CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE);
        SetItem({});
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr f32 forPicture = 23;
        FrameSetRect(Child(CHILD_COUNT), {0, 0}, {std::max(size.width - forPicture, 0.f), size.height});
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 8;
        if (!UiIsBuilding(content, layer))
            return;
        const FrameRect square = {content.width - content.height, 0, content.width, content.height};
        const MaterialLook& look = m_isLit ? m_looks->lit : m_item ? m_looks->there : m_looks->missing;
        UiMesh ground, icon;
        ground.AddRect(square);
        ground.Draw(frame, look.ground.get(), layer);
        icon.AddRect(square, ITEM_SHEET_MATERIALS.Uv(FrameGetChildId(frame)));
        icon.Draw(frame, look.icons.get(), layer);
    }

    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft)
            m_dragSource.Press(press);
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        if (m_item && m_dragSource.IsDragStart(move))
            m_dragSource.Begin(frame, GM_DRAG_ITEM, m_item);
    }
    void OnMouseUp(const FrameMouseMsg& release) override { m_dragSource.Release(release); }

    void OnDragMove(FrameArg a) { GmItemShowDropCursor(frame, a.Ref<FrameDragMsg>().answer); }
    intptr_t OnDragEnd(FrameArg, FrameArg) {
        m_dragSource.End();
        GmItemShowGrabCursor(frame, m_item);
        return FrameNotifyParent(frame, ELEMENT_NOTIFY_DRAG_ENDED);
    }
    void SetLit(FrameArg a) {
        if (std::exchange(m_isLit, bool(a)) != bool(a))
            Update();
    }
    void SetItem(FrameArg a) {
        if (const u32 before = std::exchange(m_item, a.U32()); before != m_item || !FrameHasTooltip(frame)) {
            if (!ItCliGetItemOwner(before) && m_dragSource.End())
                FrameDragCancel();
            const u32 material = FrameGetChildId(frame);
            if (m_item)
                GmTipItemSet(frame, m_item);
            else
                FrameSetTooltip(frame, 0, GmTipMaterialProc, &material, sizeof material);
            ItemTipAtRight(frame);
            GmItemShowGrabCursor(frame, m_item);
        }
        Update();
    }
    static constexpr UiMessage<CElementSlot> MESSAGES[] = {{FRAME_MSG_DRAG_MOVE, &CElementSlot::OnDragMove},
                                                           {FRAME_MSG_DRAG_END, &CElementSlot::OnDragEnd},
                                                           {ELEMENT_SET_LIT, &CElementSlot::SetLit},
                                                           {ELEMENT_SET_ITEM, &CElementSlot::SetItem}};

private:
    static constexpr u32 CHILD_COUNT = 1;

    void Update() {
        const GrColor color = m_isLit ? UI_WHITE : m_item ? UI_COLOR_LABEL : UI_COLOR_GREY;
        CtlTextSetText(Child(CHILD_COUNT), TextEncodeNumber(ItCliGetItemQuantity(m_item)));
        Send(CHILD_COUNT, CTL_TEXT_SET_COLOR, &color);
        FrameInvalidate(frame);
    }

    u32 m_item = 0;
    bool m_isLit = false;
    ItemDragSource m_dragSource;
    const MaterialLooks* m_looks = nullptr;         // the bag's
};

// A material lies in the bag's slot of its own number.
class CElementBag : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_bag = param.U32();
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        for (u32 material = 0; material < ITEM_KINDS; ++material) {
            if (HasPlace(material))
                m_materials.push_back(material);
        }
        std::ranges::stable_sort(m_materials, {}, [](u32 material) { return ConstItemGetKind(material).place; });
        for (u32 material : m_materials)
            FrameCreate(frame, 0, material, UiCtlInstance<CElementSlot>, &m_looks);
        Refresh();
        InvBagAddPanel(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override { InvBagDrawBorder(frame, content); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == ELEMENT_NOTIFY_DRAG_ENDED)
            FrameNotifyParent(frame, INV_BAG_NOTIFY_DRAG_ENDED);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        for (u32 i = 0; i < m_materials.size(); ++i) {
            FrameSetRect(Child(m_materials[i]), {MARGIN + PITCH.width * f32(i % COLUMNS),
                                                 size.height - PITCH.height * f32(i / COLUMNS + 1)}, {60, 16});
        }
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {208, MARGIN + PITCH.height * f32((m_materials.size() + COLUMNS - 1) / COLUMNS)};
    }

    intptr_t OnDragOver(FrameArg a, FrameArg) {
        const auto& drag = a.Ref<FrameDragMsg>();
        const u32 material = drag.kind == GM_DRAG_ITEM ? ItCliGetMaterialKind(GmItemOfDrag(drag)) : ITEM_NO_MATERIAL;
        *drag.accept = HasPlace(material) ? GM_DROP_MOVE : GM_DROP_REFUSE;
        return Light(material);
    }
    intptr_t OnDropTarget(FrameArg a, FrameArg) { return a ? 0 : Light(ITEM_NO_MATERIAL); }
    void OnDrop(FrameArg a) {
        const InvDrop drop = {GmItemOfDrag(a.Ref<FrameDragMsg>()), GmItemIsSplitDrag(a.Ref<FrameDragMsg>())};
        Take(&drop);
    }
    void Take(FrameArg a) {
        const auto& drop = a.Ref<InvDrop>();
        Light(ITEM_NO_MATERIAL);
        if (const u32 material = ItCliGetMaterialKind(drop.item); HasPlace(material))
            GmItemRequestMove(drop.item, m_bag, material, drop.isSplit);
    }
    void Refresh() {
        const std::vector<u32> items = ItCliGetBagItems(m_bag);
        for (u32 material : m_materials)
            Send(material, ELEMENT_SET_ITEM, material < items.size() ? items[material] : 0);
    }
    static constexpr UiMessage<CElementBag> MESSAGES[] = {
        {FRAME_MSG_DRAG_OVER, &CElementBag::OnDragOver}, {FRAME_MSG_DROP_TARGET, &CElementBag::OnDropTarget},
        {FRAME_MSG_DROP, &CElementBag::OnDrop},          {INV_BAG_MOVE_ITEM, &CElementBag::Take},
        {UI_MSG_BAG_REPLACED, &CElementBag::Refresh},    {UI_MSG_BAG_RESIZED, &CElementBag::Refresh},
        {UI_MSG_ITEM_ADDED, &CElementBag::Refresh},      {UI_MSG_ITEM_REMOVED, &CElementBag::Refresh},
        {UI_MSG_ITEMS_ARRANGED, &CElementBag::Refresh},
        {UI_MSG_ITEM_CHANGED, &CElementBag::Refresh},
    };

private:
    static constexpr u32 COLUMNS = 3;
    static constexpr f32 MARGIN = 4;
    static constexpr FrameSize PITCH = {70, 20};

    intptr_t Light(u32 lit) {
        for (u32 material : m_materials)
            Send(material, ELEMENT_SET_LIT, material == lit);
        return 0;
    }

    const MaterialLooks m_looks;
    u32 m_bag = BAG_MATERIALS;
    std::vector<u32> m_materials;                   // in the order of their places
};

}  // namespace

intptr_t InvElementBagProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CElementBag>(msg, a, b);
}

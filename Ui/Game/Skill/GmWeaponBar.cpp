#include "Ui/Game/Skill/GmWeaponBar.h"
#include "Base/Platform/Pr.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/GrModel.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/PendingChange.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Skill/GmCtlSkImageEffect.h"
#include "Ui/UiIcon.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

namespace {

enum : u32 {
    SLOT_NOTIFY_CHOSEN = 6,
    SLOT_NOTIFY_WEAPON = 64,                        // a: the item that was dropped on it
};
// The size of a set that isn't selected, as a fraction of the selected set's size. The distance from one set to the
// next is the same fraction, so the selected set overlaps its neighbours.
constexpr f32 INACTIVE_SCALE = 0.75f;

bool IsSetShown(u32 set) { return PrGetFlag(PrFlagWeaponSet1Shown + set); }

// A weapon set. Its number is the child id.
class Slot : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Slot::HitTest>(FRAME_MSG_HIT_CLIENT), On<&Slot::DragOver>(FRAME_MSG_DRAG_OVER),
            On<&Slot::Drop>(FRAME_MSG_DROP),
            On<&Slot::OnItemsChanged>(UI_MSG_WEAPON_SET_CHANGED, UI_MSG_ITEM_ADDED, UI_MSG_ITEM_EQUIPPED,
                                      UI_MSG_ITEM_REMOVED, UI_MSG_ITEM_UNEQUIPPED),
            On<&Slot::Redraw>(UI_MSG_ITEM_ICON_CHANGED, FRAME_MSG_KEY_MAP),
        };
    }

    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        FrameSetPriority(frame, m_isSelected);
        RegisterMessages({FRAME_MSG_TICK});
    }
    void HitTest(const FrameHitTestMsg& hit) {
        const bool isHit = GetSquare({hit.width, hit.height}).Contains({hit.x, hit.y});
        *hit.result = isHit ? FRAME_HIT_CLIENT : FRAME_HIT_NOTHING;
    }
    void DragOver(const FrameDragMsg& drag) {
        if (GetDraggedWeapon(drag))
            *drag.accept = GM_DROP_EQUIP;
    }
    void Drop(const FrameDragMsg& drag) {
        if (const u32 weapon = GetDraggedWeapon(drag))
            FrameNotifyParent(frame, SLOT_NOTIFY_WEAPON, weapon);
    }
    void OnItemsChanged() {
        SetTooltip();
        Redraw();
    }
    void Redraw() { FrameInvalidate(frame); }

    void OnCreate(FrameArg isSelected) override {
        m_isSelected = bool(isSelected);
        m_zoom = m_isSelected ? 1 : INACTIVE_SCALE;
        // Clicking the selected set drops the bundle that the character carries. A double click must not do that.
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        FrameSetPriority(frame, m_isSelected);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        SetTooltip();
    }
    void OnLayout(const FramePlacedMsg&) override {         // keeps the tooltip from covering the sets
        const bool isHigh = FrameMapPoint(frame, {}, 0).y > FrameGetScreenSize().height / 2;
        const u32 edge = isHigh ? FRAME_TIP_BOTTOM : FRAME_TIP_TOP,
                  opposite = isHigh ? FRAME_TIP_TOP : FRAME_TIP_BOTTOM;
        FrameSetTooltipPlacement(frame, FRAME_TIP_LEFT | edge, FRAME_TIP_LEFT | opposite, {});
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft)
            FrameNotifyParent(frame, SLOT_NOTIFY_CHOSEN);
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        m_zoom = std::clamp(m_zoom + (m_isSelected ? 2 : -2) * tick.smoothed, INACTIVE_SCALE, 1.f);
        if (m_zoom == (m_isSelected ? 1 : INACTIVE_SCALE))
            FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        FrameInvalidate(frame);
    }
    // Draws the weapons of the set and its key. The selected set is larger and highlighted.
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, LAYER_BACKGROUND))
            return;
        const FrameRect square = GetSquare({content.width, content.height});
        DrawBackground(square);
        DrawWeapons(square);
        DrawKey(square);
    }

private:
    enum Layer : u32 { LAYER_BACKGROUND, LAYER_WEAPONS, LAYER_KEY };        // always built together

    // The highlight fades in while the set grows.
    void DrawBackground(const FrameRect& square) const {
        constexpr UiSheet backgrounds = {144758, {128, 64}, {64, 64}};
        enum : u32 { CELL_NORMAL, CELL_HIGHLIGHT };
        backgrounds.Draw(frame, square, CELL_NORMAL, LAYER_BACKGROUND);
        if (m_zoom <= INACTIVE_SCALE)
            return;
        const f32 opacity = (m_zoom - INACTIVE_SCALE) / (1 - INACTIVE_SCALE);
        HGrModel highlight = nullptr;
        backgrounds.Draw(frame, square, CELL_HIGHLIGHT, LAYER_BACKGROUND, 1, &highlight);
        GrModelSetAlpha(highlight, u32(opacity * 255));
        HandleClose(highlight);
    }
    // Icons only fill the left part of their texture.
    void DrawWeapons(const FrameRect& square) const {
        constexpr f32 iconWidth = 52.f / 64;
        const f32 margin = square.Width() * (1 - iconWidth) / 2;
        const FrameRect iconRect = {square.left + margin, square.bottom, square.right - margin, square.top};
        const WeaponSet weapons = GetWeapons();
        for (u32 item : {weapons.offHand, weapons.mainHand}) {
            const HandlePtr<HGrTexture> icon{item ? UiIconGetItemIcon(item) : nullptr};
            if (!icon)
                continue;
            const UiMaterial material = UiMaterialFromTexture(icon.get());
            FrameAddImageQuad(frame, iconRect, material.get(), {iconWidth, 1}, {}, LAYER_WEAPONS);
        }
    }
    // The key is in the lower right corner.
    void DrawKey(const FrameRect& square) const {
        const f32 size = square.Width() * (24.f / 52);
        const FrameRect keyRect = {square.right - size, square.bottom, square.right, square.bottom + size};
        SkDrawKey(frame, keyRect, SkFindKey(GM_KEY_WEAPON_SET + FrameGetChildId(frame)), LAYER_KEY);
    }

    FrameRect GetSquare(FrameSize size) const {
        const f32 side = std::min(size.width, size.height) * m_zoom;
        const FramePoint corner = {(1 - m_zoom) * size.width / 2, (1 - m_zoom) * size.height / 2};
        return {corner.x, corner.y, corner.x + side, corner.y + side};
    }
    // Returns the weapons of the set, without those that the player has sold, dropped or destroyed.
    WeaponSet GetWeapons() const {
        const auto [mainHand, offHand] = ItCliGetWeaponSet(FrameGetChildId(frame));
        return {ItCliIsItemPlaced(mainHand) ? mainHand : 0, ItCliIsItemPlaced(offHand) ? offHand : 0};
    }
    static u32 GetDraggedWeapon(const FrameDragMsg& drag) {
        const u32 item = drag.kind == GM_DRAG_ITEM ? GmItemGetDragged(drag) : 0;
        return ItCliIsItemEquippable(item) && GmItemHasWeaponSlot(ItCliGetItemEquipSlotMask(item)) ? item : 0;
    }
    void SetTooltip() {
        const auto [mainHand, offHand] = GetWeapons();
        const TipItemPairRecord both = {mainHand, offHand};
        if (mainHand && offHand)
            FrameSetTooltip(frame, 0, GmTipItemPairProc, &both, sizeof both);
        else
            GmTipItemSet(frame, mainHand ? mainHand : offHand);
    }

    bool m_isSelected = false;
    f32  m_zoom = INACTIVE_SCALE;
};

class Bar : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Bar::Switch>(WEAPON_BAR_SWITCH), On<&Bar::Cycle>(WEAPON_BAR_CYCLE),
            On<&Bar::UpdateSlots>(PrMessageFlag),
            On<&Bar::OnAnswered>(UI_MSG_WEAPON_SET_CHOSEN, UI_MSG_WEAPON_SET_REFUSED),
            On<&Bar::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&Bar::OnDrop>(FRAME_MSG_DROP),
        };
    }

    // Switches to the next or the previous visible set.
    void Cycle(u32 isForward) {
        u32 set = GetSelectedSet();
        do
            set = (set + (isForward ? 1 : WEAPON_SETS - 1)) % WEAPON_SETS;
        while (set != GetSelectedSet() && !IsSetShown(set));
        Switch(set);
    }
    // Called when the server has answered a request. Sends the next one, if the player has chosen another set since.
    void OnAnswered() {
        m_requestedSet.OnAnswer();
        const std::optional<u32> nextSet = m_nextSet;
        m_nextSet.reset();
        if (nextSet && *nextSet != GetSelectedSet())
            Request(*nextSet);
        UpdateSlots();
    }
    // The sets don't fill the whole bar. If an item is dragged to a gap, the nearest set handles that.
    void OnDragOver(const FrameDragMsg& drag) { UiCall(FindNearestSlot({drag.x, drag.y}), &Slot::DragOver, drag); }
    void OnDrop(const FrameDragMsg& drag) { UiCall(FindNearestSlot({drag.x, drag.y}), &Slot::Drop, drag); }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        UpdateSlots();
    }
    // A click selects a weapon set. Weapons can only be equipped in the selected set, so dropping one on another set
    // selects that set first.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == SLOT_NOTIFY_CHOSEN)
            Switch(notify.childId);
        if (notify.code != SLOT_NOTIFY_WEAPON)
            return;
        if (notify.childId != GetSelectedSet())
            Switch(notify.childId);
        const EquipRequest request = {notify.a.U32(), CharCliGetOwnAgentId()};
        if (!m_nextSet)                             // otherwise, the weapon would go to the previous set
            NotifyWindows(UI_MSG_EQUIP_REQUESTED, request);
    }
    // With a large interface on a small screen, the bar may extend beyond the right edge of the screen.
    void OnLayout(const FramePlacedMsg& placed) override {
        const f32 visibleWidth = std::max(placed.parentWidth - placed.x, 0.f);
        if (m_visibleWidth != visibleWidth) {
            m_visibleWidth = visibleWidth;
            FrameInvalidateLayout(frame);
        }
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const auto [columns, cell] = ChooseGrid({std::min(size.width, m_visibleWidth), size.height});
        CtlForEachChild(frame, [&](HFrame slot) {
            const u32 set = FrameGetChildId(slot);
            const f32 left = f32(set % columns) * INACTIVE_SCALE * cell;
            FrameSetRect(slot, {left, size.height - GetLength(set / columns + 1) * cell}, {cell, cell});
        });
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const auto [columns, cell] = ChooseGrid(measure.Available());
        *measure.size = {GetLength(columns) * cell, GetLength(WEAPON_SETS / columns) * cell};
    }

private:
    struct Grid { u32 columns; f32 cell; };
    // Returns the length of a row of overlapping slots, in cells.
    static f32 GetLength(u32 slotCount) { return 1 + f32(slotCount - 1) * INACTIVE_SCALE; }
    // Chooses the grid whose aspect ratio is closest to that of the frame, as for the skill bar.
    static Grid ChooseGrid(FrameSize size) {
        if (size.height <= 0)
            return {WEAPON_SETS, 0};
        const u32 columns = std::ranges::min({1u, 2u, 4u}, {}, [&](u32 columnCount) {
            return std::abs(size.width / size.height - f32(columnCount * columnCount) / WEAPON_SETS);
        });
        return {columns, std::min(size.width / GetLength(columns), size.height / GetLength(WEAPON_SETS / columns))};
    }

    HFrame FindNearestSlot(Vec2 point) const {
        HFrame nearest = 0;
        f32 minDistanceSquared = std::numeric_limits<f32>::infinity();
        CtlForEachChild(frame, [&](HFrame slot) {
            const FrameSize size = FrameGetGeometry(slot).size;
            const Vec2 centre = FrameMapPoint(slot, {size.width / 2, size.height / 2}, frame);
            const f32 distanceSquared = Vec2LengthSq(centre - point);
            if (distanceSquared < minDistanceSquared) {
                minDistanceSquared = distanceSquared;
                nearest = slot;
            }
        });
        return nearest;
    }

    u32 GetSelectedSet() const {
        return m_nextSet.value_or(m_requestedSet.ValueOr(ItCliGetCurrentWeaponSet() % WEAPON_SETS));
    }

    void UpdateSlots() {
        constexpr const char16_t* names[WEAPON_SETS] = {u"Slot1", u"Slot2", u"Slot3", u"Slot4"};
        for (u32 set = 0; set < WEAPON_SETS; ++set) {
            if (!IsSetShown(set))
                Close(set);
            else if (Child(set))
                UiCall(Child(set), &Slot::SetSelected, set == GetSelectedSet());
            else
                FrameCreate(frame, 0, set, UiCtlInstance<Slot>, set == GetSelectedSet(), names[set]);
        }
        FrameInvalidateLayout(frame);
    }
    // Switches to a set. If it is selected already, the character drops what it carries. The server answers one request
    // at a time, so a choice during a request has to wait.
    void Switch(u32 set) {
        ASSERT(set < WEAPON_SETS);
        if (!IsSetShown(set))
            return;
        const u32 player = CharCliGetOwnAgentId();
        if (m_requestedSet.IsPending())
            m_nextSet = set;
        else if (set != GetSelectedSet())
            Request(set);
        else if (CharCliGetAgentBundle(player))
            CharCliSendDropBundle();
        UpdateSlots();
        if (IsActionKeyHeld())
            AnnounceWeapons(set);
    }
    static void AnnounceWeapons(u32 set) {
        const auto [mainHand, offHand] = ItCliGetWeaponSet(set);
        if (mainHand || offHand)
            CharCliSendRequest43(CharCliGetOwnAgentId(), mainHand, offHand);
    }

    void Request(u32 set) {
        m_requestedSet.Request(set);
        CharCliSendRequest56(set);
    }

    TPendingChange<u32> m_requestedSet{[] { NotifyWindows(UI_MSG_WEAPON_SET_REFUSED, {}); }};
    std::optional<u32> m_nextSet;                   // requested when the server has answered the current request
    f32 m_visibleWidth = std::numeric_limits<f32>::infinity();    // up to the right edge of the screen
};

}  // namespace

intptr_t GmWeaponBarProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Bar>(msg, a, b); }

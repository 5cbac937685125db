/*
 * Supplies the dolls, the row of small dolls and the dressing code that the appearance windows
 * share. CPortrait puts a border, a glow and a fade on top of the doll control. COptions keeps a
 * row of portraits numbered from 0 and tells its parent which one was clicked; the selection
 * doesn't change until the parent sends STYLIST_OPTIONS_SELECT. StylistDressDoll reads the
 * player's equipment at the time of the call, so a doll must be dressed again to show a later
 * change.
 */
#include "Ui/Game/Item/GmStylistParts.h"

#include "Base/rtl/File.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiArt.h"

namespace {

// Adds a border to a doll, and can fade it in.
class CPortrait : public CUiCtl {
public:
    static constexpr UiBase BASE = {GmDollProc, DOLL_GLOW};
    static constexpr auto Messages() { return UiMessages{On<&CPortrait::Measure>(FRAME_MSG_MEASURE)}; }

    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 9;
        if (!UiIsBuilding(content, layer))
            return;
        // The border of a selected doll reaches 2 units beyond each edge. For a tile of 84 by 84
        // it runs from -2 to 86 in both directions.
        const f32 margin = m_isSelected ? 2 : 0;
        const FrameRect border = {-margin, -margin, content.width + margin, content.height + margin};
        const u32 image = m_isSelected ? ITEM_FILE_TILE_SELECTED : ITEM_FILE_TILE_FRAME;
        FrameAddNineSlice(frame, border, FileIdToName(image), {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE, layer);
    }
    // Progress depends on the seconds in the message, not on the number of ticks, so a late tick
    // makes a bigger step and the fade still takes FADE_SECONDS.
    void OnTimer(const FrameTimerMsg& timer) override { SetAlpha(m_alpha + timer.seconds / FADE_SECONDS); }

    void FadeIn() { SetAlpha(0); }
    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        const DollGlow glow = {m_isSelected ? 0xFFF0D050 : 0xFF100060};
        // The border's image and margin are chosen in OnContentBuilt, so the content has to be
        // built again. The glow is sent to the doll directly.
        FrameInvalidate(frame);
        FrameSendMessage(frame, DOLL_SET_GLOW, &glow);
    }
    intptr_t Measure(const FrameMeasureMsg& measure) { return *measure.size = {84, 84}, 0; }

private:
    static constexpr f32 FADE_SECONDS = 1;

    // Drives the fade: each step below 1 sets the timer for the next one, and at 1 no timer is
    // left. FadeIn can therefore interrupt a running fade and start again from 0.
    void SetAlpha(f32 alpha) {
        m_alpha = std::min(alpha, 1.f);
        FrameSendMessage(frame, DOLL_SET_ALPHA, &m_alpha);
        FrameKillTimer(frame, 0);               // there is one if the last fade isn't finished
        if (m_alpha < 1)
            FrameSetTimer(frame, 0, 1.f / 60);
    }

    f32 m_alpha = 1;
    bool m_isSelected = false;
};

class COptions : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&COptions::SetCount>(STYLIST_OPTIONS_SET_COUNT), On<&COptions::Select>(STYLIST_OPTIONS_SELECT),
            On<&COptions::GetTile>(STYLIST_OPTIONS_GET_TILE),
            On<&COptions::ScrollToSelected>(STYLIST_OPTIONS_SCROLL_TO_SELECTED),
        };
    }

    void OnCreate(FrameArg param) override {
        // Stored for SetCount, which creates the tiles later.
        m_zoomPreset = param.U32();
        const CtlContent list = {0, CtlFrameListProc};
        ItemListArrangeAsRow(FrameCreate(frame, CTL_VIEW_HORIZONTAL, CHILD_VIEW, UiViewProc, &list, u"Icons"));
        FrameApplyForm(frame, u"GmView-StylistOptions");
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
            return;
        const auto& tile = notify.a.Ref<CtlItemNotify>();
        // The list wraps a tile's own notification in its item notification, so the code and the
        // mouse data are one level down.
        if (tile.code == DOLL_NOTIFY_MOUSE_DOWN && tile.a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
            FrameNotifyParent(frame, STYLIST_OPTIONS_NOTIFY_CLICK, tile.id);
    }
    void OnRender(f32) override {
        // Makes the scroll happen once per request; ScrollToSelected registers the message again.
        FrameUnregisterMessage(frame, FRAME_MSG_DRAW);
        GmScrollToSelected(Child(CHILD_VIEW), m_selected);
    }

    // Adds and removes at the end, so that ids stay equal to positions: going from 5 to 3 removes
    // tiles 4 and 3. The selection is left alone, and a tile created at the selected index gets
    // its border at once.
    void SetCount(u32 count) {
        const DollMouse noMouse = {false, false, m_zoomPreset};
        for (; m_count > count; --m_count)
            Send(CHILD_VIEW, CTL_FRAME_LIST_REMOVE, m_count - 1);
        for (; m_count < count; ++m_count) {
            HFrame tile = CtlFrameListAddItem(Child(CHILD_VIEW), 0, m_count, UiCtlInstance<CPortrait>);
            FrameSendMessage(tile, DOLL_SET_MOUSE, &noMouse);
            UiCall(tile, &CPortrait::SetSelected, m_count == m_selected);
        }
    }
    void Select(u32 option) {
        const u32 previous = m_selected;
        m_selected = option;
        for (u32 index : {previous, m_selected}) {
            // Either index may lie beyond the row, for example after the count was set to 0. The
            // selection is still stored, for SetCount to apply.
            if (index < m_count)
                UiCall(CtlFrameListGetItem(Child(CHILD_VIEW), index), &CPortrait::SetSelected, index == m_selected);
        }
    }
    intptr_t GetTile(u32 index, FrameArg b) { return CtlAnswer(b, CtlFrameListGetItem(Child(CHILD_VIEW), index)); }
    // Scrolls when the next frame is drawn, because the tiles have no positions before that.
    void ScrollToSelected() { RegisterMessages({FRAME_MSG_DRAW}); }

private:
    static constexpr u32 CHILD_VIEW = 0;
    u32 m_zoomPreset = DOLL_VIEW_NONE;
    u32 m_count = 0, m_selected = 0;
};

}  // namespace

// Uses the value from the server: in the world, the character may wear a disguise with another face.
u32 StylistGetOwnAppearance() { return CharCliGetPlayerDefinition(MsCliGetPlayerNumber()).appearance; }

HFrame StylistCreatePreview(HFrame parent, u32 childId, u32 preset) {
    constexpr DollGlow grey = {0xFF808080};
    const DollMouse mouse = {.canRotate = true, .showsCursor = true, .zoomPreset = preset};
    const DollFocus focus = {.preset = preset, .isImmediate = true};
    HFrame doll = FrameCreate(parent, 0, childId, UiCtlInstance<CPortrait>, {}, u"Preview");
    FrameSendMessage(doll, DOLL_SET_APPEARANCE, StylistGetOwnAppearance());
    FrameSendMessage(doll, DOLL_SET_GLOW, &grey);
    FrameSendMessage(doll, DOLL_SET_MOUSE, &mouse);
    FrameSendMessage(doll, DOLL_FOCUS, &focus);
    return doll;
}

// The frame must be run by CPortrait, as the previews and tiles created here are, because the call
// goes to one of its methods.
void StylistFadeIn(HFrame previewOrTile) { UiCall(previewOrTile, &CPortrait::FadeIn); }

// Returns true if an item in this slot is visible. The player can hide a costume and its headpiece, with a separate
// setting for each area.
static bool IsSlotVisible(u32 slot, StylistArea area) {
    enum : u32 { COSTUME_IN_FIELD = 4, COSTUME_IN_TOWN = 5, HEAD_IN_FIELD = 6, HEAD_IN_TOWN = 7 };
    const bool isInField = area == STYLIST_FIELD;
    if (slot == EQUIP_COSTUME)
        return CharCliIsEquipVisible(isInField ? COSTUME_IN_FIELD : COSTUME_IN_TOWN);
    if (slot == EQUIP_COSTUME_HEAD)
        return CharCliIsEquipVisible(isInField ? HEAD_IN_FIELD : HEAD_IN_TOWN);
    return true;
}

// Dresses the doll in what the player's character wears in the slots of `slotMask`, except for hidden costumes.
void StylistDressDoll(HFrame doll, u32 slotMask, StylistArea area) {
    for (u32 slot = 0; slot < EQUIP_NONE; ++slot) {
        bool isItemShown;
        const u32 item = ItCliGetEquippedItem(ItCliGetInventoryAgent(), slot, &isItemShown);
        // Bit n of the mask stands for slot n: with a mask of 0b101, slots 0 and 2 are requested
        // and slot 1 isn't.
        const bool isRequested = slotMask >> slot & 1;
        const bool isWorn = isRequested && isItemShown && IsSlotVisible(slot, area);
        // Slots that aren't worn are sent as well, with item 0, so that nothing from an earlier
        // dressing remains.
        const DollSlot worn = {isWorn ? item : 0, slot};
        FrameSendMessage(doll, DOLL_SET_SLOT, &worn);
    }
}

intptr_t GmStylistOptionsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<COptions>(msg, a, b);
}

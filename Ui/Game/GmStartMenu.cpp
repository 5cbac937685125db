#include "Ui/Game/GmStartMenu.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliObserve.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmStartMenuIcon.h"
#include "Ui/Game/GmViewArt.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

namespace {

enum Need : u32 {
    // To be listed
    IN_COMBAT = 0x1, IN_OUTPOST = 0x2, OBSERVING = 0x4, PLAYING = 0x8,
    // To be chosen
    OUTPOST = 0x10, OWN_CHARACTER = 0x20, NO_GUILD_HALL = 0x40, PARTIES = 0x80, SCORES = 0x100, OWN_THINGS = 0x200,
};
constexpr struct { u32 text, action, needs; } COMMANDS[GM_MENU_COUNT] = {
    {843, GM_KEY_ALL_BAGS, OWN_CHARACTER | OWN_THINGS},
    {844, GM_KEY_HERO, OWN_CHARACTER | OWN_THINGS},
    {35893, GM_KEY_SKILLS, OWN_CHARACTER},
    {846, GM_KEY_LOG_OUT, 0},
    {847, GM_KEY_FRIENDS, 0},
    {848, GM_KEY_GUILD, 0},
    {69098, GM_KEY_HELP, 0},
    {849, GM_KEY_INVENTORY, OWN_CHARACTER | OWN_THINGS},
    {850, GM_KEY_WORLD_MAP, 0},
    {851, GM_KEY_MISSION_MAP, NO_GUILD_HALL},
    {852, GM_KEY_OBSERVE, PLAYING | OUTPOST},
    {853, GM_KEY_OBSERVE, OBSERVING},
    {854, GM_KEY_OPTIONS, 0},
    {855, GM_KEY_PARTY, IN_COMBAT},
    {47732, GM_KEY_PARTY, IN_OUTPOST | PARTIES},
    {856, GM_KEY_QUESTS, OWN_CHARACTER},
    {1151, GM_KEY_SCORES, SCORES},
};

bool Meets(u32 command, u32 need, bool isSo) {
    ASSERT(command < GM_MENU_COUNT);
    return isSo || !(COMMANDS[command].needs & need);
}

// The menu turns away from the corner of the screen that its button is nearest to.
struct Corner {
    bool isRight, isHigh;
};
Corner CornerOf(HFrame button) {
    const FrameGeometry at = FrameGetGeometry(button);
    return {2 * at.position.x + at.size.width > at.parentSize.width,
            2 * at.position.y + at.size.height > at.parentSize.height};
}

constexpr f32 DRAG_DISTANCE = 4;
constexpr u32 ROW_SET_LIT = 64;                 // a: bool

// Its child id is its command. It tells the list what the button is to tell the view.
class CRow : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        const u32 command = FrameGetChildId(frame);
        const bool isEnabled = GmStartMenuIsEnabled(command);
        FrameCreate(frame, GM_ICON_IN_LIST, CHILD_ICON, GmStartMenuIconProc, command);
        FrameSetPriority(FrameCreate(frame, FRAME_STYLE_FILL, CHILD_HIGHLIGHT, GmCtlSelectionProc), -1);
        UiStyleText(AddText(CHILD_NAME, GmStartMenuGetText(command), SIZES | CTL_TEXT_SINGLE_LINE), UI_FONT_LABEL,
                    isEnabled ? UI_COLOR_CHOSEN : UI_COLOR_GREY, FONT_SHADOW);
        UiStyleText(
            AddText(CHILD_KEY, GmCommandGetKeyName(GmStartMenuGetAction(command)), SIZES | UI_STYLE_CENTRED_LINE),
            UI_FONT_LABEL, isEnabled ? UI_COLOR_TEXT : UI_COLOR_GREY, FONT_SHADOW);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        CUiPage::OnMeasure(measure);
        measure.size->height = GM_ICON_SIZE;
    }
    void OnMouseOver(bool over) override {
        SetLit(over, {});
        if (!over)
            ShowHand(false);
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override { m_drag.OnPress(mouse); }
    void OnMouseMove(const FrameMouseMsg& mouse) override {
        if (!mouse.held)
            ShowHand(mouse.x < FrameGetGeometry(Child(CHILD_NAME)).position.x);
        m_drag.OnMove(frame, mouse, DRAG_DISTANCE, GM_DRAG_MENU_COMMAND, FrameGetChildId(frame));
    }
    void OnMouseUp(const FrameMouseMsg&) override {
        if (!m_drag.HasBegun())
            FrameNotifyParent(frame, GM_MENU_NOTIFY_CHOSEN, FrameGetChildId(frame));
    }

    intptr_t SetLit(FrameArg a, FrameArg) {
        Send(CHILD_HIGHLIGHT, SELECTION_SET_HOVER, a);
        return Send(CHILD_ICON, GM_ICON_SET_HIGHLIGHTED, a);
    }
    void OnDragMove(FrameArg a) { GmMenuDrag::ShowCursor(frame, a.Ref<const FrameDragMsg>()); }
    intptr_t OnDragEnd(FrameArg a, FrameArg) {
        const auto& drag = a.Ref<const FrameDragMsg>();
        const HFrame view = FrameGetParent(FrameGetParent(FrameGetParent(frame)));
        const GmMenuDrop drop = {FrameGetChildId(frame), GmMenuDrag::EndDrag(frame, drag, view)};
        return drag.answer ? FrameNotifyParent(frame, GM_MENU_NOTIFY_DROPPED, &drop) : 0;
    }
    static constexpr UiMessage<CRow> MESSAGES[] = {
        {ROW_SET_LIT, &CRow::SetLit}, {FRAME_MSG_DRAG_MOVE, &CRow::OnDragMove}, {FRAME_MSG_DRAG_END, &CRow::OnDragEnd}};

private:
    enum : u32 { CHILD_ICON, CHILD_HIGHLIGHT, CHILD_NAME, CHILD_KEY };

    void Arrange(UiPlacer& placer) override {
        constexpr f32 keyWidth = 26, gap = 4;       // short names of keys stand in the middle of one column
        placer.Place(Child(CHILD_ICON), UiPlacer::ROW, ExactSize(21, 21));
        placer.AddGap(MARGINS_LEFT, 7);
        placer.AddGap(MARGINS_RIGHT, FrameGetDesiredSize(Child(CHILD_KEY), {}).width > keyWidth ? gap : 0);
        placer.Place(Child(CHILD_KEY), ROW_RIGHT, {MARGINS_WIDTH_MIN, keyWidth});
        placer.AddGap(MARGINS_RIGHT, gap);
        placer.Place(Child(CHILD_NAME), UiPlacer::ROW);
    }

    void ShowHand(bool show) {                  // over the icon, which can be dragged away
        if (std::exchange(m_showsHand, show) != show)
            GmItemShowGrabCursor(frame, show);
    }

    GmMenuDrag m_drag;
    bool m_showsHand = false;
};

// Its ground reaches over the button, with an edge that is made for that.
constexpr f32 LIST_OVERLAP = 15;

class CList : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 line = GM_MENU_COUNT;
        static constexpr u32 fromTheBottom[] = {
            GM_MENU_LOG_OUT, GM_MENU_OPTIONS, GM_MENU_HELP, line,
            GM_MENU_SCORES, GM_MENU_PARTY, GM_MENU_PARTY_SEARCH, GM_MENU_GUILD, GM_MENU_FRIENDS, line,
            GM_MENU_OBSERVE, GM_MENU_STOP_OBSERVING, GM_MENU_MISSION_MAP, GM_MENU_WORLD_MAP, line,
            GM_MENU_QUESTS, GM_MENU_SKILLS, GM_MENU_BAGS, GM_MENU_INVENTORY, GM_MENU_HERO,
        };
        UiIgnoreMouse(frame);
        for (u32 entry : fromTheBottom)
            if (entry == line || GmStartMenuIsAvailable(entry))
                FrameCreate(frame, SIZES, entry, entry == line ? UiCtlGroupSeparatorProc : UiCtlInstance<CRow>);
    }
    void OnGetInsets(FrameRect& insets) override {
        insets = {4, 24, 10, 10};
        const auto [isRight, isHigh] = CornerOf(FrameGetParent(frame));
        if (isRight)
            std::swap(insets.left, insets.right);
        if (isHigh)
            std::swap(insets.bottom, insets.top);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        FrameRect ground = content.frame;       // a reversed one mirrors the picture
        const auto [isRight, isHigh] = CornerOf(FrameGetParent(frame));
        if (isRight)
            std::swap(ground.left, ground.right);
        if (isHigh)
            std::swap(ground.bottom, ground.top);
        FrameAddNineSlice(frame, ground, FileIdToName(GM_FILE_MENU_BACKGROUND), {128, 128}, UI_ART_BLEND,
                          UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code >= FRAME_NOTIFY_USER)
            FrameNotifyParent(frame, notify.code, notify.a);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {180, 0};
        CtlForEachChild(frame, [&](HFrame child) {
            const bool isLine = FrameGetChildId(child) == GM_MENU_COUNT;
            const FrameSize size = FrameGetDesiredSize(child, {isLine ? measure.size->width : 0, 0});
            *measure.size = {std::max(measure.size->width, size.width), measure.size->height + size.height};
        });
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        f32 y = 0;
        CtlForEachChild(frame, [&](HFrame child) {
            const f32 height = FrameGetDesiredSize(child, {}).height;
            FrameSetRect(child, {0, std::exchange(y, y + height)}, {client.width, height});
        });
    }
};

// A click opens the list; or the player presses the button, draws the pointer to a command, and lets go.
class CButton : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 menu = 842;
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        UiStyleText(AddText(CHILD_LABEL, TextEncodeId(menu), UI_STYLE_CENTRED_LINE), UI_FONT_LABEL, UI_COLOR_TEXT,
                    FONT_SHADOW_SOFT);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {84, 21}; }
    void OnMouseOver(bool) override { FrameInvalidate(frame); }

    // The picture is larger than the button, which covers its 21 middle lines.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr f32 lines = 21, beyond = 3, pictureWidth = 128, cellHeight = 27;
        if (!UiIsBuilding(content, 0))
            return;
        const f32 cell = f32(FrameIsMouseOver(frame) + 2 * bool(Child(CHILD_LIST))), scale = content.height / lines;
        const f32 left = m_isLeft ? 0 : content.width - pictureWidth * scale;
        Rect uv = UiTexels({0, cell * cellHeight}, {pictureWidth, cellHeight}, {pictureWidth, 128});
        if (!m_isLeft)
            std::swap(uv.left, uv.right);
        UiMesh mesh;
        mesh.AddRect({left, -beyond * scale, left + pictureWidth * scale, content.height + beyond * scale}, uv);
        mesh.Draw(frame, UiMaterialFromFile(GM_FILE_MENU_BUTTON).get(), 0);
    }
    void OnLayout(const FramePlacedMsg& at) override {
        const bool isLeft = at.x < at.parentWidth / 2;
        if (std::exchange(m_isLeft, isLeft) == isLeft)
            return;
        FrameInvalidate(frame);
        FrameInvalidateLayout(frame);
    }

    // The list opens towards the middle of the screen, and beside the button where it would have to lie over it.
    void OnLayoutChildren(const FrameClientSizeMsg& button) override {
        constexpr f32 emblem = 22, margin = 9;              // of the picture, on both sides of the label
        const HFrame label = Child(CHILD_LABEL), list = Child(CHILD_LIST);
        const f32 text = FrameGetDesiredSize(label, {}).width;
        const f32 inside = std::clamp(button.width - margin - text, 0.0f, emblem);
        FrameSetRect(label, {m_isLeft ? inside : margin, 0}, {button.width - inside - margin, button.height});
        if (!list)
            return;
        const FrameGeometry at = FrameGetGeometry(frame);
        const FrameSize size = FrameGetDesiredSize(list, at.parentSize);
        const auto [isRight, isHigh] = CornerOf(frame);
        const f32 room = isHigh ? at.position.y : at.parentSize.height - at.position.y - button.height;
        const f32 aside = room + LIST_OVERLAP < size.height ? button.width : 0;
        FrameSetRect(list, {isRight ? button.width - size.width - aside : aside,
                            isHigh ? LIST_OVERLAP - size.height : button.height - LIST_OVERLAP}, size);
    }

    void OnMouseDown(const FrameMouseMsg&) override {
        if (Child(CHILD_LIST))
            Close(CHILD_LIST);
        else
            FrameCreate(frame, SIZES | FRAME_STYLE_WINDOW | FRAME_STYLE_POPUP, CHILD_LIST, UiCtlInstance<CList>);
        m_lit = 0;
        FrameInvalidate(frame);
    }
    void OnMouseMove(const FrameMouseMsg& mouse) override {
        if (!mouse.held || !Child(CHILD_LIST))
            return;
        const HFrame row = RowAt(mouse.Point());
        if (FrameIsValid(m_lit) && m_lit != row)
            FrameSendMessage(m_lit, ROW_SET_LIT, false);
        if ((m_lit = row))
            FrameSendMessage(row, ROW_SET_LIT, true);
    }
    void OnMouseUp(const FrameMouseMsg& mouse) override {
        if (const HFrame row = Child(CHILD_LIST) ? RowAt(mouse.Point()) : 0)
            Choose(FrameGetChildId(row));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LABEL && notify.code == CTL_TEXT_NOTIFY_DECODED)
            Rearrange();
        if (notify.childId != CHILD_LIST)
            return;
        if (notify.code == FRAME_NOTIFY_DESTROYING) {
            FrameInvalidate(frame);
        } else if (notify.code == GM_MENU_NOTIFY_CHOSEN) {
            Choose(notify.a.U32());
        } else if (notify.code == GM_MENU_NOTIFY_DROPPED) {
            FrameNotifyParent(frame, notify.code, notify.a);
            Close(CHILD_LIST);
        }
    }
    void OnDragOver(FrameArg a) {
        if (const auto& drag = a.Ref<const FrameDragMsg>(); drag.kind == GM_DRAG_MENU_ICON)
            *drag.accept = GM_DROP_MENU;
    }
    static constexpr UiMessage<CButton> MESSAGES[] = {{FRAME_MSG_DRAG_OVER, &CButton::OnDragOver}};

private:
    enum : u32 { CHILD_LIST, CHILD_LABEL };

    HFrame RowAt(FramePoint point) const {
        HFrame found = 0;
        CtlForEachChild(Child(CHILD_LIST), [&](HFrame row) {
            const FrameSize size = FrameGetGeometry(row).size;
            if (FrameGetChildId(row) < GM_MENU_COUNT &&
                FrameRect{0, 0, size.width, size.height}.Contains(FrameMapPoint(frame, point, row)))
                found = row;
        });
        return found;
    }
    void Choose(u32 command) {
        if (!GmStartMenuIsEnabled(command))
            return;
        Close(CHILD_LIST);
        FrameNotifyParent(frame, GM_MENU_NOTIFY_CHOSEN, command);
    }

    HFrame m_lit = 0;
    bool m_isLeft = true;                                   // on the screen
};

}  // namespace

intptr_t GmStartMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CButton>(msg, a, b);
}

u32 GmStartMenuGetAction(u32 command) { return COMMANDS[command].action; }

const char16_t* GmStartMenuGetText(u32 command) {
    constexpr u32 borrowedSkills = 78943;
    return TextEncodeId(command == GM_MENU_SKILLS && GmViewIsStoryMap() ? borrowedSkills : COMMANDS[command].text);
}

bool GmStartMenuIsAvailable(u32 command) {
    const u32 type = MsCliGetInstanceType();
    return Meets(command, IN_COMBAT, type == MS_COMBAT) && Meets(command, IN_OUTPOST, type == MS_OUTPOST) &&
           Meets(command, OBSERVING, MsCliIsObserving()) && Meets(command, PLAYING, !MsCliIsObserving());
}

bool GmStartMenuIsEnabled(u32 command) {
    u32 cursor = 0;
    const bool isCombat = MsCliGetInstanceType() == MS_COMBAT;
    return Meets(command, OUTPOST, MsCliGetInstanceType() == MS_OUTPOST) &&
           Meets(command, OWN_CHARACTER, !MsCliIsObserving()) &&
           Meets(command, NO_GUILD_HALL, MsCliGetMapType() != MAP_KIND_GUILD_HALL) &&
           Meets(command, PARTIES, !(MsCliGetMapFlags() & MAP_NO_PARTIES)) &&
           Meets(command, SCORES, (isCombat && MsCliGetMapFlags() & MAP_PVP) || CharCliNextScoreEntry(cursor)) &&
           Meets(command, OWN_THINGS, !isCombat || !GmViewIsStoryMap());
}

bool GmStartMenuCanActivate(u32 command) {
    return GmStartMenuIsAvailable(command) && GmStartMenuIsEnabled(command) &&
           (command != GM_MENU_PARTY_SEARCH || PyCliGetOwnPartyId());
}

/*
 * Runs the start menu: a button that opens a list of commands, and the rules for which commands
 * are listed and enabled. The command number ties everything together, as it indexes COMMANDS and
 * is also the child id of its row. A row reports a click or a finished drag to the list, which
 * passes it to the button; the button checks and closes, then tells its own parent. The list's
 * insets, background and position all follow from the button's nearest corner, so they have to
 * change together. In all these coordinates y grows upwards.
 */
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

// The LISTED bits are read by GmStartMenuIsAvailable and the NEEDS bits by GmStartMenuIsEnabled. A
// command with 0 passes both in any situation, and one with several bits has to meet each of them.
enum Requirement : u32 {
    // The command is only listed if these conditions are met.
    LISTED_IN_COMBAT = 0x1, LISTED_IN_OUTPOST = 0x2, LISTED_FOR_OBSERVERS = 0x4, LISTED_FOR_PLAYERS = 0x8,
    // The command is only enabled if these conditions are met.
    NEEDS_OUTPOST = 0x10, NEEDS_CHARACTER = 0x20, NEEDS_MISSION_MAP = 0x40, NEEDS_PARTIES = 0x80, NEEDS_SCORES = 0x100,
    NEEDS_OWN_ITEMS = 0x200,
};
// By GmMenuCommand. The text is the command's name; the action is the GmCommand that its key triggers.
constexpr struct { u32 text, action, requirements; } COMMANDS[] = {
    {843, GM_KEY_ALL_BAGS, NEEDS_CHARACTER | NEEDS_OWN_ITEMS},
    {844, GM_KEY_HERO, NEEDS_CHARACTER | NEEDS_OWN_ITEMS},
    {35893, GM_KEY_SKILLS, NEEDS_CHARACTER},
    {846, GM_KEY_LOG_OUT, 0},
    {847, GM_KEY_FRIENDS, 0},
    {848, GM_KEY_GUILD, 0},
    {69098, GM_KEY_HELP, 0},
    {849, GM_KEY_INVENTORY, NEEDS_CHARACTER | NEEDS_OWN_ITEMS},
    {850, GM_KEY_WORLD_MAP, 0},
    {851, GM_KEY_MISSION_MAP, NEEDS_MISSION_MAP},
    {852, GM_KEY_OBSERVE, LISTED_FOR_PLAYERS | NEEDS_OUTPOST},
    {853, GM_KEY_OBSERVE, LISTED_FOR_OBSERVERS},
    {854, GM_KEY_OPTIONS, 0},
    {855, GM_KEY_PARTY, LISTED_IN_COMBAT},
    {47732, GM_KEY_PARTY, LISTED_IN_OUTPOST | NEEDS_PARTIES},
    {856, GM_KEY_QUESTS, NEEDS_CHARACTER},
    {1151, GM_KEY_SCORES, NEEDS_SCORES},
};
// Only the number of entries is checked. Their order must also follow GmMenuCommand, or a command
// would get another one's text, key and requirements.
static_assert(std::size(COMMANDS) == GM_MENU_COUNT);

// Returns true if the requirement is met, or if the command doesn't have it.
bool Passes(u32 command, u32 requirement, bool isMet) {
    // The list's separators use GM_MENU_COUNT as their id, so that value must never be passed as a
    // command.
    ASSERT(command < GM_MENU_COUNT);
    return isMet || !(COMMANDS[command].requirements & requirement);
}

// The menu opens away from the nearest corner of the screen.
struct Corner {
    bool isRight, isTop;
};
// Compares twice the button's middle with the parent's size. A button of width 84 at x = 900 in a
// parent of width 1600 gives 1884 > 1600, so it is on the right. The exact centre counts as left
// and bottom.
Corner GetNearestCorner(HFrame button) {
    const FrameGeometry geometry = FrameGetGeometry(button);
    return {2 * geometry.position.x + geometry.size.width > geometry.parentSize.width,
            2 * geometry.position.y + geometry.size.height > geometry.parentSize.height};
}

constexpr f32 DRAG_DISTANCE = 4;

// An entry of the list. Its child id is the command. The list passes its notifications on to the button, which passes
// them on to the game view.
class CRow : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRow::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&CRow::OnDragEnd>(FRAME_MSG_DRAG_END),
        };
    }

    void OnCreate(FrameArg) override {
        const u32 command = FrameGetChildId(frame);
        // The state is read once, for the colours. If it changes while the list is open, the row
        // keeps its look, but CButton::ChooseCommand checks again before anything happens.
        const bool isEnabled = GmStartMenuIsEnabled(command);
        FrameCreate(frame, GM_ICON_IN_LIST, CHILD_ICON, GmStartMenuIconProc, command);
        FrameSetPriority(FrameCreate(frame, FRAME_STYLE_FILL, CHILD_HIGHLIGHT, GmCtlSelectionProc), -1);
        const char16_t* keyName = GmCommandGetKeyName(GmStartMenuGetAction(command));
        const HFrame name = AddText(CHILD_NAME, GmStartMenuGetText(command), CTL_TEXT_SINGLE_LINE);
        UiStyleText(name, UI_FONT_LABEL, isEnabled ? UI_COLOR_SELECTED : UI_COLOR_GREY, FONT_SHADOW);
        const HFrame key = AddText(CHILD_KEY, keyName, UI_STYLE_CENTRED_LINE);
        UiStyleText(key, UI_FONT_LABEL, isEnabled ? UI_COLOR_TEXT : UI_COLOR_GREY, FONT_SHADOW);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        // The base works out the width from Arrange; only the height is replaced, so that each row
        // is as tall as an icon.
        CUiPage::OnMeasure(measure);
        measure.size->height = GM_ICON_SIZE;
    }
    void OnMouseOver(bool over) override {
        SetHighlighted(over);
        if (!over)
            ShowGrabCursor(false);
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override { m_drag.OnPress(mouse); }
    void OnMouseMove(const FrameMouseMsg& mouse) override {
        // Everything to the left of the name counts as the icon. While a button is held the cursor
        // stays as it is, because a drag may be starting.
        if (!mouse.held)
            ShowGrabCursor(mouse.x < FrameGetGeometry(Child(CHILD_NAME)).position.x);
        m_drag.OnMove(frame, mouse, DRAG_DISTANCE, GM_DRAG_MENU_COMMAND, FrameGetChildId(frame));
    }
    void OnMouseUp(const FrameMouseMsg&) override {
        // The release that ends a drag must not also choose the command.
        if (!m_drag.HasBegun())
            FrameNotifyParent(frame, GM_MENU_NOTIFY_CHOSEN, FrameGetChildId(frame));
    }

    // Also called by CButton::OnMouseMove, when the player holds the button and moves over the
    // rows.
    void SetHighlighted(bool isHighlighted) {
        Send(CHILD_HIGHLIGHT, SELECTION_SET_HOVER, isHighlighted);
        Send(CHILD_ICON, GM_ICON_SET_HIGHLIGHTED, isHighlighted);
    }
    void OnDragMove(const FrameDragMsg& drag) { GmMenuDrag::ShowCursor(frame, drag); }
    void OnDragEnd(const FrameDragMsg& drag) {
        const HFrame view = FrameGetParent(FrameGetParent(FrameGetParent(frame)));    // above the list and the button
        // The drag is ended even if nothing accepted it, hence before the test. The drop is a
        // local variable, so receivers must use it during the notification and not keep the
        // pointer.
        const GmMenuDrop drop = {FrameGetChildId(frame), GmMenuDrag::EndDrag(frame, drag, view)};
        if (drag.answer)
            FrameNotifyParent(frame, GM_MENU_NOTIFY_DROPPED, &drop);
    }

private:
    enum : u32 { CHILD_ICON, CHILD_HIGHLIGHT, CHILD_NAME, CHILD_KEY };

    void Arrange(UiPlacer& placer) override {
        constexpr f32 keyWidth = 26, gap = 4;       // short key names are centred in a column of this width
        placer.Place(Child(CHILD_ICON), UiPlacer::ROW, ExactSize(21, 21));
        placer.AddGap(MARGINS_LEFT, 7);
        // A key name of width 20 sits in the 26-wide column without a margin, while one of width
        // 40 widens the column and gets a gap of 4 at the right.
        placer.AddGap(MARGINS_RIGHT, FrameGetDesiredSize(Child(CHILD_KEY), {}).width > keyWidth ? gap : 0);
        placer.Place(Child(CHILD_KEY), ROW_RIGHT, {MARGINS_WIDTH_MIN, keyWidth});
        placer.AddGap(MARGINS_RIGHT, gap);
        // The name comes last, so it gets the space that the icon and the key have left.
        placer.Place(Child(CHILD_NAME), UiPlacer::ROW);
    }

    void ShowGrabCursor(bool show) {            // over the icon, which can be dragged
        // Only changes are passed on, so that each request to show the cursor is matched by one to
        // hide it.
        if (std::exchange(m_showsGrabCursor, show) != show)
            GmItemShowGrabCursor(frame, show);
    }

    GmMenuDrag m_drag;
    bool m_showsGrabCursor = false;
};

// The height by which the list's background overlaps the button. The image has a special edge for that.
constexpr f32 LIST_OVERLAP = 15;

class CList : public CUiPage {
public:
    // Creates a row for each available command, from the bottom to the top.
    void OnCreate(FrameArg) override {
        // All separators share this id, one past the last command. Code that walks the children
        // tells rows from separators by it.
        constexpr u32 separator = GM_MENU_COUNT;
        // The order of creation is the order on the screen, since OnLayoutChildren stacks the
        // children upwards. Commands with opposite LISTED requirements may both stand here, as
        // only one of them is available at a time.
        static constexpr u32 fromTheBottom[] = {
            GM_MENU_LOG_OUT, GM_MENU_OPTIONS, GM_MENU_HELP, separator,
            GM_MENU_SCORES, GM_MENU_PARTY, GM_MENU_PARTY_SEARCH, GM_MENU_GUILD, GM_MENU_FRIENDS, separator,
            GM_MENU_OBSERVE, GM_MENU_STOP_OBSERVING, GM_MENU_MISSION_MAP, GM_MENU_WORLD_MAP, separator,
            GM_MENU_QUESTS, GM_MENU_SKILLS, GM_MENU_BAGS, GM_MENU_INVENTORY, GM_MENU_HERO,
        };
        UiIgnoreMouse(frame);
        for (u32 entry : fromTheBottom)
            if (entry == separator || GmStartMenuIsAvailable(entry))
                FrameCreate(frame, SIZES, entry, entry == separator ? UiCtlGroupSeparatorProc : UiCtlInstance<CRow>);
    }
    void OnGetInsets(FrameRect& insets) override {
        // Left, bottom, right, top, for a button at the bottom left. The 24 is on the button's
        // side, where the background overlaps the button by LIST_OVERLAP: 24 - 15 leaves the first
        // row 9 above the button's edge. At the bottom right this becomes 10, 24, 4, 10.
        insets = {4, 24, 10, 10};
        const auto [isRight, isTop] = GetNearestCorner(FrameGetParent(frame));
        if (isRight)
            std::swap(insets.left, insets.right);
        if (isTop)
            std::swap(insets.bottom, insets.top);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        FrameRect background = content.frame;   // a reversed rectangle mirrors the image
        // The corner is taken from the button, as in OnGetInsets, so that the image's special edge
        // and the wide inset end up on the same side.
        const auto [isRight, isTop] = GetNearestCorner(FrameGetParent(frame));
        if (isRight)
            std::swap(background.left, background.right);
        if (isTop)
            std::swap(background.bottom, background.top);
        FrameAddNineSlice(frame, background, FileIdToName(GM_FILE_MENU_BACKGROUND), {128, 128}, UI_ART_BLEND,
                          UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The button receives this with the list as the sender, so the row can only be known from
        // the argument, which holds the command or the drop.
        if (notify.code >= FRAME_NOTIFY_USER)
            FrameNotifyParent(frame, notify.code, notify.a);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {180, 0};
        CtlForEachChild(frame, [&](HFrame child) {
            // A separator is offered the width reached so far, whereas a row is offered 0 and
            // reports what it needs. The width never falls below 180, and the heights add up.
            const bool isSeparator = FrameGetChildId(child) == GM_MENU_COUNT;
            const FrameSize size = FrameGetDesiredSize(child, {isSeparator ? measure.size->width : 0, 0});
            *measure.size = {std::max(measure.size->width, size.width), measure.size->height + size.height};
        });
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        f32 y = 0;
        CtlForEachChild(frame, [&](HFrame child) {
            const f32 height = FrameGetDesiredSize(child, {}).height;
            // Each child gets the full width, whatever it asked for, so the rows line up and their
            // highlights are equally wide.
            FrameSetRect(child, {0, y}, {client.width, height});
            y += height;
        });
    }
};

// A click opens the list. Alternatively, the player can hold the button, move the pointer to a command and release it
// there.
class CButton : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CButton::OnDragOver>(FRAME_MSG_DRAG_OVER)}; }

    void OnCreate(FrameArg) override {
        constexpr u32 menuText = 842;
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        UiStyleText(AddText(CHILD_LABEL, TextEncodeId(menuText), UI_STYLE_CENTRED_LINE), UI_FONT_LABEL, UI_COLOR_TEXT,
                    FONT_SHADOW_SOFT);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {84, 21}; }
    void OnMouseOver(bool) override { FrameInvalidate(frame); }

    // The image is taller than the button, which only covers the 21 rows in the middle.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr f32 coveredRows = 21, overhang = 3, imageWidth = 128, cellHeight = 27;
        if (!UiIsBuilding(content, 0))
            return;
        // The images: normal, under the pointer, and the same two while the list is open.
        const u32 hoverIndex = FrameIsMouseOver(frame) ? 1 : 0, openIndex = Child(CHILD_LIST) ? 2 : 0;
        // 0 to 3, counted in cells of 27 rows. With the pointer on the button and the list open it
        // is 3, which takes rows 81 to 108 of the 128.
        const f32 imageIndex = f32(hoverIndex + openIndex);
        const f32 scale = content.height / coveredRows;
        // The image is also wider than the button and sticks out towards the centre of the screen.
        // At scale 1 and a button width of 84, it starts at 0 on the left side, and at 84 - 128 =
        // -44 on the right side, where it is mirrored.
        const f32 left = m_isLeft ? 0 : content.width - imageWidth * scale;
        Rect uv = UiTexels({0, imageIndex * cellHeight}, {imageWidth, cellHeight}, {imageWidth, 128});
        if (!m_isLeft)
            std::swap(uv.left, uv.right);
        UiMesh mesh;
        // The overhang of 3 at both ends makes the 21 covered rows up to the 27 of a cell.
        mesh.AddRect({left, -overhang * scale, left + imageWidth * scale, content.height + overhang * scale}, uv);
        mesh.Draw(frame, UiMaterialFromFile(GM_FILE_MENU_BUTTON).get(), 0);
    }
    void OnLayout(const FramePlacedMsg& placed) override {
        const bool isLeft = placed.x < placed.parentWidth / 2;
        // The image and the label both depend on the side, so both are renewed, but only when the
        // button has changed sides.
        if (std::exchange(m_isLeft, isLeft) == isLeft)
            return;
        FrameInvalidate(frame);
        FrameInvalidateLayout(frame);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& button) override {
        PlaceLabel(button.Size());
        if (Child(CHILD_LIST))
            PlaceList(button.Size());
    }

    void OnMouseDown(const FrameMouseMsg&) override {
        if (Child(CHILD_LIST))
            Close(CHILD_LIST);
        else
            FrameCreate(frame, SIZES | FRAME_STYLE_WINDOW | FRAME_STYLE_POPUP, CHILD_LIST, UiCtlInstance<CList>);
        // Any row remembered from before belongs to a list that is gone or closing.
        m_highlightedRow = 0;
        FrameInvalidate(frame);
    }
    void OnMouseMove(const FrameMouseMsg& mouse) override {
        if (!mouse.held || !Child(CHILD_LIST))
            return;
        const HFrame row = FindRow(mouse.Point());
        // The list may have been destroyed since the last move, and its rows with it, so the
        // handle is tested before the old row is called.
        if (FrameIsValid(m_highlightedRow) && m_highlightedRow != row)
            UiCall(m_highlightedRow, &CRow::SetHighlighted, false);
        m_highlightedRow = row;
        UiCall(row, &CRow::SetHighlighted, true);
    }
    void OnMouseUp(const FrameMouseMsg& mouse) override {
        // The release after a plain click is over the button and finds no row, so the list stays
        // open for a second click.
        const HFrame row = Child(CHILD_LIST) ? FindRow(mouse.Point()) : 0;
        if (row)
            ChooseCommand(FrameGetChildId(row));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // The label's position depends on the width of its text, which is only known once the text
        // has been decoded.
        if (notify.Is(CHILD_LABEL, CTL_TEXT_NOTIFY_DECODED))
            Rearrange();
        if (notify.childId != CHILD_LIST)
            return;
        if (notify.code == FRAME_NOTIFY_DESTROYING) {
            // The image for an open list has to be replaced, however the list was closed.
            FrameInvalidate(frame);
        } else if (notify.code == GM_MENU_NOTIFY_CHOSEN) {
            ChooseCommand(notify.a.U32());
        } else if (notify.code == GM_MENU_NOTIFY_DROPPED) {
            // The argument points to a variable in CRow::OnDragEnd, which is still running, so it
            // is passed on before the list and that row are closed.
            FrameNotifyParent(frame, notify.code, notify.a);
            Close(CHILD_LIST);
        }
    }
    void OnDragOver(const FrameDragMsg& drag) {
        // Other kinds leave the answer untouched, including the GM_DRAG_MENU_COMMAND drags that
        // start in this menu's own rows.
        if (drag.kind == GM_DRAG_MENU_ICON)
            *drag.accept = GM_DROP_MENU;
    }

private:
    enum : u32 { CHILD_LIST, CHILD_LABEL };

    // The button's image has an emblem on the side towards the edge of the screen. The label is next to the emblem, but
    // may cover a part of it if there isn't enough space.
    void PlaceLabel(FrameSize button) const {
        constexpr f32 emblemWidth = 22, margin = 9;
        const f32 textWidth = FrameGetDesiredSize(Child(CHILD_LABEL), {}).width;
        // With a button width of 84, a text of 40 leaves 35, capped to the emblem's 22. A text of
        // 60 leaves 15, so the label covers 7 of the emblem, and one of 80 would give -5, so it
        // starts at 0.
        const f32 emblemSpace = std::clamp(button.width - margin - textWidth, 0.0f, emblemWidth);
        FrameSetRect(Child(CHILD_LABEL), {m_isLeft ? emblemSpace : margin, 0},
                     {button.width - emblemSpace - margin, button.height});
    }

    // The list opens above or below the button, towards the centre of the screen. If it is too tall for that, it opens
    // next to the button.
    void PlaceList(FrameSize button) const {
        const FrameGeometry geometry = FrameGetGeometry(frame);
        const FrameSize size = FrameGetDesiredSize(Child(CHILD_LIST), geometry.parentSize);
        const auto [isRight, isTop] = GetNearestCorner(frame);
        const f32 spaceBelow = geometry.position.y;
        const f32 spaceAbove = geometry.parentSize.height - geometry.position.y - button.height;
        const f32 availableHeight = isTop ? spaceBelow : spaceAbove;
        // The overlap counts as usable space: with 400 free, a list of height 415 still fits, and
        // one of 416 goes to the side.
        const bool isTooTall = availableHeight + LIST_OVERLAP < size.height;
        const f32 sideOffset = isTooTall ? button.width : 0;
        // Positions are relative to the button. For a button of width 84 and a list of width 180,
        // x is 0 on the left or 84 if too tall, and -96 on the right or -180 if too tall.
        const f32 x = isRight ? button.width - size.width - sideOffset : sideOffset;
        const f32 y = isTop ? LIST_OVERLAP - size.height : button.height - LIST_OVERLAP;
        FrameSetRect(Child(CHILD_LIST), {x, y}, size);
    }

    // Returns the row at a point of the button's frame, or 0.
    HFrame FindRow(FramePoint point) const {
        HFrame found = 0;
        CtlForEachChild(Child(CHILD_LIST), [&](HFrame row) {
            const bool isCommand = FrameGetChildId(row) < GM_MENU_COUNT;       // not a separator
            const FrameSize size = FrameGetGeometry(row).size;
            const FrameRect rowRect = {0, 0, size.width, size.height};
            // The point is in the button's coordinates and the rows are children of the list, so
            // it is converted for each row.
            if (isCommand && rowRect.Contains(FrameMapPoint(frame, point, row)))
                found = row;
        });
        return found;
    }
    // Called when the player has selected a command. Disabled commands leave the list open.
    void ChooseCommand(u32 command) {
        if (!GmStartMenuIsEnabled(command))
            return;
        // The list is closed before the parent hears of the choice, so whatever the command opens
        // finds the menu already closing. The command is a plain number and doesn't depend on the
        // row.
        Close(CHILD_LIST);
        FrameNotifyParent(frame, GM_MENU_NOTIFY_CHOSEN, command);
    }

    // Set only while the player holds the button and moves. It may outlive the row, so test it
    // with FrameIsValid before use.
    HFrame m_highlightedRow = 0;
    bool m_isLeft = true;                                   // in the left half of the screen
};

}  // namespace

intptr_t GmStartMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CButton>(msg, a, b);
}

// Doesn't check the range: the command must be below GM_MENU_COUNT.
u32 GmStartMenuGetAction(u32 command) { return COMMANDS[command].action; }

const char16_t* GmStartMenuGetText(u32 command) {
    constexpr u32 storySkillsText = 78943;
    // On story maps the skills command goes by another name; its key and requirements stay the
    // same.
    return TextEncodeId(command == GM_MENU_SKILLS && GmViewIsStoryMap() ? storySkillsText : COMMANDS[command].text);
}

// Decides whether the list has a row for the command. A command marked LISTED_FOR_PLAYERS fails
// only while observing, as the other three tests pass for lack of the bit.
bool GmStartMenuIsAvailable(u32 command) {
    const u32 type = MsCliGetInstanceType();
    return Passes(command, LISTED_IN_COMBAT, type == MS_COMBAT) &&
           Passes(command, LISTED_IN_OUTPOST, type == MS_OUTPOST) &&
           Passes(command, LISTED_FOR_OBSERVERS, MsCliIsObserving()) &&
           Passes(command, LISTED_FOR_PLAYERS, !MsCliIsObserving());
}

bool GmStartMenuIsEnabled(u32 command) {
    // Searching from 0 finds any score entry at all. The scores are thus enabled in PvP combat
    // even without entries, and elsewhere as soon as there is one.
    u32 cursor = 0;
    const bool isCombat = MsCliGetInstanceType() == MS_COMBAT;
    return Passes(command, NEEDS_OUTPOST, MsCliGetInstanceType() == MS_OUTPOST) &&
           Passes(command, NEEDS_CHARACTER, !MsCliIsObserving()) &&
           Passes(command, NEEDS_MISSION_MAP, MsCliGetMapType() != MAP_KIND_GUILD_HALL) &&
           Passes(command, NEEDS_PARTIES, !(MsCliGetMapFlags() & MAP_NO_PARTIES)) &&
           Passes(command, NEEDS_SCORES, (isCombat && MsCliGetMapFlags() & MAP_PVP) || CharCliNextScoreEntry(cursor)) &&
           Passes(command, NEEDS_OWN_ITEMS, !isCombat || !GmViewIsStoryMap());
}

// Stricter than a row's own look: the party search also needs a party of the player's own,
// although its row is coloured by GmStartMenuIsEnabled alone.
bool GmStartMenuCanActivate(u32 command) {
    return GmStartMenuIsAvailable(command) && GmStartMenuIsEnabled(command) &&
           (command != GM_MENU_PARTY_SEARCH || PyCliGetOwnPartyId());
}

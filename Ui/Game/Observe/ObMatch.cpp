/*
 * Builds two views of a match, a row for the list and a card with details, and assigns matches to
 * groups that can be collapsed. A row is filled once, from the match it is created with. The card
 * is used again for one match after another: each OB_CARD_SET looks the game up and refills the
 * children, or hides them. It keeps a copy of the duration, from which a timer refreshes the text.
 * The group functions translate between group ids and the saved flags.
 */
#include "Ui/Game/Observe/ObMatch.h"
#include "Base/Platform/Pr.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Model/CpsApi.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstObserve.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Controls/UiMapImage.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/UiPage.h"

#include <bit>

namespace {

enum : u32 { TEXT_NOTHING = 3, TEXT_RUNNING = 829, TEXT_VERSUS = 833, TEXT_NO_TEAM = 834, TEXT_TEAMS = 835 };

// Matches of type 0 are grouped by their event, the others by their type. The game only remembers for the first
// SAVED_GROUP_COUNT groups whether they are collapsed.
enum : u32 { GROUP_SPECIAL_EVENTS = 0, SAVED_GROUP_COUNT = 9, GROUP_NO_EVENT = 10, GROUP_OTHER_EVENTS = 12 };
// The index is the match type, from 0 to 9. Type 1 goes to group 7, for example, and type 6 to
// group 9, the only one here whose state isn't saved.
constexpr u32 GROUP_BY_TYPE[] = {GROUP_SPECIAL_EVENTS, 7, 3, 4, 5, 8, 9, 6, 2, 1};

bool IsSpecialEvent(u32 event) { return event >= 1 && event <= 24; }

const char16_t* GetEventName(u32 event) {
    constexpr u32 textWithNumber = 2670;
    const u32 name = ConstObserveGetGameValue(event);
    // An event without a name of its own is shown by its number in a general text.
    return name < TextIdNone ? TextEncodeId(name) : TextEncodeIdArgs(textWithNumber, {{TextNum1, event}});
}

const char16_t* GetTeamName(const ObservableMatch& match, u32 side) {
    // The name points into the match, so the match must outlive the use of the result.
    return side < match.teams.size() ? match.teams[side].name.c_str() : TextEncodeId(TEXT_NO_TEAM);
}

// Returns a cell of OB_MATCH_ICONS, or nothing if the match has no icon. If several icons would fit, returns the most
// specific one.
std::optional<u32> GetIcon(const ObservableMatch& match) {
    static constexpr u32 iconByEvent[] = {22, 23, 24, 4, 5, 6, 7, 8, 9, 10, 11, 12, 29, 28};   // from event 1
    enum : u32 { KIND_GUILD_BATTLE = 3, KIND_FACTION_BATTLE = 16, MAP_OF_THE_FINAL = 75, LARGE_PARTY = 7 };
    enum Cell : u32 {
        CELL_GUILD_BATTLE = 0, CELL_SMALL_PARTIES = 1, CELL_LARGE_PARTIES = 2, CELL_FINAL = 3, CELL_FACTION_BATTLE = 30,
    };
    // Event 1 uses the first cell, 22. Event 0 must not get through, as it would give a wrong
    // index. The special events 15 to 24 aren't in the table and get an icon by their map.
    const bool hasEventIcon = match.event >= 1 && match.event <= std::size(iconByEvent);
    if (hasEventIcon)
        return iconByEvent[match.event - 1];
    const MapRecord& map = ConstMissionGet(match.map);
    // The kind is checked before the map and the party size, so the later cells are only for maps
    // of other kinds.
    if (map.kind == KIND_GUILD_BATTLE)
        return CELL_GUILD_BATTLE;
    if (map.kind == KIND_FACTION_BATTLE)
        return CELL_FACTION_BATTLE;
    if (match.map == MAP_OF_THE_FINAL)
        return CELL_FINAL;
    if (!map.maxParty)
        return std::nullopt;
    // A limit of 7 or more counts as large and 1 to 6 as small; 0 has already returned without an
    // icon.
    return map.maxParty >= LARGE_PARTY ? CELL_LARGE_PARTIES : CELL_SMALL_PARTIES;
}

// A match in the list. Create parameter: ObservableMatch.
class CGameEntry : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg param) override {
        const auto& match = param.Ref<const ObservableMatch>();
        if (const std::optional<u32> icon = GetIcon(match)) {
            const UiSheetCell cell = {OB_MATCH_ICONS, *icon};
            FrameCreate(frame, 0, CHILD_ICON, UiSheetCellProc, &cell, u"Icon");
        }
        if (IsSpecialEvent(match.event)) {
            const HFrame event = AddText(CHILD_EVENT, GetEventName(match.event), CTL_TEXT_SINGLE_LINE, u"TxtEvent");
            UiStyleText(event, UI_FONT_LABEL);
        }
        const HFrame title =
            AddText(UI_ROW_TEXT, FormatTeams(match), CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE, u"TxtTitle");
        UiStyleText(title, UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
        // The form depends on whether the event label exists, so this must come after the label is
        // created.
        ApplyForm(Child(CHILD_EVENT) ? u"ObGameEntry-SpecialEvent" : u"ObGameEntry");
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        if (HasForm())
            return;
        // With a font height of 14, one line needs 17, so the icon decides and the row is 28 high.
        // Two lines need 34 and give 38.
        const f32 lineCount = Child(CHILD_EVENT) ? 2 : 1;
        *measure.size = {measure.width, std::max(ICON_SIZE, lineCount * (FontHeight() + 3)) + 2 * PADDING};
    }

private:
    static constexpr u32 CHILD_EVENT = 2, CHILD_ICON = 3;
    static constexpr f32 ICON_SIZE = 24, PADDING = 2, INDENT = 16;

    static const char16_t* FormatTeams(const ObservableMatch& match) {
        // A match with a single team isn't caught here: its second side gets the text for a
        // missing team.
        if (match.teams.empty())
            return TextEncodeId(TEXT_NOTHING);
        return TextEncodeIdArgs(TEXT_TEAMS,
                                {{TextEncoded1, GetTeamName(match, 0)}, {TextEncoded2, GetTeamName(match, 1)}});
    }

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, PADDING);
        // The icon gets a fixed place and takes no space from the placer, so it is left out while
        // measuring. The remaining height excludes the padding, which is added back: in a row of
        // 38, (34 - 24) / 2 + 2 puts it at 7, with 7 left on the other side.
        if (Child(CHILD_ICON) && !placer.isMeasuring)
            FrameSetRect(Child(CHILD_ICON), {INDENT, std::floor((placer.remaining.Height() - ICON_SIZE) / 2) + PADDING},
                         {ICON_SIZE, ICON_SIZE});
        // The text starts at 46 even without an icon, so that the titles of all rows line up.
        placer.AddGap(MARGINS_LEFT, INDENT + ICON_SIZE + 6);
        placer.Place(Child(CHILD_EVENT), UiPlacer::STACK_WIDE);
        placer.Place(Child(UI_ROW_TEXT), FILL);
    }
};

// The details of a match.
class CGameCard : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CGameCard::SetMatch>(OB_CARD_SET)}; }

    void OnCreate(FrameArg) override {
        constexpr u32 lineStyle = CTL_TEXT_SINGLE_LINE | CTL_TEXT_CENTRE;
        constexpr const char16_t* teamNames[] = {u"TxtTeam1", u"TxtTeam2"};
        constexpr const char16_t* tabardNames[] = {u"TabardTeam1", u"TabardTeam2"};
        for (u32 side : {0, 1}) {
            const HFrame team = AddText(CHILD_TEAM + side, nullptr, lineStyle, teamNames[side]);
            FrameSetFont(team, UI_FONT_HEADING);
            FrameCreate(frame, 0, CHILD_TABARD + side, UiTabardViewProc, {}, tabardNames[side]);
        }
        const HFrame versus = AddText(CHILD_VERSUS, TextEncodeId(TEXT_VERSUS), lineStyle, u"TxtVersus");
        UiStyleText(versus, UI_FONT_BODY, UI_COLOR_GREY, FONT_SHADOW_SOFT);
        FrameSetFont(AddText(CHILD_MISSION, nullptr, lineStyle, u"TxtMission"), UI_FONT_LABEL);
        AddText(CHILD_TIME, nullptr, lineStyle, u"TxtTime");
        FrameCreate(frame, UI_MAP_IMAGE_NO_CAPTION, CHILD_IMAGE, UiMapImageProc, MAP_NONE, u"ImgMission");
        ApplyForm(u"ObGameCard");
        // Hides the children until a game is set.
        SetMatch(0);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        // Leaves room for the five lines of text and some space. The minimum applies up to a font
        // height of 16, where 6.5 lines are exactly 104.
        if (!HasForm())
            *measure.size = {measure.width, std::max(MIN_HEIGHT, 6.5f * FontHeight())};
    }
    void OnTimer(const FrameTimerMsg&) override { UpdateTime(); }

    // Shows a match, or nothing if it has ended.
    void SetMatch(u32 game) {
        const ObservableMatch* match = game ? MsCliFindObservable(game) : nullptr;
        CtlForEachChild(frame, [=](HFrame child) { FrameShow(child, match != nullptr); });
        FrameInvalidateLayout(frame);
        // Without a match the timer must stop, or it would go on updating the time of the previous
        // one.
        if (!match)
            return FrameKillTimer(frame, 0);
        for (u32 side : {0, 1})
            ShowTeam(*match, side);
        const u32 name = ConstMissionGet(match->map).name;
        // A map without a name clears the label, so that the name of the previous map doesn't
        // remain.
        CtlTextSetText(Child(CHILD_MISSION), name == TextIdNone ? nullptr : TextEncodeId(name));
        Send(CHILD_IMAGE, UI_MAP_IMAGE_SET, match->map);
        // With these copies the timer can update the time without looking up the match, which may
        // have left the list by then. They must be set before UpdateTime reads them.
        m_minutes = match->minutes;
        m_receivedMs = TimeGetMs();
        UpdateTime();
    }

private:
    // Teams and tabards take two ids each, one per side: 0 and 1 for the names, 5 and 6 for the
    // tabards. That is why the image is set to 7.
    enum : u32 { CHILD_TEAM = 0, CHILD_VERSUS = 2, CHILD_MISSION, CHILD_TIME, CHILD_TABARD, CHILD_IMAGE = 7 };
    static constexpr f32 MIN_HEIGHT = 104;

    static constexpr u32 NO_TEAM_COLOR = 0;

    // Shows the name and the tabard of one side.
    void ShowTeam(const ObservableMatch& match, u32 side) {
        const bool exists = side < match.teams.size();
        // A missing side is filled from an empty team, which replaces whatever the previous match
        // showed there.
        const ObservableTeam team = exists ? match.teams[side] : ObservableTeam{};
        GrColor nameColor = UI_COLOR_TEXT;
        if (team.color != NO_TEAM_COLOR)
            nameColor = ConstColorGetTeamColorAlt(team.color).Argb();
        CtlTextSetText(Child(CHILD_TEAM + side), GetTeamName(match, side));
        UiStyleText(Child(CHILD_TEAM + side), UI_FONT_HEADING, nameColor);
        ShowTabard(side, team);
    }
    // A team without a tabard of its own is shown with a plain one. If there is no team on this side, the tabard is
    // grey.
    void ShowTabard(u32 side, const ObservableTeam& team) const {
        constexpr u32 greyTeamColor = 7;
        // Declared outside the branch because tabard.design points to it when the message is sent.
        CompositeEmblemDesign design;
        UiTabard tabard = {.teamColor = team.color};
        if (team.hasTabard) {
            // This only compiles if both types have the same size and can be copied trivially.
            design = std::bit_cast<CompositeEmblemDesign>(team.tabard);
            tabard.design = &design;
        } else if (team.color == NO_TEAM_COLOR) {
            tabard.teamColor = greyTeamColor;
        }
        Send(CHILD_TABARD + side, UI_TABARD_SET, &tabard);
    }

    // The server only sends the duration with its lists, so add the time since then.
    void UpdateTime() {
        constexpr u32 msPerMinute = 60'000;
        // Only full minutes are added: 12 minutes and 150,000 ms later give 14.
        const u32 minutes = m_minutes + (TimeGetMs() - m_receivedMs) / msPerMinute;
        CtlTextSetText(Child(CHILD_TIME),
                       TextEncodeIdArgs(TEXT_RUNNING, {{TextEncoded1, ConstTimeFormatDurationUnit(minutes * 60)}}));
        // Sets the timer again each time, so the updates go on until SetMatch stops them.
        FrameSetTimer(frame, 0, 30);
    }

    // The map and one tabard are on the left, and the other tabard is on the right. The labels are between them.
    void Arrange(UiPlacer& placer) override {
        // The height is read before anything is placed and sets all widths: at 104 the map is 104
        // wide and each tabard 52. With the gaps, 172 are used on the left and 60 on the right.
        const f32 height = placer.remaining.Height();
        const auto placeBeside = [&](u32 id, u32 side, f32 width) {
            placer.Place(Child(id), side | MARGINS_FULL_HEIGHT | MARGINS_TAKE_WIDTH, {MARGINS_WIDTH_EXACT, width});
            placer.AddGap(side, 8);
        };
        placeBeside(CHILD_IMAGE, MARGINS_LEFT, height);
        placeBeside(CHILD_TABARD, MARGINS_LEFT, height / 2);
        placeBeside(CHILD_TABARD + 1, MARGINS_RIGHT, height / 2);
        // From the top
        placer.Place(Child(CHILD_TEAM), UiPlacer::STACK_WIDE);
        placer.Place(Child(CHILD_VERSUS), UiPlacer::STACK_WIDE);
        placer.Place(Child(CHILD_TEAM + 1), UiPlacer::STACK_WIDE);
        // From the bottom
        constexpr u32 lastLine = MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT;
        // The time is placed first and so gets the lowest line, with the mission above it.
        placer.Place(Child(CHILD_TIME), lastLine);
        placer.Place(Child(CHILD_MISSION), lastLine);
    }

    u32 m_minutes = 0, m_receivedMs = 0;
};

}  // namespace

ObGroup ObMatchGetGroup(const ObservableMatch& match) {
    // Event 0 gives group 10 and an event above 24 gives group 12. Both start open, since ObGroup
    // is open by default and no flag is read.
    if (match.type == 0 && !IsSpecialEvent(match.event)) {
        const u32 group = match.event ? GROUP_OTHER_EVENTS : GROUP_NO_EVENT;
        return {group, GetEventName(match.event)};
    }
    const u32 group = GROUP_BY_TYPE[match.type];
    // The flags store that a group is closed, so a flag that isn't set means open. The range is
    // checked first, so that only groups 0 to 8 are used as an offset to the first flag.
    return {group, TextEncodeId(ConstObserveGetCategory(match.type)),
            group >= SAVED_GROUP_COUNT || !PrGetFlag(PrFlagMatchGroup1Closed + group)};
}

// The counterpart of ObMatchGetGroup, with the same inversion. Changes to groups from 9 on are
// ignored here.
void ObMatchSaveGroup(u32 group, bool isOpen) {
    if (group < SAVED_GROUP_COUNT)
        PrSetFlag(PrFlagMatchGroup1Closed + group, !isOpen);
}

intptr_t ObGameEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGameEntry>(msg, a, b); }
intptr_t ObGameCardProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGameCard>(msg, a, b); }

#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

#include <cmath>

namespace {

constexpr u32 MAP_KIND_TOURNAMENT = 16;
u32 GetMapKind() { return ConstMissionGet(MsCliGetMapId()).kind; }

struct PanelParams {
    u32 team;
    f32 delay;
};

// The panel that introduces a team.
class CPanel : public CUiPage {
public:
    // Creates the labels and the doll, which are invisible until the panel fades in.
    void OnCreate(FrameArg param) override {
        const auto [team, delay] = param.Ref<const PanelParams>();
        FrameAddProc(frame, UiCtlTipProc);
        UiIgnoreMouse(frame);
        AddText(STANDING, FormatStanding(team));
        UiStyleText(AddText(NAME, MsCliGetTeamName(team)), UI_FONT_HEADING);
        const u32 regionText = UiApiGetRegionTextId(s32(MsCliGetTeamRegion(team)));
        UiStyleText(AddText(REGION, TextEncodeId(regionText)), UI_FONT_LABEL);
        AddDoll(team);
        FrameSetAlpha(frame, 0);
        OnTimeTick({});                             // hides the doll as well
        RegisterMessages({FRAME_MSG_TICK});
        FrameSetTimer(frame, TIMER_FADE_IN, delay);
    }
    // The character model doesn't fade with its frame.
    void OnTimeTick(const FrameTickMsg&) override {
        const f32 alpha = FrameGetAlpha(frame);
        Send(DOLL, DOLL_SET_ALPHA, &alpha);
    }
    // Fades the panel in when its turn has come, and out after ten seconds.
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_FADE_OUT)
            return FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, 0.5f);
        FrameAnimateAlpha(frame, 0, 0, 1, 1);
        FrameSetTimer(frame, TIMER_FADE_OUT, 10);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {300, DOLL_SIZE}; }

private:
    enum : u32 { NAME, REGION, STANDING, DOLL };
    enum : u32 { TIMER_FADE_IN, TIMER_FADE_OUT };
    static constexpr f32 DOLL_SIZE = 96;

    // Returns the text with the team's rank and rating.
    static const char16_t* FormatStanding(u32 team) {
        constexpr u32 textStanding = 531, textTournamentStanding = 61746, textNoRank = 537, defaultRating = 1000;
        const u32 rank = MsCliGetTeamRank(team);
        const u32 rating = MsCliGetTeamRating(team);
        const char16_t* rankText = rank ? TextEncodeNumber(rank) : TextEncodeId(textNoRank);
        const u32 text = GetMapKind() == MAP_KIND_TOURNAMENT ? textTournamentStanding : textStanding;
        return TextEncodeIdArgs(text, {{TextEncoded1, rankText}, {TextNum1, rating ? rating : defaultRating}});
    }

    // Adds a doll that only shows the team's cape, in front of a disc in the team's colour.
    void AddDoll(u32 team) {
        constexpr u32 capePart = 0x80, partsExceptCape = ~capePart;
        const u32 color = MsCliGetTeamColorIndex(team);
        const GrColor glowColor = color ? std::bit_cast<GrColor>(ConstColorGetTeamColor(color)) : UI_WHITE;
        const DollGlow glow = {.color = glowColor, .isImmediate = true};
        const DollFocus focus = {.preset = DOLL_VIEW_BUST_FRONT, .isImmediate = true};
        const HFrame doll =
            FrameCreate(frame, DOLL_GLOW | DOLL_HALF_RESOLUTION | DOLL_SAME_HEIGHT | DOLL_GLOW_APART, DOLL, GmDollProc);
        FrameAddProc(doll, UiWindowFrameProc, UI_FRAME_OVERLAY);
        UiIgnoreMouse(doll);
        FrameSetRect(doll, {}, {DOLL_SIZE, DOLL_SIZE});
        Send(DOLL, DOLL_HIDE_PARTS, partsExceptCape);
        Send(DOLL, DOLL_SET_GLOW, &glow);
        Send(DOLL, DOLL_SET_CAPE, MsCliGetTeamEmblem(team));
        Send(DOLL, DOLL_SET_CAPE_COLOR, color);
        Send(DOLL, DOLL_FOCUS, &focus);
    }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 4;
        placer.AddGap(MARGINS_LEFT, DOLL_SIZE + gap);
        for (u32 line : {NAME, REGION, STANDING}) {
            placer.Place(Child(line), UiPlacer::STACK,
                         {MARGINS_HEIGHT_MAX, 0, 2 * FrameGetFontHeight(Child(line))});
            placer.AddGap(MARGINS_TOP, gap);
        }
    }
};

// The panels of all teams in a circle, clockwise from the best team at the top.
class CIntro : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& teams = param.Ref<const std::vector<u32>>();
        UiIgnoreMouse(frame);
        m_teamCount = m_remaining = u32(teams.size());
        for (u32 i = 0; i < m_teamCount; ++i) {
            constexpr f32 firstDelay = 2, interval = 0.2f;          // seconds
            // Two teams appear together, more teams one after the other.
            const f32 delay = m_teamCount > 2 ? firstDelay + interval * f32(i) : firstDelay;
            const PanelParams panel = {teams[i], delay};
            FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, i, UiCtlInstance<CPanel>, &panel);
        }
    }
    // Places the panels on a circle around the centre of the screen.
    void OnLayoutChildren(const FrameClientSizeMsg& screen) override {
        f32 radius = 100;
        if (m_teamCount > 4)
            radius = 240;
        else if (m_teamCount > 2)
            radius = 200;
        CtlForEachChild(frame, [&](HFrame panel) {
            const f32 angle = TURN * f32(FrameGetChildId(panel)) / f32(m_teamCount);
            const FrameSize size = FrameGetDesiredSize(panel, {});
            FrameSetRect(panel,
                         {(screen.width - size.width) / 2 + radius * std::sin(angle),
                          (screen.height - size.height) / 2 + radius * std::cos(angle)},
                         size);
        });
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != FRAME_NOTIFY_DESTROYING)
            return;
        --m_remaining;
        if (m_remaining == 0 && IsAlive())
            FrameSetTimer(frame, 0, 0);             // the last panel is still being destroyed
    }
    void OnTimer(const FrameTimerMsg&) override { FrameDestroy(frame); }

private:
    u32 m_teamCount = 0, m_remaining = 0;
};

}  // namespace

// Only matches between teams have an introduction.
void GmMatchShowIntro(HFrame parent, u32 childId) {
    constexpr u32 matchKinds[] = {3, 12, MAP_KIND_TOURNAMENT};
    const bool isMatch = std::ranges::count(matchKinds, GetMapKind()) != 0;
    if (MsCliGetInstanceType() == MS_OUTPOST || !isMatch)
        return;
    std::vector<u32> teams;
    for (u32 key : MsCliGetTeams())
        teams.push_back(MsCliFindTeam(key, 0));
    // Teams without a rank have rank 0, and are last.
    std::ranges::stable_sort(teams, {}, [](u32 team) {
        const u32 rank = MsCliGetTeamRank(team);
        return rank ? rank : UINT32_MAX;
    });
    if (teams.size() > 1)
        FrameCreate(parent, FRAME_STYLE_FILL | FRAME_STYLE_WINDOW, childId, UiCtlInstance<CIntro>, &teams);
}

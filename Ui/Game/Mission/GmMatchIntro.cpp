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
u32 MapKind() { return ConstMissionGet(MsCliGetMapId()).kind; }

struct PanelParams {
    u32 team;
    f32 delay;
};

class CPanel : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 noRank = 537, firstRating = 1000, style = FRAME_STYLE_SIZE_PARENT;
        const auto [team, delay] = param.Ref<const PanelParams>();
        const u32 rank = MsCliGetTeamRank(team), rating = MsCliGetTeamRating(team);
        const char16_t* ranked = rank ? TextEncodeNumber(rank) : TextEncodeId(noRank);
        FrameAddProc(frame, UiCtlTipProc);
        UiIgnoreMouse(frame);
        AddText(STANDING,
                TextEncodeIdArgs(MapKind() == MAP_KIND_TOURNAMENT ? 61746 : 531,
                                 {{TextCoded1, ranked}, {TextNum1, rating ? rating : firstRating}}),
                style);
        UiStyleText(AddText(NAME, MsCliGetTeamName(team), style), UI_FONT_HEADING);
        UiStyleText(AddText(REGION, TextEncodeId(UiApiGetRegionTextId(s32(MsCliGetTeamRegion(team)))), style),
                    UI_FONT_LABEL);
        AddDoll(team);
        FrameSetAlpha(frame, 0);
        OnTimeTick({});
        RegisterMessages({FRAME_MSG_TICK});
        FrameSetTimer(frame, TIMER_COME, delay);
    }
    void OnTimeTick(const FrameTickMsg&) override {
        const f32 alpha = FrameGetAlpha(frame);
        Send(DOLL, DOLL_SET_ALPHA, &alpha);
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_GO)
            return FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, 0.5f);
        FrameAnimateAlpha(frame, 0, 0, 1, 1);
        FrameSetTimer(frame, TIMER_GO, 10);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {300, DOLL_SIZE}; }

private:
    enum : u32 { NAME, REGION, STANDING, DOLL };
    enum : u32 { TIMER_COME, TIMER_GO };
    static constexpr f32 DOLL_SIZE = 96;

    void AddDoll(u32 team) {
        constexpr u32 allButTheCape = ~0x80u;
        const u32 color = MsCliGetTeamColorIndex(team);
        const DollGlow glow = {color ? std::bit_cast<GrColor>(ConstColorGetTeamColor(color)) : UI_WHITE, true};
        const DollFocus focus = {DOLL_VIEW_BUST_FRONT, true};
        const HFrame doll =
            FrameCreate(frame, DOLL_GLOW | DOLL_MODEL_FLAG | DOLL_SAME_HEIGHT | DOLL_GLOW_APART, DOLL, GmDollProc);
        FrameAddProc(doll, UiWindowFrameProc, UI_FRAME_OVERLAY);
        FrameSetMouseFlags(doll, 0, ~0u);
        FrameSetRect(doll, {}, {DOLL_SIZE, DOLL_SIZE});
        Send(DOLL, DOLL_HIDE_PARTS, allButTheCape);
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

// The teams in a circle, clockwise from the best at the top
class CIntro : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& teams = param.Ref<const std::vector<u32>>();
        UiIgnoreMouse(frame);
        m_count = m_left = u32(teams.size());
        for (u32 i = 0; i < m_count; ++i) {
            const PanelParams panel = {teams[i], 2 + (m_count > 2 ? 0.2f * f32(i) : 0)};
            FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, i, UiCtlInstance<CPanel>, &panel);
        }
    }
    void OnLayoutChildren(const FrameClientSizeMsg& screen) override {
        const f32 radius = m_count <= 2 ? 100 : m_count <= 4 ? 200 : 240;
        CtlForEachChild(frame, [&](HFrame panel) {
            const f32 angle = TURN * f32(FrameGetChildId(panel)) / f32(m_count);
            const FrameSize size = FrameGetDesiredSize(panel, {});
            FrameSetRect(panel,
                         {(screen.width - size.width) / 2 + radius * std::sin(angle),
                          (screen.height - size.height) / 2 + radius * std::cos(angle)},
                         size);
        });
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == FRAME_NOTIFY_DESTROYING && --m_left == 0 && IsAlive())
            FrameSetTimer(frame, 0, 0);
    }
    void OnTimer(const FrameTimerMsg&) override { FrameDestroy(frame); }

private:
    u32 m_count = 0, m_left = 0;
};

}  // namespace

void GmMatchShowIntro(HFrame parent, u32 childId) {
    constexpr u32 matchKinds[] = {3, 12, MAP_KIND_TOURNAMENT};
    if (MsCliGetInstanceType() == MS_OUTPOST || !std::ranges::count(matchKinds, MapKind()))
        return;
    std::vector<u32> teams;
    for (u32 key : MsCliGetTeams())
        teams.push_back(MsCliFindTeam(key, 0));
    std::ranges::stable_sort(teams, {}, [](u32 team) { return MsCliGetTeamRank(team) - 1; });       // 0 comes last
    if (teams.size() > 1)
        FrameCreate(parent, FRAME_STYLE_FILL | FRAME_STYLE_WINDOW, childId, UiCtlInstance<CIntro>, &teams);
}

#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmEffectFloater.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/UiIcon.h"
#include "Ui/UiPage.h"

namespace {

constexpr f32 ICON_SIZE = 32;
struct Hits { u32 skill, count; };

// A skill with its icon, its name and how often it has hit the player.
class CEntry : public CUiPage {
public:
    enum : u32 { ICON, NAME, COUNT };

    void OnCreate(FrameArg) override {
        constexpr GrColor red = 0xFFFF8080;
        UiIgnoreMouse(frame);
        UiStyleText(AddText(NAME, nullptr), UI_FONT_LABEL, red, FONT_SHADOW);
        UiStyleText(AddText(COUNT, nullptr, CTL_TEXT_RIGHT), UI_FONT_LABEL, red, FONT_SHADOW);
        m_images.reset(UiIconCreateSkillImage(1, UI_ICON_PLAIN));
    }

    // The icon is on the side that is nearer to the edge of the screen.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 minNameWidth = 100, minCountWidth = 25;
        const f32 lineHeight = FontHeight();
        const bool isAtRightEdge = IsAtRightEdge(client);
        const u32 side = isAtRightEdge ? MARGINS_RIGHT : MARGINS_LEFT;
        UiPlacer placer(client.Size(), false);
        placer.AddGap(MARGINS_BOTTOM, lineHeight / 2);
        placer.Place(Child(ICON), side | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                     {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, ICON_SIZE, ICON_SIZE});
        placer.AddGap(side, lineHeight / 2);
        placer.Place(Child(COUNT), side | MARGINS_CENTRE | MARGINS_TAKE_WIDTH, {MARGINS_WIDTH_MIN, minCountWidth});
        placer.AddGap(side, FrameIsShown(Child(COUNT)) ? lineHeight : 0);
        FrameShow(Child(NAME), placer.remaining.Width() >= minNameWidth);
        placer.Place(Child(NAME), side | MARGINS_CENTRE);
        if (Child(ICON))
            PlaceTooltip(isAtRightEdge);
    }

    // Shows the skill and how often it has hit.
    void ShowHits(const Hits& hits) {
        const auto& [skill, count] = hits;
        CtlTextSetText(Child(NAME), TextEncodeId(ConstSkillGet(skill).name));
        constexpr u32 textTimes = 55319;
        CtlTextSetText(Child(COUNT), TextEncodeIdArgs(textTimes, {{TextNum1, count}}));
        FrameShow(Child(COUNT), count > 1);
        ShowIcon(skill);
        FrameInvalidateLayout(frame);
    }

private:
    // Returns true if the right end of this row is in the last quarter of the screen.
    bool IsAtRightEdge(const FrameClientSizeMsg& client) const {
        const f32 rightEnd = FrameMapPoint(frame, {client.width, 0}, 0).x;
        return rightEnd > 0.75f * FrameGetScreenSize().width;
    }
    // Places the tooltip beside the icon, away from the edge of the screen.
    void PlaceTooltip(bool isAtRightEdge) const {
        constexpr u32 left = FRAME_TIP_TOP | FRAME_TIP_LEFT, right = FRAME_TIP_TOP | FRAME_TIP_RIGHT;
        if (isAtRightEdge)
            FrameSetTooltipPlacement(Child(ICON), left, right, {});
        else
            FrameSetTooltipPlacement(Child(ICON), right, left, {});
    }

    // Creates the icon again. For a moment, the new icon is larger than usual.
    void ShowIcon(u32 skill) {
        // The keys of each track are {seconds since the previous key, curve, value}.
        static constexpr FloaterKey<f32> opacity[] = {{0, FLOATER_HOLD, 1}};
        static constexpr FloaterKey<Vec2> position[] = {{0, FLOATER_HOLD, {ICON_SIZE / 2, ICON_SIZE / 2}}};
        static constexpr FloaterKey<f32> scale[] = {
            {0, FLOATER_HOLD, 8}, {0.05f, FLOATER_SLOW_START, 48}, {0.1f, FLOATER_SLOW_START, ICON_SIZE}};
        const HandlePtr<HGrModel> model = MakeSkillModel(skill);
        const FloaterParams params = {model.get(), UNIT_SQUARE, {1, 1}, opacity, position, scale};
        Close(ICON);
        const HFrame icon = FrameCreate(frame, 0, ICON, GmEffectFloaterProc, &params);
        FrameSetMouseFlags(icon, FRAME_MOUSE_HOVER, ~FRAME_MOUSE_HOVER);        // has a tooltip, but ignores clicks
        GmTipSkillSet(icon, {skill});
    }

    static constexpr FrameRect UNIT_SQUARE = {0, 0, 1, 1};

    // Returns a square model with the skill's icon on it.
    HandlePtr<HGrModel> MakeSkillModel(u32 skill) const {
        constexpr u32 cell = 0;
        UiIconDrawSkill(m_images.get(), cell, skill, 0);
        FrameSize extent;
        Vec2 origin;
        const HandlePtr<HGrMaterial> material(FrameImageListGetCell(m_images.get(), cell, extent, origin));
        return HandlePtr<HGrModel>(SkImageMakeQuadModel(UNIT_SQUARE, material.get(), origin, extent));
    }

    HandlePtr<HFrameImageList> m_images;
};

class CMonitor : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CMonitor::OnDamage>(UI_MSG_DAMAGE_TAKEN)}; }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = measure.Available(); }
    // Each row has the same height. Rows that don't fit any more are closed.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const f32 height = FontHeight() / 2 + ICON_SIZE;
        const u32 count = u32(std::max(client.height, 0.0f) / height);
        for (u32 i = count; i < m_rows.size(); ++i)
            Close(i);
        m_rows.resize(count);
        for (u32 i = 0; i < count; ++i)
            if (Child(i))
                FrameSetRect(Child(i), {0, client.height - height * f32(i + 1)}, {client.width, height});
    }

    // Fades rows out after a while. While the player is dead, all rows stay, so that the player can read them.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 shownSeconds = 4.75f;
        for (u32 i = 0; i < m_rows.size(); ++i) {
            Row& row = m_rows[i];
            row.age += tick.smoothed;
            const bool isOld = !row.IsFree() && row.age > shownSeconds;
            if (!isOld)
                continue;
            const bool isBeingRead = FrameIsMouseOver(FrameGetChild(Child(i), CEntry::ICON)) || IsPlayerDead();
            if (!isBeingRead)
                FadeOut(i, tick.smoothed);
        }
    }

    // Adds a hit to the row of its skill.
    void OnDamage(const DamageTakenMsg& damage) {
        const u32 skill = damage.skill;
        if (!skill || skill >= SKILL_COUNT)
            return;
        GmHelpGuideNoteSkill(skill);
        if (m_rows.empty())
            return;
        const u32 index = FindRowFor(skill);
        Row& row = m_rows[index];
        if (row.hits.skill != skill)
            row.hits = {skill, 0};
        ++row.hits.count;
        row.age = 0;

        if (!Child(index))
            FrameCreate(frame, 0, index, UiCtlInstance<CEntry>);
        FrameSetAlpha(Child(index), 1);
        UiCall(Child(index), &CEntry::ShowHits, row.hits);
        FrameInvalidateLayout(frame);
    }

private:
    static bool IsPlayerDead() {
        return !MsCliIsObserving() && AgentViewGetStateFlags(CharCliGetOwnAgentId()) & AV_STATE_DEAD;
    }

    struct Row {
        Hits hits = {};                         // skill 0: the row is free and has no child
        f32  age = 0;

        bool IsFree() const { return !hits.skill; }
    };

    // Returns the skill's row if there is one, or else a free one, or else the oldest.
    u32 FindRowFor(u32 skill) const {
        for (u32 i = 0; i < m_rows.size(); ++i)
            if (m_rows[i].hits.skill == skill)
                return i;
        for (u32 i = 0; i < m_rows.size(); ++i)
            if (m_rows[i].IsFree())
                return i;
        return u32(std::ranges::max_element(m_rows, {}, &Row::age) - m_rows.begin());
    }

    // Continues to fade a row out. At the end, the row becomes free.
    void FadeOut(u32 index, f32 seconds) {
        constexpr f32 fadeSeconds = 0.25f;
        const f32 alpha = FrameGetAlpha(Child(index)) - seconds / fadeSeconds;
        if (alpha > 0) {
            FrameSetAlpha(Child(index), alpha);
        } else {
            m_rows[index] = {};
            Close(index);
        }
    }

    std::vector<Row> m_rows;                    // as many as fit
};

}  // namespace

intptr_t GmDmgMonitorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CMonitor>(msg, a, b); }

/*
 * Builds the tooltip of a skill: its name, its costs and times beside the name, and a description
 * below. GmTipSkillSet attaches a SkillTip record to a frame together with GmTipSkillProc, and the
 * tip takes its own copy of that record when it is created. The title and the costs are set once,
 * while the description is composed again whenever an attribute, a title or the preference for
 * concise text changes. Measuring and arranging share one header calculation, so the description
 * starts where the measured header ends.
 */
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Const/ConstKey.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/Skill/GmCtlSkImageEffect.h"
#include "Ui/Game/Skill/GmCtlSkStat.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

// The costs and times of a skill, from right to left. Each kind is also the id of its child.
constexpr SkStatKind STATS[] = {SK_STAT_RECHARGE, SK_STAT_ACTIVATION, SK_STAT_ADRENALINE, SK_STAT_ENERGY,
                                SK_STAT_STRAIN,   SK_STAT_SACRIFICE,  SK_STAT_UPKEEP};
// These ids share one number space with the SkStatKind children, so they must differ from each
// kind in STATS.
enum : u32 { DESCRIPTION = 11, TITLE };

class Tip : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&Tip::OnAttributeChanged>(UI_MSG_ATTRIBUTE_CHANGED), On<&Tip::Describe>(UI_MSG_TITLE_CHANGED),
            On<&Tip::OnPreferenceChanged>(PrMessageFlag),
        };
    }

    void OnAttributeChanged(const AttributeMsg& attribute) {
        if (attribute.agent == m_tip.agent)
            Describe();
    }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagConciseSkillText)
            Describe();
    }

    void OnCreate(FrameArg tip) override {
        m_tip = tip.Ref<SkillTip>();
        // Costs that the skill doesn't have get no child, which is why MeasureHeader tests
        // Child(kind) before it adds a width.
        for (SkStatKind kind : STATS)
            if (const SkStat stat = {m_tip.skill, kind}; SkStatExists(stat))
                UiIgnoreMouse(FrameCreate(frame, SIZES, kind, GmCtlSkStatProc, &stat));
        AddMarkup(TITLE, UI_COLOR_LABEL);
        AddMarkup(DESCRIPTION, UI_COLOR_TEXT);
        CtlTextMlSetText(Child(TITLE), TextEncodeId(ConstSkillGet(m_tip.skill).name));
        Describe();
    }
    // A header narrower than 200 lets the description widen the tip. With a header of 120 and a
    // description that wants 180 when offered 200, the tip becomes 180 wide; a header of 260 stays
    // at 260.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 preferredWidth = 200;
        FrameSize header = MeasureHeader();
        if (header.width < preferredWidth)
            header.width = std::max(header.width, FrameGetDesiredSize(Child(DESCRIPTION), {preferredWidth, 0}).width);
        // The height is measured last because it depends on the final width, at which the text
        // wraps.
        const f32 descriptionHeight = FrameGetDesiredSize(Child(DESCRIPTION), {header.width, 0}).height;
        *measure.size = {header.width, header.height + descriptionHeight};
    }

private:
    void AddMarkup(u32 id, GrColor color) {
        CtlTextMlSetColor(UiIgnoreMouse(FrameCreate(frame, SIZES, id, CtlTextMlProc)), color);
    }

    // Measures the title and the costs next to it, with the gap below them.
    FrameSize MeasureHeader() const {
        constexpr f32 gap = 5;
        FrameSize header = FrameGetDesiredSize(Child(TITLE), {});
        for (SkStatKind kind : STATS)
            if (Child(kind)) {
                const FrameSize stat = FrameGetDesiredSize(Child(kind), {});
                // Each cost takes at least SK_STAT_WIDTH, matching the minimum that Arrange gives
                // it, and the tallest child sets the height.
                header = {header.width + std::max(SK_STAT_WIDTH, stat.width), std::max(header.height, stat.height)};
            }
        return {header.width + 2, header.height + gap};
    }
    void Arrange(UiPlacer& placer) override {
        // The title and the costs use up space in a copy, so the original placer still has the
        // full width for the description after the header's height is skipped.
        UiPlacer header = placer;
        header.Place(Child(TITLE), MARGINS_TOP | MARGINS_LEFT);
        for (SkStatKind kind : STATS)
            header.Place(Child(kind), MARGINS_TOP | MARGINS_RIGHT | MARGINS_TAKE_WIDTH,
                         {MARGINS_WIDTH_MIN, SK_STAT_WIDTH});
        placer.AddGap(MARGINS_TOP, MeasureHeader().height);
        placer.Place(Child(DESCRIPTION), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    // Adds a paragraph about how to suppress the skill, or how to allow it again.
    const char16_t* AppendHint(const char16_t* text) const {
        constexpr u32 textParagraph = 7, textHowToSuppress = 54515, textHowToAllow = 56680;
        // Any hint other than SKILL_TIP_HOW_TO_SUPPRESS gives the text for allowing, so Describe
        // has to rule out SKILL_TIP_NO_HINT first.
        const u32 hint = m_tip.hint == SKILL_TIP_HOW_TO_SUPPRESS ? textHowToSuppress : textHowToAllow;
        // If no key is bound, the text has the name of the command instead.
        const u32 key = SkFindKey(GM_KEY_SUPPRESS);
        const char16_t* keyName = ConstKeyGetName(key < EvtKeyCount ? key : GM_KEY_SUPPRESS);
        return TextAppendIdArgs(TextAppendId(text, textParagraph), hint, {{TextEncoded1, keyName}});
    }
    // Shows the skill's description. For a hero's skill, it also says how to suppress or allow it.
    void Describe() {
        // The agent counts only in SKILL_TIP_AGENT_RANK mode. Otherwise 0 is passed, which
        // describes all ranks, unless a given rank is used instead.
        const u32 agent = m_tip.mode == SKILL_TIP_AGENT_RANK ? m_tip.agent : 0;
        const char16_t* text = m_tip.mode == SKILL_TIP_GIVEN_RANK ? GmSkGetDescriptionAt(m_tip.skill, m_tip.rank)
                                                                  : GmSkGetDescriptionFor(m_tip.skill, agent);
        if (m_tip.hint != SKILL_TIP_NO_HINT)
            text = AppendHint(text);
        CtlTextMlSetText(Child(DESCRIPTION), text);
    }

    SkillTip m_tip;
};

}  // namespace

intptr_t GmTipSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Tip>(msg, a, b); }

void GmTipSkillSet(HFrame frame, const SkillTip& tip) {
    // The upper bound matters too, since OnCreate looks the skill up by this number without
    // another check.
    if (tip.skill && tip.skill < SKILL_COUNT)
        FrameSetTooltip(frame, 0, GmTipSkillProc, &tip, sizeof tip);
    else
        FrameClearTooltip(frame);
}

void GmTipSkillSetFor(HFrame frame, u32 skill, u32 agent) {
    GmTipSkillSet(frame, {.skill = skill, .mode = SKILL_TIP_AGENT_RANK, .agent = agent});
}

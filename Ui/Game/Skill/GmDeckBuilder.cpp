/*
 * Builds the skills window around one selected agent, m_agent. The roster or the create parameter
 * chooses the agent, and SetAgent passes it to the child controls, refreshes the points,
 * professions and title, and tells other windows. Choices are not applied directly: a profession
 * goes out as a request, and opening the attributes changes a preference, and the messages that
 * follow update the window. On maps with a fixed skill bar, the build controls are still created
 * but hidden, so the rest of the code can send to them as usual.
 */
#include "Ui/Game/Skill/GmDeckBuilder.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlDropList.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChar.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Game/Agent/GmPosseRoster.h"
#include "Ui/Game/Character/AttribList.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmDeckPanel.h"
#include "Ui/Game/Skill/GmSkBar.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

enum : u32 {
    TEXT_FEMALE = 10, TEXT_MALE = 11, TEXT_TITLE = 35886, TEXT_PROFESSION = 44161, TEXT_TWO_PROFESSIONS = 44162,
    TEXT_TITLE_WITH_NAME = 51772, TEXT_ATTRIBUTE_POINTS = 57737, TEXT_FIXED_TITLE = 78942,
};

class DeckBuilder : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&DeckBuilder::OnDragOver>(FRAME_MSG_DRAG_OVER),
            On<&DeckBuilder::OnPossibleProfessions>(UI_MSG_PROFESSIONS_CHANGED),
            On<&DeckBuilder::OnProfessionsChanged>(UI_MSG_AGENT_PROFESSION_RECORD),
            On<&DeckBuilder::UpdatePoints>(UI_MSG_ATTRIBUTE_FREE_POINTS, UI_MSG_ATTRIBUTE_TOTAL_POINTS),
            On<&DeckBuilder::GetAgent>(UI_MSG_DECK_AGENT_QUERY), On<&DeckBuilder::OnPreferenceChanged>(PrMessageFlag),
        };
    }

    void OnPossibleProfessions(const AgentValueMsg& professions) {
        // The message may be about any agent, and only the one on display matters here.
        if (professions.agent == m_agent)
            UpdateProfessions();
    }
    void OnProfessionsChanged(const ProfessionMsg& professions) {
        if (professions.agent == m_agent)
            UpdateProfessions();
    }
    void GetAgent(u32& agent) { agent = m_agent; }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagAttributesShown)
            UpdateAttributes();
    }

    void OnCreate(FrameArg agent) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        AddBuildChildren();
        // This has to run before the deck is created, because the deck stays visible on maps with
        // a fixed skill bar too.
        CtlForEachChild(frame, [](HFrame child) { FrameShow(child, !GmSkMapHasFixedBar()); });
        FrameCreate(frame, 0, DECK, GmDeckPanelProc);
        UpdateAttributes();
        if (!GmSkMapHasFixedBar())
            PrSetFlag(PrFlagLevelGained, false);    // closes the notice about a new level
        // Comes last, because SetAgent sends the agent to all the controls that were created
        // above.
        SelectFirstAgent(agent.U32());
    }
    void OnDestroy() override {
        // Cleared before the notification, so that a window that answers it with a query for the
        // agent also gets 0.
        m_agent = 0;
        NotifyWindows(UI_MSG_DECK_AGENT_CHANGED, m_agent);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // Only sends the request. The list is built again when a message about the agent's
        // professions arrives.
        if (notify.Is(PROFESSIONS, CTL_DROP_LIST_NOTIFY_CHOSEN))
            CharCliSendRequest71(m_agent, u32(CtlDropListGetValue(notify.frame)));
        else if (notify.Is(ROSTER, GM_POSSE_NOTIFY_SELECTED) && Child(DECK))
            SetAgent(notify.a.U32());
        else if (notify.Is(POINTS, UI_GROUP_HEADER_NOTIFY_OPEN))
            PrSetFlag(PrFlagAttributesShown, bool(notify.a));
    }

private:
    enum : u32 { ROSTER, LINE, TEMPLATES, LABEL, PROFESSIONS, POINTS, ATTRIBUTES, DECK };

    // A skill from the bar that is dropped here is removed from the bar.
    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind != GM_DRAG_SKILL || MsCliGetInstanceType() != MS_OUTPOST)
            return;
        // The payload has this type only for GM_DRAG_SKILL, so the kind must be checked first.
        const auto* dragged = static_cast<const GmSkillDrag*>(drag.payload);
        const bool isFromBar = dragged->slot != SKILL_FROM_LIST;
        // For skills from the list, the answer is left as it was.
        if (isFromBar)
            *drag.accept = GM_DROP_REMOVE;
    }

    // Adds everything that isn't shown on maps with a fixed skill bar.
    void AddBuildChildren() {
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, ROSTER, GmPosseRosterProc);
        FrameCreate(frame, 0, LINE, UiCtlGroupSeparatorProc);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, TEMPLATES, TemplatesStorageMenuProc);
        Send(TEMPLATES, TEMPLATE_MENU_SET_KIND, TEMPLATE_SKILLS);
        const HFrame label = AddText(LABEL, TextEncodeId(TEXT_PROFESSION));
        UiStyleText(label, UI_FONT_HEADING, UI_COLOR_LABEL);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, PROFESSIONS, UiDropListProc);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, POINTS, UiCtlGroupHeaderProc);
        FrameCreate(frame, u32(FRAME_STYLE_RELAYOUT_PARENT) | ATTRIB_LIST_NO_BORDER, ATTRIBUTES, AttribListProc);
    }
    // Selects this agent, or the one that is selected in the roster if `agent` is 0.
    void SelectFirstAgent(u32 agent) {
        if (agent) {
            Send(ROSTER, GM_POSSE_SELECT, agent);
            // If the roster also reports the selection, the second SetAgent does nothing, because
            // the agent is the same.
            SetAgent(agent);
            return;
        }
        const u32 selected = u32(CtlQuery(Child(ROSTER), GM_POSSE_GET_SELECTED));
        // Falls back to the player's own character if nothing is selected in the roster.
        SetAgent(selected ? selected : CharCliGetOwnAgentId());
    }

    // The professions and attributes are above the skills. Maps with a fixed skill bar only have the skills.
    void Arrange(UiPlacer& placer) override {
        if (!GmSkMapHasFixedBar())
            PlaceBuild(placer);
        placer.Place(Child(DECK), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
    void PlaceBuild(UiPlacer& placer) const {
        constexpr f32 gap = 3;
        placer.Place(Child(ROSTER), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        placer.Place(Child(LINE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        const f32 professionRowHeight = PlaceProfessionRow(placer);
        // PlaceProfessionRow works on a copy of the placer, so the height of the row has to be
        // taken from the original here.
        placer.AddGap(MARGINS_TOP, professionRowHeight + gap);
        placer.Place(Child(POINTS), UiPlacer::STACK_WIDE);
        // Leave enough space for several skills, but at least a third for the attributes.
        constexpr f32 minSkillsHeight = 230;
        const f32 height = placer.remaining.Height();
        // For a height of 600, the attributes get at most 600 - 230 = 370. For 300, that would be
        // 70, so they get a third, 100, and leave 200 for the skills. The third applies below 345.
        const f32 maxAttributesHeight = std::max(height - minSkillsHeight, height / 3);
        placer.Place(Child(ATTRIBUTES), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_MAX, 0, maxAttributesHeight});
        placer.AddGap(MARGINS_TOP, 2 * gap);
    }
    // Places the menu for templates and the professions in a row at the top, and returns its height.
    f32 PlaceProfessionRow(UiPlacer row) const {
        f32 height = 0;
        // The tallest of the three sets the height of the row, so that all of them fit.
        for (u32 child : {TEMPLATES, LABEL, PROFESSIONS})
            height = std::max(height, FrameGetDesiredSize(Child(child), row.remaining.Size()).height);
        // Y grows upwards, so the row ends below its top: from 500 with a height of 24, the bottom
        // is 476. It never goes below the space that is left.
        row.remaining.bottom = std::max(row.remaining.top - height, row.remaining.bottom);
        row.Place(Child(TEMPLATES), UiPlacer::ROW);
        row.AddGap(MARGINS_LEFT, 10);
        row.Place(Child(LABEL), UiPlacer::ROW);
        row.AddGap(MARGINS_LEFT, 5);
        row.Place(Child(PROFESSIONS), MARGINS_FULL_WIDTH | MARGINS_CENTRE);
        return height;
    }

    static const char16_t* GetTitle(u32 agent) {
        // With a fixed skill bar, the title doesn't name the agent.
        if (GmSkMapHasFixedBar())
            return TextEncodeId(TEXT_FIXED_TITLE);
        const char16_t* title = TextEncodeId(TEXT_TITLE);
        if (!agent)
            return title;
        return TextEncodeIdArgs(TEXT_TITLE_WITH_NAME,
                                {{TextEncoded1, title}, {TextEncoded2, CharCliGetAgentName(agent)}});
    }
    // Shows the build of another character.
    void SetAgent(u32 agent) {
        if (m_agent == agent)
            return;
        // Set before the updates below, which read m_agent.
        m_agent = agent;
        Send(ATTRIBUTES, ATTRIB_LIST_SET_AGENT, agent);
        Send(DECK, DECK_PANEL_SET_AGENT, agent);
        Send(TEMPLATES, TEMPLATE_MENU_SET_AGENT, agent);
        UpdatePoints();
        UpdateProfessions();
        FrameSetTitle(frame, GetTitle(agent));
        // Sent last, when this window already shows the new agent.
        NotifyWindows(UI_MSG_DECK_AGENT_CHANGED, agent);
    }
    void UpdateAttributes() {
        Send(POINTS, UI_GROUP_HEADER_SET_OPEN, PrGetFlag(PrFlagAttributesShown));
        // The second condition keeps the attributes hidden on maps with a fixed skill bar, where
        // the preference alone would show them again.
        FrameShow(Child(ATTRIBUTES), PrGetFlag(PrFlagAttributesShown) && !GmSkMapHasFixedBar());
        FrameInvalidateLayout(frame);
    }
    void UpdatePoints() {
        // An agent without attribute data, or no agent at all, shows 0 of 0 points.
        const bool hasPoints = CharCliAttribHasAgent(m_agent);
        const u32 freePoints = hasPoints ? CharCliAttribGetFreePoints(m_agent) : 0;
        const u32 totalPoints = hasPoints ? CharCliAttribGetTotalPoints(m_agent) : 0;
        Send(POINTS, UI_GROUP_HEADER_SET_TEXT,
             TextEncodeIdArgs(TEXT_ATTRIBUTE_POINTS, {{TextNum1, freePoints}, {TextNum2, totalPoints}}));
    }

    // Names one profession, or two if `secondary` isn't 0. For a hero, also says which sex the hero has.
    static const char16_t* FormatProfessions(u32 primary, u32 secondary, const HeroData* hero) {
        const char16_t* text = GmSkProfessionText(primary);
        if (secondary)
            text = TextEncodeIdArgs(TEXT_TWO_PROFESSIONS,
                                    {{TextEncoded1, text}, {TextEncoded2, GmSkProfessionText(secondary)}});
        // Without a hero, the text is only the professions.
        return hero ? TextAppendId(text, hero->option ? TEXT_FEMALE : TEXT_MALE) : text;
    }
    // Lists the primary profession in combination with each available secondary one. The current combination is always
    // listed, even if there is no secondary profession (0).
    void UpdateProfessions() {
        const HFrame list = Child(PROFESSIONS);
        FrameSendMessage(list, CTL_DROP_LIST_CLEAR);
        const u32 primary = CharCliGetPrimaryProfession(m_agent);
        const u32 secondary = CharCliGetSecondaryProfession(m_agent);
        const ActiveHero* hero = CharCliFindHeroByAgent(m_agent);
        const HeroData* heroData = hero ? CharCliFindHeroData(hero->hero) : nullptr;
        // Bit n stands for profession n, so PROFESSION_COUNT can't be more than 32.
        const u32 availableBits = hero ? ~0u : CharCliGetProfessionBits(m_agent);       // heroes can choose any
        for (u32 candidate = 0; candidate < PROFESSION_COUNT; ++candidate) {
            const bool canBeSecondary = candidate != 0 && candidate != primary;
            const bool isAvailable = canBeSecondary && (availableBits >> candidate & 1);
            // With primary 1, no secondary and bits 1 and 2 set, the list has 0, as the current
            // choice, and 2. Profession 1 is left out because it is the primary one. Once there is
            // a secondary profession, 0 is no longer offered.
            if (isAvailable || candidate == secondary)
                CtlDropListAddItem(list, FormatProfessions(primary, candidate, heroData), candidate);
        }
        CtlDropListSelectValue(list, secondary);
        // The professions can only be changed in an outpost, and a list with a single entry offers
        // no choice.
        FrameEnable(list, MsCliGetInstanceType() == MS_OUTPOST && CtlQuery(list, CTL_DROP_LIST_GET_COUNT) > 1);
    }

    u32 m_agent = 0;
};

}  // namespace

intptr_t GmDeckBuilderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<DeckBuilder>(msg, a, b);
}

/*
 * Shows an agent's skills in one of two views: descriptions of the skills on the bar, or a list of
 * skills above the bar for editing. The preference PrFlagDeckEditView holds the current view, so
 * clicks only change the preference and UpdateView runs from its message. SetAgent starts a new
 * list, while later events go through UpdateList, which collects the skills again and sends the
 * list only the differences. The source depends on the map and the agent: the fixed bar, a hero's
 * unlocked skills, the sealed deck or the learnt skills. Scroll positions are kept in the game
 * context for each party member.
 */
#include "Ui/Game/Skill/GmDeckPanel.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstSealedDeck.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/GmSkBar.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSheet.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 {
    TEXT_NOT_HERE = 43669, TEXT_NO_SKILLS = 43670, TEXT_SKILLS_OF = 44160, TEXT_EMPTY_SLOT = 58888, TEXT_NAMED = 58889,
    TEXT_EMPTY_FIXED_SLOT = 78940, TEXT_FIXED_BAR = 78941, TEXT_SEALED_DECK = 82871,
};

// A button with an arrow that switches between the skill bar and a list that describes its skills.
intptr_t ToggleProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet arrows = {277152, {64, 64}, {64, 16}};
    enum : u32 { CELL_UNCHECKED = 0, CELL_CHECKED = 2 };  // each is followed by its highlighted version
    // Lets the button code handle the message first. The code below only adds the size and the
    // arrow.
    if (UiCtlAnswerBase(msg, a, CtlBtnProc))
        return 0;
    if (msg.message == FRAME_MSG_MEASURE) {
        *a.Ref<FrameMeasureMsg>().size = {64, 12};
        return 0;
    }
    if (msg.message != FRAME_MSG_CONTENT_BUILT)
        return FrameDefaultProc(msg, a, b);
    const auto& content = a.Ref<FrameContentMsg>();
    if (!UiIsBuilding(content, 0))
        return 0;
    u32 cell = CtlQuery(msg.frame, CTL_BTN_IS_CHECKED) ? CELL_CHECKED : CELL_UNCHECKED;
    // Moves from 0 to 1, or from 2 to 3, the highlighted version of the same arrow.
    if (FrameIsMouseOver(msg.frame))
        ++cell;
    // At a height of 12, this goes from -4 to 12, which is the 16 of a cell, so the image isn't
    // squeezed.
    const FrameRect arrow = {0, -4, content.width, content.height};     // the image is higher than the button
    arrows.Draw(msg.frame, arrow, cell, 0);
    return 0;
}

// Lists the skills on the bar, each with its icon and text. Child ids from 0 are the icons, and
// the text of a slot has the id FIRST_TEXT + slot. Descriptions depend on the agent, its
// attributes, titles and the preference for concise text, so a change to one of these fills all
// slots again.
class Descriptions : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Descriptions::SetAgent>(DECK_PANEL_SET_AGENT),
            On<&Descriptions::OnSkillBarChanged>(UI_MSG_SKILLBAR_CHANGED),
            On<&Descriptions::OnAttributeChanged>(UI_MSG_ATTRIBUTE_CHANGED),
            On<&Descriptions::Refresh>(UI_MSG_TITLE_CHANGED), On<&Descriptions::OnPreferenceChanged>(PrMessageFlag),
        };
    }

    void SetAgent(u32 agent) {
        m_agent = agent;
        Refresh();
    }
    void OnSkillBarChanged(u32 agent) {
        if (agent == m_agent)
            Refresh();
    }
    void OnAttributeChanged(const AttributeMsg& attribute) {
        if (attribute.agent == m_agent)
            Refresh();
    }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagConciseSkillText)
            Refresh();
    }
    void OnCreate(FrameArg) override {
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
            FrameCreate(frame, 0, slot, GmCtlSkImageProc);
            FrameCreate(frame, SIZES, FIRST_TEXT + slot, CtlTextMlProc);
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // A click on a text opens the edit view. Panel receives the changed preference and
        // switches.
        if (notify.childId >= FIRST_TEXT && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
            PrSetFlag(PrFlagDeckEditView, true);
    }

private:
    static constexpr u32 FIRST_TEXT = SKILLBAR_SLOTS;

    const char16_t* GetSlotText(u32 skill) const {
        // Skill 0 is an empty slot. The hint differs on maps with a fixed bar.
        if (!skill)
            return TextEncodeId(GmSkMapHasFixedBar() ? TEXT_EMPTY_FIXED_SLOT : TEXT_EMPTY_SLOT);
        const char16_t* name = GmSkColorText(u"@Label", TextEncodeId(ConstSkillGet(skill).name));
        const char16_t* description = GmSkGetDescriptionFor(skill, m_agent);
        return TextEncodeIdArgs(TEXT_NAMED, {{TextEncoded1, name}, {TextEncoded2, description}});
    }
    void Refresh() {
        constexpr const char16_t* grey = u"#B0B0B0";
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
            const u32 skill = CharCliGetSkillbarSlot(m_agent, slot).skill;
            Send(slot, SK_IMAGE_SET_OWNER, m_agent);
            Send(slot, SK_IMAGE_SET_SKILL, skill);
            CtlTextMlSetText(Child(FIRST_TEXT + slot), GmSkColorText(grey, GetSlotText(skill)));
        }
    }
    void Arrange(UiPlacer& placer) override {
        const f32 lineHeight = FontHeight(), iconSize = 3 * lineHeight + 4;
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
            // Each row works on a copy, so the gap to the right of the icon doesn't narrow the
            // next rows.
            UiPlacer row = placer;
            row.Place(Child(slot), MARGINS_TOP | MARGINS_LEFT | MARGINS_TAKE_WIDTH,
                      {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, iconSize, iconSize});
            row.AddGap(MARGINS_LEFT, lineHeight / 2);
            const f32 textHeight = row.Place(Child(FIRST_TEXT + slot), MARGINS_TOP | MARGINS_FULL_WIDTH).height;
            // The taller of icon and text sets the step. With a line height of 16, the icon is 3 *
            // 16 + 4 = 52: a text of 32 gives 52 + 8 = 60, and one of 64 gives 72.
            placer.AddGap(MARGINS_TOP, std::max(iconSize, textHeight) + lineHeight / 2);
        }
    }

    u32 m_agent = 0;
};

class Panel : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Panel::SetAgent>(DECK_PANEL_SET_AGENT),
            On<&Panel::UpdateList>(UI_MSG_SKILL_LEARNT, UI_MSG_SKILL_LOST, UI_MSG_SKILLS_REPLACED,
                                   UI_MSG_SKILL_UNLOCKED, UI_MSG_SKILLS_CHANGED),
            On<&Panel::OnProfessionsChanged>(UI_MSG_AGENT_PROFESSION_RECORD),
            On<&Panel::OnSkillBarChanged>(UI_MSG_SKILLBAR_CHANGED), On<&Panel::OnSealedSeed>(UI_MSG_SEALED_SEED),
            On<&Panel::OnDeckFilterChanged>(UI_MSG_SEALED_DECK_FILTER_CHANGED),
            On<&Panel::OnPreferenceChanged>(PrMessageFlag),
        };
    }

    void OnProfessionsChanged(const ProfessionMsg& professions) {
        if (professions.agent == m_agent)
            UpdateList();
    }
    void OnSkillBarChanged(u32 agent) {
        // Only with a fixed bar does the list come from the bar. Otherwise, a change to the bar
        // doesn't affect which skills are listed.
        if (agent == m_agent && GmSkMapHasFixedBar())
            UpdateList();
    }
    // Takes the new seed from the message with the standard size, instead of the stored values,
    // and keeps the player's choice about the whole deck.
    void OnSealedSeed(u32 seed) { SetDeck({.seed = seed, .size = SEALED_DECK_SIZE, .isWhole = m_deck.isWhole}); }
    void OnDeckFilterChanged(bool showsWholeDeck) { SetDeck(GetStoredDeck(showsWholeDeck)); }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagDeckEditView)
            UpdateView();
    }

    void OnCreate(FrameArg) override {
        const CtlContent descriptions = {0, UiCtlInstance<Descriptions>};
        // In front of the notice from AddNotHereNotice, which has priority 1.
        FrameSetPriority(FrameCreate(frame, 0, TOGGLE, ToggleProc), 2);
        FrameCreate(frame, CTL_VIEW_VERTICAL, DESCRIPTIONS, UiViewProc, &descriptions);
        FrameCreate(frame, SK_LIST_NO_SELECTION, LIST, GmCtlSkListProc);
        Send(LIST, SK_LIST_SET_KIND, SK_LIST_DECK);
        FrameCreate(frame, SK_BAR_ONE_ROW | SK_BAR_ALWAYS_TIPS, BAR, GmSkBarProc);
        FrameAddProc(AddText(NO_SKILLS, TextEncodeId(TEXT_NO_SKILLS), NOTICE_STYLE), UiCtlTipProc);
        if (MsCliGetInstanceType() != MS_OUTPOST)
            AddNotHereNotice();
        // On other maps, the seed stays 0 and CollectSkills takes the learnt skills.
        if (ConstSealedDeckIsSealedMap(MsCliGetMapId()))
            m_deck = GetStoredDeck(false);
        if (m_deck.seed)
            CommCliPostText(CHAT_NOTICE, TextEncodeId(TEXT_SEALED_DECK));
        UpdateView();
    }
    // Answers the list's questions and turns clicks into preference changes. For a drag, the bar
    // writes its slot size to notify.b, so that the dragged skill can have the size of a slot.
    // SK_LIST_NOTIFY_MAY_DRAG expects its answer in notify.b as well, and skills can be dragged
    // only in an outpost. When the list is being destroyed, its scroll position is stored, as it
    // can't be read later.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(TOGGLE, CTL_BTN_NOTIFY_CLICK))
            PrSetFlag(PrFlagDeckEditView, !PrGetFlag(PrFlagDeckEditView));
        else if (notify.Is(LIST, FRAME_NOTIFY_DESTROYING))
            StoreScroll();
        else if (notify.Is(LIST, SK_LIST_NOTIFY_DRAG_SIZE))
            Send(BAR, SK_BAR_GET_SLOT_SIZE, {}, notify.b);
        else if (notify.Is(LIST, SK_LIST_NOTIFY_MAY_DRAG))
            notify.b.Ref<u32>() = MsCliGetInstanceType() == MS_OUTPOST;
    }

private:
    enum : u32 { TOGGLE, DESCRIPTIONS, BAR, LIST, NO_SKILLS, NOT_HERE };
    static constexpr u32 NOTICE_STYLE = CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;

    // Covers the bar with a notice that skills can't be changed here. It fades while the pointer is over the bar.
    void AddNotHereNotice() const {
        const u32 text = GmSkMapHasFixedBar() ? TEXT_FIXED_BAR : TEXT_NOT_HERE;
        const HFrame notice = FrameCreate(frame, NOTICE_STYLE, NOT_HERE, UiCtlTextShyProc, TextEncodeId(text));
        FrameAddProc(notice, UiCtlTipProc);
        // The notice lies over the bar, so it ignores the mouse to let the bar still receive it.
        FrameSetPriority(UiIgnoreMouse(notice), 1);
        FrameSendMessage(notice, UI_TEXT_SHY_WATCH, BAR);
    }

    // A seed of 0 means that there is no sealed deck.
    struct SealedDeck {
        u32  seed = 0, size = 0;
        bool isWhole = false;                       // includes skills that the character can't use
    };
    static SealedDeck GetStoredDeck(bool isWhole) {
        return {u32(PrGetInt(PrIntSealedSeed)), u32(PrGetInt(PrIntSealedCount)), isWhole};
    }

    // The button that switches the view is above the descriptions, or between the list of skills and the bar.
    void Arrange(UiPlacer& placer) override {
        if (PrGetFlag(PrFlagDeckEditView)) {
            PlaceEditView(placer);
            return;
        }
        placer.Place(Child(TOGGLE), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_TOP, 4);
        placer.Place(Child(DESCRIPTIONS), FILL);
    }
    // Places the list of skills above the bar, which gets at most half of the height.
    void PlaceEditView(UiPlacer& placer) const {
        constexpr u32 atBottom = MARGINS_BOTTOM | MARGINS_CENTRE | MARGINS_TAKE_HEIGHT;
        // Limits the bar to half the height, so that the list above it keeps the other half.
        const FrameSize available = {placer.remaining.Width(), placer.remaining.Height() / 2};
        const FrameSize bar = FrameGetDesiredSize(Child(BAR), available);
        const MarginsSize barSize = {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, bar.width, bar.height};
        // Placed without MARGINS_TAKE_HEIGHT, so it uses up no space and the bar goes to the same
        // place.
        placer.Place(Child(NOT_HERE), MARGINS_BOTTOM | MARGINS_CENTRE, barSize);    // covers the bar
        placer.Place(Child(BAR), atBottom, barSize);
        placer.AddGap(MARGINS_BOTTOM, 2);
        placer.Place(Child(TOGGLE), atBottom);
        // Only one of these is visible.
        placer.Place(Child(LIST), FILL);
        placer.Place(Child(NO_SKILLS), FILL);
    }

    void UpdateView() {
        // Reads whether the list is empty, so this must run after the list has changed. UpdateList
        // calls it at its end for this reason.
        const bool isEditing = PrGetFlag(PrFlagDeckEditView), isEmpty = Send(LIST, SK_LIST_IS_EMPTY);
        // The button is checked while the descriptions are shown.
        Send(TOGGLE, CTL_BTN_SET_CHECKED, !isEditing);
        FrameShow(Child(DESCRIPTIONS), !isEditing);
        FrameShow(Child(BAR), isEditing);
        FrameShow(Child(LIST), isEditing && !isEmpty);
        FrameShow(Child(NO_SKILLS), isEditing && isEmpty);
        if (Child(NOT_HERE))
            FrameShow(Child(NOT_HERE), isEditing);
        FrameInvalidateLayout(frame);
    }
    // Returns the stored scroll position of an agent's list, or null. The first position is for the player's character,
    // and the others are for the heroes in the order of the party.
    static u32* FindStoredScroll(u32 agent) {
        u32* positions = GmContextGet().skillListScrolls;
        // Agent 0 must not match the player's character if that has no agent yet.
        if (agent && agent == CharCliGetOwnAgentId())
            return positions;
        u32 cursor = 0;
        for (u32 slot = 1; slot <= GM_HERO_SLOTS; ++slot) {
            const ActiveHero* hero = CharCliNextHero(cursor);
            if (!hero)
                break;
            // The second hero has position 2, as position 0 is the player's. This needs
            // GM_HERO_SLOTS + 1 positions in the context.
            if (hero->agent == agent)
                return positions + slot;
        }
        // For an agent that is neither the player nor a hero in the party, nothing is stored or
        // restored.
        return nullptr;
    }
    void StoreScroll() const {
        if (u32* position = FindStoredScroll(m_agent))
            *position = u32(Send(LIST, SK_LIST_GET_SCROLL));
    }

    // Shows the skills of another character, and restores the scroll position that its list had before.
    void SetAgent(u32 agent) {
        // Must come first, while m_agent is still the previous agent and the list still has its
        // skills.
        StoreScroll();
        m_agent = agent;
        Send(DESCRIPTIONS, DECK_PANEL_SET_AGENT, agent);
        Send(BAR, SK_BAR_SET_AGENT, agent);
        Send(LIST, SK_LIST_CLEAR);
        Send(LIST, SK_LIST_SET_AGENT, agent);
        const char16_t* name = agent ? CharCliGetAgentName(agent) : nullptr;
        Send(LIST, SK_LIST_SET_TITLE, name ? TextEncodeIdArgs(TEXT_SKILLS_OF, {{TextEncoded1, name}}) : nullptr);
        // Has to go together with SK_LIST_CLEAR. If the old skills stayed in m_listed, UpdateList
        // would not add those that both agents have.
        m_listed.clear();
        UpdateList();
        // Restored after UpdateList, because an empty list has nothing to scroll.
        if (const u32* position = FindStoredScroll(agent))
            Send(LIST, SK_LIST_SET_SCROLL, *position);
    }
    void SetDeck(const SealedDeck& deck) {
        m_deck = deck;
        UpdateList();
    }

    // Adds and removes only the skills that have changed, so that the list keeps its scroll position. A skill may be
    // listed several times.
    void UpdateList() {
        std::vector<u32> skills = CollectSkills(), removed, added;
        // set_difference needs both ranges sorted, and replacing skills by their shown versions
        // can change the order.
        std::ranges::sort(skills);
        // Copies are counted. If {5, 5, 7} is listed and {5, 7, 9} is wanted, one 5 is removed and
        // 9 is added.
        std::ranges::set_difference(m_listed, skills, std::back_inserter(removed));
        std::ranges::set_difference(skills, m_listed, std::back_inserter(added));
        for (u32 skill : removed)
            Send(LIST, SK_LIST_REMOVE, skill);
        for (u32 skill : added)
            SkListAdd(Child(LIST), {skill});
        // m_listed must match what the list control has, because the next difference is taken from
        // it.
        m_listed = std::move(skills);
        UpdateView();
    }
    // Returns the skills for the list. Each is included as many times as the character can put it on the bar.
    std::vector<u32> CollectSkills() const {
        if (!m_agent)
            return {};
        // Checked before the other sources, so on these maps the bar is listed as it is, for
        // heroes too, without the replacement by GmSkGetShown.
        if (GmSkMapHasFixedBar())
            return CollectSkillsOnBar();
        std::vector<u32> skills;
        // A sealed deck applies only to the player's own character. Heroes keep their unlocked
        // skills.
        if (m_agent != CharCliGetOwnAgentId())
            skills = CollectHeroSkills();
        else if (m_deck.seed)
            skills = CollectSealedDeck();
        else
            skills = CollectLearntSkills();
        // On some maps, another version of a skill is used.
        std::ranges::transform(skills, skills.begin(), GmSkGetShown);
        return skills;
    }
    std::vector<u32> CollectSkillsOnBar() const {
        std::vector<u32> skills;
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot)
            if (const u32 skill = CharCliGetSkillbarSlot(m_agent, slot).skill)
                skills.push_back(skill);
        return skills;
    }
    // Heroes can use the skills that the account has unlocked.
    std::vector<u32> CollectHeroSkills() const {
        const u32 primary = CharCliGetPrimaryProfession(m_agent), secondary = CharCliGetSecondaryProfession(m_agent);
        std::vector<u32> skills;
        // Skill 0 means no skill, so the search begins at 1. Each skill is listed once, and skills
        // that belong to a title or are limited are left out.
        for (u32 skill = 1; skill < SKILL_COUNT; ++skill) {
            const SkillRecord& record = ConstSkillGet(skill);
            if (AcctCliGetUnlockedSkills().Get(skill) && IsForProfessions(record, primary, secondary) &&
                record.title == TITLE_NONE && !(record.flags & SKILL_LIMITED))
                skills.push_back(skill);
        }
        return skills;
    }
    // Returns the skills of the sealed deck that the character can use, or the whole deck if the player has chosen
    // that.
    std::vector<u32> CollectSealedDeck() const {
        constexpr u32 maxWholeDeck = 1000;          // of a larger deck, only the usable skills are listed
        const u32 primary = CharCliGetPrimaryProfession(m_agent);
        const u32 secondary = CharCliGetSecondaryProfession(m_agent);
        TArray<u32> deck;
        // The deck isn't stored. It is generated from the seed and size each time, so these two
        // are enough to get it back.
        ConstSealedDeckGenerate(deck, m_deck.seed, m_deck.size, SEALED_ALL_PROFESSIONS, false);
        // With a deck of 1200, the choice to see the whole deck has no effect and the skills are
        // filtered as usual.
        const bool listsWholeDeck = m_deck.isWhole && deck.Count() <= maxWholeDeck;
        std::vector<u32> skills;
        // The deck may contain 0, which isn't a skill. Duplicates stay, so a skill can be listed
        // several times.
        for (u32 skill : deck)
            if (skill && (listsWholeDeck || CanUseInSealedPlay(skill, primary, secondary)))
                skills.push_back(skill);
        return skills;
    }
    // Elite skills of the secondary profession aren't allowed.
    static bool CanUseInSealedPlay(u32 skill, u32 primary, u32 secondary) {
        const SkillRecord& record = ConstSkillGet(skill);
        if (!IsForProfessions(record, primary, secondary))
            return false;
        const bool isElite = record.flags & SKILL_ELITE;
        // The check above leaves only the primary, the secondary or no profession. With primary 1
        // and secondary 2, an elite skill of 2 is refused, while elite skills of 1 or without a
        // profession are allowed.
        const bool isForSecondary = record.profession && record.profession != primary;
        return !isElite || !isForSecondary;
    }
    // Returns a skill once for each copy that the character has learnt.
    static std::vector<u32> CollectLearntSkills() {
        std::vector<u32> skills;
        // The call moves the cursor and fills in skill and copies, so it has to come before the
        // test of skill. The number of copies is limited to SKILLBAR_SLOTS, as the bar can't hold
        // more.
        for (u32 cursor = 1, skill, copies; CharCliNextUnlockedSkill(cursor, skill, copies) && skill < SKILL_COUNT;)
            skills.insert(skills.end(), std::min(copies, SKILLBAR_SLOTS), skill);
        return skills;
    }
    static bool IsForProfessions(const SkillRecord& record, u32 primary, u32 secondary) {
        // A skill with profession 0 is for everyone. A character without a secondary profession
        // has 0 there, which lets in no further skills.
        return !record.profession || record.profession == primary || record.profession == secondary;
    }

    u32 m_agent = 0;
    SealedDeck m_deck;
    std::vector<u32> m_listed;                      // sorted
};

}  // namespace

intptr_t GmDeckPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Panel>(msg, a, b); }

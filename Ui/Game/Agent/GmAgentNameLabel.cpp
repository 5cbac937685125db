/*
 * Keeps a line of text about one agent or player current: the professions and level on the left,
 * the name after them. SetAgent stores whom to show and clears both texts, and UpdateIfShown fills
 * them. The agent events also end in UpdateIfShown, so every refresh passes its checks. Text that
 * the owner sends directly lasts only until the next refresh, unless updates are switched off
 * after the agent was set. The functions at the end turn professions and a level into one encoded
 * string.
 */
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/GdCli.h"
#include "Game/Const/ConstChar.h"
#include "Item/ItCli.h"
#include "Item/ItCliName.h"
#include "Ui/UiPage.h"

namespace {

class CNameLabel : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNameLabel::ShowAgent>(GM_NAME_LABEL_SET_AGENT), On<&CNameLabel::SetPlayer>(GM_NAME_LABEL_SET_PLAYER),
            On<&CNameLabel::SetColor>(GM_NAME_LABEL_SET_COLOR), On<&CNameLabel::SetEffects>(GM_NAME_LABEL_SET_EFFECTS),
            On<&CNameLabel::SetName>(GM_NAME_LABEL_SET_NAME), On<&CNameLabel::SetLive>(GM_NAME_LABEL_SET_LIVE),
            On<&CNameLabel::SetProfessions>(GM_NAME_LABEL_SET_PROFESSIONS),
            On<&CNameLabel::UpdateIfShown>(UI_MSG_AGENT_APPEARED), On<&CNameLabel::OnLevelChanged>(UI_MSG_AGENT_LEVEL),
            On<&CNameLabel::OnProfessionsChanged>(UI_MSG_AGENT_PROFESSIONS),
            On<&CNameLabel::OnRenamed>(UI_MSG_AGENT_RENAMED), On<&CNameLabel::OnHeroActivated>(UI_MSG_HERO_ACTIVATED),
        };
    }

    void OnCreate(FrameArg) override {
        AddMarkup(PROFESSIONS, nullptr, CTL_TEXT_ML_SINGLE_LINE);
        if (!HasStyle(GM_NAME_LABEL_NO_NAME))
            AddMarkup(NAME, nullptr, CTL_TEXT_ML_SINGLE_LINE);
        SendToBoth(CTL_TEXT_ML_SET_EFFECTS, FONT_SHADOW);
        if (HasStyle(GM_NAME_LABEL_FAINT))
            FrameSetAlpha(frame, 0.5f);
        UiIgnoreMouse(frame);
    }

    void ShowAgent(u32 agent) { SetAgent(agent, 0); }
    void SetPlayer(u32 player) { SetAgent(CharCliGetPlayerAgentId(player), player); }
    void SetColor(const GrColor& color) { SendToBoth(CTL_TEXT_ML_SET_COLOR, &color); }
    void SetEffects(u32 effects) { SendToBoth(CTL_TEXT_ML_SET_EFFECTS, effects); }
    void SetName(const char16_t* name) { Send(NAME, CTL_TEXT_ML_SET, name); }
    // While this is false, events leave both texts alone, so those from SetName and SetProfessions
    // stay. SetAgent switches it on again.
    void SetLive(bool isLive) {
        m_isLive = isLive;
        UpdateIfShown(m_agent);
    }
    void SetProfessions(const GmProfessions& professions) {
        const auto& [primary, secondary, level] = professions;
        Send(PROFESSIONS, CTL_TEXT_ML_SET, GmFormatProfessionLevel(primary, secondary, level));
    }
    void OnLevelChanged(const AgentValueMsg& event) { UpdateIfShown(event.agent); }
    void OnProfessionsChanged(const ProfessionMsg& event) { UpdateIfShown(event.agent); }
    void OnRenamed(const AgentTextMsg& event) { UpdateIfShown(event.agent); }
    void OnHeroActivated(const ActiveHero& hero) { UpdateIfShown(hero.agent); }

private:
    enum : u32 { NAME, PROFESSIONS };
    static constexpr f32 GAP = 6;                   // between the name and the professions

    void SendToBoth(u32 message, FrameArg a) const {
        Send(NAME, message, a);
        Send(PROFESSIONS, message, a);
    }

    // A player counts even without an agent. The style answers for agents whose kind can't be read
    // at the moment, but agent 0 without a player is never a character.
    bool IsCharacter() const {
        return m_player ||
               (m_agent && (HasStyle(GM_NAME_LABEL_CHARACTER) || AgentViewGetKind(m_agent) == AV_KIND_CHARACTER));
    }

    // Whatever is neither a character nor a gadget is looked up as an item. The result is null if
    // no such item exists, and the caller then keeps the current name.
    const char16_t* GetName() const {
        if (IsCharacter())
            return m_player ? CharCliGetPlayerName(m_player) : CharCliGetAgentName(m_agent);
        if (AgentViewGetKind(m_agent) == AV_KIND_GADGET)
            return GdCliGetGadgetName(m_agent);
        const u32 item = AgentViewItemGetList(m_agent);
        return item && ItCliItemExists(item) ? ItCliBuildItemName(item, ITEM_NAME_ALL) : nullptr;
    }

    void SetAgent(u32 agent, u32 player) {
        m_agent = agent;
        m_player = player;
        // This has to come before UpdateIfShown, which returns early for a label that isn't live.
        m_isLive = true;
        // UpdateIfShown doesn't replace the name if it finds none, so without this the previous
        // agent's name would remain.
        SendToBoth(CTL_TEXT_ML_SET, TextEncodeId(UI_TEXT_EMPTY));
        UpdateIfShown(agent);
    }

    // Updates the text if the label shows this agent.
    void UpdateIfShown(u32 agent) {
        // Look this up before the comparison. If m_agent is 0 and the player's agent 57 appears,
        // m_agent becomes 57 here and the event matches; otherwise it would be ignored.
        if (m_player)                               // the player may have had no agent before
            m_agent = CharCliGetPlayerAgentId(m_player);
        if (agent != m_agent || !m_isLive)
            return;
        if (const char16_t* name = GetName(); name && *name)
            Send(NAME, CTL_TEXT_ML_SET, name);
        // Unlike the name, this is replaced on every refresh, with an empty text for gadgets and
        // items.
        Send(PROFESSIONS, CTL_TEXT_ML_SET,
             IsCharacter() ? GmFormatAgentProfessionLevel(m_agent, !HasStyle(GM_NAME_LABEL_NO_LEVEL))
                           : TextEncodeId(UI_TEXT_EMPTY));
    }

    // Returns true if this width has room for the professions, or at least for their first two letters.
    bool CanShowProfessions(FrameSize available, f32 width) const {
        // A width that is up to 1 short of the desired one still counts as enough.
        constexpr f32 tolerance = 1;
        const f32 fullWidth = FrameGetDesiredSize(Child(PROFESSIONS), available).width - tolerance;
        return width >= std::min(fullWidth, 2 * FontHeight());
    }

    // The professions are to the left of the name. If there isn't enough space for both, the name takes priority,
    // because it identifies the character.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 letterOffset = 1;             // the letters are too high in their line
        // Both edges move by the same amount, so the height stays the same.
        placer.remaining.bottom -= letterOffset;
        placer.remaining.top -= letterOffset;
        const FrameSize available = {placer.remaining.Width(), placer.remaining.Height()};
        const f32 gapAndNameWidth = Child(NAME) ? GAP + FrameGetDesiredSize(Child(NAME), available).width : 0;
        // With 100 available and a name of 70, 100 - (6 + 70) = 24 is left. At a font height of 12
        // that is just enough for two letters. The result is negative if the name alone is too
        // wide.
        const f32 professionsWidth = available.width - gapAndNameWidth;

        if (placer.isMeasuring) {                   // both get the width that they want
            PlaceProfessions(placer, {});
        } else {
            const bool areProfessionsShown = CanShowProfessions(available, professionsWidth);
            // Set in both cases, so that the professions reappear once the line is wide enough
            // again.
            FrameSetAlpha(Child(PROFESSIONS), areProfessionsShown ? 1 : 0);
            // Professions without enough space aren't placed at all, so the name gets the whole
            // line.
            if (areProfessionsShown)
                PlaceProfessions(placer, {MARGINS_WIDTH_MAX, professionsWidth});
        }
        placer.Place(Child(NAME), UiPlacer::ROW);
    }

    void PlaceProfessions(UiPlacer& placer, MarginsSize limit) const {
        const f32 placedWidth = placer.Place(Child(PROFESSIONS), UiPlacer::ROW, limit).width;
        // An empty professions text takes no width and gets no gap, so the name then starts at the
        // left edge.
        if (placedWidth > 0 && Child(NAME))
            placer.AddGap(MARGINS_LEFT, GAP);
    }

    // m_player is 0 if the label was given an agent directly. Otherwise m_agent is derived from it
    // and looked up again on each update.
    u32  m_agent = 0, m_player = 0;
    bool m_isLive = true;
};

}  // namespace

intptr_t GmAgentNameLabelProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CNameLabel>(msg, a, b);
}

// The secondary profession alone decides between the two profession texts. With neither
// profession, level 20 gives LEVEL_ONLY with 20, and GM_NO_LEVEL gives the empty text.
const char16_t* GmFormatProfessionLevel(u32 primary, u32 secondary, u32 level) {
    enum : u32 { LEVEL_ONLY = 705, ONE_PROFESSION = 825, TWO_PROFESSIONS = 826 };
    const auto getName = [](u32 profession) {
        // An id outside the table is replaced by 0, so it never reaches the lookup.
        return TextEncodeId(ConstCharGetProfessionName(profession < PROFESSION_COUNT ? profession : 0));
    };
    // Level 0 is a level like any other here and is shown.
    const bool hasLevel = level != GM_NO_LEVEL;
    if (!primary && !secondary)
        return hasLevel ? TextEncodeIdArgs(LEVEL_ONLY, {{TextNum1, level}}) : TextEncodeId(UI_TEXT_EMPTY);
    const u32 text = secondary ? TWO_PROFESSIONS : ONE_PROFESSION;
    const TextArg first = {TextEncoded1, getName(primary)};
    const TextArg second = {TextEncoded2, getName(secondary)};      // ONE_PROFESSION ignores it
    if (!hasLevel)
        return TextEncodeIdArgs(text, {first, second});
    return TextEncodeIdArgs(text, {first, second, {TextNum1, level}});
}

// An unknown level is turned into GM_NO_LEVEL, because the formatter would otherwise print its
// value as a number.
const char16_t* GmFormatAgentProfessionLevel(u32 agent, bool showLevel) {
    const AvProfessions professions = AgentViewGetProfessions(agent);
    const u32 level = AgentViewGetLevel(agent);
    return GmFormatProfessionLevel(professions.primary, professions.secondary,
                                   showLevel && level != AV_LEVEL_UNKNOWN ? level : GM_NO_LEVEL);
}

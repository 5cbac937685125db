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
    void OnCreate(FrameArg) override {
        AddMarkup(PROFESSIONS, nullptr, CTL_TEXT_ML_SINGLE_LINE);
        if (!HasStyle(GM_NAME_LABEL_NO_NAME))
            AddMarkup(NAME, nullptr, CTL_TEXT_ML_SINGLE_LINE);
        TellBoth(CTL_TEXT_ML_SET_EFFECTS, FONT_SHADOW);
        if (HasStyle(GM_NAME_LABEL_FAINT))
            FrameSetAlpha(frame, 0.5f);
        UiIgnoreMouse(frame);
    }

    void OnMessage(u32 message, FrameArg a, FrameArg) {
        switch (message) {
        case GM_NAME_LABEL_SET_AGENT: return Bind(a.U32(), 0);
        case GM_NAME_LABEL_SET_PLAYER: return Bind(CharCliGetPlayerAgentId(a.U32()), a.U32());
        case GM_NAME_LABEL_SET_COLOR: return TellBoth(CTL_TEXT_ML_SET_COLOR, a);
        case GM_NAME_LABEL_SET_EFFECTS: return TellBoth(CTL_TEXT_ML_SET_EFFECTS, a);
        case GM_NAME_LABEL_SET_NAME: return void(Send(NAME, CTL_TEXT_ML_SET, a));
        case GM_NAME_LABEL_SET_LIVE:
            m_isLive = bool(a);
            return Refresh(m_agent);
        case GM_NAME_LABEL_SET_PROFESSIONS: {
            const auto& [primary, secondary, level] = a.Ref<const GmProfessions>();
            return void(Send(PROFESSIONS, CTL_TEXT_ML_SET, GmFormatProfessionLevel(primary, secondary, level)));
        }
        case UI_MSG_AGENT_APPEARED: return Refresh(a.U32());
        case UI_MSG_AGENT_LEVEL: return Refresh(a.Ref<const AgentValueMsg>().agent);
        case UI_MSG_AGENT_PROFESSIONS: return Refresh(a.Ref<const ProfessionMsg>().agent);
        case UI_MSG_AGENT_RENAMED: return Refresh(a.Ref<const AgentTextMsg>().agent);
        case UI_MSG_HERO_ACTIVATED: return Refresh(a.Ref<const ActiveHero>().agent);
        }
    }
    static constexpr UiMessage<CNameLabel> MESSAGES[] = {
        GM_NAME_LABEL_SET_AGENT, GM_NAME_LABEL_SET_PLAYER, GM_NAME_LABEL_SET_COLOR, GM_NAME_LABEL_SET_EFFECTS,
        GM_NAME_LABEL_SET_NAME, GM_NAME_LABEL_SET_LIVE, GM_NAME_LABEL_SET_PROFESSIONS, UI_MSG_AGENT_APPEARED,
        UI_MSG_AGENT_LEVEL, UI_MSG_AGENT_PROFESSIONS, UI_MSG_AGENT_RENAMED,
        {UI_MSG_HERO_ACTIVATED, &CNameLabel::OnMessage},
    };

private:
    enum : u32 { NAME, PROFESSIONS };

    void TellBoth(u32 message, FrameArg a) const {
        Send(NAME, message, a);
        Send(PROFESSIONS, message, a);
    }

    bool IsCharacter() const {
        return m_player ||
               (m_agent && (HasStyle(GM_NAME_LABEL_CHARACTER) || AgentViewGetKind(m_agent) == AV_KIND_CHARACTER));
    }

    const char16_t* Name() const {
        if (IsCharacter())
            return m_player ? CharCliGetPlayerName(m_player) : CharCliGetAgentName(m_agent);
        if (AgentViewGetKind(m_agent) == AV_KIND_GADGET)
            return GdCliGetGadgetName(m_agent);
        const u32 item = AgentViewItemGetList(m_agent);
        return item && ItCliItemExists(item) ? ItCliBuildItemName(item, ITEM_NAME_ALL) : nullptr;
    }

    void Bind(u32 agent, u32 player) {
        m_agent = agent;
        m_player = player;
        m_isLive = true;
        TellBoth(CTL_TEXT_ML_SET, TextEncodeId(UI_TEXT_EMPTY));
        Refresh(agent);
    }

    void Refresh(u32 agent) {
        if (m_player)                               // he may have had none when he was named
            m_agent = CharCliGetPlayerAgentId(m_player);
        if (agent != m_agent || !m_isLive)
            return;
        if (const char16_t* name = Name(); name && *name)
            Send(NAME, CTL_TEXT_ML_SET, name);
        Send(PROFESSIONS, CTL_TEXT_ML_SET,
             IsCharacter() ? GmFormatAgentProfessionLevel(m_agent, !HasStyle(GM_NAME_LABEL_NO_LEVEL))
                           : TextEncodeId(UI_TEXT_EMPTY));
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 6, lower = 1;           // the letters sit high in their line
        placer.remaining.bottom -= lower;
        placer.remaining.top -= lower;
        // Where both have no room, the name is what tells people apart. Of the rest less than two letters are none.
        const FrameSize room = {placer.remaining.Width(), placer.remaining.Height()};
        const f32 name = Child(NAME) ? gap + FrameGetDesiredSize(Child(NAME), room).width : 0;
        const f32 rest = room.width - name;
        constexpr f32 pixel = 1;
        const f32 least = std::min(FrameGetDesiredSize(Child(PROFESSIONS), room).width - pixel, 2 * FontHeight());
        const bool hasRoom = placer.isMeasuring || rest >= least;
        if (!placer.isMeasuring)
            FrameSetAlpha(Child(PROFESSIONS), hasRoom);
        const MarginsSize size = {placer.isMeasuring ? 0u : u32(MARGINS_WIDTH_MAX), rest};
        if (hasRoom && placer.Place(Child(PROFESSIONS), UiPlacer::ROW, size).width > 0 && Child(NAME))
            placer.AddGap(MARGINS_LEFT, gap);
        placer.Place(Child(NAME), UiPlacer::ROW);
    }

    u32  m_agent = 0, m_player = 0;
    bool m_isLive = true;
};

}  // namespace

intptr_t GmAgentNameLabelProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CNameLabel>(msg, a, b);
}

const char16_t* GmFormatProfessionLevel(u32 primary, u32 secondary, u32 level) {
    enum : u32 { LEVEL_ALONE = 705, ONE = 825, TWO = 826 };
    const auto name = [](u32 profession) {
        return TextEncodeId(ConstCharGetProfessionName(profession < PROFESSION_COUNT ? profession : 0));
    };
    const bool hasLevel = level != GM_NO_LEVEL;
    if (!primary && !secondary)
        return hasLevel ? TextEncodeIdArgs(LEVEL_ALONE, {{TextNum1, level}}) : TextEncodeId(UI_TEXT_EMPTY);
    const TextArg first = {TextCoded1, name(primary)}, second = {TextCoded2, name(secondary)};
    const u32 text = secondary ? TWO : ONE;
    return hasLevel ? TextEncodeIdArgs(text, {first, second, {TextNum1, level}})
                    : TextEncodeIdArgs(text, {first, second});
}

const char16_t* GmFormatAgentProfessionLevel(u32 agent, bool withLevel) {
    const AvProfessions professions = AgentViewGetProfessions(agent);
    const u32 level = AgentViewGetLevel(agent);
    return GmFormatProfessionLevel(professions.primary, professions.secondary,
                                   withLevel && level != AV_LEVEL_UNKNOWN ? level : GM_NO_LEVEL);
}

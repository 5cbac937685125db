#include "Ui/Game/Party/PtEntry.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstKey.h"
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Party/PtRoster.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

namespace {

constexpr f32 BAR_INDENT = 24;                      // leaves room for a button before a member's bar

bool IsOutpost() { return MsCliGetInstanceType() == MS_OUTPOST; }
// Whether the player's own bar has a button that tells the party whether they are ready.
bool HasReadyButton() { return IsOutpost() && !MsCliIsObserving(); }

// A numbered switch that is on while that commander's window is open.
intptr_t CommanderButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet faces = {PT_FILE_COMMANDER, {64, 32}, {20, 20}};
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_CHECK | CTL_BTN_BACKGROUND))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_CREATE: FrameSetDoubleClicks(msg.frame, FRAME_DOUBLE_CLICKS_IGNORE); break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {20, 20}; return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        faces.Draw(msg.frame, part.rect, u32(FrameSendMessage(msg.frame, CTL_BTN_IS_CHECKED)), part.layer);
        if (FrameIsMouseOver(msg.frame))
            UiDrawButtonHover(msg.frame, part.rect, part.layer + 1);
        return 0;
    }
    case CTL_BTN_LABEL:
        CtlDrawLabel(msg, a.Ref<FrameDrawMsg>(), FrameIsMouseOver(msg.frame) ? 0xFFFFFF00 : UI_WHITE);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// An arrow beside the window, for a player who has called a target. Its user data is its cell; the newest call shows
// the key that follows it.
enum : u32 { ASSIST_AT_RIGHT = 0x1, ASSIST_NEWEST = 0x2 };
intptr_t AssistButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet arrows = {PT_FILE_ASSIST, {64, 32}, {32, 16}};
    if (UiCtlAnswerBase(msg, a, CtlBtnProc))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_CREATE: FrameRegisterMessage(msg.frame, FRAME_MSG_KEY_MAP); [[fallthrough]];
    case FRAME_MSG_KEY_MAP: {
        u32 cursor = 0, key = 0;
        const bool isBound = FrameKeyMapFind(GM_KEY_CALLED_TARGET, &cursor, &key);
        CtlBtnSetText(msg.frame, isBound ? ConstKeyGetName(key) : TextEncodeId(UI_TEXT_EMPTY));
        break;
    }
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        const Vec2 more = Vec2{part.rect.Width(), part.rect.Height()} * (FrameIsMouseOver(msg.frame) ? 0.1f : 0);
        arrows.Draw(
            msg.frame,
            {part.rect.left - more.x, part.rect.bottom - more.y, part.rect.right + more.x, part.rect.top + more.y},
            FrameGetUserData(msg.frame).U32(), part.layer);
        return 0;
    }
    case CTL_BTN_LABEL: {
        const u32 cell = FrameGetUserData(msg.frame).U32();
        FrameDrawMsg label = a.Ref<FrameDrawMsg>();
        label.rect = cell & ASSIST_AT_RIGHT ? FrameRect{12, 0, 32, 16} : FrameRect{0, 0, 20, 16};
        if (cell & ASSIST_NEWEST && StrLenW(label.text) <= 2)
            CtlDrawLabel(msg, label, UI_WHITE);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// Of the menu in which the player says whether he is ready. Its state is a PtIcon.
intptr_t ReadyButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc))
        return 0;
    if (msg.message == FRAME_MSG_MEASURE)
        return *a.Ref<FrameMeasureMsg>().size = {22, 22}, 0;
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    const auto& part = a.Ref<FrameDrawPartMsg>();
    if (part.part == UI_MENU_PART_ICON_OPEN || part.part == UI_MENU_PART_ICON_CLOSED)
        PT_ICONS.Draw(msg.frame, part.rect, u32(part.state), part.layer);
    else if (part.part == UI_MENU_PART_LIT)
        UiDrawButtonHover(msg.frame, part.rect, part.layer);
    return 0;
}

// A member's bar, behind a small button.
class CMember : public CUiPage {
public:
    void SetSelection(FrameArg a) {
        if (m_is.kind != PtSelection::NONE)
            Send(STATUS, GM_STATUS_SET_SELECTED, a.Ref<const PtSelection>() == m_is);
    }
    static constexpr UiMessage<CMember> MESSAGES[] = {{PT_ENTRY_SET_SELECTION, &CMember::SetSelection}};
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == STATUS && notify.code == GM_STATUS_NOTIFY_SELECTED && m_is.kind != PtSelection::NONE)
            FrameNotifyParent(frame, PT_ENTRY_NOTIFY_SELECT, &m_is);
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 1, 0, 1}; }

protected:
    enum : u32 { STATUS, BUTTON };

    ~CMember() = default;
    u32 Party() const { return FrameGetUserData(FrameGetParent(frame)).U32(); }

    void CreateStatus(PtSelection is, u32 agent, bool isInTheWorld = true) {
        const auto when = [this](u32 rosterStyle, u32 style) { return HasStyle(rosterStyle) ? style : 0; };
        m_is = is;
        UiIgnoreMouse(frame);
        Add(STATUS, GmAgentStatusProc,
            GM_STATUS_MEMBER | GM_STATUS_HEALTH | GM_STATUS_HIGHLIGHT | (isInTheWorld ? u32(GM_STATUS_DIM_ABSENT) : 0) |
                when(PT_ROSTER_BRIEF, GM_STATUS_BRIEF) | when(PT_ROSTER_TEAM_COLOR, GM_STATUS_TEAM_COLOR) |
                when(PT_ROSTER_FAINT, GM_STATUS_FAINT), agent);
    }

    void ShowCommander(u32 number, u32 isOpenQuestion) {
        if (!Child(BUTTON))
            Add(BUTTON, CommanderButtonProc);
        CtlBtnSetText(Child(BUTTON), TextEncodeNumber(number));
        u32 isOpen = 0;
        FrameBroadcastMessage(isOpenQuestion, m_is.id, &isOpen);
        Send(BUTTON, CTL_BTN_SET_CHECKED, isOpen);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 largeTextExtra = 4;
        const f32 button = placer.Place(Child(BUTTON), UiPlacer::ROW).width;
        const bool isIndented = button > 0 || m_is.kind == PtSelection::HERO || HasReadyButton();
        placer.AddGap(MARGINS_LEFT, isIndented ? BAR_INDENT - button : 0);
        placer.Place(Child(STATUS), FILL);
        placer.totalSize.height =
            FrameSnapToPixel(placer.totalSize.height + (FrameGetPixelSize() > 1 ? largeTextExtra : 0));
    }

    PtSelection m_is;
};

class CHenchman : public CMember {
public:
    void OnCreate(FrameArg agent) override { CreateStatus({PtSelection::HENCHMAN, agent.U32()}, agent.U32()); }
};

class CPlayer : public CMember {
public:
    void OnCreate(FrameArg player) override {
        CreateStatus({PtSelection::PLAYER, player.U32()}, 0);
        Send(STATUS, GM_STATUS_SET_PLAYER, player);
        if (m_is.id == MsCliGetPlayerNumber() && HasReadyButton()) {
            const UiDropMenuButton button = {ReadyButtonProc};
            Add(BUTTON, UiCtlDropMenuProc, 0, &button);
        }
        Update();
    }

    void OnLive(FrameArg a) {
        if (a.Ref<const PartyMemberMsg>().member == m_is.id)
            Send(STATUS, GM_STATUS_SET_PLAYER, m_is.id);
        Update();
    }
    // What is told of somebody who is still on his way, and whose row doesn't follow him yet. a begins with his agent.
    void OnDescribed(FrameArg a) {
        const PartyPlayer* player = PyCliFindPlayer(Party(), m_is.id);
        if (player && !(player->flags & PARTY_PLAYER_LIVE) && a.Ref<const u32>() == CharCliGetPlayerAgentId(m_is.id)) {
            Send(STATUS, GM_STATUS_SET_PLAYER, m_is.id);
            Update();
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const PartyPlayer* player = PyCliFindPlayer(Party(), m_is.id);
        if (notify.childId == ASSIST && notify.code == CTL_BTN_NOTIFY_CLICK && player) {
            if (SelectIsSelectable(player->calledTarget))
                AgentViewSelect(player->calledTarget);
        } else if (notify.childId == BUTTON && notify.code == UI_MENU_NOTIFY_FILL) {
            for (bool isReady : {true, false}) {
                const UiSheetCell icon = {PT_ICONS, ReadySign(isReady)};
                const UiDropMenuItem item = {isReady, ReadyText(isReady), UiSheetCellProc, &icon};
                Send(BUTTON, UI_MENU_ADD, &item);
            }
        } else if (notify.childId == BUTTON && notify.code == UI_MENU_NOTIFY_CHOSEN) {
            if (bool(notify.a) != PyCliGetPlayerFlag2(Party(), m_is.id))
                PyCliRequestPlayerFlag2(bool(notify.a));
        } else
            CMember::OnChildNotify(notify);
    }

    void OnLayout(const FramePlacedMsg&) override { PlaceAssist(); }

private:
    enum : u32 { ASSIST = BUTTON + 1 };

    static u32 ReadySign(bool isReady) { return isReady ? PT_ICON_READY : PT_ICON_NOT_READY; }
    static const char16_t* ReadyText(bool isReady) { return TextEncodeId(isReady ? 65933 : 68603); }

    void Update() {
        const PartyPlayer* player = PyCliFindPlayer(Party(), m_is.id);
        if (!player)
            return;
        const bool isLive = player->flags & PARTY_PLAYER_LIVE, isReady = PyCliGetPlayerFlag2(Party(), m_is.id);
        if (!isLive)
            Send(STATUS, GM_STATUS_SET_AVAILABLE, false);
        if (Child(BUTTON)) {
            Send(BUTTON, UI_MENU_SET_STATE, ReadySign(isReady));
            UiTipSetText(HFrame(Send(BUTTON, UI_MENU_GET_BUTTON)), ReadyText(isReady));
        }
        if (isLive && player->calledTarget && !Child(ASSIST))
            FrameCreate(frame, FRAME_STYLE_WINDOW | FRAME_STYLE_HIDDEN, ASSIST, AssistButtonProc);
        Show(ASSIST, isLive && player->calledTarget);
        PlaceAssist();
    }

    // On the side of the window that looks to the middle of the screen.
    void PlaceAssist() const {
        constexpr FrameSize size = {32, 16};
        constexpr f32 pastTheEdge = 12;
        const HFrame button = Child(ASSIST);
        if (!button)
            return;
        const f32 middle = FrameMapPoint(frame, {FrameGetGeometry(frame).size.width / 2, 0}, 0).x;
        const bool isAtRight = middle <= FrameGetScreenSize().width / 2;
        const std::span<const PartyTargetCall> calls = PyCliGetTargetCalls();
        const bool isNewest = !calls.empty() && calls.front().player == m_is.id;
        FrameSetUserData(button, (isAtRight ? u32(ASSIST_AT_RIGHT) : 0) | (isNewest ? u32(ASSIST_NEWEST) : 0));
        const FrameSize row = FrameGetGeometry(frame).size;
        HFrame view = frame;                        // whose scroll bar may lie between
        while (FrameGetParent(view) && !FrameHasProc(view, CtlViewProc))
            view = FrameGetParent(view);
        const f32 right = std::max(row.width, FrameMapPoint(view, {FrameGetGeometry(view).size.width, 0}, frame).x);
        FrameSetRect(button,
                     {isAtRight ? right + pastTheEdge : -size.width - pastTheEdge, (row.height - size.height) / 2},
                     size);
        FrameInvalidate(button);
    }

public:
    static constexpr UiMessage<CPlayer> MESSAGES[] = {
        {PT_ENTRY_SET_SELECTION, &CPlayer::SetSelection}, {UI_MSG_PARTY_PLAYER_LIVE, &CPlayer::OnLive},
        UI_MSG_PARTY_MEMBER_TARGET, UI_MSG_PARTY_PLAYER_REMOVED, UI_MSG_PARTY_PLAYER_NOT_LIVE,
        {UI_MSG_PARTY_PLAYER_READY, &CPlayer::Update},
        UI_MSG_AGENT_LEVEL, {UI_MSG_AGENT_PROFESSIONS, &CPlayer::OnDescribed}};
};

class CHero : public CMember {
public:
    void OnCreate(FrameArg agent) override {
        const PartyHero& hero = *PyCliFindHero(Party(), agent.U32());
        m_hero = hero.hero;
        CreateStatus({PtSelection::HERO, hero.agent}, hero.agent, !IsOutpost());
        if (hero.owner != MsCliGetPlayerNumber())
            return;
        ShowCommander(Number(), UI_MSG_COMMANDER_IS_OPEN);
    }

    void OnRemoved() {
        if (Child(BUTTON))
            ShowCommander(Number(), UI_MSG_COMMANDER_IS_OPEN);
    }
    template <bool IsOpen>
    void OnCommander(u32 agent) {
        if (agent == m_is.id)
            Send(BUTTON, CTL_BTN_SET_CHECKED, IsOpen);
    }
    static constexpr UiMessage<CHero> MESSAGES[] = {
        {PT_ENTRY_SET_SELECTION, &CHero::SetSelection},    {UI_MSG_PARTY_HERO_REMOVED, &CHero::OnRemoved},
        {UI_MSG_COMMANDER_OPENED, &CHero::OnCommander<true>}, {UI_MSG_COMMANDER_CLOSED, &CHero::OnCommander<false>}};

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == BUTTON && notify.code == CTL_BTN_NOTIFY_CHECKED)
            FrameBroadcastMessage(UI_MSG_HERO_COMMANDER_OPEN, m_hero);
        else if (notify.childId == BUTTON && notify.code == CTL_BTN_NOTIFY_UNCHECKED)
            FrameBroadcastMessage(UI_MSG_HERO_COMMANDER_CLOSE, m_hero);
        else
            CMember::OnChildNotify(notify);
    }

private:
    u32 Number() const { return u32(HeroSlotIndex(m_hero) + 1); }
    u32 m_hero = 0;
};

class CTeamAgent : public CMember {
public:
    void OnCreate(FrameArg agent) override {
        CreateStatus({PtSelection::NONE, agent.U32()}, agent.U32());
        Update();
    }

    void GetNumber(FrameArg agent, FrameArg b) {
        if (agent.U32() == m_is.id)
            b.Ref<u32>() = Number();
    }
    template <bool IsOpen>
    void OnCommander(u32 agent) {
        if (agent == m_is.id)
            Send(BUTTON, CTL_BTN_SET_CHECKED, IsOpen);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == BUTTON && notify.code == CTL_BTN_NOTIFY_CHECKED)
            FrameBroadcastMessage(UI_MSG_PET_COMMANDER_OPEN, m_is.id);
        else if (notify.childId == BUTTON && notify.code == CTL_BTN_NOTIFY_UNCHECKED)
            FrameBroadcastMessage(UI_MSG_PET_COMMANDER_CLOSE, m_is.id);
    }

private:
    // Pets are counted behind the heroes. 0: it is none of the player's.
    u32 Number() const {
        PetData pet;
        for (u32 cursor = 0, number = CharCliGetHeroCount() + 1; CharCliNextPet(cursor, pet); ++number)
            if (pet.agent == m_is.id)
                return number;
        return 0;
    }
    void Update() { Number() ? ShowCommander(Number(), UI_MSG_PET_COMMANDER_IS_OPEN) : Close(BUTTON); }

public:
    static constexpr UiMessage<CTeamAgent> MESSAGES[] = {
        UI_MSG_PET_ADDED, UI_MSG_PET_REMOVED, UI_MSG_HERO_ACTIVATED, {UI_MSG_HERO_DEACTIVATED, &CTeamAgent::Update},
        {UI_MSG_PET_GET_NUMBER, &CTeamAgent::GetNumber},
        {UI_MSG_PET_COMMANDER_OPENED, &CTeamAgent::OnCommander<true>},
        {UI_MSG_PET_COMMANDER_CLOSED, &CTeamAgent::OnCommander<false>},
    };
};

class CHeroAdd : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        Add(LIST, UiDropListProc);
        Clear();
    }
    // What is open stays as it is, also when the hero chosen before arrives.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_DROP_LIST_NOTIFY_OPENING) {
            Fill();
            m_place = Place();
        }
        if (notify.code != CTL_DROP_LIST_NOTIFY_CHOSEN)
            return;
        const HeroData* hero = CharCliFindHeroData(u32(CtlDropListGetValue(notify.frame)));
        if (hero && !hero->agent)
            CharCliRequestHeroAdd(hero->hero);
        Send(LIST, CTL_DROP_LIST_SELECT, 0);
    }
    void OnGetInsets(FrameRect& insets) override { insets = {BAR_INDENT, 1, 0, 1}; }
    // He comes in above this row, and moves it.
    void OnLayout(const FramePlacedMsg&) override {
        if (const HFrame open = FrameGetChild(Child(LIST), 0))
            FrameMoveTo(open, FrameGetGeometry(open).position + m_place - Place());
        m_place = Place();
    }

private:
    enum : u32 { LIST };

    FramePoint Place() const { return FrameMapPoint(frame, {}, 0); }
    void Clear() {
        constexpr u32 addHero = 50539;
        Send(LIST, CTL_DROP_LIST_CLEAR);
        CtlDropListAddItem(Child(LIST), TextEncodeId(addHero), 0);
        Send(LIST, CTL_DROP_LIST_SELECT, 0);
    }
    void Fill() {
        Clear();
        for (const HeroData* hero : PtUtilGetHeroesByProfession())
            if (!hero->agent)
                (hero->isDisabled ? CtlDropListAddDisabledItem : CtlDropListAddItem)(
                    Child(LIST), PtUtilGetHeroText(*hero), hero->hero);
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(LIST), FILL); }

    FramePoint m_place;                             // on the screen
};

// All members of a party, one on a line.
class CMembersTip : public UiTipObject {
public:
    explicit CMembersTip(const UiTipSource& source) : m_party(source.id) {}

    const char16_t* GetText() override {
        constexpr u32 heroLine = 50540;
        const char16_t* text = nullptr;
        const auto add = [&](const char16_t* line) {
            text = text ? TextConcat(TextConcat(text, TextEncodePlain(u"\n")), line) : line;
        };
        for (const PartyPlayer& player : PyCliGetPlayers(m_party)) {
            const char16_t* name = CharCliGetPlayerName(player.player);      // also of those out of sight
            add(TextEncodeIdArgs(
                PT_TEXT_MEMBER,
                {{TextCoded1, GmFormatAgentProfessionLevel(CharCliGetPlayerAgentId(player.player), true)},
                 {TextCoded2, name ? name : TextEncodeId(UI_TEXT_EMPTY)}}));
            for (const PartyHero& hero : PyCliGetHeroes(m_party))
                if (hero.owner == player.player)
                    add(TextEncodeIdArgs(heroLine, {{TextCoded1, GmFormatAgentProfessionLevel(hero.agent, true)},
                                                    {TextCoded2, CharCliGetAgentName(hero.agent)}}));
        }
        for (const PartyHenchman& henchman : PyCliGetHenchmen(m_party))
            add(PtUtilGetAgentText(henchman.agent));
        return text ? text : TextEncodeId(UI_TEXT_EMPTY);
    }
    void CollectEvents(std::vector<u32>& events) override {
        events.insert(events.end(), std::begin(PT_MEMBERSHIP_EVENTS), std::end(PT_MEMBERSHIP_EVENTS));
    }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg) override {
        return PtUtilIsMembershipEvent(msg.message) && a.Ref<const PartyMsg>().party == m_party;
    }

private:
    u32 m_party;
};

class CPartyEntry : public CUiPage {
public:
    void OnCreate(FrameArg party) override {
        m_is = {HasStyle(PT_ROSTER_INVITATIONS) ? PtSelection::INVITED_BY : PtSelection::INVITED, party.U32()};
        FrameSetPriority(Add(HIGHLIGHT, GmCtlSelectionProc, 0, {}, u"Selection"), -1);
        Add(NAME, GmAgentNameLabelProc, GM_NAME_LABEL_CHARACTER, {}, u"NameProf");
        AddLine(COUNT, nullptr, CTL_TEXT_RIGHT, u"TxtCount");
        Update();
        FollowTarget(AgentViewGetEffectiveTarget());
    }

    void OnMessage(u32 message, FrameArg a, FrameArg) {
        if (message == PT_ENTRY_SET_SELECTION) {
            const bool isSelected = a.Ref<const PtSelection>() == m_is;
            const GrColor* color = isSelected ? &UI_COLOR_CHOSEN : &UI_COLOR_TEXT;
            Send(HIGHLIGHT, SELECTION_SET_SELECTED, isSelected);
            Send(NAME, GM_NAME_LABEL_SET_COLOR, color);
            Send(COUNT, CTL_TEXT_SET_COLOR, color);
        } else if (message == UI_MSG_SELECTION_CHANGED)
            FollowTarget(a.Ref<const SelectionMsg>().effective);
        else if (a.Ref<const PartyMsg>().party == m_is.id)
            Update();
    }
    static constexpr UiMessage<CPartyEntry> MESSAGES[] = {
        PT_ENTRY_SET_SELECTION, UI_MSG_PARTY_HENCHMAN_ADDED, UI_MSG_PARTY_HENCHMAN_REMOVED,
        UI_MSG_PARTY_HENCHMEN_CLEARED, UI_MSG_PARTY_HERO_ADDED, UI_MSG_PARTY_HERO_REMOVED, UI_MSG_PARTY_PLAYER_ADDED,
        UI_MSG_PARTY_PLAYER_REMOVED, UI_MSG_PARTY_EXTRA_MEMBERS, {UI_MSG_SELECTION_CHANGED, &CPartyEntry::OnMessage},
    };

    void OnMouseOver(bool over) override { Send(HIGHLIGHT, SELECTION_SET_HOVER, over); }
    void OnLayout(const FramePlacedMsg& placed) override { VnItemPlaceTooltip(frame, placed); }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button != EvtButtonLeft)
            return;
        const SelectRequestMsg request = {
            press.doubleClick ? SELECT_REQUEST_DOUBLE_CLICK : SELECT_REQUEST_CLICK | SELECT_REQUEST_ONLY, Leader()};
        if (Leader())
            FrameBroadcastMessage(UI_MSG_SELECT_PLAYER_REQUEST, &request);
        FrameNotifyParent(frame, PT_ENTRY_NOTIFY_SELECT, &m_is);
    }

private:
    enum : u32 { NAME, HIGHLIGHT, COUNT };

    u32 Leader() const { return PyCliGetPlayers(m_is.id).empty() ? 0 : PyCliGetPlayers(m_is.id).front().player; }

    void FollowTarget(u32 agent) {
        if (PyCliFindPlayer(m_is.id, AgentViewGetPlayerNumber(agent)))
            FrameNotifyParent(frame, PT_ENTRY_NOTIFY_SELECT, &m_is);
    }

    void Update() {
        constexpr u32 count = 1221;
        const u32 size = PtUtilGetPartySize(m_is.id);
        Send(NAME, GM_NAME_LABEL_SET_PLAYER, Leader());
        CtlTextSetText(Child(COUNT), TextEncodeIdArgs(count, {{TextNum1, size}}));
        Show(COUNT, size > 1);
        size > 1 ? UiTipSetObject(frame, {UiTipMake<CMembersTip>, m_is.id}) : FrameClearTooltip(frame);
        FrameApplyForm(frame, size > 1 ? u"PartyEntry" : u"PartyEntry-NoCount");
    }

    PtSelection m_is;
};

}  // namespace

intptr_t PtPlayerProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPlayer>(msg, a, b); }
intptr_t PtHeroProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHero>(msg, a, b); }
intptr_t PtHenchmanProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHenchman>(msg, a, b); }
intptr_t PtTeamAgentProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTeamAgent>(msg, a, b); }
intptr_t PtPartyEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPartyEntry>(msg, a, b); }
intptr_t PtHeroAddProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHeroAdd>(msg, a, b); }

#include "Game/Client/PyCli.h"

#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCliContext.h"
#include "Game/Client/PyCliServer.h"
#include "Game/Const/ConstHero.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/PyMsg.h"

namespace {

constexpr size_t LONGEST_LIST = 256, MOST_PARTIES = 4096;

PyCliContext& Context() { return PyCliContext::Get(); }

Party* FindParty(u32 party) { return ClientFind(Context().parties, party ? party : Context().ownParty); }

const Party& PartyOf(u32 party) {
    static const Party unknown;
    const Party* found = FindParty(party);
    return found ? *found : unknown;
}

// For a message about a party that must be known.
Party* Named(const char* operation, u32 party) {
    Party* found = FindParty(party);
    if (!found)
        GameMsgRefuse(operation, party, "No such party");
    return found;
}

// As events name it.
PartyMsg About(u32 party) { return {party == Context().ownParty ? PARTY_OWN : party}; }

template <typename List, typename Field>
auto* Find(List& list, u32 key, Field field) {
    const auto found = std::ranges::find(list, key, field);
    return found == list.end() ? nullptr : &*found;
}

template <typename T, typename Field>
bool Add(const char* operation, std::vector<T>& list, const T& member, Field field) {
    const u32 key = std::invoke(field, member);
    if (key && !Find(list, key, field) && list.size() < LONGEST_LIST)
        return list.push_back(member), true;
    GameMsgRefuse(operation, key, "No place in the list");
    return false;
}

template <typename T, typename Field>
bool Remove(const char* operation, std::vector<T>& list, u32 key, Field field) {
    if (std::erase_if(list, [&](const T& member) { return std::invoke(field, member) == key; }))
        return true;
    GameMsgRefuse(operation, key, "Not in the list");
    return false;
}

// Figures of the own party are marked in the world.
template <typename Msg>
void TellMembership(u32 event, const Msg& msg) {
    if (msg.party == PARTY_OWN)
        AgentViewRefreshAllPartyFlags();
    NotifyWindows(event, msg);
}

void SetPlayerFlag(const char* operation, u32 party, u32 player, u32 flag, bool on, u32 event) {
    Party* record = FindParty(party);
    PartyPlayer* member = record ? Find(record->players, player, &PartyPlayer::player) : nullptr;
    if (!member)
        return GameMsgRefuse(operation, player, "Not in the party");
    member->flags = on ? member->flags | flag : member->flags & ~flag;
    NotifyWindows(event, PartyMemberMsg{About(party), player});
}

bool IsText(const char* operation, const char16_t* coded) {
    if (*coded && TextIsValidCoded(coded))
        return true;
    GameMsgRefuse(operation, 0, "Invalid coded string");
    return false;
}

void Refuse(u32 code, bool byServer = false) { NotifyWindows(UI_MSG_PARTY_REFUSED, PartyRefusedMsg{code, byServer}); }

// True: the request is to be sent, and is the one that is under way.
bool BeginRequest(bool isPossible) {
    PyCliContext& context = Context();
    if (!context.asked.IsPending() && isPossible && context.isLeader) {
        context.asked.Request(true);
        return true;
    }
    Refuse(context.asked.IsPending() ? PARTY_BUSY : !isPossible ? PARTY_NOT_NOW : PARTY_NOT_LEADER);
    return false;
}

void Answered(bool PyCliContext::*state, bool value, u32 event) {
    Context().asked.Reset();
    NotifyWindows(event, Context().*state = value);
}

void TellChoices() {
    const PyCliContext::Choices& choices = *Context().choices;
    NotifyWindows(UI_MSG_PARTY_ENTRY_CHOICES, PartyEntryChoices{choices.maps, choices.options});
}

template <typename Message, typename Argument>
void SendAsLeader(const Message& send, Argument argument) {
    if (Context().isLeader)
        send(argument);
}

}  // namespace

// Queries

u32 PyCliGetOwnPartyId() { return Context().ownParty; }
std::span<const PartyPlayer> PyCliGetPlayers(u32 party) { return PartyOf(party).players; }
std::span<const PartyHenchman> PyCliGetHenchmen(u32 party) { return PartyOf(party).henchmen; }
std::span<const PartyHero> PyCliGetHeroes(u32 party) { return PartyOf(party).heroes; }
std::span<const u32> PyCliGetPartyAgents(u32 party) { return PartyOf(party).agents; }
u32 PyCliGetExtraMemberCount(u32 party) { return PartyOf(party).extraMembers; }

const PartyPlayer* PyCliFindPlayer(u32 party, u32 player) {
    return Find(PartyOf(party).players, player, &PartyPlayer::player);
}
const PartyPlayer* PyCliFindMemberByAgent(u32 party, u32 agent) {
    const auto agentOf = [](const PartyPlayer& member) { return CharCliGetPlayerAgentId(member.player); };
    return agent ? Find(PartyOf(party).players, agent, agentOf) : nullptr;
}
const PartyHenchman* PyCliFindHenchman(u32 party, u32 agent) {
    return Find(PartyOf(party).henchmen, agent, &PartyHenchman::agent);
}
const PartyHero* PyCliFindHero(u32 party, u32 agent) { return Find(PartyOf(party).heroes, agent, &PartyHero::agent); }

bool PyCliHasMember(u32 agent, u32 player) {
    return player ? PyCliFindPlayer(PARTY_OWN, player) != nullptr
                  : PyCliFindHenchman(PARTY_OWN, agent) || PyCliFindHero(PARTY_OWN, agent);
}

bool PyCliGetPlayerFlag2(u32 party, u32 player) {
    const PartyPlayer* member = PyCliFindPlayer(party, player);
    const bool isReady = member && member->flags & PARTY_PLAYER_READY;
    return member && player == MsCliGetPlayerNumber() ? Context().ready.ValueOr(isReady) : isReady;
}

std::span<const PartyTargetCall> PyCliGetTargetCalls() { return Context().calls; }
std::span<const u32> PyCliGetInvitingParties() { return Context().inviting; }
std::span<const u32> PyCliGetInvitedParties() { return Context().invited; }

bool PyCliIsPlayerInInvitedParty(u32 player) {
    return std::ranges::any_of(Context().invited, [=](u32 party) { return PyCliFindPlayer(party, player); });
}

bool PyCliIsLeader() { return Context().isLeader; }
bool PyCliGetPartyMode() { return Context().pendingMode.ValueOr(Context().mode); }
bool PyCliIsBattleEntered() { return Context().isBattleEntered; }
bool PyCliStateHasFlag100() { return Context().hasObservedParties; }
bool PyCliIsEntryPending() { return Context().isEntryPending; }
bool PyCliIsPartyLocked() { return Context().locks > 0; }

const MapParty* PyCliFindParty(u32 id) { return ClientFind(Context().mapParties, id); }
const MapParty* PyCliNextMapParty(u32& cursor) { return ClientNext(Context().mapParties, cursor); }

// Requests

void PyCliAcceptInvite(u32 party) { SendAsLeader(PyMsgSendAccept, party); }
void PyCliCancelInvite(u32 party) { SendAsLeader(PyMsgSendCancelInvitation, party); }
void PyCliDeclineInvite(u32 party) { SendAsLeader(PyMsgSendDecline, party); }
void PyCliAddHenchman(u32 agent) { SendAsLeader(PyMsgSendAddHenchman, agent); }
void PyCliInvitePlayer(u32 player) { SendAsLeader(PyMsgSendInvite, player); }
void PyCliInviteByName(const char16_t* name) { SendAsLeader(PyMsgSendInviteByName, name); }
void PyCliKickHenchman(u32 agent) { SendAsLeader(PyMsgSendRemoveHenchman, agent); }
void PyCliKickPlayer(u32 player) { SendAsLeader(PyMsgSendRemovePlayer, player); }
void PyCliTellReady() { NotifyWindows(UI_MSG_PARTY_PLAYER_READY, PartyMemberMsg{{PARTY_OWN}, MsCliGetPlayerNumber()}); }
void PyCliRequestPlayerFlag2(bool on) {
    PyMsgSendReady(on);
    Context().ready.Request(on);
    PyCliTellReady();
}

void PyCliLeaveParty() {
    const Party& own = PartyOf(PARTY_OWN);
    if (own.players.size() + own.heroes.size() + own.henchmen.size() > 1)
        PyMsgSendLeave();
}

void PyCliSetPartyMode(bool on) {
    PyMsgSendMode(on);
    Context().pendingMode.Request(on);
    NotifyWindows(UI_MSG_PARTY_MODE, Context().mode = on);      // which needs no answer
}

void PyCliRequestMapEntry(u32 map, u32 value, u32 mode) {
    if (BeginRequest(!Context().isEntryPending))
        PyMsgSendEnterMap(map, value, mode);
}
void PyCliRequestCurrentMapEntry(u32 mode) { PyCliRequestMapEntry(MAP_NONE, 0, mode); }

void PyCliCancelEntry() {
    if (Context().asked.IsPending())
        return Refuse(PARTY_NOT_NOW);
    Context().asked.Request(true);
    PyMsgSendCancelEnter();
}

void PyCliRequestEntryChoices() { Context().choices ? TellChoices() : PyMsgSendListMaps(); }

void PyCliRequestRedirect() {
    PyCliContext& context = Context();
    if (!context.isLeader || !context.canRedirect || context.choices || context.asked.IsPending() ||
        context.isEntryPending)
        return;
    context.asked.Request(true);
    PyMsgSendGoToDistrict();
}

void PyCliPartyBattleEnter() {
    if (BeginRequest(!Context().isBattleEntered))
        PyMsgSendEnterBattle();
}

void PyCliPartyBattleCancel() {
    if (BeginRequest(Context().isBattleEntered))
        PyMsgSendLeaveQueue();
}

void PyCliPartyBattleJoin(u32 mapParty, const char16_t* text) {
    if (BeginRequest(Context().isBattleEntered && PyCliFindParty(mapParty)))
        PyMsgSendChallenge(mapParty, text);
}

void PyCliSendBattleRequest(u32 battleKey) {
    for (const auto& [id, party] : Context().mapParties)
        if (party.battleKey == battleKey)
            return PyCliPartyBattleJoin(id, u"");
    Refuse(PARTY_NOT_NOW);
}

void PyCliTravelDistrict(std::span<const u8, 16> district, bool flag) {
    u8 bytes[16];
    std::ranges::copy(district, bytes);
    PyMsgSendTravelToGuild(bytes, flag);
}
void PyCliTravelMap(u32 map, u32 region, u32 district, u32 language, bool flag) {
    PyMsgSendTravel(map, region, district, language, flag);
}
void PyCliTravelBack(bool flag) { PyMsgSendTravelBack(flag); }

// The other clients

void PyCliPartyAddAgent(u32 party, u32 agent) {
    Party* record = FindParty(party);
    if (record && !Find(record->agents, agent, std::identity()) &&
        Add(__func__, record->agents, agent, std::identity()))
        TellMembership(UI_MSG_PARTY_AGENT_ADDED, PartyMemberMsg{About(party), agent});
}

void PyCliPartyRemoveAgent(u32 party, u32 agent) {
    if (Party* record = FindParty(party); record && std::erase(record->agents, agent))
        TellMembership(UI_MSG_PARTY_AGENT_REMOVED, PartyMemberMsg{About(party), agent});
}

void PyCliSetPartyValue(u32 player, u32 target) {
    Party* own = FindParty(PARTY_OWN);
    PartyPlayer* caller = own ? Find(own->players, player, &PartyPlayer::player) : nullptr;
    if (!caller)
        return GameMsgRefuse(__func__, player, "Not in the party");
    caller->calledTarget = target;
    auto& calls = Context().calls;
    std::erase_if(calls, [=](const PartyTargetCall& call) { return call.player == player || call.target == target; });
    if (target)
        calls.insert(calls.begin(), {player, target});
    NotifyWindows(UI_MSG_PARTY_MEMBER_TARGET, PartyTargetCall{player, target});
}

void PyCliReset() { Context() = {}; }

// The server: parties and their members

void PyCliOnMsg467(u32 party) {
    auto& parties = Context().parties;
    if (!party || (parties.size() == MOST_PARTIES && !parties.contains(party)))
        return GameMsgRefuse(__func__, party, "No place for the party");
    parties[party] = {};
    if (party == Context().ownParty)
        PyCliOnMsg435(party, Context().isLeader);
}

void PyCliOnMsg468(u32 party) {
    PyCliContext& context = Context();
    if (!context.parties.erase(party))
        return GameMsgRefuse(__func__, party, "No such party");
    if (Find(context.inviting, party, std::identity()))
        PyCliOnInvitedByEnded(party);
    if (Find(context.invited, party, std::identity()))
        PyCliOnInvitedEnded(party);
    if (party == context.ownParty)
        PyCliOnMsg435(0, false);
}

void PyCliOnMsg435(u32 party, u32 isLeader) {
    PyCliContext& context = Context();
    context.ownParty = party;
    context.calls.clear();
    const bool wasLeader = std::exchange(context.isLeader, isLeader != 0);
    AgentViewRefreshAllPartyFlags();
    NotifyWindows(UI_MSG_PARTY_SET);
    if (wasLeader != context.isLeader)
        NotifyWindows(UI_MSG_PARTY_LEADER);
}

void PyCliOnMsg447(u32 isLeader) {
    Context().isLeader = isLeader;
    NotifyWindows(UI_MSG_PARTY_LEADER);
}

void PyCliOnMsg448(u32 party, u32 agent, const char16_t* name, u32 profession, u32 level) {
    PartyHenchman henchman = {agent, {}, profession, level};
    StrCopyW(henchman.name, name, std::size(henchman.name));
    if (Party* record = Named(__func__, party);
        record && Add(__func__, record->henchmen, henchman, &PartyHenchman::agent))
        TellMembership(UI_MSG_PARTY_HENCHMAN_ADDED, PartyMemberMsg{About(party), agent});
}

void PyCliOnMsg449(u32 party, u32 agent) {
    if (Party* record = Named(__func__, party);
        record && Remove(__func__, record->henchmen, agent, &PartyHenchman::agent))
        TellMembership(UI_MSG_PARTY_HENCHMAN_REMOVED, PartyMemberMsg{About(party), agent});
}

void PyCliOnMsg450(u32 party) {
    if (Party* record = Named(__func__, party)) {
        record->henchmen.clear();
        TellMembership(UI_MSG_PARTY_HENCHMEN_CLEARED, About(party));
    }
}

void PyCliOnMsg451(u32 party, u32 owner, u32 agent, u32 hero, u32 level) {
    Party* record = Named(__func__, party);
    if (!record)
        return;
    const PartyHero member = {agent, owner, hero, level};
    PartyHero* known = Find(record->heroes, agent, &PartyHero::agent);
    if (hero >= HERO_COUNT || (known && (known->owner != owner || known->hero != hero)))
        return GameMsgRefuse(__func__, hero, "No such hero");
    if (known)
        *known = member;
    else if (!Add(__func__, record->heroes, member, &PartyHero::agent))
        return;
    TellMembership(UI_MSG_PARTY_HERO_ADDED, PartyHeroMsg{About(party), member});
}

void PyCliOnMsg452(u32 party, u32, u32 agent) {
    const PartyHero* known = PyCliFindHero(party, agent);
    if (!known)
        return GameMsgRefuse(__func__, agent, "Not in the party");
    const PartyHeroMsg gone = {About(party), *known};
    Remove(__func__, FindParty(party)->heroes, agent, &PartyHero::agent);
    TellMembership(UI_MSG_PARTY_HERO_REMOVED, gone);
}

void PyCliOnMsg460(u32 party, u32 player, u32 flags) {
    if (Party* record = Named(__func__, party);
        record && Add(__func__, record->players, {player, 0, flags}, &PartyPlayer::player))
        TellMembership(UI_MSG_PARTY_PLAYER_ADDED, PartyMemberMsg{About(party), player});
}

void PyCliOnMsg461(u32 party, u32 player) {
    Party* record = Named(__func__, party);
    if (!record || !Remove(__func__, record->players, player, &PartyPlayer::player))
        return;
    if (About(party).party == PARTY_OWN)
        std::erase_if(Context().calls, [=](const PartyTargetCall& call) { return call.player == player; });
    TellMembership(UI_MSG_PARTY_PLAYER_REMOVED, PartyMemberMsg{About(party), player});
}

void PyCliOnMsg462(u32 party, u32 player) {
    SetPlayerFlag(__func__, party, player, PARTY_PLAYER_LIVE, true, UI_MSG_PARTY_PLAYER_LIVE);
}
void PyCliOnMsg463(u32 party, u32 player) {
    SetPlayerFlag(__func__, party, player, PARTY_PLAYER_LIVE, false, UI_MSG_PARTY_PLAYER_NOT_LIVE);
}
void PyCliOnMsg466(u32 party, u32 player, u32 isReady) {
    if (player == MsCliGetPlayerNumber())
        Context().ready.OnAnswer();
    SetPlayerFlag(__func__, party, player, PARTY_PLAYER_READY, isReady, UI_MSG_PARTY_PLAYER_READY);
}

void PyCliOnMsg475(u32 party, u32 count) {
    if (Party* record = Named(__func__, party)) {
        record->extraMembers = count;
        NotifyWindows(UI_MSG_PARTY_EXTRA_MEMBERS, About(party));
    }
}

void PyCliOnMsg459(u32 mode) {
    const bool before = PyCliGetPartyMode();
    Context().mode = mode != 0;
    Context().pendingMode.OnAnswer();
    if (PyCliGetPartyMode() != before)
        NotifyWindows(UI_MSG_PARTY_MODE, !before);
}

void PyCliOnMsg471(u32 change) {
    const bool wasLocked = PyCliIsPartyLocked();
    Context().locks = u32(std::clamp<s64>(s64(Context().locks) + s8(change), 0, ~0u));
    if (wasLocked != PyCliIsPartyLocked())
        NotifyWindows(UI_MSG_PARTY_LOCK_CHANGED, !wasLocked);
}

void PyCliOnMsg473() {
    Context().hasObservedParties = true;
    NotifyWindows(UI_MSG_PARTY_OBSERVED);
}

// The server: invitations

void PyCliOnInvitedBy(u32 party) {
    if (Add(__func__, Context().inviting, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITED_BY, PartyMsg{party});
}
void PyCliOnInvited(u32 party) {
    if (Add(__func__, Context().invited, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITED, PartyMsg{party});
}
void PyCliOnInvitedByEnded(u32 party) {
    if (Remove(__func__, Context().inviting, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITATION_ENDED, PartyInvitationMsg{{party}, true});
}
void PyCliOnInvitedEnded(u32 party) {
    if (Remove(__func__, Context().invited, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITATION_ENDED, PartyInvitationMsg{{party}, false});
}

// The server: battles, entries and travel

void PyCliOnMapParty(u32 id, u32 battleType, const char16_t* text, u32 number, u32 battleKey, u32 tournament) {
    MapParty& party = Context().mapParties[id];
    party = {id, battleType, {}, number, battleKey, tournament};
    StrCopyW(party.text, text, std::size(party.text));
    if (!Context().isListingMapParties)
        NotifyWindows(UI_MSG_MAP_PARTIES_CHANGED);
}

void PyCliOnMsg437() {
    Context().mapParties.clear();
    Context().isListingMapParties = true;
}
void PyCliOnMsg439() {
    Context().isListingMapParties = false;
    NotifyWindows(UI_MSG_MAP_PARTIES_CHANGED);
}

void PyCliOnMsg440(u32 id) {
    if (!Context().mapParties.erase(id))
        return GameMsgRefuse(__func__, id, "No such party");
    NotifyWindows(UI_MSG_MAP_PARTIES_CHANGED);
}

void PyCliOnMsg441(u32) { Answered(&PyCliContext::isBattleEntered, true, UI_MSG_PARTY_BATTLE); }
void PyCliOnMsg442() { Answered(&PyCliContext::isBattleEntered, false, UI_MSG_PARTY_BATTLE); }
void PyCliOnMsg443() { Answered(&PyCliContext::isEntryPending, false, UI_MSG_PARTY_ENTRY_PENDING); }
void PyCliOnMsg446(u32) { Answered(&PyCliContext::isEntryPending, true, UI_MSG_PARTY_ENTRY_PENDING); }

void PyCliOnMsg444(u32 word, u32 reason, const char16_t* text) {
    Context().asked.Reset();
    if (IsText(__func__, text))
        NotifyWindows(UI_MSG_PARTY_ENTRY_QUESTION, PartyQuestionMsg{word, reason, text});
    else
        Refuse(PARTY_NOT_NOW, true);
}

void PyCliOnMsg445(u32 code) {
    Context().asked.Reset();
    PyCliSearchOnRefusal(code);
    Refuse(code, true);
}

void PyCliOnMsg470() {
    Context().canRedirect = true;
    NotifyWindows(UI_MSG_PARTY_REDIRECT);
}

void PyCliOnMsg472(std::span<const u16> maps, const MsgRowList<u32, u32, u32>& options) {
    PyCliContext::Choices choices;
    std::ranges::copy_if(maps, std::back_inserter(choices.maps), [](u32 map) { return map < MAP_COUNT; });
    for (const auto [value, name, description] : options)
        if (name <= TextIdNone && description <= TextIdNone)
            choices.options.push_back({value, name, description});
    if (choices.maps.empty() || choices.options.empty()) {
        GameMsgRefuse(__func__, 0, "Nothing to choose from");
        return Refuse(PARTY_NOT_NOW, true);
    }
    Context().choices = std::move(choices);
    TellChoices();
}

void PyCliOnMsg474(u32 flag, u32 seconds, const char16_t* text) {
    if (!*text || IsText(__func__, text))
        NotifyWindows(UI_MSG_PARTY_STATUS, PartyStatusMsg{text, flag != 0, seconds});
}

void PyCliOnMsg413(const char16_t* text) {
    if (IsText(__func__, text))
        NotifyWindows(UI_MSG_SHOW_TEXT, text);
}

void PyCliOnMsg485(const char16_t* text) {
    if (IsText(__func__, text))
        NotifyWindows(UI_MSG_ASK_RETRY, text);
}

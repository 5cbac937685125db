#include "Game/Client/PyCli.h"

#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCliContext.h"
#include "Game/Client/PyCliServer.h"
#include "Game/Const/ConstHero.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/PyMsg.h"

namespace {

constexpr size_t MAX_LIST_SIZE = 256, MAX_PARTIES = 4096;

PyCliContext& Context() { return PyCliContext::Get(); }

Party* FindParty(u32 party) { return ClientFind(Context().parties, party ? party : Context().ownParty); }

const Party& GetPartyOrEmpty(u32 party) {
    static const Party empty;
    const Party* found = FindParty(party);
    return found ? *found : empty;
}

// Finds the party that a message is about. If there is none, logs an error and returns null.
Party* FindPartyOrRefuse(const char* operation, u32 party) {
    Party* found = FindParty(party);
    if (!found)
        GameMsgRefuse(operation, party, "No such party");
    return found;
}

// Events use PARTY_OWN for the player's party.
PartyMsg ToPartyMsg(u32 party) { return {party == Context().ownParty ? PARTY_OWN : party}; }

template <typename List, typename Field>
auto* Find(List& list, u32 key, Field field) {
    const auto found = std::ranges::find(list, key, field);
    return found == list.end() ? nullptr : &*found;
}

bool Contains(const std::vector<u32>& list, u32 value) { return std::ranges::count(list, value); }

// Logs an error and returns false if `member` can't be added.
template <typename T, typename Field>
bool Add(const char* operation, std::vector<T>& list, const T& member, Field field) {
    const u32 key = std::invoke(field, member);
    if (key && !Find(list, key, field) && list.size() < MAX_LIST_SIZE)
        return list.push_back(member), true;
    GameMsgRefuse(operation, key, "Invalid, already in the list, or the list is full");
    return false;
}

// Logs an error and returns false if there is no member with this key.
template <typename T, typename Field>
bool Remove(const char* operation, std::vector<T>& list, u32 key, Field field) {
    if (std::erase_if(list, [&](const T& member) { return std::invoke(field, member) == key; }))
        return true;
    GameMsgRefuse(operation, key, "Not in the list");
    return false;
}

// Notifies the windows. If the player's party has changed, also updates its members' markers in the world.
template <typename Msg>
void NotifyMembershipChange(FrameEvent<Msg> event, const Msg& msg) {
    if (msg.party == PARTY_OWN)
        AgentViewRefreshAllPartyFlags();
    NotifyWindows(event, msg);
}

void SetPlayerFlag(const char* operation, u32 party, u32 player, u32 flag, bool isSet,
                   FrameEvent<PartyMemberMsg> event) {
    Party* record = FindParty(party);
    PartyPlayer* member = record ? Find(record->players, player, &PartyPlayer::player) : nullptr;
    if (!member)
        return GameMsgRefuse(operation, player, "Not in the party");
    member->flags = isSet ? member->flags | flag : member->flags & ~flag;
    NotifyWindows(event, PartyMemberMsg{ToPartyMsg(party), player});
}

// Logs an error and returns false if the text is empty or invalid.
bool CheckText(const char* operation, const char16_t* encoded) {
    if (*encoded && TextIsValidCoded(encoded))
        return true;
    GameMsgRefuse(operation, 0, "Invalid encoded string");
    return false;
}

void NotifyRefusal(u32 code, bool isFromServer = false) {
    NotifyWindows(UI_MSG_PARTY_REFUSED, PartyRefusedMsg{code, isFromServer});
}

// While a request is pending, windows disable the buttons for all requests of this type.
void BeginRequest() {
    Context().pendingRequest.Request(true);
    NotifyWindows(UI_MSG_PARTY_REQUEST, true);
}
void EndRequest() {
    if (!Context().pendingRequest.IsPending())
        return;
    Context().pendingRequest.Reset();
    NotifyWindows(UI_MSG_PARTY_REQUEST, false);
}

// If the request can be sent, marks it as pending and returns true. Otherwise notifies the windows of the reason.
bool BeginRequestIf(bool isPossible) {
    u32 refusal = 0;
    if (PyCliIsRequestPending())
        refusal = PARTY_BUSY;
    else if (!isPossible)
        refusal = PARTY_NOT_NOW;
    else if (!PyCliIsLeader())
        refusal = PARTY_NOT_LEADER;
    if (refusal) {
        NotifyRefusal(refusal);
        return false;
    }
    BeginRequest();
    return true;
}

// The server has changed this state, which also answers the pending request.
void SetAnsweredState(bool PyCliContext::*state, bool value, FrameEvent<bool> event) {
    Context().*state = value;
    EndRequest();
    NotifyWindows(event, value);
}

void NotifyEntryChoices() {
    const PyCliContext::EntryChoices& entryChoices = *Context().entryChoices;
    NotifyWindows(UI_MSG_PARTY_ENTRY_CHOICES, PartyEntryChoices{entryChoices.maps, entryChoices.options});
}

void SetOwnParty(u32 party, bool isLeader) {
    PyCliContext& context = Context();
    context.ownParty = party;
    context.targetCalls.clear();
    const bool wasLeader = std::exchange(context.isLeader, isLeader);
    AgentViewRefreshAllPartyFlags();
    NotifyWindows(UI_MSG_PARTY_SET);
    if (wasLeader != context.isLeader)
        NotifyWindows(UI_MSG_PARTY_LEADER);
}

template <typename Message, typename Argument>
void SendIfLeader(const Message& send, Argument argument) {
    if (Context().isLeader)
        send(argument);
}

}  // namespace

// Queries

u32 PyCliGetOwnPartyId() { return Context().ownParty; }
std::span<const PartyPlayer> PyCliGetPlayers(u32 party) { return GetPartyOrEmpty(party).players; }
std::span<const PartyHenchman> PyCliGetHenchmen(u32 party) { return GetPartyOrEmpty(party).henchmen; }
std::span<const PartyHero> PyCliGetHeroes(u32 party) { return GetPartyOrEmpty(party).heroes; }
std::span<const u32> PyCliGetPartyAgents(u32 party) { return GetPartyOrEmpty(party).agents; }
u32 PyCliGetExtraMemberCount(u32 party) { return GetPartyOrEmpty(party).extraMembers; }

const PartyPlayer* PyCliFindPlayer(u32 party, u32 player) {
    return Find(GetPartyOrEmpty(party).players, player, &PartyPlayer::player);
}
const PartyPlayer* PyCliFindMemberByAgent(u32 party, u32 agent) {
    const auto getAgent = [](const PartyPlayer& member) { return CharCliGetPlayerAgentId(member.player); };
    return agent ? Find(GetPartyOrEmpty(party).players, agent, getAgent) : nullptr;
}
const PartyHenchman* PyCliFindHenchman(u32 party, u32 agent) {
    return Find(GetPartyOrEmpty(party).henchmen, agent, &PartyHenchman::agent);
}
const PartyHero* PyCliFindHero(u32 party, u32 agent) {
    return Find(GetPartyOrEmpty(party).heroes, agent, &PartyHero::agent);
}

bool PyCliHasMember(u32 agent, u32 player) {
    return player ? PyCliFindPlayer(PARTY_OWN, player) != nullptr
                  : PyCliFindHenchman(PARTY_OWN, agent) || PyCliFindHero(PARTY_OWN, agent);
}

bool PyCliGetPlayerFlag2(u32 party, u32 player) {
    const PartyPlayer* member = PyCliFindPlayer(party, player);
    const bool isReady = member && member->flags & PARTY_PLAYER_READY;
    return member && player == MsCliGetPlayerNumber() ? Context().pendingReady.ValueOr(isReady) : isReady;
}

std::span<const PartyTargetCall> PyCliGetTargetCalls() { return Context().targetCalls; }
std::span<const u32> PyCliGetInvitingParties() { return Context().invitingParties; }
std::span<const u32> PyCliGetInvitedParties() { return Context().invitedParties; }

bool PyCliIsPlayerInInvitedParty(u32 player) {
    return std::ranges::any_of(Context().invitedParties, [=](u32 party) { return PyCliFindPlayer(party, player); });
}

bool PyCliIsLeader() { return Context().isLeader; }
bool PyCliGetPartyMode() { return Context().pendingHardMode.ValueOr(Context().isHardMode); }
bool PyCliIsBattleEntered() { return Context().isBattleEntered; }
bool PyCliStateHasFlag100() { return Context().hasObservedParties; }
bool PyCliIsEntryPending() { return Context().isEntryPending; }
bool PyCliIsRequestPending() { return Context().pendingRequest.IsPending(); }
bool PyCliIsPartyLocked() { return Context().lockCount > 0; }

const MapParty* PyCliFindParty(u32 id) { return ClientFind(Context().mapParties, id); }
const MapParty* PyCliNextMapParty(u32& cursor) { return ClientNext(Context().mapParties, cursor); }

// Requests

void PyCliAcceptInvite(u32 party) { SendIfLeader(PyMsgSendAccept, party); }
void PyCliCancelInvite(u32 party) { SendIfLeader(PyMsgSendCancelInvitation, party); }
void PyCliDeclineInvite(u32 party) { SendIfLeader(PyMsgSendDecline, party); }
void PyCliAddHenchman(u32 agent) { SendIfLeader(PyMsgSendAddHenchman, agent); }
void PyCliInvitePlayer(u32 player) { SendIfLeader(PyMsgSendInvite, player); }
void PyCliInviteByName(const char16_t* name) { SendIfLeader(PyMsgSendInviteByName, name); }
void PyCliKickHenchman(u32 agent) { SendIfLeader(PyMsgSendRemoveHenchman, agent); }
void PyCliKickPlayer(u32 player) { SendIfLeader(PyMsgSendRemovePlayer, player); }
void PyCliNotifyReady() {
    NotifyWindows(UI_MSG_PARTY_PLAYER_READY, PartyMemberMsg{{PARTY_OWN}, MsCliGetPlayerNumber()});
}
void PyCliRequestPlayerFlag2(bool isReady) {
    PyMsgSendReady(isReady);
    Context().pendingReady.Request(isReady);
    PyCliNotifyReady();
}

void PyCliLeaveParty() {
    const Party& ownParty = GetPartyOrEmpty(PARTY_OWN);
    if (ownParty.players.size() + ownParty.heroes.size() + ownParty.henchmen.size() > 1)
        PyMsgSendLeave();
}

void PyCliSetPartyMode(bool isOn) {
    PyMsgSendMode(isOn);
    Context().pendingHardMode.Request(isOn);
    Context().isHardMode = isOn;                    // stays so if the server doesn't answer
    NotifyWindows(UI_MSG_PARTY_MODE, isOn);
}

void PyCliRequestMapEntry(u32 map, u32 value, u32 mode) {
    if (BeginRequestIf(!Context().isEntryPending))
        PyMsgSendEnterMap(map, value, mode);
}
void PyCliRequestCurrentMapEntry(u32 mode) { PyCliRequestMapEntry(MAP_NONE, 0, mode); }

void PyCliCancelEntry() {
    if (PyCliIsRequestPending())
        return NotifyRefusal(PARTY_NOT_NOW);
    BeginRequest();
    PyMsgSendCancelEnter();
}

void PyCliRequestEntryChoices() {
    if (Context().entryChoices)
        return NotifyEntryChoices();
    BeginRequest();
    PyMsgSendListMaps();
}

void PyCliRequestRedirect() {
    const PyCliContext& context = Context();
    if (!context.isLeader || !context.canRedirect || context.entryChoices || PyCliIsRequestPending() ||
        context.isEntryPending)
        return;
    BeginRequest();
    PyMsgSendGoToDistrict();
}

void PyCliPartyBattleEnter() {
    if (BeginRequestIf(!Context().isBattleEntered))
        PyMsgSendEnterBattle();
}

void PyCliPartyBattleCancel() {
    if (BeginRequestIf(Context().isBattleEntered))
        PyMsgSendLeaveQueue();
}

void PyCliPartyBattleJoin(u32 mapParty, const char16_t* text) {
    if (BeginRequestIf(Context().isBattleEntered && PyCliFindParty(mapParty)))
        PyMsgSendChallenge(mapParty, text);
}

void PyCliSendBattleRequest(u32 battleKey) {
    for (const auto& [id, party] : Context().mapParties)
        if (party.battleKey == battleKey)
            return PyCliPartyBattleJoin(id, u"");
    NotifyRefusal(PARTY_NOT_NOW);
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

// For other clients

void PyCliPartyAddAgent(u32 party, u32 agent) {
    Party* record = FindParty(party);
    if (!record || Contains(record->agents, agent))
        return;
    if (Add(__func__, record->agents, agent, std::identity()))
        NotifyMembershipChange(UI_MSG_PARTY_AGENT_ADDED, PartyMemberMsg{ToPartyMsg(party), agent});
}

void PyCliPartyRemoveAgent(u32 party, u32 agent) {
    Party* record = FindParty(party);
    if (record && std::erase(record->agents, agent))
        NotifyMembershipChange(UI_MSG_PARTY_AGENT_REMOVED, PartyMemberMsg{ToPartyMsg(party), agent});
}

// Stores the target that a player in the party has called. 0 means that the player has cancelled the call.
void PyCliSetPartyValue(u32 player, u32 target) {
    Party* ownParty = FindParty(PARTY_OWN);
    PartyPlayer* caller = ownParty ? Find(ownParty->players, player, &PartyPlayer::player) : nullptr;
    if (!caller)
        return GameMsgRefuse(__func__, player, "Not in the party");
    caller->calledTarget = target;
    // Replaces the player's previous call, and earlier calls of the same target by other players.
    auto& calls = Context().targetCalls;
    std::erase_if(calls, [=](const PartyTargetCall& call) { return call.player == player || call.target == target; });
    if (target)
        calls.insert(calls.begin(), {player, target});
    NotifyWindows(UI_MSG_PARTY_MEMBER_TARGET, PartyTargetCall{player, target});
}

void PyCliReset() { Context() = {}; }

// Messages from the server: parties and their members

// Called when a party is formed.
void PyCliOnMsg467(u32 party) {
    auto& parties = Context().parties;
    if (!party || (parties.size() == MAX_PARTIES && !parties.contains(party)))
        return GameMsgRefuse(__func__, party, "Invalid id, or too many parties");
    parties[party] = {};
    if (party == Context().ownParty)
        SetOwnParty(party, Context().isLeader);
}

// Called when a party is dissolved.
void PyCliOnMsg468(u32 party) {
    PyCliContext& context = Context();
    if (!context.parties.erase(party))
        return GameMsgRefuse(__func__, party, "No such party");
    if (Contains(context.invitingParties, party))
        PyCliOnInvitedByEnded(party);
    if (Contains(context.invitedParties, party))
        PyCliOnInvitedEnded(party);
    if (party == context.ownParty)
        SetOwnParty(0, false);
}

// Receives which party the player is in.
void PyCliOnMsg435(u32 party, u32 isLeader) { SetOwnParty(party, isLeader != 0); }

// Receives whether the player leads the party.
void PyCliOnMsg447(u32 isLeader) {
    Context().isLeader = isLeader;
    NotifyWindows(UI_MSG_PARTY_LEADER);
}

// Called when a henchman joins a party.
void PyCliOnMsg448(u32 party, u32 agent, const char16_t* name, u32 profession, u32 level) {
    PartyHenchman henchman = {agent, {}, profession, level};
    StrCopyW(henchman.name, name, std::size(henchman.name));
    Party* record = FindPartyOrRefuse(__func__, party);
    if (record && Add(__func__, record->henchmen, henchman, &PartyHenchman::agent))
        NotifyMembershipChange(UI_MSG_PARTY_HENCHMAN_ADDED, PartyMemberMsg{ToPartyMsg(party), agent});
}

// Called when a henchman leaves a party.
void PyCliOnMsg449(u32 party, u32 agent) {
    Party* record = FindPartyOrRefuse(__func__, party);
    if (record && Remove(__func__, record->henchmen, agent, &PartyHenchman::agent))
        NotifyMembershipChange(UI_MSG_PARTY_HENCHMAN_REMOVED, PartyMemberMsg{ToPartyMsg(party), agent});
}

// Called when all henchmen leave a party.
void PyCliOnMsg450(u32 party) {
    if (Party* record = FindPartyOrRefuse(__func__, party)) {
        record->henchmen.clear();
        NotifyMembershipChange(UI_MSG_PARTY_HENCHMEN_CLEARED, ToPartyMsg(party));
    }
}

// Called when a hero joins a party, or when the data of one that is already in it changes.
void PyCliOnMsg451(u32 party, u32 owner, u32 agent, u32 hero, u32 level) {
    Party* record = FindPartyOrRefuse(__func__, party);
    if (!record)
        return;
    const PartyHero member = {agent, owner, hero, level};
    PartyHero* existing = Find(record->heroes, agent, &PartyHero::agent);
    const bool isOtherHero = existing && (existing->owner != owner || existing->hero != hero);
    if (hero >= HERO_COUNT || isOtherHero)
        return GameMsgRefuse(__func__, hero, "No such hero, or the agent belongs to another hero");
    if (existing) {
        *existing = member;
    } else {
        const bool isAdded = Add(__func__, record->heroes, member, &PartyHero::agent);
        if (!isAdded)
            return;
    }
    NotifyMembershipChange(UI_MSG_PARTY_HERO_ADDED, PartyHeroMsg{ToPartyMsg(party), member});
}

// Called when a hero leaves a party.
void PyCliOnMsg452(u32 party, u32, u32 agent) {
    const PartyHero* hero = PyCliFindHero(party, agent);
    if (!hero)
        return GameMsgRefuse(__func__, agent, "Not in the party");
    const PartyHeroMsg removed = {ToPartyMsg(party), *hero};
    Remove(__func__, FindParty(party)->heroes, agent, &PartyHero::agent);
    NotifyMembershipChange(UI_MSG_PARTY_HERO_REMOVED, removed);
}

// Called when a player joins a party.
void PyCliOnMsg460(u32 party, u32 player, u32 flags) {
    Party* record = FindPartyOrRefuse(__func__, party);
    if (record && Add(__func__, record->players, {player, 0, flags}, &PartyPlayer::player))
        NotifyMembershipChange(UI_MSG_PARTY_PLAYER_ADDED, PartyMemberMsg{ToPartyMsg(party), player});
}

// Called when a player leaves a party.
void PyCliOnMsg461(u32 party, u32 player) {
    Party* record = FindPartyOrRefuse(__func__, party);
    if (!record || !Remove(__func__, record->players, player, &PartyPlayer::player))
        return;
    if (ToPartyMsg(party).party == PARTY_OWN)
        std::erase_if(Context().targetCalls, [=](const PartyTargetCall& call) { return call.player == player; });
    NotifyMembershipChange(UI_MSG_PARTY_PLAYER_REMOVED, PartyMemberMsg{ToPartyMsg(party), player});
}

// Called when a player in a party is connected.
void PyCliOnMsg462(u32 party, u32 player) {
    SetPlayerFlag(__func__, party, player, PARTY_PLAYER_LIVE, true, UI_MSG_PARTY_PLAYER_LIVE);
}
// Called when a player in a party isn't connected any more.
void PyCliOnMsg463(u32 party, u32 player) {
    SetPlayerFlag(__func__, party, player, PARTY_PLAYER_LIVE, false, UI_MSG_PARTY_PLAYER_NOT_LIVE);
}
// Receives the ready state of a player in a party.
void PyCliOnMsg466(u32 party, u32 player, u32 isReady) {
    if (player == MsCliGetPlayerNumber())
        Context().pendingReady.OnAnswer();
    SetPlayerFlag(__func__, party, player, PARTY_PLAYER_READY, isReady, UI_MSG_PARTY_PLAYER_READY);
}

// Receives the number of members that the party has besides those that the server lists one by one.
void PyCliOnMsg475(u32 party, u32 count) {
    if (Party* record = FindPartyOrRefuse(__func__, party)) {
        record->extraMembers = count;
        NotifyWindows(UI_MSG_PARTY_EXTRA_MEMBERS, ToPartyMsg(party));
    }
}

// Receives whether the party plays in hard mode.
void PyCliOnMsg459(u32 isHardMode) {
    const bool wasHardMode = PyCliGetPartyMode();
    Context().isHardMode = isHardMode != 0;
    Context().pendingHardMode.OnAnswer();
    if (PyCliGetPartyMode() != wasHardMode)
        NotifyWindows(UI_MSG_PARTY_MODE, !wasHardMode);
}

// Called with 1 when something starts to prevent changes to the party, and with -1 when it ends. Several things can
// prevent changes at once, so they are counted.
void PyCliOnMsg471(u32 change) {
    const bool wasLocked = PyCliIsPartyLocked();
    Context().lockCount = u32(std::clamp<s64>(s64(Context().lockCount) + s8(change), 0, ~0u));
    if (wasLocked != PyCliIsPartyLocked())
        NotifyWindows(UI_MSG_PARTY_LOCK_CHANGED, !wasLocked);
}

// Called when the server has sent all parties of an observed match.
void PyCliOnMsg473() {
    Context().hasObservedParties = true;
    NotifyWindows(UI_MSG_PARTY_OBSERVED);
}

// Messages from the server: invitations

void PyCliOnInvitedBy(u32 party) {
    if (Add(__func__, Context().invitingParties, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITED_BY, PartyMsg{party});
}
void PyCliOnInvited(u32 party) {
    if (Add(__func__, Context().invitedParties, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITED, PartyMsg{party});
}
void PyCliOnInvitedByEnded(u32 party) {
    if (Remove(__func__, Context().invitingParties, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITATION_ENDED, PartyInvitationMsg{{party}, true});
}
void PyCliOnInvitedEnded(u32 party) {
    if (Remove(__func__, Context().invitedParties, party, std::identity()))
        NotifyWindows(UI_MSG_PARTY_INVITATION_ENDED, PartyInvitationMsg{{party}, false});
}

// Messages from the server: battles, entries and travel

void PyCliOnMapParty(u32 id, u32 battleType, const char16_t* text, u32 number, u32 battleKey, u32 tournament) {
    MapParty& party = Context().mapParties[id];
    party = {id, battleType, {}, number, battleKey, tournament};
    StrCopyW(party.text, text, std::size(party.text));
    if (!Context().isListingMapParties)
        NotifyWindows(UI_MSG_MAP_PARTIES_CHANGED);
}

// Called before the server sends the list of other parties.
void PyCliOnMsg437() {
    Context().mapParties.clear();
    Context().isListingMapParties = true;
}
// Called when the list of other parties is complete.
void PyCliOnMsg439() {
    Context().isListingMapParties = false;
    NotifyWindows(UI_MSG_MAP_PARTIES_CHANGED);
}

// Called when a party leaves the list of other parties.
void PyCliOnMsg440(u32 id) {
    if (!Context().mapParties.erase(id))
        return GameMsgRefuse(__func__, id, "No such party");
    NotifyWindows(UI_MSG_MAP_PARTIES_CHANGED);
}

// Called when the party has been entered for a battle.
void PyCliOnMsg441(u32) { SetAnsweredState(&PyCliContext::isBattleEntered, true, UI_MSG_PARTY_BATTLE); }
// Called when the party is no longer entered for a battle.
void PyCliOnMsg442() { SetAnsweredState(&PyCliContext::isBattleEntered, false, UI_MSG_PARTY_BATTLE); }
// Called when the party is no longer waiting to enter a map.
void PyCliOnMsg443() { SetAnsweredState(&PyCliContext::isEntryPending, false, UI_MSG_PARTY_ENTRY_PENDING); }
// Called when the party starts waiting to enter a map.
void PyCliOnMsg446(u32) { SetAnsweredState(&PyCliContext::isEntryPending, true, UI_MSG_PARTY_ENTRY_PENDING); }

// Asks the player whether to enter a map.
void PyCliOnMsg444(u32 word, u32 reason, const char16_t* text) {
    EndRequest();
    if (CheckText(__func__, text))
        NotifyWindows(UI_MSG_PARTY_ENTRY_QUESTION, PartyQuestionMsg{word, reason, text});
    else
        NotifyRefusal(PARTY_NOT_NOW, true);
}

// Receives why the party can't enter a map.
void PyCliOnMsg445(u32 code) {
    EndRequest();
    PyCliSearchOnRefusal(code);
    NotifyRefusal(code, true);
}

// Called when the party can travel to another district.
void PyCliOnMsg470() {
    Context().canRedirect = true;
    NotifyWindows(UI_MSG_PARTY_REDIRECT);
}

// Receives the maps and options from which the party's leader can choose before the party enters a map.
void PyCliOnMsg472(std::span<const u16> maps, const MsgRowList<u32, u32, u32>& options) {
    EndRequest();
    PyCliContext::EntryChoices entryChoices;
    std::ranges::copy_if(maps, std::back_inserter(entryChoices.maps), [](u32 map) { return map < MAP_COUNT; });
    for (const auto [value, name, description] : options)
        if (name <= TextIdNone && description <= TextIdNone)
            entryChoices.options.push_back({value, name, description});
    if (entryChoices.maps.empty() || entryChoices.options.empty()) {
        GameMsgRefuse(__func__, 0, "No valid maps or options");
        return NotifyRefusal(PARTY_NOT_NOW, true);
    }
    Context().entryChoices = std::move(entryChoices);
    NotifyEntryChoices();
}

// Receives the party's status, such as what it is waiting for.
void PyCliOnMsg474(u32 flag, u32 seconds, const char16_t* text) {
    if (!*text || CheckText(__func__, text))
        NotifyWindows(UI_MSG_PARTY_STATUS, PartyStatusMsg{text, flag != 0, seconds});
}

// Displays text that the player has to confirm.
void PyCliOnMsg413(const char16_t* text) {
    if (CheckText(__func__, text))
        NotifyWindows(UI_MSG_SHOW_TEXT, text);
}

// Asks the player whether to travel anyway.
void PyCliOnMsg485(const char16_t* text) {
    if (CheckText(__func__, text))
        NotifyWindows(UI_MSG_ASK_RETRY, text);
}

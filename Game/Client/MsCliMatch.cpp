/*
 * Answers the windows' questions about feats, matches to observe and tournaments from the last
 * complete lists, and asks the server again when a list is too old. Rows from the server first
 * collect in the partial lists. The message that ends a list moves them into MsLists and notifies
 * the windows, so that a half-received list isn't visible. Updates of single tournaments and the
 * player's entries skip this step and change MsLists directly.
 */
#include "Base/rtl/Time.h"
#include "Game/Client/MsCliContext.h"

namespace {

constexpr size_t MAX_LIST_SIZE = 4096;              // much more than a server sends

MsLists& Lists() { return MsCliContext::Get().lists; }
MsPartialLists& PartialLists() { return MsCliContext::Get().partialLists; }
// A time that isn't set is not recent, so something that was never requested or received is asked
// for. An age of exactly maxAgeMs is already too old.
bool IsRecent(std::optional<u32> timeMs, u32 maxAgeMs) { return timeMs && TimeGetMs() - *timeMs < maxAgeMs; }

template <typename T>
const T* GetEntry(const std::vector<T>& list, u32 index) { return index < list.size() ? &list[index] : nullptr; }

// The ids come from windows and from server messages alike, so they are checked here before they
// index the array: sets 0 to 12, categories 0 to 2.
MsFeatList* FindFeats(u32 set, u32 category) {
    return set < FEAT_LIST_SETS && category < FEAT_LIST_CATEGORIES ? &Lists().feats[set][category] : nullptr;
}

}  // namespace

// Feats

void MsCliFeatRequest(u32 set, u32 category) {
    constexpr u32 cacheMs = 60'000;
    const MsFeatList* list = FindFeats(set, category);
    // The age counts from the arrival of the list. Until the first one arrives, each call sends
    // another request. A set or category out of range does nothing, not even an event.
    if (list && IsRecent(list->receivedMs, cacheMs))
        NotifyWindows(UI_MSG_FEATS_ARRIVED, FeatListMsg{set, category});
    else if (list)
        MsMsgSendFeats(set, category);
}

// The index is the position in the stored list, which is the order of arrival, and not
// FeatRecord::index.
const FeatRecord* MsCliFeatGet(u32 set, u32 category, u32 index) {
    const MsFeatList* list = FindFeats(set, category);
    return list ? GetEntry(list->records, index) : nullptr;
}

void MsCliOnFeat(u32 set, u32 hasDetails, u32 category, u32 index, u32 score, const char16_t* name,
                 MsgRowList<MsgText<20>> extras) {
    if (!FindFeats(set, category))
        return GameMsgRefuse(__func__, set, "No such list");
    // Rows are kept apart by set and category, so two lists can arrive interleaved. Index 0 starts
    // a list over, which discards rows of an earlier one that never reached its end.
    auto& feats = PartialLists().feats[{set, category}];
    if (index == 0)
        feats.clear();
    if (feats.size() >= MAX_LIST_SIZE)
        return GameMsgRefuse(__func__, set, "The list is too long");
    feats.push_back({set, hasDetails != 0, category, index, score, name, {}});
    for (const auto [extra] : extras)
        feats.back().extras.emplace_back(extra);
}

void MsCliOnFeatsEnd(u32 set, u32 category) {
    MsFeatList* list = FindFeats(set, category);
    if (!list)
        return GameMsgRefuse(__func__, set, "No such list");
    // The exchange leaves an empty partial list behind. A list that ends without rows replaces the
    // stored one too, so old records don't linger.
    list->records = std::exchange(PartialLists().feats[{set, category}], {});
    list->receivedMs = TimeGetMs();
    NotifyWindows(UI_MSG_FEATS_ARRIVED, FeatListMsg{set, category});
}

// Matches

void MsCliRequestObservableList() {
    constexpr u32 cacheMs = 15'000;
    // Here the age counts from the request, not from the arrival. For 15 seconds further calls
    // send nothing and announce whatever list is stored.
    if (IsRecent(Lists().matchesRequestedMs, cacheMs))
        return NotifyWindows(UI_MSG_OBSERVABLES_ARRIVED);
    Lists().matchesRequestedMs = TimeGetMs();
    MsMsgSendListObservable();
}

u32 MsCliGetObservableCount() { return u32(Lists().matches.size()); }
const ObservableMatch* MsCliGetObservable(u32 index) { return GetEntry(Lists().matches, index); }

const ObservableMatch* MsCliFindObservable(u32 game) {
    const auto found = std::ranges::find(Lists().matches, game, &ObservableMatch::game);
    return found != Lists().matches.end() ? &*found : nullptr;
}

void MsCliObserveGame(u32 game) {
    if (MsCliFindObservable(game))
        MsMsgSendObserve(game);
}

void MsCliOnObservable(u32 game, u32 map, u32 minutes, u32 type, u32 event, u32 value,
                       MsgRowList<u8, u8, u8, u8, u8, u8, u8, u16, u8, MsgText<48>> teams) {
    constexpr u32 typeCount = 10;
    // A refused match is left out, but the rest of the list still counts.
    if (map >= MAP_COUNT || type >= typeCount || PartialLists().matches.size() >= MAX_LIST_SIZE)
        return GameMsgRefuse(__func__, game, "No such map or type of match, or too many matches");
    ObservableMatch match = {game, map, minutes, type, event, value, {}};
    for (const auto [color, flags, tabard0, tabard1, tabard2, tabard3, tabard4, tabard5, tabard6, name] : teams) {
        const CapeDesign tabard = {{tabard0, tabard1, tabard2, tabard3, tabard4, tabard5, tabard6}};
        // A tabard whose seven numbers are all 0 means that the team has none.
        const bool hasTabard = std::ranges::any_of(tabard.words, [](u32 word) { return word != 0; });
        match.teams.push_back({color, flags, tabard, hasTabard, name});
    }
    PartialLists().matches.push_back(std::move(match));
}

void MsCliOnObservablesEnd() {
    Lists().matches = std::exchange(PartialLists().matches, {});
    NotifyWindows(UI_MSG_OBSERVABLES_ARRIVED);
}

// Tournaments

u32 MsCliGetTournamentCount() { return u32(Lists().tournaments.size()); }

// The cursor is a position in the order of ids, not an id. With tournaments 5, 9 and 12, a cursor
// of 1 returns 9 and becomes 2. Positions shift if a tournament is added or removed between two
// calls, so walk the list in one go.
const MsCliTournamentRecord* MsCliNextTournament(u32& cursor) {
    const auto& tournaments = Lists().tournaments;
    return cursor < tournaments.size() ? &std::next(tournaments.begin(), cursor++)->second : nullptr;
}

const MsCliTournamentRecord* MsCliGetTournament(u32 id) {
    const auto found = Lists().tournaments.find(id);
    return found != Lists().tournaments.end() ? &found->second : nullptr;
}

u32 MsCliGetTournamentEntryRound(u32 id) {
    const auto found = Lists().entryRounds.find(id);
    return found != Lists().entryRounds.end() ? found->second : 0;
}

// Returns the parties of a round if they were requested in the last 2 seconds. Otherwise the list may have changed, so
// this asks the server and returns null. UI_MSG_TOURNAMENT_ROUND follows when the list is up to date.
const MsCliTournamentParties* MsCliRequestTournamentParties(u32 id, u32 round) {
    constexpr u32 repeatMs = 2'000, cacheMs = 60'000;
    // This creates the entry if needed, so that the time of the request can be stored before any
    // list has arrived.
    MsRound& cached = Lists().rounds[id][round];
    if (IsRecent(cached.requestedMs, repeatMs))
        return MsCliGetTournamentRoundParties(id, round);
    // Send the version of a list that isn't too old, so that the server only sends the list if it has changed.
    const bool canKeepList = cached.parties && IsRecent(cached.requestedMs, cacheMs);
    // After a request at 0 s, a call at 1 s returns the stored list, if there is one. If the next
    // call comes at 30 s, it sends the stored version; if it comes at 70 s, it sends 0. This must
    // precede the update of requestedMs, which the age is measured from.
    MsMsgSendTournamentRound(id, round, canKeepList ? cached.version : 0);
    cached.requestedMs = TimeGetMs();
    return nullptr;
}

// Looks up without creating entries. A round that was requested but hasn't arrived gives null,
// while one that arrived without parties gives an empty list.
const MsCliTournamentParties* MsCliGetTournamentRoundParties(u32 id, u32 round) {
    const auto rounds = Lists().rounds.find(id);
    if (rounds == Lists().rounds.end())
        return nullptr;
    const auto found = rounds->second.find(round);
    return found != rounds->second.end() && found->second.parties ? &*found->second.parties : nullptr;
}

// An opponent's number can be passed as the index: TOURNAMENT_NO_OPPONENT is beyond the end of the
// list and gives null.
const MsCliTournamentParty* MsCliGetTournamentParty(u32 id, u32 round, u32 index) {
    const MsCliTournamentParties* parties = MsCliGetTournamentRoundParties(id, round);
    return parties ? GetEntry(*parties, index) : nullptr;
}

// With isListed, the tournament is a row of a list that MsCliOnTournamentsEnd will publish.
// Without it, the message adds or replaces one tournament in the current list, and the windows are
// told at once.
template <bool isListed>
void MsCliOnTournament(u32 id, u32 kind, u32 name, u32 schedule, u32 start, u32 end, u32 thirdTime, u32,
                       u32 roundsPlanned, u32 roundTextKind, u32 currentRound, u32 roundCount, u32, u32 kindNumber1,
                       u32 kindNumber2, u32 extraNumber, u32, u32, u32 namedNumber, u32 nameIndex, u32, u32,
                       u32 state) {
    constexpr u32 kindCount = 2, stateCount = 6;
    auto& tournaments = isListed ? PartialLists().tournaments : Lists().tournaments;
    if (kind >= kindCount || state >= stateCount || name > TextIdNone || schedule > TextIdNone ||
        tournaments.size() >= MAX_LIST_SIZE)
        return GameMsgRefuse(__func__, id, "Invalid type, state or text, or too many tournaments");
    tournaments[id] = {id, kind, name, schedule, start, end, thirdTime, roundsPlanned, roundTextKind, currentRound,
                       roundCount, {kindNumber1, kindNumber2}, extraNumber, namedNumber, nameIndex, state};
    if (!isListed)
        NotifyWindows(UI_MSG_TOURNAMENTS_CHANGED);
}
// The template's body is only in this file, so both variants are instantiated here for use
// elsewhere. The parameters must match MsCliTournamentHandler.
template MsCliTournamentHandler MsCliOnTournament<true>;
template MsCliTournamentHandler MsCliOnTournament<false>;

// Drops the rows of a list that was broken off before its end.
void MsCliOnTournamentsBegin() { PartialLists().tournaments.clear(); }
void MsCliOnTournamentRoundsDropped(u32 id) { Lists().rounds.erase(id); }

void MsCliOnTournamentsEnd() {
    Lists().tournaments = std::exchange(PartialLists().tournaments, {});
    // Must follow the exchange, because MsCliGetTournament then searches the new list. Rounds of
    // tournaments that are no longer listed are forgotten.
    std::erase_if(Lists().rounds, [](const auto& rounds) { return !MsCliGetTournament(rounds.first); });
    NotifyWindows(UI_MSG_TOURNAMENTS_CHANGED);
    NotifyWindows(UI_MSG_TOURNAMENT_ENTRIES);
}

void MsCliOnTournamentRemoved(u32 id) {
    Lists().tournaments.erase(id);
    Lists().rounds.erase(id);
    NotifyWindows(UI_MSG_TOURNAMENTS_CHANGED);
}

void MsCliOnTournamentEntry(u32 id, u32 round, u32, const char16_t*) {
    if (Lists().entryRounds.size() >= MAX_LIST_SIZE)
        return GameMsgRefuse(__func__, id, "Too many entries");
    // Each tournament has one entry, so a later round overwrites an earlier one. If the entry for
    // round 3 arrives before the removal of round 2, the removal finds 3 and leaves it alone.
    Lists().entryRounds[id] = round;
    NotifyWindows(UI_MSG_TOURNAMENT_ENTRIES);
}

void MsCliOnTournamentEntryRemoved(u32 id, u32 round) {
    if (MsCliGetTournamentEntryRound(id) != round)          // it has been replaced by the next round's entry
        return;
    Lists().entryRounds.erase(id);
    NotifyWindows(UI_MSG_TOURNAMENT_ENTRIES);
}

void MsCliOnTournamentParty(u32, const char16_t* name, const char16_t* tag, u32 opponent, u32 activeWins,
                            u32 activeLosses, u32 activeDraws, u32 activeByes, u32 activeThousandths, u32 activePoints,
                            u32 wins, u32 losses, u32 draws, u32 byes, u32 thousandths, u32 points, u32 seed,
                            u32 isActive, u32, u32 status) {
    constexpr u32 statusCount = 14, noOpponent = 0xFFFF;
    // The rows are gathered in a single list for one round at a time; MsCliOnTournamentRound says
    // afterwards which round they belong to.
    MsCliTournamentParties& parties = PartialLists().parties;
    if (status >= statusCount || parties.size() >= MAX_LIST_SIZE)
        return GameMsgRefuse(__func__, status, "No such status, or too many parties");
    // The rank follows from the order of arrival. The size is read before the party is added, so
    // the first one gets rank 1.
    parties.push_back({
        .name = name, .tag = tag, .opponent = opponent == noOpponent ? TOURNAMENT_NO_OPPONENT : opponent,
        .figures = {{activeWins, activeLosses, activeDraws, activeByes, activeThousandths, activePoints},
                    {wins, losses, draws, byes, thousandths, points}},
        .seed = seed, .isActive = isActive != 0, .rank = u32(parties.size() + 1), .status = status});
}

void MsCliOnTournamentRound(u32 id, u32 round, u32 version) {
    // Takes the rows before the check, so that those of a refused round don't end up in the next
    // one.
    MsCliTournamentParties parties = std::exchange(PartialLists().parties, {});
    if (!MsCliGetTournament(id))
        return GameMsgRefuse(__func__, id, "No such tournament");
    MsRound& cached = Lists().rounds[id][round];
    // The server sends an empty list if the client already has this version.
    const bool isUnchanged = parties.empty() && cached.parties && cached.version == version;
    // An empty list with a different version, or for a round without a stored list, is a real
    // result and is stored.
    if (!isUnchanged)
        cached.parties = std::move(parties);
    cached.version = version;
    // Sent even if nothing has changed, since a window that got null from
    // MsCliRequestTournamentParties is waiting for it.
    NotifyWindows(UI_MSG_TOURNAMENT_ROUND, TournamentRoundMsg{id, round});
}

#include "Base/rtl/Time.h"
#include "Game/Client/MsCliContext.h"

namespace {

constexpr size_t LONGEST_LIST = 4096;               // far more than a server has

MsLists& Lists() { return MsCliContext::Get().lists; }
MsArriving& Arriving() { return MsCliContext::Get().arriving; }
bool IsRecent(std::optional<u32> time, u32 ms) { return time && TimeGetMs() - *time < ms; }

template <typename T>
const T* At(const std::vector<T>& list, u32 index) { return index < list.size() ? &list[index] : nullptr; }

MsFeatList* FindFeats(u32 set, u32 category) {
    return set < FEAT_LIST_SETS && category < FEAT_LIST_CATEGORIES ? &Lists().feats[set][category] : nullptr;
}

}  // namespace

// Feats

void MsCliFeatRequest(u32 set, u32 category) {
    constexpr u32 keptMs = 60'000;
    const MsFeatList* list = FindFeats(set, category);
    if (list && IsRecent(list->arrived, keptMs))
        NotifyWindows(UI_MSG_FEATS_ARRIVED, FeatListMsg{set, category});
    else if (list)
        MsMsgSendFeats(set, category);
}

const FeatRecord* MsCliFeatGet(u32 set, u32 category, u32 index) {
    const MsFeatList* list = FindFeats(set, category);
    return list ? At(list->records, index) : nullptr;
}

void MsCliOnFeat(u32 set, u32 hasDetails, u32 category, u32 index, u32 score, const char16_t* name,
                 MsgRowList<MsgText<20>> extras) {
    if (!FindFeats(set, category))
        return GameMsgRefuse(__func__, set, "No such list");
    auto& feats = Arriving().feats[{set, category}];
    if (index == 0)
        feats.clear();
    if (feats.size() >= LONGEST_LIST)
        return GameMsgRefuse(__func__, set, "The list is too long");
    feats.push_back({set, hasDetails != 0, category, index, score, name, {}});
    for (const auto [extra] : extras)
        feats.back().extras.emplace_back(extra);
}

void MsCliOnFeatsEnd(u32 set, u32 category) {
    MsFeatList* list = FindFeats(set, category);
    if (!list)
        return GameMsgRefuse(__func__, set, "No such list");
    list->records = std::exchange(Arriving().feats[{set, category}], {});
    list->arrived = TimeGetMs();
    NotifyWindows(UI_MSG_FEATS_ARRIVED, FeatListMsg{set, category});
}

// Matches

void MsCliRequestObservableList() {
    constexpr u32 keptMs = 15'000;
    if (IsRecent(Lists().matchesAsked, keptMs))
        return NotifyWindows(UI_MSG_OBSERVABLES_ARRIVED);
    Lists().matchesAsked = TimeGetMs();
    MsMsgSendListObservable();
}

u32 MsCliGetObservableCount() { return u32(Lists().matches.size()); }
const ObservableMatch* MsCliGetObservable(u32 index) { return At(Lists().matches, index); }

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
    constexpr u32 types = 10;
    if (map >= MAP_COUNT || type >= types || Arriving().matches.size() >= LONGEST_LIST)
        return GameMsgRefuse(__func__, game, "No such map or kind of match");
    ObservableMatch match = {game, map, minutes, type, event, value, {}};
    for (const auto [color, flags, a, b, c, d, e, f, g, name] : teams)
        match.teams.push_back({color, flags, {{a, b, c, d, e, f, g}}, (a | b | c | d | e | f | g) != 0, name});
    Arriving().matches.push_back(std::move(match));
}

void MsCliOnObservablesEnd() {
    Lists().matches = std::exchange(Arriving().matches, {});
    NotifyWindows(UI_MSG_OBSERVABLES_ARRIVED);
}

// Tournaments

u32 MsCliGetTournamentCount() { return u32(Lists().tournaments.size()); }

const MsCliTournamentRecord* MsCliNextTournament(u32& cursor) {
    const auto& all = Lists().tournaments;
    return cursor < all.size() ? &std::next(all.begin(), cursor++)->second : nullptr;
}

const MsCliTournamentRecord* MsCliGetTournament(u32 id) {
    const auto found = Lists().tournaments.find(id);
    return found != Lists().tournaments.end() ? &found->second : nullptr;
}

u32 MsCliGetTournamentEntryRound(u32 id) {
    const auto found = Lists().entryRounds.find(id);
    return found != Lists().entryRounds.end() ? found->second : 0;
}

const MsCliTournamentParties* MsCliRequestTournamentParties(u32 id, u32 round) {
    constexpr u32 pauseMs = 2'000, trustedMs = 60'000;
    MsRound& known = Lists().rounds[id][round];
    if (IsRecent(known.asked, pauseMs))
        return MsCliGetTournamentRoundParties(id, round);
    MsMsgSendTournamentRound(id, round, known.parties && IsRecent(known.asked, trustedMs) ? known.version : 0);
    known.asked = TimeGetMs();
    return nullptr;
}

const MsCliTournamentParties* MsCliGetTournamentRoundParties(u32 id, u32 round) {
    const auto rounds = Lists().rounds.find(id);
    if (rounds == Lists().rounds.end())
        return nullptr;
    const auto found = rounds->second.find(round);
    return found != rounds->second.end() && found->second.parties ? &*found->second.parties : nullptr;
}

const MsCliTournamentParty* MsCliGetTournamentParty(u32 id, u32 round, u32 index) {
    const MsCliTournamentParties* parties = MsCliGetTournamentRoundParties(id, round);
    return parties ? At(*parties, index) : nullptr;
}

template <bool isListed>
void MsCliOnTournament(u32 id, u32 kind, u32 name, u32 schedule, u32 start, u32 end, u32 thirdTime, u32,
                       u32 roundsPlanned, u32 roundTextKind, u32 currentRound, u32 roundCount, u32, u32 kindNumber1,
                       u32 kindNumber2, u32 extraNumber, u32, u32, u32 namedNumber, u32 nameIndex, u32, u32,
                       u32 state) {
    constexpr u32 kinds = 2, states = 6;
    auto& table = isListed ? Arriving().tournaments : Lists().tournaments;
    if (kind >= kinds || state >= states || name > TextIdNone || schedule > TextIdNone || table.size() >= LONGEST_LIST)
        return GameMsgRefuse(__func__, id, "No such kind, state or text");
    table[id] = {id, kind, name, schedule, start, end, thirdTime, roundsPlanned, roundTextKind, currentRound,
                 roundCount, {kindNumber1, kindNumber2}, extraNumber, namedNumber, nameIndex, state};
    if (!isListed)
        NotifyWindows(UI_MSG_TOURNAMENTS_CHANGED);
}
template MsCliTournamentHandler MsCliOnTournament<true>;
template MsCliTournamentHandler MsCliOnTournament<false>;

void MsCliOnTournamentsBegin() { Arriving().tournaments.clear(); }
void MsCliOnTournamentRoundsDropped(u32 id) { Lists().rounds.erase(id); }

void MsCliOnTournamentsEnd() {
    Lists().tournaments = std::exchange(Arriving().tournaments, {});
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
    if (Lists().entryRounds.size() >= LONGEST_LIST)
        return GameMsgRefuse(__func__, id, "Too many entries");
    Lists().entryRounds[id] = round;
    NotifyWindows(UI_MSG_TOURNAMENT_ENTRIES);
}

void MsCliOnTournamentEntryRemoved(u32 id, u32 round) {
    if (MsCliGetTournamentEntryRound(id) != round)          // it has made way for the next round's
        return;
    Lists().entryRounds.erase(id);
    NotifyWindows(UI_MSG_TOURNAMENT_ENTRIES);
}

void MsCliOnTournamentParty(u32, const char16_t* name, const char16_t* tag, u32 opponent, u32 a1, u32 a2, u32 a3,
                            u32 a4, u32 a5, u32 a6, u32 b1, u32 b2, u32 b3, u32 b4, u32 b5, u32 b6, u32 seed,
                            u32 isActive, u32, u32 status) {
    constexpr u32 statuses = 14, noOpponent = 0xFFFF;
    MsCliTournamentParties& parties = Arriving().parties;
    if (status >= statuses || parties.size() >= LONGEST_LIST)
        return GameMsgRefuse(__func__, status, "No such status, or too many parties");
    parties.push_back({name, tag, opponent == noOpponent ? TOURNAMENT_NO_OPPONENT : opponent,
                       {{a1, a2, a3, a4, a5, a6}, {b1, b2, b3, b4, b5, b6}}, seed, isActive != 0,
                       u32(parties.size() + 1), status});
}

void MsCliOnTournamentRound(u32 id, u32 round, u32 version) {
    MsCliTournamentParties parties = std::exchange(Arriving().parties, {});
    if (!MsCliGetTournament(id))
        return GameMsgRefuse(__func__, id, "No such tournament");
    MsRound& known = Lists().rounds[id][round];
    // The server repeats no list that the client has named as its own.
    if (!parties.empty() || !known.parties || known.version != version)
        known.parties = std::move(parties);
    known.version = version;
    NotifyWindows(UI_MSG_TOURNAMENT_ROUND, TournamentRoundMsg{id, round});
}

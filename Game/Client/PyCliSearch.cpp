/*
 * Answers questions about the parties that look for members, sends the leader's search requests,
 * and handles the server's messages about both. The state is in PyCliContext::search: the listings
 * and request sets hold what the server has confirmed, and the pending changes hold what the
 * leader has asked for. A request is sent first and then recorded as pending, so that the getters
 * can show it before the answer. The PyCliOnMsg handlers update the confirmed state, mark pending
 * changes as answered where they apply, and notify the windows last.
 */
#include "Game/Client/PyCliSearch.h"

#include "Engine/Frame/FrEvent.h"
#include "Game/Client/PyCliContext.h"
#include "Game/Client/PyCliServer.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/PyMsg.h"

static auto& Search() { return PyCliContext::Get().search; }

u32  PyCliSearchGetOwnId() { return Search().ownListing; }
const PartySearchRecord* PyCliSearchGetRecord(u32 id) { return ClientFind(Search().listings, id); }
const PartySearchRecord* PyCliSearchNextRecord(u32& cursor) { return ClientNext(Search().listings, cursor); }
// Returns what the leader has last requested for this listing. Without a pending request, returns `confirmed`, which is
// the value from the server.
static bool GetRequestState(u32 id, bool confirmed) {
    // Entries stay here after their answer, so finding one doesn't mean that a request is still
    // open.
    const TPendingChange<bool>* pending = ClientFind(Search().pendingRequests, id);
    return pending ? pending->ValueOr(confirmed) : confirmed;
}
bool PyCliSearchHasSent(u32 id) { return GetRequestState(id, Search().sentRequests.contains(id)); }
// A request to join must have arrived from the server; a pending false, from declining it, hides
// it before the server confirms that.
bool PyCliSearchHasReceived(u32 id) { return Search().receivedRequests.contains(id) && GetRequestState(id, true); }

std::optional<PartyAdvert> PyCliSearchGetAdvert() {
    std::optional<PartyAdvert> confirmed;
    // No listing has the id 0, so without an own listing this finds nothing and `confirmed` stays
    // empty.
    if (const PartySearchRecord* listing = PyCliSearchGetRecord(Search().ownListing))
        confirmed = {listing->category, listing->description};
    return Search().pendingAdvert.ValueOr(confirmed);
}
void PyCliNotifyAdvert() { NotifyWindows(UI_MSG_SEARCH_OWN, Search().ownListing); }

static void SetPendingAdvert(const std::optional<PartyAdvert>& advert) {
    Search().pendingAdvert.Request(advert);
    PyCliNotifyAdvert();
}
// `isWanted` is false to decline or cancel a request to join.
static void SetPendingRequest(u32 id, bool isWanted) {
    // Keeps an existing entry, so that declining right after accepting changes the same entry from
    // true to false.
    const auto [entry, isNew] = Search().pendingRequests.try_emplace(id, PyCliNotifyAdvert);
    entry->second.Request(isWanted);
    NotifyWindows(isWanted ? UI_MSG_SEARCH_REQUEST_SENT : UI_MSG_SEARCH_REQUEST_ENDED, id);
}

void PyCliSearchPost(u32 category, const char16_t* description, u32 answeredId) {
    if (!PyCliIsLeader())
        return;
    // 0 if the answered party is no longer listed; the advertisement is still sent, but no request
    // is recorded.
    const u32 joinedId = PyCliSearchGetRecord(answeredId) ? answeredId : 0;
    PyMsgSendSearch(category, description, joinedId);
    SetPendingAdvert(PartyAdvert{category, description});
    if (joinedId)
        SetPendingRequest(joinedId, true);
}
void PyCliSearchRemove() {
    if (!PyCliIsLeader())
        return;
    PyMsgSendSearchEnd();
    // The empty value is itself the pending change: PyCliSearchGetAdvert returns it although the
    // listing still exists.
    SetPendingAdvert({});
}
void PyCliSearchAccept(u32 id) {
    // PyCliOnMsg479 removes pending requests together with their listing, so an entry made for an
    // unlisted id would remain.
    if (!PyCliSearchGetRecord(id))
        return;
    PyMsgSendSearchAccept(id);
    SetPendingRequest(id, true);
}
void PyCliSearchDecline(u32 id) {
    if (!PyCliSearchGetRecord(id))
        return;
    PyMsgSendSearchDecline(id);
    SetPendingRequest(id, false);
}
void PyCliSearchSetType(u32 category) {
    // This includes a pending advertisement, so changing the category right after PyCliSearchPost
    // keeps the new description.
    if (const std::optional<PartyAdvert> advert = PyCliSearchGetAdvert()) {
        PyMsgSendSearchChange(category);
        SetPendingAdvert(PartyAdvert{category, advert->description});
    }
}

// Returns the other party's listing in a request to join, or 0 if the request doesn't concern the player's party.
static u32 GetOtherListing(u32 sender, u32 receiver) {
    const u32 ownListing = Search().ownListing;
    u32 other = 0;
    if (sender == ownListing)
        other = receiver;
    else if (receiver == ownListing)
        other = sender;
    // With own listing 12, the pairs (12, 30) and (30, 12) both give 30, and (30, 31) gives 0.
    // Without an own listing, a sender of 0 would otherwise match it.
    return ownListing && PyCliSearchGetRecord(other) ? other : 0;
}

static void OnRequestAnswered(u32 id) {
    if (TPendingChange<bool>* pending = ClientFind(Search().pendingRequests, id))
        pending->OnAnswer();
}

void PyCliSearchOnRefusal(u32 code) {
    constexpr u32 searchRefusals[] = {62, 72};
    if (!std::ranges::count(searchRefusals, code))
        return;
    // The code doesn't tell which request was refused, so all pending changes are dropped and the
    // getters return to the server's values.
    Search().pendingAdvert.Reset();
    Search().pendingRequests.clear();
    PyCliNotifyAdvert();
}

// Called when one party asks to join another one.
void PyCliOnMsg476(u32 sender, u32 receiver) {
    const u32 other = GetOtherListing(sender, receiver);
    if (!other)
        return;
    const bool isIncoming = other == sender;
    (isIncoming ? Search().receivedRequests : Search().sentRequests).insert(other);
    // Only the own party's request confirms what the leader asked for. If party 30 asks to join at
    // the same time, that doesn't answer a pending request to 30.
    if (other == receiver)
        OnRequestAnswered(other);
    NotifyWindows(isIncoming ? UI_MSG_SEARCH_REQUEST_RECEIVED : UI_MSG_SEARCH_REQUEST_SENT, other);
}

// Called when a request to join has ended.
void PyCliOnMsg477(u32 sender, u32 receiver) {
    const u32 other = GetOtherListing(sender, receiver);
    auto& requests = other == sender ? Search().receivedRequests : Search().sentRequests;
    // A request that isn't recorded, for example because PyCliOnMsg480 has cleared the sets, is
    // ignored without a notification.
    if (!other || !requests.erase(other))
        return;
    OnRequestAnswered(other);
    NotifyWindows(UI_MSG_SEARCH_REQUEST_ENDED, other);
}

// Receives a party that is looking for members.
void PyCliOnMsg478(u32 id, u32 district, u32 category, u32 flags, u32 language, u32 size, u32 heroCount,
                   const char16_t* description, const char16_t* leaderName, u32 primary, u32 secondary, u32 level,
                   u32 orderKey) {
    constexpr size_t maxListings = 2000;
    auto& listings = Search().listings;
    // 0 is reserved for "no listing". When 2000 listings exist, known ones can still be replaced,
    // but no new ones are added.
    if (!id || category >= PARTY_SEARCH_CATEGORIES || primary >= PROFESSION_COUNT || secondary >= PROFESSION_COUNT ||
        (listings.size() == maxListings && !listings.contains(id)))
        return GameMsgRefuse(__func__, id, "Invalid listing, or too many of them");
    PartySearchRecord& record = listings[id];
    // Follows the order of the fields in PartySearchRecord, which differs from that of the
    // parameters. The two texts start empty and are copied below.
    record = {id, category, flags, district, language, size, heroCount, {}, {}, primary, secondary, level, orderKey};
    StrCopyW(record.description, description, std::size(record.description));
    StrCopyW(record.leaderName, leaderName, std::size(record.leaderName));
    NotifyWindows(UI_MSG_SEARCH_ADDED, id);
}

// Called when a party isn't looking for members any more.
void PyCliOnMsg479(u32 id) {
    if (!Search().listings.erase(id))
        return GameMsgRefuse(__func__, id, "No such listing");
    // Otherwise a later listing with the same id would take over these requests.
    Search().sentRequests.erase(id);
    Search().receivedRequests.erase(id);
    Search().pendingRequests.erase(id);
    NotifyWindows(UI_MSG_SEARCH_REMOVED, id);
}

// Receives the number of the listing of the player's party.
void PyCliOnMsg480(u32 id) {
    // Both sets belong to the previous own listing. Requests for the new one are recorded only
    // after this message, because GetOtherListing compares with `ownListing`.
    Search().sentRequests.clear();
    Search().receivedRequests.clear();
    Search().pendingAdvert.OnAnswer();
    // The id is stored before the windows are notified, so they can already read it with
    // PyCliSearchGetOwnId.
    NotifyWindows(UI_MSG_SEARCH_OWN, Search().ownListing = id);
}

// Called when the size of a listed party has changed.
void PyCliOnMsg481(u32 id, u32 size, u32 heroCount) {
    PartySearchRecord* record = ClientFind(Search().listings, id);
    if (!record)
        return GameMsgRefuse(__func__, id, "No such listing");
    record->size = size;
    record->heroCount = heroCount;
    NotifyWindows(UI_MSG_SEARCH_CHANGED, PartySearchChangedMsg{id, SEARCH_CHANGED_SIZE});
}

// Called when the category or the flags of a listing have changed.
void PyCliOnMsg483(u32 id, u32 category, u32 flags) {
    PartySearchRecord* record = ClientFind(Search().listings, id);
    if (!record || category >= PARTY_SEARCH_CATEGORIES)
        return GameMsgRefuse(__func__, id, "No such listing or category");
    // Compared before the record is overwritten: going from category 2 to 3 with the same flags
    // gives SEARCH_CHANGED_CATEGORY alone. The event is sent even if nothing differs.
    u32 changes = 0;
    if (record->category != category)
        changes |= SEARCH_CHANGED_CATEGORY;
    if (record->flags != flags)
        changes |= SEARCH_CHANGED_FLAGS;
    record->category = category;
    record->flags = flags;
    // Answers PyCliSearchSetType; a change of only the flags counts as an answer, too.
    if (id == Search().ownListing)
        Search().pendingAdvert.OnAnswer();
    NotifyWindows(UI_MSG_SEARCH_CHANGED, PartySearchChangedMsg{id, changes});
}

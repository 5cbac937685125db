#include "Game/Client/PyCliSearch.h"

#include "Game/Client/NotifyWindows.h"
#include "Game/Client/PyCliContext.h"
#include "Game/Client/PyCliServer.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/PyMsg.h"

static auto& Search() { return PyCliContext::Get().search; }

u32  PyCliSearchGetOwnId() { return Search().own; }
const PartySearchRecord* PyCliSearchGetRecord(u32 id) { return ClientFind(Search().listings, id); }
const PartySearchRecord* PyCliSearchNextRecord(u32& cursor) { return ClientNext(Search().listings, cursor); }
// What the leader has asked for counts before what the server has told.
static bool WantsRequest(u32 id, bool otherwise) {
    const TPendingChange<bool>* wish = ClientFind(Search().asked, id);
    return wish ? wish->ValueOr(otherwise) : otherwise;
}
bool PyCliSearchHasSent(u32 id) { return WantsRequest(id, Search().sent.contains(id)); }
bool PyCliSearchHasReceived(u32 id) { return Search().received.contains(id) && WantsRequest(id, true); }

std::optional<PartyAdvert> PyCliSearchGetAdvert() {
    std::optional<PartyAdvert> told;
    if (const PartySearchRecord* own = PyCliSearchGetRecord(Search().own))
        told = {own->category, own->description};
    return Search().advert.ValueOr(told);
}
void PyCliTellAdvert() { NotifyWindows(UI_MSG_SEARCH_OWN, Search().own); }

static void Wish(const std::optional<PartyAdvert>& advert) {
    Search().advert.Request(advert);
    PyCliTellAdvert();
}
static void WishRequest(u32 id, bool wish) {
    Search().asked.try_emplace(id, PyCliTellAdvert).first->second.Request(wish);
    NotifyWindows(wish ? UI_MSG_SEARCH_REQUEST_SENT : UI_MSG_SEARCH_REQUEST_ENDED, id);
}

void PyCliSearchPost(u32 category, const char16_t* description, u32 answeredId) {
    if (!PyCliIsLeader())
        return;
    const u32 answered = PyCliSearchGetRecord(answeredId) ? answeredId : 0;
    PyMsgSendSearch(category, description, answered);
    Wish(PartyAdvert{category, description});
    if (answered)
        WishRequest(answered, true);
}
void PyCliSearchRemove() {
    if (!PyCliIsLeader())
        return;
    PyMsgSendSearchEnd();
    Wish({});
}
void PyCliSearchAccept(u32 id) {
    if (!PyCliSearchGetRecord(id))
        return;
    PyMsgSendSearchAccept(id);
    WishRequest(id, true);
}
void PyCliSearchDecline(u32 id) {
    if (!PyCliSearchGetRecord(id))
        return;
    PyMsgSendSearchDecline(id);
    WishRequest(id, false);
}
void PyCliSearchSetType(u32 category) {
    if (const std::optional<PartyAdvert> advert = PyCliSearchGetAdvert()) {
        PyMsgSendSearchChange(category);
        Wish(PartyAdvert{category, advert->description});
    }
}

// The listing on the other side of a request; 0 when it does not concern the own party.
static u32 OtherSide(u32 sender, u32 receiver) {
    const u32 own = Search().own, other = sender == own ? receiver : receiver == own ? sender : 0;
    return own && PyCliSearchGetRecord(other) ? other : 0;
}

static void Answered(u32 id) {
    if (TPendingChange<bool>* wish = ClientFind(Search().asked, id))
        wish->OnAnswer();
}

void PyCliSearchOnRefusal(u32 code) {
    constexpr u32 refusals[] = {62, 72};
    if (!std::ranges::count(refusals, code))
        return;
    Search().advert.Reset();
    Search().asked.clear();
    PyCliTellAdvert();
}

void PyCliOnMsg476(u32 sender, u32 receiver) {
    const u32 other = OtherSide(sender, receiver);
    if (!other)
        return;
    (other == sender ? Search().received : Search().sent).insert(other);
    if (other == receiver)
        Answered(other);
    NotifyWindows(other == sender ? UI_MSG_SEARCH_REQUEST_RECEIVED : UI_MSG_SEARCH_REQUEST_SENT, other);
}

void PyCliOnMsg477(u32 sender, u32 receiver) {
    const u32 other = OtherSide(sender, receiver);
    if (!other || !(other == sender ? Search().received : Search().sent).erase(other))
        return;
    Answered(other);
    NotifyWindows(UI_MSG_SEARCH_REQUEST_ENDED, other);
}

void PyCliOnMsg478(u32 id, u32 district, u32 category, u32 flags, u32 language, u32 size, u32 heroCount,
                   const char16_t* description, const char16_t* leaderName, u32 primary, u32 secondary, u32 level,
                   u32 orderKey) {
    constexpr size_t mostListings = 2000;
    auto& listings = Search().listings;
    if (!id || category >= PARTY_SEARCH_CATEGORIES || primary >= PROFESSION_COUNT || secondary >= PROFESSION_COUNT ||
        (listings.size() == mostListings && !listings.contains(id)))
        return GameMsgRefuse(__func__, id, "No place for the listing");
    PartySearchRecord& record = listings[id];
    record = {id, category, flags, district, language, size, heroCount, {}, {}, primary, secondary, level, orderKey};
    StrCopyW(record.description, description, std::size(record.description));
    StrCopyW(record.leaderName, leaderName, std::size(record.leaderName));
    NotifyWindows(UI_MSG_SEARCH_ADDED, id);
}

void PyCliOnMsg479(u32 id) {
    if (!Search().listings.erase(id))
        return GameMsgRefuse(__func__, id, "No such listing");
    Search().sent.erase(id);
    Search().received.erase(id);
    Search().asked.erase(id);
    NotifyWindows(UI_MSG_SEARCH_REMOVED, id);
}

void PyCliOnMsg480(u32 id) {
    Search().sent.clear();
    Search().received.clear();
    Search().advert.OnAnswer();
    NotifyWindows(UI_MSG_SEARCH_OWN, Search().own = id);
}

void PyCliOnMsg481(u32 id, u32 size, u32 heroCount) {
    PartySearchRecord* record = ClientFind(Search().listings, id);
    if (!record)
        return GameMsgRefuse(__func__, id, "No such listing");
    record->size = size;
    record->heroCount = heroCount;
    NotifyWindows(UI_MSG_SEARCH_CHANGED, PartySearchChangedMsg{id, SEARCH_CHANGED_SIZE});
}

void PyCliOnMsg483(u32 id, u32 category, u32 flags) {
    PartySearchRecord* record = ClientFind(Search().listings, id);
    if (!record || category >= PARTY_SEARCH_CATEGORIES)
        return GameMsgRefuse(__func__, id, "No such listing or category");
    u32 changes = 0;
    if (std::exchange(record->category, category) != category)
        changes |= SEARCH_CHANGED_CATEGORY;
    if (std::exchange(record->flags, flags) != flags)
        changes |= SEARCH_CHANGED_FLAGS;
    if (id == Search().own)
        Search().advert.OnAnswer();
    NotifyWindows(UI_MSG_SEARCH_CHANGED, PartySearchChangedMsg{id, changes});
}

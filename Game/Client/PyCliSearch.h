#pragma once
#include "Base/rtl/Types.h"

#include <optional>
#include <string>

// Parties of the town that look for members, and who of them has asked whom.

constexpr u32 PARTY_SEARCH_CATEGORIES = 5;
constexpr u32 PARTY_SEARCH_HARD_MODE = 0x1;         // a flag of a listing

struct PartySearchRecord {
    u32 id;
    u32 category;
    u32 flags;
    u32 district, language;
    u32 size, heroCount;
    char16_t description[32];
    char16_t leaderName[20];
    u32 primary, secondary, level;                  // of the leader
    u32 orderKey;
};

// Broadcast on changes, as those in ChCliEvent.h. Each carries the id of a listing, the fourth in its record.
enum PartySearchEvent : u32 {
    UI_MSG_SEARCH_ADDED = 0x10000130,               // or replaced
    UI_MSG_SEARCH_OWN = 0x10000131,                 // the own listing, 0: none; no request stands any more
    UI_MSG_SEARCH_REMOVED = 0x10000132,
    UI_MSG_SEARCH_CHANGED = 0x10000133,             // PartySearchChangedMsg
    UI_MSG_SEARCH_REQUEST_RECEIVED = 0x10000134,
    UI_MSG_SEARCH_REQUEST_ENDED = 0x10000135,
    UI_MSG_SEARCH_REQUEST_SENT = 0x10000136,
};
enum PartySearchChange : u32 { SEARCH_CHANGED_SIZE = 0x1, SEARCH_CHANGED_FLAGS = 0x2, SEARCH_CHANGED_CATEGORY = 0x4 };
struct PartySearchChangedMsg { u32 id, changes; };

// What the leader has last asked for counts at once, before the server has answered.
struct PartyAdvert {
    u32 category = 0;
    std::u16string description;
};
std::optional<PartyAdvert> PyCliSearchGetAdvert();  // of the own party; none: it isn't listed
u32  PyCliSearchGetOwnId();                         // of its listing, as soon as the server has one
const PartySearchRecord* PyCliSearchGetRecord(u32 id);              // or null
const PartySearchRecord* PyCliSearchNextRecord(u32& cursor);        // by id; null behind the last
bool PyCliSearchHasSent(u32 id);                    // the own party has asked that one
bool PyCliSearchHasReceived(u32 id);

void PyCliSearchPost(u32 category, const char16_t* description, u32 answeredId);    // only the leader's is sent
void PyCliSearchRemove();
void PyCliSearchSetType(u32 category);              // of the advert that stands
void PyCliSearchAccept(u32 id);                     // also asks a party that has not asked
void PyCliSearchDecline(u32 id);                    // also takes the own request back

#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

#include <optional>
#include <string>

// Parties in the outpost that are looking for members, and requests to join.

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

enum PartySearchChange : u32 { SEARCH_CHANGED_SIZE = 0x1, SEARCH_CHANGED_FLAGS = 0x2, SEARCH_CHANGED_CATEGORY = 0x4 };
struct PartySearchChangedMsg { u32 id, changes; };

// Broadcast after changes, like the events in ChCliEvent.h.
constexpr FrameEvent<u32> UI_MSG_SEARCH_ADDED = 0x10000130;                 // a new listing, or one with new content
// The listing of the player's party, 0: none. Its requests to join may have changed, too.
constexpr FrameEvent<u32> UI_MSG_SEARCH_OWN = 0x10000131;
constexpr FrameEvent<u32> UI_MSG_SEARCH_REMOVED = 0x10000132;               // the listing
constexpr FrameEvent<PartySearchChangedMsg> UI_MSG_SEARCH_CHANGED = 0x10000133;
constexpr FrameEvent<u32> UI_MSG_SEARCH_REQUEST_RECEIVED = 0x10000134;      // the listing
constexpr FrameEvent<u32> UI_MSG_SEARCH_REQUEST_ENDED = 0x10000135;         // the listing
constexpr FrameEvent<u32> UI_MSG_SEARCH_REQUEST_SENT = 0x10000136;          // the listing

// The leader's latest advertisement, even if the server hasn't answered yet.
struct PartyAdvert {
    u32 category = 0;
    std::u16string description;
};
std::optional<PartyAdvert> PyCliSearchGetAdvert();  // of the player's party; empty: it isn't listed
u32  PyCliSearchGetOwnId();                         // the id of its listing, once the server has created it
const PartySearchRecord* PyCliSearchGetRecord(u32 id);              // or null
const PartySearchRecord* PyCliSearchNextRecord(u32& cursor);        // by id; null after the last
bool PyCliSearchHasSent(u32 id);                    // the player's party has asked to join this party
bool PyCliSearchHasReceived(u32 id);

// Advertises the player's party, if the player is the leader. Also asks to join the party `answeredId` if it is listed.
void PyCliSearchPost(u32 category, const char16_t* description, u32 answeredId);
void PyCliSearchRemove();
void PyCliSearchSetType(u32 category);              // of the current advertisement
void PyCliSearchAccept(u32 id);                     // accepts a request, or asks to join
void PyCliSearchDecline(u32 id);                    // declines a request, or cancels the player's

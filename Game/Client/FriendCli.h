#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Net/Conn/GcEvent.h"

// Friends and ignored players, whose lists are stored on the auth server, and players met since the client started.
// Names are compared without regard to the case of A to Z. Records stay at the same address until they are removed.

enum FriendType : u32 { FRIEND_ANY, FRIEND_FRIEND, FRIEND_IGNORED, FRIEND_PARTY_MET, FRIEND_TRADE_MET };
enum FriendStatus : u32 { FRIEND_OFFLINE, FRIEND_ONLINE, FRIEND_BUSY, FRIEND_AWAY, FRIEND_UNSEEN };
constexpr bool FriendIsOnline(u32 status) { return status != FRIEND_OFFLINE && status != FRIEND_UNSEEN; }

struct FriendRecord {
    u32 type;
    u32 status;
    char16_t name[GcNameSize];                      // the name in the player's list
    char16_t characterName[GcNameSize];             // the character being played; may be empty
    u32 id;                                         // never 0
    u32 map;                                        // 0: none
};

struct FriendChangedMsg { const FriendRecord* record; u32 previousStatus; };

constexpr FrameEvent<FriendRecord> UI_MSG_FRIEND_ADDED = 0x10000085;
constexpr FrameEvent<> UI_MSG_FRIENDS_REPLACED = 0x10000086;
constexpr FrameEvent<u32> UI_MSG_FRIEND_REMOVED = 0x10000087;                   // the id of the FriendRecord
constexpr FrameEvent<FriendChangedMsg> UI_MSG_FRIEND_CHANGED = 0x10000088;
constexpr FrameEvent<const char16_t*> UI_MSG_FRIEND_REFUSED = 0x100001B8;       // the requested name

void FriendListStart();                             // starts handling the auth server's events
void FriendListStop();
void FriendCliClear();                              // without notifying the windows

const FriendRecord* FriendEnum(u32& cursor);        // null after the last
const FriendRecord* FriendFindById(u32 id);         // or null
const FriendRecord* FriendFindByName(const char16_t* name);
u32  FriendCount(u32 type);
bool FriendIsIgnored(const char16_t* name);
// Returns false if the player ignores `name`, or only accepts whispers from friends and `name` isn't a friend.
bool FriendMayWhisper(const char16_t* name);

// Changes to players met take effect immediately. Changes to friends and ignored players wait for the server's
// confirmation.
void FriendAdd(const char16_t* name, const char16_t* characterName, u32 type);
void FriendRemove(u32 id);
void FriendSetType(u32 id, u32 type);

u32  FriendGetOwnStatus();
void FriendSetStatus(u32 status);                   // 0 to 3

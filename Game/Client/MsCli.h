#pragma once
#include "Game/Client/MsCliEvent.h"
#include "Host/HostNet.h"

#include <array>

// The mission client: joins and leaves game servers, and knows the instance of a map that the player is in.
// What goes on in the instance is in MsCliMission.h, the lists of matches and tournaments are in MsCliMatch.h.

// The instance
enum MsInstanceType : u32 { MS_OUTPOST, MS_COMBAT, MS_NO_INSTANCE };
u32  MsCliGetInstanceType();
u32  MsCliGetMapId();                           // MAP_NONE outside an instance
u32  MsCliGetMapWorld();                        // these three of the map's record; 0 outside an instance
u32  MsCliGetMapType();                         // its kind
u32  MsCliGetMapFlags();
u32  MsCliGetLastUnflaggedMapId();              // the last map in which the player did more than observe
u32  MsCliGetPendingMapId();                    // where the player returns to, or MAP_NONE; known while observing
u32  MsCliGetPlayerNumber();                    // 0: not known yet
u32  MsCliGetDistrictNumber();                  // 0 outside districts
u32  MsCliGetDistrictLanguage();                // TextLanguages outside districts
bool MsCliGetStateBit0();                       // builds may be changed freely
bool MsCliHasMapFlag4();                        // these two are for developers
bool MsCliHasMapFlag8();
bool MsCliIsObserving();
u32  MsCliGetMarker();                          // names the server's world in a character's summary
void MsCliGetServerAddress(HostAddress* out);   // zeros for none

// What the account may play. Campaigns have a bit each.
u32  MsCliGetChapterMask();
u32  MsCliGetPvpCampaignMask();                 // whose professions and items PvP characters may use
bool MsCliCanCreatePvm();
bool MsCliCanCreatePvp();
void MsCliInvalidateCache();                    // discards what a game server has said about it
void MsCliResetInstance();                      // an account has logged in, maybe the same one
constexpr bool AccountHasAlternateArt() { return false; }

// Who plays
using MsCliKey = std::array<u8, 16>;            // of a character, or of a place such as a guild's hall
inline MsCliKey MsCliKeyOf(const u8 (&bytes)[16]) { return std::to_array(bytes); }
void MsCliClearAccount();                       // what it has unlocked, and who played last
void MsCliSetCharacter(const MsCliKey& key, const char16_t* name);
const char16_t* MsCliGetCharacterName();        // empty: none
bool MsCliIsJoinedCharacter(const MsCliKey* key = nullptr);     // it made the last connection; null: the one who plays
void MsCliClearDistrict();                      // nobody did: there is nothing to rejoin

// The connection. Each attempt ends with UI_MSG_JOIN_ENDED. Over a standing one the party travels.
void MsCliStart();
void MsCliStop();
void MsCliTick(f32 seconds);
void MsCliConnect(u32 districtKind, u32 map, s32 region, u32 district, s32 language);
void MsCliConnectDistrict(const MsCliKey& place);
void MsCliPlayCharacter(s32 card);              // 0 and 1: to the server that creates characters; -1: nothing
void MsCliRetry();
bool MsCliRejoin();                             // tries again, when the last connection was this character's
void MsCliDropRequest();
void MsCliResume();                             // the next end of a connection is no change of servers
bool MsCliHasConnection();
enum MsConnectFlag : u32 {
    MS_CONNECT_ASKING = 0x1,                    // the auth server, for a game server
    MS_CONNECT_JOINING = 0x10,
    MS_CONNECT_TRANSFER = 0x20,                 // with these two the end of the connection is no way out of the game
    MS_CONNECT_CREATED = 0x200,
};
u32  MsCliGetConnectFlags();

void MsCliSendTextLanguage(u32 language);
void MsCliSendAudioLanguage(u32 language);
void MsCliCreateCharacter(const char16_t* name, u32 appearance);

// Between two maps: all clients forget what was theirs only there. The windows aren't told.
void MsCliResetGame();

#pragma once
#include "Game/Client/MsCliEvent.h"
#include "Host/HostNet.h"

#include <array>

// The mission client: connects to game servers, and stores information about the instance that the player is in.
// MsCliMission.h has the state of the mission, MsCliMatch.h the lists of matches and tournaments.

// The instance
enum MsInstanceType : u32 { MS_OUTPOST, MS_COMBAT, MS_NO_INSTANCE };
u32  MsCliGetInstanceType();
u32  MsCliGetMapId();                           // MAP_NONE outside an instance
u32  MsCliGetMapWorld();                        // from the map's record, like the next two; 0 outside an instance
u32  MsCliGetMapType();                         // MAP_KIND_...
u32  MsCliGetMapFlags();                        // MapFlag
u32  MsCliGetLastUnflaggedMapId();              // the last map on which the player wasn't an observer
u32  MsCliGetPendingMapId();                    // the map that an observer will return to, or MAP_NONE
u32  MsCliGetPlayerNumber();                    // 0: not received yet
u32  MsCliGetDistrictNumber();                  // 0 outside districts
u32  MsCliGetDistrictLanguage();                // TextLanguages outside districts
bool MsCliGetStateBit0();                       // attributes and skills can be changed freely
bool MsCliHasMapFlag4();                        // for developers, like the next one
bool MsCliHasMapFlag8();
bool MsCliIsObserving();
u32  MsCliGetMarker();                          // identifies the server's world in a character's summary
void MsCliGetServerAddress(HostAddress* out);   // zeros: none

// Masks of the campaigns that the account can play.
u32  MsCliGetChapterMask();
u32  MsCliGetPvpCampaignMask();                 // campaigns whose professions and items PvP characters can use
bool MsCliCanCreatePvm();
bool MsCliCanCreatePvp();
void MsCliInvalidateCache();                    // discards the campaigns that a game server has allowed
void MsCliResetInstance();                      // after a login, even to the same account
constexpr bool AccountHasAlternateArt() { return false; }

// The character being played
using MsCliKey = std::array<u8, 16>;            // of a character, or of a place such as a guild hall
inline MsCliKey MsCliMakeKey(const u8 (&bytes)[16]) { return std::to_array(bytes); }
void MsCliClearAccount();                       // clears unlocked content, and the last character's data
void MsCliSetCharacter(const MsCliKey& key, const char16_t* name);
const char16_t* MsCliGetCharacterName();        // empty: none
// Returns true if the last connection was made for this character. Null means the current character.
bool MsCliIsJoinedCharacter(const MsCliKey* key = nullptr);
void MsCliClearDistrict();                      // after this, MsCliRejoin does nothing

// Connecting to a game server through the auth server. Each attempt ends with UI_MSG_JOIN_ENDED. For players
// who are already in the game, use PyCliTravelMap instead, which moves the whole party.
void MsCliStart();
void MsCliStop();
void MsCliTick(f32 seconds);
void MsCliConnect(u32 districtKind, u32 map, s32 region, u32 district, s32 language);
void MsCliConnectDistrict(const MsCliKey& place);
void MsCliPlayCharacter(s32 card);              // 0, 1: connects to create a character; -1: does nothing
void MsCliRetry();
bool MsCliRejoin();                             // repeats the last connection if it was this character's
void MsCliDropRequest();                        // cancels the attempt to connect
void MsCliResume();                             // from now on, a disconnect ends the game again
bool MsCliHasConnection();
enum MsConnectFlag : u32 {
    MS_CONNECT_ASKING = 0x1,                    // waiting for the auth server to assign a game server
    MS_CONNECT_JOINING = 0x10,
    MS_CONNECT_TRANSFER = 0x20,                 // with this flag or the next, a disconnect doesn't end the game
    MS_CONNECT_CREATED = 0x200,
};
u32  MsCliGetConnectFlags();

void MsCliSendTextLanguage(u32 language);
void MsCliSendAudioLanguage(u32 language);
void MsCliCreateCharacter(const char16_t* name, u32 appearance);

// Clears the state that the client modules only keep for the current map. Doesn't notify the windows.
void MsCliResetGame();

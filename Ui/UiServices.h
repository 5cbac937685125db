#pragma once
#include "Engine/Frame/Frame.h"
#include "Engine/Sound/Snd.h"
#include "Host/HostNet.h"
#include "Host/HostWindow.h"

// What the shell asks of modules that are still being built. Each line moves to its module's own header with the
// module.

// The world
void AgentViewSetCamera(f32 fieldOfView, f32 rotationSpeed);

// The servers
s32  MisCliGetRegion();                                         // of the district the player is in; -1: none
s32  MisCliGetDistrictLanguage();
enum : u32 { MIS_STATE_TRAVELLED = 0x8 };
u32  MisCliGetState();
void MisCliSendLanguage(u32 kind, u32 language);                // nothing without a game connection
void MsCliStart();
void MsCliStop();
void MsCliSetAccount(const char16_t* address);
void MsCliResetInstance();                                      // another account may play other things
void MsCliGetServerAddress(HostAddress* out);                   // of the game, zeros for none
bool MsCliGetOwnName(char16_t* out, u32 n);                     // of the character that plays; false: none
void MsCliDropRequest();
bool MsCliCanRejoin();                                          // the map that the connection was lost to
bool MsCliRejoin();
void MsCliRetry();
void MsCliPlayCharacter(s32 kind);                              // creates one
void MsCliResume();
void FriendListStart();
void FriendListStop();
void FriendCliClear();
void FriendSetStatus(u32 status);

// Other windows
intptr_t DnStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // how the connection is
intptr_t ActCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // a new account in a territory
intptr_t ActEditProc(const FrameMsg& msg, FrameArg a, FrameArg b);          // the account

// Before there is a device, or when it failed: a window of its own, with a link to the page of that number.
void AlertShow(const char* message, u32 urlId);
bool AlertAsk(const char* message, const char* caption, u32 urlId);

#pragma once
#include "Net/Conn/GcConn.h"
#include "Net/Msg/MsgConn.h"

// The connection to the auth server. It introduces the client, keeps the connection alive and reports its status.

void GcAuthStart();                                     // called when the network starts
void GcAuthStop();
bool AuthSrvDispatch(const GcLinkEvent& event, void*& connection);

MsgConn* GcGetAuthConnection();                         // null if there is none
void GcAuthClearConnection();                           // requests wait for a new connection from now on
// Makes the next request look up all auth servers again, without preferring the one that was used last.
void GcAuthExpireAddresses();
u32  GcGetAuthNonce();                                  // the server's random number for password proofs

s32  GcGetAuthStatus(u32* linkId);                      // 0: ready, -1: connecting, otherwise the error
s32  GcAuthIsReady();
bool GcIsAuthLoggedIn();
void GcLogout();

s32  GcGetAuthHello(s32* territory);                    // returns the status; the territory is -1 if there is none
void GcSetLanguage(u32 language);                       // 0 to 10
u32  GcGetLanguage();
void GcSetPasswordLength(u32 length);                   // of the password that the player is typing
s32  GcSetOnlineStatus(u32 status);
s32  GcSendAuthByte(u32 licence);                       // the version that the player has accepted
void GcSendAuthText(const char16_t* text);

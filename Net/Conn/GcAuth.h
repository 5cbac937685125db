#pragma once
#include "Net/Conn/GcConn.h"
#include "Net/Msg/MsgConn.h"

// The connection to the auth server: introduces the client, keeps the connection alive and knows whether it is of use.

void GcAuthStart();                                     // with the network
void GcAuthStop();
bool AuthSrvDispatch(const GcLinkEvent& event, void*& connection);

MsgConn* GcAuthConnection();                            // or null
void GcAuthForget();                                    // what is asked from now on waits for the next connection
void GcAuthDoubt();                                     // all servers are looked up anew, and any may be asked next
u32  GcAuthNonce();                                     // the server's random number, for password proofs

s32  GcGetAuthStatus(u32* linkId);                      // 0 ready, -1 under way, else why there is none
s32  GcAuthIsReady();
bool GcIsAuthLoggedIn();
void GcLogout();

s32  GcGetAuthHello(s32* territory);                    // the status; the territory is -1 until the server has told it
void GcSetLanguage(u32 language);                       // 0 to 10
u32  GcGetLanguage();
void GcSetPasswordLength(u32 length);                   // of the password that is being typed
s32  GcSetOnlineStatus(u32 status);
s32  GcSendAuthByte(u32 licence);                       // the version that the player accepts
void GcSendAuthText(const char16_t* text);

#pragma once
#include "Net/Conn/GcConn.h"
#include "Net/Msg/MsgConn.h"

// The connection to the auth server: introduces the client, keeps the connection alive and hands out what comes.

void GcAuthStart();                                     // with the network
void GcAuthStop();
bool AuthSrvDispatch(const GcLinkEvent& event, void*& connection);

MsgConn* GcAuthConnection();                            // or null
u32  GcAuthNonce();                                     // the server's random number, for password proofs
void GcAuthForget();                                    // requests wait for the next connection

s32  GcGetAuthStatus(u32* linkId);                      // 0 ready, -1 under way, else why not
s32  GcAuthIsReady();
bool GcIsAuthLoggedIn();
void GcLogout();

s32  GcGetAuthHello(s32* territory);                    // the status; the territory is -1 until the server has said it
void GcSetLanguage(u32 language);                       // 0 to 10
u32  GcGetLanguage();
void GcSetPasswordLength(u32 length);
s32  GcSetOnlineStatus(u32 status);
s32  GcSendAuthByte(u32 licence);
void GcSendAuthText(const char16_t* text);

#pragma once
#include "Net/Conn/GcConn.h"
#include "Net/Msg/MsgConn.h"

// The connection to the game server that hosts the character.

void GcGameStart();                                     // with the network
void GcGameStop();
bool GameSrvDispatch(const GcLinkEvent& event, void*& connection);

// Leaves the present game server and joins another, as the auth server has named it. Answered by GcEventGameServer.
void GcConnectGameServer(u32 a, u32 b, const HostAddress& address, u32 c, u32 d, u32 e);
void GcLeaveGameServer();
bool GcGamePending();                                   // being made, or standing
u32  GcGetGameStatus();                                 // why it ended, 0 while it is pending
MsgConn* GcGetGameConnection();                         // or null

void GcFlushOutput();                                   // once for each frame: sends what both connections have queued
void GcFlushAllOutput();                                // before the network stops, however much went out before
void GcAddToBatch(MsgConn* connection);

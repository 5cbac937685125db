#pragma once
#include "Net/Conn/GcConn.h"
#include "Net/Msg/MsgConn.h"

// The connection to the game server that runs the character's current map.

void GcGameStart();                                     // called when the network starts
void GcGameStop();
bool GameSrvDispatch(const GcLinkEvent& event, void*& connection);

// Leaves the current game server and joins another one. `a` to `e` come from the auth server and are passed on
// unchanged. The answer is GcEventGameServer.
void GcConnectGameServer(u32 a, u32 b, const HostAddress& address, u32 c, u32 d, u32 e);
void GcLeaveGameServer();
bool GcGamePending();                                   // true while a connection is being made or exists
u32  GcGetGameStatus();                                 // why the last connection has ended, or 0
MsgConn* GcGetGameConnection();                         // null if there is none

// Sends the queued output of both connections. Called once per frame.
void GcFlushOutput();
// Like GcFlushOutput, but ignores the limit on how often each connection may send. Called before the network stops.
void GcFlushAllOutput();
void GcAddToBatch(MsgConn* connection);

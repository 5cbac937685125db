#pragma once
#include "Base/rtl/Types.h"

// The port at which this client reaches its servers. It is kept in the archive.
constexpr u16 FcDefaultPort = 6112;     // of all servers

u32  FcGetClientPort();                 // the one that works now, as soon as a file server was reached
u32  FcLoadClientPort();
void FcStoreClientPort(u32 port);

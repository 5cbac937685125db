#pragma once
#include "Base/rtl/Types.h"

// The client stores in the archive at which port it has reached its servers.

constexpr u16 FcDefaultPort = 6112;     // the usual port of all servers

u32  FcGetClientPort();                 // the port at which a file server was reached, or else the stored one
u32  FcLoadClientPort();
void FcStoreClientPort(u32 port);

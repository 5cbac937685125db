#pragma once
#include "Base/rtl/Types.h"

// The client remembers, in the archive, the port on which it reached its servers.

constexpr u16 FcDefaultPort = 6112;     // the usual port of all servers

u32  FcGetClientPort();                 // the port on which a file server was reached, or else the stored one
u32  FcLoadClientPort();
void FcStoreClientPort(u32 port);

#pragma once
#include "Base/rtl/Types.h"

// The port at which this client reaches its servers. It is stored in the archive.
constexpr u16 FcDefaultPort = 6112;     // the usual port of all servers

u32  FcGetClientPort();                 // the port at which a file server was reached, or else the stored one
u32  FcLoadClientPort();
void FcStoreClientPort(u32 port);

#pragma once
#include "Base/rtl/Types.h"

// The port on which the client last reached its servers. It is stored in the archive.

constexpr u16 FcDefaultPort = 6112;     // the usual port of all servers

u32  FcGetClientPort();                 // the port on which a file server was reached, or else the stored one
u32  FcLoadClientPort();
void FcStoreClientPort(u32 port);

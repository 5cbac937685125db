#pragma once
#include "Base/rtl/Types.h"

// The port on which this client reaches its servers. It is stored in the archive.
constexpr u16 FcDefaultPort = 6112;     // of all servers

u32  FcGetClientPort();                 // the port that works now, once a file server has been reached
u32  FcLoadClientPort();
void FcStoreClientPort(u32 port);

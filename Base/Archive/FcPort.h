#pragma once
#include "Base/rtl/Types.h"

// The port at which this client reaches its servers. It is kept in the archive.

u32  FcGetClientPort();
void FcStoreClientPort(u32 port);

#pragma once
#include "Base/rtl/Types.h"

// Impostors: distant models are drawn as images of themselves. They need a device that can render to textures.

void ImpostorSystemInit();
void ImpostorSystemShutdown();
bool ImpostorsAvailable();

#pragma once
#include "Base/rtl/Types.h"

// Impostors: far models are drawn as pictures of themselves. Only on devices that can draw into textures.

void ImpostorSystemInit();
void ImpostorSystemShutdown();
bool ImpostorsAvailable();

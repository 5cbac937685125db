#pragma once
#include "Base/rtl/Types.h"

// Asks for a model that will soon be shown. False while its file is still on its way: ask again. The last 32 models
// that were asked for stay loaded.
bool ModelPreload(const char16_t* name);

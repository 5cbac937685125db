#pragma once
#include "Base/rtl/Types.h"

// Loads a model that will soon be shown. Returns false while its file is loading; call this function again until it
// returns true. The last 32 models stay loaded.
bool ModelPreload(const char16_t* name);

#pragma once
#include "Base/rtl/Types.h"

// Loads a model that will soon be shown. Returns false while its file is loading; call it again then. The last 32
// models stay loaded.
bool ModelPreload(const char16_t* name);

#pragma once
#include "Base/rtl/Types.h"

enum class OsInstance {
    Only,               // and it stays the only one until it ends
    Other,              // the running one's window was brought forward
    OtherWithoutWindow, // none appeared within a minute
};
OsInstance OsSingleInstanceCheck(const char16_t* product);

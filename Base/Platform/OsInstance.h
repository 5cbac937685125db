#pragma once
#include "Base/rtl/Types.h"

enum class OsInstance {
    Only,               // this is the only instance, until it exits or calls OsSingleInstanceRelease
    Other,              // brought another instance's window to the front
    OtherWithoutWindow, // another instance showed no window within a minute
};
OsInstance OsSingleInstanceCheck(const char16_t* product);
void OsSingleInstanceRelease();          // lets other instances start

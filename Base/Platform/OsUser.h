#pragma once
#include "Base/rtl/Types.h"

// The names of the user and the computer, and unique ids.

void OsGetUserName(u32 n, char16_t* out);           // empty if the system has none
void OsGetComputerName(u32 n, char16_t* out);
void OsCreateGuid(u8 (&out)[16]);

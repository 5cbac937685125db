#pragma once
#include "Base/rtl/Types.h"

// Who and where: names that the system gives, and ids that are unique everywhere.

void OsGetUserName(u32 n, char16_t* out);           // empty when the system gives none
void OsGetComputerName(u32 n, char16_t* out);
void OsCreateGuid(u8 (&out)[16]);

#pragma once
#include "Base/rtl/Types.h"

// Licence documents, and the entries in the message of the day that change every week.

constexpr u32 ConstEulaCount = 7;
struct ConstEulaRecord {
    u32 document;
    u32 version;                // players who accepted a lower version are asked again
    u32 files[11];              // one for each text language, 0 to 10
};
const ConstEulaRecord& ConstEulaGet(u32 document);

u32 ConstEulaWeeklyEntryA();
u32 ConstEulaWeeklyEntryB();

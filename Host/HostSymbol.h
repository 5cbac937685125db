#pragma once
#include "Base/rtl/Types.h"

// Names for code addresses, from the program's own symbols and line table.

struct HostSymbol {
    char module[64];            // file name of the program or library
    u64  offset;                // in it; what addr2line takes
    char function[192];         // empty when not known
    char file[128];
    u32  line;                  // 0 when not known
};

// Only system calls and the stack, so a crash report can use it whatever is broken.
void HostSymbolFind(const u64* addresses, u32 count, HostSymbol* out);

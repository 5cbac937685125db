#pragma once
#include "Base/rtl/Types.h"

// Finds the function and the source line that a code address belongs to, using the symbols and line tables of the
// program and its libraries.

struct HostSymbol {
    char module[64];            // file name of the program or library
    u64  offset;                // in the module, as addr2line needs it
    char function[192];         // empty if unknown
    char file[128];
    u32  line;                  // 0 if unknown
};

// Uses only system calls and the stack, so that a crash report can use it in any state.
void HostSymbolFind(const u64* addresses, u32 count, HostSymbol* out);

#pragma once
#include "Base/rtl/Types.h"

// Replacing the program by a newer build while it runs: the new file takes the old one's place whole
// (OsPatchWriteFile), and is started. The caller of OsPatchInstall ends its process afterwards; the new one waits for
// that in OsPatchOnStart, so that it finds the archive free.

void OsPatchOnStart();          // the first step of every start
// Starts the target, or the running program's file when that is null or missing. Ends the program when that fails.
void OsPatchInstall(const char16_t* target, bool imageOption);
bool OsPatchLaunch(const char16_t* program, bool imageOption);      // with this process's own options
bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size);    // whole, or the old file stays

#pragma once
#include "Base/rtl/Types.h"

// Replaces the program by a newer build while it runs. OsPatchWriteFile replaces the file, and OsPatchInstall starts
// it. The caller then ends its own process. The new process waits for that in OsPatchOnStart, so that no other process
// uses the archive when it starts.

void OsPatchOnStart();          // the first step of every start
// Starts the target, or if that is null or missing, the file of the running program. Exits if that fails.
void OsPatchInstall(const char16_t* target, bool imageOption);
bool OsPatchLaunch(const char16_t* program, bool imageOption);      // with the options of this process
bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size);    // if it fails, the old file stays

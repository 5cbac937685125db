#pragma once
#include "Base/rtl/Types.h"

// Replaces the running program with a newer build. OsPatchWriteFile replaces the file, and OsPatchInstall starts it.
// The caller then ends its own process. The new process waits for that end in OsPatchOnStart, because only one process
// may use the archive.

void OsPatchOnStart();          // the first step of every start
// Starts the target or, if it is null or missing, the file of the running program. Exits if that fails.
void OsPatchInstall(const char16_t* target, bool imageOption);
bool OsPatchLaunch(const char16_t* program, bool imageOption);      // with the options of this process
bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size);    // if it fails, the old file stays
// Replaces a whole program file, which all users may then run. If that fails, logs the error, and the old file stays.
bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size);
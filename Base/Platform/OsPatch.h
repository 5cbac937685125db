#pragma once
#include "Base/rtl/Types.h"

// Replaces the running program with a newer build. OsPatchWriteFile replaces the file, and OsPatchInstall starts it.
// The caller then exits. The new process waits for this in OsPatchOnStart, because only one process may use the archive
// at a time.

void OsPatchOnStart();          // the first step of every start
// Starts the target or, if it is null or missing, the file of the running program. Exits if that fails.
void OsPatchInstall(const char16_t* target, bool imageOption);
bool OsPatchLaunch(const char16_t* program, bool imageOption);      // with the options of this process
// Replaces a program file in a single step, and allows all users to run it. If that fails, logs the error and leaves
// the old file in place.
bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size);

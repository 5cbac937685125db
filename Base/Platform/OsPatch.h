#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// Replacing the running program by a newer build.

bool OsPatchOnStart();          // false: another copy was started in this one's place, which must end
// Writes the image beside the target and starts it from there; without an image the target itself is started. The
// caller ends the process afterwards. A null or missing target means the running program.
void OsPatchInstall(const void* image, u32 size, const char16_t* target, bool imageOption);
bool OsPatchLaunch(const char16_t* program, bool imageOption);      // with this process's own options
bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size, u32 waitMs);    // whole, or the old file stays
bool OsPatchReadFile(const char16_t* path, std::vector<u8>& out);
void OsPatchLock();             // between processes; waits until another update has ended
void OsPatchUnlock();
bool OsPatchIsCopy(const char16_t* program);                        // named like a copy that an update left

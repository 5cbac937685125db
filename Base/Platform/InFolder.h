#pragma once
#include "Base/Platform/OsPath.h"

// The folder that the program is installed in. Call InInstallInit first.

void InGetDefaultInstallFolder(u32 n, char16_t* out);       // the suggested folder
bool InChooseInstallFolder(u32 n, char16_t* path);          // the dialog starts with this path; false: cancelled
bool InCheckInstallFolder(u32 n, char16_t* path);           // shows an error if unusable; makes the path absolute

// Creates the folder with its parents, and tries to write there. Returns 0 or the system's error. `createdFolderCount`
// is the number of folders that didn't exist.
u32  InPrepareInstallFolder(u32 n, char16_t* path, u32& createdFolderCount);

#pragma once
#include "Base/Platform/OsPath.h"

// The folder that the program is installed into. InInstallInit comes first.

void InGetDefaultInstallFolder(u32 n, char16_t* out);       // the proposal
bool InChooseInstallFolder(u32 n, char16_t* path);          // a dialog that begins with this path; true: it is the chosen one
bool InCheckInstallFolder(u32 n, char16_t* path);           // shows what is wrong with it; the path becomes a full one

// Makes the folder and tries to write there. 0, or the system's error; created counts the folders that were not there.
u32  InPrepareInstallFolder(u32 n, char16_t* path, u32& created);

#pragma once
#include "Base/rtl/Types.h"

// The web pages that the client can open, by number.

void OsUrlSetLanguage(u32 language);            // 0 to 10; any other means 0
void OsUrlFormat(u32 entry, u32 n, char* out);
void OsUrlFormatEx(u32 entry, const char* argument, u32 n, char* out);
void OsUrlFormatSearch(const char16_t* text, u32 n, char* out);     // in the game's wiki
void OsUrlOpen(u32 entry);
bool OsShellOpen(const char* address);          // http and https only
bool OsShellOpenW(const char16_t* path);        // the client's own log

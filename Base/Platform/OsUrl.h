#pragma once
#include "Base/rtl/Types.h"

// The web pages that the client can open, by number (1 to 51). Their scheme and host are deployment settings.

void OsUrlSetLanguage(u32 language);            // 0 to 10; any other means 0
void OsUrlFormat(u32 entry, u32 n, char* out);
// The argument names a page of the game's wiki and may be empty; other entries take none.
void OsUrlFormatEx(u32 entry, const char* argument, u32 n, char* out);
void OsUrlFormatSearch(const char16_t* text, u32 n, char* out);     // in the game's wiki
void OsUrlEscape(char* out, const char* text, u32 n);   // for use in an address; 3 bytes for each and 1 hold any text
void OsUrlOpen(u32 entry);
bool OsShellOpen(const char* address);          // http and https only
bool OsShellOpenW(const char16_t* path);        // the client's own log

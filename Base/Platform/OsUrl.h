#pragma once
#include "Base/rtl/Types.h"

// The web pages that the client can open, by number (1 to 51). Their scheme and host come from the deployment settings.

void OsUrlSetLanguage(u32 language);            // 0 to 10; any other means 0
void OsUrlFormat(u32 entry, u32 n, char* out);
// `argument` is the name of a page in the game's wiki and may be empty. Other entries take none.
void OsUrlFormatEx(u32 entry, const char* argument, u32 n, char* out);
void OsUrlFormatSearch(const char16_t* text, u32 n, char* out);     // searches the game's wiki
void OsUrlEscape(char* out, const char* text, u32 n);   // needs up to 3 bytes for each character and a terminator
void OsUrlOpen(u32 entry);
bool OsShellOpen(const char* address);          // http and https only
bool OsShellOpenW(const char16_t* path);        // only the client's own log

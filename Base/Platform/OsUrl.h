#pragma once
#include "Base/rtl/Types.h"

// The web pages that the client can open, by number (1 to 51). Their scheme and host come from the deployment settings.

void OsUrlSetLanguage(u32 language);            // 0 to 10; any other means 0
void OsUrlFormat(u32 entry, u32 n, char* out);
// `argument` replaces the name of the entry's wiki page, unless it is empty. It must be empty for all other entries.
void OsUrlFormatEx(u32 entry, const char* argument, u32 n, char* out);
void OsUrlFormatSearch(const char16_t* text, u32 n, char* out);     // searches the game's wiki
void OsUrlEscape(char* out, const char* text, u32 n);   // needs up to 3 bytes for each character and a terminator
void OsUrlOpen(u32 entry);
bool OsShellOpen(const char* address);          // http and https only
bool OsShellOpenW(const char16_t* path);        // only the client's own log

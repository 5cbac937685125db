#pragma once
#include "Host/HostSettings.h"

// The settings store. Every function accepts a null key, which means that the key couldn't be opened.

HostKey* OsRegCreateKey(HostHive root, const char16_t* path);   // for reading and writing
HostKey* OsRegOpenKey(HostHive root, const char16_t* path, bool write = false);
u32  OsRegDeleteKey(HostHive root, const char16_t* path);       // returns the system's error, or 0
void OsRegCloseKey(HostKey* key);
void OsRegGetString(HostKey* key, const char16_t* name, u32 n, char16_t* out);    // empty if there is no such value
bool OsRegGetInt(HostKey* key, const char16_t* name, u32& out);
void OsRegSetString(HostKey* key, const char16_t* name, const char16_t* text);
void OsRegSetInt(HostKey* key, const char16_t* name, u32 value);
u32  OsRegDeleteValue(HostKey* key, const char16_t* name);
// Reads a value that another program has stored. The machine's settings take priority over the user's.
void OsRegGetSoftwareString(const char16_t* vendor, const char16_t* name, char16_t* out, u32 n);

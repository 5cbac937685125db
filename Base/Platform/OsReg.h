#pragma once
#include "Host/HostSettings.h"

// The settings store. Every operation accepts a null key, which stands for one that could not be opened.

HostKey* OsRegCreateKey(HostHive root, const char16_t* path);   // for reading and writing
HostKey* OsRegOpenKey(HostHive root, const char16_t* path, bool write = false);
u32  OsRegDeleteKey(HostHive root, const char16_t* path);       // the system's error, 0 when deleted
void OsRegCloseKey(HostKey* key);
void OsRegGetString(HostKey* key, const char16_t* name, u32 n, char16_t* out);    // empty when there is none
bool OsRegGetInt(HostKey* key, const char16_t* name, u32& out);
void OsRegSetString(HostKey* key, const char16_t* name, const char16_t* text);
void OsRegSetInt(HostKey* key, const char16_t* name, u32 value);
u32  OsRegDeleteValue(HostKey* key, const char16_t* name);
// A value of another program's software, the machine's before the user's.
void OsRegGetSoftwareString(const char16_t* vendor, const char16_t* name, char16_t* out, u32 n);

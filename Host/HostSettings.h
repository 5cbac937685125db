#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// The settings store of the user and of the machine: one text file each, in which a line with a key's path in square
// brackets is followed by its values, name="text" or name=number. Keys and names compare without regard to case.
// Every call reads the file anew and every change replaces it whole, so several processes can share it.

struct HostKey;

enum class HostHive { User, Machine };                // an ordinary user can only read the machine's
HostKey* HostKeyOpen(HostHive hive, const char16_t* path, bool create, bool write);
void HostKeyClose(HostKey* key);
bool HostKeyGetText(HostKey* key, const char16_t* name, char16_t* out, u32 n);    // only a text value
bool HostKeyGetNumber(HostKey* key, const char16_t* name, u32& out);              // only a number
bool HostKeySetText(HostKey* key, const char16_t* name, const char16_t* text);
bool HostKeySetNumber(HostKey* key, const char16_t* name, u32 value);
std::vector<std::u16string> HostKeyNames(HostKey* key);                           // of its values
u32  HostKeyDeleteValue(HostKey* key, const char16_t* name);                      // 0, or error 2
u32  HostKeyDelete(HostHive hive, const char16_t* path);                          // 5 while it has subkeys

#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// The settings of the user and of the machine. Each store is a text file of keys and their values: a line with the
// key's path in square brackets, followed by lines such as name="text" or name=number. Keys and names aren't
// case-sensitive. Every call reads the file again, and every change replaces the whole file, so several processes can
// share it.

struct HostKey;

enum class HostHive { User, Machine };                // normal users can only read the machine's settings
HostKey* HostKeyOpen(HostHive hive, const char16_t* path, bool create, bool write);
void HostKeyClose(HostKey* key);
bool HostKeyGetText(HostKey* key, const char16_t* name, char16_t* out, u32 n);    // only a text value
bool HostKeyGetNumber(HostKey* key, const char16_t* name, u32& out);              // only a number
bool HostKeySetText(HostKey* key, const char16_t* name, const char16_t* text);
bool HostKeySetNumber(HostKey* key, const char16_t* name, u32 value);
std::vector<std::u16string> HostKeyNames(HostKey* key);                           // the names of its values
u32  HostKeyDeleteValue(HostKey* key, const char16_t* name);                      // 0, or error 2
u32  HostKeyDelete(HostHive hive, const char16_t* path);                          // 5 while it has subkeys

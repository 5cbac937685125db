#pragma once
#include "Base/rtl/Types.h"

// Files and folders. Paths are UTF-16 with backslashes and no drive letter.

struct HostFile;
struct HostFind;

enum : u32 { HostFileRead = 1, HostFileWrite = 2, HostFileCreate = 4, HostFileReplace = 8,
             HostFileShareRead = 0x10, HostFileTemporary = 0x20, HostFilePrivate = 0x40 };
// Attributes: 1 folder, 2 hidden, 4 read-only, 8 link, 0x10 neither file nor folder.
struct HostFileInfo { u64 size, writeTime; u32 attributes; };
HostFile* HostFileOpen(const char16_t* path, u32 mode);
void HostFileClose(HostFile* file);
bool HostFileGetInfo(HostFile* file, HostFileInfo& out);
u32  HostFileReadAt(HostFile* file, u64 offset, void* data, u32 size);        // bytes read; short at the end
bool HostFileReadCached(HostFile* file, u64 offset, void* data, u32 size);    // false if that requires reading the disk
u32  HostFileWriteAt(HostFile* file, u64 offset, const void* data, u32 size); // short on failure
bool HostFileSetSize(HostFile* file, u64 size);
bool HostFileFlush(HostFile* file);
bool HostPathGetInfo(const char16_t* path, HostFileInfo& out);
bool HostPathIsSame(const char16_t* a, const char16_t* b);      // whether both are the same file, even through links
bool HostPathDelete(const char16_t* path);            // a file
bool HostPathMove(const char16_t* from, const char16_t* to, bool replace);   // `replace`: even if `to` exists
bool HostPathMakeFolder(const char16_t* path);        // only the last level
bool HostPathRemoveFolder(const char16_t* path);      // must be empty
bool HostPathShare(const char16_t* path);             // makes a program file executable
u64  HostPathFreeSpace(const char16_t* path);
// Writes as much of the absolute path as fits. Returns its full length, or 0 on failure.
u32  HostPathGetFull(const char16_t* path, const char16_t* baseOrNull, char16_t* out, u32 n);
bool HostPathGetCurrent(char16_t* out, u32 n);
bool HostPathSetCurrent(const char16_t* path);
bool HostPathGetProgram(char16_t* out, u32 n);
enum class HostFolder { Temporary, Documents, Programs, AppData, AllUsers };
bool HostPathGetFolder(HostFolder folder, bool create, char16_t* out, u32 n);
struct HostFindEntry { HostFileInfo info; char16_t name[260]; };
HostFind* HostFindOpen(const char16_t* pattern);      // null: error 2 if nothing matches, 3 if there is no folder
bool HostFindNext(HostFind* find, HostFindEntry& out);
void HostFindClose(HostFind* find);

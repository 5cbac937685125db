#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// Paths, folders and searches. Paths are UTF-16 with backslashes; n counts units with the terminator.

constexpr u32 OsPathMax = 260;
constexpr u32 OsPathPartMax = 256;          // drive, directory, name or extension

void OsGetExePath(char16_t* out, u32 n);    // the program file
void GetDir(char16_t* out, u32 n);          // the current folder
u32  OsGetTempDir(char16_t* out, u32 n);    // its length, 0 when out holds only the fallback
void GetPersonalDir(char16_t* out, u32 n);  // the user's documents
bool OsSetCurrentDir(const char16_t* path);
void OsSetCurrentDirToProgramDir();

// False with out empty when there is no such path or it does not fit. out may be the path itself.
bool OsPathGetFull(char16_t* out, const char16_t* path, u32 n);
bool OsPathGetFullFrom(char16_t* out, const char16_t* path, u32 n, const char16_t* baseFolder);

std::u16string OsPathToShow(const char16_t* path);      // as the user would write it, which the calls above understand

// Any part may be null; none may be the path itself. Parts have OsPathPartMax units.
void OsPathSplit(const char16_t* path, char16_t* drive, char16_t* directory, char16_t* name, char16_t* extension);
void OsPathMake(char16_t* out, u32 n, const char16_t* drive, const char16_t* directory, const char16_t* name,
                const char16_t* extension);

constexpr u32 OsPathFromIsFolder = 2;       // else the folder that from lies in
bool OsPathMakeRelative(char16_t* out, u32 fromFlags, const char16_t* from, u32 toFlags, const char16_t* to, u32 n);
bool OsPathIsRelative(const char16_t* path);
const char16_t* OsPathFindFileName(const char16_t* path);
const char16_t* OsPathFindExtension(const char16_t* path);      // with its dot; the end of the path when there is none

bool OsPathIsFile(const char16_t* path);
bool OsDeleteFile(const char16_t* path);
// Whole, or what was there before stays. Without a flush it is quicker, and a power cut may cost it.
bool OsWriteFile(const char16_t* path, const void* data, u32 size, bool flushes = true);

enum : u32 { PathFindFile = 1, PathFindFolder = 2, PathFindHidden = 4, PathFindSystem = 8, PathFindDeep = 0x10 };
struct PathFindEntry {
    u32 kind;               // PathFindFile or PathFindFolder, with PathFindHidden
    u64 size;
    u64 writeTime;
    char16_t path[OsPathMax];
};
// Adds what matches the pattern; PathFindDeep also looks in every folder below.
void PathFindFiles(std::vector<PathFindEntry>& out, const char16_t* pattern, u32 flags);

enum : u32 { OsPathWhole = 1, OsPathReportExisting = 2, OsPathSystemErrors = 4, OsPathIsOfFile = 8 };
enum : u32 { OsPathOk = 0, OsPathFailed = 1, OsPathDenied = 2, OsPathFileInTheWay = 3, OsPathExists = 4 };
// OsPathWhole: every missing folder on the way too. OsPathIsOfFile: the path names a file, its folder is meant.
// created counts the folders that were not there before.
u32  OsCreateDirectoryPath(const char16_t* path, u32 flags, u32* created = nullptr);
// Removes the folder when it is empty, and with OsPathWhole its parents too as long as they are; at most levels of
// them, so that whoever takes back a creation leaves alone what was there before.
void OsRemoveDirectoryPath(const char16_t* path, u32 flags, u32 levels);

void OsFileAllowEveryone(const char16_t* path);     // a program file becomes runnable; who may write stays as it is

#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// Paths, folders and file searches. Paths are UTF-16 with backslashes. `n` is the size of a buffer in units, including
// the terminator.

constexpr u32 OsPathMax = 260;
constexpr u32 OsPathPartMax = 256;          // drive, directory, name or extension

void OsGetExePath(char16_t* out, u32 n);    // the program file
void GetDir(char16_t* out, u32 n);          // the current folder
u32  OsGetTempDir(char16_t* out, u32 n);    // returns the length, or 0 if `out` only holds a fallback
void GetPersonalDir(char16_t* out, u32 n);  // the user's documents
bool OsSetCurrentDir(const char16_t* path);
void OsSetCurrentDirToProgramDir();

// Returns false and empties `out` if the path doesn't exist or doesn't fit. `out` may be the same buffer as `path`.
bool OsPathGetFull(char16_t* out, const char16_t* path, u32 n);
bool OsPathGetFullFrom(char16_t* out, const char16_t* path, u32 n, const char16_t* baseFolder);

std::u16string OsPathForDisplay(const char16_t* path);    // as the user would write it; accepted by the functions above

// Any part may be null, but none may be the same buffer as `path`. Each has a size of OsPathPartMax units.
void OsPathSplit(const char16_t* path, char16_t* drive, char16_t* directory, char16_t* name, char16_t* extension);
void OsPathMake(char16_t* out, u32 n, const char16_t* drive, const char16_t* directory, const char16_t* name,
                const char16_t* extension);

constexpr u32 OsPathFromIsFolder = 2;       // otherwise `from` is a file, and the path starts at its folder
// Returns false if the two paths have no folder in common. `toFlags` has no effect.
bool OsPathMakeRelative(char16_t* out, u32 fromFlags, const char16_t* from, u32 toFlags, const char16_t* to, u32 n);
bool OsPathIsRelative(const char16_t* path);
const char16_t* OsPathFindFileName(const char16_t* path);
const char16_t* OsPathFindExtension(const char16_t* path);      // with the dot; the path's end without an extension

bool OsPathIsFile(const char16_t* path);
bool OsDeleteFile(const char16_t* path);
// Replaces a file in a single step. If that fails, the old file is left in place. Skipping the flush is faster, but the
// new file may then be lost in a power failure.
bool OsWriteFile(const char16_t* path, const void* data, u32 size, bool flush = true);

enum : u32 { PathFindFile = 1, PathFindFolder = 2, PathFindHidden = 4, PathFindSystem = 8, PathFindDeep = 0x10 };
struct PathFindEntry {
    u32 kind;               // PathFindFile or PathFindFolder, with PathFindHidden
    u64 size;
    u64 writeTime;
    char16_t path[OsPathMax];
};
// Adds all entries that match the pattern. With PathFindDeep, or if the pattern contains "**", also searches all
// subfolders.
void PathFindFiles(std::vector<PathFindEntry>& out, const char16_t* pattern, u32 flags);

enum : u32 { OsPathWithParents = 1, OsPathReportExisting = 2, OsPathSystemErrors = 4, OsPathNamesFile = 8 };
enum : u32 { OsPathOk = 0, OsPathFailed = 1, OsPathDenied = 2, OsPathBlockedByFile = 3, OsPathExists = 4 };
// OsPathWithParents: also create missing parent folders. OsPathNamesFile: the path names a file, and the folder of that
// file is created. `created` is the number of folders that didn't exist.
u32  OsCreateDirectoryPath(const char16_t* path, u32 flags, u32* created = nullptr);
// Removes the folder if it is empty. With OsPathWithParents, also removes at most `levels` of its parents, as long as
// they are empty. To undo OsCreateDirectoryPath, pass the number of folders that it created.
void OsRemoveDirectoryPath(const char16_t* path, u32 flags, u32 levels);

void OsFileAllowEveryone(const char16_t* path);     // makes a program file executable; write access stays as it is

#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// The dependency list: the current version of every content file, and the files that must be present before it. The
// stored list consists of u32 values. It begins with a 0. Each entry has the version id, the file id, the ids of the
// files that it depends on, and a 0 at the end. Entries with invalid ids, or with ids that the client uses for its own
// files, are ignored.

struct FcVersion {
    u32 versionId;
    u32 fileId;
};

enum FcDepError : u32 {
    FcDepOk = 0,
    FcDepTooShort = 1,
    FcDepBadFormat = 2,
    FcDepNoVersion = 3,
    FcDepNoFile = 4,
    FcDepUnterminated = 5,
};

// Reads a list into the global dependency table, which any thread may use. Entries before an error are kept. If a file
// has several entries, the first one is used.
FcDepError FcDepParse(u32 size, const void* data);
void FcDepClear();
void FcDepListAll(TArray<FcVersion>& files, u32 first = 0, u32 maxCount = ~0u);

// Replaces a list of requested files with the list of files to download, in order. Only the file ids of the requested
// files are read. Each file occurs once, after the files it depends on. Without `withDependencies`, only the requested
// files are listed. Unknown files are dropped.
void FcDepSort(TArray<FcVersion>& files, bool withDependencies);

// Reads a list without changing the table.
FcDepError FcDepParsePairs(u32 size, const void* data, TArray<FcVersion>& files);

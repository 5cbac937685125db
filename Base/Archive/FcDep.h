#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// The dependency list: the current version of every content file, and the files that must be present before it. The
// stored list begins with a zero word. Each entry is the version id, the file id, the ids of the files it depends on,
// and a zero word. Entries that would replace the client's own files are ignored.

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

// The only table in the running client; any thread may use it. Entries before an error are kept. If a file has several
// entries, the first one counts.
FcDepError FcDepParse(u32 size, const void* data);
void FcDepClear();
void FcDepListAll(TArray<FcVersion>& out, u32 first = 0, u32 most = ~0u);

// Replaces a list of wanted files, of which only the file ids are read, by all files to download, in order. Each file
// occurs once, after the files it depends on. Without `withDependencies`, those are left out. Unknown files are
// dropped.
void FcDepSort(TArray<FcVersion>& files, bool withDependencies);

// Reads a list without changing the table.
FcDepError FcDepParsePairs(u32 size, const void* data, TArray<FcVersion>& out);

#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// The dependency list: for every content file its current version and the files that must be there before it.
// As data: a zero word, then for each file its version id, its file id, the file ids it depends on and a zero word.
// Entries that would replace the client's own files are left out.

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

// The one table of the running client; any thread may use it. What was read before an error stays, and of several
// entries for one file the first one counts.
FcDepError FcDepParse(u32 size, const void* data);
void FcDepClear();
void FcDepListAll(TArray<FcVersion>& out, u32 first = 0, u32 most = ~0u);

// Replaces the wanted files, of which only the ids are read, by everything to fetch, in order: each file once and
// behind the files it depends on, or without those when they are not wanted. Files that the table does not know are
// dropped.
void FcDepSort(TArray<FcVersion>& files, bool withDependencies);

// Reads a list without touching the table.
FcDepError FcDepParsePairs(u32 size, const void* data, TArray<FcVersion>& out);

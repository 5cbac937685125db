#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// The dependency list: for every content file its current version and the files that must be there before it.
// As data: a zero word, then for each file its version id, its file id, the file ids it depends on and a zero word.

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

// The one table of the running client. What was read before an error stays.
u32  FcDepParse(u32 size, const void* data);
void FcDepClear();
void FcDepListAll(TArray<FcVersion>& out);

// Replaces the wanted files by everything to fetch, in order: each file behind the files it depends on.
// Files that the table does not know are dropped. work is kept by the caller between calls.
struct FcDepWork;
void FcDepSort(TArray<FcVersion>& files, FcDepWork** work, bool noExpansion);
void FcDepFreeWork(FcDepWork* work);

// Reads a list without touching the table.
u32  FcDepParsePairs(u32 size, const void* data, TArray<FcVersion>& out);

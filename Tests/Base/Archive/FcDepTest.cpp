/*
 * Checks how a dependency list is parsed and how files are sorted by it. The parsed list is state
 * that the whole process shares: FcDepParse fills it, FcDepListAll and FcDepSort read it, and
 * FcDepClear empties it, so each test clears it before and after use. A list is a zero followed by
 * entries, each made of a version, a file, the files it depends on and a closing zero.
 */
#include "Base/Archive/FcDep.h"
#include "Base/rtl/Array.h"

#include <gtest/gtest.h>

using Values = std::vector<u32>;

static FcDepError Parse(const Values& values, u32 missingBytes = 0) {
    // The size needn't be a multiple of four: 6 values less 7 bytes are 17 bytes, or 4 whole
    // values and a part of the fifth.
    return FcDepParse(u32(values.size() * 4) - missingBytes, values.data());
}

static Values Sort(const Values& requested, bool withDependencies = true) {
    TArray<FcVersion> files;
    for (u32 id : requested)
        files.Add({0, id});
    FcDepSort(files, withDependencies);
    Values ids;
    for (const FcVersion& file : files) {
        // The files go in with version 0, so the sort must have filled this in from the list. File
        // 11 gets 1011, from the first of its two entries.
        EXPECT_EQ(file.versionId, file.fileId + 1000);
        ids.push_back(file.fileId);
    }
    return ids;
}

TEST(FcDep, ReadsOnlyCompleteEntries) {
    const struct { Values values; u32 missingBytes; FcDepError error; u32 entries; } cases[] = {
        {{0}, 0, FcDepOk, 0},
        {{0, 70, 11, 0}, 0, FcDepOk, 1},
        {{0, 70, 11, 0, 80, 12, 11, 0}, 0, FcDepOk, 2},
        {{0, 70, 3, 0, 70, 10, 0, 2, 11, 0}, 0, FcDepOk, 0},         // files that are reserved for the client
        {{0, 70, 71, 0, 0x80000047, 71, 0, 70, 11, 0}, 0, FcDepOk, 1},  // ids that the archive can't store
        {{0}, 1, FcDepTooShort, 0},
        {{0, 70, 11, 0, 8, 2}, 1, FcDepTooShort, 1},
        {{0, 70, 11, 0, 8, 2}, 7, FcDepTooShort, 1},
        {{1, 7, 1, 0}, 0, FcDepBadFormat, 0},
        {{0, 0, 1, 0}, 0, FcDepNoVersion, 0},
        {{0, 7, 0, 0}, 0, FcDepNoFile, 0},
        {{0, 7, 1}, 0, FcDepUnterminated, 0},
        {{0, 7, 1, 2, 3, 0}, 1, FcDepUnterminated, 0},
    };
    for (const auto& c : cases) {
        FcDepClear();
        EXPECT_EQ(Parse(c.values, c.missingBytes), c.error);
        TArray<FcVersion> listed, pairs;
        FcDepListAll(listed);
        EXPECT_EQ(listed.Count(), c.entries);
        EXPECT_EQ(FcDepParsePairs(u32(c.values.size() * 4) - c.missingBytes, c.values.data(), pairs), c.error);
        EXPECT_EQ(pairs.Count(), c.entries);
    }
    FcDepClear();
}

TEST(FcDep, SortsDependenciesBeforeFiles) {
    FcDepClear();
    // 11 depends on 12 and 13, 12 on 13, 14 and 15 on each other, and 16 on a file that isn't listed. 11 is listed
    // twice.
    ASSERT_EQ(Parse({0, 1011, 11, 12, 13, 0, 1012, 12, 13, 0, 1013, 13, 0, 1014, 14, 15, 0, 1015, 15, 14, 0,
                     1016, 16, 99, 0, 2011, 11, 0}), FcDepOk);
    EXPECT_EQ(Sort({11}), Values({13, 12, 11}));
    EXPECT_EQ(Sort({12, 11}), Values({13, 12, 11}));
    EXPECT_EQ(Sort({12, 11, 12}, false), Values({12, 11}));
    EXPECT_EQ(Sort({14}), Values({15, 14}));
    // Neither the dependency 99 nor the requested file 77 is listed. Both are left out without an
    // error.
    EXPECT_EQ(Sort({16, 77}), Values({16}));
    FcDepClear();

    // The time and memory for a long chain grow only with its length.
    Values chain = {0};
    for (u32 id = 101; id <= 100'100; ++id)
        for (u32 value : {id + 1000, id, id + 1, 0u})
            chain.push_back(value);
    ASSERT_EQ(Parse(chain), FcDepOk);
    EXPECT_EQ(Sort({101}).size(), 100'000u);
    FcDepClear();
}

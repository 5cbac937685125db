#include "Base/Archive/FcDep.h"
#include "Base/rtl/Array.h"

#include <gtest/gtest.h>

using Words = std::vector<u32>;

static FcDepError Parse(const Words& words, u32 missingBytes = 0) {
    return FcDepParse(u32(words.size() * 4) - missingBytes, words.data());
}

static Words Sort(const Words& wanted, bool withDependencies = true) {
    TArray<FcVersion> files;
    for (u32 id : wanted)
        files.Add({0, id});
    FcDepSort(files, withDependencies);
    Words ids;
    for (const FcVersion& file : files) {
        EXPECT_EQ(file.versionId, file.fileId + 1000);
        ids.push_back(file.fileId);
    }
    return ids;
}

TEST(FcDep, ReadsWholeEntriesOnly) {
    const struct { Words words; u32 missingBytes; FcDepError error; u32 entries; } cases[] = {
        {{0}, 0, FcDepOk, 0},
        {{0, 70, 11, 0}, 0, FcDepOk, 1},
        {{0, 70, 11, 0, 80, 12, 11, 0}, 0, FcDepOk, 2},
        {{0, 70, 3, 0, 70, 10, 0, 2, 11, 0}, 0, FcDepOk, 0},         // the client's own files
        {{0, 70, 71, 0, 0x80000047, 71, 0, 70, 11, 0}, 0, FcDepOk, 1},  // ids that the archive can't keep apart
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
        EXPECT_EQ(Parse(c.words, c.missingBytes), c.error);
        TArray<FcVersion> all, pairs;
        FcDepListAll(all);
        EXPECT_EQ(all.Count(), c.entries);
        EXPECT_EQ(FcDepParsePairs(u32(c.words.size() * 4) - c.missingBytes, c.words.data(), pairs), c.error);
        EXPECT_EQ(pairs.Count(), c.entries);
    }
    FcDepClear();
}

TEST(FcDep, FetchesWhatAFileNeedsBeforeIt) {
    FcDepClear();
    // 11 needs 12 and 13, 12 needs 13; 14 and 15 need each other; 16 needs one that is not listed; 11 is listed again.
    ASSERT_EQ(Parse({0, 1011, 11, 12, 13, 0, 1012, 12, 13, 0, 1013, 13, 0, 1014, 14, 15, 0, 1015, 15, 14, 0,
                     1016, 16, 99, 0, 2011, 11, 0}), FcDepOk);
    EXPECT_EQ(Sort({11}), Words({13, 12, 11}));
    EXPECT_EQ(Sort({12, 11}), Words({13, 12, 11}));
    EXPECT_EQ(Sort({12, 11, 12}, false), Words({12, 11}));
    EXPECT_EQ(Sort({14}), Words({15, 14}));
    EXPECT_EQ(Sort({16, 77}), Words({16}));
    FcDepClear();

    // A long chain takes no more than its length.
    Words chain = {0};
    for (u32 id = 101; id <= 100'100; ++id)
        for (u32 word : {id + 1000, id, id + 1, 0u})
            chain.push_back(word);
    ASSERT_EQ(Parse(chain), FcDepOk);
    EXPECT_EQ(Sort({101}).size(), 100'000u);
    FcDepClear();
}

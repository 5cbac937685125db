/*
 * Splits, changes and joins paths with backslashes. The functions write to a buffer whose size
 * counts characters including the terminator. A directory keeps its last backslash, and a dot in a
 * folder name such as "tv.old" doesn't count as the start of an extension.
 */
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"

#include <gtest/gtest.h>

TEST(Path, SplitsAndJoinsPaths) {
    const char16_t* path = u"\\games\\tv.old\\tv.dat";
    char16_t buffer[64];
    auto expectBuffer = [&](const char16_t* expected) { EXPECT_EQ(std::u16string(buffer), expected); };
    PathGetDir(buffer, path, 64);
    expectBuffer(u"\\games\\tv.old\\");
    PathGetName(buffer, path, 64);
    expectBuffer(u"tv.dat");
    PathRemoveExt(buffer, path, 64);
    expectBuffer(u"\\games\\tv.old\\tv");
    PathSetExt(buffer, path, u".bak", 64);
    expectBuffer(u"\\games\\tv.old\\tv.bak");
    PathAddDefaultExt(buffer, path, u".bak", 64);
    expectBuffer(path);
    PathAddDefaultExt(buffer, u"\\games\\tv.old\\tv", u"bak", 64);
    expectBuffer(u"\\games\\tv.old\\tv.bak");
    PathGetDir(buffer, u"tv.dat", 64);
    expectBuffer(u"");

    PathJoin(buffer, u"\\games", u"tv.dat", 64);
    expectBuffer(u"\\games\\tv.dat");
    StrCopyW(buffer, u"\\games", 64);
    // Either input may be the output buffer itself, so joining must not overwrite text that it
    // still needs.
    PathJoin(buffer, buffer, u"tv.dat", 64);
    expectBuffer(u"\\games\\tv.dat");
    StrCopyW(buffer, u"tv.dat", 64);
    PathJoin(buffer, u"\\games\\", buffer, 64);
    expectBuffer(u"\\games\\tv.dat");
    // Nine characters and the terminator fit into 10.
    PathJoin(buffer, u"\\games", u"tv.dat", 10);
    expectBuffer(u"\\games\\tv");
}

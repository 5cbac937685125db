#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"

#include <gtest/gtest.h>

TEST(Path, TakesPathsApartAndPutsThemTogether) {
    const char16_t* path = u"\\games\\tv.old\\tv.dat";
    char16_t out[64];
    auto check = [&](const char16_t* expected) { EXPECT_EQ(std::u16string(out), expected); };
    PathGetDir(out, path, 64);
    check(u"\\games\\tv.old\\");
    PathGetName(out, path, 64);
    check(u"tv.dat");
    PathRemoveExt(out, path, 64);
    check(u"\\games\\tv.old\\tv");
    PathSetExt(out, path, u".bak", 64);
    check(u"\\games\\tv.old\\tv.bak");
    PathAddDefaultExt(out, path, u".bak", 64);
    check(path);
    PathAddDefaultExt(out, u"\\games\\tv.old\\tv", u"bak", 64);
    check(u"\\games\\tv.old\\tv.bak");
    PathGetDir(out, u"tv.dat", 64);
    check(u"");

    PathJoin(out, u"\\games", u"tv.dat", 64);
    check(u"\\games\\tv.dat");
    StrCopyW(out, u"\\games", 64);
    PathJoin(out, out, u"tv.dat", 64);
    check(u"\\games\\tv.dat");
    StrCopyW(out, u"tv.dat", 64);
    PathJoin(out, u"\\games\\", out, 64);
    check(u"\\games\\tv.dat");
    PathJoin(out, u"\\games", u"tv.dat", 10);
    check(u"\\games\\tv");
}

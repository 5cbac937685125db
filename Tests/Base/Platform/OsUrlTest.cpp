/*
 * Checks the addresses that are built from an entry number, the language and an optional argument.
 * The language is set once for the whole program and applies to later calls, so the test that
 * needs it unset belongs to a death test suite, which GoogleTest runs before the others.
 */
#include "Base/Platform/OsUrl.h"

#include <gtest/gtest.h>

TEST(OsUrlDeathTest, RejectsMissingLanguageAndInvalidArguments) {
    char out[256];
    EXPECT_EXIT(OsUrlFormat(4, sizeof out, out), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(OsUrlFormatEx(10, "x", sizeof out, out), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(OsUrlFormat(52, sizeof out, out), testing::ExitedWithCode(1), "");
}

TEST(OsUrl, AddressesDependOnLanguage) {
    struct { u32 language, entry; const char *argument, *address; } cases[] = {
        {3, 1, "", "https://help.practice.localhost/hc/de/3d-init-failure"},
        {0, 1, "", "https://help.practice.localhost/hc/en-us/3d-init-failure"},
        {5, 4, "", "https://www.practice.localhost/es"},
        {11, 4, "", "https://www.practice.localhost/en"},
        {1, 21, "", "https://www.practice.localhost/herald/default.php?id=2&lang=kr"},
        {0, 51, "", "https://www.practice.localhost/herald/default.php?id=23&lang=en"},
        {0, 3, "Skills", "https://wiki.practice.localhost/wiki/Skills"},
        {0, 3, "", "https://wiki.practice.localhost/wiki/List_of_fansites"},
        {0, 20, "", "https://wiki.practice.localhost/wiki/Main_Page"},
        {0, 10, "", "https://account.practice.localhost/"},
        {8, 18, "", "https://account-jp.practice.localhost/account/forget_pw.aspx"},
        {9, 18, "", "https://support.practice.localhost/cgi-bin/ombrix.cfg/php/enduser/std_adp.php?p_faqid=4401"},
    };
    // Language 11 has no page of its own for entry 4 and gets the English one. Entry 3 leads to
    // the page named by its argument, or to a fixed page if that is empty.
    for (const auto& c : cases) {
        char out[256];
        OsUrlSetLanguage(c.language);
        OsUrlFormatEx(c.entry, c.argument, sizeof out, out);
        EXPECT_STREQ(out, c.address);
    }
}

TEST(OsUrl, SearchTextIsEscapedAndTruncatedBetweenCharacters) {
    char out[256];
    OsUrlFormatSearch(u"fire & ice é", sizeof out, out);
    EXPECT_STREQ(out, "https://wiki.practice.localhost/wiki/?search=fire+%26+ice+%C3%A9");
    // The text up to the last plus sign has 58 characters, and the escaped é needs 6 more and a
    // terminator, so 65 in all. A size of 63 has room for %C3 alone, but half a character must not
    // be written.
    for (u32 n : {60, 63}) {
        OsUrlFormatSearch(u"fire & ice é", n, out);
        EXPECT_STREQ(out, "https://wiki.practice.localhost/wiki/?search=fire+%26+ice+") << "only whole characters fit";
    }
    // The size includes the terminator. "a%26" needs 5, so with 4 the whole escape is left out.
    struct { u32 n; const char* result; } cases[] = {{1, ""}, {2, "a"}, {4, "a"}, {5, "a%26"}, {9, "a%26b"}};
    for (const auto& c : cases) {
        OsUrlEscape(out, "a&b", c.n);
        EXPECT_STREQ(out, c.result) << c.n;
    }
}

/*
 * Tests reading and writing of INI profiles by passing text through temporary files. AddText puts
 * text into a profile and SaveToText returns what the profile writes, so a test can compare the
 * two or load the result into a second profile. Values are addressed by section, key and position
 * in a comma-separated list, with a default for missing ones.
 */
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Profile.h"

#include <gtest/gtest.h>

namespace {

// Tests run at the same time, so each has its own file.
std::u16string GetTestPath() {
    // This needs a running test, as there is no current test info outside of one. AddText and
    // SaveToText share the name, which works because both delete the file before they return.
    return StrFormatW(u"Profile%s.tmp", testing::UnitTest::GetInstance()->current_test_info()->name());
}

// Adds UTF-16 text to the profile as if it were one more file. The file is closed before it is
// added, and it must not be deleted until the profile has read it.
void AddText(HProfile profile, const std::u16string& text) {
    HandlePtr<HFile> file(FileOpen(GetTestPath().c_str(), ExeFileWrite));
    FileWrite(file.get(), text.data(), u32(text.size() * 2));
    file.reset();
    EXPECT_TRUE(ProfileAddFile(profile, GetTestPath().c_str()));
    ProfileGetInt(profile, u"", u"", 0);    // files are only read when a value is requested
    FileDelete(GetTestPath().c_str());
}

std::u16string SaveToText(HProfile profile) {
    EXPECT_TRUE(ProfileSave(profile, GetTestPath().c_str()));
    HandlePtr<HFile> file(FileOpen(GetTestPath().c_str(), ExeFileLoad));
    u32 size;
    void* data = FileLoad(file.get(), &size);
    // The size is in bytes, two for a character. The text is copied because the loaded data is
    // released below.
    std::u16string text(static_cast<char16_t*>(data), size / 2);
    FileFreeLoaded(file.get(), data);
    file.reset();
    FileDelete(GetTestPath().c_str());
    return text;
}

}

// Keys before the first section belong to one without a name. A semicolon starts a comment at the
// beginning of a line or after a blank, so "b=1;x" keeps it. Section and key names ignore case,
// and a later value replaces the earlier one: [S] k=1 and [s] K=2 become k=2. Quoted text may
// contain commas and line ends, and text right after the closing quote still belongs to the value.
TEST(IniFile, ParsesSectionsCommentsAndQuotes) {
    // Text is read and saved again, which shows how it was understood.
    struct { std::u16string text, saved; } cases[] = {
        {u"", u""},
        {u"a=1\r\n[S]\r\nb=2", u"[]\r\na=1\r\n\r\n[S]\r\nb=2\r\n\r\n"},
        {u"a=1 ;x\nb=1;x\n;c=1\n d = 1  2\t\n", u"[]\r\na=1\r\nb=1;x\r\nd=1  2\r\n\r\n"},
        {u"a=1,,3\nb=1,\nc\nd=", u"[]\r\na=1,,3\r\nb=1\r\nc=\r\nd=\r\n\r\n"},
        {u"[S\nk=1\n[s]\nK=2\n[open", u"[S]\r\nk=2\r\n\r\n"},
        {u"a=\"x, y\",z\nb=\"two\r\nlines\n\"c=1", u"[]\r\na=\"x, y\",z\r\nb=\"two\nlines\nc=1\"\r\n\r\n"},
        {u"a=1  ", u"[]\r\na=\"1  \"\r\n\r\n"},
        {u"a=\" x \" \n", u"[]\r\na=\" x \"\r\n\r\n"},
    };
    for (const auto& c : cases) {
        HandlePtr<HProfile> profile(ProfileCreate());
        // The text starts with a byte order mark, which the saved file has too.
        AddText(profile.get(), u"\uFEFF" + c.text);
        EXPECT_EQ(SaveToText(profile.get()), u"\uFEFF" + c.saved);
    }
}

TEST(IniFile, RoundTripsValues) {
    HandlePtr<HProfile> profile(ProfileCreate()), copy(ProfileCreate());
    const std::u16string values[] = {u"plain",      u"a,b", u"x ;y", u" blanks ", u"tab\t",
                                     u"two\nlines", u";",   u"=",    u"[x]"};
    // All nine strings become one list under the same key, so a wrongly written comma or quote
    // would also shift the values after it.
    for (u32 i = 0; i < std::size(values); ++i)
        ProfileSetString(profile.get(), u"S", u"k", values[i].c_str(), i);
    AddText(copy.get(), SaveToText(profile.get()));
    // Reading with "s" and "K" shows that names are found regardless of case.
    for (u32 i = 0; i < std::size(values); ++i)
        EXPECT_EQ(ProfileGetString(copy.get(), u"s", u"K", u"missing", i), values[i]);
}

// A quotation mark inside a value is lost on the way through a file, but the blanks and semicolons
// next to it must survive.
TEST(IniFile, SavingPreservesEverythingButQuotes) {
    const struct { const char16_t *stored, *expected; } cases[] = {
        {u"a \";b", u"a ;b"}, {u"\" a", u" a"}, {u"a \"", u"a "}};
    for (const auto& c : cases) {
        HandlePtr<HProfile> profile(ProfileCreate()), copy(ProfileCreate());
        ProfileSetString(profile.get(), u"S", u"k", c.stored, 0);
        AddText(copy.get(), SaveToText(profile.get()));
        EXPECT_EQ(ProfileGetString(copy.get(), u"S", u"k", u"missing", 0), std::u16string(c.expected));
    }
}

TEST(IniFile, LaterFilesOverrideIndividualValues) {
    HandlePtr<HProfile> profile(ProfileCreate());
    AddText(profile.get(), u"\uFEFF[S]\na=1,2,3\n[T]\nb=1");
    // Replaces only the first value, so 1,2,3 becomes 9,2,3. The key c has no value but is listed
    // below.
    AddText(profile.get(), u"\uFEFF[s]\nA=9\nc=");
    EXPECT_EQ(ProfileGetInt(profile.get(), u"S", u"a", 0, 0), 9u);
    EXPECT_EQ(ProfileGetInt(profile.get(), u"S", u"a", 0, 2), 3u);
    // The list has three values, so position 3 gives the default.
    EXPECT_EQ(ProfileGetInt(profile.get(), u"S", u"a", 7, 3), 7u);

    HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(profile.get()));
    // A missing section can be enumerated as well and has no keys.
    HandlePtr<HProfKeyEnum> keys(ProfileEnumKeys(profile.get(), u"S")), none(ProfileEnumKeys(profile.get(), u"U"));
    profile.reset();    // the enumerations still have references to it
    // Names are returned as the first file spelled them, "S" and "a", not "s" and "A".
    EXPECT_EQ(std::u16string(ProfileSectionEnumNext(sections.get())), u"S");
    EXPECT_EQ(std::u16string(ProfileSectionEnumNext(sections.get())), u"T");
    EXPECT_EQ(ProfileSectionEnumNext(sections.get()), nullptr);
    EXPECT_EQ(std::u16string(ProfileKeyEnumNext(keys.get())), u"a");
    EXPECT_EQ(std::u16string(ProfileKeyEnumNext(keys.get())), u"c");
    EXPECT_EQ(ProfileKeyEnumNext(keys.get()), nullptr);
    EXPECT_EQ(ProfileKeyEnumNext(none.get()), nullptr);
}

TEST(IniFile, LogsInvalidNumbers) {
    HandlePtr<HProfile> profile(ProfileCreate());
    AddText(profile.get(), u"\uFEFF[S]\nk=12abc,abc,-5,0x10,2.5");
    // Created before the values are requested, because the messages are logged by the conversion
    // and not while the file is read.
    LogReader* reader = LogReaderCreate(false);
    // Digits followed by other text still count, with a message, but "abc" has none and gives the
    // default 7. The other three values are valid and log nothing, so the reader must be empty
    // after two messages.
    EXPECT_EQ(ProfileGetInt(profile.get(), u"S", u"k", 7, 0), 12u);
    EXPECT_EQ(ProfileGetInt(profile.get(), u"S", u"k", 7, 1), 7u);
    EXPECT_EQ(ProfileGetSignedInt(profile.get(), u"S", u"k", 7, 2), -5);
    EXPECT_EQ(ProfileGetInt(profile.get(), u"S", u"k", 7, 3), 16u);
    EXPECT_EQ(ProfileGetFloat(profile.get(), u"S", u"k", 7, 4), 2.5f);
    LogLevel level;
    EXPECT_EQ(std::u16string(LogReaderNext(reader, &level)),
              u"The profile string [S]:k:'12abc' contains trailing non-whitespace characters.");
    EXPECT_EQ(std::u16string(LogReaderNext(reader, &level)),
              u"The profile string [S]:k:'abc' is not a valid unsigned integer.");
    EXPECT_EQ(level, LOG_ERROR);
    EXPECT_EQ(LogReaderNext(reader, &level), nullptr);
    LogReaderDestroy(reader);
}

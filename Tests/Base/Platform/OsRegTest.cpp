/*
 * Checks reads from the registry with missing keys, wrong types and short buffers. Two text files
 * in the test folder act as the user's and the machine's hive, and the settings are read through
 * an open key or, by vendor, from either hive.
 */
#include "Base/Platform/OsReg.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

TEST(OsReg, MissingKeysAndWrongTypesReadAsEmpty) {
    const TestFolder folder;
    folder.Write("Tolvane/settings", "[Software\\A]\nText=\"12345678901234567890\"\nNumber=7\n");
    folder.Write("machine", "[Software\\B]\nText=\"machine\"\n");
    const std::string machine = folder.native + "/machine";
    HostTestMachineHive(machine.c_str());
    char16_t text[8] = u"before";
    u32 number = 1;
    OsRegGetString(nullptr, u"Text", 8, text);
    EXPECT_EQ(std::u16string(text), u"");
    // A null key leaves the number alone, whereas a value of the wrong type sets it to 0, as
    // checked below.
    EXPECT_FALSE(OsRegGetInt(nullptr, u"Number", number));
    EXPECT_EQ(number, 1u);
    // Writing to a null key only has to return.
    OsRegSetString(nullptr, u"Text", u"x");

    HostKey* key = OsRegOpenKey(HostHive::User, u"Software\\A");
    OsRegGetString(key, u"Text", 8, text);
    // A buffer of 8 holds seven characters and the terminator.
    EXPECT_EQ(std::u16string(text), u"1234567");
    OsRegGetString(key, u"Number", 8, text);
    EXPECT_EQ(std::u16string(text), u"");
    EXPECT_TRUE(OsRegGetInt(key, u"Number", number));
    EXPECT_EQ(number, 7u);
    EXPECT_FALSE(OsRegGetInt(key, u"Text", number));
    EXPECT_EQ(number, 0u);
    OsRegCloseKey(key);

    // A is found in the user's hive, B only in the machine's, and C in neither, which gives an
    // empty string.
    for (const char16_t* vendor : {u"A", u"B", u"C"}) {
        OsRegGetSoftwareString(vendor, u"Text", text, 8);
        EXPECT_EQ(std::u16string(text), *vendor == u'A' ? u"1234567" : *vendor == u'B' ? u"machine" : u"");
    }
    HostTestMachineHive(nullptr);
}

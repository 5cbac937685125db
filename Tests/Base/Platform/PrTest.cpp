/*
 * Checks the program's preferences: their limits, the window placements, and the binary records in
 * which they are stored. The preferences are global state, so the Preferences fixture loads them
 * and resets the account's part before each test. WriteRecord and LoadAccountRecord convert that
 * state to raw bytes and back, which lets tests compare whole states as strings and feed in
 * records of older versions or damaged ones. Settings of the machine are kept in an archive
 * instead and are tested across several runs of a task.
 */
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/Pr.h"
#include "Base/Platform/PrState.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Frame.h"
#include "Host/HostProcess.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

// Starts each test inside an entered stage and with the default account state. The preference
// calls in a test rely on both, and the stage is left only after the test has ended.
struct Preferences : testing::Test {
    Preferences() {
        stage.Enter();
        PrLoad();
        PrResetAccountState();
    }
    ~Preferences() override { stage.Leave(); }

    Stage stage;
};
using PreferencesDeathTest = Preferences;

// Builds a section: the tag, the payload size as 16 bits with the low byte first, and the payload.
// A payload of 33 bytes gets the size bytes 0x21 and 0.
std::string MakeSection(char tag, const std::string& payload) {
    return std::string(1, tag) + char(payload.size()) + char(payload.size() >> 8) + payload;
}

// `record` holds the raw bytes.
void LoadAccountRecord(const std::string& record) { PrLoadAccountRecord(u32(record.size()), record.data()); }

// Settings of this machine, one of each type.
const struct { void (*change)(); bool (*isChanged)(); } MACHINE_SETTINGS[] = {
    {[] { PrSetFlag(PrFlagAutoHideUi, true); }, [] { return PrGetFlag(PrFlagAutoHideUi) != 0; }},
    {[] { PrSetInt(PrIntVolMusic, 20); }, [] { return PrGetInt(PrIntVolMusic) == 20; }},
    {[] { PrSetEnum(PrEnumCharSortOrder, 2); }, [] { return PrGetEnum(PrEnumCharSortOrder) == 2; }},
    {[] { PrSetString(PrStringEmail, u"ann@practice"); }, [] { return *PrGetString(PrStringEmail) == u'a'; }},
};

// Starts with the settings in an archive, changes the first one that hasn't been changed yet, and exits. Returns how
// many had been changed before.
u32 ChangeNextSetting(const void* archivePath, u32) {
    HandlePtr<HArchive> archive(
        FileOpenArchive(static_cast<const char16_t*>(archivePath), ExeFileLoad | ExeFileWrite));
    // Has to come before PrLoad, which reads the settings of the previous run from this archive.
    FileSetDefaultArchive(archive.get());
    Stage stage;
    u32 changedCount = 0;
    stage.Do([&] {
        PrLoad();
        // The settings are changed in the order of the table, so the first unchanged one also
        // tells how many runs came before.
        while (changedCount < std::size(MACHINE_SETTINGS) && MACHINE_SETTINGS[changedCount].isChanged())
            ++changedCount;
        // The last run finds all of them changed and only reads.
        if (changedCount < std::size(MACHINE_SETTINGS))
            MACHINE_SETTINGS[changedCount].change();
        PrFlushOnShutdown();
    });
    // The archive is released before the shutdown.
    archive.reset();
    ExeIoShutdown();                                // waits until the archive is written
    return changedCount;
}

const HostTask TASKS[] = {{"ChangeNextSetting", ChangeNextSetting}, {}};
// Registers the task during static initialization, so that HostTaskRun finds it by name.
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

std::string WriteRecord(PrStore store) {
    TArray<u8> out;
    PrWriteRecord(store, out);
    // Copies by range, so zero bytes within the record are kept.
    return std::string(out.begin(), out.end());
}

}

TEST_F(Preferences, CorrectsOutOfRangeValues) {
    struct { u32 index; s32 value, stored; } cases[] = {
        {PrIntScreenSizeX, 320, 640}, {PrIntWindowPosX, -5, 0},   {PrIntCameraFov, 120, 50},
        {PrIntTextureLod, 1, 1},      {PrIntTerritory, 7, 0},     {PrIntChatState, -3, -3},
    };
    // Values outside the limits are corrected silently when they are set: a width of 320 becomes
    // 640. PrIntChatState takes even -3 as it is.
    for (const auto& c : cases) {
        PrSetInt(c.index, c.value);
        EXPECT_EQ(PrGetInt(c.index), c.stored) << c.index;
    }
    // The valid languages have a gap: 7 is replaced by 0 although the higher 17 is valid.
    EXPECT_EQ(PR_INTS[PrIntLanguage].clamp(7), 0);
    EXPECT_EQ(PR_INTS[PrIntLanguage].clamp(17), 17);
    PrSetEnum(PrEnumUiScale, -1);
    // The state holds the index of the selected choice, while PrGetEnum returns the value of that
    // choice, so index 0 reads as -1.
    EXPECT_EQ(PrGetState().selections[PrEnumUiScale], 0u);
    EXPECT_EQ(PrGetEnum(PrEnumUiScale), -1);
    // 9 isn't one of the choices, so -1 is still read.
    PrSetEnum(PrEnumUiScale, 9);
    EXPECT_EQ(PrGetEnum(PrEnumUiScale), -1);
    PrSetFlag(5, 1);
    // A flag is stored as 0 or 1, whatever nonzero value is passed.
    PrSetFlag(5, 2);
    EXPECT_EQ(PrGetFlag(5), 1u);
    // An id that the store doesn't have gives -1, not a flag.
    EXPECT_EQ(PrFindFlag(23, PrStore::Account), -1);
    EXPECT_EQ(PrIntFromExternal(PR_INTS[PrIntSkillListSortMethod], 9), 0);
}

TEST_F(PreferencesDeathTest, OutOfRangeValueOfStrictPreferenceIsFatal) {
    // Unlike the preferences above, this one isn't corrected: 150 ends the program.
    EXPECT_EXIT(PrSetInt(PrIntVolMusic, 150), testing::ExitedWithCode(1), "out of its range");
}

TEST_F(Preferences, ConvertsBetweenPlacementsAndAnchors) {
    FrameAnchors anchors = {FRAME_EDGE_LEFT | FRAME_EDGE_TOP, 1, 2, 3, 4}, converted;
    PrWindowPlacement placement;
    // Anchors say nothing about visibility. The merge adds PrPlacementShown to the two edges, and
    // the conversion back drops it again.
    PrMergeWindowPlacement(3, anchors, &placement);
    EXPECT_EQ(placement.flags, u32(PrPlacementShown | PrPlacementLeft | PrPlacementTop));
    PrSetWindowPlacement(3, placement);
    EXPECT_FALSE(PrIsWindowPlacementDefault(3));
    PrPlacementToFrameLayout(placement, &converted);
    EXPECT_EQ(converted, anchors);

    struct { f32 x, y; u32 edges; } cases[] = {
        {5, 5, FRAME_EDGE_LEFT | FRAME_EDGE_BOTTOM}, {190, 395, FRAME_EDGE_RIGHT | FRAME_EDGE_TOP},
        {95, 10, FRAME_EDGE_BOTTOM},
    };
    // y grows upwards, so 5 is near the bottom and 395 near the top. An x of 95 is close to the
    // middle of 210 and gives neither left nor right.
    for (const auto& c : cases)
        EXPECT_EQ(PrComputeAnchorFlags(c.x, c.y, 10, 10, 210, 410), c.edges) << c.x;
}

TEST_F(Preferences, AccountRecordsRoundTrip) {
    // Changes settings of each kind, with values that are easily damaged: a negative number, 300,
    // which doesn't fit in a byte, and the first and last key.
    PrSetFlag(0, 1);
    PrSetFlag(18, 0);
    PrSetInt(PrIntVote, -1);
    PrSetInt(PrIntDistrictLanguage, 300);
    PrSetInt(PrIntSkillListSortMethod, 3);
    PrSetString(PrStringSlotOrder, u"c,b,a");
    PrSetWindowVisible(8, false);
    PrSetWindowVisible(61, true);
    PrWindowPlacement moved = {PrPlacementShown | PrPlacementRight | PrPlacementBottom, 700, 338, 500, 128};
    PrSetWindowPlacement(2, moved);
    PrSetWindowPlacement(4, {0, 10, 20, 60, 90});
    u32 keys[PrKeyCount];
    MemCopy(keys, PrGetKeyMap(), sizeof keys);
    keys[0] = keys[PrKeyCount - 1] = 200;
    PrSetKeyMap(PrKeyCount, keys);

    std::string record = WriteRecord(PrStore::Account);
    PrResetAccountState();
    // Proves that the reset had an effect. Otherwise the comparison after loading could succeed
    // without loading anything.
    EXPECT_NE(WriteRecord(PrStore::Account), record);
    LoadAccountRecord(record);
    EXPECT_EQ(WriteRecord(PrStore::Account), record);
    EXPECT_EQ(PrGetInt(PrIntVote), -1);
    EXPECT_EQ(PrGetInt(PrIntSkillListSortMethod), 3);
    EXPECT_EQ(PrGetKeyMap()[0], 200u);
    EXPECT_EQ(PrGetKeyMap()[PrKeyCount - 1], 200u);
    PrWindowPlacement placement;
    PrGetWindowPlacement(2, &placement);
    EXPECT_EQ(MemCompare(&placement, &moved, sizeof moved), 0);
    // Window 8 is visible by default and window 61 hidden, so undoing each change has to make the
    // placement count as default again.
    PrSetWindowVisible(8, true);
    EXPECT_TRUE(PrIsWindowPlacementDefault(8));
    EXPECT_TRUE(PrIsWindowVisible(61));
    PrSetWindowVisible(61, false);
    EXPECT_TRUE(PrIsWindowPlacementDefault(61));

    // A string of the maximum length loses its last character. The remaining record stays intact.
    PrSetString(PrStringSlotOrder, std::u16string(255, u'x').c_str());
    record = WriteRecord(PrStore::Account);
    PrResetAccountState();
    LoadAccountRecord(record);
    EXPECT_EQ(StrLenW(PrGetString(PrStringSlotOrder)), 254u);
}

TEST_F(Preferences, NewAccountStartsWithDefaults) {
    // Taken before any change, so these are the records of the default state.
    const std::string account = WriteRecord(PrStore::Account), character = WriteRecord(PrStore::Character);
    // Neither record contains the machine's flags, so they are left alone.
    for (const PrFlagDef& def : PR_FLAGS)
        if (def.store != PrStore::Machine)
            PrSetFlag(def.flag, !PrGetFlag(def.flag));
    for (u32 index :
         {PrIntDistrictLanguage, PrIntDistrictRegion, PrIntHomeDistrictLanguage, PrIntHomeDistrictRegion, PrIntVote})
        PrSetInt(index, 3);
    // An empty record stands for a new character. It has to reset what the previous character left
    // behind, not keep it.
    PrLoadCharacterRecord(0, nullptr);
    EXPECT_EQ(WriteRecord(PrStore::Character), character) << "a new character must have the defaults";
    PrResetAccountState();
    EXPECT_EQ(WriteRecord(PrStore::Account), account);
    EXPECT_EQ(WriteRecord(PrStore::Character), character);
}

TEST(MachinePreferences, AreKeptUntilNextStart) {
    const TestFolder folder;
    const std::u16string archive = folder.Path(u"Tv.dat");
    // Each run finds one more changed setting than the run before, from 0 to 4. This fails if a
    // type isn't saved, or if a later run loses an earlier change. The path is passed as bytes,
    // two per character, with its terminator.
    for (u32 start = 0; start <= std::size(MACHINE_SETTINGS); ++start)
        EXPECT_EQ(HostTaskRun("ChangeNextSetting", archive.c_str(), u32(archive.size() + 1) * 2), start);
}

// The server stores these records, and other versions of the program read them, so their bytes must not change.
TEST_F(Preferences, CharacterRecordMatchesBinaryFormat) {
    PrSetFlag(13, 0);
    PrSetWindowPlacement(92, {PrPlacementLeft | PrPlacementBottom, 10, 20, 110, 220});
    // The suffix s keeps the zero bytes, at which a plain literal would end when converted to a
    // string.
    EXPECT_EQ(WriteRecord(PrStore::Character),
              "\5\0"s + MakeSection('f', "\x8"s + "\xC0\x3C\0\0\x10\0\0\4"s + "\x40\x38\0\0\x10\0\0\4"s) +
                  MakeSection('s', "") + MakeSection('v', "\0"s) +
                  MakeSection('w', "\xC"s + "\0\0\0\0\0\0\0\0\0\0\0\x40"s + "\x32\xA\x64\xDC\0\0\0"s));
}

TEST_F(Preferences, ReadsCorruptRecordsUpToFirstError) {
    const std::string emptyMask(16, '\0');
    // Bit 72 is bit 0 of byte 9, and bit 36 is bit 4 of byte 4.
    auto mask = [&](u32 bit) {
        std::string bytes = emptyMask;
        bytes[bit / 8] = char(1 << (bit % 8));
        return bytes;
    };
    // The payload is the mask size, 16, followed by two masks, 33 bytes in all. Bit 72 is the
    // stored id of flag 0, so ids differ from flag numbers.
    const std::string flag0 = MakeSection('f', "\x10" + mask(72) + mask(72));
    // An unknown section is skipped by means of its size, so the flag after it is still read. An
    // invalid key instead ends the reading, and the flag after it stays off. The truncated record
    // announces 33 bytes of payload but has only 27.
    struct { const char* name; std::string record; u32 set; } cases[] = {
        {"valid", "\x8\0"s + flag0, 1},
        {"newer", "\x9\0"s + flag0, 0},
        {"too old", "\0\0"s + flag0, 0},
        {"unknown section", "\x8\0"s + MakeSection('z', "abc") + flag0, 1},
        {"truncated", "\x8\0"s + flag0.substr(0, 30), 0},
        {"a character's flag", "\x8\0"s + MakeSection('f', "\x10" + mask(36) + mask(36)), 0},
        {"a key that doesn't exist", "\x8\0"s + MakeSection('K', "\1\0\x75\0\1\0"s) + flag0, 0},
        {"empty", "", 0},
    };
    for (const auto& c : cases) {
        // Needed for each case, as flag 0 would otherwise stay set from an earlier one.
        PrResetAccountState();
        LoadAccountRecord(c.record);
        EXPECT_EQ(PrGetFlag(0), c.set) << c.name;
        // Flag 11 is on by default, and no record here may change it.
        EXPECT_EQ(PrGetFlag(11), 1u) << c.name;
    }
}

TEST_F(Preferences, UpgradesOldRecords) {
    // Version 1 stores only the flags with the ids 3 to 6, and the last of them is inverted.
    LoadAccountRecord("\1\0f\x28\0k\1\7\x63"s);
    // The flag byte 0x28 has bits 3 and 5 set, so ids 3 and 5 are on and id 4 is off.
    EXPECT_EQ(PrGetFlag(23), 1u);    // id 3
    EXPECT_EQ(PrGetFlag(47), 0u);    // id 4
    EXPECT_EQ(PrGetFlag(22), 1u);    // id 5
    // The key section has one entry, which assigns 0x63 to key 7.
    EXPECT_EQ(PrGetKeyMap()[7], 0x63u);

    // Version 3: window 44 (id 47) is hidden, window 0 (id 49) stays visible.
    PrResetAccountState();
    // The mask has 8 bytes. Bit 7 of byte 5 is id 47, and bit 1 of byte 6 is id 49. Both windows
    // have the same five bytes of data, so the different results come from the ids alone.
    LoadAccountRecord("\3\0w\x8\0\0\0\0\0\x80\2\0"s + "\x63\1\1\1\1"s + "\x63\1\1\1\1"s);
    EXPECT_FALSE(PrIsWindowVisible(44));
    EXPECT_TRUE(PrIsWindowVisible(0));

    // Records up to version 7 reset some windows.
    struct { char version; bool window6, window17; } cases[] = {{4, false, true}, {5, true, false}, {8, false, false}};
    for (const auto& c : cases) {
        // Gives both windows a placement that isn't the default, so that a reset can be noticed.
        PrSetWindowPlacement(6, {0, 1, 2, 3, 4});
        PrSetWindowPlacement(17, {0, 1, 2, 3, 4});
        // Reading stops at the invalid key, so the reset can depend only on the version, not on
        // stored placements. Version 4 resets window 17, version 5 window 6, and version 8
        // neither.
        LoadAccountRecord(std::string{c.version, 0} + MakeSection('K', "\1\0\x75\0\1\0"s));    // no such key
        EXPECT_EQ(PrIsWindowPlacementDefault(6), c.window6) << int(c.version);
        EXPECT_EQ(PrIsWindowPlacementDefault(17), c.window17) << int(c.version);
    }

    const std::string character = "\2\0\1\5\6"s;
    PrStoreFlag(16, 0);
    PrLoadCharacterRecord(u32(character.size()), character.data());
    EXPECT_EQ(PrGetFlag(13), 1u);
}

// Has no expectations: it passes if the program gets through all records without crashing or
// exiting.
TEST_F(Preferences, SurvivesCorruptRecords) {
    std::string record = WriteRecord(PrStore::Account);
    for (u32 seed = 0; seed < 20'000; ++seed) {
        // The damage depends only on the seed, so a failure can be repeated.
        u64 random = seed * 0x9E3779B97F4A7C15;
        // Keeps at least two bytes, because the version is written to them below. substr limits a
        // length beyond the end.
        std::string corrupt = record.substr(0, 2 + (random >> 8) % record.size());
        for (int i = 0; i < 4; ++i)
            corrupt[(random >> (i * 8)) % corrupt.size()] = char(random >> (i * 13 + 5));
        // Version 9 is rejected at once, so the version is kept from 0 to 8 to let the damage
        // reach the code that reads the sections. The high byte has to be 0 for the same reason.
        corrupt[0] = char(seed % 9);
        corrupt[1] = 0;
        LoadAccountRecord(corrupt);
        // Character records have their own versions, of which 5 is the one being written.
        corrupt[0] = char(seed % 6);
        PrLoadCharacterRecord(u32(corrupt.size()), corrupt.data());
    }
}

/*
 * Feeds simulated host events to a window and checks the input records that come out. Device owns
 * that window: its Pump turns waiting host messages into queued records, and TakeRecords pumps,
 * reads the queue until it is empty and formats each record as a line of text. The queue belongs
 * to the whole program rather than to a Device, so Device empties it both when it is created and
 * when it is destroyed.
 */
#include "Base/Platform/OsInput.h"
#include "Base/rtl/Mem.h"
#include "Engine/Controls/ImeInput.h"
#include "Host/HostInput.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

namespace {

// A window whose messages are queued as input, like that of the renderer.
struct Device {
    WindowRecorder recorder{"dummy"};
    HostWindow*    window = nullptr;

    Device() {
        ImeInputInit();
        HostWindowProc proc = [](const HostMessage& message, void*) {
            // Close counts as handled here, so the window stays open until its close record is
            // read or expires.
            return OsInputOnWindowMessage(message) || message.kind == HostMsgClose;
        };
        window = HostWindowCreate({"Device", u"", {0, 0, 320, 240}, HostStyleFrame | HostStyleClose, proc, nullptr});
        HostWindowShow(window, HostShow::Show);
        HostTestWindow(window, HostTestEvent::FocusIn);
        // Drops whatever showing and focusing the window has queued, so that a test sees only the
        // records of its own events.
        TakeRecords();
    }
    ~Device() {
        // A test may have closed the window already, which leaves `window` dangling, so the window
        // is looked up by name.
        HostWindowDestroy(HostWindowFind("Device"));
        TakeRecords();
    }

    void Pump() {
        bool quit = false;
        while (OsInputPumpMessage(quit) && !quit) {}
    }

    // Returns the records since the last call as "type x,y value flags". Fields that a type doesn't use are 0.
    std::vector<std::string> TakeRecords() {
        Pump();
        std::vector<std::string> lines;
        // Clearing the record before each read keeps a field that the next type doesn't use at 0
        // instead of at its previous value.
        for (OsInputRecord record = {}; OsInputGetRecord(&record); record = {}) {
            std::ostringstream line;
            // std::hex stays in effect for the stream, so value, flags and caret are hexadecimal,
            // while type and position are decimal.
            line << record.type << ' ' << record.x << ',' << record.y << ' ' << std::hex << record.value << ' '
                 << record.flags;
            if (record.type == OsInputComposition) {
                auto* block = static_cast<ImeComposition*>(record.extra);
                // textSize counts bytes, two for each UTF-16 unit, so the composition "ka" is
                // shown as "xx".
                line << ' ' << block->caret << ' ' << std::string(block->textSize / 2, 'x');
            }
            // The reader of a record has to free its extra block.
            MemFree(record.extra);
            lines.push_back(line.str());
        }
        return lines;
    }
};

using testing::ElementsAre;
using testing::IsEmpty;

}  // namespace

TEST(OsInput, KeysAreIdentifiedByPosition) {
    // Letters and digits have their character code as index. A code with the top bit set has an
    // index of its own, such as 0x69 for 0x8000000D, and an unknown key still gives a record. The
    // character is 0 for keys that don't type one.
    struct { u32 virtualKey, index; char16_t c; } cases[] = {
        {'Z', 0x5A, u'Z'},          {'0', 0x30, u'0'},     {HostVkEnter, 0x14, 0}, {0x8000000D, 0x69, 0},
        {HostVkBackspace, 0x12, 0}, {0x7B, 0x2B, 0},       {0xDE, 3, u'\''},       {0xC0, 0x11, u'`'},
        {HostVkAlt, 0, 0},          {0x80000012, 0x72, 0}, {HostVkRight, 0x1E, 0}, {0x60, 0x5F, 0},
        {0x6F, 0x5D, u'/'},         {0x80000090, 0x0B, 0}, {HostVkUnknown, 116, 0}};
    for (const auto& c : cases) {
        OsInputRecord record = {};
        ASSERT_TRUE(OsInputTranslate({nullptr, HostMsgKeyDown, 0, 0, c.virtualKey, 0, nullptr, nullptr}, &record));
        EXPECT_EQ(record.type, u32(OsInputKeyDown));
        EXPECT_EQ(record.value, c.index) << std::hex << c.virtualKey;
        EXPECT_EQ(OsInputKeyToChar(c.index), c.c) << std::hex << c.virtualKey;
    }
}

TEST(OsInput, ConvertsWindowMessagesToInputRecords) {
    Device device;
    HostWindow* window = device.window;
    HostTestKey(window, 'A', true);
    HostTestKey(window, 'A', true, true);
    HostTestKey(window, 'A', false);
    HostTestKey(window, HostVkBackspace, true);
    HostTestKey(window, HostVkPrintScreen, false);
    // Type 13 is a press, 0 a character and 14 a release. The repeated press and the releases
    // carry the flag 0x4000. Backspace gives no character record.
    EXPECT_THAT(device.TakeRecords(), ElementsAre("13 0,0 41 0", "0 0,0 61 0", "13 0,0 41 4000", "0 0,0 61 4000",
                                                  "14 0,0 41 4000", "13 0,0 12 0", "14 0,0 10 4000"));
    HostTestKey(window, HostVkAlt, true);
    HostTestKey(window, HostVkEnter, true);
    HostTestKey(window, HostVkEnter, false);
    HostTestKey(window, HostVkAlt, false);
    // The press of Enter gives no record, but its release still arrives.
    EXPECT_THAT(device.TakeRecords(), ElementsAre("13 0,0 0 0", "14 0,0 14 4000", "14 0,0 0 4000"))
        << "the window handles Alt+Enter";

    HostTestButton(window, 5, 6, 0, true);
    HostTestButton(window, 5, 6, 2, true, 2);
    HostTestWindow(window, HostTestEvent::FocusOut);
    HostTestWheel(window, -2);
    // Losing the focus gives the three records in the middle. Two wheel steps back are -2 * 120 =
    // -240, which is ffffff10 as u32.
    EXPECT_THAT(device.TakeRecords(),
                ElementsAre("16 5,6 0 0", "16 5,6 2 1", "24 0,0 0 0", "23 0,0 0 0", "15 0,0 0 0", "21 0,0 ffffff10 0"));
    HostTestButton(window, 5, 6, 0, false);
    HostTestMouse(window, 8, 9);
    HostTestWindow(window, HostTestEvent::Leave);
    EXPECT_THAT(device.TakeRecords(), ElementsAre("20 0,0 0 0", "19 5,6 0 0", "18 8,9 0 0", "17 0,0 0 0"));

    HostTestEditing(window, "ka", 1, 0);
    HostTestText(window, "\u304b");
    // Committing the text ends the composition first, so an empty composition precedes the
    // character.
    EXPECT_THAT(device.TakeRecords(), ElementsAre("12 0,0 0 0 1 xx", "12 0,0 0 0 0 ", "7 0,0 304b 0"));

    // Moves from before mouse-look would be treated as motion.
    HostTestMouse(window, 100, 100);
    // The move has to be a queued record before the mode starts, because the test is about records
    // that are already waiting.
    device.Pump();
    ASSERT_TRUE(OsInputBeginRelativeMouse());
    EXPECT_THAT(device.TakeRecords(), IsEmpty());
    OsInputEndRelativeMouse();
}

TEST(OsInput, UnreadRecordsExpire) {
    Device device;
    HostTestKey(device.window, HostVkUp, true);
    device.Pump();
    OsInputCompactQueue(device.window);
    HostTestKey(device.window, HostVkDown, true);
    device.Pump();
    OsInputCompactQueue(device.window);
    OsInputRecord record = {};
    EXPECT_TRUE(OsInputGetRecord(&record)) << "a record must survive two compactions";
    EXPECT_EQ(record.value, 0x1Fu);
    OsInputCompactQueue(device.window);
    // The Down key was queued after the first compaction, so it has been through only two and is
    // still there.
    EXPECT_THAT(device.TakeRecords(), ElementsAre("13 0,0 1c 0"));

    HostTestKey(device.window, HostVkUp, true);
    device.Pump();
    for (u32 i = 0; i < 3; ++i)
        OsInputCompactQueue(device.window);
    EXPECT_THAT(device.TakeRecords(), IsEmpty());

    // A close record lasts as long as any other: the window is still there after two compactions
    // and gone after the third.
    HostTestWindow(device.window, HostTestEvent::Close);
    device.Pump();
    OsInputCompactQueue(device.window);
    OsInputCompactQueue(device.window);
    EXPECT_NE(HostWindowFind("Device"), nullptr);
    OsInputCompactQueue(device.window);
    EXPECT_EQ(HostWindowFind("Device"), nullptr) << "an unread close message must close the window";
}

TEST(OsInput, ReadingACloseMessageClosesTheWindow) {
    Device device;
    HostTestWindow(device.window, HostTestEvent::Close);
    // OsInputGetRecord acts on the close message itself and doesn't return it as a record.
    EXPECT_THAT(device.TakeRecords(), IsEmpty());
    EXPECT_EQ(HostWindowFind("Device"), nullptr);
}

TEST(OsInputDeathTest, RejectsInvalidArguments) {
    // 0x15 is still accepted, and the next index ends the program.
    EXPECT_FALSE(OsInputIsKeyDown(0x15));
    EXPECT_EXIT(OsInputIsKeyDown(0x16), testing::ExitedWithCode(1), "keyIndex");
    EXPECT_EXIT(OsInputGetRecord(nullptr), testing::ExitedWithCode(1), "record");
}

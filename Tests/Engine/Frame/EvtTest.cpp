/*
 * Drives event contexts frame by frame through a Stage and compares what their handlers have
 * logged with exact expected strings. A test queues input or posts, advances the clock with Run,
 * and then takes the log, which also empties it for the next step. Do runs code inside the
 * context, which calls such as EvtSetTimer and EvtSetHandler need because they name no context.
 * The later tests write recordings, replay them whole, damaged or while they still grow, and check
 * what a crash leaves in the log.
 */
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsInput.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtRec.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Stage/RecorderDesktop.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <random>

namespace {

using Bytes = std::vector<u8>;

std::string s_log;
// Entries are separated by single spaces, so a whole frame can be compared as one string.
void Log(const std::string& what) { s_log += (s_log.empty() ? "" : " ") + what; }
std::string TakeLog() { return std::exchange(s_log, {}); }

EvtContext* s_context;

void LogPosted(const EvtDispatchInfo&, const void* data) {
    Log("posted" + std::to_string(static_cast<const EvtPosted*>(data)->code));
}
void LogTimer(const EvtDispatchInfo&, const void* data) {
    Log("timer" + std::to_string(static_cast<const EvtTimerMsg*>(data)->parameter));
}

// Options for a context without frames that logs its events.
Stage::Options LoggingContext(std::function<void()> start = {}) {
    return {.frames = false, .start = [start] {
        s_context = EvtGetContext();
        Log("start");
        EvtSetHandler(EvtTypeTick, [](const EvtDispatchInfo&, const void*) { Log("tick"); }, 0);
        EvtSetHandler(EvtTypeDraw, [](const EvtDispatchInfo&, const void*) { Log("draw"); }, 0);
        EvtSetHandler(EvtTypePosted, LogPosted, 0);
        EvtSetHandler(EvtTypeKeyDown, [](const EvtDispatchInfo&, const void*) { Log("key"); }, 0);
        EvtSetHandler(EvtTypeShutdown, [](const EvtDispatchInfo&, const void*) { Log("shutdown"); }, 0);
        // Runs last, so that a test can remove or outrank the handlers above.
        if (start)
            start();
    }};
}

// Uses the file layer that wrote the file, because that may still be writing.
Bytes ReadFile(const std::u16string& path) {
    HandlePtr<HFile> file(FileOpen(path.c_str(), ExeFileLoad));
    if (!file)
        return {};
    u32 size;
    auto* data = static_cast<u8*>(FileLoad(file.get(), &size));
    Bytes bytes(data, data + size);
    // The buffer is freed through the file it was loaded from, so this must come before the handle
    // closes, and after the bytes have been copied.
    FileFreeLoaded(file.get(), data);
    return bytes;
}

}  // namespace

TEST(Evt, EventsArriveInFrameOrder) {
    s_log.clear();
    Stage stage(LoggingContext());
    EXPECT_EQ(TakeLog(), "start tick draw");        // the first run only delivers the start event
    EvtPost(s_context, 0, 1, nullptr, 0);
    stage.KeyDown(EvtKeyA);
    stage.Do([] {
        // A run of 20 ms doesn't reach the 30 ms of timers 2 and 3, but the second one does, at 40
        // ms. The negative delay of timer 1 makes it due in the next frame. Timer 3 is set twice
        // and killed once, so it fires once.
        EvtSetTimer(LogTimer, 2, 0.03f);
        EvtSetTimer(LogTimer, 1, -1);
        EvtSetTimer(LogTimer, 3, 0.03f);
        EvtSetTimer(LogTimer, 3, 0.03f);
        EvtKillTimer(LogTimer, 3);                  // one of the two
    });
    stage.Run(20);
    // Within a frame, the tick comes first, then the queued events in the order of their arrival,
    // then due timers, and drawing comes last.
    EXPECT_EQ(TakeLog(), "tick posted1 key timer1 draw");
    stage.Run(20);
    EXPECT_EQ(TakeLog(), "tick timer2 timer3 draw");

    // Events that a handler posts arrive in the next frame.
    stage.Do([] {
        // Posting from inside a handler must not extend the current frame, or two handlers that
        // answer each other could keep it from ending.
        auto postAnother = [](const EvtDispatchInfo&, const void*) { EvtPost(s_context, 0, 2, nullptr, 0); };
        EvtSetHandler(EvtTypeKeyDown, postAnother, 1);
    });
    stage.KeyDown(EvtKeyA);
    stage.Run();
    EXPECT_EQ(TakeLog(), "tick key draw");
    stage.Run();
    EXPECT_EQ(TakeLog(), "tick posted2 draw");

    // A closed context still gets the events in its queue, but accepts no new ones.
    EvtPost(s_context, 0, 3, nullptr, 0);
    // Event 3 is already queued at this point and is still delivered. Event 4 comes too late, so
    // its post returns false. The last frame ends with the shutdown event instead of a draw, and
    // Run reports the end by returning false.
    stage.Do([] { EvtCloseContext(); });
    EXPECT_FALSE(EvtPost(s_context, 0, 4, nullptr, 0));
    EXPECT_FALSE(stage.Run());
    EXPECT_EQ(TakeLog(), "tick posted3 shutdown");
}

namespace {
// Handlers are removed by their function, so each number needs a function of its own.
template <int N>
void LogNumber(const EvtDispatchInfo&, const void*) { Log(std::to_string(N)); }
// Changes the list that is being walked in three ways: it removes a handler whose turn is still to
// come, removes itself, and adds one with the priority of the current handler.
void ChangeHandlers(const EvtDispatchInfo&, const void*) {
    Log("remove");
    EvtRemoveHandler(EvtTypePosted, LogNumber<1>);
    EvtRemoveHandler(EvtTypePosted, ChangeHandlers);
    EvtSetHandler(EvtTypePosted, LogNumber<9>, 0);
}
void StopDispatch(const EvtDispatchInfo& info, const void*) {
    Log("stop");
    info.Stop();
}
}  // namespace

TEST(Evt, HandlersCanChangeDuringDispatch) {
    Stage stage(LoggingContext([] {
        EvtRemoveHandler(EvtTypePosted, LogPosted);
        EvtSetHandler(EvtTypePosted, LogNumber<3>, -1);
        EvtSetHandler(EvtTypePosted, ChangeHandlers, 0);
        EvtSetHandler(EvtTypePosted, LogNumber<1>, 0);
        EvtSetHandler(EvtTypePosted, LogNumber<2>, 0);
        EvtSetHandler(EvtTypePosted, LogNumber<0>, 5);
    }));
    auto post = [&] {
        TakeLog();
        EvtPost(s_context, 0, 0, nullptr, 0);
        stage.Run();
        return TakeLog();
    };
    // Higher priorities run first, and equal ones in the order in which they were set. Handler 1
    // is removed before its turn and doesn't run. Handler 9 joins behind 2, the last one with
    // priority 0, and so runs in the same dispatch, before 3 with its priority of -1.
    EXPECT_EQ(post(), "tick 0 remove 2 9 3 draw");
    EXPECT_EQ(post(), "tick 0 2 9 3 draw");
    // Priority 1 lies between handler 0, which has 5, and the rest. Stopping affects the current
    // event alone, so the draw still arrives.
    stage.Do([] { EvtSetHandler(EvtTypePosted, StopDispatch, 1); });
    EXPECT_EQ(post(), "tick 0 stop draw");
}

TEST(Evt, PostedDataOfAnySizeArrivesComplete) {
    static std::string s_data;
    Stage stage(LoggingContext([] {
        EvtSetHandler(EvtTypePosted, [](const EvtDispatchInfo&, const void* data) {
            auto* posted = static_cast<const EvtPosted*>(data);
            s_data.assign(static_cast<const char*>(posted->Data()), posted->size);
        }, 0);
    }));
    // The pieces add up to size plus half of it, rounded down: 8179 gives 8179 + 4089 = 12268
    // bytes, and 70,000 gives 105,000. The small size at the end shows that nothing is left over
    // from the large one before it.
    for (u32 size : {0u, 1u, 8179u, 8180u, 70'000u, 3u}) {
        std::string first(size, 'a'), second(size / 2, 'b');
        const EvtPiece pieces[] = {{first.data(), size}, {second.data(), size / 2}};
        EvtPostGather(s_context, 7, 8, pieces);
        stage.Run();
        EXPECT_EQ(s_data, first + second);
    }
}

TEST(Evt, WindowInputIsTranslatedToEvents) {
    // The type of each event, and its fields in brackets. Types: 5 cursor, 20 key down, 21 key up, 23 relative motion,
    // 24 button down, 26 mouse move, 27 button up, 28 wheel.
    static std::string s_events;
    // Positions are reported as fractions of this window, with y counted from the bottom. The
    // pixel (25, 150) becomes x = 25 / 100 = 0.25 and y = 1 - 150 / 200 = 0.25.
    Stage stage({.width = 100, .height = 200, .frames = false, .start = [] {
        auto logEvent = [](const EvtDispatchInfo& info, const void* data) {
            char text[100];
            // The size of the data tells which structure it holds. Other events are logged with
            // their first number, or 0 if they carry no data.
            if (info.size == sizeof(EvtMouse)) {
                auto& mouse = *static_cast<const EvtMouse*>(data);
                snprintf(text, sizeof text, "%u(%u%s %g %g held%u mod%u) ", info.type, mouse.button,
                         mouse.doubleClick ? "x2" : "", double(mouse.x), double(mouse.y), mouse.held, mouse.modifiers);
            } else if (info.size == sizeof(EvtKey)) {
                auto& key = *static_cast<const EvtKey*>(data);
                snprintf(text, sizeof text, "%u(%u %x mod%u) ", info.type, key.key, key.flags, key.modifiers);
            } else {
                snprintf(text, sizeof text, "%u(%u) ", info.type, info.size ? *static_cast<const u32*>(data) : 0);
            }
            s_events += text;
        };
        for (u32 type : {EvtTypeActivate, EvtTypeChar, EvtTypeCursor, EvtTypeKeyDown, EvtTypeKeyUp, EvtTypeFocusLost,
                         EvtTypeMouseRelative, EvtTypeMouseDown, EvtTypeMouseLeave, EvtTypeMouseMove, EvtTypeMouseUp,
                         EvtTypeMouseWheel, EvtTypeScreenSize})
            EvtSetHandler(type, logEvent, 0);
    }});
    constexpr u32 repeat = EvtKeyRepeat;
    // The release of one Shift key doesn't count while the desktop still reports Shift as down, so
    // the first key up below yields no event.
    RecorderGetDesktop().isShiftDown = true;
    stage.Run();
    s_events.clear();
    stage.Input(OsInputKeyDown, 0, 0, EvtKeyShift);
    stage.Input(OsInputKeyDown, 0, 0, EvtKeyShift, repeat);
    stage.Input(OsInputKeyUp, 0, 0, EvtKeyShift, repeat);
    stage.Run();
    EXPECT_EQ(s_events, "20(2 0 mod4) 20(2 4000 mod4) ") << "the other Shift key is still held";
    // With the desktop's Shift up as well, this release is accepted. It leaves no key held for the
    // cases further down.
    RecorderGetDesktop().isShiftDown = false;
    stage.Input(OsInputKeyUp, 0, 0, EvtKeyShift, repeat);
    stage.Run();

    // The extra mouse buttons are also keys, so that they can have commands.
    constexpr u32 extraButton = 3, extraButtonKey = 110;
    stage.Input(OsInputButtonDown, 0, 0, extraButton);
    stage.Run();
    // The button is released in a later frame, so that its key can be seen as down in between.
    stage.Do([] { EXPECT_TRUE(EvtIsKeyDown(extraButtonKey)); });
    stage.Input(OsInputButtonUp, 0, 0, extraButton);
    stage.Run();
    stage.Do([] { EXPECT_FALSE(EvtIsKeyDown(extraButtonKey)); });

    // Each record holds a type, x, y, a value such as the key or button, and flags. Held is a bit
    // mask of buttons, so 5 means buttons 0 and 2. All cases share one stage, so each must leave
    // keys and buttons released for the next. A press that repeats one already held is dropped, as
    // in the double click. The wheel's -120 is printed unsigned, as 2^32 - 120 = 4294967176.
    struct { const char* name; std::vector<OsInputRecord> input; const char* events; } cases[] = {
        {"shift held down",
         {{OsInputKeyDown, 0, 0, 2, 0}, {OsInputKeyDown, 0, 0, 2, repeat}, {OsInputKeyUp, 0, 0, 2, repeat}},
         "20(2 0 mod4) 20(2 4000 mod4) 21(2 4000 mod0) "},
        {"only the release of Print Screen is reported",
         {{OsInputKeyUp, 0, 0, 16, repeat}, {OsInputKeyUp, 0, 0, 65, repeat}},
         "20(16 0 mod0) 21(16 4000 mod0) "},
        {"another window is activated",
         {{OsInputKeyDown, 0, 0, 1, 0}, {OsInputKeyDown, 0, 0, 65, 0}, {OsInputActivate, 0, 0, 0}},
         "20(1 0 mod2) 20(65 0 mod2) 21(1 0 mod0) 21(65 0 mod0) "},
        {"the same pixel again",
         {{OsInputMouseMove, 50, 50}, {OsInputMouseMove, 50, 50}}, "26(5 0.5 0.75 held0 mod0) "},
        {"a double click",
         {{OsInputButtonDown, 25, 100, 0, 1}, {OsInputButtonDown, 25, 100, 0, 0}, {OsInputButtonUp, 25, 150, 0}},
         "24(0x2 0.25 0.5 held1 mod0) 27(0 0.25 0.25 held0 mod0) "},
        {"a release without a press", {{OsInputButtonUp, 0, 0, 2}}, ""},
        {"the window loses the mouse",
         {{OsInputButtonDown, 0, 0, 0}, {OsInputButtonDown, 0, 0, 2}, {OsInputCaptureLost}},
         "24(0 0 1 held1 mod0) 24(2 0 1 held5 mod0) 27(0 0 1 held0 mod0) 27(2 0 1 held0 mod0) "},
        {"the wheel", {{OsInputWheel, 100, 0, u32(-120)}}, "28(4294967176 1 1 held0 mod0) "},
    };
    for (const auto& c : cases) {
        s_events.clear();
        for (const OsInputRecord& record : c.input)
            stage.Input(record.type, record.x, record.y, record.value, record.flags);
        stage.Run();
        EXPECT_EQ(s_events, c.events) << c.name;
    }

    // During mouse look, motion is reported instead of positions, until the last captured button is released.
    const auto captureTwoButtons = [&] {
        // Both presses are at the pixel (0, 0), which is the position (0, 1) in the expected
        // events.
        stage.Input(OsInputButtonDown, 0, 0, 0);
        stage.Input(OsInputButtonDown, 0, 0, 2);
        stage.Run();
        stage.Do([] {
            EvtCaptureMouseButton(0);
            EvtCaptureMouseButton(2);
            EvtCaptureMouseButton(2);                       // a second press within the same frame
        });
        // The cursor events caused by the captures are delivered in the next run, so they aren't
        // lost here.
        s_events.clear();
    };
    captureTwoButtons();
    // The motion is 10 / 100 = 0.1 to the right and 10 / 200 = 0.05 down, which is negative
    // because y points up.
    stage.Input(OsInputMouseMove, 10, 10);
    stage.Input(OsInputButtonUp, 50, 50, 0);
    stage.Input(OsInputButtonDown, 50, 50, 1);
    stage.Input(OsInputButtonUp, 50, 50, 2);
    stage.Input(OsInputMouseMove, 50, 50);
    stage.Run();
    // Button 2 is captured twice but hides the pointer once, so there are two 5(0) and two 5(1).
    // The release of button 0 reports the place of its press, not (50, 50). The press of button 1
    // during the capture has an infinite x. Positions return once button 2 is up.
    EXPECT_EQ(s_events, "5(0) 5(0) 23(5 0.1 -0.05 held5 mod0) 5(1) 27(0 0 1 held4 mod0) 24(1 inf 1 held6 mod0) 5(1) "
                        "27(2 inf 1 held2 mod0) 26(5 0.5 0.75 held2 mod0) ");

    // The pointer is shown again as often as it was hidden.
    stage.Input(OsInputButtonUp, 50, 50, 1);
    captureTwoButtons();
    // Losing the mouse must undo both captures, and the pointer is shown again before the first
    // button is reported as released.
    stage.Input(OsInputCaptureLost, 0, 0);
    stage.Run();
    EXPECT_TRUE(s_events.starts_with("5(0) 5(0) 5(1) 5(1) 27(0 ")) << s_events;
}

TEST(Evt, RecordingHasDocumentedFormat) {
    const TestFolder folder;
    const std::u16string name = folder.Path(u"recording");
    {
        Stage::Options options = LoggingContext();
        options.record = name.c_str();
        // All the low bytes differ, so that the expected records also show the byte order, lowest
        // byte first.
        options.width = 0x201, options.height = 0x403;
        Stage stage(options);                       // starts, and runs one frame
        EvtPost(s_context, 5, 6, "abc", 3);
        stage.Run(20);
    }
    Bytes bytes = ReadFile(name);
    // The signature and the build id take 8 bytes. The first record follows with 3 bytes that are
    // compared and 16 that aren't, so the records compared below begin at 27.
    ASSERT_GT(bytes.size(), 27u);
    u32 build;
    std::memcpy(&build, &bytes[4], 4);
    EXPECT_EQ(build, ProductGetBuildId());
    EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 4), (Bytes{'r', 't', 'v', 'e'}));
    EXPECT_EQ(Bytes(bytes.begin() + 8, bytes.begin() + 11), (Bytes{0x84, 16, 0}));      // live, type 4
    // The first byte of a record is 0x80 plus its type. The posted event also has a size of two
    // bytes: 15 is 4 for the code 6, 4 for the 5, 4 for the length and 3 for the text.
    const Bytes expectedRecords = {
        0xA0, 1, 2, 0, 0, 3, 4, 0, 0,                                                   // the screen's size
        0x81, 20, 0, 0, 0, 0x82, 20, 0, 0, 0, 0xA4, 0, 0, 0, 0, 0, 0, 0, 0,             // tick, draw and draw check
        0x81, 20, 0, 0, 0,
        0x9E, 15, 0, 6, 0, 0, 0, 5, 0, 0, 0, 3, 0, 0, 0, 'a', 'b', 'c',                 // the posted event
        0x82, 20, 0, 0, 0, 0xA4, 0, 0, 0, 0, 0, 0, 0, 0};
    Bytes records(bytes.begin() + 27, bytes.end());
    // Whatever was recorded after the second frame is cut off and not compared.
    records.resize(expectedRecords.size());
    EXPECT_EQ(records, expectedRecords);
}

TEST(EvtDeathTest, RejectsInvalidAndForeignRecordings) {
    const TestFolder folder;
    u32 build = ProductGetBuildId() + 1;
    // The length is given because the id is binary and may contain zero bytes, which would end a
    // plain C string.
    const std::string otherBuild = "rtve" + std::string(reinterpret_cast<const char*>(&build), 4);
    struct { const char16_t* file; std::string content; const char* message; } cases[] = {
        {u"none", "", "Failed to open playback file"},
        {u"short", "rtve", "Invalid playback file"},
        {u"foreign", "RIFF1234", "Invalid playback file"},
        {u"other", otherBuild, "Incorrect build id for playback file"},
    };
    for (const auto& c : cases) {
        const std::u16string name = folder.Path(c.file);
        // The case without content writes no file, so that opening it fails. The foreign file is
        // long enough for a signature and a build id, so its length can't be the reason for its
        // rejection.
        if (!c.content.empty())
            folder.Write(StrToUtf8(c.file), c.content);
        // The playback file is checked while the stage is constructed. A constructor that returns
        // instead of ending the process fails the test.
        EXPECT_EXIT(Stage stage({.replay = name.c_str()}), testing::ExitedWithCode(1), c.message) << c.message;
    }
}

namespace {
// Runs in a separate process, with the test's folder as its data folder.
u32 CrashOnKeyPress(const void* path, u32) {
    // Must come before the crash, so that the log is written to the folder where the test looks
    // for it.
    ExeSetDataFolder(static_cast<const char16_t*>(path));
    Stage stage(LoggingContext([] {
        EvtSetMapId(77);
        // Address 16 isn't mapped, so the write raises an access violation. Without volatile, the
        // compiler could drop it.
        auto crash = [](const EvtDispatchInfo&, const void*) { *reinterpret_cast<volatile int*>(16) = 1; };
        EvtSetHandler(EvtTypeKeyDown, crash, 1);
    }));
    stage.KeyDown(EvtKeyA);
    // The waiting key is delivered in the frame that moves the clock, so the crash happens when
    // this time has already elapsed.
    stage.Run(3'725'000);                   // an hour, two minutes and five seconds
    return 0;
}
// The empty entry ends the table.
const HostTask TASKS[] = {{"CrashOnKeyPress", CrashOnKeyPress}, {}};
// Registers the task during static initialization, because the separate process must know it
// before any test runs. The comma expression merely supplies a value for the variable.
[[maybe_unused]] const bool s_added = (HostTestTasks(TASKS), true);
}  // namespace

TEST(Evt, CrashReportContainsMapAndElapsedTime) {
    const TestFolder folder;
    const std::u16string path = folder.Path();
    // The size is in bytes and includes the terminating zero, with two bytes per character.
    EXPECT_EQ(HostTaskRun("CrashOnKeyPress", path.c_str(), u32(path.size() + 1) * 2), HostTaskFailed);
    const std::string log = folder.Read("Quillmark.log");
    EXPECT_NE(log.find("*--> Game Context <--*\r\nMapId: 77\r\n"), log.npos) << log.substr(0, 2000);
    EXPECT_NE(log.find("ElapsedTime: 01:02:05\r\n"), log.npos);
}

namespace {
struct RecordingWriter : EvtStreamWriter {
    // Static, so that the test can read the bytes without keeping a pointer to the writer.
    static inline Bytes bytes;
    void Attach(EvtContext*) override { bytes.clear(); }
    void Write(u32 size, const void* data) override {
        bytes.insert(bytes.end(), static_cast<const u8*>(data), static_cast<const u8*>(data) + size);
    }
};
}  // namespace

// The second context replays the events of the first one while they are recorded, and then continues with its own.
TEST(Evt, ContextCanReplayAnotherThatIsStillRecording) {
    Stage stage({.frames = false});
    TakeLog();
    auto start = [](const EvtDispatchInfo&, const void*) { EvtSetHandler(EvtTypePosted, LogPosted, 0); };
    EvtContext* first = EvtContextInit({.mainProcedure = start, .streamWriter = new RecordingWriter});
    EvtContext* second = EvtContextInit({.flags = EvtContextReplay, .mainProcedure = start});
    EvtScheduleContext(first);
    stage.Run();
    EvtPost(first, 0, 7, nullptr, 0);
    // The signal is recorded between the two posts, and this is where the replay will have to
    // stop.
    EvtSignal(first, 3);
    EvtPost(first, 0, 8, nullptr, 0);
    stage.Run();
    EXPECT_EQ(TakeLog(), "posted7 posted8");

    const u8* cursor = RecordingWriter::bytes.data();
    const u8* end = cursor + RecordingWriter::bytes.size();
    u32 build, size;
    ASSERT_TRUE(EvtRecordParseHeader(cursor, end, build));
    // The first context is still alive at this point, so these records have no end that would
    // finish the replay.
    EXPECT_TRUE(EvtPostRecords(second, cursor, size = u32(end - cursor)));
    EXPECT_EQ(size, end - cursor);
    EXPECT_TRUE(EvtPost(second, 0, 5, nullptr, 0));         // dropped, because the recording contains it
    EvtScheduleContext(second);
    auto runFrames = [&] {
        // Several frames are run so that a missing event shows that the replay waits, and not that
        // it needed one more frame.
        for (u32 i = 0; i < 5; ++i)
            stage.Run();
        return TakeLog();
    };
    EXPECT_EQ(runFrames(), "posted7");
    EvtSignal(second, 3);                                   // the replay was waiting for this signal
    EXPECT_EQ(runFrames(), "posted8");
    // The recorded events are used up now, so a post of the context's own gets through, unlike the
    // 5 above.
    EvtPost(second, 1, 9, nullptr, 0);
    EXPECT_EQ(runFrames(), "posted9");
}

// A replay saves each frame as an image if there is a folder "capture".
TEST(Evt, ReplaySavesFramesToCaptureFolder) {
    const TestFolder folder;
    const std::u16string name = folder.Path(u"recording");
    {
        Stage stage({.record = name.c_str()});
        // The stage has already run one frame when it was constructed, so the recording holds two,
        // which become images 0 and 1.
        stage.Run();
    }
    const std::filesystem::path previousFolder = std::filesystem::current_path();
    // The capture folder is looked up in the current folder. That setting belongs to the whole
    // process, so it is restored below for the other tests.
    std::filesystem::current_path(folder.native);
    std::filesystem::create_directory("capture");
    {
        Stage stage({.replay = name.c_str()});
        while (stage.Run())
            ;
    }
    std::filesystem::current_path(previousFolder);
    EXPECT_TRUE(folder.Has("capture/00000000.bmp"));
    EXPECT_TRUE(folder.Has("capture/00000001.bmp"));
    EXPECT_FALSE(folder.Has("capture/00000003.bmp"));
}

// Only the valid records at the beginning are played.
TEST(Evt, SurvivesCorruptRecordings) {
    const TestFolder folder;
    const std::u16string name = folder.Path(u"recording");
    {
        Stage::Options options{.record = name.c_str()};
        Stage stage(options);
        for (u32 i = 0; i < 10; ++i) {
            // The position changes in each round, because a move to the same pixel would yield no
            // event.
            stage.Input(OsInputMouseMove, s32(i), 20);
            stage.Key(EvtKeyA);
            stage.Run();
        }
    }
    const Bytes valid = ReadFile(name);
    // The fixed seed makes a failing round repeatable.
    std::mt19937 random(1);
    for (u32 round = 0; round < 300; ++round) {
        // The first 8 bytes, signature and build id, stay intact, because a replay with a wrong
        // header ends the process. The rest is cut at a random length, possibly to nothing.
        Bytes corrupt(valid.begin(), valid.begin() + 8 + random() % (valid.size() - 8));
        // Rounds 0, 4, 8 and so on are only shortened, the others also get up to three random
        // bytes. The test of the size prevents a remainder by zero when nothing follows the
        // header.
        for (u32 i = 0; i < round % 4 && corrupt.size() > 8; ++i)
            corrupt[8 + random() % (corrupt.size() - 8)] = u8(random());
        folder.Write("recording", std::string(corrupt.begin(), corrupt.end()));
        Stage stage({.replay = name.c_str()});
        u32 frameCount = 0;
        // The limit turns a replay that never ends into a failed test instead of a hang.
        while (stage.Run() && ++frameCount < 100)
            ;
        EXPECT_LT(frameCount, 100u);
    }
}

#include "Tests/Stage/Stage.h"

#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/OsInput.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Mem.h"
#include "Base/rtl/Time.h"
#include "Engine/Controls/ImeInput.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/HostClock.h"
#include "Practice/ServerClock.h"
#include "Tests/WaitForThreads.h"

#include <algorithm>
#include <atomic>
#include <deque>

// The worker pool, the real clock and the window's input as the stage plays them. Each takes the place of the program's
// own function of that name, for it is linked first.

namespace {

struct World {
    ExePollProc poll = nullptr;
    bool quit = false;
    std::deque<OsInputRecord> input;
    Stage::Options options;
    u32 beganMs = 0;                            // the frame, by the machine's clock
    PropTable* table = nullptr;
    HGrDevice device = nullptr;
};
World s_world;
std::atomic<u32> s_now, s_machineAhead;
bool s_timePasses = false;

void OnShutdown(const EvtDispatchInfo&, const void*) {
    StageEndDrawing();
    FrameSystemShutdown();
}

void OnStart(const EvtDispatchInfo&, const void*) {
    s_world.table = PropGetThreadTable();
    EvtSetFrameRate(0);
    if (s_world.options.frames) {
        EvtSetHandler(EvtTypeShutdown, OnShutdown, 0);
        s_world.device = GrDevCreate(0, 0, nullptr);
        GrDevSetProfileSetting(s_world.device, GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, s_world.options.width);
        GrDevSetProfileSetting(s_world.device, GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, s_world.options.height);
        GrDevSetProfile(s_world.device, GR_PROFILE_WINDOWED);
        GrDevValidate(s_world.device);
        GrDevSetDefault(s_world.device);
        FrameSystemInit(s_world.device);
        HandleClose(s_world.device);
    }
    if (s_world.options.start)
        s_world.options.start();
}

constexpr u32 WORKER = 1;

}  // namespace

void ExePollAdd(ExePollProc proc) { s_world.poll = proc; }
void ExePollRemove(ExePollProc) { s_world.poll = nullptr; }
void ExePollWake() {}
void ExeQuit() { s_world.quit = true; }
void ExeSleep(u32 ms) {
    const PropTable* table = PropGetThreadTable();
    if (table && table == s_world.table)            // who waits within a frame waits for the others
        StageMoveClock(ms);
}
// The servers' machine has been up for weeks: that many milliseconds are more than an int holds.
ServerTime ServerNow() { return ServerTime(std::chrono::days(25) + std::chrono::milliseconds(s_now)); }
u32 HostClockMs() { return u32(HostClockCounter() / 1'000'000) + s_machineAhead; }
u32 TimeGetRealMs() { return s_now + (s_timePasses ? HostClockMs() - s_world.beganMs : 0); }

bool OsInputPumpMessage(bool&) { return false; }
bool OsInputGetRecord(OsInputRecord* out) {
    if (s_world.input.empty())
        return false;
    *out = s_world.input.front();
    s_world.input.pop_front();
    return true;
}
bool OsInputBeginRelativeMouse() { return true; }
void OsInputEndRelativeMouse() {}

Stage::Stage() : Stage(Options{}) {}

Stage::Stage(const Options& options) : m_size{options.width, options.height} {
    constexpr u32 start = 1000;
    s_world = {};
    s_now = start;
    s_world.options = options;
    if (options.replay) {
        EvtRunPlayback(OnStart, options.replay);
    } else {
        EvtRunThread(OnStart, 0, nullptr, options.record);
        Resize(options.width, options.height);
    }
    Run();
    Run();
}

Stage::~Stage() { End(); }

bool Stage::Run(u32 ms) {
    if (!s_world.poll)
        return false;
    StageMoveClock(ms);
    s_world.poll(s_now, WORKER);
    return s_world.poll;
}

void Stage::End() {
    if (s_world.poll)
        Do([] { EvtCloseContext(); });
    while (Run()) {
    }
}

void StageMoveClock(u32 ms) {
    const auto& wake = s_world.options.wake;
    if (wake && ms)
        WaitForThreads();
    for (const u32 end = std::max(s_now + ms, TimeGetRealMs()); s_now != end;) {
        ++s_now;
        if (wake && wake())
            WaitForThreads();
    }
    s_world.beganMs = HostClockMs();
}

void StageMoveMachineClock(u32 ms) { s_machineAhead += ms; }

void StageLetTimePass() {
    s_timePasses = true;
    s_world.beganMs = HostClockMs();
}

void Stage::Enter() { PropSetThreadTable(s_world.table); }
void Stage::Leave() { PropSetThreadTable(nullptr); }

void Stage::Input(u32 kind, s32 a, s32 b, u32 c, u32 d) { s_world.input.push_back({kind, a, b, c, d, nullptr}); }
void Stage::Resize(u32 width, u32 height) {
    m_size = {width, height};
    Input(OsInputSize, s32(width), s32(height));
}
void Stage::Move(f32 x, f32 y) {
    const FrameSize units = FrameGetScreenSize();
    m_x = s32(x * f32(m_size.width) / units.width);
    m_y = s32(m_size.height) - 1 - s32(y * f32(m_size.height) / units.height);
    Input(OsInputMouseMove, m_x, m_y);
}
void Stage::Press(u32 button, u32 doubleClick) { Input(OsInputButtonDown, m_x, m_y, button, doubleClick); }
void Stage::Release(u32 button) { Input(OsInputButtonUp, m_x, m_y, button); }
void Stage::Click(f32 x, f32 y, u32 times) {
    constexpr u32 pauseMs = 350;                    // sooner after the last one it would be a double click
    Move(x, y);
    Run(pauseMs);
    for (u32 click = 0; click < times; ++click) {
        Press(EvtButtonLeft, click ? 2 - click % 2 : 0);
        Run();
        Release();
        Run();
    }
}
void Stage::Wheel(s32 delta) { Input(OsInputWheel, m_x, m_y, u32(delta)); }
void Stage::KeyDown(u32 key, bool repeat) { Input(OsInputKeyDown, 0, 0, key, repeat ? EvtKeyRepeat : 0); }
void Stage::KeyUp(u32 key) { Input(OsInputKeyUp, 0, 0, key, EvtKeyRepeat); }
void Stage::Key(u32 key) {
    KeyDown(key);
    KeyUp(key);
}
void Stage::Type(char16_t character) { Input(OsInputChar, 0, 0, character); }
void Stage::Compose(const std::u16string& text, u32 caret) {
    const u32 bytes = u32(text.size()) * 2;
    auto* block = static_cast<ImeComposition*>(MemAlloc(sizeof(ImeComposition) + bytes));
    *block = {.caret = caret, .textSize = bytes};
    MemCopy(block + 1, text.data(), bytes);
    s_world.input.push_back({OsInputComposition, 0, 0, 0, 0, block});
}

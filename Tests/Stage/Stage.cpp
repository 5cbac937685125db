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

// Replaces the worker pool, the real clock and the window's input. The linker finds these functions before the
// program's own ones of the same names.

namespace {

struct StageState {
    ExePollProc poll = nullptr;
    std::deque<OsInputRecord> input;
    Stage::Options options;
    u32 frameStartMs = 0;                       // by the machine's clock
    PropTable* table = nullptr;
    HGrDevice device = nullptr;
};
StageState s_state;
std::atomic<u32> s_nowMs, s_machineAheadMs;
bool s_timePasses = false;

void OnShutdown(const EvtDispatchInfo&, const void*) {
    StageReleaseDrawnObjects();
    FrameSystemShutdown();
}

void OnStart(const EvtDispatchInfo&, const void*) {
    s_state.table = PropGetThreadTable();
    EvtSetFrameRate(0);
    if (s_state.options.frames) {
        EvtSetHandler(EvtTypeShutdown, OnShutdown, 0);
        s_state.device = GrDevCreate(0, 0, nullptr);
        GrDevSetProfileSetting(s_state.device, GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, s_state.options.width);
        GrDevSetProfileSetting(s_state.device, GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, s_state.options.height);
        GrDevSetProfile(s_state.device, GR_PROFILE_WINDOWED);
        GrDevValidate(s_state.device);
        GrDevSetDefault(s_state.device);
        FrameSystemInit(s_state.device);
        HandleClose(s_state.device);
    }
    if (s_state.options.start)
        s_state.options.start();
}

constexpr u32 WORKER = 1;

}  // namespace

void ExePollAdd(ExePollProc proc) { s_state.poll = proc; }
void ExePollRemove(ExePollProc) { s_state.poll = nullptr; }
void ExePollWake() {}
void ExeQuit() {}
void ExeSleep(u32 ms) {
    const PropTable* table = PropGetThreadTable();
    if (table && table == s_state.table)            // the caller blocks the stage's frames, which advance the clock
        StageMoveClock(ms);
}
// Simulates servers that have been running for 25 days: an int can't hold that many milliseconds.
ServerTime ServerNow() { return ServerTime(std::chrono::days(25) + std::chrono::milliseconds(s_nowMs)); }
u32 HostClockMs() { return u32(HostClockCounter() / 1'000'000) + s_machineAheadMs; }
u32 TimeGetRealMs() { return s_nowMs + (s_timePasses ? HostClockMs() - s_state.frameStartMs : 0); }

bool OsInputPumpMessage(bool&) { return false; }
bool OsInputGetRecord(OsInputRecord* out) {
    if (s_state.input.empty())
        return false;
    *out = s_state.input.front();
    s_state.input.pop_front();
    return true;
}
bool OsInputBeginRelativeMouse() { return true; }
void OsInputEndRelativeMouse() {}

Stage::Stage() : Stage(Options{}) {}

Stage::Stage(const Options& options) : m_size{options.width, options.height} {
    constexpr u32 startMs = 1000;
    s_state = {};
    s_nowMs = startMs;
    s_state.options = options;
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
    if (!s_state.poll)
        return false;
    StageMoveClock(ms);
    s_state.poll(s_nowMs, WORKER);
    return s_state.poll;
}

void Stage::End() {
    if (s_state.poll)
        Do([] { EvtCloseContext(); });
    while (Run()) {
    }
}

void StageMoveClock(u32 ms) {
    const auto& wake = s_state.options.wake;
    if (wake && ms)
        WaitForThreads();
    const u32 endMs = std::max(s_nowMs + ms, TimeGetRealMs());
    while (s_nowMs != endMs) {
        ++s_nowMs;
        if (wake && wake())
            WaitForThreads();
    }
    s_state.frameStartMs = HostClockMs();
}

void StageMoveMachineClock(u32 ms) { s_machineAheadMs += ms; }

void StageLetTimePass() {
    s_timePasses = true;
    s_state.frameStartMs = HostClockMs();
}

void Stage::Enter() { PropSetThreadTable(s_state.table); }
void Stage::Leave() { PropSetThreadTable(nullptr); }

void Stage::Input(u32 kind, s32 a, s32 b, u32 c, u32 d) { s_state.input.push_back({kind, a, b, c, d, nullptr}); }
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
    constexpr u32 pauseMs = 350;                    // any sooner, it would be a double click with the previous one
    Move(x, y);
    Run(pauseMs);
    for (u32 click = 0; click < times; ++click) {
        Press(EvtButtonLeft, click ? 2 - click % 2 : 0);    // 1 and 2 as in EvtMouse::doubleClick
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
    s_state.input.push_back({OsInputComposition, 0, 0, 0, 0, block});
}

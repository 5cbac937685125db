/*
 * Supplies weak fallbacks that mostly do nothing or return a neutral value, plus a minimal event
 * loop for a single context. EvtRunThread stores a main procedure with a copy of its start data
 * and registers RunContext with the poll loop. The first poll runs the main procedure;
 * EvtRequestQuit sets a flag that lets a later poll run the shutdown handler and end the loop.
 */
#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/MainServices.h"
#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/PrServices.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/HostDialog.h"
#include "Host/HostFile.h"
#include "Host/HostSystem.h"

#include <array>
#include <atomic>
#include <cstring>

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

ABSENT u32  GrDevGetProfile(HGrDevice) { return 0; }

ABSENT const char16_t* DiagGetLogName() { return u"NetworkDiag.log"; }
ABSENT void DiagRunDialog(const char16_t*) {}
ABSENT bool UiStart(const MainCliStartRecord&) { return true; }
ABSENT void UiStop() {}
ABSENT void UiCreateRoot() {}

// One context that gets its start and, after the quit, its shutdown.
namespace {
struct OneContext {
    EvtHandler mainProcedure;
    EvtHandler shutdown;
    std::vector<u8> start;
};
OneContext s_context;
std::atomic<bool> s_quits{false};

u32 RunContext(u32, u32) {
    // The exchange clears the procedure, so later polls skip the start. If a quit was requested
    // before the first poll, start and shutdown both run in this call.
    if (EvtHandler start = std::exchange(s_context.mainProcedure, nullptr))
        start({}, s_context.start.data());
    if (!s_quits)
        return ExePollIdle;
    if (s_context.shutdown)
        s_context.shutdown({}, nullptr);
    // The shutdown handler stays set, so another poll would run it again.
    ExePollRemove(RunContext);
    ExeQuit();
    return ExePollIdle;
}
} // namespace

ABSENT void EvtRunThread(EvtHandler mainProcedure, u32 startSize, const void* startRecord, const char16_t*) {
    const EvtStart start = {{}, 0, startSize};
    // Replaces the whole context, including any shutdown handler set earlier. The buffer holds the
    // EvtStart header, then `startSize` bytes of the record.
    s_context = {mainProcedure, nullptr, std::vector<u8>(sizeof start + startSize)};
    std::memcpy(s_context.start.data(), &start, sizeof start);
    std::memcpy(s_context.start.data() + sizeof start, startRecord, startSize);
    ExePollAdd(RunContext);
}
ABSENT void EvtRequestQuit() {
    s_quits = true;
    // Once EvtRunThread has run, the buffer holds at least the header, so empty means there is no
    // context to shut down.
    if (s_context.start.empty())
        ExeQuit();
    else
        ExePollWake();
}
ABSENT void EvtSetHandler(u32 type, EvtHandler handler, s32) {
    // Handlers for other event types are dropped.
    if (type == EvtTypeShutdown)
        s_context.shutdown = handler;
}
ABSENT void EvtSetFrameRate(u32) {}
ABSENT bool EvtIsPlayback() { return false; }

ABSENT void EvtSetTimer(EvtHandler, uintptr_t, f32) {}
ABSENT void EvtKillTimer(EvtHandler, uintptr_t) {}
ABSENT void FrameBroadcastMessage(u32, FrameArg, FrameArg) {}
ABSENT void FrameSetKeyMap(u32, const u32*) {}
ABSENT u32  GrDevGetSetting(HGrDevice, u32) { return 0; }
ABSENT bool GrDevQueryDriver(u32, u32, u32, char16_t*, u32*, u32*) { return false; }

ABSENT bool LangIsValid(s32 language) { return (language >= 0 && language <= 5) || language == 7; }
// For example, 7 is kept, but 6 and -1 become 0.
ABSENT s32  LangGetValid(s32 language) { return LangIsValid(language) ? language : 0; }
ABSENT s32  LangGetDistrictLanguage(s32, s32) { return 0; }

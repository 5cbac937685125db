#include "Base/Platform/EdError.h"
#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/EdReport.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/Mem.h"
#include "Host/HostError.h"
#include "Host/HostMemory.h"
#include "Host/HostProcess.h"
#include "Host/HostWindow.h"

#include <atomic>
#include <cstring>

namespace {

constexpr char CRASH[] = "*--> Crash <--*\r\n";
constexpr char THIS_MODULE[] = "EdError";
constexpr s32 EXCEPTION_LINE = 1084;    // what the mailed reports of exceptions have always been filed under

thread_local bool t_reporting = false;

// Given back when the program fails: the report needs memory, and that may be what ran out.
constexpr size_t RESERVE = 64 << 20;
std::atomic<void*> s_reserve = HostPagesAlloc(RESERVE);

std::atomic<void (*)()> s_wipes[8];

struct Secrets { HostSecret secret[32]; u32 count; };
thread_local Secrets* t_secrets = nullptr;            // of the thread that writes a crash's report

// A wipe may meet what the failure has left behind; then the others still run.
std::span<const HostSecret> WipeSecrets() {
    for (const auto& wipe : s_wipes)
        HostGuardedCall([](void* wipe) { if (wipe) reinterpret_cast<void (*)()>(wipe)(); },
                        reinterpret_cast<void*>(wipe.load()), [](HostFault&) { return 1; });
    return t_secrets ? std::span<const HostSecret>(t_secrets->secret, t_secrets->count) : std::span<const HostSecret>();
}

void Remember(const void* secret, size_t size) {
    constexpr size_t shortest = 6;                    // less stands everywhere
    if (!t_secrets || size < shortest || t_secrets->count == std::size(t_secrets->secret))
        return;
    HostSecret& kept = t_secrets->secret[t_secrets->count++];
    kept.size = u32(size);
    std::transform(static_cast<const u8*>(secret), static_cast<const u8*>(secret) + size, kept.turned,
                   [](u8 byte) { return u8(~byte); });
}

// A failure inside the report has nobody left to report it.
void BeginReport(const HostContext& context) {
    if (t_reporting)
        HostProcessExit(1);
    t_reporting = true;
    HostPagesFree(s_reserve.exchange(nullptr), RESERVE);
    t_secrets = static_cast<Secrets*>(HostPagesAlloc(sizeof(Secrets)));
    HostDumpWipe(context, WipeSecrets);
}

// For whoever started the program from a terminal.
void ShowTrace(const EdReport& report, u32 count) {
    char line[512];
    for (u32 i = 0; i < count && i < 30; ++i) {
        const HostSymbol& symbol = report.symbols[i];
        StrPrintf(line, sizeof line, symbol.line ? "  %s+%#x %s (%s:%u)" : "  %s+%#x %s", symbol.module, symbol.offset,
                  symbol.function, symbol.file, symbol.line);
        if (symbol.function[0])
            HostDebugText(line);
    }
}

// What a crashed thread's report still holds, its dump, and the dialog. First comes what needs no lock.
[[noreturn]] void Finish(EdReport& report, const HostFault* fault, const HostContext& context, const char* kind,
                         const char* file, s32 line) {
    EdReportAppendSystem(report);
    EdThreadState* state = static_cast<EdThreadState*>(HostPagesAlloc(sizeof(EdThreadState)));
    if (state) {
        EdThreadStateTake(*state, context);
        EdReportAppendThread(report, u"", HostThreadId(), *state, !fault || fault->code != HostFaultStack);
        ShowTrace(report, state->frameCount);
    }
    EdReportWrite(report);
    EdWriteMiniDump(fault);
    EdReportAppendErrorLogs(report);
    EdReportAppendNotes(report);
    EdReportWrite(report);
    const bool display = std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY");
    if (display && !std::getenv("HOST_BATCH"))
        EdCrashDialogRun(kind, file, line, report.text, report.length);
    HostProcessExit(1);
}

s32 EdUnhandledExceptionFilter(HostFault& fault) {
    return EdExceptionReport(fault);
}

[[maybe_unused]] const bool g_installed = (EdInstallExceptionFilter(), true);

} // namespace

void EdErrorAddWipe(void (*wipe)()) {
    for (auto& place : s_wipes) {
        void (*present)() = nullptr;
        if (place.compare_exchange_strong(present, wipe) || present == wipe)
            return;
    }
    FATAL("Too many secrets to wipe");
}

void EdErrorWipe(void* secret, size_t size) {
    const u8* bytes = static_cast<const u8*>(secret);
    size_t length = std::min(size, sizeof(HostSecret::turned));
    while (length && !bytes[length - 1])
        --length;
    if (t_secrets && length) {
        Remember(secret, length);
        // What was pasted lies in the window system's memory, too, as UTF-8.
        char16_t text[sizeof(HostSecret::turned) / 2 + 1] = {};
        char pasted[sizeof(HostSecret::turned)];
        std::memcpy(text, secret, length);
        Remember(pasted, StrToUtf8(pasted, text, sizeof pasted));
        explicit_bzero(text, sizeof text);
        explicit_bzero(pasted, sizeof pasted);
    }
    explicit_bzero(secret, size);
}

void EdInstallExceptionFilter() {
    EdReportPrepare();
    HostFaultSetFilter(EdUnhandledExceptionFilter);
}

void EdAssertFailed(const char* message, const char* file, int line) {
    HostContext context;
    HostContextCapture(context);
    BeginReport(context);
    if (!file)
        file = THIS_MODULE;
    char shown[1024];
    StrPrintf(shown, sizeof shown, "%s(%d): %s", file, line, message);
    HostDebugText(shown);

    EdReport* report = EdReportCreate();
    if (!report)
        HostProcessExit(1);
    EdReportPrintf(*report, CRASH);
    EdReportPrintf(*report, "%s: %s\r\n%s(%d)\r\n", "Assertion", message, file, line);
    Finish(*report, nullptr, context, "Assertion", file, line);
}

void EdLowerTopmostWindow() {
    HostWindow* window = HostWindowActive();
    if (window && (HostWindowGetState(window) & HostStateTop))
        HostWindowShow(window, HostShow::Hide);
}

s32 EdExceptionReport(HostFault& fault) {
    if (fault.code == HostFaultBreakpoint) {
        ++fault.context.ip;
        return -1;
    }
    BeginReport(fault.context);
    char shown[128];
    StrPrintf(shown, sizeof shown, "Fault %08x at %p", fault.code, fault.context.ip);
    HostDebugText(shown);

    EdReport* report = EdReportCreate();
    if (!report)
        HostProcessExit(1);
    EdReportPrintf(*report, CRASH);
    EdReportPrintf(*report, "%s: %08x %s\r\n", "Exception", fault.code, "");
    if (fault.code == HostFaultAccess)
        EdReportPrintf(*report, "Memory at address %08x could not be %s\r\n", fault.address,
                       fault.write ? "written" : "read");
    Finish(*report, &fault, fault.context, "Exception", THIS_MODULE, EXCEPTION_LINE);
}

bool EdWriteMiniDump(const HostFault* fault) {
    char16_t path[260];
    ExeGetDataFolder(path, u32(std::size(path)));
    StrAppendW(path, u"\\Crash.dmp", std::size(path));
    return HostDumpWrite(path, fault, WipeSecrets);
}

void EdDeadlockReport(std::span<ExeThreadRecord* const> threads) {
    EdReport* report = EdReportCreate();
    const size_t size = sizeof(EdThreadState) * threads.size();
    EdThreadState* states = threads.empty() ? nullptr : static_cast<EdThreadState*>(HostPagesAlloc(size));
    if (report && (states || threads.empty())) {
        EdReportPrintf(*report, CRASH);
        EdReportPrintf(*report, "%s\r\n", "Check Deadlock");
        EdReportAppendSystem(*report);
        // All stand still together. Until they go on again nothing is done but copying: one may hold any lock.
        std::span stopped(states, threads.size());
        for (size_t i = 0; i < threads.size(); ++i) {
            if (!HostThreadSuspend(threads[i]->handle, stopped[i].context))
                stopped[i].context = {};
        }
        for (EdThreadState& state : stopped) {
            if (state.context.sp)
                EdThreadStateTake(state, HostContext(state.context));
        }
        for (const ExeThreadRecord* thread : threads)
            HostThreadResume(thread->handle);
        for (size_t i = 0; i < threads.size(); ++i)
            EdReportAppendThread(*report, threads[i]->name, HostThreadGetId(threads[i]->handle), stopped[i], true);
        EdReportWrite(*report);
    }
    if (states)
        HostPagesFree(states, size);
    if (report)
        EdReportFree(report);
}

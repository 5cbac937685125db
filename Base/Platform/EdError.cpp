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
constexpr s32 EXCEPTION_LINE = 1084;    // the line under which mailed reports of exceptions have always been filed
constexpr s32 CONTINUE_EXECUTION = -1, LEAVE_GUARDED_CALL = 1;      // results of a HostFaultFilter
constexpr size_t MAX_SECRET_SIZE = sizeof(HostSecret::turned);

thread_local bool t_isReporting = false;

// Memory that is released when the program fails: the report needs some, and there may be none left.
constexpr size_t RESERVE_SIZE = 64 << 20;
std::atomic<void*> s_reserve = HostPagesAlloc(RESERVE_SIZE);

std::atomic<void (*)()> s_wipes[8];

struct Secrets { HostSecret secret[32]; u32 count; };
thread_local Secrets* t_secrets = nullptr;            // only set on the thread that writes a crash report

// Runs the callbacks and returns the secrets that they have wiped. If a callback fails because the crash has corrupted
// its data, the others still run.
std::span<const HostSecret> WipeSecrets() {
    for (const auto& wipe : s_wipes)
        HostGuardedCall([](void* callback) { if (callback) reinterpret_cast<void (*)()>(callback)(); },
                        reinterpret_cast<void*>(wipe.load()), [](HostFault&) { return LEAVE_GUARDED_CALL; });
    return t_secrets ? std::span<const HostSecret>(t_secrets->secret, t_secrets->count) : std::span<const HostSecret>();
}

// Registers a secret, so that all copies of it in the dump are overwritten.
void AddSecret(const void* secret, size_t size) {
    constexpr size_t minSize = 6;                     // shorter strings occur everywhere
    if (!t_secrets || size < minSize || t_secrets->count == std::size(t_secrets->secret))
        return;
    HostSecret& entry = t_secrets->secret[t_secrets->count++];
    entry.size = u32(size);
    std::transform(static_cast<const u8*>(secret), static_cast<const u8*>(secret) + size, entry.turned,
                   [](u8 byte) { return u8(~byte); });
}

// Prepares a report. Exits if this thread has failed while writing a report, because that can't be reported any more.
void BeginReport(const HostContext& context) {
    if (t_isReporting)
        HostProcessExit(1);
    t_isReporting = true;
    HostPagesFree(s_reserve.exchange(nullptr), RESERVE_SIZE);
    t_secrets = static_cast<Secrets*>(HostPagesAlloc(sizeof(Secrets)));
    HostDumpWipe(context, WipeSecrets);
}

// Prints the stack trace for users who started the program in a terminal.
void PrintTrace(const EdReport& report, u32 count) {
    char line[512];
    for (u32 i = 0; i < count && i < 30; ++i) {
        const HostSymbol& symbol = report.symbols[i];
        StrPrintf(line, sizeof line, symbol.line ? "  %s+%#x %s (%s:%u)" : "  %s+%#x %s", symbol.module, symbol.offset,
                  symbol.function, symbol.file, symbol.line);
        if (symbol.function[0])
            HostDebugText(line);
    }
}

// Completes the report of a crashed thread, writes the dump and shows the dialog. The steps that need no lock come
// first.
[[noreturn]] void FinishReport(EdReport& report, const HostFault* fault, const HostContext& context, const char* kind,
                               const char* file, s32 line) {
    EdReportAppendSystem(report);
    EdThreadState* state = static_cast<EdThreadState*>(HostPagesAlloc(sizeof(EdThreadState)));
    if (state) {
        EdThreadStateCapture(*state, context);
        EdReportAppendThread(report, u"", HostThreadId(), *state, !fault || fault->code != HostFaultStack);
        PrintTrace(report, state->frameCount);
    }
    EdReportWrite(report);
    EdWriteMiniDump(fault);
    EdReportAppendErrorLogs(report);
    EdReportAppendNotes(report);
    EdReportWrite(report);
    const bool hasDisplay = std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY");
    if (hasDisplay && !std::getenv("HOST_BATCH"))
        EdCrashDialogRun(kind, file, line, report.text, report.length);
    HostProcessExit(1);
}

s32 EdUnhandledExceptionFilter(HostFault& fault) {
    return EdExceptionReport(fault);
}

[[maybe_unused]] const bool g_isInstalled = (EdInstallExceptionFilter(), true);

} // namespace

void EdErrorAddWipe(void (*wipe)()) {
    for (auto& slot : s_wipes) {
        void (*current)() = nullptr;
        if (slot.compare_exchange_strong(current, wipe) || current == wipe)
            return;
    }
    FATAL("Too many secrets to wipe");
}

// Registers a secret, so that its copies in the rest of the memory are overwritten, too.
static void RegisterSecret(const void* secret, size_t size) {
    // Leave out the zeros at the end of the buffer, since the secret may be shorter. If the secret itself ends with
    // zeros, they needn't be overwritten.
    const u8* bytes = static_cast<const u8*>(secret);
    size_t length = std::min(size, MAX_SECRET_SIZE);
    while (length && !bytes[length - 1])
        --length;
    if (!length)
        return;
    AddSecret(secret, length);
    // If the text was pasted, the windowing library may still hold a UTF-8 copy of it in this process's memory.
    char16_t text[MAX_SECRET_SIZE / sizeof(char16_t) + 1] = {};
    char pasted[MAX_SECRET_SIZE];
    std::memcpy(text, secret, length);
    AddSecret(pasted, StrToUtf8(pasted, text, sizeof pasted));
    explicit_bzero(text, sizeof text);
    explicit_bzero(pasted, sizeof pasted);
}

// The secret is UTF-16 text, such as a password, or a binary token.
void EdErrorWipe(void* secret, size_t size) {
    const bool isWritingReport = t_secrets;
    if (isWritingReport)
        RegisterSecret(secret, size);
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
    char consoleText[1024];
    StrPrintf(consoleText, sizeof consoleText, "%s(%d): %s", file, line, message);
    HostDebugText(consoleText);

    EdReport* report = EdReportCreate();
    if (!report)
        HostProcessExit(1);
    EdReportPrintf(*report, CRASH);
    EdReportPrintf(*report, "Assertion: %s\r\n%s(%d)\r\n", message, file, line);
    FinishReport(*report, nullptr, context, "Assertion", file, line);
}

void EdLowerTopmostWindow() {
    HostWindow* window = HostWindowActive();
    if (window && (HostWindowGetState(window) & HostStateTop))
        HostWindowShow(window, HostShow::Hide);
}

s32 EdExceptionReport(HostFault& fault) {
    if (fault.code == HostFaultBreakpoint) {
        ++fault.context.ip;                     // skip the breakpoint and continue
        return CONTINUE_EXECUTION;
    }
    BeginReport(fault.context);
    char consoleText[128];
    StrPrintf(consoleText, sizeof consoleText, "Fault %08x at %p", fault.code, fault.context.ip);
    HostDebugText(consoleText);

    EdReport* report = EdReportCreate();
    if (!report)
        HostProcessExit(1);
    EdReportPrintf(*report, CRASH);
    EdReportPrintf(*report, "Exception: %08x \r\n", fault.code);
    if (fault.code == HostFaultAccess)
        EdReportPrintf(*report, "Memory at address %08x could not be %s\r\n", fault.address,
                       fault.write ? "written" : "read");
    FinishReport(*report, &fault, fault.context, "Exception", THIS_MODULE, EXCEPTION_LINE);     // doesn't return
}

bool EdWriteMiniDump(const HostFault* fault) {
    char16_t path[260];
    ExeGetDataFolder(path, u32(std::size(path)));
    StrAppendW(path, u"\\Crash.dmp", std::size(path));
    return HostDumpWrite(path, fault, WipeSecrets);
}

// Captures the state of all threads at the same moment. While they are suspended, this function only copies data, since
// any of them may hold a lock.
static void CaptureThreads(std::span<ExeThreadRecord* const> threads, std::span<EdThreadState> states) {
    for (size_t i = 0; i < threads.size(); ++i) {
        if (!HostThreadSuspend(threads[i]->handle, states[i].context))
            states[i].context = {};
    }
    for (EdThreadState& state : states) {
        const bool isSuspended = state.context.sp != 0;
        if (!isSuspended)
            continue;
        const HostContext context = state.context;          // a copy, because the capture overwrites `state`
        EdThreadStateCapture(state, context);
    }
    for (const ExeThreadRecord* thread : threads)
        HostThreadResume(thread->handle);                   // does nothing if the thread couldn't be suspended
}

void EdDeadlockReport(std::span<ExeThreadRecord* const> threads) {
    EdReport* report = EdReportCreate();
    const size_t size = sizeof(EdThreadState) * threads.size();
    EdThreadState* states = threads.empty() ? nullptr : static_cast<EdThreadState*>(HostPagesAlloc(size));
    if (report && (states || threads.empty())) {
        EdReportPrintf(*report, CRASH);
        EdReportPrintf(*report, "%s\r\n", "Check Deadlock");
        EdReportAppendSystem(*report);
        CaptureThreads(threads, {states, threads.size()});
        for (size_t i = 0; i < threads.size(); ++i)
            EdReportAppendThread(*report, threads[i]->name, HostThreadGetId(threads[i]->handle), states[i], true);
        EdReportWrite(*report);
    }
    if (states)
        HostPagesFree(states, size);
    if (report)
        EdReportFree(report);
}

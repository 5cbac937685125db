#include "Base/Platform/EdReport.h"
#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsSystemInfo.h"
#include "Base/Platform/OsTime.h"
#include "Base/rtl/Log.h"
#include "Host/HostClock.h"
#include "Host/HostFile.h"
#include "Host/HostMemory.h"
#include "Host/HostNet.h"
#include "Host/HostSystem.h"

#include <mutex>

namespace {

constexpr u32 LOCK_TIMEOUT_MS = 500;    // a lock that is held for longer belongs to the failed thread
constexpr char TITLE[] = "*--> %s <--*\r\n";

s64 g_localOffset = 0;                  // local time minus UTC; cached, since finding it needs a lock

// Notes may be added while the process is failing, so they don't use the heap.
struct Notes {
    std::timed_mutex lock;
    u32 length = 0;
    char text[0x4000];
};

Notes& GetNotes() {
    static Notes& notes = *new Notes;
    return notes;
}

std::unique_lock<std::timed_mutex> TryLockNotes() {
    return {GetNotes().lock, std::chrono::system_clock::now() + std::chrono::milliseconds(LOCK_TIMEOUT_MS)};
}

// Reads the 16 bytes at an address. Returns false if they can't be read.
template <typename T>
bool ReadRow(u64 address, T (&out)[16 / sizeof(T)]) {
    return HostMemoryCopy(out, reinterpret_cast<const void*>(address), sizeof out);
}

void AppendCharacters(EdReport& report, const u8* bytes) {
    char shown[17] = {};
    for (int i = 0; i < 16; ++i)
        shown[i] = bytes[i] >= 32 && bytes[i] <= 126 ? char(bytes[i]) : '.';
    EdReportPrintf(report, "%s\r\n", shown);
}

// Writes the memory around the address in a register, as far as it can be read.
void AppendRegisterMemory(EdReport& report, const char* name, u64 value) {
    for (s32 offset = -32; offset < 64; offset += 16) {
        const u64 row = (value & ~3ull) + u64(s64(offset));
        u32 words[4];
        if (!ReadRow(row, words))
            continue;
        EdReportPrintf(report, "%s%+ 3d %p  %08x %08x %08x %08x \r\n", name, offset, row, words[0], words[1], words[2],
                       words[3]);
    }
}

// Writes the machine code around the current instruction.
void AppendCode(EdReport& report, u64 ip) {
    EdReportPrintf(report, TITLE, "Code");
    for (u64 row = ip - 32; row != ip + 64; row += 16) {
        u8 bytes[16];
        if (!ReadRow(row, bytes))
            continue;
        EdReportPrintf(report, "%p  ", row);
        for (int i = 0; i < 16; i += 4)
            EdReportPrintf(report, "%02x%02x%02x%02x ", bytes[i], bytes[i + 1], bytes[i + 2], bytes[i + 3]);
        AppendCharacters(report, bytes);
    }
    EdReportPrintf(report, "\r\n");
}

void AppendTrace(EdReport& report, const EdThreadState& state) {
    u64 addresses[EdReportMaxFrames];
    // All frames except the first have a return address. That is the address of the instruction after the call, which
    // may belong to the next line. So look up the byte before it.
    const auto getReturnOffset = [](u32 frame) { return frame == 0 ? 0u : 1u; };
    for (u32 i = 0; i < state.frameCount; ++i)
        addresses[i] = state.frames[i].ip - getReturnOffset(i);
    HostSymbolFind(addresses, state.frameCount, report.symbols);

    EdReportPrintf(report, TITLE, "Trace");
    for (u32 i = 0; i < state.frameCount; ++i) {
        const HostFrame& frame = state.frames[i];
        const HostSymbol& symbol = report.symbols[i];
        EdReportPrintf(report, "Pc:%08x Fr:%08x Rt:%08x Arg:%08x %08x %08x %08x ", frame.ip, frame.frame, frame.back,
                       frame.arguments[0], frame.arguments[1], frame.arguments[2], frame.arguments[3]);
        if (symbol.module[0])
            EdReportPrintf(report, "%s+%#x %s", symbol.module, symbol.offset + getReturnOffset(i),
                           symbol.function);
        if (symbol.line)
            EdReportPrintf(report, " (%s:%u)", symbol.file, symbol.line);
        EdReportPrintf(report, "\r\n");
    }
    EdReportPrintf(report, "\r\n");
}

} // namespace

void EdThreadStateCapture(EdThreadState& out, const HostContext& context) {
    out.context = context;
    out.frameCount = HostStackWalk(context, out.frames, EdReportMaxFrames);
    out.stackSize = 0;
    while (out.stackSize < sizeof out.stack &&
           HostMemoryCopy(out.stack + out.stackSize, reinterpret_cast<const void*>(context.sp + out.stackSize), 16))
        out.stackSize += 16;
}

EdReport* EdReportCreate() {
    EdReport* report = static_cast<EdReport*>(HostPagesAlloc(sizeof(EdReport)));
    if (report) {
        ExeGetDataFolder(report->logPath, u32(std::size(report->logPath)));
        StrAppendW(report->logPath, u"\\Quillmark.log", std::size(report->logPath));
    }
    return report;
}

void EdReportFree(EdReport* report) {
    HostPagesFree(report, sizeof *report);
}

void EdReportVPrintf(EdReport& report, const char* format, FormatArgs arguments) {
    const u32 start = report.length;
    report.length += StrVPrintf(report.text + start, EdReportSize - start, format, arguments);
    for (u32 i = start; i < report.length; ++i) {
        if (report.text[i] == '\n' && (i == start || report.text[i - 1] != '\r'))
            report.text[i] = ' ';
    }
}

void EdReportPrepare() {
    const u64 now = HostClockFileTime();
    g_localOffset = s64(HostClockToLocal(now) - now);
    HostSystemGet();
    char16_t program[260];
    HostPathGetProgram(program, u32(std::size(program)));
    LogVisitHistory([](void*, LogLevel, const char16_t*) {}, nullptr, 0);
    GetNotes();
}

// Writes this computer's addresses, separated by spaces.
static void FormatLocalAddresses(char* text, size_t capacity) {
    u32 ips[16];
    const u32 count = HostNetLocalAddresses(ips, u32(std::size(ips)));
    *text = 0;
    for (u32 i = 0; i < count; ++i) {
        char address[20];
        StrPrintf(address, sizeof address, i ? " %u.%u.%u.%u" : "%u.%u.%u.%u", ips[i] & 0xFF, ips[i] >> 8 & 0xFF,
                  ips[i] >> 16 & 0xFF, ips[i] >> 24);
        StrAppend(text, address, capacity);
    }
}

void EdReportAppendSystem(EdReport& report) {
    OsCalendarTime localTime;
    OsTimeSplitFileTime(localTime, HostClockFileTime() + u64(g_localOffset));
    EdReportPrintf(report,
                   "App: %s\r\nProgramId: 1\r\nBuild: %u\r\nWhen: %d/%d/%d %02d:%02d:%02d\r\nFlags: %#x\r\n\r\n",
                   ProductGetShortName(), ProductGetBuildId(), localTime.month, localTime.day, localTime.year,
                   localTime.hour, localTime.minute, localTime.second, ExeGetAppFlags() ? 1 : 0);

    char name[128] = "*unknown*";
    HostComputerName(name, sizeof name);
    char addresses[256];
    FormatLocalAddresses(addresses, sizeof addresses);
    char vendor[13] = {};                                   // 12 characters and a terminator
    u16 signature = 0;                                      // family, model and stepping
    OsGetCpuId(vendor, signature);
    const HostSystem& system = HostSystemGet();
    EdReportPrintf(report, TITLE, "System");
    EdReportPrintf(report,
                   "Name: %s\r\nIpAddr: %s\r\nProcessors: %u [%s:%d:%d:%d]\r\nOSVersion: %d.%d (64 bit)\r\n\r\n", name,
                   addresses, HostCpuCount(), vendor, signature >> 8 & 15, signature >> 4 & 15, signature & 15,
                   system.major, system.minor);
}

void EdReportAppendThread(EdReport& report, const char16_t* name, u32 id, const EdThreadState& state,
                          bool withRegisterMemory) {
    const HostContext& cpu = state.context;
    EdReportPrintf(report,
                   "*--> %SThread %#x <--*\r\neax=%08lx ebx=%08lx ecx=%08lx edx=%08lx esi=%08lx edi=%08lx\r\n"
                   "eip=%08lx esp=%08lx ebp=%08lx\r\n"
                   "cs=%04lx ss=%04lx ds=%04lx es=%04lx fs=%04lx gs=%04lx efl=%08lx\r\n\r\n",
                   name, id, cpu.ax, cpu.bx, cpu.cx, cpu.dx, cpu.si, cpu.di, cpu.ip, cpu.sp, cpu.bp, cpu.cs, cpu.ss,
                   cpu.ds, cpu.es, cpu.fs, cpu.gs, cpu.flags);
    if (withRegisterMemory) {
        const struct { const char* name; u64 value; } registers[] = {{"eax", cpu.ax}, {"ebx", cpu.bx}, {"ecx", cpu.cx},
                                                                     {"edx", cpu.dx}, {"esi", cpu.si}, {"edi", cpu.di}};
        for (const auto& entry : registers)
            AppendRegisterMemory(report, entry.name, entry.value);
    }
    EdReportPrintf(report, "\r\n");
    AppendCode(report, cpu.ip);
    AppendTrace(report, state);
    EdReportPrintf(report, TITLE, "Stack");
    for (u32 i = 0; i < state.stackSize; i += 16) {
        u32 words[4];
        std::memcpy(words, state.stack + i, sizeof words);
        EdReportPrintf(report, "%p  %08x %08x %08x %08x ", cpu.sp + i, words[0], words[1], words[2], words[3]);
        AppendCharacters(report, state.stack + i);
    }
    EdReportPrintf(report, "\r\n");
}

namespace {

// Writes the lines of the log, from the oldest to the newest. If they don't all fit, the oldest are left out. To find
// out how many fit, pass all lines to Measure first, and then again to Write. Lines that repeat a recent one are left
// out, too.
class LogLines {
public:
    LogLines(EdReport& report, size_t capacity) : m_report(report), m_capacity(capacity) {}

    void Measure(const char16_t* text) {
        if (AddIfNew(text))
            m_totalSize += GetMaxSize(text);
    }
    void Write(LogLevel level, const char16_t* text) {
        if (!AddIfNew(text))
            return;
        if (m_totalSize <= m_capacity)
            EdReportPrintf(m_report, "(%u) %S\r\n", u32(level), text);
        else
            m_totalSize -= GetMaxSize(text);        // leave out this line
    }
    void ForgetRecentTexts() { std::fill(std::begin(m_recentTexts), std::end(m_recentTexts), u""); }

private:
    static size_t GetMaxSize(const char16_t* text) {
        constexpr size_t decorationSize = 6;        // "(2) " and the end of the line
        return decorationSize + StrUtf8MaxBytes(text);
    }
    // Returns false if the text is one of the last four that were added.
    bool AddIfNew(const char16_t* text) {
        for (const char16_t* recent : m_recentTexts) {
            if (StrCompareNW(recent, text) == 0)
                return false;
        }
        m_recentTexts[m_recentCount % std::size(m_recentTexts)] = text;
        ++m_recentCount;
        return true;
    }

    EdReport& m_report;
    const size_t m_capacity;
    size_t m_totalSize = 0;                         // of all lines except those left out
    const char16_t* m_recentTexts[4] = {u"", u"", u"", u""};
    u32 m_recentCount = 0;
};

} // namespace

void EdReportAppendErrorLogs(EdReport& report) {
    EdReportPrintf(report, TITLE, "Error Logs");
    size_t notesSize = 0;
    if (const auto guard = TryLockNotes())
        notesSize = GetNotes().length;
    const size_t reservedSize = notesSize + 100;        // for what follows the lines
    const size_t remaining = EdReportSize - report.length;
    LogLines lines(report, remaining > reservedSize ? remaining - reservedSize : 0);
    const auto measure = [](void* user, LogLevel, const char16_t* text) {
        static_cast<LogLines*>(user)->Measure(text);
    };
    const auto write = [](void* user, LogLevel level, const char16_t* text) {
        static_cast<LogLines*>(user)->Write(level, text);
    };
    // The first visit finds out how many of the newest lines fit, and the second one writes them.
    if (LogVisitHistory(measure, &lines, LOCK_TIMEOUT_MS)) {
        lines.ForgetRecentTexts();                      // so that the second visit leaves out the same lines
        LogVisitHistory(write, &lines, LOCK_TIMEOUT_MS);
    } else {
        EdReportPrintf(report, "The log is locked\r\n");
    }
    EdReportPrintf(report, "\r\n");
}

void EdReportAppendNotes(EdReport& report) {
    const auto guard = TryLockNotes();
    if (!guard)
        return;
    const u32 size = std::min(GetNotes().length, EdReportSize - 1 - report.length);
    std::memcpy(report.text + report.length, GetNotes().text, size);
    report.length += size;
}

void EdErrorAddNote(const char* title, const char* text) {
    const auto guard = TryLockNotes();
    if (!guard)
        return;
    Notes& notes = GetNotes();
    notes.length +=
        StrPrintf(notes.text + notes.length, sizeof notes.text - notes.length, "*--> %s <--*\r\n%s\r\n", title, text);
}

void EdReportWrite(EdReport& report) {
    HostReportAppend(report.logPath, report.text + report.written, report.length - report.written);
    report.written = report.length;
}

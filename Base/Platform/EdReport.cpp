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

namespace {

constexpr u32 LOCK_MS = 500;            // a lock that stays taken for so long belongs to what has failed
constexpr char TITLE[] = "*--> %s <--*\r\n";

s64 g_localOffset = 0;                  // local time less UTC; asking for it takes a lock of the system's library

// The last notes are added while the process fails, so they need no heap.
struct Notes {
    std::timed_mutex lock;
    u32 length = 0;
    char text[0x4000];
};

Notes& AllNotes() {
    static Notes& notes = *new Notes;
    return notes;
}

std::unique_lock<std::timed_mutex> TryLockNotes() {
    return {AllNotes().lock, std::chrono::system_clock::now() + std::chrono::milliseconds(LOCK_MS)};
}

// The sixteen bytes of a line; false when they can't be read.
template <typename T>
bool ReadRow(u64 address, T (&out)[16 / sizeof(T)]) {
    return HostMemoryRead(out, reinterpret_cast<const void*>(address), sizeof out);
}

void AppendCharacters(EdReport& report, const u8* bytes) {
    char shown[17] = {};
    for (int i = 0; i < 16; ++i)
        shown[i] = bytes[i] >= 32 && bytes[i] <= 126 ? char(bytes[i]) : '.';
    EdReportPrintf(report, "%s\r\n", shown);
}

void AppendRegisterArea(EdReport& report, const char* name, u64 value) {
    for (s32 offset = -32; offset < 64; offset += 16) {
        const u64 row = (value & ~3ull) + u64(s64(offset));
        u32 words[4];
        if (!ReadRow(row, words))
            continue;
        EdReportPrintf(report, "%s%+ 3d %p  %08x %08x %08x %08x \r\n", name, offset, row, words[0], words[1], words[2],
                       words[3]);
    }
}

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
    u64 addresses[EdReportFrames];
    // A return address is the instruction behind the call, which may belong to the next line.
    for (u32 i = 0; i < state.frameCount; ++i)
        addresses[i] = state.frames[i].ip - (i ? 1 : 0);
    HostSymbolFind(addresses, state.frameCount, report.symbols);

    EdReportPrintf(report, TITLE, "Trace");
    for (u32 i = 0; i < state.frameCount; ++i) {
        const HostFrame& frame = state.frames[i];
        const HostSymbol& symbol = report.symbols[i];
        EdReportPrintf(report, "Pc:%08x Fr:%08x Rt:%08x Arg:%08x %08x %08x %08x ", frame.ip, frame.frame, frame.back,
                       frame.arguments[0], frame.arguments[1], frame.arguments[2], frame.arguments[3]);
        if (symbol.module[0])
            EdReportPrintf(report, "%s+%#x %s", symbol.module, symbol.offset + (i ? 1 : 0), symbol.function);
        if (symbol.line)
            EdReportPrintf(report, " (%s:%u)", symbol.file, symbol.line);
        EdReportPrintf(report, "\r\n");
    }
    EdReportPrintf(report, "\r\n");
}

} // namespace

void EdThreadStateTake(EdThreadState& out, const HostContext& context) {
    out.context = context;
    out.frameCount = HostStackWalk(context, out.frames, EdReportFrames);
    out.stackSize = 0;
    while (out.stackSize < sizeof out.stack &&
           HostMemoryRead(out.stack + out.stackSize, reinterpret_cast<const void*>(context.sp + out.stackSize), 16))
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
    const u32 from = report.length;
    report.length += StrVPrintf(report.text + from, EdReportSize - from, format, arguments);
    for (u32 i = from; i < report.length; ++i) {
        if (report.text[i] == '\n' && (i == from || report.text[i - 1] != '\r'))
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
    AllNotes();
}

void EdReportAppendSystem(EdReport& report) {
    OsCalendarTime when;
    OsTimeSplitFileTime(when, HostClockFileTime() + u64(g_localOffset));
    EdReportPrintf(report,
                   "App: %s\r\nProgramId: %u\r\nBuild: %u\r\nWhen: %d/%d/%d %02d:%02d:%02d\r\nFlags: %#x\r\n\r\n",
                   ProductGetShortName(), 1, ProductGetBuildId(), when.month, when.day, when.year, when.hour,
                   when.minute, when.second, ExeGetAppFlags() ? 1 : 0);

    char name[128] = "*unknown*";
    HostComputerName(name, sizeof name);
    u32 ips[16];
    char addresses[256] = "";
    for (u32 i = 0, count = HostNetLocalAddresses(ips, u32(std::size(ips))); i < count; ++i) {
        char address[20];
        StrPrintf(address, sizeof address, i ? " %u.%u.%u.%u" : "%u.%u.%u.%u", ips[i] & 0xFF, ips[i] >> 8 & 0xFF,
                  ips[i] >> 16 & 0xFF, ips[i] >> 24);
        StrAppend(addresses, address, sizeof addresses);
    }
    char vendor[13] = {};
    u16 signature = 0;
    OsGetCpuId(*reinterpret_cast<char(*)[12]>(vendor), signature);
    const HostSystem& system = HostSystemGet();
    EdReportPrintf(report, TITLE, "System");
    EdReportPrintf(report,
                   "Name: %s\r\nIpAddr: %s\r\nProcessors: %u [%.*s:%d:%d:%d]\r\nOSVersion: %d.%d (%s bit)\r\n\r\n",
                   name, addresses, HostCpuCount(), 12, vendor, signature >> 8 & 15, signature >> 4 & 15,
                   signature & 15, system.major, system.minor, "64");
}

void EdReportAppendThread(EdReport& report, const char16_t* name, u32 id, const EdThreadState& state,
                          bool registerAreas) {
    const HostContext& c = state.context;
    EdReportPrintf(report,
                   "*--> %SThread %#x <--*\r\neax=%08lx ebx=%08lx ecx=%08lx edx=%08lx esi=%08lx edi=%08lx\r\n"
                   "eip=%08lx esp=%08lx ebp=%08lx\r\n"
                   "cs=%04lx ss=%04lx ds=%04lx es=%04lx fs=%04lx gs=%04lx efl=%08lx\r\n\r\n",
                   name, id, c.ax, c.bx, c.cx, c.dx, c.si, c.di, c.ip, c.sp, c.bp, c.cs, c.ss, c.ds, c.es, c.fs, c.gs,
                   c.flags);
    if (registerAreas) {
        const struct { const char* name; u64 value; } areas[] = {{"eax", c.ax}, {"ebx", c.bx}, {"ecx", c.cx},
                                                                 {"edx", c.dx}, {"esi", c.si}, {"edi", c.di}};
        for (const auto& area : areas)
            AppendRegisterArea(report, area.name, area.value);
    }
    EdReportPrintf(report, "\r\n");
    AppendCode(report, c.ip);
    AppendTrace(report, state);
    EdReportPrintf(report, TITLE, "Stack");
    for (u32 i = 0; i < state.stackSize; i += 16) {
        u32 words[4];
        std::memcpy(words, state.stack + i, sizeof words);
        EdReportPrintf(report, "%p  %08x %08x %08x %08x ", c.sp + i, words[0], words[1], words[2], words[3]);
        AppendCharacters(report, state.stack + i);
    }
    EdReportPrintf(report, "\r\n");
}

void EdReportAppendErrorLogs(EdReport& report) {
    struct Visit {
        EdReport& report;
        size_t size;                    // of all that will be written
        size_t room;
        const char16_t* last[4];
        u32 next;

        bool IsNew(const char16_t* text) {
            for (const char16_t* seen : last) {
                if (StrCompareNW(seen, text) == 0)
                    return false;
            }
            last[next++ % 4] = text;
            return true;
        }
    };
    EdReportPrintf(report, TITLE, "Error Logs");
    size_t notes = 0;
    if (const auto guard = TryLockNotes())
        notes = AllNotes().length;
    const size_t left = EdReportSize - report.length;
    Visit visit = {report, 0, left > notes + 100 ? left - notes - 100 : 0, {u"", u"", u"", u""}, 0};
    const auto measure = [](void* context, LogLevel, const char16_t* text) {
        Visit& visit = *static_cast<Visit*>(context);
        if (visit.IsNew(text))
            visit.size += 6 + StrUtf8MaxBytes(text);
    };
    // When there is more than fits, the oldest are left out.
    const auto write = [](void* context, LogLevel level, const char16_t* text) {
        Visit& visit = *static_cast<Visit*>(context);
        if (!visit.IsNew(text))
            return;
        if (visit.size <= visit.room)
            EdReportPrintf(visit.report, "(%u) %S\r\n", u32(level), text);
        else
            visit.size -= 6 + StrUtf8MaxBytes(text);
    };
    if (LogVisitHistory(measure, &visit, LOCK_MS)) {
        std::fill(std::begin(visit.last), std::end(visit.last), u"");
        LogVisitHistory(write, &visit, LOCK_MS);
    } else {
        EdReportPrintf(report, "The log is locked\r\n");
    }
    EdReportPrintf(report, "\r\n");
}

void EdReportAppendNotes(EdReport& report) {
    const auto guard = TryLockNotes();
    if (!guard)
        return;
    const u32 size = std::min(AllNotes().length, EdReportSize - 1 - report.length);
    std::memcpy(report.text + report.length, AllNotes().text, size);
    report.length += size;
}

void EdErrorAddNote(const char* title, const char* text) {
    const auto guard = TryLockNotes();
    if (!guard)
        return;
    Notes& notes = AllNotes();
    notes.length +=
        StrPrintf(notes.text + notes.length, sizeof notes.text - notes.length, "*--> %s <--*\r\n%s\r\n", title, text);
}

void EdReportWrite(EdReport& report) {
    HostReportAppend(report.logPath, report.text + report.written, report.length - report.written);
    report.written = report.length;
}

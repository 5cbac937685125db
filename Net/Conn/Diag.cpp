#include "Net/Conn/Diag.h"

#include "Base/Archive/FcPort.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/OsSystemInfo.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/DnsName.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Host/Direct3D/Adapter.h"
#include "Host/HostDialog.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"
#include "Host/HostProcess.h"
#include "Host/HostSystem.h"

#include <list>
#include <mutex>
#include <optional>

namespace {

constexpr u32 TIMEOUT_MS = 10'000;
constexpr u16 WEB_PORT = 80;
constexpr size_t MAX_PAGE_SIZE = 64 * 1024;

struct CloseWaitable {
    void operator()(HostWaitable* object) const { HostWaitableClose(object); }
};
using Waitable = std::unique_ptr<HostWaitable, CloseWaitable>;

bool Wait(HostWaitable* object, u32 ms) { return HostWait(&object, 1, ms) == 0; }

// Returns false if the time has run out or the player has cancelled the tests.
bool WaitOrCancel(HostWaitable* object, HostWaitable* cancel, u32 ms) {
    HostWaitable* const objects[] = {object, cancel};
    return HostWait(objects, 2, ms) == 0;
}

// An event that another thread sets once. The owner can destroy it as soon as it is set, because the destructor waits
// until Set has returned.
class DoneEvent {
public:
    ~DoneEvent() { const std::lock_guard guard(m_lock); }
    void Set() {
        const std::lock_guard guard(m_lock);
        HostEventSet(m_event.get());
    }
    HostWaitable* Get() const { return m_event.get(); }

private:
    const Waitable m_event{HostEventCreate(true, false)};
    std::mutex m_lock;
};

// A thread. The destructor waits until it has ended.
class Thread {
public:
    Thread(const char16_t* name, std::function<void()> work) : m_work(std::move(work)) {
        const auto run = [](ExeThreadRecord& thread) {
            static_cast<Thread*>(thread.parameter)->m_work();
            return 0u;
        };
        m_handle.reset(ExeThreadCreate(run, this, name));
    }
    Thread(const Thread&) = delete;
    ~Thread() { Wait(m_handle.get(), HostForever); }

private:
    std::function<void()> m_work;
    Waitable m_handle;
};

std::string AddressToText(const HostAddress& address, ExeAddrForm form) {
    char16_t text[32];
    ExeAddrToString(address, text, std::size(text), form);
    return StrToUtf8(text);
}

// Reads a program's output from the pipe and appends it to the report. Only whole lines are appended, so that lines
// from the program's two output streams don't get mixed up.
void ReadLines(HostPipe* pipe, std::string& report, std::mutex& lock) {
    char buffer[8192];
    size_t keptSize = 0;
    u32 readSize;
    do {
        readSize = HostPipeRead(pipe, buffer + keptSize, u32(sizeof buffer - keptSize));
        const std::string_view text(buffer, keptSize + readSize);
        const size_t completeLinesSize = text.rfind('\n') + 1;      // 0 without a line end, because npos + 1 is 0
        const bool hasEnded = !readSize, isLineTooLong = text.size() == sizeof buffer;
        const bool mustFlush = hasEnded || isLineTooLong;
        const size_t appendedSize = mustFlush ? text.size() : completeLinesSize;
        const std::lock_guard guard(lock);
        report += text.substr(0, appendedSize);
        keptSize = text.size() - appendedSize;
        std::memmove(buffer, buffer + appendedSize, keptSize);
    } while (readSize);
    HostPipeClose(pipe);
}

std::vector<HostAddress> LookUp(const std::u16string& host, u16 port, std::string& report, HostWaitable* cancel) {
    struct Answer {
        DoneEvent done;
        std::vector<HostAddress> addresses;
    } answer;
    const auto onLookup = [](void* user, const char16_t*, u32 count, const HostAddress* addresses) {
        auto& answer = *static_cast<Answer*>(user);
        answer.addresses.assign(addresses, addresses + count);
        answer.done.Set();
    };
    u32 id = 0;
    ExeAddrLookup(id, onLookup, host.c_str(), port, &answer);
    // The id is 0 if the callback has already been called.
    if (id && !WaitOrCancel(answer.done.Get(), cancel, TIMEOUT_MS)) {
        // The callback is called even if the lookup is cancelled, and writes to `answer`. So wait for it.
        ExeAddrCancelLookup(onLookup, id);
        Wait(answer.done.Get(), HostForever);
    }
    if (answer.addresses.empty())
        report += StrFormat("%S - address lookup failed\n", host.c_str());
    return answer.addresses;
}

// Tests a connection. Without a request, the connection is closed as soon as it is established, otherwise when the web
// page has arrived.
class Probe {
public:
    Probe(const HostAddress& peer, const std::string& request = {}) : peer(peer), m_expectsPage(!request.empty()) {
        ExeSocketConnect(m_id, peer, OnSocket, this, request.data(), u32(request.size()));
    }
    Probe(const Probe&) = delete;

    // Waits until the connection has ended. Closes it if that takes longer than `ms` or the player cancels the tests.
    // Must be called before the results are read.
    void Finish(HostWaitable* cancel, u32 ms) {
        if (!m_id || WaitOrCancel(m_done.Get(), cancel, ms))
            return;
        ExeSocketClose(OnSocket, m_id);                 // if it is still being established
        {
            const std::lock_guard guard(m_lock);
            m_isCancelled = true;
            if (m_socket)                               // if it is already established
                ExeSocketShutdown(m_socket);
        }
        Wait(m_done.Get(), HostForever);
    }

    const HostAddress peer;
    bool hasConnected = false;
    std::string answer;

private:
    // Called on the socket thread. Returns false to close the connection.
    static bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
        // `user` is null until the connection is established.
        auto& probe = *static_cast<Probe*>(user ? user : event.parameter);
        std::unique_lock guard(probe.m_lock);
        switch (code) {
        case ExeSocketCode::Connected:
            user = &probe;
            probe.m_socket = socket;
            probe.hasConnected = true;
            return probe.m_expectsPage && !probe.m_isCancelled;
        case ExeSocketCode::Data:
            probe.answer.append(reinterpret_cast<const char*>(event.data), event.size);
            event.consumed = event.size;
            return probe.answer.size() < MAX_PAGE_SIZE && probe.answer.find("</body>") == std::string::npos;
        case ExeSocketCode::Closed:
            probe.m_socket = nullptr;
            ExeSocketDestroy(socket);
            break;
        case ExeSocketCode::Failed: break;
        }
        // Release the lock first: as soon as the event is set, the probe and its lock may be destroyed.
        guard.unlock();
        probe.m_done.Set();
        return true;
    }

    const bool m_expectsPage;
    DoneEvent m_done;
    std::mutex m_lock;
    W9xSocketRecord* m_socket = nullptr;
    bool m_isCancelled = false;
    u32 m_id = 0;
};

void ListAdapters(const DiagTargets&, std::string& report, HostWaitable* cancel) {
    DiagExecRun("ipconfig /all ", report, cancel);
}

void ListConnections(const DiagTargets&, std::string& report, HostWaitable* cancel) {
    DiagExecRun("netstat -n ", report, cancel);
}

// Returns the body of a web page, or nothing if it is incomplete.
std::optional<std::string> GetBody(const std::string& page) {
    constexpr std::string_view openingTag = "<body>", closingTag = "</body>";
    const size_t openingTagStart = page.find(openingTag);
    if (openingTagStart == std::string::npos)
        return std::nullopt;
    const size_t bodyEnd = page.find(closingTag, openingTagStart);
    if (bodyEnd == std::string::npos)
        return std::nullopt;
    const size_t bodyStart = openingTagStart + openingTag.size();
    return page.substr(bodyStart, bodyEnd - bodyStart);
}

void FindPublicAddress(const DiagTargets& targets, std::string& report, HostWaitable* cancel) {
    const auto addresses = LookUp(targets.addressService, WEB_PORT, report, cancel);
    if (addresses.empty())
        return;
    Probe probe(addresses[0],
                StrFormat("GET /index.html HTTP/1.1\r\nHost: %S\r\n\r\n", targets.addressService.c_str()));
    probe.Finish(cancel, TIMEOUT_MS);
    if (!probe.hasConnected) {
        report += "Connect failed\n";
        return;
    }
    const std::optional<std::string> publicAddress = GetBody(probe.answer);
    report += publicAddress ? *publicAddress + "\n\n" : "Invalid http response\n";
}

void CheckServers(const DiagTargets& targets, std::string& report, HostWaitable* cancel) {
    for (const std::u16string& host : targets.servers) {
        if (Wait(cancel, 0))
            return;
        const auto addresses = LookUp(host, FcDefaultPort, report, cancel);
        if (addresses.empty())
            continue;
        report += StrToUtf8(host.c_str()) + "\n";
        std::list<Probe> probes;
        for (u16 port : targets.serverPorts) {
            for (HostAddress address : addresses) {
                ExeAddrSetPort(port, address);
                probes.emplace_back(address);
            }
        }
        // All probes started connecting when they were created, so they share one timeout.
        const u32 startMs = TimeGetRealMs();
        for (Probe& probe : probes) {
            const u32 remainingMs = TIMEOUT_MS - std::min(TimeGetRealMs() - startMs, TIMEOUT_MS);
            probe.Finish(cancel, remainingMs);
            report += StrFormat("%20s - connect %s\n", AddressToText(probe.peer, ExeAddrForm::AddressAndPort).c_str(),
                                probe.hasConnected ? "succeeded" : "failed");
        }
        report += "\n";
    }
}

void TraceRoutes(const DiagTargets& targets, std::string& report, HostWaitable* cancel) {
    const auto addresses = LookUp(targets.traced, WEB_PORT, report, cancel);
    std::vector<std::string> routes(addresses.size());
    {
        std::list<Thread> tracers;
        for (size_t i = 0; i < addresses.size(); ++i)
            tracers.emplace_back(u"Exec", [&, i] {
                DiagExecRun("pathping -w 500 -q 3 -4 " + AddressToText(addresses[i], ExeAddrForm::Address), routes[i],
                            cancel);
            });
    }                                                   // waits for all threads
    for (const std::string& route : routes)
        report += route;
}

void DescribeMachine(const DiagTargets&, std::string& report, HostWaitable*) {
    SystemInfoRecord info;
    OsGetSystemInfo(info);
    const Adapter& adapter = AdapterGet();
    const auto toText = [](const auto& field) { return std::string(field, strnlen(field, sizeof field)); };
    report += StrFormat("Processor: %u x %s %04x, %u MHz\nMemory: %u MB\n", info.cpuCount,
                        toText(info.cpuVendor).c_str(), info.cpuSignature, info.cpuMhz, info.memoryMb);
    report += StrFormat("Graphics: %s, %u MB\n", adapter.usable ? adapter.name.c_str() : "no usable graphics card",
                        info.videoMemoryMb);
    report += StrFormat("Sound: %s %s\n", toText(info.soundVendor).c_str(), toText(info.soundName).c_str());
}

constexpr struct {
    const char16_t* label;
    void (*run)(const DiagTargets& targets, std::string& report, HostWaitable* cancel);
} TESTS[DIAG_TEST_COUNT] = {
    {u"Gathering adapter settings", ListAdapters},     {u"Detecting network connections", ListConnections},
    {u"Discovering external address", FindPublicAddress}, {u"Checking server connectivity", CheckServers},
    {u"Tracing network paths", TraceRoutes},           {u"Running DirectX diagnostic", DescribeMachine},
};

std::string FormatHeading(const char16_t* label) {
    const std::string line(78, '=');
    return line + "\n= " + StrToUtf8(label) + "\n" + line + "\n";
}

// Writes the report with Windows line endings.
void WriteLog(const char16_t* path, const std::string& report) {
    std::string lines;
    for (char c : report) {
        if (c == '\n')
            lines += '\r';
        if (c && c != '\r')
            lines += c;
    }
    HostFile* file = HostFileOpen(path, HostFileWrite | HostFileCreate | HostFileReplace);
    const bool isWritten = file && HostFileWriteAt(file, 0, lines.data(), u32(lines.size())) == lines.size();
    if (file)
        HostFileClose(file);
    if (!isWritten)
        LogPrintf(LOG_ERROR, "Can't write the results of the network diagnostic to '%S'", path);
}

class Dialog {
public:
    explicit Dialog(const char16_t* logPath) : m_logPath(logPath) {}

    // Returns true if the player wants to see the results.
    bool Run() {
        std::vector<HostControl> controls = {{HostControlKind::DefaultButton, BUTTON, 70, 80, 50, 12, u"&Cancel"}};
        for (u32 i = 0; i < DIAG_TEST_COUNT; ++i) {
            const s32 y = 10 + 10 * s32(i);
            controls.push_back({HostControlKind::Text, FIRST_LABEL + i, 10, y, 130, 8, TESTS[i].label});
            controls.push_back({HostControlKind::Text, FIRST_STATE + i, 140, y, 50, 8, u""});
        }
        const auto onEvent = [](HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* self) {
            static_cast<Dialog*>(self)->OnEvent(dialog, event, a, b);
        };
        const HostDialogDesc dialog = {
            .title = ProductGetName(),
            .width = 190,
            .height = 100,
            .points = 11,
            .isOnTop = false,
            .controls = controls.data(),
            .count = u32(controls.size()),
            .proc = onEvent,
            .user = this,
        };
        return HostDialogRun(dialog) == SHOW_RESULTS;
    }

private:
    enum : u32 { BUTTON = 2, FIRST_LABEL = 2000, FIRST_STATE = 3000 };
    // Posted when all tests are done. Lower values are the indices of tests, posted when a test begins and when it is
    // done.
    enum : u32 { POSTED_ALL_DONE = DIAG_TEST_COUNT };
    enum : s32 { CANCELLED = 0, SHOW_RESULTS = 1 };         // the dialog's results

    // Called when a test has begun or is done, and with POSTED_ALL_DONE at the end.
    void OnProgress(HostDialog* dialog, u32 test, bool isDone) {
        if (test != POSTED_ALL_DONE)
            return HostDialogSetText(dialog, FIRST_STATE + test, isDone ? u"Complete" : u"Testing...");
        const bool wasCancelled = Wait(m_cancel.get(), 0);
        if (wasCancelled)
            return HostDialogEnd(dialog, CANCELLED);
        m_isDone = true;
        HostDialogSetText(dialog, BUTTON, u"&View results");
    }

    void OnEvent(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b) {
        switch (event) {
        case HostDialogEvent::Open:
            m_testThread.emplace(u"Diag", [this, dialog] {
                const auto progress = [dialog](u32 test, bool isDone) { HostDialogPost(dialog, test, isDone); };
                WriteLog(m_logPath, DiagRunTests(DiagGetTargets(), m_cancel.get(), progress));
                HostDialogPost(dialog, POSTED_ALL_DONE, 0);
            });
            break;
        case HostDialogEvent::Command:
        case HostDialogEvent::Close:
            if (m_isDone)
                return HostDialogEnd(dialog, SHOW_RESULTS);
            HostEventSet(m_cancel.get());
            HostDialogSetText(dialog, BUTTON, u"Canceling");
            HostDialogSetState(dialog, BUTTON, true, false);
            break;
        case HostDialogEvent::Posted:
            OnProgress(dialog, a, b);
            break;
        case HostDialogEvent::Destroy:
            HostEventSet(m_cancel.get());
            m_testThread.reset();
            break;
        default: break;
        }
    }

    const char16_t* const m_logPath;
    const Waitable m_cancel{HostEventCreate(true, false)};
    std::optional<Thread> m_testThread;
    bool m_isDone = false;
};

}  // namespace

const char16_t* DiagGetLogName() { return u"NetworkDiag.log"; }

void DiagRunDialog(const char16_t* logPath) {
    if (Dialog(logPath).Run())
        OsShellOpenW(logPath);
}

DiagTargets DiagGetTargets() {
    const auto getName = [](const char16_t* prefix) {
        char16_t name[128];
        DnsNameFormat(0, prefix, 1, 1, name, std::size(name), 0);
        return std::u16string(name);
    };
    std::vector<u16> ports = {FcDefaultPort, WEB_PORT};
    const u16 lastPort = u16(FcGetClientPort());        // the practice servers use any free port
    if (std::ranges::find(ports, lastPort) == ports.end())
        ports.push_back(lastPort);
    return {
        .addressService = getName(u"address"),
        .servers = {getName(u"diag"), getName(u"File"), getName(u"auth"), getName(u"portal")},
        .serverPorts = std::move(ports),
        .traced = getName(u"diag"),
    };
}

std::string DiagRunTests(const DiagTargets& targets, HostWaitable* cancel,
                         const std::function<void(u32 test, bool isDone)>& progress) {
    const HostSystem& system = HostSystemGet();
    std::string report = StrFormat("Quillmark diagnostic utility [%u]\n\n", ProductGetBuildId());
    report += StrFormat("Windows version: %u.%u\nBuild %u\n%S\n\n", system.major, system.minor, system.build,
                        system.text);
    for (u32 test = 0; test < DIAG_TEST_COUNT && !Wait(cancel, 0); ++test) {
        progress(test, false);
        report += FormatHeading(TESTS[test].label);
        const u32 startMs = TimeGetRealMs();
        TESTS[test].run(targets, report, cancel);
        report += StrFormat("Completed in %3.2f seconds\n\n", f64(TimeGetRealMs() - startMs) / 1000);
        progress(test, true);
    }
    return report + FormatHeading(u"Result") + StrFormat("Test %s\n<EOF>\n", Wait(cancel, 0) ? "canceled" : "complete");
}

void DiagExecRun(const std::string& commandLine, std::string& report, HostWaitable* cancel) {
    report += "*--> " + commandLine + " <--*\n";
    HostPipe* pipes[2];
    const Waitable process(HostProcessStart(StrFromUtf8(commandLine.c_str()).c_str(), pipes));
    if (!process) {
        const u32 error = HostErrorGet();
        char16_t text[256];
        HostErrorText(error, text, std::size(text));
        report += StrFormat("Exec() failed %u\n%S\n", error, text);
        return;
    }
    bool hasEnded;
    {
        std::mutex lock;
        const Thread output(u"Reader", [&] { ReadLines(pipes[0], report, lock); });
        const Thread errors(u"Reader", [&] { ReadLines(pipes[1], report, lock); });
        hasEnded = WaitOrCancel(process.get(), cancel, HostForever);
        if (!hasEnded)
            HostProcessTerminate(process.get(), 1);
    }                                                   // waits until both readers are at the end of their pipe
    if (u32 code; hasEnded && HostProcessExitCode(process.get(), code) && code)
        report += StrFormat("'%s' exit code %d", commandLine.c_str(), code);
}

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
#include <optional>

namespace {

constexpr u32 ANSWER_MS = 10'000;
constexpr u16 WEB_PORT = 80;
constexpr size_t LONGEST_PAGE = 64 * 1024;

struct CloseWaitable {
    void operator()(HostWaitable* object) const { HostWaitableClose(object); }
};
using Waitable = std::unique_ptr<HostWaitable, CloseWaitable>;

bool Wait(HostWaitable* object, u32 ms) { return HostWait(&object, 1, ms) == 0; }

// False when the time ran out or the player cancelled.
bool WaitOrCancel(HostWaitable* object, HostWaitable* cancel, u32 ms) {
    HostWaitable* const both[] = {object, cancel};
    return HostWait(both, 2, ms) == 0;
}

// Set by another thread. Its owner may end it as soon as it is, for that waits until the setter has left.
class Done {
public:
    ~Done() { const std::lock_guard guard(m_lock); }
    void Set() {
        const std::lock_guard guard(m_lock);
        HostEventSet(m_event.get());
    }
    HostWaitable* Event() const { return m_event.get(); }

private:
    const Waitable m_event{HostEventCreate(true, false)};
    std::mutex m_lock;
};

// Runs beside its owner, who waits for it in the end.
class Thread {
public:
    Thread(const char16_t* name, std::function<void()> work) : m_work(std::move(work)) {
        const auto run = [](ExeThreadRecord& thread) { return static_cast<Thread*>(thread.parameter)->m_work(), 0u; };
        m_handle.reset(ExeThreadCreate(run, this, name));
    }
    Thread(const Thread&) = delete;
    ~Thread() { Wait(m_handle.get(), HostForever); }

private:
    std::function<void()> m_work;
    Waitable m_handle;
};

std::string AddressText(const HostAddress& address, ExeAddrForm form) {
    char16_t text[32];
    ExeAddrToString(address, text, std::size(text), form);
    return StrToUtf8(text);
}

// Whole lines only, so that those of a program's two streams don't mix.
void ReadLines(HostPipe* pipe, std::string& out, std::mutex& lock) {
    char buffer[8192];
    size_t kept = 0;
    for (u32 got = 1; got;) {
        got = HostPipeRead(pipe, buffer + kept, u32(sizeof buffer - kept));
        const std::string_view text(buffer, kept + got);
        const size_t whole = !got || text.size() == sizeof buffer ? text.size() : text.rfind('\n') + 1;
        const std::lock_guard guard(lock);
        out += text.substr(0, whole);
        kept = text.size() - whole;
        std::memmove(buffer, buffer + whole, kept);
    }
    HostPipeClose(pipe);
}

std::vector<HostAddress> LookUp(const std::u16string& host, u16 port, std::string& out, HostWaitable* cancel) {
    struct Answer {
        Done done;
        std::vector<HostAddress> addresses;
    } answer;
    const auto take = [](void* user, const char16_t*, u32 count, const HostAddress* addresses) {
        auto& answer = *static_cast<Answer*>(user);
        answer.addresses.assign(addresses, addresses + count);
        answer.done.Set();
    };
    u32 id = 0;
    ExeAddrLookup(id, take, host.c_str(), port, &answer);
    if (id && !WaitOrCancel(answer.done.Event(), cancel, ANSWER_MS)) {
        ExeAddrCancelLookup(take, id);
        Wait(answer.done.Event(), HostForever);
    }
    if (answer.addresses.empty())
        out += StrFormat("%S - address lookup failed\n", host.c_str());
    return answer.addresses;
}

// One connection. Without a request it ends as soon as it stands, else with the end of a web page.
class Probe {
public:
    Probe(const HostAddress& peer, const std::string& request = {}) : peer(peer), m_wantsPage(!request.empty()) {
        ExeSocketConnect(m_id, peer, OnSocket, this, request.data(), u32(request.size()));
    }
    Probe(const Probe&) = delete;

    // Must come before the results are read.
    void Finish(HostWaitable* cancel, u32 ms) {
        if (!m_id || WaitOrCancel(m_done.Event(), cancel, ms))
            return;
        ExeSocketClose(OnSocket, m_id);
        {
            const std::lock_guard guard(m_lock);
            m_isGivenUp = true;
            if (m_socket)
                ExeSocketShutdown(m_socket);
        }
        Wait(m_done.Event(), HostForever);
    }

    const HostAddress peer;
    bool hasConnected = false;
    std::string answer;

private:
    static bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
        auto& probe = *static_cast<Probe*>(user ? user : event.parameter);
        std::unique_lock guard(probe.m_lock);
        switch (code) {
        case ExeSocketCode::Connected:
            user = &probe;
            probe.m_socket = socket;
            probe.hasConnected = true;
            return probe.m_wantsPage && !probe.m_isGivenUp;
        case ExeSocketCode::Data:
            probe.answer.append(reinterpret_cast<const char*>(event.data), event.size);
            event.consumed = event.size;
            return probe.answer.size() < LONGEST_PAGE && probe.answer.find("</body>") == std::string::npos;
        case ExeSocketCode::Closed:
            probe.m_socket = nullptr;
            ExeSocketDestroy(socket);
            break;
        case ExeSocketCode::Failed: break;
        }
        guard.unlock();
        probe.m_done.Set();
        return true;
    }

    const bool m_wantsPage;
    Done m_done;
    std::mutex m_lock;
    W9xSocketRecord* m_socket = nullptr;
    bool m_isGivenUp = false;
    u32 m_id = 0;
};

void ListAdapters(const DiagTargets&, std::string& out, HostWaitable* cancel) {
    DiagExecRun("ipconfig /all ", out, cancel);
}

void ListConnections(const DiagTargets&, std::string& out, HostWaitable* cancel) {
    DiagExecRun("netstat -n ", out, cancel);
}

void FindOwnAddress(const DiagTargets& targets, std::string& out, HostWaitable* cancel) {
    const auto addresses = LookUp(targets.addressService, WEB_PORT, out, cancel);
    if (addresses.empty())
        return;
    Probe probe(addresses[0],
                StrFormat("GET /index.html HTTP/1.1\r\nHost: %S\r\n\r\n", targets.addressService.c_str()));
    probe.Finish(cancel, ANSWER_MS);
    constexpr std::string_view begin = "<body>";
    const size_t from = probe.answer.find(begin), to = probe.answer.find("</body>", from);
    if (!probe.hasConnected)
        out += "Connect failed\n";
    else if (to == std::string::npos)
        out += "Invalid http response\n";
    else
        out += probe.answer.substr(from + begin.size(), to - from - begin.size()) + "\n\n";
}

void ReachServers(const DiagTargets& targets, std::string& out, HostWaitable* cancel) {
    for (const std::u16string& host : targets.servers) {
        if (Wait(cancel, 0))
            return;
        const auto addresses = LookUp(host, FcDefaultPort, out, cancel);
        if (addresses.empty())
            continue;
        out += StrToUtf8(host.c_str()) + "\n";
        std::list<Probe> probes;
        for (u16 port : targets.serverPorts) {
            for (HostAddress address : addresses) {
                ExeAddrSetPort(port, address);
                probes.emplace_back(address);
            }
        }
        const u32 start = TimeGetRealMs();
        for (Probe& probe : probes) {
            probe.Finish(cancel, ANSWER_MS - std::min(TimeGetRealMs() - start, ANSWER_MS));
            out += StrFormat("%20s - connect %s\n", AddressText(probe.peer, ExeAddrForm::AddressAndPort).c_str(),
                             probe.hasConnected ? "succeeded" : "failed");
        }
        out += "\n";
    }
}

void TraceRoutes(const DiagTargets& targets, std::string& out, HostWaitable* cancel) {
    const auto addresses = LookUp(targets.traced, WEB_PORT, out, cancel);
    std::vector<std::string> routes(addresses.size());
    {
        std::list<Thread> tracers;
        for (size_t i = 0; i < addresses.size(); ++i)
            tracers.emplace_back(u"Exec", [&, i] {
                DiagExecRun("pathping -w 500 -q 3 -4 " + AddressText(addresses[i], ExeAddrForm::Address), routes[i],
                            cancel);
            });
    }
    for (const std::string& route : routes)
        out += route;
}

void DescribeMachine(const DiagTargets&, std::string& out, HostWaitable*) {
    SystemInfoRecord info;
    OsGetSystemInfo(info);
    const Adapter& adapter = AdapterGet();
    const auto Text = [](const auto& field) { return std::string(field, strnlen(field, sizeof field)); };
    out += StrFormat("Processor: %u x %s %04x, %u MHz\nMemory: %u MB\n", info.cpuCount, Text(info.cpuVendor).c_str(),
                     info.cpuSignature, info.cpuMhz, info.memoryMb);
    out += StrFormat("Graphics: %s, %u MB\n", adapter.usable ? adapter.name.c_str() : "none that can be used",
                     info.videoMemoryMb);
    out += StrFormat("Sound: %s %s\n", Text(info.soundVendor).c_str(), Text(info.soundName).c_str());
}

constexpr struct {
    const char16_t* label;
    void (*run)(const DiagTargets& targets, std::string& out, HostWaitable* cancel);
} TESTS[DIAG_TESTS] = {
    {u"Gathering adapter settings", ListAdapters},     {u"Detecting network connections", ListConnections},
    {u"Discovering external address", FindOwnAddress}, {u"Checking server connectivity", ReachServers},
    {u"Tracing network paths", TraceRoutes},           {u"Running DirectX diagnostic", DescribeMachine},
};

std::string Banner(const char16_t* label) {
    const std::string line(78, '=');
    return line + "\n= " + StrToUtf8(label) + "\n" + line + "\n";
}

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
        LogPrintf(LOG_ERROR, "The diagnostic's results can't be written to '%S'", path);
}

class Dialog {
public:
    explicit Dialog(const char16_t* logPath) : m_logPath(logPath) {}

    // True: the player wants to see the results.
    bool Run() {
        std::vector<HostControl> controls = {{HostControlKind::DefaultButton, BUTTON, 70, 80, 50, 12, u"&Cancel"}};
        for (u32 i = 0; i < DIAG_TESTS; ++i) {
            const s32 y = 10 + 10 * s32(i);
            controls.push_back({HostControlKind::Text, FIRST_LABEL + i, 10, y, 130, 8, TESTS[i].label});
            controls.push_back({HostControlKind::Text, FIRST_STATE + i, 140, y, 50, 8, u""});
        }
        const auto hear = [](HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* self) {
            static_cast<Dialog*>(self)->Hear(dialog, event, a, b);
        };
        return HostDialogRun(
                   {ProductGetName(), 190, 100, 11, false, controls.data(), u32(controls.size()), hear, this}) > 0;
    }

private:
    enum : u32 { BUTTON = 2, FIRST_LABEL = 2000, FIRST_STATE = 3000 };
    enum : u32 { POSTED_END = DIAG_TESTS };         // below it: a test has begun or is done

    void Hear(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b) {
        switch (event) {
        case HostDialogEvent::Open:
            m_tester.emplace(u"Diag", [this, dialog] {
                const auto progress = [dialog](u32 test, bool isDone) { HostDialogPost(dialog, test, isDone); };
                WriteLog(m_logPath, DiagRunTests(DiagGetTargets(), m_cancel.get(), progress));
                HostDialogPost(dialog, POSTED_END, 0);
            });
            break;
        case HostDialogEvent::Command:
        case HostDialogEvent::Close:
            if (m_isDone)
                return HostDialogEnd(dialog, 1);
            HostEventSet(m_cancel.get());
            HostDialogSetText(dialog, BUTTON, u"Canceling");
            HostDialogSetState(dialog, BUTTON, true, false);
            break;
        case HostDialogEvent::Posted:
            if (a != POSTED_END)
                return HostDialogSetText(dialog, FIRST_STATE + a, b ? u"Complete" : u"Testing...");
            if (Wait(m_cancel.get(), 0))
                return HostDialogEnd(dialog, 0);
            m_isDone = true;
            HostDialogSetText(dialog, BUTTON, u"&View results");
            break;
        case HostDialogEvent::Destroy:
            HostEventSet(m_cancel.get());
            m_tester.reset();
            break;
        default: break;
        }
    }

    const char16_t* const m_logPath;
    const Waitable m_cancel{HostEventCreate(true, false)};
    std::optional<Thread> m_tester;
    bool m_isDone = false;
};

}  // namespace

const char16_t* DiagGetLogName() { return u"NetworkDiag.log"; }

void DiagRunDialog(const char16_t* logPath) {
    if (Dialog(logPath).Run())
        OsShellOpenW(logPath);
}

DiagTargets DiagGetTargets() {
    const auto Name = [](const char16_t* prefix) {
        char16_t name[128];
        DnsNameFormat(0, prefix, 1, 1, name, std::size(name), 0);
        return std::u16string(name);
    };
    return {Name(u"address"), {Name(u"diag"), Name(u"File"), Name(u"auth"), Name(u"portal")}, {FcDefaultPort, WEB_PORT},
            Name(u"diag")};
}

std::string DiagRunTests(const DiagTargets& targets, HostWaitable* cancel,
                         const std::function<void(u32 test, bool isDone)>& progress) {
    const HostSystem& system = HostSystemGet();
    std::string out = StrFormat("Quillmark diagnostic utility [%u]\n\n", ProductGetBuildId());
    out += StrFormat("Windows version: %u.%u\nBuild %u\n%S\n\n", system.major, system.minor, system.build, system.text);
    for (u32 test = 0; test < DIAG_TESTS && !Wait(cancel, 0); ++test) {
        progress(test, false);
        out += Banner(TESTS[test].label);
        const u32 start = TimeGetRealMs();
        TESTS[test].run(targets, out, cancel);
        out += StrFormat("Completed in %3.2f seconds\n\n", f64(TimeGetRealMs() - start) / 1000);
        progress(test, true);
    }
    return out + Banner(u"Result") + StrFormat("Test %s\n<EOF>\n", Wait(cancel, 0) ? "canceled" : "complete");
}

void DiagExecRun(const std::string& commandLine, std::string& out, HostWaitable* cancel) {
    out += "*--> " + commandLine + " <--*\n";
    HostPipe* pipes[2];
    const Waitable process(HostProcessStart(StrFromUtf8(commandLine.c_str()).c_str(), pipes));
    if (!process) {
        const u32 error = HostErrorGet();
        char16_t text[256];
        HostErrorText(error, text, std::size(text));
        out += StrFormat("%s() failed %u\n%S\n", "Exec", error, text);
        return;
    }
    bool hasEnded;
    {
        std::mutex lock;
        const Thread output(u"Reader", [&] { ReadLines(pipes[0], out, lock); });
        const Thread errors(u"Reader", [&] { ReadLines(pipes[1], out, lock); });
        hasEnded = WaitOrCancel(process.get(), cancel, HostForever);
        if (!hasEnded)
            HostProcessTerminate(process.get(), 1);
    }
    if (u32 code; hasEnded && HostProcessExitCode(process.get(), code) && code)
        out += StrFormat("'%s' exit code %d", commandLine.c_str(), code);
}

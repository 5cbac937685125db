#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeThread.h"
#include "Base/rtl/Str.h"

#include <list>
#include <mutex>
#include <vector>

namespace {

constexpr u16 ADDRESS_FAMILY = 2;    // IPv4
constexpr size_t HOST_CAPACITY = 128;

struct Request {
    u32 id;
    u32 hostLookupId;                   // the id of HostLookupStart; 0 once it is completing without an address
    ExeAddrLookupProc callback;
    void* user;
    u16 port;
    char16_t host[HOST_CAPACITY];       // as passed by the caller
};

// Messages that this file itself sends to the look-up thread. NOT_FOUND ends a look-up that was cancelled or couldn't
// be started.
enum ThreadMessage : u32 { NOT_FOUND = 0x100, STOP = 0x101 };

struct Lookups {
    std::mutex lock;
    HostNetQueue* queue = nullptr;
    HostWaitable* thread = nullptr;
    bool isStopped = false;             // the program is exiting
    u32 lastId = 1;                     // ids are odd, so none is ever 0
    std::list<Request> pending;
};

Lookups& GetLookups() {
    static Lookups& lookups = *new Lookups;
    return lookups;
}

u16 SwapBytes(u32 port) {
    return u16(port << 8 | (port >> 8 & 0xFF));
}

bool IsBlank(char16_t c) {
    return c == u' ' || (c >= 9 && c <= 13);
}

bool IsDigit(char16_t c) {
    return c >= u'0' && c <= u'9';
}

// Reports the addresses to the callback of a look-up, unless the look-up has already been completed.
void Complete(u32 id, u32 count, const u32* ips) {
    Lookups& lookups = GetLookups();
    std::list<Request> completed;
    {
        const std::lock_guard guard(lookups.lock);
        const auto found = std::find_if(lookups.pending.begin(), lookups.pending.end(),
                                        [id](const Request& request) { return request.id == id; });
        if (found == lookups.pending.end())
            return;
        completed.splice(completed.begin(), lookups.pending, found);
    }
    const Request& request = completed.front();
    std::vector<HostAddress> addresses(count);
    for (u32 i = 0; i < count; ++i)
        addresses[i] = {ADDRESS_FAMILY, SwapBytes(request.port), ips[i], {}};
    request.callback(request.user, request.host, count, addresses.data());
    ExeIoChangeCounter(ExeIoLookupsPending, -1);
}

// Completes the pending look-ups without an address.
void CancelAll() {
    Lookups& lookups = GetLookups();
    for (;;) {
        u32 id;
        {
            const std::lock_guard guard(lookups.lock);
            if (lookups.pending.empty())
                return;
            HostLookupCancel(lookups.pending.front().hostLookupId);
            id = lookups.pending.front().id;
        }
        Complete(id, 0, nullptr);
    }
}

// The thread that waits for the look-ups and reports their results.
u32 RunLookups(ExeThreadRecord& thread) {
    HostNetQueue* queue = static_cast<HostNetQueue*>(thread.parameter);
    for (;;) {
        HostNetMessage message;
        HostNetQueueWait(queue, message);
        if (message.kind == STOP)
            break;
        Complete(message.tag, message.count, message.ips);
    }
    CancelAll();
    return 0;
}

// Removes the port from the end of a host name. Returns the port, or 0 if there is none.
u16 RemovePort(std::string& hostName) {
    const size_t colon = hostName.find(':');
    if (colon == hostName.npos)
        return 0;
    const u16 port = u16(StrParseInt(hostName.c_str() + colon + 1));
    hostName.resize(colon);
    return port;
}

void StartThread(Lookups& lookups) {
    lookups.queue = HostNetQueueCreate();
    ASSERT(lookups.queue);
    lookups.thread = ExeThreadCreate(RunLookups, lookups.queue, u"ExeLookup");
}

} // namespace

void ExeAddrLookup(u32& id, ExeAddrLookupProc callback, const char16_t* host, u16 port, void* user) {
    ASSERT(callback && host);
    ExeIoStart();
    Request request = {0, 0, callback, user, port, {}};
    StrCopyW(request.host, host, HOST_CAPACITY);

    // The name may end with a port, which takes priority over `port`.
    std::string hostName = StrToUtf8(request.host);
    if (const u16 portInName = RemovePort(hostName))
        request.port = portInName;

    Lookups& lookups = GetLookups();
    const std::lock_guard guard(lookups.lock);
    id = 0;
    if (lookups.isStopped)
        return;
    ExeIoChangeCounter(ExeIoLookupsPending, 1);
    ExeIoChangeCounter(ExeIoLookupsStarted, 1);
    if (!lookups.queue)
        StartThread(lookups);
    lookups.lastId += 2;                // stays odd, so that no id is 0 when the numbers wrap around
    id = lookups.lastId;
    request.id = id;
    request.hostLookupId = HostLookupStart(lookups.queue, hostName.c_str(), id);
    lookups.pending.push_back(request);
    if (!request.hostLookupId)
        HostNetQueuePost(lookups.queue, NOT_FOUND, id, 0);      // the callback is always called on the thread
}

void ExeAddrCancelLookup(ExeAddrLookupProc callback, u32 id) {
    Lookups& lookups = GetLookups();
    const std::lock_guard guard(lookups.lock);
    for (Request& request : lookups.pending) {
        const bool isWanted = request.callback == callback && (!id || request.id == id);
        const bool isAlreadyCompleting = !request.hostLookupId;
        if (!isWanted || isAlreadyCompleting)
            continue;
        HostLookupCancel(request.hostLookupId);
        request.hostLookupId = 0;
        if (!lookups.isStopped)         // otherwise the thread is completing all of them
            HostNetQueuePost(lookups.queue, NOT_FOUND, request.id, 0);
    }
}

void ExeAddrLookupStop(u32 timeoutMs) {
    Lookups& lookups = GetLookups();
    HostNetQueue* queue;
    {
        const std::lock_guard guard(lookups.lock);
        lookups.isStopped = true;
        queue = std::exchange(lookups.queue, nullptr);
    }
    if (!queue)
        return;
    HostNetQueuePost(queue, STOP, 0, 0);
    const bool hasThreadEnded = HostWait(&lookups.thread, 1, timeoutMs) == 0;
    if (hasThreadEnded)                 // after a timeout, the thread still uses the queue
        HostNetQueueDestroy(queue);
    HostWaitableClose(lookups.thread);
}

bool ExeAddrParse(HostAddress& out, const char16_t* text, u32 port) {
    ASSERT(text);
    out = {};
    while (IsBlank(*text))
        ++text;
    const auto isAddressEnd = [&] { return !*text || *text == u':' || IsBlank(*text); };
    u8 parts[4] = {};                           // parts that the text leaves out at the end are 0
    for (u32 i = 0; i < std::size(parts); ++i) {
        if (!IsDigit(*text))
            return false;
        const s32 number = StrParseIntW(text, &text);
        if (number < 0 || number > 255)
            return false;
        parts[i] = u8(number);
        if (isAddressEnd())
            break;
        const bool isLastPart = i == 3;
        if (isLastPart || *text != u'.')
            return false;
        ++text;
    }
    if (*text == u':') {
        const s32 parsedPort = StrParseIntW(text + 1);
        port = parsedPort < 0 ? 0 : u32(parsedPort);
    }
    u32 ip;
    std::memcpy(&ip, parts, sizeof ip);
    if (!ip || !port || port > 0xFFFF)
        return false;
    out = {ADDRESS_FAMILY, SwapBytes(port), ip, {}};
    return true;
}

void ExeAddrToString(const HostAddress& address, char16_t* out, u32 n, ExeAddrForm form) {
    ASSERT(out);
    const u32 ip = address.ip;
    const u32 length = StrPrintfW(out, n, u"%u.%u.%u.%u", ip & 0xFF, ip >> 8 & 0xFF, ip >> 16 & 0xFF, ip >> 24);
    if (form == ExeAddrForm::AddressAndPort)
        StrPrintfW(out + length, n - length, u":%u", ExeAddrGetPort(address));
}

s32 ExeAddrCompare(const HostAddress& a, const HostAddress& b) {
    return a.ip != b.ip ? s32(a.ip - b.ip) : s32(a.port) - s32(b.port);
}

bool ExeAddrSameHost(const HostAddress& a, const HostAddress& b) {
    return a.ip == b.ip;
}

u16 ExeAddrGetPort(const HostAddress& address) {
    return SwapBytes(address.port);
}

void ExeAddrSetPort(u16 port, HostAddress& address) {
    address.port = SwapBytes(port);
}

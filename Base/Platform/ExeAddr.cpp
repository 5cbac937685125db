#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeThread.h"
#include "Base/rtl/Str.h"

#include <list>

namespace {

constexpr u16 FAMILY = 2;
constexpr size_t HOST_ROOM = 128;

struct Request {
    u32 id;
    u32 lookup;                         // the host layer's; 0 once it has ended or was cancelled
    ExeAddrLookupProc callback;
    void* user;
    u16 port;
    char16_t host[HOST_ROOM];           // as the caller gave it
};

enum Post : u32 { NOT_FOUND = 0x100, STOP = 0x101 };

struct Lookups {
    std::mutex lock;
    HostNetQueue* queue = nullptr;
    HostWaitable* thread = nullptr;
    bool ended = false;                 // by the program's exit
    u32 lastId = 1;                     // ids are odd
    std::list<Request> pending;
};

Lookups& AllLookups() {
    static Lookups& lookups = *new Lookups;
    return lookups;
}

u16 Swapped(u32 port) {
    return u16(port << 8 | (port >> 8 & 0xFF));
}

bool IsBlank(char16_t c) {
    return c == u' ' || (c >= 9 && c <= 13);
}

bool IsDigit(char16_t c) {
    return c >= u'0' && c <= u'9';
}

void Complete(u32 id, u32 count, const u32* ips) {
    Lookups& lookups = AllLookups();
    std::list<Request> done;
    {
        const std::lock_guard guard(lookups.lock);
        const auto found = std::find_if(lookups.pending.begin(), lookups.pending.end(),
                                        [id](const Request& request) { return request.id == id; });
        if (found == lookups.pending.end())
            return;
        done.splice(done.begin(), lookups.pending, found);
    }
    const Request& request = done.front();
    std::vector<HostAddress> addresses(count);
    for (u32 i = 0; i < count; ++i)
        addresses[i] = {FAMILY, Swapped(request.port), ips[i], {}};
    request.callback(request.user, request.host, count, addresses.data());
    ExeIoCount(ExeIoLookupsPending, -1);
}

u32 RunLookups(ExeThreadRecord& thread) {
    HostNetQueue* queue = static_cast<HostNetQueue*>(thread.parameter);
    HostNetMessage message;
    do {
        HostNetQueueWait(queue, message);
        if (message.kind != STOP)
            Complete(message.tag, message.count, message.ips);
    } while (message.kind != STOP);
    // What is still under way ends without an address.
    Lookups& lookups = AllLookups();
    for (;;) {
        u32 id;
        {
            const std::lock_guard guard(lookups.lock);
            if (lookups.pending.empty())
                return 0;
            HostLookupCancel(lookups.pending.front().lookup);
            id = lookups.pending.front().id;
        }
        Complete(id, 0, nullptr);
    }
}

} // namespace

void ExeAddrLookup(u32& id, ExeAddrLookupProc callback, const char16_t* host, u16 port, void* user) {
    ASSERT(callback && host);
    ExeIoStart();
    Request request = {0, 0, callback, user, port, {}};
    StrCopyW(request.host, host, HOST_ROOM);
    std::string name = StrToUtf8(request.host);
    if (const size_t colon = name.find(':'); colon != name.npos) {
        if (const u16 given = u16(StrParseInt(name.c_str() + colon + 1)))
            request.port = given;
        name.resize(colon);
    }

    Lookups& lookups = AllLookups();
    const std::lock_guard guard(lookups.lock);
    id = 0;
    if (lookups.ended)
        return;
    ExeIoCount(ExeIoLookupsPending, 1);
    ExeIoCount(ExeIoLookupsStarted, 1);
    if (!lookups.queue) {
        lookups.queue = HostNetQueueCreate();
        ASSERT(lookups.queue);
        lookups.thread = ExeThreadCreate(RunLookups, lookups.queue, u"ExeLookup");
    }
    id = request.id = lookups.lastId += 2;
    request.lookup = HostLookupStart(lookups.queue, name.c_str(), id);
    lookups.pending.push_back(request);
    if (!request.lookup)
        HostNetQueuePost(lookups.queue, NOT_FOUND, id, 0);
}

void ExeAddrCancelLookup(ExeAddrLookupProc callback, u32 id) {
    Lookups& lookups = AllLookups();
    const std::lock_guard guard(lookups.lock);
    for (Request& request : lookups.pending) {
        if (request.callback != callback || (id && request.id != id) || !request.lookup)
            continue;
        HostLookupCancel(std::exchange(request.lookup, 0));
        if (!lookups.ended)             // else the thread is already ending each of them
            HostNetQueuePost(lookups.queue, NOT_FOUND, request.id, 0);
    }
}

void ExeAddrLookupStop(u32 timeoutMs) {
    Lookups& lookups = AllLookups();
    HostNetQueue* queue;
    {
        const std::lock_guard guard(lookups.lock);
        lookups.ended = true;
        queue = std::exchange(lookups.queue, nullptr);
    }
    if (!queue)
        return;
    HostNetQueuePost(queue, STOP, 0, 0);
    if (HostWait(&lookups.thread, 1, timeoutMs) == 0)
        HostNetQueueDestroy(queue);
    HostWaitableClose(lookups.thread);
}

bool ExeAddrParse(HostAddress& out, const char16_t* text, u32 port) {
    ASSERT(text);
    out = {};
    while (IsBlank(*text))
        ++text;
    const auto ends = [&] { return !*text || *text == u':' || IsBlank(*text); };
    u8 parts[4] = {};
    for (u32 i = 0; i < std::size(parts); ++i) {
        if (!IsDigit(*text))
            return false;
        const s32 number = StrParseIntW(text, &text);
        if (number < 0 || number > 255)
            return false;
        parts[i] = u8(number);
        if (ends())
            break;
        if (i == 3 || *text++ != u'.')
            return false;
    }
    if (*text == u':') {
        const s32 given = StrParseIntW(text + 1);
        port = given < 0 ? 0 : u32(given);
    }
    u32 ip;
    std::memcpy(&ip, parts, sizeof ip);
    if (!ip || !port || port > 0xFFFF)
        return false;
    out = {FAMILY, Swapped(port), ip, {}};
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
    return Swapped(address.port);
}

void ExeAddrSetPort(u16 port, HostAddress& address) {
    address.port = Swapped(port);
}

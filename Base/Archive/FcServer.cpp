#include "Base/Archive/FcCache.h"
#include "Base/Archive/FcFlow.h"
#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/rtl/DnsName.h"
#include "Base/rtl/Random.h"

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <memory>

// Finds the file servers, holds connections to a few of them until one has proved to be near, and gets files from that
// one.

namespace {

constexpr u8 GROUPS[] = {0, 1, 2, 0, 0, 0, 2, 2, 2, 1, 1, 1};      // of the servers 1 to 12
constexpr u32 SERVERS = std::size(GROUPS);
constexpr u16 PORTS[] = {FcDefaultPort, 80};    // tried in turns

constexpr u32 MAX_ATTEMPTS = 5, MAX_CONNECTIONS_PER_GROUP = 2;
constexpr u32 GROUP_PAUSE_MS = 5'000, SERVER_PAUSE_MS = 10'000;    // between attempts
constexpr s32 TICK_MS = 300;
constexpr u32 TICKS_TO_SAVE_PORT = 17;
constexpr u32 LOOKUP_PAUSE_MS = 30'000;
constexpr u32 SILENCE_FIRST_MS = 10'000, SILENCE_BUSY_MS = 30'000, SILENCE_IDLE_MS = 360'000, KEEP_ALIVE_MS = 300'000;

constexpr u32 SOCKET_BUFFER = 65'535;
constexpr u32 LONGEST_IN_PLACE = 1'460;         // longer messages are gathered first
constexpr u32 FIRST_WINDOW = 16'384;            // what a server begins with

// One server, whatever names lead to it.
struct Node {
    HostAddress address;
    u32  group;
    u32  changedMs;                             // its last attempt began, or it was given up
    bool hasAnswered = false;
    bool changesPort = false;                   // at the next attempt
    u32  failures = 0;                          // attempts in a row without an answer

    u32  attempt = 0;                           // a connection that is being made
    W9xSocketRecord* socket = nullptr;          // one that stands
    bool isGood = false;                        // it is no failure when this connection ends
    FcVersions versions = {};
    u32  latencyMs = 0;
    FcFlow flow;
    u32  window = FIRST_WINDOW;                 // as the server knows it
    u32  unacknowledged = 0;                    // bytes
    u32  heardMs = 0, keptAliveMs = 0;
    std::vector<u8> gathered;                   // the start of a long message
};

struct Servers {
    bool isRunning = false;
    bool fullNames = false;
    u16  port = 0;
    u32  portCountdown = 0;                     // ticks until it is saved
    ExeTimer* tick = nullptr;

    bool hasFound = false;                      // a server has answered since the start
    u32  found = 0, lookups = 0;                // a bit for each server number
    u32  resolvedMs = 0;

    std::vector<std::unique_ptr<Node>> nodes;   // in the order in which they are tried
    Node* current = nullptr;
    std::condition_variable_any changed;        // a connection or look-up is over

    bool isBusy = false;
    bool isInteractive = false;
    FcDelivery transfer = {};                   // version 0: none
    u64  received = 0;
};
Servers& s = *new Servers;                      // threads may outlive static objects

bool IsIdle(const Node& node) { return !node.attempt && !node.socket; }

bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user);
void Choose();

// Messages

void Append(std::vector<u8>& out, FcMessage type, u8 sequence, std::span<const u32> words) {
    const FcHeader header = {sequence, type, u16(sizeof header + words.size_bytes())};
    const auto* bytes = reinterpret_cast<const u8*>(&header);
    out.insert(out.end(), bytes, bytes + sizeof header);
    bytes = reinterpret_cast<const u8*>(words.data());
    out.insert(out.end(), bytes, bytes + words.size_bytes());
}

void Send(const Node& node, FcMessage type, std::span<const u32> words) {
    std::vector<u8> bytes;
    Append(bytes, type, node.flow.Sequence(), words);
    ExeSocketSend(node.socket, bytes.data(), u32(bytes.size()));
}

void AppendAcknowledgement(std::vector<u8>& out, Node& node) {
    const u32 bytes = std::exchange(node.unacknowledged, 0);
    Append(out, FC_ACKNOWLEDGE, node.flow.Sequence(), {&bytes, 1});
}

void Acknowledge(Node& node) {
    std::vector<u8> bytes;
    AppendAcknowledgement(bytes, node);
    ExeSocketSend(node.socket, bytes.data(), u32(bytes.size()));
}

void AcknowledgeWindow(Node& node) {
    node.flow.Advance(ExeTimeGetMs());
    Acknowledge(node);
}

void SendWindow(Node& node) {
    if (std::exchange(node.window, node.flow.Window()) == node.flow.Window())
        return;
    const u32 words[] = {4, node.window};
    Send(node, FC_WINDOW, words);
    if (node.unacknowledged >= node.window)             // or else both sides wait
        AcknowledgeWindow(node);
}

// Connections

// The one where a server was found last is tried, too, even if it isn't a usual one.
bool HasOtherPort() { return std::ranges::find(PORTS, s.port) == std::end(PORTS); }

u16 NextPort(u16 port) {
    if (port == PORTS[0] && HasOtherPort())
        return s.port;
    return port == PORTS[1] ? PORTS[0] : PORTS[1];
}

void Connect(Node& node) {
    node.changedMs = ExeTimeGetMs();
    if (std::exchange(node.changesPort, false))
        ExeAddrSetPort(NextPort(ExeAddrGetPort(node.address)), node.address);
    std::vector<u8> start(std::begin(FcPreamble), std::end(FcPreamble));
    const u32 hello[] = {1, 0, 0};
    Append(start, FC_HELLO, FcFirstSequence, hello);
    ExeSocketConnect(node.attempt, node.address, OnSocket, &node, start.data(), u32(start.size()),
                     {SOCKET_BUFFER, SOCKET_BUFFER});
}

// At most one more server of each group.
void ConnectMore() {
    if (s.current || !s.isRunning)
        return;
    const u32 nowMs = ExeTimeGetMs();
    for (u32 group = 0; group < FcServerGroups; ++group) {
        u32 attempts = 0, connections = 0;
        bool isPausing = false;
        auto next = s.nodes.end();
        for (auto it = s.nodes.begin(); it != s.nodes.end(); ++it) {
            const Node& node = **it;
            attempts += node.attempt != 0;
            if (node.group != group)
                continue;
            connections += !IsIdle(node);
            isPausing |= nowMs - node.changedMs < GROUP_PAUSE_MS;
            // Of one that has failed once the other port comes first: a firewall lets it through where it stops the usual.
            const bool isSooner = next == s.nodes.end() || node.failures % 2 > (*next)->failures % 2;
            if (isSooner && IsIdle(node) && nowMs - node.changedMs >= SERVER_PAUSE_MS)
                next = it;
        }
        if (attempts >= MAX_ATTEMPTS)
            return;
        if (isPausing || connections >= MAX_CONNECTIONS_PER_GROUP || next == s.nodes.end())
            continue;
        std::rotate(next, next + 1, s.nodes.end());
        Connect(*s.nodes.back());
    }
}

// Its connection may still have to end.
void GiveUp(Node& node) {
    node.hasAnswered = false;
    node.changedMs = ExeTimeGetMs();
    if (&node != s.current)
        return;
    s.current = nullptr;
    s.transfer = {};
    FcSetServer(nullptr);
}

void DropCurrent() {
    Node* node = s.current;
    if (!node)
        return;
    ExeSocketShutdown(node->socket);
    GiveUp(*node);
}

void SetCurrent(Node& node) {
    s.current = &node;
    for (const auto& other : s.nodes) {
        if (other.get() == &node || !other->socket)
            continue;
        other->isGood = true;
        ExeSocketShutdown(other->socket);
    }
    node.heardMs = node.keptAliveMs = ExeTimeGetMs();
    node.flow.SetInteractive(s.isInteractive);
    SendWindow(node);
    if (const u16 port = ExeAddrGetPort(node.address); port != s.port) {
        s.port = port;
        s.portCountdown = TICKS_TO_SAVE_PORT;
    }
    FcSetServer(&node.versions);
}

void Choose() {
    if (!s.isRunning)
        return;
    const u32 nowMs = ExeTimeGetMs();
    std::vector<FcCandidate> candidates;
    s32 current = -1;
    for (const auto& node : s.nodes) {
        if (node.get() == s.current)
            current = s32(candidates.size());
        candidates.push_back({node->group, node->hasAnswered, node->latencyMs, nowMs - node->changedMs});
    }
    const s32 chosen = FcChooseServer(candidates, current);
    if (chosen == current)
        return;
    DropCurrent();
    SetCurrent(*s.nodes[size_t(chosen)]);
}

// What the server sends

template <typename T>
bool Read(T& out, const u8* message, u32 size) {
    if (size < sizeof out)
        return false;
    std::memcpy(&out, message, sizeof out);
    return true;
}

bool OnVersions(Node& node, const u8* message, u32 size) {
    FcVersionsMessage versions;
    if (!Read(versions, message, size))
        return false;
    node.versions = {versions.build ? versions.build : versions.buildOfOld, versions.list, versions.third};
    // Both are versions of files, and lie above the ids of those.
    constexpr u32 highest = 0x7FFFFFFF;
    if (node.versions.build <= FcUpdateFile || node.versions.build > highest || node.versions.list <= FcListFile ||
        node.versions.list > highest)
        return false;
    if (!std::exchange(node.hasAnswered, true))
        node.latencyMs = ExeTimeGetMs() - node.changedMs;
    node.isGood = s.hasFound = true;
    node.failures = 0;
    Choose();
    return true;
}

bool OnFile(const u8* message, u32 size) {
    FcFileMessage file;
    const auto isPossible = [](u32 bytes) { return bytes && bytes <= FcMaxFileSize; };
    if (!Read(file, message, size) || s.transfer.versionId || !file.version || !isPossible(file.size) ||
        !isPossible(file.storedSize))
        return false;
    s.transfer = {file.version, file.checksum, file.size, file.storedSize, {}};
    s.transfer.data.reserve(file.storedSize);
    return true;
}

bool OnData(Node& node, const u8* data, u32 size) {
    std::vector<u8>& bytes = s.transfer.data;
    if (!s.transfer.versionId || !size || size > s.transfer.storedSize - bytes.size())
        return false;
    bytes.insert(bytes.end(), data, data + size);
    s.received += size;
    node.unacknowledged += size;
    const bool isComplete = bytes.size() == s.transfer.storedSize;
    if (isComplete && !FcDeliver(std::exchange(s.transfer, {})))
        return false;
    if (isComplete && !s.isBusy) {
        Acknowledge(node);
    } else if (node.unacknowledged >= node.flow.Window()) {
        AcknowledgeWindow(node);
    }
    return true;
}

// False when the message breaks the protocol.
bool OnMessage(Node& node, const u8* message, u32 size) {
    FcHeader header;
    std::memcpy(&header, message, sizeof header);
    if (!node.flow.Accept(header.sequence, ExeTimeGetMs()))
        return false;
    if (&node == s.current)
        SendWindow(node);
    constexpr u8 notice = 1, otherNotice = 9;           // nothing is to be done about them
    if (header.type == FC_VERSIONS)
        return OnVersions(node, message, size);
    if (header.type == notice)
        return size >= 8;
    if (&node != s.current)
        return false;
    switch (u8(header.type)) {
    case FC_FILE: return OnFile(message, size);
    case FC_DATA: return OnData(node, message + sizeof header, size - u32(sizeof header));
    case otherNotice: return true;
    case FC_FLUSH:
        if (u32 words[2]; Read(words, message, size)) {
            FcOnServerFlush(words[1]);
            return true;
        }
    }
    return false;
}

// Takes complete messages off the front.
bool OnBytes(Node& node, ExeSocketEvent& event) {
    std::vector<u8>& gathered = node.gathered;
    node.heardMs = node.keptAliveMs = ExeTimeGetMs();
    while (event.consumed < event.size) {
        const u8* bytes = event.data + event.consumed;
        const u32 left = event.size - event.consumed;
        FcHeader header;
        if (gathered.empty() && left < sizeof header)
            return true;
        std::memcpy(&header, gathered.empty() ? bytes : gathered.data(), sizeof header);
        if (header.size < sizeof header || header.size > FcMaxMessageSize)
            return false;
        if (header.size <= LONGEST_IN_PLACE) {
            if (left < header.size)
                return true;
            event.consumed += header.size;
            if (!OnMessage(node, bytes, header.size))
                return false;
            continue;
        }
        gathered.reserve(FcMaxMessageSize);
        const u32 count = std::min(left, header.size - u32(gathered.size()));
        gathered.insert(gathered.end(), bytes, bytes + count);
        event.consumed += count;
        if (gathered.size() < header.size)
            return true;
        const bool isGood = OnMessage(node, gathered.data(), header.size);
        gathered.clear();
        if (!isGood)
            return false;
    }
    return true;
}

bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
    if (event.parameter)
        user = event.parameter;
    Node& node = *static_cast<Node*>(user);
    const std::lock_guard guard(FcLock);
    switch (code) {
    case ExeSocketCode::Connected:
        node.attempt = 0;
        node.socket = socket;
        node.isGood = false;
        node.flow = {};
        node.window = FIRST_WINDOW;
        node.unacknowledged = 0;
        node.heardMs = node.keptAliveMs = ExeTimeGetMs();
        return s.isRunning;
    case ExeSocketCode::Data:
        if (OnBytes(node, event))
            return true;
        GiveUp(node);
        Choose();
        return false;
    case ExeSocketCode::Failed:
        node.attempt = 0;
        node.changesPort = true;
        ++node.failures;
        break;
    case ExeSocketCode::Closed:
        ExeSocketDestroy(std::exchange(node.socket, nullptr));
        node.gathered = {};
        if (!node.isGood) {
            node.changesPort = true;
            ++node.failures;
        }
        if (&node == s.current && !s.transfer.versionId)
            FcOnNotSent();
        GiveUp(node);
        break;
    }
    ConnectMore();
    Choose();
    s.changed.notify_all();
    return false;
}

// Names

void OnAddresses(void* user, const char16_t*, u32 count, const HostAddress* addresses) {
    const std::lock_guard guard(FcLock);
    const u32 server = u32(reinterpret_cast<uintptr_t>(user));
    s.lookups &= ~(1u << server);
    s.changed.notify_all();
    if (!s.isRunning || !count)
        return;
    s.found |= 1u << server;
    for (u32 i = 0; i < count; ++i) {
        const auto isSame = [&](const auto& node) { return ExeAddrSameHost(node->address, addresses[i]); };
        if (std::ranges::none_of(s.nodes, isSame))
            s.nodes.push_back(std::make_unique<Node>(
                Node{addresses[i], GROUPS[server], ExeTimeGetMs() - SERVER_PAUSE_MS - 1}));
    }
    ConnectMore();
}

// Looks up the servers of which no address is known, in any order.
void Resolve() {
    s.resolvedMs = ExeTimeGetMs();
    u32 servers[SERVERS];
    for (u32 i = 0; i < SERVERS; ++i)
        servers[i] = i;
    CRandomLcg random(s.resolvedMs);
    for (u32 i = SERVERS; i > 1; --i)
        std::swap(servers[i - 1], servers[random.NextU32() % i]);
    for (u32 server : servers) {
        if ((s.found | s.lookups) >> server & 1)
            continue;
        char16_t name[128];
        DnsNameFormat(0, u"File", server + 1, 1, name, std::size(name), s.fullNames ? DnsNameQualified : 0);
        s.lookups |= 1u << server;
        u32 id;
        ExeAddrLookup(id, OnAddresses, name, s.port, reinterpret_cast<void*>(uintptr_t(server)));
    }
}

s32 OnTick(void*) {
    std::unique_lock lock(FcLock);
    const u32 nowMs = ExeTimeGetMs();
    if (!s.current) {
        for (const auto& node : s.nodes)
            if (node->socket && !node->hasAnswered && nowMs - node->heardMs >= SILENCE_FIRST_MS)
                ExeSocketShutdown(node->socket);        // it takes the place of one that may answer
        if (nowMs - s.resolvedMs >= LOOKUP_PAUSE_MS) {
            if (s.hasFound)
                s.found = 0;                            // they may have moved since
            Resolve();
        }
        ConnectMore();
        Choose();
    } else if (nowMs - s.current->heardMs >= (s.isBusy ? SILENCE_BUSY_MS : SILENCE_IDLE_MS)) {
        if (!s.transfer.versionId)
            FcOnNotSent();
        DropCurrent();
        Choose();
    } else if (nowMs - s.current->keptAliveMs >= KEEP_ALIVE_MS) {
        Send(*s.current, FC_KEEP_ALIVE, {});
        s.current->keptAliveMs = nowMs;
    }
    const u16 port = s.port;
    const bool savesPort = s.portCountdown && !--s.portCountdown;
    lock.unlock();
    if (savesPort)
        FcStoreClientPort(port);
    return TICK_MS;
}

}  // namespace

void FcSrvInit(bool fullNames) {
    const u16 port = u16(FcLoadClientPort());
    const std::lock_guard guard(FcLock);
    s.isRunning = true;
    s.fullNames = fullNames;
    s.port = port;
    Resolve();
    ExeTimerCreate(s.tick, OnTick, TICK_MS, nullptr, nullptr);
}

u32 FcGetClientPort() {
    {
        const std::lock_guard guard(FcLock);
        if (s.isRunning)
            return s.port;
    }
    return FcLoadClientPort();
}

void FcSrvShutdown() {
    ExeTimerDestroy(s.tick, ExeTimerWait);
    std::unique_lock lock(FcLock);
    s.isRunning = false;
    for (const auto& node : s.nodes)
        if (node->socket)
            ExeSocketShutdown(node->socket);
    ExeSocketClose(OnSocket, 0);
    ExeAddrCancelLookup(OnAddresses, 0);
    s.changed.wait(lock, [] {
        return !s.lookups && std::ranges::all_of(s.nodes, [](const auto& node) { return IsIdle(*node); });
    });
    s.nodes.clear();
    s.tick = nullptr;
    s.hasFound = false;
    s.found = s.portCountdown = 0;
    s.received = 0;
}

FcState FcSrvGetState() {
    if (s.current)
        return FcState::Connected;
    // A line that breaks later may come back, and nobody gives up a long download for that.
    const auto isHopeless = [](const auto& node) {
        return !s.hasFound && IsIdle(*node) && node->failures >= std::size(PORTS) + HasOtherPort();
    };
    if (!s.lookups && std::ranges::all_of(s.nodes, isHopeless))
        return FcState::Failed;
    return s.nodes.empty() ? FcState::Searching : FcState::Connecting;
}

void FcSrvSendRequest(std::span<const FcWanted> files) {
    Node* node = s.current;
    if (!node)
        return;
    node->flow.Advance(ExeTimeGetMs());
    std::vector<u8> bytes;
    if (node->unacknowledged)
        AppendAcknowledgement(bytes, *node);
    static_assert(sizeof(FcWanted) == 8);
    Append(bytes, FC_REQUEST, node->flow.Sequence(), {&files.data()->versionId, files.size() * 2});
    ExeSocketSend(node->socket, bytes.data(), u32(bytes.size()));
}

void FcSrvSendFlush() {
    if (s.current)
        Send(*s.current, FC_FLUSH, {});
}

void FcSrvSetBusy(bool isBusy) {
    s.isBusy = isBusy;
    if (isBusy && s.current)
        s.current->heardMs = s.current->keptAliveMs = ExeTimeGetMs();
}

void FcSrvDropCurrent() {
    DropCurrent();
    Choose();
}

u32 FcSrvGetTransfer(FcProgress& out) {
    out.fileReceived = u32(s.transfer.data.size());
    out.fileSize = s.transfer.versionId ? s.transfer.storedSize : 0;
    out.received = s.received;
    return s.transfer.versionId;
}

void FcSrvSetInteractive(bool on) {
    s.isInteractive = on;
    if (!s.current)
        return;
    s.current->flow.SetInteractive(on);
    SendWindow(*s.current);
}

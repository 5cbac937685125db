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
#include <array>
#include <condition_variable>
#include <cstring>
#include <memory>

// Finds the file servers, connects to several of them, and downloads files from the one that answers fastest.

namespace {

constexpr u8 GROUP_OF_SERVER[] = {0, 1, 2, 0, 0, 0, 2, 2, 2, 1, 1, 1};     // for the servers 1 to 12
constexpr u32 SERVER_COUNT = std::size(GROUP_OF_SERVER);
constexpr u16 PORTS[] = {FcDefaultPort, 80};                               // tried alternately

constexpr u32 MAX_ATTEMPTS = 5, MAX_CONNECTIONS_PER_GROUP = 2;
constexpr u32 GROUP_PAUSE_MS = 5'000, SERVER_PAUSE_MS = 10'000;    // between attempts
constexpr s32 TICK_MS = 300;
constexpr u32 TICKS_TO_SAVE_PORT = 17;
constexpr u32 LOOKUP_PAUSE_MS = 30'000;
constexpr u32 FIRST_ANSWER_TIMEOUT_MS = 10'000, BUSY_TIMEOUT_MS = 30'000, IDLE_TIMEOUT_MS = 360'000;
constexpr u32 KEEP_ALIVE_MS = 300'000;

constexpr u32 SOCKET_BUFFER = 65'535;
constexpr u32 MAX_UNBUFFERED = 1'460;           // the parts of longer messages are collected in Server::partialMessage
constexpr u32 INITIAL_WINDOW = 16'384;          // what servers use until they receive FC_WINDOW

// The server at one address. Several names may lead to it.
struct Server {
    HostAddress address;
    u32  group;
    u32  changedMs;                             // when the last connection attempt began or the server was given up
    bool hasAnswered = false;
    bool changesPort = false;                   // at the next attempt
    u32  failures = 0;                          // attempts in a row without an answer

    u32  attempt = 0;                           // id of a pending connection attempt
    W9xSocketRecord* socket = nullptr;          // an established connection
    bool mayClose = false;                      // the end of this connection isn't a failure
    FcVersions versions = {};
    u32  latencyMs = 0;
    FcFlow flow;
    u32  window = INITIAL_WINDOW;               // that the server uses
    u32  unacknowledged = 0;                    // bytes
    u32  receivedMs = 0;                        // when the newest data arrived
    u32  keptAliveMs = 0;                       // when data last arrived or FC_KEEP_ALIVE was sent
    std::vector<u8> partialMessage;             // the start of a long message
};

struct State {
    bool isRunning = false;
    bool fullNames = false;
    u16  port = 0;
    u32  portCountdown = 0;                     // ticks until it is saved
    ExeTimer* tick = nullptr;

    bool hasFoundServer = false;                // a server has answered since the start
    u32  resolvedNames = 0, pendingLookUps = 0;     // a bit for each server name
    u32  lookUpMs = 0;                          // when the newest look-ups began

    std::vector<std::unique_ptr<Server>> servers;   // in the order in which they are tried
    Server* current = nullptr;
    std::condition_variable_any changed;        // a connection or look-up has ended

    bool areFilesExpected = false;              // set by FcSrvSetBusy
    bool isInteractive = false;
    FcDelivery transfer = {};                   // version 0: none
    u64  receivedBytes = 0;
};
State& s = *new State;                          // threads may outlive static objects

bool IsIdle(const Server& server) { return !server.attempt && !server.socket; }

bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user);
void ChooseServer();

// Messages

void AppendMessage(std::vector<u8>& buffer, FcMessage type, u8 sequence, std::span<const u32> values) {
    const FcHeader header = {sequence, type, u16(sizeof header + values.size_bytes())};
    const auto* bytes = reinterpret_cast<const u8*>(&header);
    buffer.insert(buffer.end(), bytes, bytes + sizeof header);
    bytes = reinterpret_cast<const u8*>(values.data());
    buffer.insert(buffer.end(), bytes, bytes + values.size_bytes());
}

void Send(const Server& server, FcMessage type, std::span<const u32> values) {
    std::vector<u8> bytes;
    AppendMessage(bytes, type, server.flow.Sequence(), values);
    ExeSocketSend(server.socket, bytes.data(), u32(bytes.size()));
}

void AppendAcknowledgement(std::vector<u8>& buffer, Server& server) {
    AppendMessage(buffer, FC_ACKNOWLEDGE, server.flow.Sequence(), {&server.unacknowledged, 1});
    server.unacknowledged = 0;
}

void Acknowledge(Server& server) {
    std::vector<u8> message;
    AppendAcknowledgement(message, server);
    ExeSocketSend(server.socket, message.data(), u32(message.size()));
}

// Acknowledges the received bytes with a new sequence number, to measure how long the server takes to answer.
void AcknowledgeAndMeasure(Server& server) {
    server.flow.Advance(ExeTimeGetMs());
    Acknowledge(server);
}

// Tells the server how many bytes it may send before they are acknowledged, if that number has changed.
void SendWindow(Server& server) {
    const u32 window = server.flow.Window();
    if (server.window == window)
        return;
    server.window = window;
    const u32 values[] = {4, window};
    Send(server, FC_WINDOW, values);
    if (server.unacknowledged >= window)                // otherwise both sides would wait
        AcknowledgeAndMeasure(server);
}

// Connections

// Returns true if the port at which a server was last found isn't one of PORTS. That port is then tried as well.
bool HasUnusualPort() { return std::ranges::find(PORTS, s.port) == std::end(PORTS); }

// Returns the port to try after this one.
u16 GetNextPort(u16 port) {
    if (port == PORTS[0] && HasUnusualPort())
        return s.port;
    return port == PORTS[1] ? PORTS[0] : PORTS[1];
}

// Begins to connect to a server. Its answer to the greeting has the current versions (see OnVersions).
void Connect(Server& server) {
    server.changedMs = ExeTimeGetMs();
    if (std::exchange(server.changesPort, false))
        ExeAddrSetPort(GetNextPort(ExeAddrGetPort(server.address)), server.address);
    std::vector<u8> message(std::begin(FcPreamble), std::end(FcPreamble));
    const u32 hello[] = {1, 0, 0};
    AppendMessage(message, FC_HELLO, FcFirstSequence, hello);
    ExeSocketConnect(server.attempt, server.address, OnSocket, &server, message.data(), u32(message.size()),
                     {SOCKET_BUFFER, SOCKET_BUFFER});
}

// Returns true if a connection to another server of the group may be attempted now.
bool MayTryGroup(u32 group, u32 nowMs) {
    u32 connectionCount = 0;
    for (const auto& server : s.servers) {
        if (server->group != group)
            continue;
        if (nowMs - server->changedMs < GROUP_PAUSE_MS)
            return false;
        if (!IsIdle(*server))
            ++connectionCount;
    }
    return connectionCount < MAX_CONNECTIONS_PER_GROUP;
}

// Returns true if the next attempt uses a different port from the first one. The port changes after each failure, so
// with two ports, this is the case after an odd number of failures. A third port (HasUnusualPort) is ignored.
bool UsesOtherPort(const Server& server) { return server.failures % 2 != 0; }

using ServerIterator = std::vector<std::unique_ptr<Server>>::iterator;

// Returns the server of a group that should be tried next, or end() if none of them may be tried now. Prefers servers
// whose first port has just failed, since a firewall may be blocking that port.
ServerIterator FindServerToTry(u32 group) {
    const u32 nowMs = ExeTimeGetMs();
    auto best = s.servers.end();
    if (!MayTryGroup(group, nowMs))
        return best;
    for (auto it = s.servers.begin(); it != s.servers.end(); ++it) {
        const Server& server = **it;
        const bool isPaused = nowMs - server.changedMs < SERVER_PAUSE_MS;
        if (server.group != group || !IsIdle(server) || isPaused)
            continue;
        if (best == s.servers.end() || (UsesOtherPort(server) && !UsesOtherPort(**best)))
            best = it;
    }
    return best;
}

// Moves a server to the end, so that all others are tried before it is tried again. Returns that server.
Server& MoveToEnd(ServerIterator server) {
    std::rotate(server, server + 1, s.servers.end());
    return *s.servers.back();
}

// Starts at most one connection attempt in each group.
void ConnectMore() {
    if (s.current || !s.isRunning)
        return;
    for (u32 group = 0; group < FcServerGroups; ++group) {
        const auto attemptCount = std::ranges::count_if(s.servers, [](const auto& server) { return server->attempt; });
        if (attemptCount >= MAX_ATTEMPTS)
            return;
        const auto server = FindServerToTry(group);
        if (server != s.servers.end())
            Connect(MoveToEnd(server));
    }
}

// Stops using a server. Its connection may still be open.
void GiveUp(Server& server) {
    server.hasAnswered = false;
    server.changedMs = ExeTimeGetMs();
    if (&server != s.current)
        return;
    s.current = nullptr;
    s.transfer = {};
    FcSetServer(nullptr);
}

// Closes the connection to the current server and stops using it.
void DropCurrent() {
    Server* server = s.current;
    if (!server)
        return;
    ExeSocketShutdown(server->socket);
    GiveUp(*server);
}

// Uses a server for downloads from now on, and closes the connections to all others.
void SetCurrent(Server& server) {
    s.current = &server;
    for (const auto& other : s.servers) {
        if (other.get() == &server || !other->socket)
            continue;
        other->mayClose = true;
        ExeSocketShutdown(other->socket);
    }
    server.receivedMs = server.keptAliveMs = ExeTimeGetMs();
    server.flow.SetInteractive(s.isInteractive);
    SendWindow(server);
    const u16 port = ExeAddrGetPort(server.address);
    if (port != s.port) {
        s.port = port;
        s.portCountdown = TICKS_TO_SAVE_PORT;
    }
    FcSetServer(&server.versions);
}

// Switches to another server if it is better than the current one.
void ChooseServer() {
    if (!s.isRunning)
        return;
    const u32 nowMs = ExeTimeGetMs();
    std::vector<FcCandidate> candidates;
    s32 current = -1;
    for (const auto& server : s.servers) {
        if (server.get() == s.current)
            current = s32(candidates.size());
        candidates.push_back({server->group, server->hasAnswered, server->latencyMs, nowMs - server->changedMs});
    }
    const s32 chosen = FcChooseServer(candidates, current);
    if (chosen == current)
        return;
    DropCurrent();
    SetCurrent(*s.servers[size_t(chosen)]);
}

// Received messages. These functions return false if a message breaks the protocol.

template <typename T>
bool Read(T& value, const u8* message, u32 size) {
    if (size < sizeof value)
        return false;
    std::memcpy(&value, message, sizeof value);
    return true;
}

// The server answers FC_HELLO with the current versions.
bool OnVersions(Server& server, const u8* message, u32 size) {
    FcVersionsMessage versions;
    if (!Read(versions, message, size))
        return false;
    server.versions = {.build = versions.build ? versions.build : versions.fallbackBuild,
                       .list = versions.list,
                       .third = versions.third};        // stored, but not used
    // `build` and `list` are version ids. The version ids of a file are always greater than its file id.
    constexpr u32 maxVersion = 0x7FFFFFFF;
    const auto isValidVersion = [](u32 version, u32 fileId) { return version > fileId && version <= maxVersion; };
    if (!isValidVersion(server.versions.build, FcUpdateFile) || !isValidVersion(server.versions.list, FcListFile))
        return false;
    if (!server.hasAnswered)
        server.latencyMs = ExeTimeGetMs() - server.changedMs;   // since Connect, which sent FC_HELLO
    server.hasAnswered = true;
    server.mayClose = s.hasFoundServer = true;
    server.failures = 0;
    ChooseServer();
    return true;
}

// The server begins to send a file.
bool OnFile(const u8* message, u32 size) {
    FcFileMessage file;
    const auto isValidSize = [](u32 bytes) { return bytes && bytes <= FcMaxFileSize; };
    if (!Read(file, message, size) || s.transfer.versionId || !file.version || !isValidSize(file.size) ||
        !isValidSize(file.storedSize))
        return false;
    s.transfer = {file.version, file.checksum, file.size, file.storedSize, {}};
    s.transfer.data.reserve(file.storedSize);
    return true;
}

// The server sends the next part of the current file.
bool OnData(Server& server, const u8* data, u32 size) {
    std::vector<u8>& bytes = s.transfer.data;
    if (!s.transfer.versionId || !size || size > s.transfer.storedSize - bytes.size())
        return false;
    bytes.insert(bytes.end(), data, data + size);
    s.receivedBytes += size;
    server.unacknowledged += size;
    const bool isComplete = bytes.size() == s.transfer.storedSize;
    if (isComplete) {
        FcDelivery file = std::exchange(s.transfer, {});
        if (!FcDeliver(std::move(file)))
            return false;
    }
    // After the last file, the server has nothing to send, so the time until its next answer would say nothing about
    // the connection. That time is only measured while more files are expected.
    const bool wasLastFile = isComplete && !s.areFilesExpected;         // FcDeliver has updated `areFilesExpected`
    if (wasLastFile)
        Acknowledge(server);
    else if (server.unacknowledged >= server.flow.Window())
        AcknowledgeAndMeasure(server);
    return true;
}

// The server answers FC_FLUSH with the version of the file that it is still sending.
bool OnFlush(const u8* message, u32 size) {
    struct { FcHeader header; u32 version; } flush;
    if (!Read(flush, message, size))
        return false;
    FcOnServerFlush(flush.version);
    return true;
}

FcHeader ReadHeader(const u8* message) {
    FcHeader header;
    std::memcpy(&header, message, sizeof header);
    return header;
}

bool OnMessage(Server& server, const u8* message, u32 size) {
    const FcHeader header = ReadHeader(message);
    if (!server.flow.Accept(header.sequence, ExeTimeGetMs()))
        return false;
    if (&server == s.current)
        SendWindow(server);
    if (header.type == FC_VERSIONS)
        return OnVersions(server, message, size);
    if (header.type == FC_IGNORED_1)
        return size >= 8;
    if (&server != s.current)
        return false;                                   // nothing else was requested from this server
    switch (u8(header.type)) {                          // not as an enum, since only some types are handled here
    case FC_FILE: return OnFile(message, size);
    case FC_DATA: return OnData(server, message + sizeof header, size - u32(sizeof header));
    case FC_IGNORED_9: return true;
    case FC_FLUSH: return OnFlush(message, size);
    }
    return false;
}

// Adds the next received bytes to a long message, and handles the message when it is complete.
bool CollectPart(Server& server, u32 messageSize, ExeSocketEvent& event) {
    std::vector<u8>& partialMessage = server.partialMessage;
    partialMessage.reserve(FcMaxMessageSize);
    const u8* bytes = event.data + event.consumed;
    const u32 count = std::min(event.size - event.consumed, messageSize - u32(partialMessage.size()));
    partialMessage.insert(partialMessage.end(), bytes, bytes + count);
    event.consumed += count;
    if (partialMessage.size() < messageSize)
        return true;
    const bool isValid = OnMessage(server, partialMessage.data(), messageSize);
    partialMessage.clear();
    return isValid;
}

// Handles all complete messages in the received data. The parts of long messages are collected in `partialMessage`.
bool OnReceived(Server& server, ExeSocketEvent& event) {
    server.receivedMs = server.keptAliveMs = ExeTimeGetMs();
    while (event.consumed < event.size) {
        const bool hasBegunLongMessage = !server.partialMessage.empty();
        if (hasBegunLongMessage) {
            const u32 messageSize = ReadHeader(server.partialMessage.data()).size;
            if (!CollectPart(server, messageSize, event))
                return false;
            continue;
        }

        // A new message begins here.
        const u8* message = event.data + event.consumed;
        const u32 remaining = event.size - event.consumed;
        if (remaining < sizeof(FcHeader))
            return true;                                // the socket passes these bytes again with the next ones
        const u32 messageSize = ReadHeader(message).size;
        if (messageSize < sizeof(FcHeader) || messageSize > FcMaxMessageSize)
            return false;
        const bool isLong = messageSize > MAX_UNBUFFERED;
        if (isLong) {
            if (!CollectPart(server, messageSize, event))
                return false;
            continue;
        }
        if (remaining < messageSize)
            return true;                                // the rest of the message hasn't arrived yet
        event.consumed += messageSize;
        if (!OnMessage(server, message, messageSize))
            return false;
    }
    return true;
}

void OnConnected(Server& server, W9xSocketRecord* socket) {
    server.attempt = 0;
    server.socket = socket;
    server.mayClose = false;
    server.flow = {};
    server.window = INITIAL_WINDOW;
    server.unacknowledged = 0;
    server.receivedMs = server.keptAliveMs = ExeTimeGetMs();
    // Otherwise, a request waits until the server has acknowledged the previous message, which takes 40 ms.
    ExeSocketSetNagle(socket, false);
}

// Makes the next attempt to connect to the server use another port.
void CountFailure(Server& server) {
    server.changesPort = true;
    ++server.failures;
}

void OnClosed(Server& server) {
    ExeSocketDestroy(server.socket);
    server.socket = nullptr;
    server.partialMessage = {};
    if (!server.mayClose)
        CountFailure(server);
    if (&server == s.current && !s.transfer.versionId)
        FcOnFileNotSent();
    GiveUp(server);
}

// Called for each event of a connection. Returns false to close it.
bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
    if (event.parameter)
        user = event.parameter;                         // as given to ExeSocketConnect
    Server& server = *static_cast<Server*>(user);
    const std::lock_guard guard(FcLock);
    switch (code) {
    case ExeSocketCode::Connected:
        OnConnected(server, socket);
        return s.isRunning;
    case ExeSocketCode::Data:
        if (OnReceived(server, event))
            return true;
        GiveUp(server);
        ChooseServer();
        return false;
    case ExeSocketCode::Failed:
        server.attempt = 0;
        CountFailure(server);
        break;
    case ExeSocketCode::Closed:
        OnClosed(server);
        break;
    }
    ConnectMore();
    ChooseServer();
    s.changed.notify_all();
    return false;                                       // there is no connection any more
}

// Names

// Called with the addresses of a server name, or without any if the look-up has failed.
void OnAddresses(void* user, const char16_t*, u32 count, const HostAddress* addresses) {
    const std::lock_guard guard(FcLock);
    const u32 serverIndex = u32(reinterpret_cast<uintptr_t>(user));
    s.pendingLookUps &= ~(1u << serverIndex);
    s.changed.notify_all();
    if (!s.isRunning || !count)
        return;
    s.resolvedNames |= 1u << serverIndex;
    const u32 longAgoMs = ExeTimeGetMs() - SERVER_PAUSE_MS - 1;         // so that new servers are tried without a pause
    for (u32 i = 0; i < count; ++i) {
        const auto isSame = [&](const auto& server) { return ExeAddrSameHost(server->address, addresses[i]); };
        if (std::ranges::none_of(s.servers, isSame))
            s.servers.push_back(
                std::make_unique<Server>(Server{addresses[i], GROUP_OF_SERVER[serverIndex], longAgoMs}));
    }
    ConnectMore();
}

// Returns the indices of all servers in random order.
std::array<u32, SERVER_COUNT> GetRandomOrder(u32 seed) {
    std::array<u32, SERVER_COUNT> order;
    for (u32 i = 0; i < SERVER_COUNT; ++i)
        order[i] = i;
    CRandomLcg random(seed);
    for (u32 i = SERVER_COUNT; i > 1; --i)
        std::swap(order[i - 1], order[random.NextU32() % i]);
    return order;
}

// Looks up the names of all servers without a known address, in random order.
void LookUpServers() {
    s.lookUpMs = ExeTimeGetMs();
    for (u32 index : GetRandomOrder(s.lookUpMs)) {
        const u32 nameBit = 1u << index;
        const bool isKnownOrPending = (s.resolvedNames | s.pendingLookUps) & nameBit;
        if (isKnownOrPending)
            continue;
        // The names are File1, File2 and so on, in the first domain. DnsNameFormat leaves variant 1 out of the name.
        constexpr u32 domainIndex = 0, variant = 1;
        char16_t name[128];
        DnsNameFormat(domainIndex, u"File", index + 1, variant, name, std::size(name),
                      s.fullNames ? DnsNameQualified : 0);
        s.pendingLookUps |= nameBit;
        u32 id;
        ExeAddrLookup(id, OnAddresses, name, s.port, reinterpret_cast<void*>(uintptr_t(index)));
    }
}

// Called at each tick. A new port is saved a few seconds after the change: returns true when it is time to save it.
bool CountDownToSavePort() {
    if (!s.portCountdown)
        return false;
    --s.portCountdown;
    return s.portCountdown == 0;
}

// Called regularly while there is no current server.
void SearchServer(u32 nowMs) {
    for (const auto& server : s.servers)
        if (server->socket && !server->hasAnswered && nowMs - server->receivedMs >= FIRST_ANSWER_TIMEOUT_MS)
            ExeSocketShutdown(server->socket);          // to connect to one that may answer
    if (nowMs - s.lookUpMs >= LOOKUP_PAUSE_MS) {
        if (s.hasFoundServer)
            s.resolvedNames = 0;                        // the addresses may have changed since
        LookUpServers();
    }
    ConnectMore();
    ChooseServer();
}

// Searches for a server if there is none, and drops the current one if it is silent for too long.
s32 OnTick(void*) {
    std::unique_lock lock(FcLock);
    const u32 nowMs = ExeTimeGetMs();
    const u32 timeoutMs = s.areFilesExpected ? BUSY_TIMEOUT_MS : IDLE_TIMEOUT_MS;
    if (!s.current) {
        SearchServer(nowMs);
    } else if (nowMs - s.current->receivedMs >= timeoutMs) {
        if (!s.transfer.versionId)
            FcOnFileNotSent();
        DropCurrent();
        ChooseServer();
    } else if (nowMs - s.current->keptAliveMs >= KEEP_ALIVE_MS) {
        Send(*s.current, FC_KEEP_ALIVE, {});
        s.current->keptAliveMs = nowMs;
    }
    const bool savesPort = CountDownToSavePort();
    const u16 port = s.port;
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
    LookUpServers();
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
    for (const auto& server : s.servers)
        if (server->socket)
            ExeSocketShutdown(server->socket);
    ExeSocketClose(OnSocket, 0);
    ExeAddrCancelLookup(OnAddresses, 0);

    // Wait until the end of every connection and look-up has been reported, since the callbacks use the servers.
    s.changed.wait(lock, [] {
        return !s.pendingLookUps && std::ranges::all_of(s.servers, [](const auto& server) { return IsIdle(*server); });
    });
    s.servers.clear();
    s.tick = nullptr;
    s.hasFoundServer = false;
    s.resolvedNames = s.portCountdown = 0;
    s.receivedBytes = 0;
}

FcState FcSrvGetState() {
    if (s.current)
        return FcState::Connected;
    const u32 portCount = std::size(PORTS) + (HasUnusualPort() ? 1 : 0);
    const auto isHopeless = [=](const auto& server) {
        const bool hasEveryPortFailed = server->failures >= portCount;
        return IsIdle(*server) && hasEveryPortFailed;
    };
    // Once a server has answered, a broken connection doesn't mean failure: it may be restored, and a long download
    // should then continue.
    if (!s.hasFoundServer && !s.pendingLookUps && std::ranges::all_of(s.servers, isHopeless))
        return FcState::Failed;
    return s.servers.empty() ? FcState::Searching : FcState::Connecting;
}

void FcSrvSendRequest(std::span<const FcFileRequest> files) {
    Server* server = s.current;
    if (!server)
        return;
    server->flow.Advance(ExeTimeGetMs());
    std::vector<u8> messages;
    if (server->unacknowledged)
        AppendAcknowledgement(messages, *server);
    // FcFileRequest has just the two numbers that the message needs for each file, so send the array as it is.
    static_assert(sizeof(FcFileRequest) == 2 * sizeof(u32));
    const std::span<const u32> values(&files.data()->versionId, files.size() * 2);
    AppendMessage(messages, FC_REQUEST, server->flow.Sequence(), values);
    ExeSocketSend(server->socket, messages.data(), u32(messages.size()));
}

void FcSrvSendFlush() {
    if (s.current)
        Send(*s.current, FC_FLUSH, {});
}

void FcSrvSetBusy(bool isBusy) {
    s.areFilesExpected = isBusy;
    if (isBusy && s.current)
        s.current->receivedMs = s.current->keptAliveMs = ExeTimeGetMs();
}

void FcSrvDropCurrent() {
    DropCurrent();
    ChooseServer();
}

u32 FcSrvGetTransfer(FcProgress& progress) {
    progress.fileReceived = u32(s.transfer.data.size());
    progress.fileSize = s.transfer.versionId ? s.transfer.storedSize : 0;
    progress.received = s.receivedBytes;
    return s.transfer.versionId;
}

void FcSrvSetInteractive(bool on) {
    s.isInteractive = on;
    if (!s.current)
        return;
    s.current->flow.SetInteractive(on);
    SendWindow(*s.current);
}

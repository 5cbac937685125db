#include "Net/Conn/GcConn.h"

#include "Base/Archive/FcPort.h"
#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/DnsName.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Random.h"
#include "Engine/Frame/Evt.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcCrypt.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequest.h"

#include <atomic>
#include <mutex>
#include <unordered_map>

namespace {

constexpr u32 SOCKET_BUFFER_SIZE = 65535;
constexpr u32 AUTH_RETRIES = 1, GAME_RETRIES = 2;
constexpr s32 STATUS_CONNECTING = -1;   // of GcConnGetStatus; other values are errors
// The maximum size of the data that waits for the event context. While a map loads, some data has to wait, but never
// this much unless the server is faulty.
constexpr u32 MAX_WAITING_SIZE = 16 << 20;

// Events that are posted to the event context. The key is the id of the link if the link has a Binding, otherwise 0.
enum LinkPost : u32 {
    POST_FAILED = 4,            // GcServer
    POST_CONNECTED = 5,         // ConnectedRecord
    POST_CLOSED = 6,
    POST_FREE = 7,
    POST_DATA = 8,
    POST_ADDRESSES = 9,         // u32 number of auth servers that were found
};
struct ConnectedRecord {
    GcServer server;
    u32 linkId;
    HostAddress address;
    u8  secret[20];
};

std::atomic<u32> s_liveObjects;         // the number of links and of pending look-ups

// A connection to a server. It has two owners: Links::m_links until the socket has closed or failed, and the event
// context, first through Links::m_unbound and then through a Binding. The last owner that releases it destroys the
// socket.
struct Link {
    Link(GcServer server, u32 retries) : server(server), retries(retries) { ++s_liveObjects; }
    ~Link() {
        if (socket)
            ExeSocketDestroy(socket);
        explicit_bzero(header.data(), header.size());       // for game servers, it contains the token
        --s_liveObjects;
    }

    const GcServer server;
    u32 id = 0;
    u32 retries;
    bool isCancelled = false;           // it is closed even if it still gets connected
    HostAddress address = {};
    std::vector<u8> header;
    u32 socketId = 0;
    W9xSocketRecord* socket = nullptr;  // null until it is connected
    std::atomic<u32> waitingSize = 0;   // bytes that wait for the event context
};
using LinkPtr = std::shared_ptr<Link>;

bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user);
void OnAddresses(void* user, const char16_t* host, u32 count, const HostAddress* addresses);

// The links to all servers, and the addresses of the auth servers. The event context, the socket thread and the look-up
// thread share them.
class Links {
public:
    void Start() {
        const std::lock_guard guard(m_lock);
        m_context = EvtGetContext();
        m_isReplay = EvtIsPlayback();
        m_replayStatus = STATUS_CONNECTING;
        m_random.Seed(GcRandomWord());
        m_selection = GcSelectionCurrent;
    }

    void Stop() {
        ExeSocketClose(OnSocket, 0);
        ExeAddrCancelLookup(OnAddresses, 0);
        std::unordered_map<u32, LinkPtr> unbound;           // destroyed after the lock is released
        const std::lock_guard guard(m_lock);
        m_context = nullptr;
        for (const auto& [id, link] : m_links)
            Close(*link);
        std::swap(unbound, m_unbound);
    }

    void WaitUntilIdle() {
        ASSERT(!m_context);
        while (s_liveObjects)
            ExeSleep(10);
    }

    void SetOnlyServer(const HostAddress& address) {
        const std::lock_guard guard(m_lock);
        m_addresses = {address};
        m_hasOnlyServer = true;
    }

    // See GcConnSelectServer.
    bool Select(u32 selection, const HostAddress& preferred) {
        const std::lock_guard guard(m_lock);
        m_replayStatus = STATUS_CONNECTING;
        if (!m_context || m_isReplay)
            return false;
        const bool hasChanged = selection != GcSelectionCurrent && selection != m_selection;
        if (hasChanged)
            ChangeSelection(selection);
        if (!m_hasOnlyServer)
            m_preferred = preferred;
        if (m_addresses.empty()) {
            LookUpAuthServers();
        } else if (m_areAddressesExpired) {
            m_areAddressesExpired = false;
            LookUpAuthServers();
        } else {
            ConnectAuth();
        }
        return hasChanged;
    }

    void ConnectGame(GcServer server, HostAddress address, const void* header, u32 size) {
        const std::lock_guard guard(m_lock);
        if (!m_context || m_isReplay)
            return;
        Connect(*Add(server, GAME_RETRIES, address, header, size));
    }

    void CloseKind(GcServer server) {
        const std::lock_guard guard(m_lock);
        CloseAll(server);
    }

    // Closes a link. The next request gets a new one, even if this one is still closing.
    void Drop(Link& link) {
        const std::lock_guard guard(m_lock);
        if (link.id == m_authLinkId)
            m_authLinkId = 0;
        Close(link);
    }

    // The servers may have moved since they were looked up.
    void ExpireAddresses() {
        const std::lock_guard guard(m_lock);
        m_areAddressesExpired = !m_hasOnlyServer;
    }

    s32 GetStatus() {
        const std::lock_guard guard(m_lock);
        if (m_isReplay)
            return m_replayStatus;
        if (m_isLookingUp || m_authLinkId)
            return STATUS_CONNECTING;
        return m_addresses.empty() ? GcResultNoAddress : GcResultNoConnection;
    }

    // Stores the status of the auth server for GetStatus, which returns it in a replay, where there are no links.
    void SetStatusForReplay(s32 status) {
        const std::lock_guard guard(m_lock);
        m_replayStatus = status;
    }

    // Hands over the link to its binding. Returns null if it doesn't exist any more.
    LinkPtr TakeUnbound(u32 id) {
        const std::lock_guard guard(m_lock);
        const auto found = m_unbound.extract(id);
        return found ? found.mapped() : nullptr;
    }

    void OnLookupDone(std::span<const HostAddress> addresses) {
        const std::lock_guard guard(m_lock);
        m_isLookingUp = false;
        if (!m_context)
            return;
        if (!addresses.empty())
            m_addresses.assign(addresses.begin(), addresses.end());
        ConnectAuth();
        const u32 count = u32(addresses.size());
        Post(0, POST_ADDRESSES, &count, sizeof count);
    }

    void OnFailed(Link& link) {
        LinkPtr removed;                            // destroyed after the lock is released
        const std::lock_guard guard(m_lock);
        if (m_context && link.retries && !link.isCancelled) {
            Retry(link);
            return;
        }
        if (link.id == m_authLinkId) {
            m_authLinkId = 0;
            m_areAddressesExpired = !m_hasOnlyServer;
        }
        if (m_context)
            Post(0, POST_FAILED, &link.server, sizeof link.server);
        m_preferred = {};                           // the next link may use any server
        removed = Remove(link.id);
    }

    bool OnConnected(Link& link, W9xSocketRecord* socket) {
        const std::lock_guard guard(m_lock);
        link.socket = socket;
        ConnectedRecord record = {link.server, link.id, link.address, {}};
        GcRandomBytes(sizeof record.secret, record.secret);
        if (!Post(0, POST_CONNECTED, &record, sizeof record))
            return false;
        m_unbound[link.id] = m_links[link.id];
        return !link.isCancelled;                   // cancelled links post all of their events, too
    }

    void OnClosed(Link& link) {
        LinkPtr removed;                            // destroyed after the lock is released
        const std::lock_guard guard(m_lock);
        if (link.id == m_authLinkId)
            m_authLinkId = 0;
        Post(link.id, POST_CLOSED, nullptr, 0);
        removed = Remove(link.id);
    }

    bool OnReceived(Link& link, const void* data, u32 size) {
        const std::lock_guard guard(m_lock);
        if (link.waitingSize > MAX_WAITING_SIZE) {
            LogPrintf(LOG_ERROR, "A server sends more data than the client can process; closing the connection");
            return false;
        }
        link.waitingSize += size;
        return Post(link.id, POST_DATA, data, size);
    }

private:
    // All functions from here on require the lock.

    bool Post(u32 key, u32 code, const void* data, u32 size) {
        return m_context && EvtPost(m_context, key, code, data, size);
    }

    LinkPtr Add(GcServer server, u32 retries, const HostAddress& address, const void* header, u32 size) {
        auto link = std::make_shared<Link>(server, retries);
        do {
            ++m_lastId;
        } while (!m_lastId || m_links.count(m_lastId) || m_unbound.count(m_lastId));
        link->id = m_lastId;
        link->address = address;
        link->header.assign(static_cast<const u8*>(header), static_cast<const u8*>(header) + size);
        return m_links[link->id] = link;
    }

    LinkPtr Remove(u32 id) {
        auto found = m_links.extract(id);
        return found ? std::move(found.mapped()) : nullptr;
    }

    void Connect(Link& link) {
        // Use the port that currently works for the file servers. The player's network may block the others.
        if (link.server != GcServer::Auth || !m_hasOnlyServer)
            ExeAddrSetPort(u16(FcGetClientPort()), link.address);
        ExeSocketConnect(link.socketId, link.address, OnSocket, &link, link.header.data(), u32(link.header.size()),
                         {SOCKET_BUFFER_SIZE, SOCKET_BUFFER_SIZE});
    }

    void Retry(Link& link) {
        --link.retries;
        LogPrintf(LOG_ERROR, "Retrying %s server connection", link.server == GcServer::Auth ? "auth" : "game");
        if (link.server == GcServer::Auth)
            link.address = GetNextAddress(link.address);
        Connect(link);
    }

    void Close(Link& link) {
        link.isCancelled = true;
        if (link.socket)
            ExeSocketShutdown(link.socket);
        else
            ExeSocketClose(OnSocket, link.socketId);
    }

    void CloseAll(GcServer server) {
        for (const auto& [id, link] : m_links)
            if (link->server == server)
                Close(*link);
    }

    // Disconnects from the auth servers of the previous selection, and drops their addresses.
    void ChangeSelection(u32 selection) {
        m_selection = selection;
        m_authLinkId = 0;
        CloseAll(GcServer::Auth);
        if (!m_hasOnlyServer)
            m_addresses.clear();
    }

    void LookUpAuthServers() {
        ASSERT(m_selection == 0);                   // there is only one group of servers
        if (m_isLookingUp)
            return;
        m_isLookingUp = true;
        char16_t name[128];
        DnsNameFormat(0, u"auth", 1, 1, name, std::size(name), ParamGetFlag(ParamFqdn) ? DnsNameQualified : 0);
        ++s_liveObjects;                            // WaitUntilIdle has to wait until OnAddresses is called
        u32 id;
        ExeAddrLookup(id, OnAddresses, name, FcDefaultPort, nullptr);
    }

    // Returns another auth server, if there are several.
    const HostAddress& GetNextAddress(const HostAddress& failed) const {
        auto next = std::ranges::find_if(
            m_addresses, [&](const HostAddress& address) { return ExeAddrSameHost(address, failed); });
        if (next == m_addresses.end() || ++next == m_addresses.end())
            next = m_addresses.begin();
        return next == m_addresses.end() ? failed : *next;
    }

    void ConnectAuth() {
        if (m_authLinkId || m_addresses.empty())
            return;
        const struct {
            GcHeaderStart start = {.server = 4, .build = ProductGetBuildId()};
            u32 four = 4;                           // the server expects this value, whose meaning is unknown
        } header = {};
        static_assert(sizeof header == 16);
        auto address = std::ranges::find_if(
            m_addresses, [&](const HostAddress& candidate) { return ExeAddrSameHost(candidate, m_preferred); });
        if (address == m_addresses.end())
            address = m_addresses.begin() + m_random.NextU32() % m_addresses.size();
        const LinkPtr link = Add(GcServer::Auth, AUTH_RETRIES, *address, &header, sizeof header);
        m_authLinkId = link->id;
        Connect(*link);
    }

    std::mutex m_lock;
    EvtContext* m_context = nullptr;                // null while the network is stopped
    bool m_isReplay = false;                        // no links are made; their recorded events are replayed
    s32  m_replayStatus = STATUS_CONNECTING;
    u32 m_selection = 0;                            // the group of auth servers that is used
    bool m_isLookingUp = false;
    std::vector<HostAddress> m_addresses;           // of the auth servers
    bool m_areAddressesExpired = false;             // look them up again before the next request
    bool m_hasOnlyServer = false;                   // the player has set the address, so it is never replaced
    HostAddress m_preferred = {};
    u32 m_authLinkId = 0;                           // the current one, from its first attempt until it is closed
    std::unordered_map<u32, LinkPtr> m_links, m_unbound;
    u32 m_lastId = 0;
    CRandomLcg m_random{1};
};

Links& GetLinks() {
    static Links& links = *new Links;               // never destroyed, because the socket thread may outlive it
    return links;
}

bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
    if (event.parameter)
        user = event.parameter;
    Link& link = *static_cast<Link*>(user);
    switch (code) {
    case ExeSocketCode::Failed:
        GetLinks().OnFailed(link);
        return false;
    case ExeSocketCode::Connected:
        return GetLinks().OnConnected(link, socket);
    case ExeSocketCode::Closed:
        GetLinks().OnClosed(link);
        return false;
    case ExeSocketCode::Data:
        event.consumed = event.size;
        return GetLinks().OnReceived(link, event.data, event.size);
    }
    return false;
}

void OnAddresses(void*, const char16_t*, u32 count, const HostAddress* addresses) {
    GetLinks().OnLookupDone({addresses, count});
    --s_liveObjects;
}

// The event context's record of a connected link.
struct Binding {
    GcLinkCallback callback;
    LinkPtr link;                                   // null in a replay
    void* connection = nullptr;                     // belongs to the callback
};
std::unordered_map<u32, Binding> s_bindings;        // by link id
bool s_isStarted;

GcLinkCallback GcSrvGetLinkCallback(GcServer server) {
    ASSERT(server == GcServer::Auth || server == GcServer::Game);
    return server == GcServer::Auth ? AuthSrvDispatch : GameSrvDispatch;
}

void PassToCallback(u32 linkId, Binding& binding, GcLinkEvent event) {
    event.linkId = linkId;
    event.socket = binding.link ? binding.link->socket : nullptr;
    const bool keepsLink = binding.callback(event, binding.connection);
    if (!keepsLink && binding.link && (event.code == GcLinkEvent::Connected || event.code == GcLinkEvent::Data))
        GetLinks().Drop(*binding.link);
}

void FreeBinding(std::unordered_map<u32, Binding>::iterator binding) {
    PassToCallback(binding->first, binding->second, {GcLinkEvent::Freed});
    s_bindings.erase(binding);
}

void OnLinkConnected(const ConnectedRecord& record) {
    LinkPtr link = GetLinks().TakeUnbound(record.linkId);
    if (!link && !EvtIsPlayback())
        return;                                     // the network was stopped after the event was posted
    Binding& binding = s_bindings[record.linkId] = {GcSrvGetLinkCallback(record.server), std::move(link)};
    GcLinkEvent event = {GcLinkEvent::Connected};
    event.address = record.address;
    std::copy_n(record.secret, sizeof event.secret, event.secret);
    PassToCallback(record.linkId, binding, event);
}

void OnConnectFailed(GcServer server) {
    if (server == GcServer::Auth)
        GetLinks().SetStatusForReplay(GcResultNoConnection);
    void* noConnection = nullptr;
    GcSrvGetLinkCallback(server)({GcLinkEvent::ConnectFailed}, noConnection);
}

void OnBoundLinkEvent(const EvtPosted& event, std::unordered_map<u32, Binding>::iterator found) {
    Binding& binding = found->second;
    if (event.code == POST_DATA) {
        GcLinkEvent received = {GcLinkEvent::Data};
        received.data = event.Data();
        received.size = event.size;
        if (binding.link)
            binding.link->waitingSize -= event.size;
        PassToCallback(event.key, binding, received);
    } else if (event.code == POST_CLOSED) {
        const bool isAuthLink = binding.callback == AuthSrvDispatch;
        if (isAuthLink)
            GetLinks().SetStatusForReplay(GcResultNoConnection);
        PassToCallback(event.key, binding, {GcLinkEvent::Closed});
        // Free the binding in an event of its own. Between the two events, GcPumpRequests ends the requests that have
        // lost their connection. Only then can a request make a new one.
        EvtPost(EvtGetContext(), event.key, POST_FREE, nullptr, 0);
    } else if (event.code == POST_FREE) {
        FreeBinding(found);
    }
}

void GcSrvOnLinkEvent(const EvtDispatchInfo& info, const void* data) {
    const EvtPosted& event = *static_cast<const EvtPosted*>(data);
    if (event.code < POST_FAILED || event.code > POST_ADDRESSES)
        return;
    info.Stop();
    if (event.code == POST_FAILED) {
        OnConnectFailed(*static_cast<const GcServer*>(event.Data()));
    } else if (event.code == POST_ADDRESSES) {
        const u32 addressCount = *static_cast<const u32*>(event.Data());
        if (!addressCount)
            GetLinks().SetStatusForReplay(GcResultNoAddress);
    } else if (event.code == POST_CONNECTED) {
        OnLinkConnected(*static_cast<const ConnectedRecord*>(event.Data()));
    } else if (const auto binding = s_bindings.find(event.key); binding != s_bindings.end()) {
        OnBoundLinkEvent(event, binding);
    }
    GcPumpRequests();
}

}  // namespace

void GcSetAuthServer(const char16_t* address) {
    HostAddress parsed;
    if (ExeAddrParse(parsed, address, FcDefaultPort))
        GetLinks().SetOnlyServer(parsed);
}

bool GcConnSelectServer(u32 selection, const HostAddress& preferred) { return GetLinks().Select(selection, preferred); }

void GcConnConnectTo(GcServer server, const HostAddress& address, const void* header, u32 size) {
    GetLinks().ConnectGame(server, address, header, size);
}

void GcConnCloseKind(GcServer server) { GetLinks().CloseKind(server); }
void GcConnExpireAddresses() { GetLinks().ExpireAddresses(); }
s32  GcConnGetStatus() { return GetLinks().GetStatus(); }

void GcNetStart() {
    ASSERT(!s_isStarted);
    s_isStarted = true;
    EdErrorAddWipe([] { EdErrorWipe(g_account.gameToken, sizeof g_account.gameToken); });
    GcRequestStart();
    LogPrintf(LOG_PERF, "Portal initialized = %u", u32(GcPortalLoad(ParamGetString(ParamPortal))));
    ParamSetFlag(ParamFqdn, !ParamGetFlag(ParamNoFqdn));
    GcAuthStart();
    GcGameStart();
    GetLinks().Start();
    EvtSetHandler(EvtTypePosted, GcSrvOnLinkEvent, 0);
    constexpr u32 onlyGroup = 0;                    // all territories share one group of servers
    GcConnSelectServer(onlyGroup, GcGetRememberedAuthAddress());
}

void GcNetStop() {
    if (!s_isStarted)
        return;                                     // the program ends before the network was started
    s_isStarted = false;
    GcRequestStop();
    GcFlushAllOutput();
    GetLinks().Stop();
    GcPortalStop();
    while (!s_bindings.empty())
        FreeBinding(s_bindings.begin());
    GetLinks().WaitUntilIdle();
    EvtRemoveHandler(EvtTypePosted, GcSrvOnLinkEvent);
    GcAuthStop();
    GcGameStop();
    GcPortalUnload();
}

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

#include <mutex>
#include <unordered_map>

namespace {

constexpr u32 SOCKET_BUFFER = 65535;
constexpr u32 AUTH_RETRIES = 1, GAME_RETRIES = 2;
// What may wait for the event context. A map that takes long to load needs some of it, an honest server never all.
constexpr u32 MAX_UNREAD = 16 << 20;

// Posted events, with the link's id as their key where one is concerned.
enum LinkPost : u32 {
    POST_FAILED = 4,            // GcServer
    POST_CONNECTED = 5,         // ConnectedRecord
    POST_CLOSED = 6,
    POST_FREE = 7,
    POST_DATA = 8,
    POST_ADDRESSES = 9,         // u32 how many auth servers have been found
};
struct ConnectedRecord {
    GcServer server;
    u32 linkId;
    HostAddress address;
    u8  secret[20];
};

std::atomic<u32> s_liveObjects;         // links, and look-ups that are under way

// Held by the table until its socket has closed or failed, and by its binding, or until there is one by the table of
// the unbound. Whoever lets go last frees the socket.
struct Link {
    Link(GcServer server, u32 retries) : server(server), retries(retries) { ++s_liveObjects; }
    ~Link() {
        if (socket)
            ExeSocketDestroy(socket);
        explicit_bzero(header.data(), header.size());       // a game server's holds the token
        --s_liveObjects;
    }

    const GcServer server;
    u32 id = 0;
    u32 retries;
    bool isGivenUp = false;             // whatever its attempt comes to
    HostAddress address = {};
    std::vector<u8> header;
    u32 socketId = 0;
    W9xSocketRecord* socket = nullptr;  // once it is connected
    std::atomic<u32> unread = 0;        // bytes that wait for the event context
};
using LinkHolder = std::shared_ptr<Link>;

bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user);
void OnAddresses(void* user, const char16_t* host, u32 count, const HostAddress* addresses);

// Shared by the event context, the socket thread and the look-up thread.
class Links {
public:
    void Start() {
        const std::lock_guard guard(m_lock);
        m_context = EvtGetContext();
        m_isReplay = EvtIsPlayback();
        m_replayedStatus = -1;
        m_random.Seed(GcRandomWord());
        m_selection = GcSelectionCurrent;
    }

    void Stop() {
        ExeSocketClose(OnSocket, 0);
        ExeAddrCancelLookup(OnAddresses, 0);
        std::unordered_map<u32, LinkHolder> unbound;
        const std::lock_guard guard(m_lock);
        m_context = nullptr;
        for (const auto& [id, link] : m_links)
            Close(*link);
        std::swap(unbound, m_unbound);
    }

    void WaitIdle() {
        ASSERT(!m_context);
        while (s_liveObjects)
            ExeSleep(10);
    }

    void SetOnlyServer(const HostAddress& address) {
        const std::lock_guard guard(m_lock);
        m_addresses = {address};
        m_isGiven = true;
    }

    bool Select(u32 selection, const HostAddress& preferred) {
        const std::lock_guard guard(m_lock);
        m_replayedStatus = -1;
        if (!m_context || m_isReplay)
            return false;
        const bool changes = selection != GcSelectionCurrent && selection != m_selection;
        if (changes) {
            m_selection = selection;
            m_authLink = 0;
            CloseAll(GcServer::Auth);
            if (!m_isGiven)
                m_addresses.clear();
        }
        if (!m_isGiven)
            m_preferred = preferred;
        if (m_addresses.empty() || std::exchange(m_isStale, false))
            Resolve();
        else
            ConnectAuth();
        return changes;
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

    // The next request gets another link, while this one is still closing.
    void Drop(Link& link) {
        const std::lock_guard guard(m_lock);
        if (link.id == m_authLink)
            m_authLink = 0;
        Close(link);
    }

    // The servers may have moved since their names were looked up.
    void DoubtAddresses() {
        const std::lock_guard guard(m_lock);
        m_isStale = !m_isGiven;
    }

    s32 GetStatus() {
        const std::lock_guard guard(m_lock);
        if (m_isReplay)
            return m_replayedStatus;
        if (m_lookups || m_authLink)
            return -1;
        return m_addresses.empty() ? GcResultNoAddress : GcResultNoConnection;
    }

    // What a recorded event says about the auth server.
    void SetReplayedStatus(s32 status) {
        const std::lock_guard guard(m_lock);
        m_replayedStatus = status;
    }

    LinkHolder Bind(u32 id) {
        const std::lock_guard guard(m_lock);
        const auto found = m_unbound.extract(id);
        return found ? found.mapped() : nullptr;
    }

    void Found(u32 selection, std::span<const HostAddress> addresses) {
        const std::lock_guard guard(m_lock);
        m_lookups &= ~(1u << selection);
        if (selection != m_selection || !m_context)
            return;
        if (!addresses.empty())
            m_addresses.assign(addresses.begin(), addresses.end());
        ConnectAuth();
        const u32 count = u32(addresses.size());
        Post(0, POST_ADDRESSES, &count, sizeof count);
    }

    void Failed(Link& link) {
        LinkHolder last;
        const std::lock_guard guard(m_lock);
        if (m_context && link.retries && !link.isGivenUp) {
            --link.retries;
            LogPrintf(LOG_ERROR, "Retrying %s server connection", link.server == GcServer::Auth ? "auth" : "game");
            if (link.server == GcServer::Auth)
                link.address = NextAddress(link.address);
            return Connect(link);
        }
        if (link.id == m_authLink) {
            m_authLink = 0;
            m_isStale = !m_isGiven;
        }
        if (m_context)
            Post(0, POST_FAILED, &link.server, sizeof link.server);
        m_preferred = {};
        last = Remove(link.id);
    }

    bool Connected(Link& link, W9xSocketRecord* socket) {
        const std::lock_guard guard(m_lock);
        link.socket = socket;
        ConnectedRecord record = {link.server, link.id, link.address, {}};
        GcRandomBytes(sizeof record.secret, record.secret);
        if (!Post(0, POST_CONNECTED, &record, sizeof record))
            return false;
        m_unbound[link.id] = m_links[link.id];
        return !link.isGivenUp;                     // the event context hears of its beginning and its end all the same
    }

    void Closed(Link& link) {
        LinkHolder last;
        const std::lock_guard guard(m_lock);
        if (link.id == m_authLink)
            m_authLink = 0;
        Post(link.id, POST_CLOSED, nullptr, 0);
        last = Remove(link.id);
    }

    bool Received(Link& link, const void* data, u32 size) {
        const std::lock_guard guard(m_lock);
        if (link.unread > MAX_UNREAD) {
            LogPrintf(LOG_ERROR, "A server sent more than the client can take; closing the connection");
            return false;
        }
        link.unread += size;
        return Post(link.id, POST_DATA, data, size);
    }

private:
    // The lock is held from here on.

    bool Post(u32 key, u32 code, const void* data, u32 size) {
        return m_context && EvtPost(m_context, key, code, data, size);
    }

    LinkHolder Add(GcServer server, u32 retries, const HostAddress& address, const void* header, u32 size) {
        auto link = std::make_shared<Link>(server, retries);
        do {
            ++m_lastId;
        } while (!m_lastId || m_links.count(m_lastId) || m_unbound.count(m_lastId));
        link->id = m_lastId;
        link->address = address;
        link->header.assign(static_cast<const u8*>(header), static_cast<const u8*>(header) + size);
        return m_links[link->id] = link;
    }

    LinkHolder Remove(u32 id) {
        auto found = m_links.extract(id);
        return found ? std::move(found.mapped()) : nullptr;
    }

    // At the port where the file servers are now: another network may block the one before.
    void Connect(Link& link) {
        if (link.server != GcServer::Auth || !m_isGiven)
            ExeAddrSetPort(u16(FcGetClientPort()), link.address);
        ExeSocketConnect(link.socketId, link.address, OnSocket, &link, link.header.data(), u32(link.header.size()),
                         {SOCKET_BUFFER, SOCKET_BUFFER});
    }

    void Close(Link& link) {
        link.isGivenUp = true;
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

    void Resolve() {
        if (m_lookups & 1u << m_selection)
            return;
        m_lookups |= 1u << m_selection;
        ASSERT(m_selection == 0);                   // there is one group
        char16_t name[128];
        DnsNameFormat(0, u"auth", 1, 1, name, std::size(name), ParamGetFlag(ParamFqdn) ? DnsNameQualified : 0);
        ++s_liveObjects;
        u32 id;
        ExeAddrLookup(id, OnAddresses, name, FcDefaultPort, reinterpret_cast<void*>(uintptr_t(m_selection)));
    }

    // Another auth server, if there are several.
    const HostAddress& NextAddress(const HostAddress& failed) const {
        auto next = std::ranges::find_if(m_addresses, [&](const HostAddress& a) { return ExeAddrSameHost(a, failed); });
        if (next == m_addresses.end() || ++next == m_addresses.end())
            next = m_addresses.begin();
        return next == m_addresses.end() ? failed : *next;
    }

    void ConnectAuth() {
        if (m_authLink || m_addresses.empty())
            return;
        const struct {
            u8  zero, server;
            u16 size;
            u32 build, one, four;
        } header = {0, 4, 12, ProductGetBuildId(), 1, 4};
        static_assert(sizeof header == 16);
        auto address =
            std::ranges::find_if(m_addresses, [&](const HostAddress& a) { return ExeAddrSameHost(a, m_preferred); });
        if (address == m_addresses.end())
            address = m_addresses.begin() + m_random.NextU32() % m_addresses.size();
        const LinkHolder link = Add(GcServer::Auth, AUTH_RETRIES, *address, &header, sizeof header);
        m_authLink = link->id;
        Connect(*link);
    }

    std::mutex m_lock;
    EvtContext* m_context = nullptr;                // none while the network is stopped
    bool m_isReplay = false;                        // no links are made: what happened to them is replayed
    s32  m_replayedStatus = -1;
    u32 m_selection = 0;
    u32 m_lookups = 0;                              // a bit for each selection that is being looked up
    std::vector<HostAddress> m_addresses;           // of the auth servers
    bool m_isStale = false;                         // the next request looks the names up anew
    bool m_isGiven = false;                         // by the player, and therefore never replaced
    HostAddress m_preferred = {};
    u32 m_authLink = 0;                             // the present one, from its first attempt until it is closed
    std::unordered_map<u32, LinkHolder> m_links, m_unbound;
    u32 m_lastId = 0;
    CRandomLcg m_random{1};
};

Links& TheLinks() {
    static Links& links = *new Links;               // the socket thread may outlive static objects
    return links;
}

bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
    if (event.parameter)
        user = event.parameter;
    Link& link = *static_cast<Link*>(user);
    switch (code) {
    case ExeSocketCode::Failed:
        TheLinks().Failed(link);
        return false;
    case ExeSocketCode::Connected:
        return TheLinks().Connected(link, socket);
    case ExeSocketCode::Closed:
        TheLinks().Closed(link);
        return false;
    case ExeSocketCode::Data:
        event.consumed = event.size;
        return TheLinks().Received(link, event.data, event.size);
    }
    return false;
}

void OnAddresses(void* user, const char16_t*, u32 count, const HostAddress* addresses) {
    TheLinks().Found(u32(reinterpret_cast<uintptr_t>(user)), {addresses, count});
    --s_liveObjects;
}

// The event context's side of a link that stands.
struct Binding {
    GcLinkCallback callback;
    LinkHolder link;                                // none in a replay
    void* connection = nullptr;                     // the callback's own
};
std::unordered_map<u32, Binding> s_bindings;
bool s_isStarted;

GcLinkCallback GcSrvGetLinkCallback(GcServer server) {
    ASSERT(server == GcServer::Auth || server == GcServer::Game);
    return server == GcServer::Auth ? AuthSrvDispatch : GameSrvDispatch;
}

void Tell(u32 linkId, Binding& binding, GcLinkEvent event) {
    event.linkId = linkId;
    event.socket = binding.link ? binding.link->socket : nullptr;
    const bool keeps = binding.callback(event, binding.connection);
    if (!keeps && binding.link && (event.code == GcLinkEvent::Connected || event.code == GcLinkEvent::Data))
        TheLinks().Drop(*binding.link);
}

void Free(std::unordered_map<u32, Binding>::iterator binding) {
    Tell(binding->first, binding->second, {GcLinkEvent::Freed});
    s_bindings.erase(binding);
}

void Bind(const ConnectedRecord& record) {
    LinkHolder link = TheLinks().Bind(record.linkId);
    if (!link && !EvtIsPlayback())
        return;                                     // from before the network's last stop
    Binding& binding = s_bindings[record.linkId] = {GcSrvGetLinkCallback(record.server), std::move(link)};
    GcLinkEvent event = {GcLinkEvent::Connected};
    event.address = record.address;
    std::copy_n(record.secret, sizeof event.secret, event.secret);
    Tell(record.linkId, binding, event);
}

void GcSrvOnLinkEvent(const EvtDispatchInfo& info, const void* data) {
    const EvtPosted& event = *static_cast<const EvtPosted*>(data);
    if (event.code < POST_FAILED || event.code > POST_ADDRESSES)
        return;
    info.Stop();
    const auto binding = s_bindings.find(event.key);
    if (event.code == POST_FAILED) {
        const GcServer server = *static_cast<const GcServer*>(event.Data());
        if (server == GcServer::Auth)
            TheLinks().SetReplayedStatus(GcResultNoConnection);
        void* none = nullptr;
        GcSrvGetLinkCallback(server)({GcLinkEvent::ConnectFailed}, none);
    } else if (event.code == POST_ADDRESSES) {
        if (!*static_cast<const u32*>(event.Data()))
            TheLinks().SetReplayedStatus(GcResultNoAddress);
    } else if (event.code == POST_CONNECTED) {
        Bind(*static_cast<const ConnectedRecord*>(event.Data()));
    } else if (binding != s_bindings.end()) {
        if (event.code == POST_DATA) {
            GcLinkEvent received = {GcLinkEvent::Data};
            received.data = event.Data();
            received.size = event.size;
            if (binding->second.link)
                binding->second.link->unread -= event.size;
            Tell(event.key, binding->second, received);
        } else if (event.code == POST_CLOSED) {
            if (binding->second.callback == AuthSrvDispatch)
                TheLinks().SetReplayedStatus(GcResultNoConnection);
            Tell(event.key, binding->second, {GcLinkEvent::Closed});
            EvtPost(EvtGetContext(), event.key, POST_FREE, nullptr, 0);
        } else if (event.code == POST_FREE) {
            Free(binding);
        }
    }
    GcPumpRequests();
}

}  // namespace

void GcSetAuthServer(const char16_t* address) {
    HostAddress parsed;
    if (ExeAddrParse(parsed, address, FcDefaultPort))
        TheLinks().SetOnlyServer(parsed);
}

bool GcConnSelectServer(u32 selection, const HostAddress& preferred) { return TheLinks().Select(selection, preferred); }

void GcConnConnectTo(GcServer server, const HostAddress& address, const void* header, u32 size) {
    TheLinks().ConnectGame(server, address, header, size);
}

void GcConnCloseKind(GcServer server) { TheLinks().CloseKind(server); }
void GcConnDoubtAddresses() { TheLinks().DoubtAddresses(); }
s32  GcConnGetStatus() { return TheLinks().GetStatus(); }

void GcNetStart() {
    ASSERT(!s_isStarted);
    s_isStarted = true;
    EdErrorAddWipe([] { EdErrorWipe(g_account.gameToken, sizeof g_account.gameToken); });
    GcRequestStart();
    LogPrintf(LOG_PERF, "Portal initialized = %u", u32(GcPortalLoad(ParamGetString(ParamPortal))));
    ParamSetFlag(ParamFqdn, !ParamGetFlag(ParamNoFqdn));
    GcAuthStart();
    GcGameStart();
    TheLinks().Start();
    EvtSetHandler(EvtTypePosted, GcSrvOnLinkEvent, 0);
    constexpr u32 onlyGroup = 0;                    // of all territories
    GcConnSelectServer(onlyGroup, GcGetRememberedAuthAddress());
}

void GcNetStop() {
    if (!std::exchange(s_isStarted, false))
        return;                                     // the program ends before it got so far
    GcRequestStop();
    GcFlushAllOutput();
    TheLinks().Stop();
    GcPortalStop();
    while (!s_bindings.empty())
        Free(s_bindings.begin());
    TheLinks().WaitIdle();
    EvtRemoveHandler(EvtTypePosted, GcSrvOnLinkEvent);
    GcAuthStop();
    GcGameStop();
    GcPortalUnload();
}

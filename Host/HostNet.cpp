#include "Host/HostNet.h"
#include "Host/HostInternal.h"

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include <arpa/inet.h>
#include <errno.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <strings.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

static_assert(sizeof(HostAddress) == 24);

namespace {

constexpr u32 MAX_IPS = 64;
constexpr int SYN_RETRIES = 3;                        // a connect call gives up after 1 + 2 + 4 + 8 seconds
// A connection is considered broken if the peer hasn't confirmed anything for this long. Idle connections are probed.
constexpr int CONFIRM_TIMEOUT_MS = 30'000, PROBE_SECONDS = 10;
constexpr u64 WAKE_ID = 0;                            // the watch id of a queue's wake-up descriptor

struct Watch {
    u32  tag = 0;
    int  fd = -1;
    bool isConnecting = true;
    bool hasReportedClose = false;
    std::atomic<bool> wantsWrite = false;             // the last send was only partly accepted
};

struct Message {
    HostNetMessage fields;
    u32 lookup;                                       // 0: not for a look-up
    std::vector<u32> ips;
};

Message MakeMessage(u32 kind, u32 tag, u32 value = 0) {
    return {{kind, tag, value, 0, nullptr}, 0, {}};
}

// Shared by the queue's owner, its sockets and its look-ups, which may end in any order.
struct Queue {
    const HostFd epoll = epoll_create1(EPOLL_CLOEXEC);
    const HostFd wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::mutex lock;
    std::vector<Message> posted;                      // not merged with the socket events yet
    std::deque<Message> ready;
    std::unordered_map<u64, std::shared_ptr<Watch>> watches;
    u64 nextWatchId = WAKE_ID + 1;
    std::vector<u32> ips;                             // of the last message that was returned

    void Post(Message&& message) {
        {
            std::lock_guard guard(lock);
            posted.push_back(std::move(message));
        }
        eventfd_write(wake, 1);
    }

    void AddMessage(u32 kind, u32 tag) { ready.push_back(MakeMessage(kind, tag)); }

    // Converts the events that epoll has reported for a socket to messages.
    void AddMessages(Watch& watch, u32 events) {
        const bool hasFailed = events & (EPOLLERR | EPOLLHUP);
        if (watch.isConnecting) {
            watch.isConnecting = false;
            AddMessage(HostNetConnect, watch.tag);
            if (hasFailed) {
                watch.hasReportedClose = true;        // a failed connect call only leads to a Connect message
                return;
            }
            AddMessage(HostNetWrite, watch.tag);
        }
        if (watch.hasReportedClose)
            return;
        if (events & EPOLLIN)
            AddMessage(HostNetRead, watch.tag);
        if ((events & EPOLLOUT) && !hasFailed) {
            // HostSocketSend sets `wantsWrite` when the system's buffer is full.
            const bool wantedWrite = watch.wantsWrite.exchange(false);
            if (wantedWrite)
                AddMessage(HostNetWrite, watch.tag);
        }
        if (hasFailed || (events & EPOLLRDHUP)) {
            watch.hasReportedClose = true;
            AddMessage(HostNetClose, watch.tag);
        }
    }
};

struct Lookups {
    std::mutex lock;
    std::map<u32, std::weak_ptr<Queue>> pending;      // removed when its message is read, or when it is cancelled
    u32 lastId = 0;
};

Lookups& GetLookups() {
    static Lookups& lookups = *new Lookups;           // never deleted: look-ups may still run at exit
    return lookups;
}

// Returns false if the look-up was cancelled.
bool RemoveLookup(u32 id) {
    std::lock_guard guard(GetLookups().lock);
    return GetLookups().pending.erase(id) != 0;
}

u32 Resolve(const char* host, u32* ips, u32 capacity) {
    addrinfo hints = {}, *found = nullptr;
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(host, nullptr, &hints, &found) != 0)
        return 0;
    u32 count = 0;
    for (const addrinfo* entry = found; entry && count < capacity; entry = entry->ai_next)
        ips[count++] = reinterpret_cast<const sockaddr_in*>(entry->ai_addr)->sin_addr.s_addr;
    freeaddrinfo(found);
    return count;
}

} // namespace

std::atomic<HostResolver> HostLookupResolver = Resolve;

struct HostNetQueue {
    std::shared_ptr<Queue> shared = std::make_shared<Queue>();
};

struct HostSocket {
    HostFd fd;
    std::shared_ptr<Queue> queue;
    std::shared_ptr<Watch> watch;
    u64 watchId = 0;
};

HostNetQueue* HostNetQueueCreate() {
    auto queue = std::make_unique<HostNetQueue>();
    epoll_event event = {EPOLLIN | EPOLLET, {.u64 = WAKE_ID}};
    if (queue->shared->epoll < 0 || queue->shared->wake < 0 ||
        epoll_ctl(queue->shared->epoll, EPOLL_CTL_ADD, queue->shared->wake, &event) != 0)
        return nullptr;
    return queue.release();
}

void HostNetQueueDestroy(HostNetQueue* queue) {
    delete queue;
}

// Takes the next message, except answers to look-ups that were cancelled. Returns false if there is none.
static bool TakeReady(Queue& queue, HostNetMessage& out) {
    std::lock_guard guard(queue.lock);
    while (!queue.ready.empty()) {
        Message message = std::move(queue.ready.front());
        queue.ready.pop_front();
        const bool wasCancelled = message.lookup && !RemoveLookup(message.lookup);
        if (wasCancelled)
            continue;
        queue.ips = std::move(message.ips);
        out = message.fields;
        out.count = u32(queue.ips.size());
        out.ips = queue.ips.data();
        return true;
    }
    return false;
}

// Waits for socket events or posted messages, and adds the resulting messages to `ready`.
static void CollectEvents(Queue& queue) {
    epoll_event events[64];
    const int count = epoll_wait(queue.epoll, events, std::size(events), -1);
    std::lock_guard guard(queue.lock);
    for (int i = 0; i < count; ++i) {
        const u64 watchId = events[i].data.u64;       // a copy, because the structure is packed
        if (watchId == WAKE_ID) {
            eventfd_t ignored;
            eventfd_read(queue.wake, &ignored);
            std::move(queue.posted.begin(), queue.posted.end(), std::back_inserter(queue.ready));
            queue.posted.clear();
        } else if (auto found = queue.watches.find(watchId); found != queue.watches.end()) {
            queue.AddMessages(*found->second, events[i].events);
        }
    }
}

void HostNetQueueWait(HostNetQueue* handle, HostNetMessage& out) {
    Queue& queue = *handle->shared;
    while (!TakeReady(queue, out))
        CollectEvents(queue);
}

void HostNetQueuePost(HostNetQueue* queue, u32 kind, u32 tag, u32 value) {
    queue->shared->Post(MakeMessage(kind, tag, value));
}

HostSocket* HostSocketCreate(u32 sendBuffer, u32 receiveBuffer, bool blocking) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | (blocking ? 0 : SOCK_NONBLOCK), 0);
    if (fd < 0)
        return nullptr;
    const int enabled = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_SYNCNT, &SYN_RETRIES, sizeof SYN_RETRIES);
    setsockopt(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, &CONFIRM_TIMEOUT_MS, sizeof CONFIRM_TIMEOUT_MS);
    setsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &enabled, sizeof enabled);
    setsockopt(fd, IPPROTO_TCP, TCP_KEEPIDLE, &PROBE_SECONDS, sizeof PROBE_SECONDS);
    setsockopt(fd, IPPROTO_TCP, TCP_KEEPINTVL, &PROBE_SECONDS, sizeof PROBE_SECONDS);
    if (sendBuffer)
        setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &sendBuffer, sizeof sendBuffer);
    if (receiveBuffer)
        setsockopt(fd, SOL_SOCKET, SO_RCVBUF, &receiveBuffer, sizeof receiveBuffer);
    return new HostSocket{fd, {}, {}, 0};
}

void HostSocketWatch(HostSocket* socket, HostNetQueue* queue, u32 tag) {
    socket->queue = queue->shared;
    socket->watch = std::make_shared<Watch>();
    socket->watch->tag = tag;
    std::lock_guard guard(socket->queue->lock);
    socket->watchId = socket->queue->nextWatchId++;
    socket->queue->watches[socket->watchId] = socket->watch;
}

// Makes the socket's queue report the connection. `status` is the result of the connect call; the function returns it,
// or HostNetFailed. As soon as the queue's thread can read the Connect message, it may close the socket, so the caller
// must not use `socket` afterwards.
static s32 WatchConnection(HostSocket* socket, s32 status) {
    const std::shared_ptr<Queue> queue = socket->queue;
    const u32 tag = socket->watch->tag;
    epoll_event event = {EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET, {.u64 = socket->watchId}};
    const bool isWatched = status != HostNetFailed && epoll_ctl(queue->epoll, EPOLL_CTL_ADD, socket->fd, &event) == 0;
    if (isWatched)
        return status;
    // Every connect call has to lead to a Connect message. Epoll won't report this socket, so post the message here.
    queue->Post(MakeMessage(HostNetConnect, tag));
    return HostNetFailed;
}

s32 HostSocketConnect(HostSocket* socket, const HostAddress& peer) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = peer.port;
    address.sin_addr.s_addr = peer.ip;
    int result;
    do {
        result = connect(socket->fd, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    } while (result != 0 && errno == EINTR);
    s32 status = HostNetFailed;
    if (result == 0)
        status = 0;
    else if (errno == EINPROGRESS)
        status = HostNetWouldBlock;
    // Don't start watching the socket earlier: before the connect call, epoll would report it as closed.
    return socket->queue ? WatchConnection(socket, status) : status;
}

s32 HostSocketSend(HostSocket* socket, const void* data, u32 size) {
    u32 sent = 0;
    bool hasRequestedWrite = false;
    while (sent < size) {
        const ssize_t count = send(socket->fd, static_cast<const u8*>(data) + sent, size - sent, MSG_NOSIGNAL);
        if (count >= 0) {
            sent += u32(count);
        } else if (errno == EAGAIN || errno == EWOULDBLOCK) {
            // If space became free before `wantsWrite` was set, no Write message would follow. So try again after
            // setting it.
            if (hasRequestedWrite || !socket->watch)
                return sent ? s32(sent) : HostNetWouldBlock;
            socket->watch->wantsWrite = hasRequestedWrite = true;
        } else if (errno != EINTR) {
            return sent ? s32(sent) : HostNetFailed;
        }
    }
    return s32(sent);
}

s32 HostSocketReceive(HostSocket* socket, void* data, u32 capacity) {
    for (;;) {
        const ssize_t count = recv(socket->fd, data, capacity, 0);
        if (count >= 0)
            return s32(count);
        if (errno == EAGAIN || errno == EWOULDBLOCK)
            return HostNetWouldBlock;
        if (errno != EINTR)
            return HostNetFailed;
    }
}

bool HostSocketGetPeer(HostSocket* socket, HostAddress& out) {
    out = {};
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(socket->fd, SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0)
        return false;
    sockaddr_in address = {};
    size = sizeof address;
    if (getpeername(socket->fd, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        return false;
    out.family = AF_INET;
    out.port = address.sin_port;
    out.ip = address.sin_addr.s_addr;
    return true;
}

void HostSocketSetNoDelay(HostSocket* socket, bool enabled) {
    const int value = enabled;
    setsockopt(socket->fd, IPPROTO_TCP, TCP_NODELAY, &value, sizeof value);
}

void HostSocketShutdown(HostSocket* socket) {
    shutdown(socket->fd, SHUT_RDWR);
}

void HostSocketClose(HostSocket* socket) {
    if (!socket)
        return;
    if (socket->queue) {
        std::lock_guard guard(socket->queue->lock);
        socket->queue->watches.erase(socket->watchId);
    }
    delete socket;
}

static bool EndsWithIgnoringCase(std::string_view text, std::string_view suffix) {
    if (text.size() < suffix.size())
        return false;
    return strncasecmp(text.data() + text.size() - suffix.size(), suffix.data(), suffix.size()) == 0;
}

u32 HostLookupSync(const char* host, u32* ips, u32 capacity) {
    constexpr std::string_view localSuffix = ".localhost";
    std::string_view name = host;
    if (name.ends_with('.'))                    // a complete name, which search domains don't apply to
        name.remove_suffix(1);
    // Names below "localhost" always refer to this computer, but not every resolver knows that.
    if (capacity && name.size() > localSuffix.size() && EndsWithIgnoringCase(name, localSuffix)) {
        ips[0] = htonl(INADDR_LOOPBACK);
        return 1;
    }
    return HostLookupResolver.load()(host, ips, capacity);
}

// Runs on a thread of its own.
static void FinishLookup(u32 id, u32 tag, const std::string& host) {
    HostFaultPrepareThread();
    u32 ips[MAX_IPS];
    const u32 count = HostLookupSync(host.c_str(), ips, MAX_IPS);
    std::shared_ptr<Queue> queue;
    {
        std::lock_guard guard(GetLookups().lock);
        auto found = GetLookups().pending.find(id);
        if (found == GetLookups().pending.end())
            return;
        queue = found->second.lock();
        // If the queue still exists, keep the look-up in `pending` until HostNetQueueWait reads the answer, so that it
        // can be cancelled until then.
        if (!queue)
            GetLookups().pending.erase(found);
    }
    if (queue)
        queue->Post({{HostNetLookup, tag, count ? 0u : 1u, 0, nullptr}, id, std::vector<u32>(ips, ips + count)});
}

u32 HostLookupStart(HostNetQueue* queue, const char* host, u32 tag) {
    Lookups& lookups = GetLookups();
    u32 id;
    {
        std::lock_guard guard(lookups.lock);
        do {
            id = ++lookups.lastId;
        } while (id == 0 || lookups.pending.count(id));
        lookups.pending[id] = queue->shared;
    }
    try {
        std::thread(FinishLookup, id, tag, std::string(host)).detach();
    } catch (const std::system_error&) {              // no more threads
        RemoveLookup(id);
        return 0;
    }
    return id;
}

void HostLookupCancel(u32 lookup) {
    RemoveLookup(lookup);
}

u32 HostNetLocalAddresses(u32* ips, u32 capacity) {
    // Crash reports call this function, so it uses ioctl instead of getifaddrs, which needs the heap.
    const HostFd fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq interfaces[64];
    ifconf list = {};
    list.ifc_len = sizeof interfaces;
    list.ifc_req = interfaces;
    u32 count = 0;
    if (fd >= 0 && ioctl(fd, SIOCGIFCONF, &list) == 0) {
        for (u32 i = 0; i < u32(list.ifc_len) / sizeof(ifreq) && count < capacity; ++i) {
            // Read the address first, because the next call overwrites it with the flags.
            const u32 ip = reinterpret_cast<const sockaddr_in&>(interfaces[i].ifr_addr).sin_addr.s_addr;
            if (ioctl(fd, SIOCGIFFLAGS, &interfaces[i]) == 0 && (interfaces[i].ifr_flags & IFF_UP) &&
                !(interfaces[i].ifr_flags & IFF_LOOPBACK))
                ips[count++] = ip;
        }
    }
    return count;
}

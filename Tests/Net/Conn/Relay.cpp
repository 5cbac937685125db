/*
 * Forwards bytes between local clients and one server port on a single thread, which polls the
 * sockets and owns the relay's state. Other threads change that state by passing a task to Do,
 * which wakes the poll and blocks until the task has run. A connection starts without a server
 * side: the client's first data decides its type, and only then is the server connected. Listening
 * begins before the thread does, so the port is known once the constructor returns.
 */
#include "Tests/Net/Conn/Relay.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstdlib>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>
#include <vector>

Relay::Relay() : m_wake(eventfd(0, 0)) {
    Listen();
    m_thread = std::thread([this] { Run(); });
}

Relay::~Relay() {
    // Run checks the flag right after a task, so this ends its loop. The sockets are closed after
    // the join, when the thread can't use them any more.
    Do([this] { m_isStopping = true; });
    m_thread.join();
    for (const Connection& connection : m_connections)
        Close(connection);
    close(m_listener);
    close(m_wake);
}

void Relay::ConnectTo(u16 port) {
    Do([=, this] { m_target = port; });
}

void Relay::Hold(u32 types) {
    Do([=, this] { m_heldTypes = types; });
}

void Relay::Cut(u32 types) {
    Do([=, this] { CutNow(types); });
}

void Relay::CutAfter(u32 bytes) {
    Do([=, this] { m_bytesUntilCut = bytes; });
}

void Relay::Restore() {
    // Connections that were cut stay closed, and the target port is kept.
    Do([this] {
        m_heldTypes = m_cutTypes = 0;
        m_bytesUntilCut = ~0u;
        if (m_listener < 0)
            Listen();
    });
}

bool Relay::IsCut() {
    bool isCut = false;
    Do([&] { isCut = m_cutTypes; });
    return isCut;
}

void Relay::CutNow(u32 types) {
    m_cutTypes = types;
    std::erase_if(m_connections, [=](const Connection& connection) {
        // Type 0 means not known yet, so such a connection is closed here only if everything is
        // cut. Otherwise PassOn drops it when its first data reveals a cut type.
        const bool isCut = connection.type ? connection.type & types : types == ALL;
        if (isCut)
            Close(connection);
        return isCut;
    });
    // A partial cut has to keep the listener, since the other types must still get in.
    if (types == ALL && m_listener >= 0)
        close(std::exchange(m_listener, -1));
}

// There is one slot for a task, so calls must not overlap, and an action must not call Do, as it
// would wait for its own thread. Thanks to the wait, actions can refer to the caller's local
// variables.
void Relay::Do(std::function<void()> action) {
    std::future<void> done;
    {
        const std::lock_guard guard(m_lock);
        m_task = std::packaged_task<void()>(std::move(action));
        done = m_task.get_future();
    }
    eventfd_write(m_wake, 1);
    done.wait();
}

void Relay::Listen() {
    const int isEnabled = 1;
    // At first m_port is 0 and the system picks a free port, which getsockname reads back. After a
    // full cut the same port is bound again, so clients can keep using it.
    sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(m_port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &isEnabled, sizeof isEnabled);
    if (bind(m_listener, reinterpret_cast<sockaddr*>(&address), size) || listen(m_listener, 16) ||
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size))
        std::abort();
    m_port = ntohs(address.sin_port);
}

void Relay::Run() {
    while (!m_isStopping) {
        // The sockets to watch. The first two belong to the relay itself, and `ends[i]` describes `watched[i + 2]`.
        struct End {
            std::list<Connection>::iterator connection;
            bool isClient;
        };
        // poll skips negative descriptors, so a closed listener can keep its place here.
        std::vector<pollfd> watched = {{m_wake, POLLIN, 0}, {m_listener, POLLIN, 0}};
        std::vector<End> ends;
        for (auto connection = m_connections.begin(); connection != m_connections.end(); ++connection) {
            // Held data waits in the socket's buffer. If it were watched but not read, poll would
            // return at once each time.
            if (IsHeld(*connection))
                continue;
            watched.push_back({connection->client, POLLIN, 0});
            ends.push_back({connection, true});
            if (connection->server >= 0) {
                watched.push_back({connection->server, POLLIN, 0});
                ends.push_back({connection, false});
            }
        }
        poll(watched.data(), watched.size(), -1);

        // Erasing has to wait until after the loop, because `ends` can refer to the same
        // connection twice.
        std::vector<const Connection*> closed;
        for (size_t i = 0; i < ends.size(); ++i) {
            Connection& connection = *ends[i].connection;
            if (watched[i + 2].revents && !std::ranges::count(closed, &connection) &&
                !PassOn(connection, ends[i].isClient))
                closed.push_back(&connection);
        }
        // This empties the list, so nothing in `closed` is closed a second time below.
        if (!m_bytesUntilCut && !m_cutTypes)
            CutNow(ALL);
        std::erase_if(m_connections, [&](const Connection& connection) {
            const bool isClosed = std::ranges::count(closed, &connection);
            if (isClosed)
                Close(connection);
            return isClosed;
        });

        // CutNow may have closed the listener since poll returned.
        if (watched[1].revents & POLLIN && m_listener >= 0)
            if (const int client = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC); client >= 0)
                m_connections.push_back({client});
        if (watched[0].revents) {
            eventfd_t ignored;
            eventfd_read(m_wake, &ignored);
            std::packaged_task<void()> task;
            {
                const std::lock_guard guard(m_lock);
                std::swap(task, m_task);
            }
            task();
        }
    }
}

bool Relay::PassOn(Connection& connection, bool toServer) {
    u8 bytes[4096];
    // The limit makes the cut exact: with 5000 bytes left, full reads pass on 4096 and then 904.
    const size_t maxSize = std::min<size_t>(m_bytesUntilCut, sizeof bytes);
    const ssize_t size = recv(toServer ? connection.client : connection.server, bytes, maxSize, 0);
    if (size <= 0)
        return false;
    if (connection.server < 0) {
        constexpr u8 auth = 4, game = 5;            // the second byte that the client sends
        const u8 server = size < 2 ? 0 : bytes[1];
        connection.type = server == auth ? AUTH : server == game ? GAME : FILES;
        if (connection.type & m_cutTypes)
            return false;
        const sockaddr_in address = {
            .sin_family = AF_INET, .sin_port = htons(m_target), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        connection.server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (connect(connection.server, reinterpret_cast<const sockaddr*>(&address), sizeof address))
            return false;
    }
    if (m_bytesUntilCut != ~0u)
        m_bytesUntilCut -= u32(size);
    // Without MSG_NOSIGNAL, a receiver that has gone away would raise SIGPIPE and end the process.
    return send(toServer ? connection.server : connection.client, bytes, size_t(size), MSG_NOSIGNAL) == size;
}

void Relay::Close(const Connection& connection) {
    close(connection.client);
    if (connection.server >= 0)
        close(connection.server);
}

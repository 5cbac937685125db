/*
 * Serves all client connections from one poll loop on one thread, so the connections and the world
 * need no lock of their own while that thread runs. A pass of the loop drops closed connections,
 * saves if needed, waits, runs a task from another thread, serves the connections and accepts a
 * new one. Other threads get in only through Do, which hands over a task, wakes the loop through a
 * pipe and blocks until the task has run. The constructor prepares the pipe and the accounts
 * before the thread starts, and the destructor stops the loop with such a task.
 */
#include "Practice/Server.h"

#include "Practice/ServerLink.h"
#include "Practice/ServerMemory.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

struct Server::State {
    explicit State(ServerOptions initialOptions) : options(std::move(initialOptions)) {
        for (const auto& [file, map] : options.maps)
            world.paths[file] = WorldReadPaths(map);
    }

    // Returns false if the port is in use.
    bool Listen() {
        // Non-blocking, so that accept4 fails instead of stalling the loop if a reported
        // connection has already gone.
        listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        const int enable = 1;
        setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &enable, sizeof enable);
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(options.port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);       // only programs on this machine can connect
        socklen_t size = sizeof address;
        if (bind(listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(listener, 128) != 0)
            return false;
        // With port 0 the system picks a free port in bind, so the real number must be read back.
        // After a failure `port` stays 0, which is how callers of Port notice it.
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
        return true;
    }

    enum PollEntry : size_t { WAKE_ENTRY, LISTENER_ENTRY, FIRST_LINK_ENTRY };
    // Lists what poll() waits for: a task of another thread, a new connection, and all existing connections.
    std::vector<pollfd> MakePollEntries() const {
        std::vector<pollfd> entries = {{wake[0], POLLIN, 0}, {listener, POLLIN, 0}};
        // POLLOUT is requested only while output is waiting. An idle socket is nearly always
        // writable, so poll() would otherwise return at once and the loop would spin.
        for (const ServerLink& link : links)
            entries.push_back({link.Socket(), short(link.HasOutput() ? POLLIN | POLLOUT : POLLIN), 0});
        return entries;
    }

    // The loop of the servers' thread, which waits until a client sends something or a task is due.
    void Run() {
        while (!isOver) {
            const size_t closedLinks = links.remove_if([](const ServerLink& link) { return link.IsOver(); });
            if (needsSave || closedLinks)
                Save();
            std::vector<pollfd> pollEntries = MakePollEntries();
            const int timeoutMs = GetMsToNextTask();
            // Published for Wake, which compares it with the clock from another thread. Without a
            // pending task it is the maximum, so Wake finds nothing due.
            nextTaskTime = timeoutMs < 0 ? ServerTime::max() : ServerNow() + std::chrono::milliseconds(timeoutMs);
            poll(pollEntries.data(), pollEntries.size(), timeoutMs);

            if (pollEntries[WAKE_ENTRY].revents)
                RunPendingTask();
            size_t linkEntry = FIRST_LINK_ENTRY;
            // Entries and connections are matched by position alone, so `links` must not change
            // between MakePollEntries and the end of this loop. That is why Accept comes
            // afterwards and closed connections are removed before. Connections without events are
            // visited too, since their tasks may be due.
            for (ServerLink& link : links) {
                HandleEvents(link, pollEntries[linkEntry].revents);
                ++linkEntry;
            }
            if (pollEntries[LISTENER_ENTRY].revents)
                Accept();
        }
        // Read what the clients have sent last, such as their settings.
        for (ServerLink& link : links)
            while (!link.IsOver())
                link.OnReadable();
        links.clear();
        Save();
    }

    // Returns -1 if no connection has a pending task.
    int GetMsToNextTask() const {
        int nextMs = -1;
        for (const ServerLink& link : links) {
            const int linkMs = link.MsToNextTask();
            // Negative values mean no task and are skipped: 40, -1 and 15 give 15.
            if (linkMs >= 0 && (nextMs < 0 || linkMs < nextMs))
                nextMs = linkMs;
        }
        return nextMs;
    }

    // `events` are those that poll() has reported for the connection.
    void HandleEvents(ServerLink& link, short events) {
        // A hang-up or an error also goes to the reading code, even if no data has arrived.
        if (events & (POLLIN | POLLHUP | POLLERR)) {
            link.OnReadable();
            if (link.Kind() == ServerKind::Auth)
                needsSave = true;
        }
        if (events & POLLOUT)
            link.OnWritable();
        link.RunDueTasks();
    }

    void Save() {
        needsSave = false;
        // The save stands before the check for a log, so it also happens without one. A failure is
        // only reported; the next attempt comes with the next change or closed connection.
        if (!options.accounts.empty() && !ServerSaveWorld(world, options.accounts) && options.log)
            options.log("Cannot save the accounts in " + options.accounts);
    }

    void Accept() {
        const int connection = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        const int enable = 1;
        if (connection < 0)
            return;
        // Sends small messages at once instead of holding them back to fill a packet.
        setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &enable, sizeof enable);
        links.emplace_back(connection, options, world);
    }

    void RunPendingTask() {
        char byte;
        [[maybe_unused]] const ssize_t count = read(wake[0], &byte, 1);
        // Held while the task runs, so a task must not call Do itself: it would wait for its own
        // thread.
        const std::lock_guard guard(lock);
        if (task)
            (*task)();
        task = nullptr;
        taskDone.notify_all();
    }

    // There is room for one task, so further callers queue at the first wait. The second compares
    // addresses instead of testing for null, because another caller may have stored its task
    // before this one wakes up. Keeping only a pointer works since the caller's function outlives
    // this blocking call.
    void RunTask(const std::function<void()>& newTask) {
        std::unique_lock guard(lock);
        taskDone.wait(guard, [&] { return !task; });
        task = &newTask;
        [[maybe_unused]] const ssize_t count = write(wake[1], "", 1);
        taskDone.wait(guard, [&] { return task != &newTask; });
    }

    const ServerOptions options;
    u16 port = 0;
    int listener = -1;
    int wake[2];                        // a pipe; each byte in it announces a task
    // Changed only by a task on the servers' thread, so it needs no lock. The current pass still
    // finishes.
    bool isOver = false;
    // The accounts are saved after each message to the auth server and each closed connection. One of these follows
    // every change that matters.
    bool needsSave = false;
    std::atomic<ServerTime> nextTaskTime = ServerTime::max();   // when the first scheduled task of a connection is due
    std::list<ServerLink> links;
    ServerWorld world;

    std::mutex lock;
    std::condition_variable taskDone;
    const std::function<void()>* task = nullptr;
    std::thread thread;
};

Server::Server(ServerOptions options) : m_state(std::make_unique<State>(std::move(options))) {
    ServerRegisterMessages();
    ASSERT(pipe2(m_state->wake, O_CLOEXEC) == 0);
    const std::string& accounts = m_state->options.accounts;
    if (!accounts.empty() && !ServerLoadWorld(m_state->world, accounts) && m_state->options.log)
        m_state->options.log("Cannot read the accounts in " + accounts + ". The servers start without any.");
    if (m_state->Listen())
        m_state->thread = std::thread([this] { m_state->Run(); });
}

Server::~Server() {
    // If Listen has failed there is no thread, and Do would wait forever.
    if (m_state->thread.joinable()) {
        Do([this] { m_state->isOver = true; });
        m_state->thread.join();
    }
    for (int descriptor : {m_state->listener, m_state->wake[0], m_state->wake[1]})
        close(descriptor);
}

u16 Server::Port() const { return m_state->port; }
HostAddress Server::Address() const { return {AF_INET, htons(Port()), htonl(INADDR_LOOPBACK), {}}; }
void Server::Do(const std::function<void()>& task) { m_state->RunTask(task); }

bool Server::Wake() {
    if (ServerNow() < m_state->nextTaskTime.load())
        return false;
    // The empty task just ends the wait in poll(); the same pass then runs the due tasks. This may
    // return before they are done, but a following Do is handled only in a later pass, and so sees
    // their results.
    Do([] {});
    return true;
}

void Server::ForEachLink(const std::function<void(ServerLink&)>& visit) {
    for (ServerLink& link : m_state->links)
        visit(link);
}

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
    explicit State(ServerOptions given) : options(std::move(given)) {
        for (const auto& [file, map] : options.maps)
            world.paths[file] = WorldReadPaths(map);
    }

    bool Listen() {
        listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        const int on = 1;
        setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(options.port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);       // nobody else can play here
        socklen_t size = sizeof address;
        if (bind(listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(listener, 128) != 0)
            return false;
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
        return true;
    }

    void Run() {
        std::vector<pollfd> waits;
        bool hasNews = false;                           // for the accounts' file: what matters is followed by these
        while (!isOver) {
            hasNews |= links.remove_if([](const ServerLink& link) { return link.IsOver(); }) > 0;
            if (std::exchange(hasNews, false))
                Save();
            waits = {{wake[0], POLLIN, 0}, {listener, POLLIN, 0}};
            int ms = -1;
            for (const ServerLink& link : links) {
                waits.push_back({link.Socket(), short(link.HasOutput() ? POLLIN | POLLOUT : POLLIN), 0});
                if (const int next = link.MsToNextTask(); next >= 0)
                    ms = ms < 0 ? next : std::min(ms, next);
            }
            next = ms < 0 ? ServerTime::max() : ServerNow() + std::chrono::milliseconds(ms);
            poll(waits.data(), waits.size(), ms);
            if (waits[0].revents)
                RunTask();
            size_t i = 2;
            for (ServerLink& link : links) {
                const short events = waits[i++].revents;
                if (events & (POLLIN | POLLHUP | POLLERR)) {
                    link.OnReadable();
                    hasNews |= link.Kind() == ServerKind::Auth;
                }
                if (events & POLLOUT)
                    link.OnWritable();
                link.RunDueTasks();
            }
            if (waits[1].revents)
                Accept();
        }
        for (ServerLink& link : links)                  // what a client has said last, such as its settings
            while (!link.IsOver())
                link.OnReadable();
        links.clear();
        Save();
    }

    void Save() {
        if (!options.accounts.empty() && !ServerSaveWorld(world, options.accounts) && options.log)
            options.log("The accounts can't be saved in " + options.accounts);
    }

    void Accept() {
        const int connection = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        const int on = 1;
        if (connection < 0)
            return;
        setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        links.emplace_back(connection, options, world);
    }

    void RunTask() {
        char byte;
        [[maybe_unused]] const ssize_t count = read(wake[0], &byte, 1);
        const std::lock_guard guard(lock);
        if (task)
            (*task)();
        task = nullptr;
        done.notify_all();
    }

    void Give(const std::function<void()>& what) {
        std::unique_lock guard(lock);
        done.wait(guard, [&] { return !task; });
        task = &what;
        [[maybe_unused]] const ssize_t count = write(wake[1], "", 1);
        done.wait(guard, [&] { return task != &what; });
    }

    const ServerOptions options;
    u16 port = 0;
    int listener = -1;
    int wake[2];                        // a pipe: a byte in it means that there is a task
    bool isOver = false;
    std::atomic<ServerTime> next = ServerTime::max();   // when somebody has something to say by himself
    std::list<ServerLink> links;
    ServerWorld world;

    std::mutex lock;
    std::condition_variable done;
    const std::function<void()>* task = nullptr;
    std::thread thread;
};

Server::Server(ServerOptions options) : m_state(std::make_unique<State>(std::move(options))) {
    ServerRegisterMessages();
    ASSERT(pipe2(m_state->wake, O_CLOEXEC) == 0);
    const ServerOptions& given = m_state->options;
    if (!given.accounts.empty() && !ServerLoadWorld(m_state->world, given.accounts) && given.log)
        given.log("The accounts start afresh, since this can't be read: " + given.accounts);
    if (m_state->Listen())
        m_state->thread = std::thread([this] { m_state->Run(); });
}

Server::~Server() {
    if (m_state->thread.joinable()) {
        Do([this] { m_state->isOver = true; });
        m_state->thread.join();
    }
    for (int file : {m_state->listener, m_state->wake[0], m_state->wake[1]})
        close(file);
}

u16 Server::Port() const { return m_state->port; }
HostAddress Server::Address() const { return {AF_INET, htons(Port()), htonl(INADDR_LOOPBACK), {}}; }
void Server::Do(const std::function<void()>& what) { m_state->Give(what); }

bool Server::Wake() {
    if (ServerNow() < m_state->next.load())
        return false;
    Do([] {});
    return true;
}

void Server::ForEachLink(const std::function<void(ServerLink&)>& visit) {
    for (ServerLink& link : m_state->links)
        visit(link);
}

#include "Tests/Net/Conn/Relay.h"

#include <arpa/inet.h>
#include <cstdlib>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <vector>

Relay::Relay() : m_wake(eventfd(0, 0)) {
    Listen();
    m_thread = std::thread([this] { Run(); });
}

Relay::~Relay() {
    Do([this] { m_isOver = true; });
    m_thread.join();
    for (const Line& line : m_lines)
        End(line);
    close(m_listener);
    close(m_wake);
}

void Relay::ConnectTo(u16 port) {
    Do([=, this] { m_target = port; });
}

void Relay::Hold(u32 lines) {
    Do([=, this] { m_held = lines; });
}

void Relay::Cut(u32 lines) {
    Do([=, this] { CutNow(lines); });
}

void Relay::CutAfter(u32 bytes) {
    Do([=, this] { m_bytesLeft = bytes; });
}

void Relay::Restore() {
    Do([this] {
        m_held = m_cut = 0;
        m_bytesLeft = ~0u;
        if (m_listener < 0)
            Listen();
    });
}

bool Relay::IsCut() {
    bool isCut = false;
    Do([&] { isCut = m_cut; });
    return isCut;
}

void Relay::CutNow(u32 lines) {
    m_cut = lines;
    std::erase_if(m_lines, [=](const Line& line) {
        const bool ends = line.kind ? line.kind & lines : lines == ALL;
        if (ends)
            End(line);
        return ends;
    });
    if (lines == ALL && m_listener >= 0)
        close(std::exchange(m_listener, -1));
}

void Relay::Do(std::function<void()> what) {
    std::future<void> done;
    {
        const std::lock_guard guard(m_lock);
        m_task = std::packaged_task<void()>(std::move(what));
        done = m_task.get_future();
    }
    eventfd_write(m_wake, 1);
    done.wait();
}

void Relay::Listen() {
    const int on = 1;
    sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(m_port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (bind(m_listener, reinterpret_cast<sockaddr*>(&address), size) || listen(m_listener, 16) ||
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size))
        std::abort();
    m_port = ntohs(address.sin_port);
}

void Relay::Run() {
    while (!m_isOver) {
        std::vector<pollfd> watched = {{m_wake, POLLIN, 0}, {m_listener, POLLIN, 0}};
        std::vector<std::pair<std::list<Line>::iterator, bool>> ends;       // of these lines; true: the client's
        for (auto line = m_lines.begin(); line != m_lines.end(); ++line) {
            if (IsHeld(*line))
                continue;
            watched.push_back({line->client, POLLIN, 0});
            ends.emplace_back(line, true);
            if (line->server >= 0) {
                watched.push_back({line->server, POLLIN, 0});
                ends.emplace_back(line, false);
            }
        }
        poll(watched.data(), watched.size(), -1);
        std::vector<const Line*> over;
        for (size_t i = 0; i < ends.size(); ++i) {
            const auto [line, isClient] = ends[i];
            if (watched[i + 2].revents && !std::ranges::count(over, &*line) && !PassOn(*line, isClient))
                over.push_back(&*line);
        }
        if (!m_bytesLeft && !m_cut)
            CutNow(ALL);
        std::erase_if(m_lines, [&](const Line& line) {
            const bool isOver = std::ranges::count(over, &line);
            if (isOver)
                End(line);
            return isOver;
        });
        if (watched[1].revents & POLLIN && m_listener >= 0)
            if (const int client = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC); client >= 0)
                m_lines.push_back({client});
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

bool Relay::PassOn(Line& line, bool toServer) {
    u8 bytes[4096];
    const size_t room = std::min<size_t>(m_bytesLeft, sizeof bytes);
    const ssize_t count = recv(toServer ? line.client : line.server, bytes, room, 0);
    if (count <= 0)
        return false;
    if (line.server < 0) {
        constexpr u8 auth = 4, game = 5;            // the second byte of what the client says first
        line.kind = count < 2 ? FILES : bytes[1] == auth ? AUTH : bytes[1] == game ? GAME : FILES;
        if (line.kind & m_cut)
            return false;
        const sockaddr_in address = {
            .sin_family = AF_INET, .sin_port = htons(m_target), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        line.server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (connect(line.server, reinterpret_cast<const sockaddr*>(&address), sizeof address))
            return false;
    }
    m_bytesLeft -= m_bytesLeft == ~0u ? 0 : u32(count);
    return send(toServer ? line.server : line.client, bytes, size_t(count), MSG_NOSIGNAL) == count;
}

void Relay::End(const Line& line) {
    close(line.client);
    if (line.server >= 0)
        close(line.server);
}

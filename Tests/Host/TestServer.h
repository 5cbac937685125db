/*
 * Gives network tests a real TCP server on the loopback interface. A test passes Address to the
 * code that connects, then calls Accept and talks to that client through the returned TestPeer.
 * Both classes own their socket and close it when destroyed.
 */
#pragma once
#include "Host/HostNet.h"

#include <string>
#include <utility>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

// A connection that a TestServer has accepted.
class TestPeer {
public:
    explicit TestPeer(int fd) : m_fd(fd) {}
    // Leaves -1 behind, so that the socket isn't closed twice.
    TestPeer(TestPeer&& other) : m_fd(std::exchange(other.m_fd, -1)) {}
    ~TestPeer() { Close(); }

    // Without the flag, sending to a closed connection would end the process with SIGPIPE.
    void Send(const std::string& text) const { send(m_fd, text.data(), text.size(), MSG_NOSIGNAL); }
    std::string Receive(size_t size) const {          // shorter if the client closes the connection
        std::string text(size, 0);
        size_t receivedSize = 0;
        while (receivedSize < size) {
            // TCP may deliver the data in pieces, so this repeats until the size is reached.
            const ssize_t count = recv(m_fd, text.data() + receivedSize, size - receivedSize, 0);
            if (count <= 0)
                break;
            receivedSize += size_t(count);
        }
        text.resize(receivedSize);
        return text;
    }
    void Close() {
        if (m_fd >= 0)
            close(std::exchange(m_fd, -1));
    }

private:
    int m_fd;
};

// A server on a free port of this machine.
class TestServer {
public:
    TestServer() : m_fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        bind(m_fd, reinterpret_cast<sockaddr*>(&address), size);
        listen(m_fd, 64);
        // The port was left at zero, so the system chose one in bind. This reads it back.
        getsockname(m_fd, reinterpret_cast<sockaddr*>(&address), &size);
        m_address = {AF_INET, address.sin_port, address.sin_addr.s_addr, {}};
    }
    ~TestServer() { close(m_fd); }
    TestServer(const TestServer&) = delete;
    TestServer& operator=(const TestServer&) = delete;

    const HostAddress& Address() const { return m_address; }
    // Blocks until a client connects.
    TestPeer Accept() const { return TestPeer(accept4(m_fd, nullptr, nullptr, SOCK_CLOEXEC)); }

private:
    int m_fd;
    HostAddress m_address;
};

#pragma once
#include "Host/HostNet.h"

#include <functional>
#include <memory>
#include <string>

class ServerLink;

// The servers of the practice world: a file server, an auth server and a game server behind one port of this machine,
// as the client expects them. They run on a thread of their own.

struct ServerOptions {
    u16 port = 0;                                       // 0: any free one

    // One line for each message that comes and goes. Called on the server's thread.
    std::function<void(const std::string& line)> log;

    // For tests. Sees every message before it is answered; true: there is no other answer.
    std::function<bool(ServerLink& link, const u32* record)> answer;
    u32  piece = 0;                                     // not 0: all that is sent leaves in pieces of so many bytes
};

class Server {
public:
    explicit Server(ServerOptions options = {});
    ~Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    HostAddress Address() const;
    u16 Port() const;                                   // 0: the port was not free

    void Do(const std::function<void()>& what);         // on the server's thread, while the caller waits
    void ForEachLink(const std::function<void(ServerLink& link)>& visit);   // inside Do

private:
    struct State;
    const std::unique_ptr<State> m_state;
};

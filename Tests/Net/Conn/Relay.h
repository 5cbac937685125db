#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <future>
#include <list>
#include <mutex>
#include <thread>

// A proxy between a client and the practice servers. It can hold back data or cut the connections.
class Relay {
public:
    enum Connections : u32 { AUTH = 0x1, GAME = 0x2, FILES = 0x4, ALL = AUTH | GAME | FILES };

    Relay();
    ~Relay();
    u16  Port() const { return m_port; }
    void ConnectTo(u16 port);                       // before that, no data is passed on

    void Hold(u32 types);                           // stops passing on their data, but keeps them open
    void Cut(u32 types);                            // closes all connections of these types and refuses new ones
    void CutAfter(u32 bytes);                       // cuts all connections after this many bytes in both directions
    void Restore();                                 // undoes all of these
    bool IsCut();

private:
    struct Connection {
        int client, server = -1;                    // sockets
        u32 type = 0;                               // 0 until the client has sent its first message
    };
    void Do(std::function<void()> action);          // runs on the relay's thread while the caller waits
    void Run();
    void Listen();
    void CutNow(u32 types);
    bool PassOn(Connection& connection, bool toServer);     // returns false if the connection has ended
    bool IsHeld(const Connection& connection) const {
        return !m_target || m_heldTypes & (connection.type ? connection.type : u32(ALL));
    }
    static void Close(const Connection& connection);

    u16 m_port = 0, m_target = 0;                   // of the relay and of the servers
    int m_listener = -1, m_wake;
    u32 m_heldTypes = 0, m_cutTypes = 0;
    u32 m_bytesUntilCut = ~0u;
    bool m_isStopping = false;
    std::list<Connection> m_connections;
    std::mutex m_lock;
    std::packaged_task<void()> m_task;
    std::thread m_thread;
};

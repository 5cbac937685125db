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
    void ConnectTo(u16 port);                       // until then, no data is passed on

    void Hold(u32 lines);                           // stops passing on data, without closing connections
    void Cut(u32 lines);                            // closes these connections and refuses new ones; 0 only refuses
    void CutAfter(u32 bytes);                       // cuts all connections after this many bytes in both directions
    void Restore();
    bool IsCut();

private:
    struct Line {
        int client, server = -1;
        u32 kind = 0;                               // known after the client's first message
    };
    void Do(std::function<void()> what);            // runs on the relay's thread while the caller waits
    void Run();
    void Listen();
    void CutNow(u32 lines);
    bool PassOn(Line& line, bool toServer);         // false: the connection has ended
    bool IsHeld(const Line& line) const { return !m_target || m_held & (line.kind ? line.kind : u32(ALL)); }
    static void End(const Line& line);

    u16 m_port = 0, m_target = 0;
    int m_listener = -1, m_wake;
    u32 m_held = 0, m_cut = 0;
    u32 m_bytesLeft = ~0u;                          // until all connections are cut
    bool m_isOver = false;
    std::list<Line> m_lines;
    std::mutex m_lock;
    std::packaged_task<void()> m_task;
    std::thread m_thread;
};

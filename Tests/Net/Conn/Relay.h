#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <future>
#include <list>
#include <mutex>
#include <thread>

// Stands between a client and the practice servers. It can hold back what passes, or cut the lines.
class Relay {
public:
    enum Connections : u32 { AUTH = 0x1, GAME = 0x2, FILES = 0x4, ALL = AUTH | GAME | FILES };

    Relay();
    ~Relay();
    u16  Port() const { return m_port; }
    void ConnectTo(u16 port);                       // nothing passes before

    void Hold(u32 lines);                           // nobody is told that nothing passes any more
    void Cut(u32 lines);                            // they end, and no others come about; without any it refuses them
    void CutAfter(u32 bytes);                       // all, when so many have passed from now on, in both directions
    void Restore();
    bool IsCut();

private:
    struct Line {
        int client, server = -1;
        u32 kind = 0;                               // known when the client has said the first word
    };
    void Do(std::function<void()> what);            // on the relay's thread, while the caller waits
    void Run();
    void Listen();
    void CutNow(u32 lines);
    bool PassOn(Line& line, bool toServer);         // false: the line ends
    bool IsHeld(const Line& line) const { return !m_target || m_held & (line.kind ? line.kind : u32(ALL)); }
    static void End(const Line& line);

    u16 m_port = 0, m_target = 0;
    int m_listener = -1, m_wake;
    u32 m_held = 0, m_cut = 0;
    u32 m_bytesLeft = ~0u;                          // until all is cut
    bool m_isOver = false;
    std::list<Line> m_lines;
    std::mutex m_lock;
    std::packaged_task<void()> m_task;
    std::thread m_thread;
};

#pragma once
#include "Base/rtl/Log.h"
#include "Practice/ServerLink.h"
#include "Tests/Net/Conn/NetStage.h"

#include <string>

// Sits before the client's screens, with the practice servers on the other end: reads what is drawn, clicks on texts
// and types.
class Player {
public:
    // otherPort: of a server of the test's own
    explicit Player(u16 otherPort = 0, ServerOptions server = {}, EvtScreenSize window = {1024, 768},
                    bool isFresh = false);
    ~Player();                                      // no form lacked a line for what has been shown

    // From the login screen until the game view stands. The meadow is a combat instance, the town an outpost.
    void EntersWorld(u32 map = SERVER_MEADOW);
    void Travels(u32 map);                          // until the new view stands
    template <typename... T>                        // a message of the game server; it has been handled afterwards
    void Hears(u32 code, const T&... values) {
        AtGameServer([&](ServerLink& link) { link.Send(code, values...); });
    }
    void AtGameServer(const std::function<void(ServerLink& link)>& what);
    bool Until(const std::function<bool()>& test);  // which runs inside the context; see NetStage
    bool StandsInWorld();                           // waits for it
    bool HasSent(const std::string& text);          // a line of the servers' log has it

    bool Sees(const std::string& text);             // waits for it, as the two above
    Vec2 Finds(const std::string& text);            // the middle of the last one that is drawn with it
    void Clicks(const std::string& text, u32 times = 1);    // there; 2: a double click
    void Drags(Vec2 from, Vec2 to);
    void Types(std::u16string_view text);
    void Presses(u32 key);
    void TypesLogin(std::u16string_view account);
    void LogsIn(const char16_t* account = u"ann@practice");       // as far as the screen of characters
    void Plays(const std::string& character);       // from there until he stands in the world
    void Picture(const std::string& name);          // "pictures/NAME.png" in the build folder, two seconds later
    u32  Screen();                                  // UiScreenKind
    std::string Reads(const char16_t* coded);       // inside the context

    NetStage net;

private:
    void ArrivesAt(u32 map);

    LogReader* m_log = LogReaderCreate(false);
};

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
    void EnterWorld(u32 map = SERVER_MEADOW);
    void TravelTo(u32 map);                         // until the new view stands
    template <typename... T>                        // a message of the game server; it has been handled afterwards
    void Receive(u32 code, const T&... values) {
        RunOnServer([&](ServerLink& link) { link.Send(code, values...); });
    }
    void RunOnServer(const std::function<void(ServerLink& link)>& what);
    bool WaitUntil(const std::function<bool()>& test);  // which runs inside the context; see NetStage
    bool WaitForWorld();                                // waits for it
    bool WaitForLog(const std::string& text);           // a line of the servers' log has it

    bool WaitForText(const std::string& text);      // waits for it, as the two above
    Vec2 FindText(const std::string& text);         // the middle of the last one that is drawn with it
    void Click(const std::string& text, u32 times = 1);     // there; 2: a double click
    void Drag(Vec2 from, Vec2 to);
    void Type(std::u16string_view text);
    void PressKey(u32 key);
    void TypeLogin(std::u16string_view account);
    void LogIn(const char16_t* account = u"ann@practice");        // as far as the screen of characters
    void PlayCharacter(const std::string& character);    // from there until he stands in the world
    void SaveScreenshot(const std::string& name);        // "pictures/NAME.png" in the build folder, two seconds later
    u32  GetScreen();                                    // UiScreenKind
    std::string DecodeText(const char16_t* coded);       // inside the context

    NetStage net;

private:
    void ArrivesAt(u32 map);

    LogReader* m_log = LogReaderCreate(false);
};

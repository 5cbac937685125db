#pragma once
#include "Tests/Net/Conn/NetStage.h"

#include <string>

// Sits before the client's screens, with the practice servers on the other end: reads what is drawn, clicks on texts
// and types.
class Player {
public:
    explicit Player(u16 otherPort = 0);              // of a server of the test's own

    bool Sees(const std::string& text);             // within ten seconds
    void Clicks(const std::string& text);           // the last one that is drawn with it
    void Types(std::u16string_view text);
    void Presses(u32 key);
    void LogsIn(const char16_t* account = u"ann@practice");       // as far as the screen of characters
    void Picture(const std::string& name);          // "pictures/NAME.png" in the build folder, two seconds later
    u32  Screen();                                  // UiScreenKind
    std::string Reads(const char16_t* coded);       // inside the context

    NetStage net;
};

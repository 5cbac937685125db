#pragma once
#include "Base/rtl/Log.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerLink.h"
#include "Tests/Net/Conn/NetStage.h"
#include "Ui/Game/GmView.h"

#include <source_location>
#include <string>
#include <vector>

// Controls the client like a player, with the practice servers: reads what is drawn, clicks on labels, and types.
// Create one in the test, or derive the fixture from it:
//     class PartyWindowTest : public testing::Test, protected Player { ...
// Positions on the screen are measured from its lower-left corner.
class Player {
public:
    // The default keys that open the options, and the question whether to log out.
    static constexpr u32 OPTIONS_KEY = EvtKeyF1 + 10, LOG_OUT_KEY = EvtKeyF12;

    // `otherPort`: port of a server that the test provides; `isFresh`: the content archive is empty at first
    explicit Player(u16 otherPort = 0, ServerOptions server = {}, EvtScreenSize window = {1024, 768},
                    bool isFresh = false);
    ~Player();                                      // checks that no form was missing, and no control from its form

    // From the login screen to the game view. The meadow is a combat instance, the town an outpost.
    void EnterWorld(u32 map = SERVER_MEADOW);
    void TravelTo(u32 map);                         // returns when the new view is open
    template <typename... T>                        // sends a message of the game server and waits until it was handled
    void Receive(u32 code, const T&... values) {
        RunOnServer([&](ServerLink& link) { link.Send(code, values...); });
    }
    void RunOnServer(const std::function<void(ServerLink& link)>& action);  // the game server
    void RunOnAuthServer(const std::function<void(ServerLink& link)>& action);
    template <typename F>                           // returns the result of a function that runs inside the context
    auto Query(F&& function) {
        decltype(function()) result = {};
        net.Do([&] { result = function(); });
        return result;
    }
    void AdvanceTime(u32 ms, u32 frameMs = 100);    // of the client; runs as many frames as needed

    // These functions return false if the condition isn't met in time.
    bool WaitUntil(const std::function<bool()>& condition); // checks the condition inside the context; see NetStage
    bool WaitForWorld();                                    // until the player's character is in the world
    bool WaitForLog(const std::string& text);               // until the servers' log contains the text
    bool WaitForText(const std::string& text);              // until the text is drawn

    Vec2 FindText(const std::string& text);                 // the centre of the last drawn text that contains it
    // Clicks on the text; 2 times: a double click. If the text isn't found, the test's report names the caller's line.
    void Click(const std::string& text, u32 times = 1,
               std::source_location caller = std::source_location::current());
    void Drag(Vec2 from, Vec2 to, u32 button = EvtButtonLeft);
    void Type(std::u16string_view text);
    void PressKey(u32 key);
    void TypeLogin(std::u16string_view account);            // with a password, followed by Enter
    void LogIn(const char16_t* account = u"ann@practice");  // to the character selection
    void SelectCharacter(const std::string& character);     // in the character selection
    void PlayCharacter(const std::string& character);       // from the character selection to the world
    void ClickThroughCreation();                            // from its first page to the one for the character's name
    void SaveScreenshot(const std::string& name);           // to "build/pictures/TEST-NAME.png", after two seconds
    u32  GetScreen();                                       // returns a UiScreenKind
    std::string DecodeText(const char16_t* encoded);        // call it inside the context

    void OpenWindow(u32 window, FrameArg param = {});       // GM_WINDOW_...
    // Returns a window, or the frame in it to which these child ids lead. Returns 0 if it doesn't exist.
    HFrame FindFrame(u32 window, const std::vector<u32>& childIds = {});
    HFrame GetChild(u32 id);                                // of the game view: GM_CHILD_...
    FrameGeometry GetGeometry(HFrame frame);
    Vec2 GetCentre(HFrame frame);                           // on the screen

    // These functions check what the client has requested from the game server, as far as it is still in the servers'
    // log. `fields` is how the request's fields begin there.
    bool WaitUntilSent(u32 code, const std::string& fields = "");
    u32 CountSent(u32 code, const std::string& fields = "");
    // Removes the requests from the log. Returns their fields, such as "10, 1, 12; 10, 1, 3".
    std::string TakeSent(u32 code);
    // Removes all requests to the game and auth servers from the log. Returns them with their names, such as "drop item
    // 12, 125; cancel", or with their codes if they have no name. Leaves out the serial numbers, and what the client
    // sends without being asked to, such as changed preferences.
    std::string TakeAllSent();

    NetStage net;                                           // the client's window, the servers and their log

private:
    void WaitForMap(u32 map);
    void WaitForRequests();

    LogReader* m_log = LogReaderCreate(false);
};

/*
 * Turns the steps of a test into input for the client's window, and waits for their results. Texts
 * are looked up in the record of what is drawn and clicked at their centre, and time passes only
 * as the stage advances it. State of the client is read through Query, and what the client has
 * sent is read from the servers' log. Before that log is counted or emptied, a marker request
 * makes sure that the earlier ones have arrived. Checks that fail inside a method are reported,
 * but end only that method.
 */
#include "Tests/Ui/Player.h"
#include "Base/Platform/MainServices.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Text/Text.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/ItMsg.h"
#include "Practice/ContentArchive.h"
#include "Practice/ServerText.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/WaitForThreads.h"
#include "Ui/UiApi.h"
#include "Ui/UiGame.h"

#include <algorithm>
#include <filesystem>
#include <sstream>

// Adds the walls of the maps. Without them, the server would let characters run through houses.
static ServerOptions AddMaps(ServerOptions options) {
    // The archive is looked for beside the test program, so the working directory doesn't matter.
    std::u16string content =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat").u16string();
    // The path is passed on with backslashes: "/a/b" becomes "\a\b".
    std::ranges::replace(content, u'/', u'\\');
    options.maps = ContentReadMaps(content.c_str());
    return options;
}

Player::Player(u16 otherPort, ServerOptions server, EvtScreenSize window, bool isFresh)
    : net({.server = AddMaps(std::move(server)), .otherPort = otherPort, .hasScreens = true, .isFresh = isFresh,
           .width = window.width, .height = window.height}) {
    // The root of the user interface is created on the client's side, once the stage exists.
    net.Do(UiCreateRoot);
}

Player::~Player() {
    // Goes through the log at the end of each test that has a player. A text without a form or a
    // line then fails that test, even if it checks something else.
    LogLevel level;
    while (const char16_t* text = LogReaderNext(m_log, &level))
        for (const char16_t* error : {u"There is no form", u"has no line for"})
            EXPECT_EQ(std::u16string_view(text).find(error), std::u16string::npos) << StrToUtf8(text);
    LogReaderDestroy(m_log);
}

void Player::EnterWorld(u32 map) {
    LogIn();
    // Takes the character that is already selected. It begins in the meadow, so any other map
    // needs a journey from there.
    Click("\"Play\"");
    WaitForMap(SERVER_MEADOW);
    if (map != SERVER_MEADOW)
        TravelTo(map);
}

void Player::TravelTo(u32 map) {
    net.Do([=] { NotifyWindows(UI_MSG_TRAVEL_MAP, UiLocation{map}); });
    WaitForMap(map);
}

void Player::WaitForMap(u32 map) {
    // The map's number alone is not enough: the view and the player's own agent must exist as well
    // before a test can use them.
    ASSERT_TRUE(WaitUntil([=] {
        return GmViewGetFrame() && MsCliGetMapId() == map && AgExists(SERVER_PLAYER_AGENT);
    })) << net.Log();
    ASSERT_TRUE(WaitUntil([] {                      // the view is laid out when it is first drawn
        const HFrame compass = FrameGetChild(GmViewGetFrame(), GM_CHILD_COMPASS);
        return compass && FrameIsVisible(compass) && FrameGetGeometry(compass).size.width > 0;
    }));
    net.Do(FrameEndAnimations);                     // of the load screen
    net.Window().Run();
}

// Calls the function for each connection to a server of this kind.
static void RunOnServers(Server& server, ServerKind kind, const std::function<void(ServerLink& link)>& action) {
    // The links are visited inside the server's Do, so the action must not call it again or wait
    // for the client.
    server.Do([&] {
        server.ForEachLink([&](ServerLink& link) {
            if (link.Kind() == kind)
                action(link);
        });
    });
}

// Only a millisecond passes, so that effects of the messages are still in progress when the test continues.
void Player::RunOnServer(const std::function<void(ServerLink& link)>& action) {
    RunOnServers(net.server, ServerKind::Game, action);
    net.Window().Run(1);
}

void Player::RunOnAuthServer(const std::function<void(ServerLink& link)>& action) {
    RunOnServers(net.server, ServerKind::Auth, action);
}

void Player::AdvanceTime(u32 ms, u32 frameMs) {
    // Rounds up to whole frames: 100 ms in frames of 30 ms take four steps, or 120 ms. A frame
    // length of 0 would never end.
    for (u32 passed = 0; passed < ms; passed += frameMs)
        net.AdvanceTime(frameMs);
}

bool Player::WaitUntil(const std::function<bool()>& condition) {
    // The condition runs through Query, so it may read the state of the client directly.
    return net.WaitUntil([&] { return Query(condition); });
}

bool Player::WaitForLog(const std::string& text) {
    return net.WaitUntil([&] { return net.Log().find(text) != std::string::npos; });
}

bool Player::WaitForText(const std::string& text) {
    net.Window().Run();                             // what the test has just done isn't drawn yet
    return net.WaitUntil([&] { return IsDrawn(text); });
}

// Returns the centres of all drawn texts that contain the text.
static std::vector<Vec2> FindDrawnTexts(const std::string& text) {
    std::vector<Vec2> centres;
    for (const std::string& line : GetDrawnLines()) {
        // A line begins with the four edges of the text. A line where they can't be read is
        // skipped. The edges 10, 20, 50 and 40 give the centre 30, 30.
        f32 left, bottom, right, top;
        if (line.find(text) != line.npos && std::istringstream(line) >> left >> bottom >> right >> top)
            centres.push_back({(left + right) / 2, (bottom + top) / 2});
    }
    return centres;
}

Vec2 Player::FindText(const std::string& text) {
    EXPECT_TRUE(WaitForText(text)) << text << " is not in\n" << GetDrawing();
    // The last match was drawn last, so it lies in front of the others. Without a match, the
    // failure has been recorded above and the test continues with the origin.
    const std::vector<Vec2> centres = FindDrawnTexts(text);
    return centres.empty() ? Vec2{0, 0} : centres.back();
}

// Waits before the click, as players do: controls ignore clicks right after they have appeared under the pointer, and
// questions ignore answers that nobody can have read yet. In the meantime, the text can move, for example when a string
// above it has been loaded.
void Player::Click(const std::string& text, u32 times, std::source_location caller) {
    // Makes a failure below name the line of the test that asked for the click.
    const testing::ScopedTrace trace(caller.file_name(), int(caller.line()), "Click");
    constexpr u32 readingMs = 500;
    Vec2 position = FindText(text);
    net.AdvanceTime(readingMs);
    // Looks again after the wait and takes the match nearest to the first position, so that it
    // stays with the same text if there are several. If the text has gone, the first position is
    // used.
    const std::vector<Vec2> centres = FindDrawnTexts(text);
    if (!centres.empty())
        position = *std::ranges::min_element(centres, {}, [=](Vec2 centre) { return Vec2LengthSq(centre - position); });
    net.Window().Click(position.x, position.y, times);
}

void Player::Drag(Vec2 from, Vec2 to, u32 button) {
    Stage& window = net.Window();
    window.Move(from.x, from.y);
    window.Run();
    window.Press(button);
    // With the button down, the pointer goes to the start, the middle and the end, and the window
    // runs after each step, so that it sees a movement and not just a jump. From 100, 100 to 40,
    // 140, the middle is 70, 120.
    for (const f32 fraction : {0.f, 0.5f, 1.f}) {
        const Vec2 position = from + (to - from) * fraction;
        window.Move(position.x, position.y);
        window.Run();
    }
    window.Release(button);
    window.Run();
}

void Player::Type(std::u16string_view text) {
    for (char16_t c : text) {                       // edit boxes ignore the key itself, so it can always be the same
        net.Window().KeyDown(EvtKeyA);
        net.Window().Type(c);
        net.Window().KeyUp(EvtKeyA);
    }
    net.Window().Run();
}

void Player::PressKey(u32 key) {
    constexpr u32 readingMs = 700;
    // These keys can answer a question, which ignores answers that come too soon. Other keys need
    // no wait.
    if (key == EvtKeyEnter || key == EvtKeyEscape)
        net.AdvanceTime(readingMs);
    net.Window().Key(key);
    net.Window().Run();
}

void Player::SaveScreenshot(const std::string& name) { StageSaveScreenshot(net.Window(), name); }

u32 Player::GetScreen() { return Query(UiApiGetScreenKind); }

std::string Player::DecodeText(const char16_t* encoded) {
    // The question mark means that no result has arrived yet. It is also what the caller gets if
    // none arrives within 5000 ticks.
    std::string text = "?";
    TextDecodeAsync(
        encoded, [](void* out, const char16_t* decoded) { *static_cast<std::string*>(out) = StrToUtf8(decoded); },
        &text);
    for (u32 i = 0; i < 5000 && text == "?"; ++i) {
        WaitForThreads();
        TextTick(1);
    }
    return text;
}

void Player::OpenWindow(u32 window, FrameArg param) {
    net.Do([=] { GmViewOpenWindow(window, param); });
    net.Window().Run();                             // lays it out
}

HFrame Player::FindFrame(u32 window, const std::vector<u32>& childIds) {
    return Query([&] {
        HFrame frame = GmViewGetWindow(window);
        // Follows the ids down from the window. A missing frame gives 0, which is passed on
        // through the remaining steps; without ids, the result is the window itself.
        for (u32 id : childIds)
            frame = frame ? FrameGetChild(frame, id) : 0;
        return frame;
    });
}

HFrame Player::GetChild(u32 id) {
    return Query([=] { return FrameGetChild(GmViewGetFrame(), id); });
}

FrameGeometry Player::GetGeometry(HFrame frame) {
    return Query([=] { return FrameGetGeometry(frame); });
}

Vec2 Player::GetCentre(HFrame frame) {
    return Query([=] {
        const FrameSize size = FrameGetGeometry(frame).size;
        // Maps the middle of the frame to the coordinates of the root, which are those that clicks
        // use.
        return FrameMapPoint(frame, {size.width / 2, size.height / 2}, 0);
    });
}

// Returns how the servers' log describes a request, up to the given fields.
static std::string FormatRequest(u32 code, const std::string& fields = "") {
    return ServerDescribe("game", '<', code, ServerNameMessage("game", '<', code), fields);
}

// Waits until all requests so far are in the log: they arrive before this one, which the practice servers ignore.
void Player::WaitForRequests() {
    net.Do([] { ItMsgSend136(0); });
    // Also removes the marker from the log, so that the next call can't find it and has to wait
    // for its own.
    EXPECT_TRUE(net.WaitUntil([&] { return !net.TakeLog(FormatRequest(ItMsgSend136.MsgCode)).empty(); })) << net.Log();
}

bool Player::WaitUntilSent(u32 code, const std::string& fields) { return WaitForLog(FormatRequest(code, fields)); }

u32 Player::CountSent(u32 code, const std::string& fields) {
    // Without this, a request still under way would be missing from the count. Unlike TakeSent,
    // the count leaves the log as it is.
    WaitForRequests();
    const std::string log = net.Log(), request = FormatRequest(code, fields);
    u32 count = 0;
    for (size_t position = 0; (position = log.find(request, position)) != log.npos; ++position)
        ++count;
    return count;
}

std::string Player::TakeSent(u32 code) {
    WaitForRequests();
    const std::string request = FormatRequest(code);
    std::string allFields;
    for (const std::string& line : net.TakeLog(request)) {
        const std::string fields = line.substr(request.size());
        // Two requests, one with the fields "1, 2" and one without any, give "1, 2; -". An empty
        // result therefore means that nothing was sent.
        allFields += (allFields.empty() ? "" : "; ") + (fields.empty() ? "-" : fields);
    }
    return allFields;
}

std::string Player::TakeAllSent() {
    // The client sends these on its own, so including them would make the result depend on the
    // time that has passed.
    constexpr u32 automaticGame[] = {REQUEST_REPORT_FRAME_TIME, REQUEST_REPORT_SILENCE, REQUEST_QUEST_TEXTS,
                                     REQUEST_STORE_PREFERENCES};
    constexpr u32 automaticAuth[] = {AuthHeartbeat.MsgCode, AuthOnlineStatus.MsgCode, AuthPreferencesChunk.MsgCode,
                                     AuthPreferencesSize.MsgCode};
    static constexpr u32 withoutSerialNumber[] = {AuthLogout.MsgCode, AuthLicence.MsgCode};
    // Each marker needs its connection: at the login screen, for example, there may be no game
    // server to send it to.
    if (Query(GcGetGameConnection))
        WaitForRequests();
    if (Query(GcGetAuthConnection)) {
        net.Do([] { AuthHeartbeat(0); });           // arrives after all requests so far
        const std::string heartbeat = ServerDescribe("auth", '<', AuthHeartbeat.MsgCode, "heartbeat", "0");
        EXPECT_TRUE(net.WaitUntil([&] { return !net.TakeLog(heartbeat).empty(); })) << net.Log();
    }

    // Turns a line of the log into "; name fields", or into nothing if the code is ignored. A
    // message without a name is shown by its number.
    const auto describe = [](const std::string& line, std::span<const u32> ignoredCodes, bool hasSerialNumber) {
        // In "game <12", the server's name takes the first four characters and the number begins
        // at position 6.
        constexpr size_t serverLength = 4, codeStart = 6;                       // see ServerDescribe
        const std::string server = line.substr(0, serverLength);
        const u32 code = u32(std::stoul(line.substr(codeStart)));
        if (std::ranges::count(ignoredCodes, code))
            return std::string();
        const std::string name = ServerNameMessage(server.c_str(), '<', code);
        std::string fields = line.substr(ServerDescribe(server.c_str(), '<', code, name, "").size());
        // Most messages to this server begin with a serial number, which tests can't know. It is
        // cut off with its comma: "17, 5, 2" becomes "5, 2", and "17" alone becomes empty.
        if (hasSerialNumber && !std::ranges::count(withoutSerialNumber, code)) {
            const size_t comma = fields.find(", ");
            fields = comma == fields.npos ? "" : fields.substr(comma + 2);
        }
        return "; " + (name.empty() ? std::to_string(code) : name) + (fields.empty() ? "" : " ") + fields;
    };
    std::string all;
    for (const std::string& line : net.TakeLog("game <"))
        all += describe(line, automaticGame, false);
    for (const std::string& line : net.TakeLog("auth <"))
        all += describe(line, automaticAuth, true);
    // Removes the separator in front of the first entry. All game requests come before the others,
    // so the result doesn't show the order between the two servers.
    return all.empty() ? all : all.substr(2);
}

void Player::TypeLogin(std::u16string_view account) {
    ASSERT_TRUE(WaitForText("\"Account\""));
    // Relies on the account field having the focus and being empty or selected, as typing adds to
    // what is there.
    Type(account);
    PressKey(EvtKeyTab);
    Type(u"secret77");
    PressKey(EvtKeyEnter);
}

bool Player::WaitForWorld() {
    return WaitUntil([] { return GmViewGetFrame() && AgExists(SERVER_PLAYER_AGENT); });
}

void Player::SelectCharacter(const std::string& character) {
    const std::string name = '"' + character + '"';
    // Looks before each key press, so a character that is already shown needs none. Eight steps
    // are the limit, after which the check below reports the missing name.
    for (u32 i = 0; i < 8 && !IsDrawn(name); ++i) {     // the arrow keys select another card
        PressKey(EvtKeyRight);
        net.AdvanceTime(300);
    }
    ASSERT_TRUE(WaitForText(name));
}

void Player::PlayCharacter(const std::string& character) {
    SelectCharacter(character);
    Click("\"Play\"");
    ASSERT_TRUE(WaitForWorld()) << GetDrawing();
    net.Do(FrameEndAnimations);
    net.Window().Run();
    // Checks that the client really plays the chosen character, and not the one of a neighbouring
    // card.
    net.Do([&] { EXPECT_EQ(StrToUtf8(MsCliGetCharacterName()), character); });
}

// Double-clicks, like many players. Each double click must only lead to the next page.
void Player::ClickThroughCreation() {
    for (const char* title :
         {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"}) {
        // If the second click also counted on the new page, a page would be skipped and its title
        // would never be found.
        Click("\"Next\"", 2);
        ASSERT_TRUE(WaitForText(title)) << GetDrawing();
    }
}

void Player::LogIn(const char16_t* account) {
    TypeLogin(account);
    // Any other screen will do, so this also serves accounts that don't reach the characters
    // directly.
    ASSERT_TRUE(net.WaitUntil([&] { return GetScreen() != UI_SCREEN_LOGIN; }));
    AdvanceTime(1000);                               // until the screens have faded
}

/*
 * Plays the client through a relay whose lines to the servers can be held, cut and restored, and
 * checks that the player gets back into the world by doing what the screens offer. Reaches brings
 * him to a chosen moment, the test breaks the line, and GoesOn answers one screen at a time until
 * IsPlaying holds. The screens he meets are collected in m_way, where tests look for messages.
 * Other tests change an option, a setting or a character around the break and look for it
 * afterwards.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Tests/Net/Conn/Relay.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/UiApi.h"
#include "Ui/UiDistrictCounts.h"

// The line to the servers breaks, wherever the player is. He is told, and is in the game again once it is back.

namespace {

// How far the player has come when the line breaks. LogsIn means that the login has been typed,
// not that it has succeeded.
enum class Moment { LogsIn, Characters, Loads, Plays };
struct Break {
    const char* name;
    Moment moment;
    u32 lines;
    u32 heldMs;                                     // 0: it is cut
    const char* told;                               // at last when he wants to go on
};

class BrokenLine : protected Relay, protected Player {
protected:
    // Relay comes first among the bases, so its port is known when Player is constructed. The
    // other end is connected in the body, since net belongs to Player and doesn't exist earlier.
    BrokenLine() : Player(Relay::Port()) { ConnectTo(net.server.Port()); }

    // Rounds up to whole steps of 100 ms: 250 takes three. Zero does nothing, which the test of
    // the cut lines relies on.
    void Pass(u32 ms) {
        for (u32 passed = 0; passed < ms; passed += 100)
            net.AdvanceTime(100);
    }
    bool IsPlaying() {
        bool isPlaying = false;
        net.Do([&] { isPlaying = GmViewGetFrame() && MsCliHasConnection() && AgExists(SERVER_PLAYER_AGENT); });
        return isPlaying;
    }

    void Reaches(Moment moment) {
        if (moment == Moment::Plays)
            return EnterWorld();
        if (moment == Moment::LogsIn)
            return GoesOn();
        LogIn();
        if (moment == Moment::Loads) {
            Click("\"Play\"");
            ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_LOADING; }));
        }
    }

    // Does what the screen offers, as soon as it offers anything.
    void GoesOn() {
        constexpr u32 countdownMs = 4000;           // before a question can be answered
        const auto offers = [](const char* text) { return IsDrawn("\"" + std::string(text) + "\""); };
        // A Yes or OK ends the wait even while Connecting or Loading is drawn too; otherwise a
        // question over such a screen would hold him up until the wait gives up.
        net.WaitUntil([&] {
            return IsPlaying() || (!offers("Connecting") && !offers("Loading")) || offers("Yes") || offers("OK");
        });
        Pass(countdownMs);
        m_way += "\nscreen " + std::to_string(GetScreen()) + "\n" + GetDrawing();
        if (IsPlaying())
            return;
        // A question may stand over the login or the characters, so the screen itself is looked at
        // last.
        if (offers("Please log in again")) {
            Type(u"secret77");
            PressKey(EvtKeyEnter);
        } else if (offers("Yes")) {
            Click("\"Yes\"");
        } else if (offers("OK")) {
            Click("\"OK\"");
        } else if (GetScreen() == UI_SCREEN_LOGIN) {
            // Waits for a reaction afterwards, because the next GoesOn might otherwise find
            // neither Connecting nor a message, stop waiting at once and type the login again.
            TypeLogin(u"ann@practice");
            // The system may take longer to refuse a connection than the stage's clock runs.
            net.WaitUntil([&] { return offers("Connecting") || offers("OK") || GetScreen() != UI_SCREEN_LOGIN; });
        } else if (GetScreen() == UI_SCREEN_CHARACTERS) {
            Click("\"Play\"");
        }
    }
    bool GetsBack() {
        constexpr u32 steps = 10;
        // Asks before each step, so a player who is in the world already touches nothing. Ten
        // steps bound the test if the screens go round in circles.
        for (u32 step = 0; step < steps && !IsPlaying(); ++step)
            GoesOn();
        return IsPlaying();
    }

    // Grows with each GoesOn and isn't emptied, so a message is still found after he has closed
    // it.
    std::string m_way;                              // what he saw
};

class BrokenAt : public testing::TestWithParam<Break>, protected BrokenLine {};
class BrokenLogin : public testing::Test, protected BrokenLine {};
class BrokenAfter : public testing::TestWithParam<u32>, protected BrokenLine {};

TEST_P(BrokenAt, IsToldAndGetsBack) {
    const Break& c = GetParam();
    Reaches(c.moment);
    c.heldMs ? Hold(c.lines) : Cut(c.lines);
    // For a cut, heldMs is 0 and no time passes here; it passes in the two tries below, at least
    // 4000 ms in each.
    Pass(c.heldMs);
    if (!c.heldMs)                                  // he tries while it is still broken
        for (u32 tries = 0; tries < 2; ++tries)
            GoesOn();
    Restore();
    EXPECT_TRUE(GetsBack()) << m_way;
    EXPECT_NE(m_way.find(c.told), m_way.npos) << m_way;
}

// Hellos, keys, accounts, characters, maps: whatever has been said half.
TEST_P(BrokenAfter, GetsBack) {
    CutAfter(GetParam());
    for (u32 step = 0; step < 10 && !IsCut() && !IsPlaying(); ++step)
        GoesOn();
    // If he plays before the limit is reached, nothing has been broken and the parameter is too
    // high for this test.
    EXPECT_TRUE(IsCut()) << "all has been said before";
    GoesOn();
    Restore();
    EXPECT_TRUE(GetsBack()) << m_way;
}

TEST_F(BrokenLogin, LosesNoOption) {
    LogIn();
    Cut(Relay::AUTH);
    net.Do([] { PrSetFlag(PrFlagInvertMouse, true); });
    Pass(4000);
    Restore();
    ASSERT_TRUE(GetsBack()) << m_way;
    ASSERT_NE(m_way.find("Please log in again"), m_way.npos) << m_way;
    PressKey(EvtKeyF1 + 11);
    Click("\"Yes\"");
    LogIn();
    net.Do([] { EXPECT_TRUE(PrGetFlag(PrFlagInvertMouse)); });
}

// The list of districts logs in by itself.
TEST_F(BrokenLogin, LosesNoOptionWhereNobodyIsAsked) {
    EnterWorld();
    Cut(Relay::AUTH);
    static constexpr DistrictCountsKey one = {SERVER_TOWN, 0}, other = {SERVER_TOWN, 2};
    net.Do([] { PrSetFlag(PrFlagInvertMouse, true); });
    Pass(4000);
    net.ClearLog();
    net.Do([] { DistrictCountsRequest(one); });     // too early
    // The line stays cut until a login event has come, so the request above meets the broken line.
    net.WaitForEvent(GcEventLogin);
    Restore();
    net.Do([] { DistrictCountsRequest(one), DistrictCountsRequest(other); });
    ASSERT_TRUE(WaitUntil([] { return DistrictCountsAreFresh(one) && DistrictCountsAreFresh(other); }));
    Pass(1000);
    PressKey(EvtKeyF1 + 11);
    Click("\"Yes\"");
    LogIn();
    net.Do([] { EXPECT_TRUE(PrGetFlag(PrFlagInvertMouse)); });
}

TEST_F(BrokenLogin, LosesNoCharacterThatIsBeingMade) {
    LogIn(u"new@practice");
    for (const char* title : {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"}) {
        Click("\"Next\"", 2);
        ASSERT_TRUE(WaitForText(title)) << GetDrawing();
    }
    Cut(Relay::AUTH);
    Pass(1000);
    Restore();
    Type(u"Nell Harrow");
    PressKey(EvtKeyEnter);
    ASSERT_TRUE(WaitForText("Please log in again")) << GetDrawing();
    // Nothing but the password is entered again: the name and the looks have to survive the login.
    Type(u"secret77");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitUntil([&] { return UiApiGetScreenKind() == UI_SCREEN_GAME; }))
        << GetScreen() << GetDrawing() << net.Log();
}

// Nobody tells the client whether what it said last has arrived.
TEST_F(BrokenLogin, LosesNoSettingOfTheCharacter) {
    const auto showsSet = [] { return PrGetFlag(PrFlagWeaponSet3Shown) != 0; };
    EnterWorld();
    // Both values, because one of them may be what the flag has already; the second turn is a
    // change in any case.
    for (const bool shown : {false, true}) {
        // Held first, so that the client sends the setting and it gets stuck; the cut then loses
        // it without the client having been told.
        Hold(Relay::GAME);
        net.Do([=] { PrSetFlag(PrFlagWeaponSet3Shown, shown); });
        Pass(4000);                                 // it is sent by now
        Cut(Relay::GAME);
        Pass(1000);
        Restore();
        ASSERT_TRUE(GetsBack()) << m_way;
        net.Do([&] { EXPECT_EQ(showsSet(), shown); });
        Pass(4000);
        PressKey(EvtKeyF1 + 11);
        Click("\"Change character\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
        Pass(1000);                                 // the screens fade
        // Enters with the character anew, since the check above could be met by what the client
        // itself remembers.
        PlayCharacter("Ada Practice");
        net.Do([&] { EXPECT_EQ(showsSet(), shown) << "that is what the server has"; });
    }
}

constexpr u32 SHORT = 1000, LONG = 10'000;
const char* const LOST = "The connection to the game was lost";
const char* const NO_SERVER = "There is no connection to the server";
const Break BREAKS[] = {
    {"LoginCut", Moment::LogsIn, Relay::ALL, 0, NO_SERVER},
    {"LoginHeldShort", Moment::LogsIn, Relay::ALL, SHORT, ""},
    {"LoginHeldLong", Moment::LogsIn, Relay::ALL, LONG, ""},
    {"CharactersCutFromAuth", Moment::Characters, Relay::AUTH, 0, NO_SERVER},
    {"CharactersCut", Moment::Characters, Relay::ALL, 0, NO_SERVER},
    {"CharactersHeldLong", Moment::Characters, Relay::ALL, LONG, ""},
    {"LoadingCutFromAuth", Moment::Loads, Relay::AUTH, 0, ""},
    {"LoadingCutFromGame", Moment::Loads, Relay::GAME, 0, LOST},
    {"LoadingCut", Moment::Loads, Relay::ALL, 0, LOST},
    {"LoadingHeldShort", Moment::Loads, Relay::ALL, SHORT, ""},
    {"LoadingHeldLong", Moment::Loads, Relay::GAME, LONG, ""},
    {"GameCutFromAuth", Moment::Plays, Relay::AUTH, 0, ""},
    {"GameCutFromGame", Moment::Plays, Relay::GAME, 0, LOST},
    {"GameCut", Moment::Plays, Relay::ALL, 0, LOST},
    {"GameHeldShort", Moment::Plays, Relay::ALL, SHORT, ""},
    {"GameHeldLong", Moment::Plays, Relay::GAME, LONG, ""},
};
// The names in BREAKS become parts of the test names, so they have to be unique and consist of
// letters and digits.
INSTANTIATE_TEST_SUITE_P(, BrokenAt, testing::ValuesIn(BREAKS), [](const auto& info) { return info.param.name; });
INSTANTIATE_TEST_SUITE_P(, BrokenAfter, testing::Values(2, 50, 200, 400, 600, 1000, 1500, 2500, 4000));

}  // namespace

#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Tests/Net/Conn/Relay.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/UiApi.h"
#include "Ui/UiDistrictCounts.h"

// Tests for lost connections. At any moment, the player is notified, and can return to the game once the connection is
// restored.

namespace {

enum class Moment { LoggingIn, SelectingCharacter, Loading, Playing };
struct Interruption {
    const char* name;
    Moment moment;
    u32 connections;                                // a mask of Relay::Connections
    u32 holdMs;                                     // how long their data is held back; 0: the connections are cut
    const char* expectedText;                       // shown before the player is back in the game
};

// A player whose connections to the servers can be interrupted.
class RelayedPlayer : protected Relay, protected Player {
protected:
    RelayedPlayer() : Player(Relay::Port()) { ConnectTo(net.server.Port()); }

    bool IsPlaying() {
        return Query([] { return GmViewGetFrame() && MsCliHasConnection() && AgExists(SERVER_PLAYER_AGENT); });
    }

    void GoTo(Moment moment) {
        if (moment == Moment::Playing)
            return EnterWorld();
        if (moment == Moment::LoggingIn)
            return TakeNextStep();
        LogIn();
        if (moment == Moment::Loading) {
            Click("\"Play\"");
            ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_LOADING; }));
        }
    }

    // Does what the screen offers, once it offers anything.
    void TakeNextStep() {
        constexpr u32 countdownMs = 4000;           // before a question can be answered
        const auto isOffered = [](const char* text) { return IsDrawn("\"" + std::string(text) + "\""); };
        net.WaitUntil([&] {
            const bool isWaiting = isOffered("Connecting") || isOffered("Loading");
            return IsPlaying() || !isWaiting || isOffered("Yes") || isOffered("OK");
        });
        AdvanceTime(countdownMs);
        m_history += "\nscreen " + std::to_string(GetScreen()) + "\n" + GetDrawing();
        if (IsPlaying())
            return;
        if (isOffered("Please log in again")) {
            Type(u"secret77");
            PressKey(EvtKeyEnter);
        } else if (isOffered("Yes")) {
            Click("\"Yes\"");
        } else if (isOffered("OK")) {
            Click("\"OK\"");
        } else if (GetScreen() == UI_SCREEN_LOGIN) {
            TypeLogin(u"ann@practice");
            // The system may take longer to refuse a connection than the stage's clock runs.
            net.WaitUntil([&] { return isOffered("Connecting") || isOffered("OK") || GetScreen() != UI_SCREEN_LOGIN; });
        } else if (GetScreen() == UI_SCREEN_CHARACTERS) {
            Click("\"Play\"");
        }
    }
    bool ReturnToGame() {
        constexpr u32 maxSteps = 10;
        for (u32 step = 0; step < maxSteps && !IsPlaying(); ++step)
            TakeNextStep();
        return IsPlaying();
    }

    std::string m_history;                          // the screens that the player has seen
};

class ConnectionInterrupted : public testing::TestWithParam<Interruption>, protected RelayedPlayer {};
class ConnectionLost : public testing::Test, protected RelayedPlayer {};
class ConnectionCutMidStream : public testing::TestWithParam<u32>, protected RelayedPlayer {};

TEST_P(ConnectionInterrupted, PlayerIsNotifiedAndReturnsToGame) {
    const Interruption& c = GetParam();
    GoTo(c.moment);
    if (c.holdMs) {
        Hold(c.connections);
        AdvanceTime(c.holdMs);
    } else {
        Cut(c.connections);
        for (u32 tries = 0; tries < 2; ++tries)     // while the connection is still cut
            TakeNextStep();
    }
    Restore();
    EXPECT_TRUE(ReturnToGame()) << m_history;
    EXPECT_NE(m_history.find(c.expectedText), m_history.npos) << m_history;
}

// The connection can be cut in the middle of any message about keys, accounts, characters or maps.
TEST_P(ConnectionCutMidStream, PlayerReturnsToGame) {
    CutAfter(GetParam());
    for (u32 step = 0; step < 10 && !IsCut() && !IsPlaying(); ++step)
        TakeNextStep();
    EXPECT_TRUE(IsCut()) << "the player was in the game before the connection was cut";
    TakeNextStep();
    Restore();
    EXPECT_TRUE(ReturnToGame()) << m_history;
}

TEST_F(ConnectionLost, KeepsChangedOptions) {
    LogIn();
    Cut(Relay::AUTH);
    net.Do([] { PrSetFlag(PrFlagInvertMouse, true); });
    AdvanceTime(4000);
    Restore();
    ASSERT_TRUE(ReturnToGame()) << m_history;
    ASSERT_NE(m_history.find("Please log in again"), m_history.npos) << m_history;
    PressKey(LOG_OUT_KEY);
    Click("\"Yes\"");
    LogIn();
    net.Do([] { EXPECT_TRUE(PrGetFlag(PrFlagInvertMouse)); });
}

// The list of districts logs in again without asking for a password.
TEST_F(ConnectionLost, KeepsChangedOptionsWithAutomaticLogin) {
    EnterWorld();
    Cut(Relay::AUTH);
    static constexpr DistrictCountsKey first = {SERVER_TOWN, 0}, second = {SERVER_TOWN, 2};
    net.Do([] { PrSetFlag(PrFlagInvertMouse, true); });
    AdvanceTime(4000);
    net.ClearLog();
    net.Do([] { DistrictCountsRequest(first); });   // fails, because the connection is still cut
    net.WaitForEvent(GcEventLogin);
    Restore();
    net.Do([] { DistrictCountsRequest(first), DistrictCountsRequest(second); });
    ASSERT_TRUE(WaitUntil([] { return DistrictCountsAreFresh(first) && DistrictCountsAreFresh(second); }));
    AdvanceTime(1000);
    PressKey(LOG_OUT_KEY);
    Click("\"Yes\"");
    LogIn();
    net.Do([] { EXPECT_TRUE(PrGetFlag(PrFlagInvertMouse)); });
}

TEST_F(ConnectionLost, KeepsUnfinishedNewCharacter) {
    LogIn(u"new@practice");
    ClickThroughCreation();
    Cut(Relay::AUTH);
    AdvanceTime(1000);
    Restore();
    Type(u"Nell Harrow");
    PressKey(EvtKeyEnter);
    ASSERT_TRUE(WaitForText("Please log in again")) << GetDrawing();
    Type(u"secret77");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitUntil([&] { return UiApiGetScreenKind() == UI_SCREEN_GAME; }))
        << GetScreen() << GetDrawing() << net.Log();
}

// When the connection is lost, the client can't know whether its last data has arrived.
TEST_F(ConnectionLost, KeepsCharacterSettings) {
    const auto isSetShown = [] { return PrGetFlag(PrFlagWeaponSet3Shown) != 0; };
    EnterWorld();
    for (const bool isShown : {false, true}) {
        Hold(Relay::GAME);
        net.Do([=] { PrSetFlag(PrFlagWeaponSet3Shown, isShown); });
        AdvanceTime(4000);                          // the setting is sent by then
        Cut(Relay::GAME);
        AdvanceTime(1000);
        Restore();
        ASSERT_TRUE(ReturnToGame()) << m_history;
        net.Do([&] { EXPECT_EQ(isSetShown(), isShown); });
        AdvanceTime(4000);
        PressKey(LOG_OUT_KEY);
        Click("\"Change character\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
        AdvanceTime(1000);                          // until the screens have faded
        PlayCharacter("Ada Practice");
        net.Do([&] { EXPECT_EQ(isSetShown(), isShown) << "the server has stored another setting"; });
    }
}

constexpr u32 SHORT_MS = 1000, LONG_MS = 10'000;
const char* const LOST_TEXT = "The connection to the game was lost";
const char* const NO_SERVER_TEXT = "There is no connection to the server";
const Interruption INTERRUPTIONS[] = {
    {"LoginCut", Moment::LoggingIn, Relay::ALL, 0, NO_SERVER_TEXT},
    {"LoginHeldShort", Moment::LoggingIn, Relay::ALL, SHORT_MS, ""},
    {"LoginHeldLong", Moment::LoggingIn, Relay::ALL, LONG_MS, ""},
    {"CharactersCutFromAuth", Moment::SelectingCharacter, Relay::AUTH, 0, NO_SERVER_TEXT},
    {"CharactersCut", Moment::SelectingCharacter, Relay::ALL, 0, NO_SERVER_TEXT},
    {"CharactersHeldLong", Moment::SelectingCharacter, Relay::ALL, LONG_MS, ""},
    {"LoadingCutFromAuth", Moment::Loading, Relay::AUTH, 0, ""},
    {"LoadingCutFromGame", Moment::Loading, Relay::GAME, 0, LOST_TEXT},
    {"LoadingCut", Moment::Loading, Relay::ALL, 0, LOST_TEXT},
    {"LoadingHeldShort", Moment::Loading, Relay::ALL, SHORT_MS, ""},
    {"LoadingHeldLong", Moment::Loading, Relay::GAME, LONG_MS, ""},
    {"GameCutFromAuth", Moment::Playing, Relay::AUTH, 0, ""},
    {"GameCutFromGame", Moment::Playing, Relay::GAME, 0, LOST_TEXT},
    {"GameCut", Moment::Playing, Relay::ALL, 0, LOST_TEXT},
    {"GameHeldShort", Moment::Playing, Relay::ALL, SHORT_MS, ""},
    {"GameHeldLong", Moment::Playing, Relay::GAME, LONG_MS, ""},
};
INSTANTIATE_TEST_SUITE_P(, ConnectionInterrupted, testing::ValuesIn(INTERRUPTIONS),
                         [](const auto& info) { return info.param.name; });
INSTANTIATE_TEST_SUITE_P(, ConnectionCutMidStream, testing::Values(2, 50, 200, 400, 600, 1000, 1500, 2500, 4000));

}  // namespace

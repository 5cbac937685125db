#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Frame/FrContent.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/UiApi.h"

// Whose settings are in force, and with whom they are kept.

namespace {

class OwnSettings : public InWorld {
protected:
    void ReturnsToCharacters() {
        Presses(EvtKeyF1 + 11);
        Clicks("\"Change character\"");
        ASSERT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Drawn();
    }
    void LogsOut() {
        net.Do([] { PrSetString(PrStringEmail, u""); });    // the next one types his own
        Clicks("\"Log out\"");
        ASSERT_TRUE(Sees("\"Account\""));
    }
    // The first is "1", the second "2" and so on.
    std::string WeaponSets() {
        return Ask([] {
            std::string shown;
            for (u32 set = 0; set < 4; ++set)
                if (PrGetFlag(PrFlagWeaponSet1Shown + set))
                    shown += char('1' + set);
            return shown;
        });
    }
};

TEST_F(OwnSettings, EachCharacterHasHisOwn) {
    constexpr u32 minions = 92;
    const auto minionsAreMoved = [] { return !PrIsWindowPlacementDefault(minions); };
    LogsIn(u"crowd@practice");
    Plays("Ada Practice");
    net.Do([] {
        PrSetFlag(PrFlagWeaponSet3Shown, false);
        PrSetFlag(PrFlagLevelGained, true);
        PrSetWindowPlacement(minions, {PrPlacementShown | PrPlacementLeft | PrPlacementTop, 10, 200, 110, 20});
    });
    ReturnsToCharacters();
    Plays("Ysolde Marsh");                          // who has never played
    EXPECT_EQ(WeaponSets(), "1234");
    EXPECT_FALSE(Ask([] { return PrGetFlag(PrFlagLevelGained); }));
    EXPECT_FALSE(Ask(minionsAreMoved));
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown, false); });
    ReturnsToCharacters();
    Plays("Ada Practice");
    EXPECT_EQ(WeaponSets(), "124");
    EXPECT_TRUE(Ask([] { return PrGetFlag(PrFlagLevelGained); }));
    EXPECT_TRUE(Ask(minionsAreMoved));
    ReturnsToCharacters();
    Plays("Ysolde Marsh");
    EXPECT_EQ(WeaponSets(), "234");
}

TEST_F(OwnSettings, ANewCharacterBeginsWithOneWeaponSetAndTakesNoneFromAnother) {
    LogsIn();
    Plays("Ada Practice");
    ReturnsToCharacters();
    Clicks("\"Create\"");
    Clicks("\"Next\"");
    for (const char* title : {"where to begin", "What kind", "\"Ada Practice\""}) {
        ASSERT_TRUE(Sees(title));
        if (*title != '"')
            Clicks("\"Back\"");
    }
    Plays("Ada Practice");
    EXPECT_EQ(WeaponSets(), "1234");

    ReturnsToCharacters();
    Clicks("\"Create\"");
    for (const char* title :
         {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"}) {
        Clicks("\"Next\"");
        ASSERT_TRUE(Sees(title));
    }
    Types(u"Wren Ashby");
    Presses(EvtKeyEnter);
    ASSERT_TRUE(StandsInWorld()) << Drawn();
    net.Do(FrameEndAnimations);
    net.Window().Run();
    EXPECT_EQ(WeaponSets(), "1");
    for (const char* name : {"Ada Practice", "Wren Ashby"}) {
        ReturnsToCharacters();
        Plays(name);
        EXPECT_EQ(WeaponSets(), *name == 'A' ? "1234" : "1");
    }
}

// The options can be opened at any time.
TEST_F(OwnSettings, WhatIsChosenBeforeTheLicenceIsAcceptedIsAddedToTheAccounts) {
    for (const u32 flag : {PrFlagInvertMouse, PrFlagKeepOnEscape}) {
        TypesLogin(u"licence@practice");
        ASSERT_TRUE(Sees("\"Accept\""));
        net.Do([=] { PrSetFlag(flag, true); });
        Pass(4000);                                 // it is stored by now
        Clicks("\"Accept\"");
        ASSERT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
        EXPECT_TRUE(Ask([] { return PrGetFlag(PrFlagInvertMouse); })) << "that was chosen first";
        Pass(1000);
        LogsOut();
        LogsIn(u"ann@practice");
        EXPECT_FALSE(Ask([=] { return PrGetFlag(flag); }));
        LogsOut();
    }
}

TEST_F(OwnSettings, WhatIsChosenBeforeTheLicenceIsDeclinedIsKept) {
    TypesLogin(u"licence@practice");
    ASSERT_TRUE(Sees("\"Decline\""));
    net.Do([] { PrSetFlag(PrFlagInvertMouse, true); });
    Clicks("\"Decline\"");
    ASSERT_TRUE(Sees("\"Account\""));
    Types(u"secret77");
    Presses(EvtKeyEnter);
    ASSERT_TRUE(Sees("\"Accept\""));
    EXPECT_TRUE(Ask([] { return PrGetFlag(PrFlagInvertMouse); }));
}

// Another one is known by his address.
TEST_F(OwnSettings, WhatIsChosenBeforeTheLoginIsForWhoLogsInThen) {
    const auto replaces = [&](const std::string& address) {
        if (address.empty())
            return;
        Clicks('"' + address + '"');
        net.Window().KeyDown(EvtKeyControl);
        net.Window().Key(EvtKeyA);
        net.Window().KeyUp(EvtKeyControl);
    };
    enum : u32 { OFF, NORMAL, HIGH };
    const struct { std::string remembered, refused, account; u32 filter, kept; } cases[] = {
        {"", "", "licence@practice", HIGH, HIGH},
        {"", "fail@practice", "ann@practice", HIGH, NORMAL},
        {"bea@practice", "", "cid@practice", HIGH, NORMAL},
        {"dan@practice", "", "dan@practice", HIGH, HIGH},
        {"", "", "licence@practice", OFF, OFF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.account);
        LogsIn(u"eve@practice");
        EXPECT_EQ(Ask(PrGetChatFilterLevel), u32(NORMAL)) << "whoever was there before";
        net.Do([&] { PrSetString(PrStringEmail, StrFromUtf8(c.remembered.c_str()).c_str()); });
        Clicks("\"Log out\"");
        ASSERT_TRUE(Sees("\"Account\""));
        net.Do([&] {
            PrSetChatFilterLevel(c.filter);
            PrSetFlag(PrFlagInvertMouse, true);
            for (const bool keeps : {true, false})  // he thinks better of it
                PrSetFlag(PrFlagKeepOnEscape, keeps);
        });
        replaces(c.remembered);
        if (!c.refused.empty()) {
            TypesLogin(StrFromUtf8(c.refused.c_str()));
            Clicks("\"OK\"");
            replaces(c.refused);
        }
        TypesLogin(StrFromUtf8(c.account.c_str()));
        if (c.account.starts_with("licence"))
            Clicks("\"Accept\"");
        ASSERT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Drawn();
        EXPECT_EQ(Ask(PrGetChatFilterLevel), c.kept);
        EXPECT_EQ(Ask([] { return PrGetFlag(PrFlagInvertMouse) != 0; }), c.kept != NORMAL);
        EXPECT_EQ(Ask([] { return PrGetFlag(PrFlagKeepOnEscape) != 0; }), c.filter == OFF) << "as his account has it";
        net.Do([] { PrSetFlag(PrFlagKeepOnEscape, true); });
        Pass(1000);                                 // the screens fade
        LogsOut();
    }
}

}  // namespace

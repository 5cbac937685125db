/*
 * Changes accounts and characters within one running client, and checks which preferences are in
 * force after each change. The fixture provides the ways back to the character screen and to the
 * login, and a short summary of the weapon sets. The tests change preferences directly, leave,
 * come back as the same or another player, and compare.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Frame/FrContent.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/UiApi.h"

// Whose settings are in force, and with whom they are kept.

namespace {

class OwnSettings : public WorldTest {
protected:
    // Must be called in the world, where the key opens the menu. A failed ASSERT leaves only this
    // method, so the test itself continues.
    void ReturnsToCharacters() {
        PressKey(EvtKeyF1 + 11);
        Click("\"Change character\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
    }
    void LogsOut() {
        net.Do([] { PrSetString(PrStringEmail, u""); });    // the next one types his own
        Click("\"Log out\"");
        ASSERT_TRUE(WaitForText("\"Account\""));
    }
    // The first is "1", the second "2" and so on.
    std::string WeaponSets() {
        // Relies on the four flags following each other. With the third set hidden, the result is
        // "124".
        return Query([] {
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
    LogIn(u"crowd@practice");
    PlayCharacter("Ada Practice");
    net.Do([] {
        PrSetFlag(PrFlagWeaponSet3Shown, false);
        PrSetFlag(PrFlagLevelGained, true);
        PrSetWindowPlacement(minions, {PrPlacementShown | PrPlacementLeft | PrPlacementTop, 10, 200, 110, 20});
    });
    ReturnsToCharacters();
    PlayCharacter("Ysolde Marsh");                  // who has never played
    // All four sets are shown although the other character has just hidden one, so nothing was
    // carried over.
    EXPECT_EQ(WeaponSets(), "1234");
    EXPECT_FALSE(Query([] { return PrGetFlag(PrFlagLevelGained); }));
    EXPECT_FALSE(Query(minionsAreMoved));
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown, false); });
    ReturnsToCharacters();
    PlayCharacter("Ada Practice");
    // The set that the second character has hidden must not be missing here: only this character's
    // own change counts.
    EXPECT_EQ(WeaponSets(), "124");
    EXPECT_TRUE(Query([] { return PrGetFlag(PrFlagLevelGained); }));
    EXPECT_TRUE(Query(minionsAreMoved));
    ReturnsToCharacters();
    PlayCharacter("Ysolde Marsh");
    EXPECT_EQ(WeaponSets(), "234");
}

TEST_F(OwnSettings, ANewCharacterBeginsWithOneWeaponSetAndTakesNoneFromAnother) {
    LogIn();
    PlayCharacter("Ada Practice");
    ReturnsToCharacters();
    Click("\"Create\"");
    Click("\"Next\"");
    // Goes back through the pages of the creation until the character's card is shown again. Only
    // that title begins with a quote, and there the loop must not click "Back". Giving up the
    // creation must leave the existing character's sets alone.
    for (const char* title : {"where to begin", "What kind", "\"Ada Practice\""}) {
        ASSERT_TRUE(WaitForText(title));
        if (*title != '"')
            Click("\"Back\"");
    }
    PlayCharacter("Ada Practice");
    EXPECT_EQ(WeaponSets(), "1234");

    ReturnsToCharacters();
    Click("\"Create\"");
    for (const char* title :
         {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"}) {
        Click("\"Next\"");
        ASSERT_TRUE(WaitForText(title));
    }
    Type(u"Wren Ashby");
    PressKey(EvtKeyEnter);
    ASSERT_TRUE(WaitForWorld()) << GetDrawing();
    net.Do(FrameEndAnimations);
    net.Window().Run();
    EXPECT_EQ(WeaponSets(), "1");
    // Both characters are played once more, so each must have kept its own sets after the other
    // was created.
    for (const char* name : {"Ada Practice", "Wren Ashby"}) {
        ReturnsToCharacters();
        PlayCharacter(name);
        EXPECT_EQ(WeaponSets(), *name == 'A' ? "1234" : "1");
    }
}

// The options can be opened at any time.
TEST_F(OwnSettings, WhatIsChosenBeforeTheLicenceIsAcceptedIsAddedToTheAccounts) {
    // The second round uses another flag, while the first one must still be set: the account keeps
    // what it had and gains what is new.
    for (const u32 flag : {PrFlagInvertMouse, PrFlagKeepOnEscape}) {
        TypeLogin(u"licence@practice");
        ASSERT_TRUE(WaitForText("\"Accept\""));
        net.Do([=] { PrSetFlag(flag, true); });
        AdvanceTime(4000);                          // it is stored by now
        Click("\"Accept\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
        EXPECT_TRUE(Query([] { return PrGetFlag(PrFlagInvertMouse); })) << "that was chosen first";
        AdvanceTime(1000);
        LogsOut();
        // Another account must not get the flag that was chosen for the first one.
        LogIn(u"ann@practice");
        EXPECT_FALSE(Query([=] { return PrGetFlag(flag); }));
        LogsOut();
    }
}

TEST_F(OwnSettings, WhatIsChosenBeforeTheLicenceIsDeclinedIsKept) {
    TypeLogin(u"licence@practice");
    ASSERT_TRUE(WaitForText("\"Decline\""));
    net.Do([] { PrSetFlag(PrFlagInvertMouse, true); });
    Click("\"Decline\"");
    ASSERT_TRUE(WaitForText("\"Account\""));
    // Only the password is typed, as the account is still filled in after declining.
    Type(u"secret77");
    PressKey(EvtKeyEnter);
    ASSERT_TRUE(WaitForText("\"Accept\""));
    EXPECT_TRUE(Query([] { return PrGetFlag(PrFlagInvertMouse); }));
}

// Another one is known by his address.
TEST_F(OwnSettings, WhatIsChosenBeforeTheLoginIsForWhoLogsInThen) {
    // Selects the whole address in the account field, so that the next typing replaces it. Without
    // an address, the field is empty and nothing needs to be done.
    const auto replaces = [&](const std::string& address) {
        if (address.empty())
            return;
        Click('"' + address + '"');
        net.Window().KeyDown(EvtKeyControl);
        net.Window().Key(EvtKeyA);
        net.Window().KeyUp(EvtKeyControl);
    };
    enum : u32 { OFF, NORMAL, HIGH };
    // What is chosen at the login screen goes to the account that logs in, unless another address
    // was remembered or refused before. So "dan" keeps HIGH, as his own address was remembered,
    // while "cid" has NORMAL because "bea" was.
    const struct { std::string remembered, refused, account; u32 filter, kept; } cases[] = {
        {"", "", "licence@practice", HIGH, HIGH},
        {"", "fail@practice", "ann@practice", HIGH, NORMAL},
        {"bea@practice", "", "cid@practice", HIGH, NORMAL},
        {"dan@practice", "", "dan@practice", HIGH, HIGH},
        {"", "", "licence@practice", OFF, OFF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.account);
        LogIn(u"eve@practice");
        EXPECT_EQ(Query(PrGetChatFilterLevel), u32(NORMAL)) << "whoever was there before";
        net.Do([&] { PrSetString(PrStringEmail, StrFromUtf8(c.remembered.c_str()).c_str()); });
        Click("\"Log out\"");
        ASSERT_TRUE(WaitForText("\"Account\""));
        net.Do([&] {
            PrSetChatFilterLevel(c.filter);
            PrSetFlag(PrFlagInvertMouse, true);
            // Ends with the value it began with, so it must not count as a choice and must not
            // replace what the account has stored.
            for (const bool keeps : {true, false})  // he thinks better of it
                PrSetFlag(PrFlagKeepOnEscape, keeps);
        });
        replaces(c.remembered);
        if (!c.refused.empty()) {
            TypeLogin(StrFromUtf8(c.refused.c_str()));
            Click("\"OK\"");
            replaces(c.refused);
        }
        TypeLogin(StrFromUtf8(c.account.c_str()));
        if (c.account.starts_with("licence"))
            Click("\"Accept\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
        EXPECT_EQ(Query(PrGetChatFilterLevel), c.kept);
        // NORMAL stands for choices that were not taken over, so the other flag must then be unset
        // too.
        EXPECT_EQ(Query([] { return PrGetFlag(PrFlagInvertMouse) != 0; }), c.kept != NORMAL);
        // Only the last case has OFF. Its account is the one from the first case, for which the
        // flag was set at the end of that round.
        EXPECT_EQ(Query([] { return PrGetFlag(PrFlagKeepOnEscape) != 0; }), c.filter == OFF) << "as his account has it";
        net.Do([] { PrSetFlag(PrFlagKeepOnEscape, true); });
        AdvanceTime(1000);                          // the screens fade
        LogsOut();
    }
}

}  // namespace

/*
 * Drives the client's screens through the Player helper and checks which preference values are
 * read back after a logout, a change of character, a licence screen or a slow map load.
 * Preferences are set inside net.Do and read with Query, while clicks, key presses and AdvanceTime
 * move the client between screens and let stores come due. Order counts within a test, since later
 * steps expect values that earlier steps left with an account or character.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Frame/FrContent.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Player.h"
#include "Ui/UiApi.h"

#include <atomic>

// Tests which settings are used for which account and character, and where they are stored.

namespace {

class Settings : public testing::Test, protected Player {
protected:
    // A failed ASSERT_TRUE leaves only this helper, so the calling test still goes on to its next
    // step.
    void ReturnToCharacters() {
        PressKey(LOG_OUT_KEY);
        Click("\"Change character\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
    }
    void LogOut() {
        net.Do([] { PrSetString(PrStringEmail, u""); });    // clears the account field for the next login
        Click("\"Log out\"");
        ASSERT_TRUE(WaitForText("\"Account\""));
    }
    // Returns the numbers of the weapon sets that are shown, such as "124".
    std::string GetShownWeaponSets() {
        return Query([] {
            std::string numbers;
            // Needs the four flags to have consecutive values. With the flags of sets 0, 1 and 3
            // on, the digits '1', '2' and '4' are added, giving "124".
            for (u32 set = 0; set < 4; ++set)
                if (PrGetFlag(PrFlagWeaponSet1Shown + set))
                    numbers += char('1' + set);
            return numbers;
        });
    }
};

TEST_F(Settings, AreSeparateForEachCharacter) {
    constexpr u32 minionWindow = 92;
    const auto isMinionWindowMoved = [] { return !PrIsWindowPlacementDefault(minionWindow); };
    LogIn(u"crowd@practice");
    PlayCharacter("Ada Practice");
    net.Do([] {
        PrSetFlag(PrFlagWeaponSet3Shown, false);
        PrSetFlag(PrFlagLevelGained, true);
        PrSetWindowPlacement(minionWindow, {PrPlacementShown | PrPlacementLeft | PrPlacementTop, 10, 200, 110, 20});
    });
    ReturnToCharacters();
    PlayCharacter("Ysolde Marsh");                  // a character that has never been played
    EXPECT_EQ(GetShownWeaponSets(), "1234");
    EXPECT_FALSE(Query([] { return PrGetFlag(PrFlagLevelGained); }));
    EXPECT_FALSE(Query(isMinionWindowMoved));
    // Hides a different set than for Ada, so a mix-up shows in either direction: Ada must still
    // read "124" and Ysolde "234".
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown, false); });
    ReturnToCharacters();
    PlayCharacter("Ada Practice");
    EXPECT_EQ(GetShownWeaponSets(), "124");
    EXPECT_TRUE(Query([] { return PrGetFlag(PrFlagLevelGained); }));
    EXPECT_TRUE(Query(isMinionWindowMoved));
    ReturnToCharacters();
    PlayCharacter("Ysolde Marsh");
    EXPECT_EQ(GetShownWeaponSets(), "234");
}

TEST_F(Settings, NewCharacterStartsWithOneWeaponSet) {
    LogIn();
    PlayCharacter("Ada Practice");
    ReturnToCharacters();
    Click("\"Create\"");
    Click("\"Next\"");
    // Walks back out of character creation without finishing it. The first two titles are creation
    // pages and need "Back"; the third begins with a quote because it is Ada's entry in the list,
    // where the walk ends. Ada must then still have all four sets.
    for (const char* title : {"where to begin", "What kind", "\"Ada Practice\""}) {
        ASSERT_TRUE(WaitForText(title));
        if (*title != '"')
            Click("\"Back\"");
    }
    PlayCharacter("Ada Practice");
    EXPECT_EQ(GetShownWeaponSets(), "1234");

    ReturnToCharacters();
    Click("\"Create\"");
    ClickThroughCreation();
    Type(u"Wren Ashby");
    PressKey(EvtKeyEnter);
    ASSERT_TRUE(WaitForWorld()) << GetDrawing();
    net.Do(FrameEndAnimations);
    net.Window().Run();
    EXPECT_EQ(GetShownWeaponSets(), "1");
    // Enters both characters again, so the single set of the new one must come from what was
    // stored, and must not have spread to Ada.
    for (const char* name : {"Ada Practice", "Wren Ashby"}) {
        ReturnToCharacters();
        PlayCharacter(name);
        EXPECT_EQ(GetShownWeaponSets(), *name == 'A' ? "1234" : "1");
    }
}

// A change of any type is stored, even if nothing else changes.
TEST_F(Settings, EachTypeIsStoredForTheAccount) {
    static constexpr u32 visibleWindow = 8, keyToRemove = 3, keyToChange = 7;
    // PrSetKeyMap takes the whole map, so the current one is copied and a single entry replaced. A
    // code of 0 leaves that entry without a key.
    const auto setKey = [](u32 key, u32 code) {
        std::vector<u32> keys(PrGetKeyMap(), PrGetKeyMap() + PrKeyCount);
        keys[key] = code;
        PrSetKeyMap(PrKeyCount, keys.data());
    };
    // isChanged is a plain function pointer, so its lambdas cannot capture; that works because the
    // constants above are static. change is a std::function because the key cases capture setKey.
    const struct { const char* name; std::function<void()> change; bool (*isChanged)(); } types[] = {
        {"flag", [] { PrSetFlag(PrFlagInvertMouse, true); }, [] { return PrGetFlag(PrFlagInvertMouse) != 0; }},
        {"number", [] { PrSetInt(PrIntVote, 3); }, [] { return PrGetInt(PrIntVote) == 3; }},
        {"order of the characters", [] { PrSetString(PrStringSlotOrder, u"\4"); },
         [] { return *PrGetString(PrStringSlotOrder) == 4; }},
        {"hidden part of the screen", [] { PrSetWindowVisible(visibleWindow, false); },
         [] { return !PrIsWindowVisible(visibleWindow); }},
        {"changed key", [&] { setKey(keyToChange, EvtKeyEnd); },
         [] { return PrGetKeyMap()[keyToChange] == EvtKeyEnd; }},
        {"removed key", [&] { setKey(keyToRemove, 0); }, [] { return !PrGetKeyMap()[keyToRemove]; }},
    };
    LogIn();
    // The "removed key" case needs a key here at the start, otherwise its isChanged would be true
    // before the change.
    EXPECT_TRUE(Query([] { return PrGetKeyMap()[keyToRemove] != 0; }));
    // Changes pile up on one account, but earlier ones are already stored, so in each round only
    // the current type differs.
    for (const auto& type : types) {
        EXPECT_FALSE(Query(type.isChanged)) << type.name;
        net.Do(type.change);
        // Drops older messages, so a "preferences size" line from the login cannot satisfy the
        // wait below.
        net.ClearLog();
        AdvanceTime(31'000, 500);                   // positions of windows are stored last
        EXPECT_TRUE(WaitForLog("preferences size")) << type.name << " would be lost in a crash";
        LogOut();
        LogIn();
        EXPECT_TRUE(Query(type.isChanged)) << type.name;
    }
}

// Settings are sent a few seconds after a change, but only the player's character can send them.
TEST(SlowSettings, ChangesWhileMapLoadsAreSentLater) {
    std::atomic<bool> isLoading = false;
    // This test builds its own Player because the callback has to be passed to the constructor.
    // While isLoading is set, the callback claims REQUEST_MAP_LOADED on the game link, which keeps
    // the map load pending.
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      return isLoading && link.Kind() == ServerKind::Game && record[0] == REQUEST_MAP_LOADED;
                  }});
    player.EnterWorld();
    // Set only after EnterWorld, so the first entry into the world is handled as usual.
    isLoading = true;
    player.RunOnServer([](ServerLink& link) { ServerEnterMap(link, SERVER_TOWN); });
    ASSERT_TRUE(player.WaitUntilSent(REQUEST_MAP_LOADED));
    player.net.ClearLog();
    player.net.Do([] { PrSetFlag(PrFlagWeaponSet3Shown, false); });
    player.AdvanceTime(6000);
    isLoading = false;
    // Passes on the request that was held back, which lets the load finish and the overdue
    // settings go out.
    player.RunOnServer([](ServerLink& link) {
        const u32 record[] = {REQUEST_MAP_LOADED, 0};       // handlers also read the first field
        ServerGameHandleMessage(link, record);
    });
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_STORE_PREFERENCES));
}

// The options can be opened at any time, even while the player has to accept a licence.
TEST_F(Settings, OptionsChangedBeforeAcceptingLicenceAreAddedToAccount) {
    // Both rounds use the same licence account, which is asked to accept again. Round two changes
    // PrFlagKeepOnEscape, yet PrFlagInvertMouse from round one must still be set: adding an option
    // must not replace the stored ones.
    for (const u32 flag : {PrFlagInvertMouse, PrFlagKeepOnEscape}) {
        TypeLogin(u"licence@practice");
        ASSERT_TRUE(WaitForText("\"Accept\""));
        net.Do([=] { PrSetFlag(flag, true); });
        AdvanceTime(4000);                          // the option is stored by then
        Click("\"Accept\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
        EXPECT_TRUE(Query([] { return PrGetFlag(PrFlagInvertMouse); })) << "the first change is lost";
        AdvanceTime(1000);
        LogOut();
        // Another account must not pick up the option that was changed on the licence screen.
        LogIn(u"ann@practice");
        EXPECT_FALSE(Query([=] { return PrGetFlag(flag); }));
        LogOut();
    }
}

TEST_F(Settings, OptionsChangedBeforeDecliningLicenceAreKept) {
    TypeLogin(u"licence@practice");
    ASSERT_TRUE(WaitForText("\"Decline\""));
    net.Do([] { PrSetFlag(PrFlagInvertMouse, true); });
    Click("\"Decline\"");
    ASSERT_TRUE(WaitForText("\"Account\""));
    // The account name is not typed again, so this relies on the login form still holding it after
    // the licence was declined.
    Type(u"secret77");
    PressKey(EvtKeyEnter);
    ASSERT_TRUE(WaitForText("\"Accept\""));
    EXPECT_TRUE(Query([] { return PrGetFlag(PrFlagInvertMouse); }));
}

// If another address was remembered or typed before, the options were changed by another player.
TEST_F(Settings, OptionsChangedBeforeLoginApplyOnlyToAccountEnteredFirst) {
    // Clicks the field that shows the address and selects its text with Ctrl+A, so the next typing
    // replaces it. An empty address means there is nothing to select.
    const auto selectAddress = [&](const std::string& address) {
        if (address.empty())
            return;
        Click('"' + address + '"');
        net.Window().KeyDown(EvtKeyControl);
        net.Window().Key(EvtKeyA);
        net.Window().KeyUp(EvtKeyControl);
    };
    enum : u32 { OFF, NORMAL, HIGH };
    // If expectedFilter equals filter, the options set before login go to the account; NORMAL
    // means they were dropped. For example, bea is remembered but cid logs in, so HIGH is dropped
    // and NORMAL is read.
    const struct { std::string remembered, refused, account; u32 filter, expectedFilter; } cases[] = {
        {"", "", "licence@practice", HIGH, HIGH},
        {"", "fail@practice", "ann@practice", HIGH, NORMAL},
        {"bea@practice", "", "cid@practice", HIGH, NORMAL},
        {"dan@practice", "", "dan@practice", HIGH, HIGH},
        {"", "", "licence@practice", OFF, OFF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.account);
        LogIn(u"eve@practice");
        EXPECT_EQ(Query(PrGetChatFilterLevel), u32(NORMAL)) << "settings of the previous player are used";
        net.Do([&] { PrSetString(PrStringEmail, StrFromUtf8(c.remembered.c_str()).c_str()); });
        Click("\"Log out\"");
        ASSERT_TRUE(WaitForText("\"Account\""));
        net.Do([&] {
            PrSetChatFilterLevel(c.filter);
            PrSetFlag(PrFlagInvertMouse, true);
            // Setting and clearing leaves no net change, so this flag must not override what the
            // account has stored.
            for (const bool isSet : {true, false})  // the player changes it back
                PrSetFlag(PrFlagKeepOnEscape, isSet);
        });
        selectAddress(c.remembered);
        if (!c.refused.empty()) {
            TypeLogin(StrFromUtf8(c.refused.c_str()));
            Click("\"OK\"");
            selectAddress(c.refused);
        }
        TypeLogin(StrFromUtf8(c.account.c_str()));
        if (c.account.starts_with("licence"))
            Click("\"Accept\"");
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
        EXPECT_EQ(Query(PrGetChatFilterLevel), c.expectedFilter);
        // The flag follows the filter: true in the cases that expect HIGH or OFF, false for ann
        // and cid, who expect NORMAL.
        EXPECT_EQ(Query([] { return PrGetFlag(PrFlagInvertMouse) != 0; }), c.expectedFilter != NORMAL);
        // True only in the last case. The licence account stored this flag at the end of the first
        // case, and that value must win over the flag cleared before login.
        EXPECT_EQ(Query([] { return PrGetFlag(PrFlagKeepOnEscape) != 0; }), c.filter == OFF)
            << "the account's setting should be used";
        // Gives the account a stored value that the last case, which uses the licence account
        // again, expects to find.
        net.Do([] { PrSetFlag(PrFlagKeepOnEscape, true); });
        AdvanceTime(1000);                          // until the screens have faded
        LogOut();
    }
}

}  // namespace

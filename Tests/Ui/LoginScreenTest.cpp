#include "Base/Platform/Param.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctCliServer.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcRequest.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/UiApi.h"
#include "Ui/UiPage.h"

// Each account name makes the practice servers want something else.
TEST(LoginScreen, LeadsToTheCharactersByEveryRoad) {
    const struct {
        const char16_t* account;
        const char16_t* code;                       // typed when the first click is due
        std::vector<std::string> clicks;
        u32 screen;
        const char* said;                           // by the client, after the login
    } cases[] = {
        {u"ann@practice", u"", {}, UI_SCREEN_CHARACTERS, "online status"},
        {u" ann@practice ", u"", {}, UI_SCREEN_CHARACTERS, "online status"},
        {u"ann", u"", {"\"OK\""}, UI_SCREEN_LOGIN, ""},
        {u"fail@practice", u"", {"\"OK\""}, UI_SCREEN_LOGIN, ""},
        {u"none@practice", u"", {"\"OK\""}, UI_SCREEN_LOGIN, ""},
        {u"code@practice", u"1234", {"\"Log in\""}, UI_SCREEN_CHARACTERS, "online status"},
        {u"code@practice", u"", {"\"Cancel\""}, UI_SCREEN_LOGIN, ""},
        {u"many@practice", u"", {"\"Practice 2\"", "\"Log in\""}, UI_SCREEN_CHARACTERS, "online status"},
        {u"many@practice", u"", {"\"Cancel\""}, UI_SCREEN_LOGIN, ""},
        {u"licence@practice", u"", {"\"Accept\""}, UI_SCREEN_CHARACTERS, "licence"},
        {u"licence@practice", u"", {"\"Decline\""}, UI_SCREEN_LOGIN, "log out"},
        {u"card@practice", u"", {"\"4\"", "\"2\"", "\"Send\""}, UI_SCREEN_CHARACTERS, "card answer"},
        {u"card@practice", u"", {"\"Cancel\""}, UI_SCREEN_LOGIN, "log out"},
        {u"mail@practice", u"", {"\"Continue"}, UI_SCREEN_CHARACTERS, "online status"},
        {u"mail@practice", u"", {"\"Send the e-mail", "\"OK\""}, UI_SCREEN_CHARACTERS, "another mail"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(StrToUtf8(c.account));
        Player player;
        player.TypesLogin(c.account);
        if (*c.code) {
            EXPECT_TRUE(player.Sees("\"Code\""));
            player.Types(c.code);
        }
        for (const std::string& text : c.clicks) {
            EXPECT_TRUE(player.Sees(text));
            for (u32 i = 0; i < 12; ++i)
                player.net.Pass(100);                // the time it takes to see what it is
            player.Clicks(text);
        }
        EXPECT_TRUE(player.net.Until([&] {
            return player.Screen() == c.screen && player.net.Log().find(c.said) != std::string::npos;
        })) << player.Screen() << "\n" << player.net.Log() << Drawn();
        EXPECT_TRUE(c.screen != UI_SCREEN_LOGIN || player.Sees("\"Forgotten password\""));
    }
}

TEST(LoginScreen, AnotherEnterAnswersNothingThatNobodyHasRead) {
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"licence@practice", "\"Accept\""}, {u"many@practice", "\"Practice 2\""}, {u"mail@practice", "\"Next\""}};
    for (const auto& [account, question] : cases) {
        SCOPED_TRACE(question);
        Player player;
        player.TypesLogin(account);
        ASSERT_TRUE(player.Sees(question));
        player.net.Window().Key(EvtKeyEnter);
        for (u32 i = 0; i < 20; ++i)
            player.net.Pass(100);
        EXPECT_EQ(player.Screen(), u32(UI_SCREEN_LOGIN));
        EXPECT_TRUE(Draws(question));
        player.Presses(EvtKeyEnter);
        EXPECT_TRUE(player.Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Drawn();
        player.net.Window().Key(EvtKeyEnter);
        for (u32 i = 0; i < 20; ++i)
            player.net.Pass(100);
        EXPECT_EQ(player.Screen(), u32(UI_SCREEN_CHARACTERS)) << "nobody has chosen who plays";
    }
}

TEST(LoginScreen, AfterANewAddressTheKeyboardIsInTheLogin) {
    Player player;
    player.TypesLogin(u"mail@practice");
    player.Clicks("\"Change the address");
    ASSERT_TRUE(player.Sees("\"New address again\""));
    for (const char16_t* field : {u"ann@practice.org", u"ann@practice.org", u"secret77"}) {
        player.Types(field);
        player.Presses(field[0] == u's' ? EvtKeyEnter : EvtKeyTab);
    }
    ASSERT_TRUE(player.Sees("is now called"));
    player.Clicks("\"OK\"");
    player.Types(u"ann@practice");
    EXPECT_TRUE(player.Sees("\"ann@practice\"")) << Drawn();
}

TEST(LoginScreen, EscapeLeavesTheKeyboardInItsField) {
    Player player;
    ASSERT_TRUE(player.Sees("\"Account\""));
    player.Types(u"ann");
    player.Presses(EvtKeyEscape);
    player.Types(u"@practice");
    EXPECT_TRUE(player.Sees("\"ann@practice\""));
}

TEST(LoginScreen, ADoubleClickOpensOrClosesTheNewsOnce) {
    Player player;
    ASSERT_TRUE(player.Sees("Log in with any address"));
    player.Picture("News");                         // nothing moves any more
    player.Clicks("\"Welcome to the practice world\"", 2);
    EXPECT_TRUE(player.net.Until([] { return !Draws("Log in with any address"); }));
}

TEST(LoginScreen, TheCommandLineCanLogIn) {
    ParamParse(u"-email ann@practice -password secret77");
    Player player;
    EXPECT_TRUE(player.Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Drawn();
    ParamParse(u"");
}

TEST(LoginScreen, AnAccountWithoutARegionIsAskedForItsData) {
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
        constexpr u32 noRegion = ~0u;
        constexpr u8 nobody[16] = {};
        constexpr u64 campaigns = 0x3F, features = 0;
        if (record[0] != AuthLogin.MsgCode)
            return false;
        link.Send(17, record[1], noRegion, 0, &campaigns, &features, nobody, nobody, 0, 0, nullptr, 17, 0);
        link.Send(3, record[1], GcResultOk);
        return true;
    }});
    player.LogsIn();
    EXPECT_TRUE(player.Until([] { return UiApiGetScreenKind() == UI_SCREEN_ACCOUNT; })) << player.Screen();
}

TEST(LoginScreen, ThePortalMayAskForACodeTwice) {
    Player player;
    player.TypesLogin(u"code@practice");
    ASSERT_TRUE(player.Sees("\"Code\""));
    player.Picture("LoginCode");
    player.Types(u"12");
    player.net.Do([] { GcPost(GcEventSecondaryAuth, 0u); });
    player.Types(u"1234");
    player.Clicks("\"Log in\"");
    EXPECT_TRUE(player.Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Drawn();
}

TEST(LoginScreen, AServerThatNeverKnowsTheAccountIsNotAskedForEver) {
    u32 logins = 0;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        constexpr u32 logInAgain = 14;
        const bool isLogin = record[0] == AuthLogin.MsgCode, isEntry = record[0] == AuthEnterMap.MsgCode;
        if (link.Kind() != ServerKind::Auth || !(isEntry || (isLogin && ++logins > 1)))
            return false;
        link.Send(3, record[1], isEntry ? logInAgain : u32(GcResultPortalManyAccounts));
        return true;
    }});
    player.LogsIn();
    player.Clicks("\"Play\"");
    ASSERT_TRUE(player.Sees("\"Password\""));
    player.Types(u"secret77");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.Sees("\"OK\"")) << Drawn();
    EXPECT_EQ(logins, 3u);
}

TEST(LoginScreen, WhoHasToLogInAgainGoesOnFromThere) {
    for (const bool hasManyAccounts : {false, true}) {
        bool isForgotten = true;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
            constexpr u32 logInAgain = 14;
            if (link.Kind() != ServerKind::Auth || record[0] != AuthEnterMap.MsgCode ||
                !std::exchange(isForgotten, false))
                return false;
            link.Send(3, record[1], logInAgain);
            return true;
        }});
        player.TypesLogin(hasManyAccounts ? u"many@practice" : u"ann@practice");
        if (hasManyAccounts) {
            player.Clicks("\"Practice 2\"");
            player.Clicks("\"Log in\"");
        }
        player.Clicks("\"Play\"");
        ASSERT_TRUE(player.Sees("\"Password\""));
        player.Types(u"secret77");
        player.Presses(EvtKeyEnter);
        EXPECT_TRUE(player.Until(GmViewGetFrame)) << hasManyAccounts << player.net.Log() << Drawn();
    }
}

TEST(LoginScreen, AnotherAccountOfTheSameAddressHasOtherSkills) {
    constexpr u32 skill = 100;
    u8 account = 0;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        if (link.Kind() != ServerKind::Auth || record[0] != AuthLogin.MsgCode)
            return false;
        constexpr u64 campaigns = 0x3F, features = 0;
        constexpr u32 region = 0, kind = 0, licence = 17, renamesUsed = 0;
        const u8 id[16] = {account}, nobody[16] = {};
        link.Send(17, record[1], region, 0, &campaigns, &features, id, nobody, kind, 0, nullptr, licence, renamesUsed);
        link.Send(3, record[1], 0);
        return true;
    }});
    for (account = 1; account <= 2; ++account) {
        player.TypesLogin(u"ann@practice");
        player.Clicks("\"Back\"");                  // where the first character would be made
        player.net.Do([] {
            EXPECT_FALSE(AcctCliGetUnlockedSkills().Get(skill));
            AcctCliOnSkillUnlocked(skill, true);
        });
        player.Clicks("\"Log out\"");
    }
}

TEST(LoginScreen, EscapeOrAQuestionBringsTheHiddenInterfaceBack) {
    Player player;
    ASSERT_TRUE(player.Sees("\"Account\""));
    Stage& window = player.net.Window();
    for (const bool isAsked : {false, true}) {
        window.KeyDown(EvtKeyControl);
        window.KeyDown(EvtKeyShift);
        window.Key(EvtKeyA + 'H' - 'A');
        window.KeyUp(EvtKeyShift);
        window.KeyUp(EvtKeyControl);
        window.Run();
        EXPECT_FALSE(Draws("\"Account\""));
        if (isAsked)
            player.net.Do([] { UiAsk(0, 99, TextEncodePlain(u"Really?")); });
        else
            window.Key(EvtKeyEscape);
        EXPECT_TRUE(player.Sees("\"Account\""));
        EXPECT_EQ(Draws("\"Really?\""), isAsked);
    }
}

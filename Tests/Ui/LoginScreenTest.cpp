/*
 * Plays a person at the login screen: a simulated `Player` types, clicks and presses keys, and the
 * tests check which screen, prompt or text follows. Some tests rely on the practice servers alone,
 * whose reaction depends on the account name. Others pass an `answer` callback that sees the
 * requests first: it returns true when it has dealt with a request itself, and false to leave it
 * to the practice server. Its answers repeat `record[1]` of the request, and the result follows
 * the data that belongs to it. Changes to the running client are made inside `net.Do`.
 */
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctCliServer.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcRequest.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/UiApi.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiPage.h"

#include <atomic>

// The callbacks below send it in answer to a request to enter a map, after which the client has to
// ask for the password again.
constexpr u32 LOG_IN_AGAIN = 14;                     // a result of the auth server

// The practice servers react differently to each of these account names.
TEST(LoginScreen, EveryLoginResultLeadsToExpectedScreen) {
    // A text in `clicks` includes the quotes that surround a caption in the drawing. With both
    // quotes it stands for the whole caption, with just the opening one for its beginning, as in
    // "Continue".
    const struct {
        const char16_t* account;
        const char16_t* code;                       // typed before the first click
        std::vector<std::string> clicks;
        u32 screen;
        const char* expectedLog;                    // in the servers' log, after the login
    } cases[] = {
        {u"ann@practice", u"", {}, UI_SCREEN_CHARACTERS, "online status"},
        {u" ann@practice ", u"", {}, UI_SCREEN_CHARACTERS, "online status"},
        {u"ann", u"", {"\"OK\""}, UI_SCREEN_LOGIN, ""},
        {u"fail@practice", u"", {"\"OK\""}, UI_SCREEN_LOGIN, ""},
        {u"none@practice", u"", {"\"OK\""}, UI_SCREEN_LOGIN, ""},
        {u"code@practice", u"", {"\"Cancel\""}, UI_SCREEN_LOGIN, ""},
        // The portal then remembers this machine, and doesn't ask again.
        {u"code@practice", u"1234", {"\"Log in\""}, UI_SCREEN_CHARACTERS, "online status"},
        {u"many@practice", u"", {"\"Practice 2\"", "\"Log in\""}, UI_SCREEN_CHARACTERS, "online status"},
        {u"many@practice", u"", {"\"Cancel\""}, UI_SCREEN_LOGIN, ""},
        {u"licence@practice", u"", {"\"Accept\""}, UI_SCREEN_CHARACTERS, "licence"},
        {u"licence@practice", u"", {"\"Decline\""}, UI_SCREEN_LOGIN, "log out"},
        {u"old@practice", u"", {"\"Accept\""}, UI_SCREEN_CHARACTERS, "licence"},
        {u"card@practice", u"", {"\"0\"", "\"9\"", "\"Send\""}, UI_SCREEN_CHARACTERS, "card answer"},
        {u"card@practice", u"", {"\"Cancel\""}, UI_SCREEN_LOGIN, "log out"},
        {u"mail@practice", u"", {"\"Continue"}, UI_SCREEN_CHARACTERS, "online status"},
        {u"mail@practice", u"", {"\"Send the e-mail", "\"OK\""}, UI_SCREEN_CHARACTERS, "another mail"},
        {u"mail@practice", u"", {"\"Cancel\""}, UI_SCREEN_LOGIN, "log out"},
        {u"mail@practice", u"", {"Change the address", "\"Cancel\""}, UI_SCREEN_LOGIN, "log out"},
    };
    for (const auto& c : cases) {
        // All rows share the same checks, so the account is added to the failure messages to tell
        // them apart.
        SCOPED_TRACE(StrToUtf8(c.account));
        Player player;
        player.TypeLogin(c.account);
        // The first character is 0 if the row has no code. Otherwise the prompt has to be there
        // before typing starts, or the code would go to whatever had the focus before.
        if (*c.code) {
            EXPECT_TRUE(player.WaitForText("\"Code\""));
            player.Type(c.code);
        }
        for (const std::string& text : c.clicks) {
            EXPECT_TRUE(player.WaitForText(text));
            player.AdvanceTime(1200);                // a question that has just appeared can't be answered
            player.Click(text);
        }
        // The screen and the servers' log change independently of each other, so both are polled
        // together. Looking into the log just once, after the screen has changed, could be too
        // early.
        EXPECT_TRUE(player.net.WaitUntil([&] {
            return player.GetScreen() == c.screen && player.net.Log().find(c.expectedLog) != std::string::npos;
        })) << player.GetScreen() << "\n" << player.net.Log() << GetDrawing();
        // A prompt such as the licence also counts as UI_SCREEN_LOGIN, so the screen's kind alone
        // doesn't show that the prompt was closed. Where a row expects the login, its form has to
        // be visible too.
        EXPECT_TRUE(c.screen != UI_SCREEN_LOGIN || player.WaitForText("\"Forgotten password\""));
    }
}

TEST(LoginScreen, LicenceCanBeAcceptedInEveryLanguage) {
    // The same prompt stays open while the language changes twice. It has to be laid out again
    // each time, and Enter must still accept it at the end.
    Player player;
    player.TypeLogin(u"licence@practice");
    ASSERT_TRUE(player.WaitForText("\"Accept\""));
    for (const u32 language : {TextFrench, TextSpanish}) {          // all others use the English file
        player.net.Do([=] { UiLanguageSet(language, UI_LANGUAGE_TEXT); });
        player.AdvanceTime(1200);                    // a question that has just appeared can't be answered
        EXPECT_TRUE(IsDrawn("They come with")) << language;
    }
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
    // Set back so that tests that run later in this process find English texts again.
    player.net.Do([] { UiLanguageSet(TextEnglish, UI_LANGUAGE_TEXT); });
}

TEST(LoginScreen, SecondEnterDoesNotConfirmNewPrompt) {
    // Each account leads to a different kind of prompt: a licence, a choice between accounts and a
    // reminder about an address. The text names something that is drawn while that prompt is open.
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"licence@practice", "\"Accept\""}, {u"many@practice", "\"Practice 2\""}, {u"mail@practice", "\"Next\""}};
    for (const auto& [account, prompt] : cases) {
        SCOPED_TRACE(prompt);
        Player player;
        player.TypeLogin(account);
        ASSERT_TRUE(player.WaitForText(prompt));
        // Goes to the window as soon as the prompt is drawn, like the second of two quick presses.
        // The prompt has to ignore it and still be open 2000 ms later, when the next Enter is
        // meant to confirm it.
        player.net.Window().Key(EvtKeyEnter);
        player.AdvanceTime(2000);
        EXPECT_EQ(player.GetScreen(), u32(UI_SCREEN_LOGIN));
        EXPECT_TRUE(IsDrawn(prompt));
        player.PressKey(EvtKeyEnter);
        EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
        // The same once more for the character selection: an Enter right after it appears must not
        // start the game.
        player.net.Window().Key(EvtKeyEnter);
        player.AdvanceTime(2000);
        EXPECT_EQ(player.GetScreen(), u32(UI_SCREEN_CHARACTERS)) << "the player hasn't selected a character yet";
    }
}

TEST(LoginScreen, AccountFieldHasFocusAfterAddressChange) {
    Player player;
    player.TypeLogin(u"mail@practice");
    player.Click("\"Change the address");
    ASSERT_TRUE(player.WaitForText("\"New address again\""));
    // The form takes the new address twice and then the password. Just "secret77" begins with an
    // s, so Tab follows both addresses and moves on to the next field, while Enter follows the
    // password and sends the form.
    for (const char16_t* field : {u"ann@practice.org", u"ann@practice.org", u"secret77"}) {
        player.Type(field);
        player.PressKey(field[0] == u's' ? EvtKeyEnter : EvtKeyTab);
    }
    ASSERT_TRUE(player.WaitForText("is now called"));
    EXPECT_TRUE(player.WaitForLog("log out")) << "still logged in with the old address";
    player.Click("\"OK\"");
    // Nothing is clicked before typing, so the text arrives only if the account field has the
    // focus. The closing and opening quotes in the next check also make it fail if a part of the
    // old address is still in the field.
    player.Type(u"ann@practice");
    EXPECT_TRUE(player.WaitForText("\"ann@practice\"")) << GetDrawing();
}

TEST(LoginScreen, EscapeKeepsFocus) {
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    // The account is typed in two halves with Escape in between. The whole name appears only if
    // Escape neither clears the field nor takes the focus away.
    player.Type(u"ann");
    player.PressKey(EvtKeyEscape);
    player.Type(u"@practice");
    EXPECT_TRUE(player.WaitForText("\"ann@practice\""));
}

TEST(LoginScreen, DoubleClickTogglesNewsOnce) {
    Player player;
    ASSERT_TRUE(player.WaitForText("Log in with any address"));
    player.SaveScreenshot("News");                  // waits until nothing moves any more
    // If both clicks toggled the news, the second would open them again and the text would stay.
    player.Click("\"Welcome to the practice world\"", 2);
    EXPECT_TRUE(player.net.WaitUntil([] { return !IsDrawn("Log in with any address"); }));
}

TEST(LoginScreen, LogsInWithCommandLineOptions) {
    // Has to come before the Player is created, since the login is expected to start without any
    // typing or clicking.
    ParamParse(u"-email ann@practice -password secret77");
    Player player;
    EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
    // Without this second call, the options would outlast the test, and the next player would log
    // in unasked.
    ParamParse(u"");
}

TEST(LoginScreen, AccountWithoutRegionOpensAccountPage) {
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
        constexpr u32 noRegion = ~0u;
        constexpr u8 noId[16] = {};
        constexpr u64 campaigns = 0x3F, features = 0;
        if (record[0] != AuthLogin.MsgCode)
            return false;
        // The account has to be sent before the result, because the result completes the login.
        // Both carry `record[1]`, by which the client assigns them to its request. The region is
        // ~0u, that is 0xFFFFFFFF.
        link.Send(AUTH_MSG_ACCOUNT, record[1], noRegion, 0, &campaigns, &features, noId, noId, 0, 0, nullptr, 17, 0);
        link.Send(AUTH_MSG_RESULT, record[1], GcResultOk);
        return true;
    }});
    player.LogIn();
    EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_ACCOUNT; })) << player.GetScreen();
}

TEST(LoginScreen, SecurityCodeCanBeRequestedTwice) {
    Player player;
    player.TypeLogin(u"code@practice");
    ASSERT_TRUE(player.WaitForText("\"Code\""));
    player.SaveScreenshot("LoginCode");
    player.Type(u"12");
    // Repeats the event that asks for a code while half of one has been typed. The prompt has to
    // cope with that, and the code typed afterwards must still log in.
    player.net.Do([] { GcPost(GcEventSecondaryAuth, 0u); });
    player.Type(u"1234");
    player.Click("\"Log in\"");
    EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
}

TEST(LoginScreen, EnterClosesMessageAboutWrongCode) {
    // Declared before the Player, so that it still exists while the callback that refers to it can
    // be called.
    std::atomic<u32> loginCount = 0;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      constexpr u32 wrongCode = 42;
                      if (link.Kind() != ServerKind::Auth || record[0] != AuthLogin.MsgCode)
                          return false;
                      ++loginCount;
                      link.Send(AUTH_MSG_RESULT, record[1], wrongCode);
                      return true;
                  }});
    player.TypeLogin(u"code@practice");
    ASSERT_TRUE(player.WaitForText("\"Code\""));
    player.AdvanceTime(1200);                       // a dialog that has just appeared ignores Enter
    player.Type(u"1234");
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.WaitForText("\"OK\"")) << GetDrawing();
    EXPECT_FALSE(IsDrawn("\"Code\""));
    // The first Enter closes the message. The second one reaches the login form, which must
    // neither send a login nor show another message. The count of 1 below confirms that.
    for (u32 i = 0; i < 2; ++i) {                   // the second time, there is no password to log in with
        player.AdvanceTime(1200);
        player.PressKey(EvtKeyEnter);
        player.AdvanceTime(1200);
        EXPECT_FALSE(IsDrawn("\"OK\"")) << i;
    }
    EXPECT_EQ(loginCount, 1u);
    player.Type(u"secret77");                       // the login has the focus again
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitUntil([&] { return loginCount == 2; })) << GetDrawing();
}

TEST(LoginScreen, CodeIsSkippedOnlyIfPlayerAgrees) {
    Player player;
    // The first round clears the check box, so the second round must be asked for a code again.
    // The second round leaves it checked, so the login after the loop has to reach the characters
    // without a prompt.
    for (const bool isSkipped : {false, true}) {
        player.TypeLogin(u"code@practice");
        ASSERT_TRUE(player.WaitForText("\"Code\""));
        if (!isSkipped)
            player.Click("Do not ask again");       // is checked at first
        player.Click("\"Log in\"");
        ASSERT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
        player.net.Do([] { PrSetString(PrStringEmail, u""); });     // clears the account field for the next login
        player.AdvanceTime(1000);
        player.Click("\"Log out\"");
    }
    player.TypeLogin(u"code@practice");
    EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
}

TEST(LoginScreen, StopsRetryingIfServerNeverAcceptsAccount) {
    u32 loginCount = 0;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        const bool isLogin = record[0] == AuthLogin.MsgCode, isEnteringMap = record[0] == AuthEnterMap.MsgCode;
        // `++loginCount` is evaluated for logins alone. The first one gives 1 > 1, which is false,
        // so the practice server accepts it. Later logins, and all requests to enter a map, are
        // refused here.
        if (link.Kind() != ServerKind::Auth || !(isEnteringMap || (isLogin && ++loginCount > 1)))
            return false;
        link.Send(AUTH_MSG_RESULT, record[1], isEnteringMap ? LOG_IN_AGAIN : u32(GcResultPortalManyAccounts));
        return true;
    }});
    player.LogIn();
    player.Click("\"Play\"");
    ASSERT_TRUE(player.WaitForText("\"Password\""));
    player.Type(u"secret77");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForText("\"OK\"")) << GetDrawing();
    // The first login succeeded, the one with the password was the second, and the client repeated
    // it once by itself: 1 + 1 + 1 = 3. Another password adds two more, which makes 5.
    EXPECT_EQ(loginCount, 3u);
    player.Click("\"OK\"");
    player.Type(u"new");
    // Three stars for "new". Had "secret77" been kept, there would be 8 + 3 = 11.
    EXPECT_TRUE(player.WaitForText("\"***\"")) << "the new password is added to the old one";
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForText("\"OK\""));
    EXPECT_EQ(loginCount, 5u) << "the second attempt differs from the first one";
}

// Only the login screen can ask for a code.
TEST(LoginScreen, RepeatedLoginEndsIfCodeIsNeeded) {
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      if (link.Kind() != ServerKind::Auth || record[0] != AuthEnterMap.MsgCode)
                          return false;
                      link.Send(AUTH_MSG_RESULT, record[1], LOG_IN_AGAIN);
                      return true;
                  }});
    player.TypeLogin(u"code@practice");
    // Clears the check box, so that the server wants a code at the repeated login as well.
    player.Click("Do not ask again");
    player.Click("\"Log in\"");
    player.Click("\"Play\"");
    ASSERT_TRUE(player.WaitForText("Please log in again"));
    player.Type(u"secret77");
    player.PressKey(EvtKeyEnter);
    player.Click("\"OK\"");
    player.Click("\"Cancel\"");
    EXPECT_TRUE(player.WaitForText("\"Forgotten password\""));
}

TEST(LoginScreen, EntersWorldAfterRepeatedLogin) {
    for (const bool hasManyAccounts : {false, true}) {
        bool hasLoginExpired = true;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
            // Refuses just the first request to enter a map. The one that follows the repeated
            // login goes to the practice server, which lets the player in.
            if (link.Kind() != ServerKind::Auth || record[0] != AuthEnterMap.MsgCode || !hasLoginExpired)
                return false;
            hasLoginExpired = false;
            link.Send(AUTH_MSG_RESULT, record[1], LOG_IN_AGAIN);
            return true;
        }});
        // With several accounts, the choice is made at the first login. The repeated login has to
        // use it again, since nothing is clicked after the password.
        player.TypeLogin(hasManyAccounts ? u"many@practice" : u"ann@practice");
        if (hasManyAccounts) {
            player.Click("\"Practice 2\"");
            player.Click("\"Log in\"");
        }
        player.Click("\"Play\"");
        ASSERT_TRUE(player.WaitForText("\"Password\""));
        player.Type(u"secret77");
        player.PressKey(EvtKeyEnter);
        EXPECT_TRUE(player.WaitUntil(GmViewGetFrame)) << hasManyAccounts << player.net.Log() << GetDrawing();
    }
}

TEST(LoginScreen, OtherAccountWithSameAddressHasOwnTypeAndSkills) {
    constexpr u32 skill = 100;
    // The callback reads it at each login, so the loop below changes which account the same
    // address leads to: id {1, 0, ...} with type 1, then id {2, 0, ...} with type 2.
    u8 account = 0;                                 // its id and type
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        if (link.Kind() != ServerKind::Auth || record[0] != AuthLogin.MsgCode)
            return false;
        constexpr u64 campaigns = 0x3F, features = 0;
        constexpr u32 region = 0, licence = 17, renamesUsed = 0;
        const u32 type = account;
        const u8 id[16] = {account}, noId[16] = {};
        link.Send(AUTH_MSG_ACCOUNT, record[1], region, 0, &campaigns, &features, id, noId, type, 0, nullptr, licence,
                  renamesUsed);
        link.Send(AUTH_MSG_RESULT, record[1], u32(GcResultOk));
        return true;
    }});
    for (account = 1; account <= 2; ++account) {
        player.TypeLogin(u"ann@practice");
        player.Click("\"Back\"");                   // leaves the creation of the first character
        player.net.Do([&] {
            EXPECT_EQ(GcGetAccountKind(), account);
            // Checked before the skill is unlocked. In the second round, it would be true if the
            // client still had the skills of account 1.
            EXPECT_FALSE(AcctCliGetUnlockedSkills().Get(skill));
            AcctCliOnSkillUnlocked(skill, true);
        });
        player.Click("\"Log out\"");
    }
}

TEST(LoginScreen, EscapeOrPromptRestoresHiddenInterface) {
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    Stage& window = player.net.Window();
    for (const bool isAsked : {false, true}) {
        window.KeyDown(EvtKeyControl);
        window.KeyDown(EvtKeyShift);
        window.Key(EvtKeyA + 'H' - 'A');
        // The keys are released before anything else happens. Otherwise Escape would arrive
        // together with Control and Shift.
        window.KeyUp(EvtKeyShift);
        window.KeyUp(EvtKeyControl);
        window.Run();
        EXPECT_FALSE(IsDrawn("\"Account\""));
        if (isAsked)
            player.net.Do([] { UiAsk(0, 99, TextEncodePlain(u"Really?")); });
        else
            window.Key(EvtKeyEscape);
        EXPECT_TRUE(player.WaitForText("\"Account\""));
        // The question may be visible in the second round alone, where it was asked. In the first
        // one, Escape has to bring the interface back by itself.
        EXPECT_EQ(IsDrawn("\"Really?\""), isAsked);
    }
}

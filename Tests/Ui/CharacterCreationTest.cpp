/*
 * Creates characters in the running client against the practice server: keys and clicks lead
 * through the pages, and the result is read from the drawn text, the messages sent and the
 * client's own lists. Some tests replace a server's answer or send one unasked, to see what a
 * refused entry or changed rights do. ClickNext ties the steps together, since a page has to be
 * drawn before the next click is meant for it. The grid and the character context are also tested
 * directly, without the pages.
 */
#include "Base/Platform/Pr.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerSkill.h"
#include "Tests/Ui/Player.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiChOrder.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/UiApi.h"

namespace {

size_t CountOccurrences(const std::string& log, const std::string& text) {
    size_t count = 0;
    for (size_t position = log.find(text); position != log.npos; position = log.find(text, position + 1))
        ++count;
    return count;
}

void ClickNext(Player& player, const std::string& nextTitle) {
    player.Click("\"Next\"", 2);
    // Waiting for the next title keeps a later click from landing on the old page. A failure
    // leaves just this helper, and the test goes on.
    ASSERT_TRUE(player.WaitForText(nextTitle)) << player.net.Log();
}

void SetAccountCampaigns(Player& player, u64 campaigns) {
    constexpr u64 features = 0;
    player.RunOnAuthServer(
        [&](ServerLink& link) { link.Send(AUTH_MSG_ACCESS, 0, &campaigns, &features, 0, nullptr); });
    // Sending isn't enough: the tests depend on the client's mask, which changes when the message
    // has been handled. A mask that is sent again satisfies this at once.
    ASSERT_TRUE(player.WaitUntil([=] { return GcGetContentMask(0) == campaigns; }));
}

}  // namespace

TEST(CharacterCreation, ArrowKeysStayWithinGrid) {
    // The cards lie in rows of four. Of six, 4 and 5 are below 0 and 1, so Down from 4 wraps to 0,
    // while Up from 3 finds no other card in its column and stays. Left and Right go round through
    // all cards, from 5 to 0 and back.
    const struct { u32 count, from, key, to; } cases[] = {
        {6, 4, EvtKeyDown, 0}, {6, 1, EvtKeyUp, 5},    {8, 2, EvtKeyUp, 6},   {6, 3, EvtKeyUp, 3},
        {6, 1, EvtKeyDown, 5}, {6, 5, EvtKeyRight, 0}, {6, 0, EvtKeyLeft, 5}, {6, 5, EvtKeyUp, 1},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CrStepInGrid(c.from, c.count, c.key), c.to) << c.count << " " << c.from << " " << c.key;
}

TEST(CharacterCreation, NewAccountCanCreateCharacterAndPlay) {
    Player player;
    player.LogIn(u"new@practice");
    ASSERT_TRUE(player.WaitForText("What kind"));
    player.SaveScreenshot("CreateKind");
    ClickNext(player, "where to begin");
    player.SaveScreenshot("CreateCampaign");
    ClickNext(player, "a profession");
    player.PressKey(EvtKeyRight);
    ASSERT_TRUE(player.WaitForText("The Archer"));
    player.SaveScreenshot("CreateProfession");
    player.Click("\"Back\"");
    player.PressKey(EvtKeyRight);                 // another campaign; the profession stays selected
    ClickNext(player, "a profession");
    ASSERT_TRUE(player.WaitForText("The Archer"));
    ClickNext(player, "a sex");
    player.SaveScreenshot("CreateSex");
    ClickNext(player, "your looks");
    player.SaveScreenshot("CreateLooks");
    ClickNext(player, "height and colours");
    player.SaveScreenshot("CreateBody");
    ClickNext(player, "a name");
    player.Type(u"W");
    player.PressKey(EvtKeyEnter);                 // too short
    // Goes on after the W that was refused, so the field holds "Wren  Ashby" with two spaces. The
    // character is saved with one.
    player.Type(u"ren  Ashby");
    player.SaveScreenshot("CreateName");
    EXPECT_EQ(CountOccurrences(player.net.Log(), "Ashby"), 0u);
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.net.WaitUntil([&] { return player.GetScreen() == UI_SCREEN_GAME; })) << player.net.Log();

    player.net.Do([] {
        const auto characters = UiChListCharacters();
        ASSERT_EQ(characters.size(), 1u);
        EXPECT_EQ(std::u16string(characters[0].name), u"Wren Ashby");
        const auto summary = UiChSummaryDecode(characters[0]);
        ASSERT_TRUE(summary);
        EXPECT_EQ(UiChSummaryGetProfession(*summary), 2u);
        EXPECT_EQ(std::u16string(PrGetString(PrStringSlotOrder)), u"\1");
    });

    player.TravelTo(SERVER_TOWN);
    ASSERT_TRUE(player.WaitForText("1 Archer"));
    constexpr u32 enoughForLevel2 = 2500;
    // The server raises the level; travelling on shows whether the client takes it over, from "1
    // Archer" to "2 Archer".
    player.RunOnServer([](ServerLink& link) { ServerGainExperience(link, enoughForLevel2); });
    player.TravelTo(SERVER_CAMP);
    EXPECT_TRUE(player.WaitForText("2 Archer"));
}

TEST(CharacterCreation, OffersOnlyWhatAccountOwns) {
    Player player;
    player.LogIn(u"new@practice");
    for (const u64 campaigns : {0, 1}) {
        SetAccountCampaigns(player, campaigns);
        for (u32 i = 0; i < 20; ++i) {            // until the cards have turned
            player.net.Window().Move(260, 384.f + f32(i));
            player.net.AdvanceTime(100);
        }
        EXPECT_EQ(IsDrawn("roleplaying"), campaigns == 0) << GetDrawing();
    }
    player.Click("\"Next\"");
    EXPECT_TRUE(player.WaitForText("where to begin"));
    player.PressKey(EvtKeyRight);                 // the other campaigns are grey
    player.Click("\"Next\"");
    EXPECT_TRUE(player.WaitForText("a profession"));
    // Drops what the earlier pages have sent, so the request found below comes from the arrow key.
    player.TakeAllSent();
    player.PressKey(EvtKeyRight);
    EXPECT_EQ(player.TakeSent(REQUEST_NEW_PROFESSION), "1, 2") << "of the first campaign";
}

TEST(CharacterCreation, KeepsSelectedCampaignIfGameServerAllowsIt) {
    // The shared content is bit 0, the first campaign adds bit 1 and the third adds bit 3. Both
    // campaigns together give 0x3 | 0x9 = 0xB.
    constexpr u64 accountCampaigns = 0x9;
    constexpr u32 firstCampaign = 0x3, thirdCampaign = 0x9;    // including the content that all campaigns share
    Player player;
    player.LogIn(u"new@practice");
    ClickNext(player, "where to begin");          // with the third campaign selected
    ClickNext(player, "a profession");
    for (const bool isAllowedByServer : {true, false}) {
        // The first turn lets the server allow the third campaign; the second makes the client
        // forget that, and the expected mask falls from 0xB to 0x3.
        if (isAllowedByServer)
            player.Receive(MSG_CAMPAIGNS, thirdCampaign, thirdCampaign, 1, 1);
        else
            player.net.Do(MsCliInvalidateCache);
        player.net.ClearLog();
        SetAccountCampaigns(player, accountCampaigns);
        player.AdvanceTime(1000);                 // by then, a request of the client would have arrived
        const u32 expectedCampaigns = isAllowedByServer ? firstCampaign | thirdCampaign : firstCampaign;
        player.net.Do([=] {
            EXPECT_EQ(MsCliGetChapterMask(), expectedCampaigns);
            EXPECT_EQ(MsCliGetPvpCampaignMask(), expectedCampaigns);
        });
        // A campaign that is kept needs no request; falling back to the first one asks for a
        // profession once.
        EXPECT_EQ(CountOccurrences(player.net.Log(), "new profession"), isAllowedByServer ? 0u : 1u)
            << player.net.Log();
    }
}

// When the player selects another campaign, the character keeps its profession until the server answers, even if the
// new campaign doesn't have it.
TEST(CharacterCreation, ShowsCharacterWhoseProfessionIsNotInTheCampaign) {
    Player player;
    player.net.Do([] {
        constexpr u32 profession = 9;
        constexpr HFrame noFrame = 0;
        CrContext context(noFrame, false);
        context.OnProfession(profession);
        EXPECT_FALSE(context.IsProfessionAllowed(profession));
        for (const u32 sex : {0, 1}) {
            // The context still has the campaign it started with, which lacks profession 9; the
            // appearance must carry it all the same, for both sexes.
            const u32 appearance = context.GetAppearanceForSex(sex);
            EXPECT_EQ(CharCliUnpackAppearance(CHAR_PROFESSION, appearance), profession);
            EXPECT_EQ(CharCliUnpackAppearance(CHAR_SEX, appearance), sex);
        }
    });
}

// The character is created, but no game server accepts it.
TEST(CharacterCreation, FailedEntryReturnsToCharacterSelection) {
    constexpr u32 creation = 11, needsMore = 106;
    const struct { u32 result; std::vector<std::string> clicks; } cases[] = {
        {0, {"\"Cancel\""}},                       // the server doesn't answer
        {needsMore, {"\"OK\"", "\"Cancel\""}},     // the account window opens, below a message
    };
    for (const auto& c : cases) {
        // Declared before the player, because the answer refers to it for as long as the player
        // exists.
        std::atomic<bool> isWorldOpen = false;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
            // False leaves the record to the practice server, true keeps it from being answered
            // there. The map of the creation itself is let through, or the player wouldn't get to
            // the pages.
            if (isWorldOpen || record[0] != AuthEnterMap.MsgCode || std::get<1>(AuthEnterMap.Take(record)) == creation)
                return false;
            // With result 0 nothing is sent, so the client goes on waiting; otherwise the refusal
            // carries the request's own number from record[1].
            if (c.result)
                link.Send(AUTH_MSG_RESULT, record[1], c.result);
            return true;
        }});
        player.LogIn(u"new@practice");
        for (const char* title :
             {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"})
            ClickNext(player, title);
        player.Type(u"Wren Ashby");
        player.PressKey(EvtKeyEnter);
        for (const std::string& text : c.clicks) {
            player.AdvanceTime(3500);             // the box only appears if the answer takes long
            EXPECT_TRUE(player.WaitForText(text));
            player.AdvanceTime(1000);             // a question that has just appeared can't be answered
            player.Click(text);
        }
        EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }))
            << player.GetScreen();
        // From here on the entry is answered normally: the character that was refused has to be
        // playable without being created again.
        isWorldOpen = true;
        player.Click("\"Play\"");
        EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_GAME; }))
            << player.net.Log() << GetDrawing();
    }
}

TEST(CharacterCreation, LoggingOutReturnsToLoginAndStaysThere) {
    Player player;
    player.LogIn(u"new@practice");
    for (const char* title : {"where to begin", "a profession"})
        ClickNext(player, title);
    player.PressKey(Player::LOG_OUT_KEY);
    player.Click("\"Yes\"");
    EXPECT_EQ(player.GetScreen(), UI_SCREEN_LOGIN);
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    player.Type(u"secret77");
    // Waits out what is still pending after the logout, as a late answer might change the screen.
    EXPECT_TRUE(player.WaitUntil([] { return !GcGamePending(); }));
    player.net.AdvanceTime(100);
    // Eight stars for the eight characters of secret77: the field has kept its text.
    EXPECT_TRUE(player.WaitForText("\"********\"")) << GetDrawing();
}

TEST(CharacterCreation, RejectedNameIsNotSavedAndPlayerCanGoBack) {
    Player player;
    player.LogIn();
    player.Click("\"Create\"");
    for (const char* title : {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"})
        ClickNext(player, title);
    player.Type(u"ada practice");                 // names are compared without case
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.WaitForText("is taken")) << player.net.Log();
    player.Click("\"OK\"");
    // Ada Practice still has slot 1, and no slot has been added for the refused name.
    player.net.Do([] { EXPECT_EQ(std::u16string(PrGetString(PrStringSlotOrder)), u"\1"); });

    // As many steps back as there are pages lead to the choice of the kind; one more leaves the
    // creation.
    for (u32 step = 0; step < CR_STEP_COUNT; ++step)
        player.Click("\"Back\"");
    ASSERT_TRUE(player.WaitForText("What kind")) << player.net.Log();
    player.Click("\"Back\"");
    EXPECT_TRUE(player.WaitForText("\"Ada Practice\""));
    EXPECT_EQ(player.GetScreen(), UI_SCREEN_CHARACTERS);
}

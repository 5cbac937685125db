#include "Base/Platform/Pr.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerSkill.h"
#include "Tests/Ui/Player.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiChOrder.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/UiApi.h"

namespace {

size_t Count(const std::string& log, const std::string& part) {
    size_t count = 0;
    for (size_t at = log.find(part); at != log.npos; at = log.find(part, at + 1))
        ++count;
    return count;
}

void Next(Player& player, const std::string& title) {
    player.Clicks("\"Next\"", 2);
    ASSERT_TRUE(player.Sees(title)) << player.net.Log();
}

void SetAccountCampaigns(Player& player, u64 campaigns) {
    constexpr u64 features = 0;
    player.net.server.Do([&] {
        player.net.server.ForEachLink([&](ServerLink& link) {
            if (link.Kind() == ServerKind::Auth)
                link.Send(24, 0, &campaigns, &features, 0, nullptr);
        });
    });
    ASSERT_TRUE(player.Until([=] { return GcGetContentMask(0) == campaigns; }));
}

}  // namespace

TEST(CharacterCreation, ArrowKeysStayInTheGrid) {
    const struct { u32 count, from, key, to; } cases[] = {
        {6, 4, EvtKeyDown, 0}, {6, 1, EvtKeyUp, 5},    {8, 2, EvtKeyUp, 6},   {6, 3, EvtKeyUp, 3},
        {6, 1, EvtKeyDown, 5}, {6, 5, EvtKeyRight, 0}, {6, 0, EvtKeyLeft, 5}, {6, 5, EvtKeyUp, 1},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CrStepInGrid(c.from, c.count, c.key), c.to) << c.count << " " << c.from << " " << c.key;
}

TEST(CharacterCreation, LeadsFromAnEmptyAccountIntoTheWorld) {
    Player player;
    player.LogsIn(u"new@practice");
    ASSERT_TRUE(player.Sees("What kind"));
    player.Picture("CreateKind");
    Next(player, "where to begin");
    player.Picture("CreateCampaign");
    Next(player, "a profession");
    player.Presses(EvtKeyRight);
    ASSERT_TRUE(player.Sees("The Archer"));
    player.Picture("CreateProfession");
    player.Clicks("\"Back\"");
    player.Presses(EvtKeyRight);                  // the campaign is chosen anew
    Next(player, "a profession");
    ASSERT_TRUE(player.Sees("The Archer"));
    Next(player, "a sex");
    player.Picture("CreateSex");
    Next(player, "your looks");
    player.Picture("CreateLooks");
    Next(player, "height and colours");
    player.Picture("CreateBody");
    Next(player, "a name");
    player.Types(u"W");
    player.Presses(EvtKeyEnter);                  // too short
    player.Types(u"ren  Ashby");
    player.Picture("CreateName");
    EXPECT_EQ(Count(player.net.Log(), "Ashby"), 0u);
    player.Presses(EvtKeyEnter);
    ASSERT_TRUE(player.net.Until([&] { return player.Screen() == UI_SCREEN_GAME; })) << player.net.Log();

    player.net.Do([] {
        const auto characters = UiChListCharacters();
        ASSERT_EQ(characters.size(), 1u);
        EXPECT_EQ(std::u16string(characters[0].name), u"Wren Ashby");
        const auto summary = UiChSummaryDecode(characters[0]);
        ASSERT_TRUE(summary);
        EXPECT_EQ(UiChSummaryGetProfession(*summary), 2u);
        EXPECT_EQ(std::u16string(PrGetString(PrStringSlotOrder)), u"\1");
    });

    player.Travels(SERVER_TOWN);
    ASSERT_TRUE(player.Sees("1 Archer"));
    constexpr u32 enough = 2500;
    player.AtGameServer([](ServerLink& link) { ServerGainExperience(link, enough); });
    player.Travels(SERVER_CAMP);
    EXPECT_TRUE(player.Sees("2 Archer"));
}

TEST(CharacterCreation, OffersWhatTheAccountHasNow) {
    Player player;
    player.LogsIn(u"new@practice");
    for (const u64 campaigns : {0, 1}) {
        SetAccountCampaigns(player, campaigns);
        for (u32 i = 0; i < 20; ++i) {            // the cards turn in
            player.net.Window().Move(260, 384.f + f32(i));
            player.net.Pass(100);
        }
        EXPECT_EQ(Draws("roleplaying"), campaigns == 0) << Drawn();
    }
    player.Clicks("\"Next\"");
    EXPECT_TRUE(player.Sees("where to begin"));
}

TEST(CharacterCreation, KeepsACampaignThatOnlyTheGameServerAllows) {
    constexpr u64 firstOfAccount = 0x9;
    constexpr u32 first = 0x3, third = 0x9;       // with what all campaigns share
    Player player;
    player.LogsIn(u"new@practice");
    Next(player, "where to begin");               // the third is chosen
    Next(player, "a profession");
    for (const bool isAllowedByServer : {true, false}) {
        if (isAllowedByServer)
            player.Hears(MSG_CAMPAIGNS, third, third, 1, 1);
        else
            player.net.Do(MsCliInvalidateCache);
        player.net.Forget();
        SetAccountCampaigns(player, firstOfAccount);
        for (u32 i = 0; i < 10; ++i)              // the client's request would have arrived by then
            player.net.Pass(100);
        player.net.Do([=] { EXPECT_EQ(MsCliGetChapterMask(), isAllowedByServer ? first | third : first); });
        EXPECT_EQ(Count(player.net.Log(), "new profession"), isAllowedByServer ? 0u : 1u) << player.net.Log();
    }
}

// The character is made, but no game server takes it: that must not be the end of the screens.
TEST(CharacterCreation, AWorldThatDoesNotOpenLeadsBackToTheCharacters) {
    constexpr u32 creation = 11, needsMore = 106;
    const struct { u32 result; std::vector<std::string> clicks; } cases[] = {
        {0, {"\"Cancel\""}},                       // the server says nothing
        {needsMore, {"\"OK\"", "\"Cancel\""}},     // the account's window opens, below a message
    };
    for (const auto& c : cases) {
        std::atomic<bool> isOpen = false;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
            if (isOpen || record[0] != AuthEnterMap.MsgCode || std::get<1>(AuthEnterMap.Take(record)) == creation)
                return false;
            if (c.result)
                link.Send(3, record[1], c.result);
            return true;
        }});
        player.LogsIn(u"new@practice");
        for (const char* title :
             {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"})
            Next(player, title);
        player.Types(u"Wren Ashby");
        player.Presses(EvtKeyEnter);
        for (const std::string& text : c.clicks) {
            for (u32 i = 0; i < 35; ++i)          // the box shows itself when the answer takes long
                player.net.Pass(100);
            EXPECT_TRUE(player.Sees(text));
            for (u32 i = 0; i < 10; ++i)          // nobody clicks in the moment in which it comes
                player.net.Pass(100);
            player.Clicks(text);
        }
        EXPECT_TRUE(player.Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << player.Screen();
        isOpen = true;
        player.Clicks("\"Play\"");
        EXPECT_TRUE(player.Until([] { return UiApiGetScreenKind() == UI_SCREEN_GAME; })) << player.net.Log() << Drawn();
    }
}

TEST(CharacterCreation, WhoLeavesMeanwhileIsAtTheLoginAtOnceAndStaysThere) {
    Player player;
    player.LogsIn(u"new@practice");
    for (const char* title : {"where to begin", "a profession"})
        Next(player, title);
    player.Presses(EvtKeyF1 + 11);
    player.Clicks("\"Yes\"");
    EXPECT_EQ(player.Screen(), UI_SCREEN_LOGIN);
    ASSERT_TRUE(player.Sees("\"Account\""));
    player.Types(u"secret77");
    EXPECT_TRUE(player.Until([] { return !GcGamePending(); }));
    player.net.Pass(100);
    EXPECT_TRUE(player.Sees("\"********\"")) << Drawn();
}

TEST(CharacterCreation, ARefusedNameLeavesNoTraceAndBackLeadsToTheCharacters) {
    Player player;
    player.LogsIn();
    player.Clicks("\"Create\"");
    for (const char* title : {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"})
        Next(player, title);
    player.Types(u"ada practice");                // names count without case
    player.Presses(EvtKeyEnter);
    ASSERT_TRUE(player.Sees("is taken")) << player.net.Log();
    player.Clicks("\"OK\"");
    player.net.Do([] { EXPECT_EQ(std::u16string(PrGetString(PrStringSlotOrder)), u"\1"); });

    for (u32 step = 0; step < CR_STEPS; ++step)
        player.Clicks("\"Back\"");
    ASSERT_TRUE(player.Sees("What kind")) << player.net.Log();
    player.Clicks("\"Back\"");
    EXPECT_TRUE(player.Sees("\"Ada Practice\""));
    EXPECT_EQ(player.Screen(), UI_SCREEN_CHARACTERS);
}

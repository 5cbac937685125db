/*
 * Checks the character selection from its data up to its screens: how a summary is packed into
 * bytes and replaced, how characters get their slots, which offer is chosen, and how deleting,
 * renaming and entering behave. Pure functions are called directly, while a Player drives the
 * screens against the practice server. GetSlotInitials joins the two sides, turning the account's
 * characters and the stored order into a string such as ABNY---. Several tests take over a
 * server's answer with a callback that returns true for the records it handles itself.
 */
#include "Base/Platform/OsClipboard.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CharData.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstStore.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/Pregame/UiChOffer.h"
#include "Ui/Pregame/UiChOrder.h"
#include "Ui/Pregame/UiChSummary.h"

namespace {

// Creates characters whose names are single letters.
std::vector<GcCharacterRecord> CreateCharacters(std::u16string_view initials) {
    // The records start zeroed, so one letter makes a complete name, and the size 0 means that
    // there is no summary to read.
    std::vector<GcCharacterRecord> characters(initials.size());
    for (size_t i = 0; i < initials.size(); ++i)
        characters[i].name[0] = initials[i];
    return characters;
}

// Returns the first letter of the name in each slot, or - if the slot is empty.
std::u16string GetInitials(const std::vector<GcCharacterRecord>& slots) {
    std::u16string initials;
    for (const GcCharacterRecord& slot : slots)
        initials += *slot.name ? *slot.name : u'-';
    return initials;
}

// Returns the initials in the order in which the character selection displays them.
std::u16string GetSlotInitials(Player& player) {
    std::u16string initials;
    player.net.Do([&] {
        // A copy, because UiChArrange repairs the order it is given; the stored setting isn't to
        // change when a test looks at it.
        std::u16string order = PrGetString(PrStringSlotOrder);
        initials = GetInitials(UiChArrange(UiChListCharacters(), UiChCountSlots(), UI_CH_SORT_CUSTOM, order));
    });
    return initials;
}

}  // namespace

TEST(CharacterSummary, RoundTripsAndRejectsCorruptData) {
    const CharSummary summary = {0x12345678, 3, 20, 9, true, true, {{14, 0x1234, 7}, {15, 1, 0}}, 796, 5, {1, 2, 3, 4}};
    const std::vector<u8> bytes = CharSummaryEncode(summary);
    ASSERT_EQ(bytes.size(), 47u);
    // Five values share two bytes, low byte first. 20 lies in bits 4 to 8 and 9 in bits 10 to 13,
    // with a flag behind each: 3 + 320 + 512 + 9216 + 16384 = 26435, or 0x6743, so byte 28 is 0x43
    // and byte 29 is 0x67.
    EXPECT_EQ(bytes[28] | bytes[29] << 8, 3 | 20 << 4 | 1 << 9 | 9 << 10 | 1 << 14);
    EXPECT_EQ(UiChSummaryDecode(bytes), summary);

    const auto changeByte = [&](size_t position, u8 value) {
        std::vector<u8> copy = bytes;
        copy.resize(80);
        copy[position] = value;
        return copy;
    };
    for (const std::vector<u8>& corrupt : {{}, {1}, changeByte(0, 5), changeByte(0, 7), changeByte(32, 6),
                                           std::vector<u8>(bytes.begin(), bytes.end() - 1)})
        EXPECT_FALSE(UiChSummaryDecode(corrupt)) << corrupt.size();
    EXPECT_EQ(UiChSummaryDecode(std::vector<u8>{0}), CharSummary());
    // The first four bytes are the appearance, low byte first: 1 + 2 * 256 = 0x201. The nines
    // behind it leave the other fields at their defaults.
    EXPECT_EQ(UiChSummaryDecode(std::vector<u8>{1, 2, 0, 0, 9, 9, 9, 9}), CharSummary{.appearance = 0x201});
}

TEST(CharacterSummary, IsStoredOnlyIfChanged) {
    CharSummary stored = {.level = 3, .map = 796};
    // A different stateBit alone is no reason to store, and with false as the last argument a
    // different map isn't either. In the third call the level changes, and the map 0 leaves 796 in
    // place.
    EXPECT_FALSE(UiChSummaryUpdate(stored, {.level = 3, .stateBit = true, .map = 796}, true));
    EXPECT_FALSE(UiChSummaryUpdate(stored, {.level = 3, .map = 1}, false));
    EXPECT_TRUE(UiChSummaryUpdate(stored, {.level = 4, .isPvp = true, .map = 0}, true));
    EXPECT_EQ(stored, (CharSummary{.campaign = 0, .level = 4, .isPvp = true, .map = 796})) << "no map has the id 0";
}

// Character selection shows each character as it looks in towns, wherever it was left.
TEST(CharacterSummary, UsesTownSettingForHelm) {
    constexpr u32 inCombat = 0x4, inTowns = 0x8;
    Player player;
    player.EnterWorld(SERVER_MEADOW);
    // The level differs in each turn, because a new stateBit alone wouldn't cause a summary to be
    // sent, and the second wait would fail.
    for (const auto& [visibility, level] : {std::pair{inTowns, 18u}, {inCombat, 19u}}) {
        player.net.Do([=] { CharCliSendEquipVisibility(visibility, inCombat | inTowns); });
        // A summary is only sent if it has changed.
        player.Receive(MSG_PROPERTY, PROPERTY_LEVEL, SERVER_PLAYER_AGENT, level);
        player.Receive(MSG_REQUEST_SUMMARY, MAP_NONE, 0, 0);
        EXPECT_TRUE(player.WaitUntil([=] {
            GcCharacterRecord character;
            GcGetCharacterByName(MsCliGetCharacterName(), &character);
            const auto summary = UiChSummaryDecode(character);
            return summary->level == level && summary->stateBit == (visibility == inTowns);
        })) << visibility;
    }
}

// The server requests the summary when the character is about to travel.
TEST(CharacterSummary, NamesTheNextMap) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_REQUEST_SUMMARY, SERVER_CAMP, 0, 0);
    EXPECT_TRUE(player.WaitUntil([] {
        GcCharacterRecord character;
        GcGetCharacterByName(MsCliGetCharacterName(), &character);
        return UiChSummaryDecode(character)->map == SERVER_CAMP;
    }));
}

// Until its summary is replaced, the selection only shows the character's name.
TEST(CharacterSummary, IsReplacedIfTooOldToBeRead) {
    constexpr u8 oldVersion = 5;
    // The appearance counts campaigns from 0 and the summary from 1, so campaign 2 is packed as 1.
    constexpr u32 campaign = 2, campaignIndex = campaign - 1;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_PLAYER, player.Query(MsCliGetPlayerNumber), player.Query(CharCliGetOwnAgentId),
                   CharCliPackAppearance(CHAR_PROFESSION, 3) | CharCliPackAppearance(CHAR_CAMPAIGN, campaignIndex), 0,
                   0, 0, u"Ada Practice");
    // Puts a record in place whose first byte is 5, which the decoder refuses, as the test of
    // corrupt data shows. Nothing can be taken over from it, so campaign and level have to come
    // from the game.
    player.net.Do([] { GcNoteCharacter({.size = 64, .name = u"Ada Practice", .data = {oldVersion}}); });
    player.Receive(MSG_REQUEST_SUMMARY, SERVER_CAMP, 0, 0);
    EXPECT_TRUE(player.WaitUntil([] {
        GcCharacterRecord character;
        GcGetCharacterByName(u"Ada Practice", &character);
        const auto summary = UiChSummaryDecode(character);
        return summary && summary->campaign == campaign && summary->map == SERVER_CAMP && summary->level == 20;
    }));

    player.TakeAllSent();
    // The same request as before, but under a name that the account doesn't have.
    player.net.Do([] { MsCliSetCharacter({}, u"Somebody Else"); });
    player.Receive(MSG_REQUEST_SUMMARY, SERVER_CAMP, 0, 0);
    EXPECT_EQ(player.TakeAllSent(), "") << "would add a character to the account";
}

TEST(CharacterOrder, RepairsInvalidOrder) {
    // In an order, element i is the slot of character i, counted from 1: \3 puts A behind two
    // empty slots.
    const struct {
        const char16_t *names, *order;
        u32 slots;
        const char16_t *expectedSlots, *expectedOrder;
    } cases[] = {
        {u"A", u"\3", 3, u"--A", u"\3"},
        {u"AB", u"\2\2", 3, u"BA-", u"\2\1"},
        {u"ABC", u"\x9", 3, u"ABC", u"\1\2\3"},
        {u"ABC", u"\3\1\2\4", 2, u"BCA", u"\3\1\2"},
        {u"", u"\1", 2, u"--", u""},
    };
    for (const auto& c : cases) {
        // Goes in and comes out repaired: a slot that is used twice or out of range is replaced,
        // and elements without a character are dropped. \2\2 becomes \2\1, because A keeps slot 2
        // and B gets the first free one. Three characters get three slots even if 2 are asked for.
        std::u16string order = c.order;
        EXPECT_EQ(GetInitials(UiChArrange(CreateCharacters(c.names), c.slots, UI_CH_SORT_CUSTOM, order)),
                  c.expectedSlots);
        EXPECT_EQ(order, c.expectedOrder);
    }
}

TEST(CharacterOrder, InsertAndRemoveKeepOtherSlots) {
    std::u16string order = u"\2\1";
    // The slot is given from 0 but stored from 1, so 3 becomes 4. B's element goes between those
    // of A and C, in the order of the names.
    UiChOrderInsert(CreateCharacters(u"AC"), u"B", 3, order);
    EXPECT_EQ(order, u"\2\4\1");
    // Returns the slot that has become free, again from 0: A had element 2, so the result is 1.
    // The characters passed are those that remain.
    EXPECT_EQ(UiChOrderRemove(CreateCharacters(u"BC"), u"A", order), 1u);
    EXPECT_EQ(order, u"\4\1");
    // Slot 0 is taken, as C's element is 1; A therefore gets the next free one, element 2, and
    // nobody else is moved.
    UiChOrderInsert(CreateCharacters(u"BC"), u"A", 0, order);     // a slot that isn't free
    EXPECT_EQ(order, u"\2\4\1");
}

TEST(CharacterOrder, SortsPvpFirstAndUnreadableLast) {
    auto characters = CreateCharacters(u"ABCD");
    // A and D have no summary; of the two that can be read, C is the PvP character. That gives C,
    // B, then A and D in their old order, and the fifth slot empty.
    for (u32 i : {1, 2}) {
        const auto bytes = CharSummaryEncode({.isPvp = i == 2});
        std::ranges::copy(bytes, characters[i].data);
        characters[i].size = u32(bytes.size());
    }
    std::u16string order;
    EXPECT_EQ(GetInitials(UiChArrange(characters, 5, UI_CH_SORT_TYPE, order)), u"CBAD-");
}

TEST(CharacterOffer, IsFirstItemNotYetOwned) {
    constexpr u64 expansion = 1ull << 17, both = expansion | 1ull << 33;
    const struct { u64 content, features; u32 productCount, promotions, item, image; } cases[] = {
        {0, 0, 0, 0, 31, 344372},         {1, 0, 0, 0, 14, 344376},         {7, 0, 0, 0, 17, 344378},
        {7, expansion, 1, 0, 87, 369091}, {7, expansion, 2, 0, 19, 344382}, {7, both, 5, 0, STORE_ITEMS, 344384},
        {0, 0, 0, 0x800, 31, 369091},     {7, 0, 0, 0x180, 17, 353692},     {7, both, 0, 0x180, 87, 368342},
    };
    for (const auto& c : cases) {
        // Answers the same count for whichever product is asked about. A promotion can change the
        // picture and leave the item: without content it is 31 in both rows, but 344372 becomes
        // 369091.
        const UiOffer offer = UiChooseOffer({c.content, c.features, [&](u16) { return c.productCount; }}, c.promotions);
        EXPECT_EQ(std::pair(offer.item, offer.picture), std::pair(c.item, c.image));
    }
}

TEST(CharacterSelect, DeletesOnlyAfterFullNameIsTyped) {
    Player player;
    player.LogIn(u"crowd@practice");
    ASSERT_TRUE(player.WaitForText("\"4 of 7 slots used\""));
    player.SaveScreenshot("CharacterSelect");
    player.SelectCharacter("Bram Willow");
    player.Click("\"Delete\"");
    player.net.Do([] { OsClipboardSetText(std::u16string(1000, u'W').c_str()); });
    player.net.Window().KeyDown(EvtKeyControl);
    // V is 21 keys after A. Control stays down for the A that follows, which selects the pasted
    // text, so that Bram replaces it.
    player.PressKey(EvtKeyA + 'V' - 'A');
    player.PressKey(EvtKeyA);
    player.net.Window().KeyUp(EvtKeyControl);
    EXPECT_TRUE(IsDrawn("WWW"));
    EXPECT_FALSE(IsDrawn(std::string(500, 'W'))) << "the pasted text wasn't limited, and takes long to draw";
    player.Type(u"Bram");
    player.PressKey(EvtKeyEnter);
    player.SaveScreenshot("CharacterDelete");
    EXPECT_EQ(GetSlotInitials(player), u"ABNY---");
    // The field now holds "Bram  Willow "; the extra spaces don't prevent the match.
    player.Type(u"  Willow ");
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.WaitForText("\"3 of 7 slots used\""));
    EXPECT_EQ(GetSlotInitials(player), u"A-NY---");
}

// If the character named at the login doesn't belong to the account, another one is selected, and the client has to
// tell the server which one.
TEST(CharacterSelect, IgnoresCommandLineCharacterOfAnotherAccount) {
    // Parsed once for both accounts: ann doesn't have this character and crowd does.
    ParamParse(u"-character \"Bram Willow\"");
    for (const auto& [account, playedCharacter, isSent] :
         {std::tuple{u"ann@practice", "Ada Practice", true}, {u"crowd@practice", "Bram Willow", false}}) {
        Player player;
        player.LogIn(account);
        ASSERT_TRUE(player.WaitForText('"' + std::string(playedCharacter) + '"')) << GetDrawing();
        player.net.ClearLog();
        player.Click("\"Play\"");
        EXPECT_TRUE(player.WaitForWorld());
        EXPECT_EQ(player.net.Log().find("auth <  10") != std::string::npos, isSent) << player.net.Log();
    }
    ParamParse(u"");
}

// When the player answers "Please log in again", the client also sends the name of the last played character. The
// player can't change it there, so it must be one of the account's.
TEST(CharacterSelect, RepeatedLoginNeverSendsAnotherAccountsCharacter) {
    // Off for the first deletion, which has to succeed, and then on, so that the later ones are
    // refused and lead to the password.
    bool hasLoginExpired = false;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      constexpr u32 logInAgain = 14;
                      if (!hasLoginExpired || link.Kind() != ServerKind::Auth ||
                          record[0] != AuthDeleteCharacter.MsgCode)
                          return false;
                      link.Send(AUTH_MSG_RESULT, record[1], logInAgain);
                      return true;
                  }});
    player.LogIn(u"crowd@practice");
    const auto deleteCharacter = [&](const char16_t* name) {
        player.SelectCharacter(StrToUtf8(name));
        player.Click("\"Delete\"");
        player.Type(name);
        player.PressKey(EvtKeyEnter);
    };
    deleteCharacter(u"Bram Willow");
    ASSERT_TRUE(player.WaitForText("\"3 of 7 slots used\""));
    hasLoginExpired = true;
    // Bram Willow belonged to the account until the deletion above, so the client must notice that
    // he has gone. Ada Practice is still there and may be sent as the last played character.
    const struct { const char16_t* lastPlayed; const char* sentCharacter; } cases[] = {
        {u"Another Accounts", "\"\""}, {u"Bram Willow", "\"\""}, {u"Ada Practice", "\"Ada Practice\""}};
    for (const auto& [lastPlayed, sentCharacter] : cases) {
        player.net.Do([=] { MsCliSetCharacter({}, lastPlayed); });
        deleteCharacter(u"Ysolde Marsh");
        ASSERT_TRUE(player.WaitForText("\"Password\""));
        player.net.ClearLog();
        player.Type(u"secret77");
        player.PressKey(EvtKeyEnter);
        EXPECT_TRUE(player.WaitForLog(std::string("bytes>, \"Ada Practice\", ") + sentCharacter)) << player.net.Log();
    }
}

TEST(CharacterSelect, RenamedCharacterKeepsSlotAndBelongings) {
    Player player;
    player.LogIn(u"crowd@practice");
    player.net.Do([] {
        PrSetString(PrStringSecurityCharacterName, u"Nameless");
        // A, B, N and Y are in slots 2 to 5, which reads as -ABNY--. The renamed character has to
        // stay in slot 4, first as Z and then as A.
        PrSetString(PrStringSlotOrder, u"\2\3\4\5");         // the first slot is free
    });
    player.SelectCharacter("Nameless");
    player.Click("\"Play\"");
    ASSERT_TRUE(player.WaitForText("can no longer be used"));
    player.Type(u"Bram Willow");                  // this name is taken
    player.PressKey(EvtKeyEnter);
    player.Click("\"OK\"");
    // The refused name is still in the field, so typing at its start makes Zed Bram Willow.
    player.PressKey(EvtKeyHome);
    player.Type(u"Zed ");
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.net.WaitUntil([&] { return GetSlotInitials(player) == u"-ABZY--"; }));

    const auto runAtServer = [&](const auto& action) {
        player.net.server.Do([&] { player.net.server.ForEachLink([&](ServerLink& link) { action(link.world); }); });
    };
    // Stored under the present name at the server; the gold is looked up under the next one at the
    // end.
    runAtServer([](ServerWorld& world) { world.inventories[u"Zed Bram Willow"].gold = 77; });
    player.Click("\"Rename\"");
    player.Type(u"Zed Bram Willow");
    player.PressKey(EvtKeyTab);
    player.Type(u"Aaron Oak");
    player.SaveScreenshot("CharacterRename");
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.WaitForText("renames now?"));
    EXPECT_EQ(player.net.Log().find("Aaron"), std::string::npos);
    player.Click("Several spaces");                // text outside the question, which stays open
    player.Click("\"Yes\"");
    // The button disappears with the paid rename, which is used up; waiting for both avoids a look
    // at the state in between.
    ASSERT_TRUE(player.net.WaitUntil([&] { return GetSlotInitials(player) == u"-ABAY--" && !IsDrawn("\"Rename\""); }))
        << player.net.Log() << GetDrawing();
    runAtServer([](ServerWorld& world) {
        EXPECT_EQ(world.inventories[u"Aaron Oak"].gold, 77) << "the character's belongings are lost";
    });
    player.net.Do([] { EXPECT_EQ(PrGetString(PrStringSecurityCharacterName), std::u16string(u"Aaron Oak")); });
}

// The server completes the deletion, although the player has stopped waiting for it.
TEST(CharacterSelect, CancelledDeletionIsShownIfServerCompletesIt) {
    for (const bool isCreatingAnother : {false, true}) {
        u32 requestId = 0;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
            if (link.Kind() != ServerKind::Auth || record[0] != AuthDeleteCharacter.MsgCode)
                return false;
            // Kept so that the test can answer later; until then, returning true leaves the client
            // waiting.
            requestId = record[1];
            return true;
        }});
        const auto clickThroughPages = [&](const char* button, std::initializer_list<const char*> titles) {
            for (const char* title : titles) {
                player.Click(button);
                ASSERT_TRUE(player.WaitForText(title)) << GetDrawing();
            }
        };
        player.LogIn(u"crowd@practice");
        player.SelectCharacter("Bram Willow");
        player.Click("\"Delete\"");
        player.Type(u"Bram Willow");
        player.PressKey(EvtKeyEnter);
        player.Click("\"Cancel\"");
        ASSERT_TRUE(player.net.WaitUntil([&] { return GetSlotInitials(player) == u"ABNY---"; }));
        if (isCreatingAnother) {
            player.Click("\"Create\"");
            clickThroughPages("\"Next\"", {"where to begin", "a profession", "a sex", "your looks"});
        }
        player.RunOnAuthServer([&](ServerLink& link) { link.Send(AUTH_MSG_RESULT, requestId, u32(GcResultOk)); });
        EXPECT_TRUE(player.net.WaitUntil([&] { return GetSlotInitials(player) == u"A-NY---"; })) << player.net.Log();
        if (isCreatingAnother) {
            // Goes on from the page where the answer came in, then all the way back: the pages
            // must have survived the change of the list.
            clickThroughPages("\"Next\"", {"height and colours"});
            clickThroughPages("\"Back\"", {"your looks", "a sex", "a profession", "where to begin", "What kind"});
            player.Click("\"Back\"");
        }
        EXPECT_TRUE(player.WaitForText("\"3 of 7 slots used\"")) << GetDrawing();
    }
}

// A paid rename is used up then, too.
TEST(CharacterSelect, CancelledRenameIsShownIfServerCompletesIt) {
    for (const bool isPaid : {false, true}) {
        SCOPED_TRACE(isPaid ? "paid" : "demanded by the server");
        u32 requestId = 0;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                          // The two ways use different messages, so the one that belongs to this
                          // turn is held back.
                          const u32 code = isPaid ? AuthPaidRename.MsgCode : AuthRenameCharacter.MsgCode;
                          if (link.Kind() != ServerKind::Auth || record[0] != code)
                              return false;
                          requestId = record[1];
                          return true;
                      }});
        player.LogIn(u"crowd@practice");
        player.SelectCharacter("Nameless");
        player.Click(isPaid ? "\"Rename\"" : "\"Play\"");
        if (isPaid) {
            // The paid rename asks for the present name first; Tab leads to the field for the new
            // one.
            player.Type(u"Nameless");
            player.PressKey(EvtKeyTab);
        }
        player.Type(u"Zed Willow");
        player.PressKey(EvtKeyEnter);
        if (isPaid)
            player.Click("\"Yes\"");
        ASSERT_TRUE(player.WaitForText("\"Connecting"));
        player.Click("\"Cancel\"");
        ASSERT_TRUE(player.net.WaitUntil([&] { return !IsDrawn("\"Connecting"); }));
        player.Click("\"Cancel\"");
        ASSERT_TRUE(player.net.WaitUntil([&] { return !IsDrawn("\"Cancel\""); }));
        ASSERT_EQ(GetSlotInitials(player), u"ABNY---");
        player.RunOnAuthServer([&](ServerLink& link) { link.Send(AUTH_MSG_RESULT, requestId, u32(GcResultOk)); });
        EXPECT_TRUE(player.net.WaitUntil([&] { return GetSlotInitials(player) == u"ABZY---"; })) << player.net.Log();
        // The button remains where the server demanded the rename, as nothing paid was used.
        EXPECT_EQ(IsDrawn("\"Rename\""), !isPaid);
    }
}

TEST(CharacterSelect, MissingOfferDoesNotPreventPlaying) {
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
        return link.Kind() == ServerKind::Auth && record[0] == AuthGetOffer.MsgCode;
    }});
    player.LogIn();
    player.Click("\"Play\"");
    // Two seconds stay well below that limit, so an entry seen now hasn't waited for the offer.
    player.AdvanceTime(2000);                       // after 10 seconds, requests no longer wait for others
    EXPECT_NE(player.TakeAllSent().find("enter map"), std::string::npos);
}

TEST(CharacterSelect, EnterSendsSelectedCharacterToServer) {
    Player player;
    player.LogIn(u"crowd@practice");
    player.SelectCharacter("Ysolde Marsh");
    EXPECT_TRUE(player.WaitForText("\"PvP character\""));
    player.net.ClearLog();
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.net.WaitUntil([&] { return player.net.Log().find("\"Ysolde Marsh\"") != std::string::npos; }));
}

TEST(CharacterSelect, UpdatesAfterCampaignIsBoughtElsewhere) {
    Player player;
    player.LogIn();
    const auto sendCampaigns = [&](u64 campaigns) {
        constexpr u64 features = 0;
        player.RunOnAuthServer(
            [&](ServerLink& link) { link.Send(AUTH_MSG_ACCESS, 0, &campaigns, &features, 0, nullptr); });
    };
    constexpr char refusal[] = "needs the campaign Hearthvale";
    sendCampaigns(0x24);
    EXPECT_TRUE(player.WaitForText(refusal));
    // 0x2D adds the bits 0 and 3 to 0x24. The message comes unasked while the screen is open, and
    // the refusal has to go without a new login.
    sendCampaigns(0x2D);
    EXPECT_TRUE(player.net.WaitUntil([&] { return !IsDrawn(refusal) && IsDrawn("\"The Salt Isles\""); }))
        << GetDrawing();
}

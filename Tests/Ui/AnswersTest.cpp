#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCli.h"
#include "Item/ItCliRequest.h"
#include "Item/ItCliSalvage.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/Guilds.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Tests/Ui/StoreSteps.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiError.h"
#include "Ui/UiGame.h"

#include <atomic>

// Tests what players see and can do after each request that expects an answer: if it is granted or refused, if no
// answer comes, and if an answer belongs to another request. Nothing may be sent or paid twice.
//
// To test another request, add a row to the table for its window or server. The practice servers are silent, and the
// loop below the table sends the answers.

namespace {

constexpr u32 REFUSED = 179;                        // a result of the auth server that has no text of its own
constexpr u32 NO_ANSWER_MS = 5100;                  // by then, the client doesn't wait for the game server any more
constexpr u32 SWEEPING_CUT = 3211, STAND_FIRM = 3212;       // skills

// A base class, because it must exist before the servers do.
struct Silence { std::atomic<bool> isSilent = false; };

// A player in the town whose game server doesn't answer. The test sends the answers.
class AnswersTest : Silence, public ItemStage {
protected:
    AnswersTest()
        : ItemStage(SERVER_TOWN, {.answer = [this](ServerLink& link, const u32*) {
                        return isSilent && link.Kind() == ServerKind::Game;
                    }}) {
        isSilent = true;
        TakeAllSent();
    }
};

// A player whose auth server doesn't answer requests with these codes while it is silent.
class AuthPlayer : Silence, public Player {
public:
    explicit AuthPlayer(std::initializer_list<u32> codes)
        : Player(0, {.answer = [this, codes = std::vector(codes)](ServerLink& link, const u32* record) {
                     if (!isSilent || link.Kind() != ServerKind::Auth || !std::ranges::count(codes, record[0]))
                         return false;
                     m_serialNumber = record[1];
                     return true;
                 }}) {
        SetSilent(true);
    }
    void SetSilent(bool newState) { isSilent = newState; }
    void Answer(u32 result) { AnswerTo(m_serialNumber, result); }
    void AnswerEarlierRequest() { AnswerTo(m_serialNumber - 1, GcResultOk); }

private:
    void AnswerTo(u32 serialNumber, u32 result) {
        RunOnAuthServer([=](ServerLink& link) { link.Send(AUTH_MSG_RESULT, serialNumber, result); });
        AdvanceTime(300);
    }
    std::atomic<u32> m_serialNumber = 0;            // of the last request without an answer
};

class VendorAnswers : public AnswersTest {
protected:
    static constexpr u32 OFFERED = 200, UPGRADE = 30'001, MATERIAL_BATCH = 10;
    static constexpr u32 BRENNA_HOLT = 1, CORVIN_ASHBY = 2;        // heroes

    void Offer(const std::function<void(ServerLink& link)>& send) {
        RunOnServer([&](ServerLink& link) {
            link.Send(MSG_OFFER_VENDOR, SERVER_MERCHANT);
            send(link);
        });
        Settle();
    }
    void OfferService(u32 kind, u32 price = 0) {
        Offer([=](ServerLink& link) { link.Send(MSG_OFFER_PRICE, kind, price); });
    }
    void OfferGuildServices() {
        constexpr u32 allServices = ~0u, ownedServices = 0;
        Receive(MSG_GOLD_GAINED, OWN, 90'000);
        Offer([=](ServerLink& link) {
            link.Send(MSG_OFFER_TWO_VALUES, VENDOR_GUILD_SERVICE, allServices, ownedServices);
        });
    }
    void OfferSword(u32 kind, u32 wantedItem = 0) {     // `wantedItem`: what a collector takes for it
        Give(OFFERED, {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1});
        Offer([=](ServerLink& link) {
            const u32 items[] = {wantedItem, OFFERED};
            link.Send(MSG_FIRST_LIST, std::size(items), items);
            link.Send(MSG_OFFER_ITEMS, kind, u"");
        });
    }
    void OfferUpgrade() {
        constexpr u32 fighter = 1, upgradeKind = 603 << 20, unlockCost = 614 << 20;
        Receive(MSG_ITEM, UPGRADE, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, fighter, 0, 0, 0, 1,
                ServerLiteral(u"Rune of Brawn").c_str(), 2, upgradeKind, unlockCost | 200);
        OfferService(VENDOR_UNLOCK_ITEM);
        Receive(MSG_FIRST_LIST, 1, &UPGRADE);
        Receive(MSG_UPGRADES_TO_UNLOCK, VENDOR_UNLOCK_ITEM);
    }
    void OfferMaterials(u32 kind) {
        constexpr u32 usualPrice = 110;
        Give(OFFERED, {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}});
        Offer([=](ServerLink& link) {
            link.Send(MSG_OFFER_MATERIALS, kind, ITEM_TYPE_MATERIAL, MATERIAL_BATCH, 0);
            link.Send(MSG_FIRST_LIST, 1, &OFFERED);
            link.Send(MSG_SECOND_LIST, 1, &usualPrice);
            link.Send(MSG_VENDOR_PRICES, kind);
        });
    }
    // Returns the request for what the player has chosen in a list.
    static std::string FormatChoice(u32 kind, u32 choice) { return StrFormat("answer %u", kind << 24 | choice); }
    // The player asks for the price of an item, and the server names it.
    void Quote(u32 item, u32 price) {
        Click("Ask the price");
        Receive(MSG_ITEM_PRICE, item, price);
        Receive(MSG_ITEM_PRICE, item, 2 * price);   // answers no request
        TakeAllSent();
    }
};

enum AfterSuccess { CAN_REPEAT, CANNOT_REPEAT, WINDOW_CLOSES };

// The only deal that is missing here is VENDOR_SELL: players can sell several items before the first answer.
TEST_F(VendorAnswers, DealsArePaidOnceAndCanBeRepeatedIfRefused) {
    constexpr u32 noGold = 3, ownFaction = 0;
    const struct {
        u32 kind;                                   // VENDOR_...
        std::function<void()> open;
        const char* button;
        std::string request;
        AfterSuccess afterSuccess;
        const char* result = "";                    // shown after a success
        std::function<void()> choose = [] {};       // what the player does before each click on the button
    } deals[] = {
        {VENDOR_ACCOUNT_NAME, [&] { OfferService(VENDOR_ACCOUNT_NAME); }, "\"Use this name\"",
         "name account 0, \"Ada Practice\"", WINDOW_CLOSES, "now known as Ada Practice",
         [&] {
             Click("\"Use this name\"");
             Type(u"Ada Practice");
         }},
        {VENDOR_BUY, [&] { OfferSword(VENDOR_BUY); }, "\"Buy\"",
         "vendor deal quantities 1, 120, [], <0 bytes>, 0, [200], <1 bytes>", CAN_REPEAT},
        {VENDOR_COLLECT, [&] { OfferSword(VENDOR_COLLECT, FEATHERS); }, "\"Exchange\"",
         "vendor deal quantities 2, 0, [14], <1 bytes>, 0, [200], <1 bytes>", CAN_REPEAT},
        {VENDOR_CRAFT, [&] { OfferSword(VENDOR_CRAFT); }, "\"Craft\"",
         "vendor deal quantities 3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>", CAN_REPEAT},
        {VENDOR_CUSTOMIZE, [&] { OfferService(VENDOR_CUSTOMIZE, 10); }, "\"Customise\"",
         "vendor deal 4, 10, [3], 0, []", CANNOT_REPEAT},
        {VENDOR_GUILD_SERVICE, [&] { OfferGuildServices(); }, "\"Hire\"", "buy hall service 10000, 1, []",
         CANNOT_REPEAT, "New in your hall"},
        {VENDOR_GUILD_FACTION,
         [&] {
             Receive(MSG_GUILD_FACTION, SERVER_GUILD, ownFaction, 700);
             Receive(MSG_COUNTER_CHANGED, u32(COUNTER_FACTION_1), 5000);
             Offer([=](ServerLink& link) { link.Send(MSG_OFFER_ONE_VALUE, VENDOR_GUILD_FACTION, ownFaction); });
             Click("Your name");
             Type(u"Ada Practice");
         },
         "\"Give\"", "donate to faction 0, 0, 5000", CAN_REPEAT},
        {VENDOR_GUILD_CAPE,
         [&] {
             Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
             OfferService(VENDOR_GUILD_CAPE, 10);
             enum : u32 { PATTERN_PICKER = 4, NEXT_PATTERN = 2 };
             Click(FindOnVendorPage(0, {PATTERN_PICKER, NEXT_PATTERN}));
         },
         "\"Accept\"", "change cape 10, 135, 132, 63, 1, 7, 12, 0", WINDOW_CLOSES},
        {VENDOR_GUILD_REGISTER,
         [&] {
             Receive(MSG_NO_GUILD);
             OfferService(VENDOR_GUILD_REGISTER, 100);
             Type(u"Mill Wardens");
             PressKey(EvtKeyTab);
             Type(u"Mill");
         },
         "\"Accept\"", "found guild 100, \"Mill Wardens\", \"Mill\"", WINDOW_CLOSES},
        {VENDOR_LEARN_SKILL,
         [&] {
             RunOnServer(ServerOpenTutor);
             Click("\"Sweeping Cut");
         },
         "\"Learn\"", FormatChoice(VENDOR_LEARN_SKILL, SWEEPING_CUT), CANNOT_REPEAT},
        {VENDOR_TRADER_BUY, [&] { OfferMaterials(VENDOR_TRADER_BUY); }, "\"Buy\"", "vendor deal 12, 120, [], 0, [200]",
         CAN_REPEAT, "", [&] { Quote(OFFERED, 120); }},
        {VENDOR_TRADER_SELL, [&] { OfferMaterials(VENDOR_TRADER_SELL); }, "\"Sell\"", "vendor deal 13, 0, [12], 90, []",
         CAN_REPEAT, "", [&] { Quote(TIMBER, 90); }},
        {VENDOR_UNLOCK_HERO,
         [&] {
             OfferService(VENDOR_UNLOCK_HERO);
             Receive(MSG_HEROES_TO_UNLOCK, VENDOR_UNLOCK_HERO, 1, BRENNA_HOLT, 77, 0, 0, 0);
         },
         "\"Unlock\"", FormatChoice(VENDOR_UNLOCK_HERO, BRENNA_HOLT), CANNOT_REPEAT,
         "Brenna Holt is unlocked already."},
        {VENDOR_UNLOCK_ITEM,
         [&] {
             OfferUpgrade();
             Click("Rune of Brawn");
         },
         "\"Unlock\"", "vendor deal quantities 15, 0, [], <0 bytes>, 0, [30001], <1 bytes>", CANNOT_REPEAT},
        {VENDOR_UNLOCK_SKILL,
         [&] {
             RunOnServer(ServerOpenTutor);
             Click("\"Unlock skills");
             Click("\"Stand Firm");
         },
         "\"Unlock\"", FormatChoice(VENDOR_UNLOCK_SKILL, STAND_FIRM), CANNOT_REPEAT},
    };
    for (const auto& deal : deals) {
        SCOPED_TRACE(StrFormat("vendor kind %u", deal.kind));
        const bool canOrderMore = deal.kind == VENDOR_BUY;      // without waiting for the answer
        const auto refuse = [&] {
            Receive(MSG_DEAL_FAILED, deal.kind, noGold);
            EXPECT_TRUE(WaitForText("You do not have enough gold."));
            Click("\"OK\"");
        };
        const auto order = [&](const char* occasion) {
            deal.choose();
            Click(deal.button, 2);
            EXPECT_EQ(TakeAllSent(), deal.request) << occasion;
        };
        deal.open();
        TakeAllSent();
        order("the first time");
        AdvanceTime(10'000, 1000);
        Receive(MSG_DEAL_DONE, VENDOR_SELL);
        Receive(MSG_DEAL_FAILED, VENDOR_SELL, noGold);
        Click(deal.button);
        EXPECT_EQ(TakeAllSent(), canOrderMore ? deal.request : "") << "the server hasn't answered this deal yet";
        EXPECT_FALSE(IsDrawn("\"OK\"") || IsDrawn("\"Cancel\"")) << "there is nothing to report or to ask";
        for (u32 i = 0; i < 1u + canOrderMore; ++i)
            refuse();
        order("after a refusal");
        refuse();
        Receive(MSG_DEAL_DONE, deal.kind);
        EXPECT_TRUE(IsDrawn(deal.button)) << "this answer belongs to no order";
        order("after another refusal");

        if (deal.kind == VENDOR_LEARN_SKILL)
            Receive(MSG_SKILL_LEARNT, SWEEPING_CUT, 1);
        else
            Receive(MSG_DEAL_DONE, deal.kind);
        EXPECT_TRUE(WaitForText(deal.result));
        EXPECT_EQ(FindFrame(GM_WINDOW_VENDOR) == 0, deal.afterSuccess == WINDOW_CLOSES);
        if (deal.afterSuccess == CAN_REPEAT)
            order("after a success");
        if (deal.afterSuccess == CANNOT_REPEAT)
            Click(deal.button);
        EXPECT_EQ(TakeAllSent(), "");
    }
}

// The player selects something else before the answer arrives.
TEST_F(VendorAnswers, AnswerIsForWhatWasOrdered) {
    constexpr u32 learntElsewhere = 3213;
    const struct {
        u32 kind;                                   // VENDOR_...
        std::function<void()> open;
        const char *ordered, *other, *button;
        std::string request, nextRequest;
    } deals[] = {
        {VENDOR_GUILD_SERVICE, [&] { OfferGuildServices(); }, "\"Storekeeper\"", "\"Material dealer\"", "\"Hire\"",
         "buy hall service 10000, 1, []", "buy hall service 50000, 3, []"},
        {VENDOR_LEARN_SKILL, [&] { RunOnServer(ServerOpenTutor); }, "\"Sweeping Cut", "\"Stand Firm", "\"Learn\"",
         FormatChoice(VENDOR_LEARN_SKILL, SWEEPING_CUT), FormatChoice(VENDOR_LEARN_SKILL, STAND_FIRM)},
        {VENDOR_UNLOCK_HERO,
         [&] {
             Receive(MSG_COUNTER_CHANGED, u32(COUNTER_REWARD), 9000);
             OfferService(VENDOR_UNLOCK_HERO);
             Receive(MSG_HEROES_TO_UNLOCK, VENDOR_UNLOCK_HERO, 2, BRENNA_HOLT, 77, 0, 0, 0, CORVIN_ASHBY, 77, 0, 0, 0);
         },
         "\"Brenna Holt", "\"Corvin Ashby", "\"Unlock\"", FormatChoice(VENDOR_UNLOCK_HERO, BRENNA_HOLT),
         FormatChoice(VENDOR_UNLOCK_HERO, CORVIN_ASHBY)},
        {VENDOR_UNLOCK_SKILL,
         [&] {
             RunOnServer(ServerOpenTutor);
             Click("\"Unlock skills");
         },
         "\"Stand Firm", "\"Sweeping Cut", "\"Unlock\"", FormatChoice(VENDOR_UNLOCK_SKILL, STAND_FIRM),
         FormatChoice(VENDOR_UNLOCK_SKILL, SWEEPING_CUT)},
    };
    for (const auto& deal : deals) {
        SCOPED_TRACE(StrFormat("vendor kind %u", deal.kind));
        const auto order = [&](const char* name) {
            Click(name);
            Click(deal.button);
            return TakeAllSent();
        };
        deal.open();
        TakeAllSent();
        EXPECT_EQ(order(deal.ordered), deal.request);
        Receive(MSG_SKILL_LEARNT, learntElsewhere, 1);
        EXPECT_EQ(order(deal.other), "") << "the server hasn't answered yet";
        if (deal.kind == VENDOR_LEARN_SKILL)
            Receive(MSG_SKILL_LEARNT, SWEEPING_CUT, 1);
        else
            Receive(MSG_DEAL_DONE, deal.kind);
        EXPECT_EQ(order(deal.ordered), "") << "the player has it already";
        EXPECT_EQ(order(deal.other), deal.nextRequest);
    }
}

TEST_F(VendorAnswers, TraderCompletesOneDealBeforeTheNext) {
    OfferMaterials(VENDOR_TRADER_SELL);
    Quote(TIMBER, 90);
    Click("\"Sell\"", 2);
    Receive(MSG_ITEM_REMOVED, FEATHERS);            // the trader has taken the timber only when that is gone
    Click("10 Linen");
    EXPECT_FALSE(IsDrawn("Ask the price"));
    EXPECT_EQ(TakeAllSent(), "vendor deal 13, 0, [12], 90, []");
    Receive(MSG_DEAL_DONE, VENDOR_TRADER_SELL);
    Receive(MSG_ITEM_QUANTITY, LINEN, 10);
    Quote(LINEN, 60);
    Click("\"Sell\"");
    EXPECT_EQ(TakeAllSent(), "vendor deal 13, 0, [13], 60, []");
}

// A request to the auth server, made on a screen before the game.
struct AccountRequest {
    const char* name;
    u32 code;
    std::function<void(AuthPlayer& player)> open;
    void (*send)(Player& player);                   // called again after a refusal and after a cancellation
    const char* request;                            // a part of it
    const char* result;                             // shown after a success, if that is a new text
    bool isLoggedOutIfRefused = false;
};
class AccountAnswers : public testing::TestWithParam<AccountRequest> {};

TEST_P(AccountAnswers, RequestIsSentOnceAndCanBeRepeatedUnlessGranted) {
    const AccountRequest& c = GetParam();
    AuthPlayer player({c.code});
    const auto send = [&] {
        c.send(player);
        player.net.Window().Key(EvtKeyEnter);
        for (const char* otherButton : {"\"Play\"", "\"Back\""})       // they don't work until the answer
            if (IsDrawn(otherButton))
                player.Click(otherButton);
        player.AdvanceTime(3500);                   // by then, a box offers to cancel the request
        const std::string sent = player.TakeAllSent();
        EXPECT_TRUE(sent.find(c.request) != sent.npos && sent.find("; ") == sent.npos) << sent;
    };
    c.open(player);
    player.TakeAllSent();
    send();
    player.AnswerEarlierRequest();
    player.Answer(REFUSED);
    EXPECT_TRUE(player.WaitForText("Something went wrong. (179"));
    player.Click("\"OK\"");
    if (c.isLoggedOutIfRefused) {
        EXPECT_TRUE(player.WaitForText("\"Forgotten password\""));
        return;
    }
    send();
    player.Click("\"Cancel\"");
    player.AdvanceTime(300);
    EXPECT_FALSE(IsDrawn("\"Connecting\""));

    player.SetSilent(false);
    c.send(player);
    EXPECT_TRUE(player.WaitForText(c.result));
    const std::string sent = player.TakeAllSent();
    EXPECT_NE(sent.find(c.request), sent.npos) << sent;
}

void LogInAndSelect(Player& player, const std::string& character) {
    player.LogIn(u"crowd@practice");
    player.SelectCharacter(character);
}
void PressEnter(Player& player) { player.PressKey(EvtKeyEnter); }
void TypePassword(Player& player) {
    player.Type(u"secret77");
    player.PressKey(EvtKeyEnter);
}

const AccountRequest ACCOUNT_REQUESTS[] = {
    {"LogIn", AuthLogin.MsgCode,
     [](Player& player) {
         player.Type(u"ann@practice");
         player.PressKey(EvtKeyTab);
     },
     TypePassword,
     "log in <16 bytes>, <16 bytes>, \"\", \"\"", "\"Ada Practice\""},
    {"LogInAgain", AuthLogin.MsgCode,
     [](AuthPlayer& player) {
         constexpr u32 loggedOut = 14;
         player.SetSilent(false);
         player.EnterWorld();
         player.SetSilent(true);
         player.OpenWindow(GM_WINDOW_FRIENDS);
         player.net.Do([] { UiErrorShowResult(0, 0, loggedOut); });
     },
     TypePassword,
     "log in <16 bytes>, <16 bytes>", "Type a name to add a friend"},
    {"Mail", AuthValidation.MsgCode,
     [](Player& player) {
         player.TypeLogin(u"mail@practice");
         player.WaitForText("Send the e-mail");
     },
     [](Player& player) { player.Click("Send the e-mail"); }, "another mail", "Another e-mail is on its way"},
    {"Address", AuthChangeAccountName.MsgCode,
     [](Player& player) {
         player.TypeLogin(u"mail@practice");
         player.Click("Change the address");
         for (u32 i = 0; i < 2; ++i) {
             player.Type(u"bea@practice.test");
             player.PressKey(EvtKeyTab);
         }
     },
     TypePassword,
     "<20 bytes>, <20 bytes>, \"bea@practice.test\"", "is now called bea@practice.test"},
    {"Card", AuthMatrixAnswer.MsgCode,
     [](Player& player) {
         player.TypeLogin(u"card@practice");
         player.Click("\"4\"");
     },
     [](Player& player) { player.Click("\"Send\""); }, "card answer", "", true},
    {"Play", AuthPlayCharacter.MsgCode, [](Player& player) { LogInAndSelect(player, "Bram Willow"); }, PressEnter,
     "play character \"Bram Willow\"", "\"7 Archer\""},
    {"EnterMap", AuthEnterMap.MsgCode, [](Player& player) { player.LogIn(); }, PressEnter, "enter map 1, 796, 0, 0, 0",
     "", true},
    {"Delete", AuthDeleteCharacter.MsgCode, [](Player& player) { LogInAndSelect(player, "Bram Willow"); },
     [](Player& player) {
         player.Click("\"Delete\"");
         player.Click("\"Cancel\"");
         player.Click("\"Delete\"");
         player.Type(u"Bram Willow");
         player.PressKey(EvtKeyEnter);
     },
     "delete character \"Bram Willow\"", "3 of 7 slots used"},
    {"Rename", AuthRenameCharacter.MsgCode,
     [](Player& player) {
         LogInAndSelect(player, "Nameless");
         player.Click("\"Play\"");
         player.Type(u"Zed Willow");
     },
     PressEnter, "rename character \"Nameless\", \"Zed Willow\"", ""},
    {"PaidRename", AuthPaidRename.MsgCode,
     [](Player& player) {
         LogInAndSelect(player, "Bram Willow");
         player.Click("\"Rename\"");
         player.Type(u"Bram Willow");
         player.PressKey(EvtKeyTab);
         player.Type(u"Aaron Oak");
     },
     [](Player& player) {
         player.PressKey(EvtKeyEnter);
         player.Click("\"Yes\"");
     },
     "paid rename \"Bram Willow\", \"Aaron Oak\"", ""},
    {"StoreLogin", AuthStoreLink.MsgCode,
     [](Player& player) {
         OpenStore(player);
         CheckOutCharacterSlot(player);
         ClickWhenStill(player, "I have one");
         FillFields(player, {u"ann", u"hunter22"});
     },
     [](Player& player) { ClickWhenStill(player, "\"Next\""); }, "link to the store", "Billing address"},
    {"StoreAccount", AuthStoreBillingForm.MsgCode,
     [](Player& player) {
         OpenStore(player);
         CheckOutCharacterSlot(player);
         FillInStoreAccount(player);
     },
     [](Player& player) { ClickWhenStill(player, "\"Next\""); }, "billing form", "Billing address"},
};
INSTANTIATE_TEST_SUITE_P(, AccountAnswers, testing::ValuesIn(ACCOUNT_REQUESTS),
                         [](const auto& info) { return info.param.name; });

// The server carries out a request that the player has cancelled, while another character is being renamed.
TEST(RenameAnswers, DialogWaitsForAnswerForItsCharacter) {
    AuthPlayer player({AuthPaidRename.MsgCode});
    const auto rename = [&](const char16_t* oldName, const char16_t* newName) {
        player.Click("\"Rename\"");
        player.Type(oldName);
        player.PressKey(EvtKeyTab);
        player.Type(newName);
        player.PressKey(EvtKeyEnter);
        player.Click("\"Yes\"");
        player.AdvanceTime(3500);
    };
    LogInAndSelect(player, "Bram Willow");
    rename(u"Bram Willow", u"Aaron Oak");
    for (u32 i = 0; i < 2; ++i) {                   // closes the box that waits for the server, and then the dialog
        player.Click("\"Cancel\"");
        player.AdvanceTime(300);
    }
    player.PressKey(EvtKeyRight);
    rename(u"Nameless", u"Zed Willow");
    player.AnswerEarlierRequest();
    EXPECT_TRUE(IsDrawn("\"Connecting"));
    player.Answer(GcResultOk);
    EXPECT_TRUE(player.WaitForText("\"Zed Willow\""));
    EXPECT_FALSE(IsDrawn("\"Connecting"));
}

TEST(CreationAnswers, CharacterIsCreatedOnceAndNotLost) {
    std::atomic<bool> isGameSilent = true, isAuthSilent = true;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      return link.Kind() == ServerKind::Game ? isGameSilent && record[0] == REQUEST_CREATE_CHARACTER
                                                             : isAuthSilent && record[0] == AuthPlayCharacter.MsgCode;
                  }});
    player.LogIn(u"new@practice");
    player.ClickThroughCreation();
    player.Type(u"Wren Ashby");
    player.TakeAllSent();
    const auto create = [&] {
        player.PressKey(EvtKeyEnter);
        player.PressKey(EvtKeyEnter);
        player.Click("\"Create\"", 2);
        player.AdvanceTime(10'000, 100);
        EXPECT_EQ(player.TakeAllSent(), "create character \"Wren Ashby\", <8 bytes>");
    };
    create();
    constexpr u32 nameTaken = 29;
    player.Receive(MSG_CREATION_REFUSED, nameTaken);
    EXPECT_TRUE(player.WaitForText("The name Wren Ashby is taken."));
    player.Click("\"OK\"");
    create();
    player.Receive(MSG_CREATION_REFUSED, nameTaken);
    player.Click("\"OK\"");

    isGameSilent = false;                           // the character is created, but can't be selected
    player.PressKey(EvtKeyEnter);
    player.AdvanceTime(3500);
    player.Click("\"Cancel\"");
    isAuthSilent = false;
    ASSERT_TRUE(player.WaitForText("\"Forgotten password\""));
    TypePassword(player);
    EXPECT_TRUE(player.WaitForText("\"1 of 4 slots used\""));
}

// A way to pay in the store.
struct Payment {
    const char* name;
    u32 code;
    void (*prepare)(Player& player);
    void (*fillIn)(Player& player);                 // what the player types before each order
    const char* button;
    const char* request;
};
class StoreAnswers : public testing::TestWithParam<Payment> {
protected:
    AuthPlayer player = AuthPlayer({GetParam().code});

    StoreAnswers() {
        OpenStore(player);
        GetParam().prepare(player);
        player.TakeAllSent();
    }
    // Does everything that could send the order twice.
    void Order() {
        GetParam().fillIn(player);
        player.Click(GetParam().button, 2);
        player.PressKey(EvtKeyEnter);
        player.AdvanceTime(20'000, 1000);
        player.PressKey(EvtKeyEscape);
        player.Click(GetParam().button);
        EXPECT_EQ(player.TakeAllSent(), GetParam().request);
    }
};

TEST_P(StoreAnswers, OrderIsPaidOnceAndCanBeRepeatedIfRefused) {
    Order();
    player.AnswerEarlierRequest();
    EXPECT_TRUE(IsDrawn("Please wait..."));
    player.Answer(REFUSED);
    EXPECT_FALSE(IsDrawn("Please wait..."));
    EXPECT_TRUE(IsDrawn("Something went wrong. (179")) << GetDrawing();
    player.Click("\"OK\"");
    player.SetSilent(false);
    GetParam().fillIn(player);
    player.Click(GetParam().button, 2);
    EXPECT_TRUE(player.WaitForText("48201"));      // the number of the order
    player.AdvanceTime(601'000, 1000);              // the time for the answer is up
    player.PressKey(EvtKeyEnter);
    ClickWhenStill(player, "Keep shopping");
    ClickWhenStill(player, "\"Checkout\"");
    player.AdvanceTime(2000);
    EXPECT_EQ(player.TakeAllSent(), GetParam().request) << "the cart is empty";
}

TEST_P(StoreAnswers, UnansweredOrderIsReportedAfterTenMinutes) {
    Order();
    player.AdvanceTime(601'000, 1000);
    EXPECT_TRUE(player.WaitForText("may have been carried out"));
    player.SaveScreenshot("StoreUnanswered");
    player.Click("\"OK\"");
    ClickWhenStill(player, "\"Play\"");
    EXPECT_TRUE(player.WaitUntil(GmViewGetFrame));
}

const Payment PAYMENTS[] = {
    {"Card", AuthStorePay.MsgCode,
     [](Player& player) {
         CheckOutCharacterSlot(player);
         LogInToStore(player);
         FillInCheckout(player);
     },
     [](Player&) {}, "\"Buy\"", "pay"},
    {"Phone", AuthStorePhonePay.MsgCode,
     [](Player& player) {
         ClickWhenStill(player, "\"Character slot\"");
         ClickWhenStill(player, "Pay by phone");
         LogInToStore(player);
         ClickWhenStill(player, "Make a call");
         player.WaitForText("555 0142");
         player.SaveScreenshot("StorePhone");
     },
     [](Player& player) { player.Type(u"9876"); }, "\"Send\"", "pay by phone"},
};
INSTANTIATE_TEST_SUITE_P(, StoreAnswers, testing::ValuesIn(PAYMENTS),
                         [](const auto& info) { return info.param.name; });

// The player changes the cart while the server is still calculating the total.
TEST(StoreQuotes, NothingCanBeBoughtAtTotalOfEarlierCart) {
    Relay relay;
    Player player(relay.Port());
    relay.ConnectTo(player.net.server.Port());
    OpenStore(player);
    CheckOutCharacterSlot(player);
    LogInToStore(player);
    FillInCheckout(player);
    player.TakeAllSent();
    Stage& window = player.net.Window();
    const Vec2 quantity = player.FindText("\"1\""), buy = player.FindText("\"Buy\"");
    const auto setQuantity = [&](const char16_t* number) {
        window.Click(quantity.x, quantity.y, 2);
        player.Type(number);
        window.Key(EvtKeyEnter);
    };
    setQuantity(u"2");
    relay.Hold(Relay::AUTH);
    player.AdvanceTime(1500);                       // the request is sent after a second
    setQuantity(u"3");
    player.net.ClearLog();
    relay.Restore();
    player.net.WaitForEvent(GcEventStoreQuote);
    window.Click(buy.x, buy.y);
    EXPECT_EQ(player.TakeAllSent(), "total? [3], [2]");
    EXPECT_TRUE(player.WaitForText("$16.47"));
    window.Click(buy.x, buy.y);
    EXPECT_EQ(player.TakeAllSent(), "total? [3], [3]; pay");
}

TEST(StoreQuotes, TotalIsRequestedAgainIfServerIsBusy) {
    constexpr u32 busy = 34;
    AuthPlayer player({AuthStoreQuote.MsgCode});
    OpenStore(player);
    CheckOutCharacterSlot(player);
    LogInToStore(player);
    ASSERT_TRUE(player.WaitForLog("total?"));
    player.TakeAllSent();
    for (u32 i = 0; i < 2; ++i) {
        player.Answer(busy);
        player.AdvanceTime(1500);
        EXPECT_EQ(player.TakeAllSent(), "total? [3], [1]");
    }
}

// The answers of the server contain the transaction number of the request.
class GuildAnswers : public AnswersTest {
protected:
    static constexpr u32 OTHER_GUILD = 2;

    GuildAnswers() {
        Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
        SendGuild(*this, {OTHER_GUILD, u"Mill Wardens"});
        SendAlly(*this, OTHER_GUILD, GUILD_ALLY_MEMBER);
        OpenWindow(GM_WINDOW_GUILD);
        TakeAllSent();
    }
    // Only a guild that doesn't lead the alliance can leave it.
    void JoinAlliance() {
        SendAlly(*this, SERVER_GUILD, GUILD_ALLY_MEMBER);
        SendAlly(*this, OTHER_GUILD, GUILD_ALLY_LEADING);
    }
};

TEST_F(GuildAnswers, EachRequestReportsItsOwnResultOnce) {
    const struct {
        GuildTransactionKind kind;
        const char16_t* name;
        const char *request, *successText, *refusalText;
        u32 index = 0;                              // of the invitation or the guild
    } requests[] = {
        {GUILD_TX_DEMOTE, u"Pell Harrow", "demote guild member %u, \"Pell Harrow\"",
         "Pell Harrow is an ordinary member now.", "Only the leader can demote Pell Harrow."},
        {GUILD_TX_MAKE_LEADER, u"Pell Harrow", "hand over guild %u, \"Pell Harrow\"",
         "Pell Harrow leads the guild now.", "Only the leader can hand over the guild."},
        {GUILD_TX_LEAVE_AS_LEADER, u"Lantern Keepers", "leave guild %u", "Lantern Keepers has been disbanded.",
         "Lantern Keepers needs another leader"},
        {GUILD_TX_ACCEPT_ALLIANCE_INVITE, u"Mill Wardens", "accept guild invitation %u, <16 bytes>, 0",
         "Your guild has joined the alliance of Mill Wardens.", "Joining the alliance (Mill Wardens) has failed."},
        {GUILD_TX_ACCEPT_MEMBER_INVITE, u"Mill Wardens", "accept guild invitation %u, <16 bytes>, 2",
         "Welcome to Mill Wardens.", "Joining the guild (Mill Wardens) has failed.", 1},
        {GUILD_TX_INVITE_GUILD, u"Mill Wardens", "invite to guild %u, \"Mill Wardens\", 0",
         "You have invited Mill Wardens into the alliance.", "Your rank does not let you invite Mill Wardens."},
        {GUILD_TX_DECLINE_INVITE, u"Mill Wardens", "decline guild invitation %u, <16 bytes>, 0",
         "You have declined the invitation from Mill Wardens.", "Declining the invitation (Mill Wardens) has failed."},
        {GUILD_TX_DECLINE_MEMBER_INVITE, u"Mill Wardens", "decline guild invitation %u, <16 bytes>, 2",
         "You have declined to join Mill Wardens.", "Declining the invitation (Mill Wardens) has failed.", 1},
        {GUILD_TX_INVITE_GUEST, u"Ida Corrin", "invite to guild %u, \"Ida Corrin\", 1",
         "You have invited Ida Corrin as a guest.", "Your rank does not let you invite Ida Corrin."},
        {GUILD_TX_INVITE_MEMBER, u"Ida Corrin", "invite to guild %u, \"Ida Corrin\", 2",
         "You have invited Ida Corrin into the guild.", "Your rank does not let you invite Ida Corrin."},
        {GUILD_TX_REMOVE_GUEST, u"Ida Corrin", "remove guest %u, \"Ida Corrin\"", "Ida Corrin is no longer a guest.",
         "Your rank does not let you remove Ida Corrin."},
        {GUILD_TX_REMOVE_GUILD, u"Mill Wardens", "remove ally %u, 2",
         "Mill Wardens has been expelled from the alliance.", "Only the alliance's leader can expel Mill Wardens.",
         OTHER_GUILD},
        {GUILD_TX_KICK, u"Pell Harrow", "remove guild member %u, \"Pell Harrow\"",
         "Pell Harrow has been expelled from the guild.", "Your rank does not let you remove Pell Harrow."},
        {GUILD_TX_LEAVE_ALLIANCE, u"Mill Wardens", "leave alliance %u",
         "Your guild has left the alliance of Mill Wardens.", "Leaving the alliance (Mill Wardens) has failed."},
        {GUILD_TX_LEAVE, u"Lantern Keepers", "leave guild %u", "You have left Lantern Keepers.",
         "Leaving the guild (Lantern Keepers) has failed."},
        {GUILD_TX_PROMOTE, u"Pell Harrow", "promote guild member %u, \"Pell Harrow\"", "Pell Harrow is an officer now.",
         "Your rank does not let you promote Pell Harrow."},
        {GUILD_TX_CANCEL_GUILD_INVITE, u"Mill Wardens", "cancel guild invitation %u, 0, \"Mill Wardens\"",
         "The invitation to Mill Wardens has been withdrawn.",
         "Your rank does not let you withdraw the invitation to Mill Wardens."},
        {GUILD_TX_CANCEL_MEMBER_INVITE, u"Ida Corrin", "cancel guild invitation %u, 2, \"Ida Corrin\"",
         "The invitation to Ida Corrin has been withdrawn.",
         "Your rank does not let you withdraw the invitation to Ida Corrin."},
    };
    static_assert(std::size(requests) == GUILD_TX_END - 1);
    for (u32 kind : {GUILD_INVITE_ALLIANCE, GUILD_INVITE_MEMBER})
        SendGuildInvitation(*this, OTHER_GUILD, u"Mill Wardens", kind);
    JoinAlliance();
    for (const auto& c : requests) {
        SCOPED_TRACE(c.successText);
        const auto request = [&] {
            const u32 transaction = Query([&] { return GuildTransactionStart(c.kind, c.name, c.index); });
            EXPECT_EQ(TakeAllSent(), StrFormat(c.request, transaction));
            return transaction;
        };
        const u32 first = request(), second = request();
        Receive(MSG_GUILD_RESULT, second, GUILD_RANK_TOO_LOW);
        EXPECT_TRUE(WaitForText(c.refusalText));
        EXPECT_FALSE(IsDrawn(c.successText));
        Click("\"OK\"");
        Receive(MSG_GUILD_RESULT, second, GUILD_DONE);
        Settle();
        EXPECT_FALSE(IsDrawn(c.successText)) << "this request has already been answered";
        Receive(MSG_GUILD_RESULT, first, GUILD_DONE);
        EXPECT_TRUE(WaitForText(c.successText));
    }
}

TEST_F(GuildAnswers, ButtonsWaitForTheirOwnAnswer) {
    constexpr u32 invitedGuild = 3, hillGuard = 4, stoneChoir = 5;
    SendGuild(*this, {invitedGuild, u"Reed Singers"});
    SendAlly(*this, invitedGuild, GUILD_ALLY_INVITED);
    const auto receiveInvitations = [&] {
        SendGuildInvitation(*this, hillGuard, u"Hill Guard", GUILD_INVITE_ALLIANCE);
        SendGuildInvitation(*this, stoneChoir, u"Stone Choir", GUILD_INVITE_ALLIANCE);
    };
    const struct {
        const char *name, *button, *request;
        const char* otherName = nullptr;            // the button doesn't work for this guild either
        std::function<void()> prepare = [] {};
    } cases[] = {
        {"Mill Wardens (", "\"Expel\"", "remove ally "},
        {"Reed Singers", "\"Withdraw\"", "cancel guild invitation "},
        {"Lantern Keepers", "\"Leave\"", "leave alliance ", nullptr, [&] { JoinAlliance(); }},
        {"Hill Guard", "\"Decline\"", "decline guild invitation ", nullptr, receiveInvitations},
        {"Hill Guard", "\"Accept\"", "accept guild invitation ", "Stone Choir"},
    };
    net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {10, 150}, {446, 610}); });      // large enough for all
    Click("\"Alliance\"");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.request);
        const auto press = [&](const char* name) {
            Click(name);
            Click(c.button, 2);
            if (IsDrawn("\"Yes\""))
                Click("\"Yes\"", 2);
            return TakeAllSent();
        };
        const auto getTransaction = [&](const std::string& request) {
            const bool isExpected = request.starts_with(c.request) && request.find(';') == request.npos;
            EXPECT_TRUE(isExpected) << request;
            return isExpected ? u32(std::stoul(request.substr(std::strlen(c.request)))) : 0;
        };
        const auto refuse = [&](const std::string& request) {
            const u32 transaction = getTransaction(request);
            Receive(MSG_GUILD_RESULT, transaction - 1, GUILD_RANK_TOO_LOW);
            EXPECT_EQ(press(c.name), "") << "this answer belongs to another request";
            Receive(MSG_GUILD_RESULT, transaction, GUILD_RANK_TOO_LOW);
            Click("\"OK\"");
        };
        c.prepare();
        const std::string request = press(c.name);
        if (c.otherName)
            EXPECT_EQ(press(c.otherName), "");
        refuse(request);
        refuse(press(c.name));
        if (c.otherName) {
            Receive(MSG_GUILD_RESULT, getTransaction(press(c.otherName)), GUILD_DONE);
            Receive(MSG_GUILD_INVITATION_ENDED, GetGuildKey(stoneChoir).data(), GUILD_INVITE_ALLIANCE);
            EXPECT_EQ(press(c.name), "") << "the guild is still joining the other alliance";
            JoinAlliance();
            EXPECT_NE(press(c.name), "") << "the guild has joined";
        }
    }
}

class ItemAnswers : public AnswersTest {
protected:
    static constexpr u32 KIT = 100, AXE = 101, EDGE = 102;

    void StartSalvage() {
        constexpr u32 kitKind = 606 << 20 | KIT_SALVAGE << 8;
        Give(KIT, {100'958, {ITEM_MODEL_KIT, ITEM_TYPE_KIT, 0, 0, 5, ITEM_USABLE}, 1, kitKind, ITEM_NO_RECIPE,
                   FIRST_BAG_ID, 10});
        Give(AXE, {100'942, {ITEM_MODEL_SWORD, 2, 0, 0, 5, ITEM_PREFIX}, 1, 0, 1, FIRST_BAG_ID, 11});
        Give(EDGE, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
        net.Do([] { ItCliStartSalvage(KIT, AXE); });
        Receive(MSG_SALVAGE_OFFER, OWN, AXE, 1, &EDGE);
    }
    void StartUpgrade() {
        constexpr u32 grade = 1;
        Give(EDGE, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
        const UpgradeRequest upgrade = {grade, STAFF, EDGE};
        net.Do([=] { NotifyWindows(UI_MSG_UPGRADE_REQUESTED, upgrade); });
        Receive(MSG_UPGRADE_OPENED, OWN, STAFF, 0, nullptr);
        Receive(MSG_UPGRADE_APPLIED, grade, EDGE);
    }
    void OfferSkills() {
        const u32 foe = SERVER_WARDEN;
        Receive(MSG_SHORT_FIRST_LIST, 1, &SWEEPING_CUT);
        Receive(MSG_SECOND_LIST, 1, &foe);
        Receive(MSG_SKILLS_TO_CAPTURE);
    }
};

// Each of these windows closes at the first click.
TEST_F(ItemAnswers, ActionsAreSentOnceAndCanBeRepeatedWithoutAnswer) {
    constexpr u32 makeovers = 102, fighter = 1;
    const struct {
        std::function<void()> open;
        std::vector<const char*> buttons;
        std::string request;
    } actions[] = {
        {[&] {
             const DyeRequest dye = {DYE, COAT};
             OpenWindow(GM_WINDOW_DYE, &dye);
         },
         {"\"Dye\""}, "dye item 4, [11]"},
        {[&] {
             Receive(MSG_SKILL_UNLOCKED, SWEEPING_CUT, 1);
             Receive(MSG_TOME_OPENED, GEM, fighter, 0);
             Click("\"Sweeping Cut");
         },
         {"\"Learn\""}, "learn from tome 15, 3211"},
        {[&] {
             OfferSkills();
             Click("\"Sweeping Cut");
         },
         {"\"Capture\""}, "capture skill 3211"},
        {[&] {
             constexpr u32 otherSex = 12;
             Receive(MSG_ACCOUNT_FEATURE, makeovers, 2, 0);
             OpenWindow(GM_WINDOW_HAIR_STYLE);
             Click(FindFrame(GM_WINDOW_HAIR_STYLE, {otherSex}));
         },
         {"\"Apply\"", "\"Yes\""}, "change hair style 17825792"},    // the new appearance
        {[&] {
             StartSalvage();
             Click("Keen Edge");
         },
         {"\"Salvage\""}, StrFormat("salvage %u, 100, 101; salvage component 0", OWN)},
        {[&] {
             StartSalvage();
             Click("Crafting materials");
         },
         {"\"Salvage\"", "\"Yes\""}, StrFormat("salvage %u, 100, 101; salvage materials", OWN)},
        {[&] {
             Receive(MSG_SKILL_OFFERED, SERVER_WARDEN, SWEEPING_CUT);
             constexpr u32 thirdSlot = 9 + 2;
             Click(FindFrame(GM_WINDOW_SKILL_PLACE, {thirdSlot}));
         },
         {"\"Take\""}, "place skill 2"},
        {[&] { StartUpgrade(); }, {"\"Upgrade\""},
         StrFormat("start upgrade %u, 8; choose upgrade 1, 102; confirm upgrade", OWN)},
        {[&] { OpenWindow(GM_WINDOW_QUESTS); }, {"\"Abandon\"", "\"OK\""}, "abandon quest 1"},
    };
    for (const auto& c : actions) {
        SCOPED_TRACE(c.request);
        for (u32 i = 0; i < 2; ++i) {
            c.open();
            AdvanceTime(6000, 500);                 // the player takes the time to decide
            for (const char* button : c.buttons)
                Click(button, 2);
            EXPECT_EQ(TakeAllSent(), c.request);
            EXPECT_FALSE(IsDrawn(c.buttons.back()));
            AdvanceTime(6000, 500);
        }
        EXPECT_EQ(TakeAllSent(), "") << "only the player can repeat it";
    }
}

// These windows stay open.
TEST_F(ItemAnswers, NothingIsCreatedTwice) {
    constexpr u32 mercenarySlots = 119, firstMercenary = 28;
    const struct {
        std::function<void()> open;
        const char* button;
        std::string request;
    } actions[] = {
        {[&] {
             Receive(MSG_ACCOUNT_FEATURE, mercenarySlots, 3, 0);
             Receive(MSG_MERCENARY_AVAILABLE, firstMercenary, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                     u"");
             OpenWindow(GM_WINDOW_MERCENARIES);
         },
         "\"Enlist\"", "remove hero 28; set mercenary 28, 1"},
        {[&] {
             Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), 0, 0, CHAR_PVP, 0,
                     u"Ada Practice");
             OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
             Receive(MSG_PVP_EQUIPMENT, OWN, 0);
             Click("Equip it at once");
         },
         "\"Create\"", StrFormat("set pvp equipment %u, 2, [], 9, 9, 255", OWN)},
    };
    for (const auto& c : actions) {
        SCOPED_TRACE(c.button);
        c.open();
        TakeAllSent();
        for (u32 i = 0; i < 2; ++i)
            Click(c.button);
        EXPECT_EQ(TakeAllSent(), c.request);
    }
}

TEST_F(ItemAnswers, SalvagingContinuesOnlyAfterAnswer) {
    const auto salvage = [&](std::initializer_list<u32> items) {
        net.Do([&] {
            for (u32 item : items)
                ItCliStartSalvage(KIT, item);
        });
        return TakeAllSent();
    };
    StartSalvage();
    Receive(MSG_SALVAGE_CANCELLED);
    TakeAllSent();
    EXPECT_EQ(salvage({AXE, AXE, STAFF, SHIELD}), StrFormat("salvage %u, 100, 101", OWN))
        << "one at a time, and each item once";
    Receive(MSG_SALVAGE_ENDED);
    EXPECT_EQ(TakeAllSent(), StrFormat("salvage %u, 100, 8", OWN));
    AdvanceTime(NO_ANSWER_MS);
    EXPECT_EQ(TakeAllSent(), "") << "the server may still be salvaging the staff";
    EXPECT_EQ(salvage({SHIELD}), StrFormat("salvage %u, 100, 9", OWN));
    Receive(MSG_SALVAGE_OFFER, OWN, STAFF, 0, nullptr);
    EXPECT_EQ(TakeAllSent(), "") << "the late answer for the staff";
    Receive(MSG_SALVAGE_OFFER, OWN, EDGE, 0, nullptr);
    EXPECT_EQ(TakeAllSent(), "salvage materials") << "the server can offer a copy of the item, which is in no bag";
}

// The answers don't say to which request they belong.
TEST_F(ItemAnswers, NextUpgradeWaitsForAnswer) {
    Give(EDGE, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
    const auto upgrade = [&](u32 item) {
        net.Do([=] { NotifyWindows(UI_MSG_UPGRADE_REQUESTED, UpgradeRequest{1, item, EDGE}); });
        return TakeAllSent();
    };
    EXPECT_EQ(upgrade(STAFF), StrFormat("start upgrade %u, 8", OWN));
    EXPECT_EQ(upgrade(SHIELD), "");
    Receive(MSG_UPGRADE_CLOSED);
    EXPECT_EQ(upgrade(SHIELD), StrFormat("start upgrade %u, 9", OWN));
    Receive(MSG_UPGRADE_REFUSED, 1);
    EXPECT_EQ(upgrade(SHIELD), StrFormat("start upgrade %u, 9", OWN));
    AdvanceTime(NO_ANSWER_MS);
    EXPECT_EQ(upgrade(STAFF), StrFormat("start upgrade %u, 8", OWN)) << "there was no answer";
    StartUpgrade();
    EXPECT_TRUE(FindFrame(GM_WINDOW_UPGRADE));
    Receive(MSG_UPGRADE_CLOSED);
    EXPECT_FALSE(FindFrame(GM_WINDOW_UPGRADE));
}

// The next amount is based on what the player has already requested, unless the server doesn't answer.
TEST_F(ItemAnswers, GoldIsStoredInSeveralQuickSteps) {
    const auto storeHundred = [&] {
        net.Do([] { ItCliSetGold(ItCliGetGoldCharacter() - 100, ItCliGetGoldStorage() + 100); });
        return TakeAllSent();
    };
    EXPECT_EQ(storeHundred(), "store gold 1150, 4100");
    EXPECT_EQ(storeHundred(), "store gold 1050, 4200");
    Receive(MSG_GOLD_LOST, OWN, 100);
    Receive(MSG_STORED_GOLD_GAINED, OWN, 100);
    Settle();
    EXPECT_EQ(storeHundred(), "store gold 950, 4300") << "only the first request has been answered";
    AdvanceTime(NO_ANSWER_MS);
    EXPECT_EQ(storeHundred(), "store gold 1050, 4200") << "the others were never answered";
}

using PartyAnswers = AnswersTest;

// The server answers one of these requests at a time.
TEST_F(PartyAnswers, RequestsOfTheLeaderWaitForTheAnswerOrFiveSeconds) {
    const struct {
        void (*send)();
        const char* request;
        std::function<void()> grant;
    } requests[] = {
        {[] { PyCliRequestCurrentMapEntry(1); }, "enter mission 877, 0, 1",
         [&] { Receive(MSG_ENTRY_QUESTION, 1, 1, ServerEncoded(100'920).c_str()); }},
        {[] { PyCliRequestCurrentMapEntry(0); }, "enter mission 877, 0, 0", [&] { Receive(MSG_ENTRY_PENDING, 5000); }},
        {PyCliCancelEntry, "cancel entry", [&] { Receive(MSG_ENTRY_CANCELLED); }},
        {PyCliRequestRedirect, "go to district", [&] { Receive(MSG_ENTRY_CANCELLED); }},
        {PyCliPartyBattleEnter, "enter battle", [&] { Receive(MSG_BATTLE_ENTERED, 0); }},
        {PyCliPartyBattleCancel, "leave battle", [&] { Receive(MSG_BATTLE_LEFT); }},
    };
    Receive(MSG_PARTY_CAN_REDIRECT);
    for (const auto& c : requests) {
        SCOPED_TRACE(c.request);
        const auto sendAll = [&] {
            net.Do(c.send);
            for (const auto& other : requests)
                net.Do(other.send);
            return TakeAllSent();
        };
        EXPECT_EQ(sendAll(), c.request);
        AdvanceTime(4500, 100);
        EXPECT_EQ(sendAll(), "");
        AdvanceTime(1000, 100);
        EXPECT_EQ(sendAll(), c.request) << "there was no answer";
        Receive(MSG_PARTY_CANNOT_ENTER, u32(PARTY_NOT_NOW));
        EXPECT_TRUE(WaitForText("Please try again later."));
        EXPECT_EQ(sendAll(), c.request) << "the request was refused";
        c.grant();
        EXPECT_FALSE(Query(PyCliIsRequestPending));
    }
}

TEST_F(PartyAnswers, InvitationIsAnsweredOnceUntilItFails) {
    constexpr u32 party = 9;
    for (const auto& [button, request] :
         {std::pair{"\"Accept\"", "accept party invitation 9"}, {"\"Decline\"", "decline party invitation 9"}}) {
        RunOnServer([=](ServerLink& link) {
            link.Send(MSG_PARTY, party);
            link.Send(MSG_PLAYER_NAME, party, u"Hob Tanner");
            link.Send(MSG_PLAYER_JOINED, party, party, 1);
            link.Send(MSG_INVITED_BY_PARTY, party);
        });
        Click(button, 2);
        Click(button);
        EXPECT_EQ(TakeAllSent(), request);
        AdvanceTime(NO_ANSWER_MS);
        Click(button);
        EXPECT_EQ(TakeAllSent(), request) << "there was no answer";
        Receive(MSG_PARTY_CANNOT_ENTER, u32(PARTY_NOT_NOW));
        Click(button);
        EXPECT_EQ(TakeAllSent(), request) << "the answer was refused";
        Receive(MSG_RECEIVED_INVITATION_ENDED, party);
        AdvanceTime(1000, 100);
        EXPECT_FALSE(IsDrawn(button));
    }
}

TEST_F(PartyAnswers, RepeatedInvitationIsSentOnce) {
    const Vec2 edit = FindText("Type a name to invite");
    for (const char16_t* name : {u"Ida Corrin", u"Hob Tanner", u"Tam Birchley", u"Hob Tanner", u"Tam Birchley"}) {
        net.Window().Click(edit.x, edit.y);
        Type(name);
        net.Window().Key(EvtKeyEnter);
    }
    AdvanceTime(5000);
    EXPECT_EQ(TakeAllSent(),
              "invite by name \"Ida Corrin\"; invite by name \"Hob Tanner\"; invite by name \"Tam Birchley\"");
}

TEST_F(PartyAnswers, TravelIsRequestedOnceUntilItFails) {
    const struct {
        void (*travel)();
        const char* request;
    } cases[] = {
        {[] { NotifyWindows(UI_MSG_TRAVEL_MAP, UiLocation{SERVER_LANDING}); }, "travel 194, 253, 0, 255, 1"},
        {[] { NotifyWindows(UI_MSG_TRAVEL_GUILD_HALL, GuCliGetOwnHallLocation()); }, "travel to hall <16 bytes>, 1"},
        {[] { NotifyWindows(UI_MSG_TRAVEL_OTHER); }, "travel back 1"},
    };
    for (const auto& c : cases) {
        const auto travelTwice = [&] {
            net.Do(c.travel);
            Settle();
            net.Do(c.travel);
            return TakeAllSent();
        };
        EXPECT_EQ(travelTwice(), c.request);
        AdvanceTime(NO_ANSWER_MS);
        EXPECT_EQ(travelTwice(), c.request) << "there was no answer";
        Receive(MSG_PARTY_CANNOT_ENTER, u32(PARTY_NOT_NOW));
        EXPECT_TRUE(WaitForText("Please try again later."));
        EXPECT_EQ(travelTwice(), c.request) << "the request was refused";
    }
}

TEST(FriendAnswers, RefusedOrUnansweredNameCanBeCorrected) {
    constexpr u32 noAnswer = ~0u;
    for (const u32 result : {noAnswer, REFUSED, u32(GcResultOk)}) {
        SCOPED_TRACE(result);
        AuthPlayer player({AuthFriendWithName.MsgCode});
        const auto isEditEmpty = [] { return IsDrawn("Type a name to add a friend"); };
        player.EnterWorld();
        player.OpenWindow(GM_WINDOW_FRIENDS);
        player.TakeAllSent();
        player.Click("Type a name to add");
        player.Type(u"Hob Tanner");
        player.PressKey(EvtKeyEnter);
        player.PressKey(EvtKeyEnter);
        EXPECT_EQ(player.TakeAllSent(), "friend 1, \"Hob Tanner\", \"Hob Tanner\"");
        player.AnswerEarlierRequest();
        EXPECT_TRUE(isEditEmpty());
        if (result != noAnswer)
            player.Answer(result);
        EXPECT_EQ(isEditEmpty(), result != REFUSED);
        player.AdvanceTime(NO_ANSWER_MS);
        EXPECT_EQ(isEditEmpty(), result == GcResultOk);
        EXPECT_TRUE(IsDrawn("\"Hob Tanner\"")) << "in the list, or back in the edit box";
    }
}

TEST(FriendAnswers, PlayerChangesListsWhenServerAgrees) {
    static constexpr char16_t name[] = u"Hob Tanner";
    constexpr u32 removed = FRIEND_ANY;
    const struct { u32 oldList, newList; const char* request; } changes[] = {
        {FRIEND_TRADE_MET, FRIEND_FRIEND, "friend 1, \"Hob Tanner\", \"Hob Tanner\""},
        {FRIEND_PARTY_MET, FRIEND_IGNORED, "friend 2, \"Hob Tanner\", \"Hob Tanner\""},
        {FRIEND_FRIEND, FRIEND_IGNORED, "friend 2, \"Hob Tanner\""},
        {FRIEND_IGNORED, FRIEND_FRIEND, "friend 1, \"Hob Tanner\""},
        {FRIEND_FRIEND, removed, "friend 0, \"Hob Tanner\""},
    };
    AuthPlayer player({AuthFriend.MsgCode, AuthFriendWithName.MsgCode});
    player.LogIn();
    const auto getList = [] {
        const FriendRecord* record = FriendFindByName(name);
        return record ? record->type : removed;
    };
    const auto moveTo = [&](u32 list) {
        player.net.Do([=] {
            const u32 id = FriendFindByName(name)->id;
            list == removed ? FriendRemove(id) : FriendSetType(id, list);
        });
        return player.TakeAllSent();
    };
    for (const auto& c : changes) {
        SCOPED_TRACE(c.request);
        player.SetSilent(false);
        if (player.Query(getList) != removed)
            moveTo(removed);
        ASSERT_TRUE(player.WaitUntil([&] { return getList() == removed; }));
        player.net.Do([&] { FriendAdd(name, name, c.oldList); });
        ASSERT_TRUE(player.WaitUntil([&] { return getList() == c.oldList; }));
        player.SetSilent(true);
        player.TakeAllSent();
        for (const u32 result : {REFUSED, u32(GcResultOk)}) {
            EXPECT_EQ(moveTo(c.newList), c.request);
            EXPECT_EQ(player.Query(getList), c.oldList);
            player.Answer(result);
            EXPECT_EQ(player.Query(getList), result == GcResultOk ? c.newList : c.oldList);
        }
    }
    player.SetSilent(false);
    player.net.Do([&] { FriendAdd(name, name, FRIEND_FRIEND); });
    ASSERT_TRUE(player.WaitUntil([&] { return getList() == FRIEND_FRIEND; }));
    const u32 id = player.Query([] { return FriendFindByName(name)->id; });
    player.RunOnAuthServer([&](ServerLink& link) {
        constexpr u32 noMap = 0;
        link.Send(AUTH_MSG_FRIEND_CHANGED, id, noMap, removed, FRIEND_OFFLINE, name);
    });
    EXPECT_TRUE(player.WaitUntil([&] { return getList() == removed; })) << "the server has removed the friend";
}

}  // namespace

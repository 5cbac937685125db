#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharData.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/TrdCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstItemPvp.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ArtItems.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Template/TemplatesHelpers.h"

#include <random>

namespace {

class Trade : public ItemStage {
protected:
    enum : u32 { ACCEPT = 2, BOBS_CART = 7, CART };
    static constexpr u32 BOB = 7, BOBS_AGENT = 70, BOBS_SHIELD = 100;

    Trade() {
        Receive(MSG_PLAYER_NAME, BOB, u"Bob Barter");
        Receive(MSG_PLAYER, BOB, BOBS_AGENT, Query(StylistGetOwnAppearance), 0, 0, 0, u"Bob Barter");
        Give(BOBS_SHIELD, {100'944, {ITEM_MODEL_SHIELD, 24}});
        OpenWindow(GM_WINDOW_INVENTORY);
        Click(FindFrame(GM_WINDOW_INVENTORY, {6, 0}));
    }
    void Answer(u32 refusal = 0) {
        Receive(MSG_TRADE_ANSWER, refusal);
        Settle();
    }
    void Offer(u32 slot) { Drag(FindFrame(GM_WINDOW_INVENTORY, {0, slot}), FindFrame(GM_WINDOW_TRADE, {CART, 0})); }
    // The server may send the items before the gold or after it.
    void ReceiveBobsOffer(u32 gold, bool isGoldFirst) {
        for (const bool isGold : {isGoldFirst, !isGoldFirst})
            isGold ? Receive(MSG_PARTNER_GOLD, gold) : Receive(MSG_PARTNER_ITEM, BOBS_SHIELD, 1);
        Settle();                                   // an enabled button accepts clicks from the next frame on
        const HFrame slot = FindFrame(GM_WINDOW_TRADE, {BOBS_CART, 0});
        EXPECT_EQ(Query([=] { return CtlQuery(slot, ITEM_IMAGE_GET_ITEM); }), BOBS_SHIELD);
    }
    bool CanAccept() { return IsEnabled(FindFrame(GM_WINDOW_TRADE, {ACCEPT})); }
};

TEST_F(Trade, ChangedOffersMustBeAcceptedAgain) {
    Receive(MSG_TRADE_STARTED, 1, BOB);
    ASSERT_TRUE(WaitForText("wants to trade"));
    Click("\"View\"");
    EXPECT_EQ(TakeSent(REQUEST_START_TRADE), "7");
    Offer(0);
    Answer();
    Offer(1);
    Answer(1);
    EXPECT_EQ(TakeSent(REQUEST_ADD_TRADE_ITEM), "8, 1; 9, 1");
    EXPECT_EQ(Query([] { return TrdCliGetOwnOffer().entries.size(); }), 1);
    ReceiveBobsOffer(1500, false);
    EXPECT_FALSE(CanAccept());
    EXPECT_EQ(TakeSent(REQUEST_ADD_TRADE_ITEM), "");
    Drag(FindFrame(GM_WINDOW_TRADE, {CART, 0}), FindFrame(GM_WINDOW_INVENTORY, {0, 0}));
    EXPECT_EQ(TakeSent(REQUEST_REMOVE_TRADE_ITEM), "8, 1") << "an item that is dragged back to the bag";
    Answer();
    Offer(0);
    Answer();
    Click("Submit offer");
    Answer();
    SaveScreenshot("Trade");
    Click("\"Accept\"");
    Answer();
    EXPECT_FALSE(CanAccept());

    Receive(MSG_PARTNER_OFFER_RETRACTED);
    EXPECT_FALSE(CanAccept());
    Receive(MSG_ITEM_CUSTOMIZED, BOBS_SHIELD, u"Bob Barter");
    ReceiveBobsOffer(15, true);
    EXPECT_FALSE(CanAccept()) << "the player may still be about to accept the 1,500 gold";
    net.AdvanceTime(1100);
    Settle();
    Click("\"Accept\"");
    EXPECT_TRUE(WaitForText("customised for somebody"));
    EXPECT_EQ(TakeSent(REQUEST_ACCEPT_TRADE), "-");
    Click("\"Yes\"");
    EXPECT_EQ(TakeSent(REQUEST_ACCEPT_TRADE), "-");
    Answer();
    Receive(MSG_TRADE_LOCKED);
    Receive(MSG_TRADE_COMPLETED);
    EXPECT_TRUE(WaitForText("gave you"));
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

// The partner changes the offer while the acceptance of the previous one is in transit.
TEST_F(Trade, AcceptanceDoesNotApplyToAChangedOffer) {
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Click("Submit offer");
    Answer();
    ReceiveBobsOffer(1500, false);
    Click("\"Accept\"");
    Receive(MSG_PARTNER_OFFER_RETRACTED);
    ReceiveBobsOffer(15, false);
    EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-") << "the server would apply the acceptance to the new offer";
    Answer();
    Answer();
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

TEST_F(Trade, AcceptIsDisabledForASecondAfterEachChange) {
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Click("Submit offer");
    Answer();
    ReceiveBobsOffer(1500, false);
    for (u32 gold : {1501, 15}) {
        Receive(MSG_PARTNER_OFFER_RETRACTED);
        ReceiveBobsOffer(gold, false);
        net.AdvanceTime(700);
        Settle();
        EXPECT_FALSE(CanAccept()) << gold;
    }
    net.AdvanceTime(400);
    Settle();
    EXPECT_TRUE(CanAccept());
}

TEST_F(Trade, DoubleClickOnSubmitDoesNotRetractTheOffer) {
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    const HFrame button = FindFrame(GM_WINDOW_TRADE, {0});
    Click(button);
    Answer();
    net.Window().Press(EvtButtonLeft, true);
    net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "") << "the button says \"Change offer\" at the second click";
    Click(button);
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "-");
}

TEST_F(Trade, TypedGoldReplacesTheZero) {
    enum : u32 { GOLD = 10 };
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    const HFrame edit = FindFrame(GM_WINDOW_TRADE, {GOLD, 0});
    Click(edit);
    const FramePoint leftEdge = Query([=] { return FrameMapPoint(edit, {1, 5}, 0); });
    net.Window().Click(leftEdge.x, leftEdge.y);
    Type(u"0250");
    net.Do([=] { CtlEditSetSelection(edit, 0, CTL_EDIT_END); });
    Type(u"x");
    EXPECT_TRUE(Query([=] { return FrameHasFocus(edit); }));
    PressKey(EvtKeyEnter);
    EXPECT_EQ(Query(FrameGetFocus), 0) << "the next Enter must open the chat";
    Click("Submit offer");
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "250");
}

TEST_F(Trade, AcceptWaitsUntilTheServerConfirmsTheOffer) {
    enum : u32 { SUBMIT = 0, GOLD = 10 };
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    ReceiveBobsOffer(1500, false);
    const auto countOfferedItems = [&] {
        u32 count = 0;
        for (u32 slot : {0, 1, 2})
            count += Query([=, image = FindFrame(GM_WINDOW_TRADE, {CART, slot})] {
                         return CtlQuery(image, ITEM_IMAGE_GET_ITEM);
                     }) != 0;
        return count;
    };
    for (u32 slot : {0, 1, 3})
        Offer(slot);
    Click(FindFrame(GM_WINDOW_TRADE, {GOLD, 0}));
    Type(u"250");
    Click("Submit offer");
    EXPECT_TRUE(IsDrawn("Change offer"));
    EXPECT_EQ(countOfferedItems(), 3) << "items are shown before the server answers";
    for (u32 i = 0; i < 4; ++i) {
        EXPECT_FALSE(CanAccept());
        Answer();
    }
    EXPECT_TRUE(CanAccept());
    EXPECT_EQ(TakeSent(REQUEST_ADD_TRADE_ITEM), "8, 1; 9, 1; 11, 1");
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "250");

    net.AdvanceTime(1000);                          // or the clicks would count as one double click
    Click("\"Accept\"");
    Click(FindFrame(GM_WINDOW_TRADE, {SUBMIT}));
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_ACCEPTANCE), "-") << "the server may not have completed the trade yet";
    Click(FindFrame(GM_WINDOW_TRADE, {CART, 0}), true);
    EXPECT_EQ(countOfferedItems(), 2);
    net.AdvanceTime(1000);
    Click(FindFrame(GM_WINDOW_TRADE, {SUBMIT}));
    Answer();
    Answer();
    Answer(1);
    EXPECT_EQ(TakeSent(REQUEST_REMOVE_TRADE_ITEM), "8, 1");
    EXPECT_EQ(countOfferedItems(), 3) << "the item must return if the server refuses to remove it";
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "") << "the player hasn't seen the offer with that item again";
    EXPECT_TRUE(IsDrawn("Submit offer"));
}

TEST_F(Trade, ClickMeantToChangeTheOfferDoesNotSubmitIt) {
    enum : u32 { SUBMIT = 0 };
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Click(FindFrame(GM_WINDOW_TRADE, {SUBMIT}));
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "0");
    net.AdvanceTime(1000);
    Answer(1);                                      // the button submits the offer again
    net.Window().Press();
    Settle(1);
    net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "");
}

TEST_F(Trade, DuplicateServerResponsesAreIgnored) {
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Offer(0);
    Offer(1);
    net.Do([] {
        TrdCliOnAnswer(0);
        TrdCliOnAnswer(0);
    });
    Settle();
    EXPECT_EQ(Query([] { return TrdCliGetOwnOffer().entries.size(); }), 1);
}

TEST_F(Trade, EndsIfThePartnerIsUnknownOrTheServerStopsAnswering) {
    constexpr u32 unknownPlayer = 99;
    Receive(MSG_TRADE_STARTED, 0, unknownPlayer);
    EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-");
    Answer();
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Offer(0);
    net.AdvanceTime(5100);
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-");
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

TEST_F(Trade, CanBeCancelledUntilBothHaveAccepted) {
    for (bool isLocked : {false, true}) {
        Receive(MSG_TRADE_STARTED, 0, BOB);
        Settle();
        Offer(0);
        if (isLocked)
            Receive(MSG_TRADE_LOCKED);
        Click("\"Cancel\"");
        EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-");
        Answer();
        EXPECT_TRUE(FindFrame(GM_WINDOW_TRADE)) << "the first answer is about the offered item";
        Answer(1);
        EXPECT_EQ(FindFrame(GM_WINDOW_TRADE) != 0, isLocked);
    }
}

TEST_F(Trade, PartnersOfferDoesNotMoveThePlayersOffer) {
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    const auto getCartPosition = [&] {
        Settle();
        const HFrame cart = FindFrame(GM_WINDOW_TRADE, {CART});
        return Query([=] { return FrameMapPoint(cart, {}, 0).y; });
    };
    const f32 previous = getCartPosition();
    ReceiveBobsOffer(1500, false);
    EXPECT_EQ(getCartPosition(), previous);
    Receive(MSG_PARTNER_OFFER_RETRACTED);
    EXPECT_EQ(getCartPosition(), previous);
    SaveScreenshot("TradeWaits");
}

TEST_F(Trade, OpensNextToTheBagsUnlessThePlayerHasMovedIt) {
    const auto getEdges = [this](u32 window) {
        const FrameGeometry geometry = GetGeometry(FindFrame(window));
        return std::pair{geometry.position.x, geometry.position.x + geometry.size.width};
    };
    const auto startTrade = [&] {
        Receive(MSG_TRADE_STARTED, 0, BOB);
        Settle();
        return std::pair{getEdges(GM_WINDOW_TRADE), getEdges(GM_WINDOW_INVENTORY)};
    };
    const auto endTrade = [this] {
        Receive(MSG_TRADE_ENDED, 0);
        Settle();
    };
    const auto setTextSize = [this](s32 size) {
        net.Do([=] {
            PrSetEnum(PrEnumUiScale, size);
            FrameSetTextSize(size);
        });
        Settle();
    };
    net.Window().Resize(1366, 768);
    setTextSize(2);
    const auto inventoryEdges = getEdges(GM_WINDOW_INVENTORY);
    const auto [tradeEdges, bagsEdges] = startTrade();
    EXPECT_LT(inventoryEdges.first, tradeEdges.second) << "the bags must have been in the way";
    EXPECT_LE(tradeEdges.second, bagsEdges.first);
    EXPECT_LE(bagsEdges.second, 1024);
    OpenWindow(GM_WINDOW_BAGS);
    for (s32 size : {2, 1, 2}) {                    // while the windows are open
        setTextSize(size);
        EXPECT_LE(getEdges(GM_WINDOW_TRADE).second, getEdges(GM_WINDOW_BAGS).first) << size;
        EXPECT_LE(getEdges(GM_WINDOW_BAGS).second, getEdges(GM_WINDOW_INVENTORY).first) << size;
    }
    net.Do([] { GmViewCloseWindow(GM_WINDOW_BAGS); });
    endTrade();
    EXPECT_EQ(getEdges(GM_WINDOW_INVENTORY), inventoryEdges);

    const Vec2 bagsTitle = FindText("Inventory: ");
    Drag(bagsTitle, {0, bagsTitle.y});
    const auto movedBags = getEdges(GM_WINDOW_INVENTORY);
    const auto [tradeOnRight, bagsOnLeft] = startTrade();
    EXPECT_EQ(bagsOnLeft, movedBags);
    EXPECT_GE(tradeOnRight.first, bagsOnLeft.second);

    const Vec2 title = FindText("Trade with ");
    Drag(title, title - Vec2{100, 0});
    const auto movedTrade = getEdges(GM_WINDOW_TRADE);
    endTrade();
    EXPECT_EQ(startTrade(), std::pair(movedTrade, movedBags));
    setTextSize(0);
}

TEST_F(Trade, RemovedItemsAreRetractedFromASubmittedOffer) {
    Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Offer(0);
    Answer();
    Click("Submit offer");
    Answer();
    Receive(MSG_ITEM_MOVED, OWN, STAFF, FIRST_BAG_ID, 12);
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "") << "an item that was only moved is still offered";
    Receive(MSG_ITEM_REMOVED, STAFF);
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "-");
    Answer();
    EXPECT_EQ(TakeSent(REQUEST_REMOVE_TRADE_ITEM), "8, 1");
    Answer();
    Click("\"Cancel\"");
    EXPECT_TRUE(FindFrame(GM_WINDOW_TRADE)) << "the window stays open until the server confirms the end";
    Answer();
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

// Features of the account.
enum : u32 { FEATURE_MAKEOVERS = 101, FEATURE_SEX_CHANGES = 102, FEATURE_MERCENARIES = 119 };

using ItemWindows = ItemStage;

TEST_F(ItemWindows, ChangingTheAppearanceNeedsAMatchingMakeover) {
    enum : u32 { APPLY = 0, SEX = 12, HAIR_STYLES = 14 };
    Receive(MSG_ACCOUNT_FEATURE, FEATURE_MAKEOVERS, 2, 0);
    OpenWindow(GM_WINDOW_HAIR_STYLE);
    const HFrame styles = FindFrame(GM_WINDOW_HAIR_STYLE, {HAIR_STYLES, 0});
    EXPECT_GT(Query([=] { return CtlViewGetHorzScroll(styles).position; }), 0) << "must scroll to the current style";
    EXPECT_FALSE(IsEnabled(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})));
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
    SaveScreenshot("HairStyle");
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
    Click("\"OK\"");
    EXPECT_EQ(TakeSent(REQUEST_CHANGE_HAIR_STYLE), "") << "a plain makeover can't change the sex";
    Receive(MSG_ACCOUNT_FEATURE, FEATURE_SEX_CHANGES, 1, 0);
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
    Click("\"Yes\"");
    EXPECT_EQ(TakeSent(REQUEST_CHANGE_HAIR_STYLE),
              std::to_string(Query(StylistGetOwnAppearance) ^ CharCliPackAppearance(CHAR_SEX, 1)));
}

TEST_F(ItemWindows, PurchasesForTheAccountAppearInOpenWindows) {
    OpenWindow(GM_WINDOW_HAIR_STYLE);
    Receive(MSG_ACCOUNT_FEATURE, FEATURE_MAKEOVERS, 3, 0);
    EXPECT_TRUE(WaitForText("You have 3 makeovers"));
    OpenWindow(GM_WINDOW_MERCENARIES);
    Receive(MSG_ACCOUNT_FEATURE, FEATURE_MERCENARIES, 3, 0);
    EXPECT_TRUE(WaitForText("This slot is free"));
    Receive(MSG_MERCENARY_AVAILABLE, ConstCharGetMercenaryHero(0), 20, 1, 0, 0, 0, 0, 0, Query(StylistGetOwnAppearance),
            0, 0, 0, 0, 0, 0, 0, 0, 0, 0, u"Old Friend");
    EXPECT_TRUE(WaitForText("Old Friend"));
}

TEST_F(ItemWindows, SwitchingSexBackRestoresHairstyle) {
    enum : u32 { APPLY = 0, SEX = 12 };
    constexpr u32 profession = 1, sex = 1, lastHair = 28;    // the other sex has fewer styles
    const u32 appearance = CharCliPackAppearance(CHAR_PROFESSION, profession) | CharCliPackAppearance(CHAR_SEX, sex) |
                           CharCliPackAppearance(CHAR_HAIR_STYLE, lastHair);
    Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), appearance, 0, 0, 0,
            u"Ada Practice");
    OpenWindow(GM_WINDOW_HAIR_STYLE);
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
    EXPECT_TRUE(IsEnabled(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})));
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
    EXPECT_FALSE(IsEnabled(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})));
}

// The items that a preview was told to wear, by slot.
std::map<u32, u32> s_wornItems;
intptr_t RecordWornItems(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == DOLL_SET_SLOT)
        s_wornItems[a.Ref<DollSlot>().slot] = a.Ref<DollSlot>().item;
    return FrameDefaultProc(msg, a, b);
}

TEST_F(ItemWindows, PreviewsHideItemsThatCoverTheEditedOne) {
    enum : u32 { HAT = 100, COSTUME, HAMMER, HAIR_PREVIEW = 4, HELM = 13, DYE_PREVIEW = 6 };
    const auto equip = [&](u32 id, ItemInfo info, u32 slot) {
        Give(id, {.name = 100'948, .info = info, .bag = SERVER_WORN, .slot = slot});
    };
    const auto recordPreview = [&](u32 window, u32 preview) {
        net.Do([=] { FrameAddProc(FrameGetChild(GmViewGetWindow(window), preview), RecordWornItems); });
    };
    Receive(MSG_SHOWN_EQUIPMENT, 0xFF, 0xFF);
    equip(HAT, {ITEM_MODEL_SHIELD, ITEM_TYPE_COSTUME_HEAD}, EQUIP_COSTUME_HEAD);
    equip(COSTUME, {ITEM_MODEL_SHIELD, ITEM_TYPE_COSTUME}, EQUIP_COSTUME);
    Receive(MSG_ITEM_REMOVED, SWORD);
    equip(HAMMER, {ITEM_MODEL_SHIELD, 15, 0, 0, 0, ITEM_TWO_HANDED}, EQUIP_MAIN_HAND);

    OpenWindow(GM_WINDOW_HAIR_STYLE);
    recordPreview(GM_WINDOW_HAIR_STYLE, HAIR_PREVIEW);
    for (u32 expectedHat : {u32(HAT), 0u}) {
        net.AdvanceTime(1000);
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {HELM}));
        EXPECT_EQ(s_wornItems[EQUIP_COSTUME_HEAD], expectedHat);
        EXPECT_EQ(s_wornItems[EQUIP_COSTUME], u32(COSTUME)) << "the player may choose hair that suits the costume";
    }
    constexpr struct { u32 dyed, slot, coveringSlot; } cases[] = {{COAT, EQUIP_CHEST, EQUIP_COSTUME},
                                                                  {SHIELD, EQUIP_OFF_HAND, EQUIP_MAIN_HAND}};
    for (const auto& [dyed, slot, coveringSlot] : cases) {
        const DyeRequest request = {DYE, dyed};
        OpenWindow(GM_WINDOW_DYE, &request);
        recordPreview(GM_WINDOW_DYE, DYE_PREVIEW);
        Receive(MSG_ITEM_REMOVED, dyed == COAT ? GEM : LINEN);              // makes the window dress its preview again
        EXPECT_EQ(s_wornItems[slot], dyed);
        EXPECT_EQ(s_wornItems[coveringSlot], 0u) << coveringSlot;
    }
}

TEST_F(ItemWindows, DismissingAMercenaryRequiresTypingTheName) {
    enum : u32 { DISMISS = 0, QUESTION = 8, CONFIRM = 2 };
    Receive(MSG_ACCOUNT_FEATURE, FEATURE_MERCENARIES, 3, 0);
    Receive(MSG_MERCENARY_AVAILABLE, ConstCharGetMercenaryHero(0), 20, 1, 0, 0, 0, 0, 0, Query(StylistGetOwnAppearance),
            0, 0, 0, 0, 0, 0, 0, 0, 0, 0, u"Old Friend");
    OpenWindow(GM_WINDOW_MERCENARIES);
    SaveScreenshot("Mercenaries");
    Click(FindFrame(GM_WINDOW_MERCENARIES, {DISMISS}));
    const HFrame confirm = FindFrame(GM_WINDOW_MERCENARIES, {QUESTION, CONFIRM});
    ASSERT_TRUE(confirm);
    Type(u"Old Frien");
    EXPECT_FALSE(IsEnabled(confirm));
    Type(u"d");
    EXPECT_TRUE(IsEnabled(confirm));
}

TEST_F(ItemWindows, CreatesPvpEquipmentWithTheSelectedUpgrades) {
    enum : u32 { CREATE = 1 };
    Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), Query(StylistGetOwnAppearance), 0,
            CHAR_PVP, 0, u"Ada Practice");
    EXPECT_FALSE(Query([] {
        const EquipmentTemplate equipment = {1, {{EQUIP_MAIN_HAND, 2}}};
        return TemplatesApply(CharCliGetOwnAgentId(), {TEMPLATE_EQUIPMENT, {}, equipment});
    })) << "a template must not replace the sword, which the player has found";
    OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
    EXPECT_EQ(TakeSent(REQUEST_GET_PVP_EQUIPMENT), StrFormat("%u", OWN));
    Receive(MSG_PVP_EQUIPMENT, OWN, 2, EQUIP_COSTUME, 0, 0, 0, 0, 0, 0, EQUIP_MAIN_HAND, 2, 1, 2, 0, 0, 0);
    SaveScreenshot("PvpEquipment");
    Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {CREATE}));
    RunBeforeAnswer([&] {
        Click("\"Create\"");
        Click("Grip of Patience");
    });
    EXPECT_EQ(TakeSent(REQUEST_SET_PVP_EQUIPMENT), StrFormat("%u, 2, [2], 9, 0, 0", OWN));
    EXPECT_TRUE(WaitUntil([] { return ItCliGetPvpItemId(ItCliGetEquippedItem(OWN, EQUIP_MAIN_HAND)) == 2; }));
    Settle();
    Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {CREATE}));
    EXPECT_EQ(TakeSent(REQUEST_SET_PVP_EQUIPMENT), StrFormat("%u, 2, [2, 3], 9, 0, 0", OWN))
        << "selected before the first answer";
}

TEST_F(ItemWindows, OffersOnlyPvpUpgradesThatFit) {
    enum : u32 { CREATE = 1 };
    constexpr u32 blade = 100, keenEdge = 2, notOffered = 0;
    Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), Query(StylistGetOwnAppearance), 0,
            CHAR_PVP, 0, u"Ada Practice");
    Receive(MSG_ITEM_REMOVED, SWORD);
    Receive(MSG_ITEM_REMOVED, COAT);
    Give(blade, {.name = 100'948, .info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 0, ITEM_PVP | ITEM_UNIQUE},
                 .bag = SERVER_WORN, .slot = EQUIP_MAIN_HAND});
    OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
    Receive(MSG_PVP_EQUIPMENT, OWN, 2, EQUIP_MAIN_HAND, notOffered, 1, keenEdge, 0, 0, 0, EQUIP_CHEST, notOffered, 0,
            0, 0, 0, 0);
    EXPECT_TRUE(WaitForText("Keen Edge"));
    SaveScreenshot("PvpIrreplaceable");
    EXPECT_TRUE(IsDrawn("Sword Hilt")) << GetDrawing();
    EXPECT_FALSE(IsDrawn("Axe Haft"));
    Click("\"Chest\"");
    EXPECT_FALSE(IsDrawn("Axe Haft")) << "parts of weapons for a coat that the client doesn't know";
    Click("\"Two hands\"");
    Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {CREATE}));
    EXPECT_EQ(TakeSent(REQUEST_SET_PVP_EQUIPMENT), StrFormat("%u, 0, [2], 9, 0, 0", OWN))
        << "must keep the sword's upgrade";
}

// Character models don't show armour of another profession.
TEST(PvpEquipment, HasArmorForEveryProfession) {
    for (u32 profession = 1; profession < PROFESSION_COUNT; ++profession)
        for (CharacterPart part : {CharacterPart::Torso, CharacterPart::Arms, CharacterPart::Legs, CharacterPart::Feet,
                                   CharacterPart::Helm}) {
            u32 count = 0;
            for (u32 id = 1; id < PVP_ITEMS; ++id) {
                const PvpItem& item = ConstItemPvpGetItem(id);
                count += item.profession == profession && item.modelFile == CharacterGetArmor(profession, part);
            }
            EXPECT_EQ(count, 1u) << profession << ", " << u32(part);
        }

    constexpr u32 mage = 6;
    Player player;
    player.LogIn(u"crowd@practice");
    player.PlayCharacter("Ysolde Marsh");
    player.net.Do([] {
        constexpr u32 blue = 2;
        for (u32 id = 1; id < PVP_ITEMS; ++id) {
            const PvpItem& item = ConstItemPvpGetItem(id);
            const u32 file = item.flags & ITEM_COMPOSITE ? CompositeGetGeometry(item.modelFile) : item.modelFile;
            const bool hasIcon = file && FileArchiveHasStream(nullptr, file, MDL_STREAM_UI_IMAGE);
            EXPECT_EQ(hasIcon, item.modelFile != 0) << id;
            EXPECT_NE(ConstItemColorDyeTransform(blue, item.material), ColorTransform()) << id;
        }
        GmViewOpenWindow(GM_WINDOW_PVP_EQUIPMENT);
    });
    player.Click("\"Chest\"");
    player.Click("\"Create\"");
    player.Click("\"Create\"");                      // replaces an item that the character has found
    EXPECT_TRUE(player.WaitUntil([] {
        const u32 coat = ItCliGetEquippedItem(SERVER_INVENTORY, EQUIP_CHEST);
        return ItCliGetPvpItemId(coat) && ItCliGetItemInfo(coat).model == CharacterGetArmor(mage, CharacterPart::Torso);
    }));
}

// Whatever a server sends about items, bags and trades, every item is in exactly the slot that it names.
TEST_F(ItemWindows, ItemsStayInTheirBagsAfterRandomMessages) {
    std::mt19937 random(1);
    const auto pick = [&](u32 count) { return u32(random() % count); };
    Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1);
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
    for (u32 round = 0; round < 60; ++round) {
        for (u32 window : {GM_WINDOW_INVENTORY, GM_WINDOW_BAGS, GM_WINDOW_UNCLAIMED_ITEMS, GM_WINDOW_EQUIP_SETS})
            net.Do([=] { GmViewOpenWindow(window); });
        RunOnServer([&](ServerLink& link) {
            for (u32 i = 0; i < 25; ++i) {
                const u32 item = pick(20), other = pick(20), bag = pick(26), inventory = pick(8) ? OWN : pick(3);
                switch (pick(24)) {
                case 0: link.Send(MSG_BAG, inventory, pick(7), pick(26), bag, pick(30), item); break;
                case 1: link.Send(MSG_BAG_REMOVED, inventory, pick(4) ? 0 : bag); break;
                case 2: link.Send(MSG_BAG_MOVED, inventory, pick(26), bag, pick(30), item); break;
                case 3: link.Send(MSG_BAG_SIZE, inventory, bag, pick(30)); break;
                case 4: link.Send(MSG_BAGS_SWAPPED, inventory, pick(26), pick(26)); break;
                case 5: link.Send(MSG_BAG_EMPTIED, inventory, bag); break;
                case 6: link.Send(MSG_ITEMS_SWAPPED, inventory, item, other); break;
                case 7: link.Send(MSG_ITEM_REMOVED, item); break;
                case 8: link.Send(MSG_ITEM_QUANTITY, item, pick(300)); break;
                case 9: link.Send(MSG_WEAPON_SET, inventory, pick(5), item, other); break;
                case 10: link.Send(MSG_WORN_ITEM_HIDDEN, inventory, pick(12)); break;
                case 11: link.Send(pick(2) ? MSG_SALVAGE_OFFER : MSG_UPGRADE_OPENED, inventory, item, 1, &other); break;
                case 12: link.Send(MSG_ITEM_APPEARANCE, item, u32(random())); break;
                case 13: link.Send(MSG_TRADE_STARTED, pick(2), SERVER_PLAYER); break;
                case 14: link.Send(MSG_PARTNER_ITEM, item, pick(3)); break;
                case 15: link.Send(pick(2) ? MSG_PARTNER_GOLD : MSG_TRADE_ENDED, pick(9)); break;
                case 16: link.Send(pick(8) ? u32(MSG_OWN_INVENTORY) : u32(MSG_INVENTORY_REMOVED), OWN); break;
                case 17:
                case 18:
                    ServerSendItem(link, item, {100'942, {ITEM_MODEL_BACKPACK + pick(20), u8(pick(50)), u8(pick(60)),
                                   u16(random()), pick(99), u32(random())}, pick(300), u32(random()), pick(4)});
                    break;
                default: link.Send(MSG_ITEM_ADDED, inventory, item, pick(2) ? bag : pick(3), pick(12));
                }
            }
        });
        Settle(1);
        net.Do([] {
            for (u32 bag = 0; bag < BAG_INDEX_NONE; ++bag) {
                for (u32 item : ItCliGetBagItems(bag)) {
                    if (item) {
                        EXPECT_EQ(ItCliGetItemBagIndex(item), bag);
                    }
                }
            }
        });
    }
}

}  // namespace

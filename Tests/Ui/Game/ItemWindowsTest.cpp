#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharData.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/TrdCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstItemPvp.h"
#include "Practice/ArtItems.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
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
        player.Receive(MSG_PLAYER_NAME, BOB, u"Bob Barter");
        player.Receive(MSG_PLAYER, BOB, BOBS_AGENT, Query(StylistOwnAppearance), 0, 0, 0, u"Bob Barter");
        Give(BOBS_SHIELD, {100'944, {ITEM_MODEL_SHIELD, 24}});
        Open(GM_WINDOW_INVENTORY);
        Click(FindFrame(GM_WINDOW_INVENTORY, {6, 0}));
    }
    void Answer(u32 refusal = 0) {
        player.Receive(MSG_TRADE_ANSWER, refusal);
        Settle();
    }
    void Offer(u32 slot) { Drag(FindFrame(GM_WINDOW_INVENTORY, {0, slot}), FindFrame(GM_WINDOW_TRADE, {CART, 0})); }
    // The items may come before the gold or after it.
    void BobOffers(u32 gold, bool goldFirst) {
        for (u32 code : {goldFirst ? 3 : 4, goldFirst ? 4 : 3})
            code == 3 ? player.Receive(code, gold) : player.Receive(code, BOBS_SHIELD, 1);
        Settle();                                   // a button that it enables takes clicks from the next frame on
        const HFrame slot = FindFrame(GM_WINDOW_TRADE, {BOBS_CART, 0});
        EXPECT_EQ(Query([=] { return CtlGetMsg(slot, ITEM_IMAGE_GET_ITEM); }), BOBS_SHIELD);
    }
    bool CanAccept() { return IsEnabled(FindFrame(GM_WINDOW_TRADE, {ACCEPT})); }
};

TEST_F(Trade, AChangedOfferHasToBeAcceptedAgain) {
    player.Receive(MSG_TRADE_STARTED, 1, BOB);
    ASSERT_TRUE(player.WaitForText("wants to trade"));
    player.Click("\"View\"");
    EXPECT_EQ(TakeSent(REQUEST_START_TRADE), "7");
    Offer(0);
    Answer();
    Offer(1);
    Answer(1);
    EXPECT_EQ(TakeSent(REQUEST_ADD_TRADE_ITEM), "8, 1; 9, 1");
    EXPECT_EQ(Query([] { return TrdCliGetOwnOffer().entries.size(); }), 1);
    BobOffers(1500, false);
    EXPECT_FALSE(CanAccept());
    EXPECT_EQ(TakeSent(REQUEST_ADD_TRADE_ITEM), "");
    Drag(FindFrame(GM_WINDOW_TRADE, {CART, 0}), FindFrame(GM_WINDOW_INVENTORY, {0, 0}));
    EXPECT_EQ(TakeSent(REQUEST_REMOVE_TRADE_ITEM), "8, 1") << "back into the bag";
    Answer();
    Offer(0);
    Answer();
    player.Click("Submit offer");
    Answer();
    player.SaveScreenshot("Trade");
    player.Click("\"Accept\"");
    Answer();
    EXPECT_FALSE(CanAccept());

    player.Receive(MSG_PARTNER_OFFER_CHANGED);
    EXPECT_FALSE(CanAccept());
    player.Receive(MSG_ITEM_CUSTOMIZED, BOBS_SHIELD, u"Bob Barter");
    BobOffers(15, true);
    EXPECT_FALSE(CanAccept()) << "a click that is already on its way was meant for 1,500";
    player.net.AdvanceTime(1100);
    Settle();
    player.Click("\"Accept\"");
    EXPECT_TRUE(player.WaitForText("customised for somebody"));
    EXPECT_EQ(TakeSent(REQUEST_ACCEPT_TRADE), "-");
    player.Click("\"Yes\"");
    EXPECT_EQ(TakeSent(REQUEST_ACCEPT_TRADE), "-");
    Answer();
    player.Receive(MSG_OFFER_LOCKED);
    player.Receive(MSG_TRADE_DONE);
    EXPECT_TRUE(player.WaitForText("gave you"));
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

// The partner changes his offer while the agreement is still on its way.
TEST_F(Trade, AnAgreementIsNotCarriedOverToAnotherOffer) {
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    player.Click("Submit offer");
    Answer();
    BobOffers(1500, false);
    player.Click("\"Accept\"");
    player.Receive(MSG_PARTNER_OFFER_CHANGED);
    BobOffers(15, false);
    EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-") << "the agreement names no offer";
    Answer();
    Answer();
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

TEST_F(Trade, EachChangeOfAnOfferIsLookedAtForASecond) {
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    player.Click("Submit offer");
    Answer();
    BobOffers(1500, false);
    for (u32 gold : {1501, 15}) {
        player.Receive(MSG_PARTNER_OFFER_CHANGED);
        BobOffers(gold, false);
        player.net.AdvanceTime(700);
        Settle();
        EXPECT_FALSE(CanAccept()) << gold;
    }
    player.net.AdvanceTime(400);
    Settle();
    EXPECT_TRUE(CanAccept());
}

TEST_F(Trade, ADoubleClickSubmitsAnOffer) {
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    const HFrame button = FindFrame(GM_WINDOW_TRADE, {0});
    Click(button);
    Answer();
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "") << "it reads \"Change\" by now";
    Click(button);
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "-");
}

TEST_F(Trade, GoldIsTypedInPlaceOfTheZero) {
    enum : u32 { GOLD = 10 };
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    const HFrame edit = FindFrame(GM_WINDOW_TRADE, {GOLD, 0});
    Click(edit);
    const FramePoint leftOfIt = Query([=] { return FrameMapPoint(edit, {1, 5}, 0); });
    player.net.Window().Click(leftOfIt.x, leftOfIt.y);
    player.Type(u"0250");
    player.net.Do([=] { CtlEditSetSelection(edit, 0, CTL_EDIT_END); });
    player.Type(u"x");
    EXPECT_TRUE(Query([=] { return FrameHasFocus(edit); }));
    player.PressKey(EvtKeyEnter);
    EXPECT_EQ(Query(FrameGetFocus), 0) << "the next Enter opens the chat";
    player.Click("Submit offer");
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "250");
}

TEST_F(Trade, OnlyWhatTheServerHasGrantedCanBeAccepted) {
    enum : u32 { SUBMIT = 0, GOLD = 10 };
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    BobOffers(1500, false);
    const auto offered = [&] {
        u32 items = 0;
        for (u32 slot : {0, 1, 2})
            items += Query([=, image = FindFrame(GM_WINDOW_TRADE, {CART, slot})] {
                         return CtlGetMsg(image, ITEM_IMAGE_GET_ITEM);
                     }) != 0;
        return items;
    };
    for (u32 slot : {0, 1, 3})
        Offer(slot);
    Click(FindFrame(GM_WINDOW_TRADE, {GOLD, 0}));
    player.Type(u"250");
    player.Click("Submit offer");
    EXPECT_TRUE(IsDrawn("Change offer"));
    EXPECT_EQ(offered(), 3) << "without an answer";
    for (u32 i = 0; i < 4; ++i) {
        EXPECT_FALSE(CanAccept());
        Answer();
    }
    EXPECT_TRUE(CanAccept());
    EXPECT_EQ(TakeSent(REQUEST_ADD_TRADE_ITEM), "8, 1; 9, 1; 11, 1");
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "250");

    player.net.AdvanceTime(1000);                   // or they are quick presses on one button
    player.Click("\"Accept\"");
    Click(FindFrame(GM_WINDOW_TRADE, {SUBMIT}));
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_ACCEPT), "-") << "it may still be in time";
    Click(FindFrame(GM_WINDOW_TRADE, {CART, 0}), true);
    EXPECT_EQ(offered(), 2);
    player.net.AdvanceTime(1000);
    Click(FindFrame(GM_WINDOW_TRADE, {SUBMIT}));
    Answer();
    Answer();
    Answer(1);
    EXPECT_EQ(TakeSent(REQUEST_REMOVE_TRADE_ITEM), "8, 1");
    EXPECT_EQ(offered(), 3) << "he would give it";
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "") << "this one he hasn't seen";
    EXPECT_TRUE(IsDrawn("Submit offer"));
}

TEST_F(Trade, WhoMeantToChangeHisOfferDoesNotSubmitIt) {
    enum : u32 { SUBMIT = 0 };
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Click(FindFrame(GM_WINDOW_TRADE, {SUBMIT}));
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "0");
    player.net.AdvanceTime(1000);
    Answer(1);                                      // the button submits again
    player.net.Window().Press();
    Settle(1);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_SUBMIT_TRADE_OFFER), "");
}

TEST_F(Trade, AnAnswerThatComesTwiceCountsOnce) {
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Offer(0);
    Offer(1);
    player.net.Do([] {
        TrdCliOnAnswer(0);
        TrdCliOnAnswer(0);
    });
    Settle();
    EXPECT_EQ(Query([] { return TrdCliGetOwnOffer().entries.size(); }), 1);
}

TEST_F(Trade, EndsWhenTheServerNoLongerAnswers) {
    constexpr u32 nobody = 99;
    player.Receive(MSG_TRADE_STARTED, 0, nobody);
    EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-");
    Answer();
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Offer(0);
    player.net.AdvanceTime(5100);
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-");
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

TEST_F(Trade, CanBeLeftUntilBothHaveAccepted) {
    for (bool isLocked : {false, true}) {
        player.Receive(MSG_TRADE_STARTED, 0, BOB);
        Settle();
        Offer(0);
        if (isLocked)
            player.Receive(MSG_OFFER_LOCKED);
        player.Click("\"Cancel\"");
        EXPECT_EQ(TakeSent(REQUEST_END_TRADE), "-");
        Answer();
        EXPECT_TRUE(FindFrame(GM_WINDOW_TRADE)) << "that was about the item";
        Answer(1);
        EXPECT_EQ(FindFrame(GM_WINDOW_TRADE) != 0, isLocked);
    }
}

TEST_F(Trade, ThePartnerDoesNotMoveTheOwnOffer) {
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    const auto place = [&] {
        Settle();
        const HFrame cart = FindFrame(GM_WINDOW_TRADE, {CART});
        return Query([=] { return FrameMapPoint(cart, {}, 0).y; });
    };
    const f32 before = place();
    BobOffers(1500, false);
    EXPECT_EQ(place(), before);
    player.Receive(MSG_PARTNER_OFFER_CHANGED);
    EXPECT_EQ(place(), before);
    player.SaveScreenshot("TradeWaits");
}

TEST_F(Trade, StandsBesideTheBagsButWhereThePlayerHasPutIt) {
    const auto at = [this](u32 window) {
        return Query([=] {
            const FrameGeometry own = FrameGetGeometry(GmViewGetWindow(window));
            return std::pair{own.position.x, own.position.x + own.size.width};
        });
    };
    const auto begins = [&] {
        player.Receive(MSG_TRADE_STARTED, 0, BOB);
        Settle();
        return std::pair{at(GM_WINDOW_TRADE), at(GM_WINDOW_INVENTORY)};
    };
    const auto ends = [this] {
        player.Receive(MSG_TRADE_ENDED, 0);
        Settle();
    };
    const auto sizes = [this](s32 interface) {
        player.net.Do([=] {
            PrSetEnum(PrEnumUiScale, interface);
            FrameSetTextSize(interface);
        });
        Settle();
    };
    player.net.Window().Resize(1366, 768);
    sizes(2);
    const auto place = at(GM_WINDOW_INVENTORY);
    const auto [trade, bags] = begins();
    EXPECT_LT(place.first, trade.second) << "it takes more room than there is";
    EXPECT_LE(trade.second, bags.first);
    EXPECT_LE(bags.second, 1024);
    Open(GM_WINDOW_BAGS);
    for (s32 interface : {2, 1, 2}) {               // while they stand open
        sizes(interface);
        EXPECT_LE(at(GM_WINDOW_TRADE).second, at(GM_WINDOW_BAGS).first) << interface;
        EXPECT_LE(at(GM_WINDOW_BAGS).second, at(GM_WINDOW_INVENTORY).first) << interface;
    }
    player.net.Do([] { GmViewCloseWindow(GM_WINDOW_BAGS); });
    ends();
    EXPECT_EQ(at(GM_WINDOW_INVENTORY), place);

    const Vec2 bagsTitle = player.FindText("Inventory: ");
    player.Drag(bagsTitle, {0, bagsTitle.y});
    const auto moved = at(GM_WINDOW_INVENTORY);
    const auto [right, left] = begins();
    EXPECT_EQ(left, moved);
    EXPECT_GE(right.first, left.second);

    const Vec2 title = player.FindText("Trade with ");
    player.Drag(title, title - Vec2{100, 0});
    const auto put = at(GM_WINDOW_TRADE);
    ends();
    EXPECT_EQ(begins(), std::pair(put, moved));
    sizes(0);
}

TEST_F(Trade, WhatIsGoneLeavesASubmittedOffer) {
    player.Receive(MSG_TRADE_STARTED, 0, BOB);
    Settle();
    Offer(0);
    Answer();
    player.Click("Submit offer");
    Answer();
    player.Receive(MSG_ITEM_NEW_SLOT, OWN, STAFF, FIRST_BAG_ID, 12);
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "") << "it only lies elsewhere";
    player.Receive(MSG_ITEM_REMOVED, STAFF);
    EXPECT_EQ(TakeSent(REQUEST_RETRACT_TRADE_OFFER), "-");
    Answer();
    EXPECT_EQ(TakeSent(REQUEST_REMOVE_TRADE_ITEM), "8, 1");
    Answer();
    player.Click("\"Cancel\"");
    EXPECT_TRUE(FindFrame(GM_WINDOW_TRADE)) << "until the server has heard of it";
    Answer();
    EXPECT_FALSE(FindFrame(GM_WINDOW_TRADE));
}

using ItemWindows = ItemStage;

TEST_F(ItemWindows, ANewLookCostsAUse) {
    enum : u32 { APPLY = 0, SEX = 12, HAIR_STYLES = 14 };
    constexpr u32 newLook = 101, newBody = 102;
    player.Receive(16, newLook, 2, 0);
    Open(GM_WINDOW_HAIR_STYLE);
    const HFrame styles = FindFrame(GM_WINDOW_HAIR_STYLE, {HAIR_STYLES, 0});
    EXPECT_GT(Query([=] { return CtlViewGetHorzScroll(styles).position; }), 0) << "his own style is the second";
    EXPECT_FALSE(IsEnabled(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})));
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
    player.SaveScreenshot("HairStyle");
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
    player.Click("\"OK\"");
    EXPECT_EQ(TakeSent(REQUEST_CHANGE_HAIR_STYLE), "") << "another sex needs the other kind";
    player.Receive(16, newBody, 1, 0);
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
    player.Click("\"Yes\"");
    EXPECT_EQ(TakeSent(REQUEST_CHANGE_HAIR_STYLE),
              std::to_string(Query(StylistOwnAppearance) ^ CharCliPackAppearance(CHAR_SEX, 1)));
}

TEST_F(ItemWindows, WhatIsBoughtForTheAccountIsThereAtOnce) {
    constexpr u32 message = 16, newLook = 101, mercenaries = 119;
    Open(GM_WINDOW_HAIR_STYLE);
    player.Receive(message, newLook, 3, 0);
    EXPECT_TRUE(player.WaitForText("You have 3 makeovers"));
    Open(GM_WINDOW_MERCENARIES);
    player.Receive(message, mercenaries, 3, 0);
    EXPECT_TRUE(player.WaitForText("This slot is free"));
    player.Receive(116, ConstCharGetMercenaryHero(0), 20, 1, 0, 0, 0, 0, 0, Query(StylistOwnAppearance), 0, 0, 0, 0, 0,
                   0, 0, 0, 0, 0, u"Old Friend");
    EXPECT_TRUE(player.WaitForText("Old Friend"));
}

TEST_F(ItemWindows, AnotherSexAndBackLeavesTheHairAsItIs) {
    enum : u32 { APPLY = 0, SEX = 12 };
    constexpr u32 profession = 1, sex = 1, lastHair = 28;    // the other sex has fewer
    const u32 look = CharCliPackAppearance(CHAR_PROFESSION, profession) | CharCliPackAppearance(CHAR_SEX, sex) |
                     CharCliPackAppearance(CHAR_HAIR_STYLE, lastHair);
    player.Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), look, 0, 0, 0,
                   u"Ada Practice");
    Open(GM_WINDOW_HAIR_STYLE);
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
    EXPECT_TRUE(IsEnabled(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})));
    Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
    EXPECT_FALSE(IsEnabled(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})));
}

// What a doll is told to wear, by slot.
std::map<u32, u32> s_dressed;
intptr_t DressedProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == DOLL_SET_SLOT)
        s_dressed[a.Ref<DollSlot>().slot] = a.Ref<DollSlot>().item;
    return FrameDefaultProc(msg, a, b);
}

TEST_F(ItemWindows, NothingCoversWhatAPreviewIsAbout) {
    enum : u32 { HAT = 100, COSTUME, HAMMER, HAIR_PREVIEW = 4, HELM = 13, DYE_PREVIEW = 6 };
    const auto wears = [&](u32 id, ItemInfo info, u32 slot) {
        Give(id, {.name = 100'948, .info = info, .bag = SERVER_WORN, .slot = slot});
    };
    const auto watches = [&](u32 window, u32 preview) {
        player.net.Do([=] { FrameAddProc(FrameGetChild(GmViewGetWindow(window), preview), DressedProc); });
    };
    player.Receive(MSG_SHOWN_EQUIPMENT, 0xFF, 0xFF);
    wears(HAT, {ITEM_MODEL_SHIELD, ITEM_TYPE_COSTUME_HEAD}, EQUIP_COSTUME_HEAD);
    wears(COSTUME, {ITEM_MODEL_SHIELD, ITEM_TYPE_COSTUME}, EQUIP_COSTUME);
    player.Receive(MSG_ITEM_REMOVED, SWORD);
    wears(HAMMER, {ITEM_MODEL_SHIELD, 15, 0, 0, 0, ITEM_TWO_HANDED}, EQUIP_MAIN_HAND);

    Open(GM_WINDOW_HAIR_STYLE);
    watches(GM_WINDOW_HAIR_STYLE, HAIR_PREVIEW);
    for (u32 shown : {u32(HAT), 0u}) {
        player.net.AdvanceTime(1000);
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {HELM}));
        EXPECT_EQ(s_dressed[EQUIP_COSTUME_HEAD], shown);
        EXPECT_EQ(s_dressed[EQUIP_COSTUME], u32(COSTUME)) << "the hair is chosen to go with it";
    }
    constexpr struct { u32 dyed, slot, cover; } cases[] = {{COAT, EQUIP_CHEST, EQUIP_COSTUME},
                                                           {SHIELD, EQUIP_OFF_HAND, EQUIP_MAIN_HAND}};
    for (const auto& [dyed, slot, cover] : cases) {
        const DyeRequest request = {DYE, dyed};
        Open(GM_WINDOW_DYE, &request);
        watches(GM_WINDOW_DYE, DYE_PREVIEW);
        player.Receive(MSG_ITEM_REMOVED, dyed == COAT ? GEM : LINEN);       // it is dressed anew
        EXPECT_EQ(s_dressed[slot], dyed);
        EXPECT_EQ(s_dressed[cover], 0u) << cover;
    }
}

TEST_F(ItemWindows, AMercenaryIsDismissedByHisName) {
    enum : u32 { DISMISS = 0, QUESTION = 8, CONFIRM = 2 };
    constexpr u32 slots = 119;
    player.Receive(16, slots, 3, 0);
    player.Receive(116, ConstCharGetMercenaryHero(0), 20, 1, 0, 0, 0, 0, 0, Query(StylistOwnAppearance), 0, 0, 0, 0, 0,
                   0, 0, 0, 0, 0, u"Old Friend");
    Open(GM_WINDOW_MERCENARIES);
    player.SaveScreenshot("Mercenaries");
    Click(FindFrame(GM_WINDOW_MERCENARIES, {DISMISS}));
    const HFrame confirm = FindFrame(GM_WINDOW_MERCENARIES, {QUESTION, CONFIRM});
    ASSERT_TRUE(confirm);
    player.Type(u"Old Frien");
    EXPECT_FALSE(IsEnabled(confirm));
    player.Type(u"d");
    EXPECT_TRUE(IsEnabled(confirm));
}

TEST_F(ItemWindows, PvpEquipmentIsMadeToOrder) {
    enum : u32 { CREATE = 1 };
    player.Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), Query(StylistOwnAppearance), 0,
                   CHAR_PVP, 0, u"Ada Practice");
    EXPECT_FALSE(Query([] {
        const EquipmentTemplate equipment = {1, {{EQUIP_MAIN_HAND, 2}}};
        return TemplatesApply(CharCliGetOwnAgentId(), {TEMPLATE_EQUIPMENT, {}, equipment});
    })) << "he keeps the sword, which was found";
    Open(GM_WINDOW_PVP_EQUIPMENT);
    EXPECT_EQ(TakeSent(REQUEST_GET_PVP_EQUIPMENT), "1");
    player.Receive(MSG_ARENA_EQUIPMENT, OWN, 2, EQUIP_COSTUME, 0, 0, 0, 0, 0, 0, EQUIP_MAIN_HAND, 2, 1, 2, 0, 0, 0);
    player.SaveScreenshot("PvpEquipment");
    Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {CREATE}));
    BeforeAnswer([&] {
        player.Click("\"Create\"");
        player.Click("Grip of Patience");
    });
    EXPECT_EQ(TakeSent(REQUEST_SET_PVP_EQUIPMENT), "1, 2, [2], 9, 0, 0");
    EXPECT_TRUE(player.WaitUntil([] { return ItCliGetPvpItemId(ItCliGetEquippedItem(OWN, EQUIP_MAIN_HAND)) == 2; }));
    Settle();
    Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {CREATE}));
    EXPECT_EQ(TakeSent(REQUEST_SET_PVP_EQUIPMENT), "1, 2, [2, 3], 9, 0, 0") << "what he has chosen meanwhile";
}

// A figure shows none of another profession's.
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
    player.Click("\"Create\"");                      // in place of what she found
    EXPECT_TRUE(player.WaitUntil([] {
        const u32 coat = ItCliGetEquippedItem(SERVER_INVENTORY, EQUIP_CHEST);
        return ItCliGetPvpItemId(coat) && ItCliGetItemInfo(coat).model == CharacterGetArmor(mage, CharacterPart::Torso);
    }));
}

// Whatever a server says about items, bags and trade, every item lies in the one place that it names.
TEST_F(ItemWindows, OutliveAConfusedServer) {
    std::mt19937 random(1);
    const auto any = [&](u32 count) { return u32(random() % count); };
    player.Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1);
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_PRICE, 11, 0);
    for (u32 round = 0; round < 60; ++round) {
        for (u32 window : {GM_WINDOW_INVENTORY, GM_WINDOW_BAGS, GM_WINDOW_UNCLAIMED_ITEMS, GM_WINDOW_EQUIP_SETS})
            player.net.Do([=] { GmViewOpenWindow(window); });
        player.RunOnServer([&](ServerLink& link) {
            for (u32 i = 0; i < 25; ++i) {
                const u32 item = any(20), other = any(20), bag = any(26), inventory = any(8) ? OWN : any(3);
                switch (any(24)) {
                case 0: link.Send(MSG_BAG, inventory, any(7), any(26), bag, any(30), item); break;
                case 1: link.Send(MSG_BAG_REMOVED, inventory, any(4) ? 0 : bag); break;
                case 2: link.Send(MSG_BAG_MOVED, inventory, any(26), bag, any(30), item); break;
                case 3: link.Send(MSG_BAG_SIZE, inventory, bag, any(30)); break;
                case 4: link.Send(MSG_BAGS_SWAPPED, inventory, any(26), any(26)); break;
                case 5: link.Send(MSG_BAG_EMPTIED, inventory, bag); break;
                case 6: link.Send(MSG_ITEMS_SWAPPED, inventory, item, other); break;
                case 7: link.Send(MSG_ITEM_REMOVED, item); break;
                case 8: link.Send(MSG_ITEM_QUANTITY, item, any(300)); break;
                case 9: link.Send(MSG_WEAPON_SET, inventory, any(5), item, other); break;
                case 10: link.Send(MSG_HELM_HIDDEN, inventory, any(12)); break;
                case 11: link.Send(any(2) ? 359 : 366, inventory, item, 1, &other); break;
                case 12: link.Send(MSG_ITEM_APPEARANCE, item, u32(random())); break;
                case 13: link.Send(MSG_TRADE_STARTED, any(2), 1); break;
                case 14: link.Send(MSG_PARTNER_ITEM, item, any(3)); break;
                case 15: link.Send(any(2) ? 3 : 0, any(9)); break;
                case 16: link.Send(any(8) ? 325 : 328, OWN); break;
                case 17:
                case 18:
                    ServerSendItem(link, item, {100'942, {ITEM_MODEL_BACKPACK + any(20), u8(any(50)), u8(any(60)),
                                   u16(random()), any(99), u32(random())}, any(300), u32(random()), any(4)});
                    break;
                default: link.Send(MSG_ITEM_SLOT, inventory, item, any(2) ? bag : any(3), any(12));
                }
            }
        });
        Settle(1);
        player.net.Do([] {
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

#include "Game/Client/TrdCli.h"
#include "Item/ItCliEvent.h"
#include "Tests/Game/Client/ClientTest.h"

namespace {

// The steps of a trade, with the player's offer after each of them.
constexpr u32 ITEM = 10;
constexpr struct {
    bool (*request)();                              // returns false if it wasn't sent
    const char* offer;
} STEPS[] = {
    {[] { return TrdCliAddItem(ITEM, 5); }, "5 pieces, 0 gold"},
    {[] { return TrdCliSubmitOffer(250); }, "5 pieces, 250 gold, submitted"},
    {TrdCliAccept, "5 pieces, 250 gold, submitted, accepted"},
    {TrdCliRetractAccept, "5 pieces, 250 gold"},
    {[] { return TrdCliSubmitOffer(100); }, "5 pieces, 100 gold, submitted"},
    {TrdCliRetractOffer, "5 pieces, 100 gold"},
    {[] { return TrdCliRemoveItem(ITEM); }, "0 pieces, 100 gold"},
};
constexpr u32 GRANTED = 0, REFUSED = 1;

std::string DescribeOffer() {
    const TradeOffer& offer = TrdCliGetOwnOffer();
    return StrFormat("%u pieces, %u gold%s%s", offer.entries.empty() ? 0 : offer.entries[0].quantity, offer.gold,
                     TrdCliHasSubmitted() ? ", submitted" : "", TrdCliHasAccepted() ? ", accepted" : "");
}

class TradeClient : public ClientTest {
protected:
    void Begin() {
        constexpr u32 partner = 7;
        Send(MSG_TRADE_STARTED, 0, partner);
        EXPECT_EQ(DescribeOffer(), "0 pieces, 0 gold");
    }
};

}  // namespace

TEST_F(TradeClient, OfferChangesOnlyIfServerGrantsIt) {
    RecordEvent(UI_MSG_TRADE_DONE, "granted");
    RecordEvent(UI_MSG_TRADE_REFUSED, "refused");
    Begin();
    std::string offer = DescribeOffer();
    for (const auto& step : STEPS) {
        SCOPED_TRACE(step.offer);
        EXPECT_TRUE(step.request());
        EXPECT_FALSE(step.request()) << "the first request hasn't been answered yet";
        EXPECT_EQ(Send(MSG_TRADE_ANSWER, REFUSED), "refused");
        EXPECT_EQ(DescribeOffer(), offer);
        EXPECT_TRUE(step.request());
        EXPECT_EQ(Send(MSG_TRADE_ANSWER, GRANTED), "granted");
        EXPECT_EQ(Send(MSG_TRADE_ANSWER, GRANTED), "") << "this answer belongs to no request";
        offer = step.offer;
        EXPECT_EQ(DescribeOffer(), offer);
    }
}

TEST_F(TradeClient, TradeEndsIfAnyRequestIsNotAnswered) {
    RecordEvent(UI_MSG_TRADE_ENDED, "ended");
    for (u32 unansweredStep = 0; unansweredStep < std::size(STEPS); ++unansweredStep) {
        SCOPED_TRACE(STEPS[unansweredStep].offer);
        Begin();
        for (u32 step = 0; step <= unansweredStep; ++step) {
            EXPECT_TRUE(STEPS[step].request());
            if (step < unansweredStep)
                Send(MSG_TRADE_ANSWER, GRANTED);
        }
        AdvanceTime(4900);
        EXPECT_EQ(TakeEvents(), "");
        AdvanceTime(200);
        EXPECT_EQ(TakeEvents(), "ended");
        EXPECT_FALSE(TrdCliIsOpen());
    }
}

TEST_F(TradeClient, TradesFollowEachOtherAndOffersAreCompleteWithTheGold) {
    RecordEvent(UI_MSG_TRADE_BEGUN, "begun", "bu");
    RecordEvent(UI_MSG_TRADE_PARTNER_OFFER, "offer");
    RecordEvent(UI_MSG_ITEM_OFFERED, "marked", "u");
    RecordEvent(UI_MSG_ITEM_WITHDRAWN, "unmarked", "u");
    Send(MSG_ITEM_WITHOUT_DETAILS, ITEM, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u);
    for (const bool isCompleted : {true, false}) {
        EXPECT_EQ(Send(MSG_TRADE_STARTED, 0u, 7u), "begun no 7");
        EXPECT_EQ(Send(MSG_TRADE_STARTED, 0u, 8u), "") << "the other trade hasn't ended";
        for (u32 offer = 0; offer < 2; ++offer) {
            EXPECT_EQ(Send(MSG_PARTNER_ITEM, ITEM, 1u), "") << "the gold is still missing";
            EXPECT_EQ(Send(MSG_PARTNER_GOLD, 50u), "offer");
            Send(MSG_PARTNER_OFFER_RETRACTED);
        }
        EXPECT_TRUE(TrdCliAddItem(ITEM, 1));
        EXPECT_EQ(Send(MSG_TRADE_ANSWER, GRANTED), "marked 10");
        EXPECT_EQ(isCompleted ? Send(MSG_TRADE_COMPLETED) : Send(MSG_TRADE_ENDED, 0u), "unmarked 10");
    }
}

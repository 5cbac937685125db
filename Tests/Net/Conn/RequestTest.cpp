/*
 * Checks which messages the client's requests send, and how messages from the server turn into
 * events and account state. The fixture logs in and passes what the server receives to `answer`:
 * if that returns true, the record has been dealt with, and if it returns false or is empty, the
 * server replies in its own way. A test installs a handler through net.server.Do, makes requests
 * through net.Do, and then waits for an event, whose data it compares. The server's log shows what
 * was sent, so tests that search it clear it first.
 */
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcCrypt.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Net/Conn/NetStage.h"
#include "Tests/WaitForThreads.h"

#include <sstream>

namespace {

// Begins with a client that has logged in, and an empty log.
class RequestTest : public testing::Test {
protected:
    RequestTest() : net({.server = {.answer = [this](ServerLink& link, const u32* record) {
        return answer && answer(link, record);
    }}}) {
        net.LogIn();
        net.WaitForEvent(GcEventLogin);
        // The online status is sent around the login too. Without this wait it could reach the log
        // after ClearLog and be taken for a test's first message.
        EXPECT_TRUE(net.WaitUntil([&] { return net.Log().find("online status") != std::string::npos; }));
        net.ClearLog();
    }

    // Makes the server answer every request with these messages, and then report success.
    void AnswerWith(std::function<void(ServerLink& link, u32 serial)> sendMessages) {
        net.server.Do([&] {
            // The handler holds its own copy of sendMessages, because it is called after
            // AnswerWith has returned. record[0] is the message code and record[1] the serial
            // number, which the replies repeat so that the client can match them to its request.
            answer = [sendMessages](ServerLink& link, const u32* record) {
                sendMessages(link, record[1]);
                link.Send(AUTH_MSG_RESULT, record[1], 0);
                return true;
            };
        });
    }

    // Returns the server's log, with a # instead of each request's serial number.
    std::string GetLog() {
        // The log has fixed columns: "auth < ", three places for the code, a space and 20 for the
        // name put the serial number at index 31. Lines that are shorter or have no digit there,
        // such as those with "...", stay as they are.
        constexpr size_t serialColumn = 31;
        std::string text;
        std::istringstream lines(net.Log());
        for (std::string line; std::getline(lines, line);) {
            const size_t end = std::min(line.find_first_not_of("0123456789", serialColumn), line.size());
            if (end > serialColumn)
                line.replace(serialColumn, end - serialColumn, "#");
            text += line + "\n";
        }
        return text;
    }

    // Must be declared before `net`: the server can call the handler while `net` is still being
    // constructed or destroyed, and members are destroyed in reverse order.
    std::function<bool(ServerLink& link, const u32* record)> answer;
    NetStage net;
};

}  // namespace

TEST_F(RequestTest, SendsOneMessageAndPostsOneEvent) {
    // These are static because the requests below are plain function pointers, made from lambdas
    // that can't capture anything.
    static constexpr u8 value[16] = {};
    static constexpr u32 codes[] = {7, 8}, quantities[] = {1, 2};
    static constexpr GcDetails details = {u"Ann", u"Lee", u"Main St 1", u"", u"12345", u"Town", u"Land"};
    static constexpr GcCardPayment payment = {};
    // Each case has a request, the log line it causes, the event that reports its end and the size
    // of that event's data. In the log line, # replaces the serial number and N a random number.
    // The order of the cases matters: Eve has to be created before she is renamed to Eva and back,
    // and GcRegionCurrent becomes 4 because the case before it used region 4. Some arguments
    // change on the way: the new address and the account's text become lower case, and the
    // district counts for (1, 796, 5) are requested as 1, 5, 796.
    const struct { void (*request)(); const char* sent; u32 event; size_t size; } cases[] = {
        {[] { GcChangeAccountName(u"Bob@Practice", u"secret 1"); },
         "auth <   5 another address     #, N, <20 bytes>, <20 bytes>, \"bob@practice\"", GcEventAccountName, 260},
        {[] { GcValidationRequest(); }, "auth <  23 another mail        #", GcEventValidation, 4},
        {[] { GcAccountTextRequest(u"Some Text"); },
         "auth <  24 account's text      #, \"some text\"", GcEventAccountText, 132},
        {[] { GcChangePassword(u"a", u"b"); },
         "auth <  25 another password    #, N, <20 bytes>, <20 bytes>", GcEventPassword, 132},
        {[] { GcSetAccountDetails(details); },
         "auth <  40 details             #, \"Ann\", \"Lee\", \"Main St 1\", \"\", \"12345\", \"Town\", \"Land\"",
         GcEventDetailsSet, 4},
        {[] { GcDeleteCharacter(u"Nobody"); },
         "auth <   7 delete character    #, \"Nobody\"", GcEventCharacterDeleted, 44},
        {[] { GcCreateCharacter(u"Eve", value, {value, 3}); },
         "auth <   9 create character    #, \"Eve\", <3 bytes>", GcEventCharacterCreated, 112},
        {[] { GcRenameCharacter(u"Eve", u"Eva"); },
         "auth <  42 rename character    #, \"Eve\", \"Eva\"", GcEventCharacterRenamed, 84},
        {[] { GcPaidRenameCharacter(u"Eva", u"Eve"); },
         "auth <  55 paid rename         #, \"Eva\", \"Eve\"", GcEventPaidRename, 84},
        {[] { GcFriendRequest(u"Dan", 2); }, "auth <  12 friend              #, 2, \"Dan\"", GcEventFriend, 88},
        {[] { GcFriendRequestWithName(u"Dan", u"Dana", 1); },
         "auth <  26 friend              #, 1, \"Dan\", \"Dana\"", GcEventFriend, 88},
        {[] { GcGetDistrictCounts(1, 796, 5); },
         "auth <  11 district counts     #, 1, 5, 796", GcEventDistrictCounts, 64},
        {[] { GcEnterMap(); }, "auth <  41 enter map           #, 11, 0, 0, 0, 0", GcEventEnterMap, 84},
        {[] { GcEnterMapWith(2, 796, 3, 4, u"Eve", value, value, 5); },
         "auth <  37 enter map           #, 2, 796, 3, 4, <16 bytes>", GcEventEnterMap, 84},
        {[] { GcEnterMapWith(u32(-30), 796, 3, 4, u"Eve", value, value, 5); },     // negative, but its low 5 bits are 2
         "auth <  41 enter map           #, 4294967266, 796, 3, 4, 5", GcEventEnterMap, 84},
        {[] { GcEnterMapWith(1, 797, 0, GcRegionCurrent, u"Eve", value, value, 0); },   // the region of the last map
         "auth <  41 enter map           #, 1, 797, 0, 4, 0", GcEventEnterMap, 84},
        {[] { GcRequest50(u"A1B2C3"); }, "auth <  50 card answer         ...", GcEventMatrixAnswer, 4},
        {[] { GcRequest53(); }, "auth <  53 offer?              #", GcEventOffer, 8},
        {[] { GcStoreListItems(); }, "auth <  39 prices?             #", GcEventStorePrices, 10768},
        {[] { GcStoreListItemsAlt(); }, "auth <  48 prices for guests?  #", GcEventStorePrices, 10768},
        {[] { GcStoreSendBillingForm({}); }, "auth <  31 billing form        ...", GcEventStore, 8},
        {[] { GcStoreRequest29(3); }, "auth <  29 open store          #, 3", GcEventStore, 8},
        {[] { GcStoreRequest36(u"ann", u"secret"); }, "auth <  36 link to the store   ...", GcEventStore, 8},
        {[] { GcStoreCheckout(codes, quantities); },
         "auth <  43 total?              #, [7, 8], [1, 2]", GcEventStoreQuote, 168},
        {[] { GcStorePayByCard(codes, quantities, payment); },
         "auth <  54 pay                 ...", GcEventStorePaid, 36},
        {[] { GcStoreRequest51(7, 1, 1, u"0123"); },
         "auth <  51 pay by phone        ...", GcEventStorePhonePaid, 36},
        {[] { GcStoreRequest52(7, 1); }, "auth <  52 phone's terms?      #, 7, 1", GcEventStorePhoneOption, 92},
        {[] { GcStoreRequest45(); }, "auth <  45 close store         #", GcEventStoreClosed, 4},
    };
    for (const auto& c : cases) {
        net.Do(c.request);
        const std::string result = net.WaitForEvent(c.event);
        EXPECT_EQ(result.size(), c.size) << c.sent;
        // The event data starts with a 32-bit result, and 0 means success.
        EXPECT_EQ(result.substr(0, 4), std::string(4, 0)) << c.sent;
        std::string sent = GetLog();
        // Only the first line is the request. The server's replies follow it.
        sent.resize(sent.find('\n'));
        // Both lines are the same up to the random number, so its position in the expected line is
        // also valid in the real one. The digits up to the next comma become N, so "#, 123, <20
        // bytes>" turns into "#, N, <20 bytes>".
        const size_t randomNumber = std::string_view(c.sent).find("N, ");
        if (randomNumber != std::string::npos)
            sent.replace(randomNumber, sent.find(',', randomNumber) - randomNumber, "N");
        EXPECT_EQ(sent, c.sent);
        net.ClearLog();
    }
    // Eve still has the 3 bytes that she was created with, so both renames kept the character's
    // data.
    net.Do([] {
        GcCharacterRecord eve;
        GcGetCharacterByName(u"Eve", &eve);
        EXPECT_EQ(eve.size, 3u);
    });
}

// The server stores a digest of the address and the password. To change either of them again, the client has to prove
// that it knows the same digest.
TEST_F(RequestTest, PasswordStaysValidAfterAddressChange) {
    u8 expected[CptDigestSize], stored[CptDigestSize] = {};
    GcPasswordDigest(u"bob@practice", u"secret77", expected);
    net.server.Do([&] {
        // Take splits the record into its fields, of which only the digest is kept. Returning
        // false lets the server carry out the change, and its reply leads to the event that the
        // test waits for before it reads `stored`.
        answer = [&](ServerLink&, const u32* record) {
            if (record[0] == AuthChangeAccountName.MsgCode) {
                const auto [serial, clientValue, proof, digest, name] = AuthChangeAccountName.Take(record);
                std::ranges::copy(digest, stored);
            }
            return false;
        };
    });
    net.Do([] { GcChangeAccountName(u"bob@practice", u"secret77"); });
    net.WaitForEvent(GcEventAccountName);
    EXPECT_TRUE(std::ranges::equal(stored, expected));
}

TEST_F(RequestTest, PassesResponsesInEventData) {
    AnswerWith([](ServerLink& link, u32 serial) {
        link.Send(AUTH_MSG_DETAILS, serial, u"Ann", u"Lee", u"Main St 1", u"", u"12345", u"Town", u"Land");
        // A second message for the same request must not replace the first, so "late" may not show
        // up in the event.
        link.Send(AUTH_MSG_DETAILS, serial, u"late", u"", u"", u"", u"", u"", u"");
    });
    net.Do([] { GcGetAccountDetails(); });
    const auto details = net.WaitForResult(GcEventDetails).details;
    EXPECT_EQ(std::u16string(details.firstName) + details.country, u"AnnLand");

    AnswerWith([](ServerLink& link, u32 serial) {
        // The 8 bytes make two entries of 4 bytes. The first two bytes of an entry are its hours,
        // low byte first: 0A 00 gives 10, and FF FF stays 0xFFFF.
        link.Send(AUTH_MSG_ACCOUNT_CONTENT, serial, 90, 8, "\x0A\0\x02\0\xFF\xFF\x01\0");
    });
    net.Do([] { GcGetAccountContent(); });
    const auto content = net.WaitForResult(GcEventContent);
    EXPECT_EQ(content.minutes, 90u);
    EXPECT_EQ(content.count, 2u);
    EXPECT_EQ(content.entries[0].hours, 10u);
    EXPECT_EQ(content.entries[1].hours, 0xFFFFu);

    // After the 3 come three pairs of a district and its count: 5 in district 0, 6 in 10 and 7 in
    // 200. The total is 5 + 6 + 7 = 18. District 200 has no place of its own in an event of 64
    // bytes, but still adds to the total.
    AnswerWith(
        [](ServerLink& link, u32 serial) { link.Send(AUTH_MSG_DISTRICT_COUNTS, serial, 3, 0, 5, 10, 6, 200, 7); });
    net.Do([] { GcGetDistrictCounts(1, 2, 3); });
    const auto counts = net.WaitForResult(GcEventDistrictCounts);
    EXPECT_EQ(counts.total, 18u);
    EXPECT_EQ(counts.counts[0] + counts.counts[10], 11u);

    // The event returns the name as the server spells it, not as the player typed it.
    AnswerWith([](ServerLink& link, u32 serial) { link.Send(AUTH_MSG_TEXT, serial, u"Dan the Man"); });
    net.Do([] { GcFriendRequest(u"dan the man", 1); });
    EXPECT_EQ(std::u16string(net.WaitForResult(GcEventFriend).secondName), u"Dan the Man");

    AnswerWith([](ServerLink& link, u32 serial) { link.Send(AUTH_MSG_OFFER, serial, 12); });
    net.Do([] { GcRequest53(); });
    EXPECT_EQ(net.WaitForResult(GcEventOffer).number, 12u);
}

TEST_F(RequestTest, ReadsStorePricesAndTotals) {
    static constexpr u32 codes[] = {7}, groups[3][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}};
    // Static, so that the handler can read it without a capture and sees the new value when the
    // test changes it between two requests.
    static u32 priceCount;
    AnswerWith([](ServerLink& link, u32 serial) {
        for (u32 i = 0; i < priceCount; ++i)
            link.Send(AUTH_MSG_PRICE, serial, 100 + i, groups[0], groups[1], groups[2], u"EUR");
        link.Send(AUTH_MSG_PRICES_END, serial, 2, 3);
    });
    priceCount = 2;
    net.Do([] { GcStoreListItems(); });
    const auto prices = net.WaitForResult(GcEventStorePrices);
    EXPECT_EQ(prices.result, 0u);
    EXPECT_EQ(prices.currency, 3u);
    EXPECT_EQ(prices.count, 2u);
    // Item i has the code 100 + i, so the second one has 101.
    EXPECT_EQ(prices.codes[1], 101u);
    // The item is the last index: this is group 2, column 3 of item 1, which is 12 in `groups`.
    EXPECT_EQ(prices.prices[2][3][1], 12u);
    // With too many items the whole request fails, instead of returning a shortened list.
    priceCount = 129;
    net.Do([] { GcStoreListItems(); });
    EXPECT_EQ(net.WaitForResult(GcEventStorePrices).result, GcResultTooMuch);

    AnswerWith([](ServerLink& link, u32 serial) {
        // The first value has all bits set and has to arrive as -1, which shows that the event's
        // values are signed.
        constexpr u32 values[] = {~0u, 5}, methods[] = {1, 9};
        link.Send(AUTH_MSG_TOTAL, serial, 10, 20, 30, 1.5f, 2.5f, 3.5f, 4.5f, 5.5f);
        link.Send(AUTH_MSG_PAYMENT_METHODS, serial, 2, values, 2, methods);
        link.Send(AUTH_MSG_STORE_NUMBER, serial, 11);
    });
    net.Do([] { GcStoreCheckout(codes, codes); });
    const auto quote = net.WaitForResult(GcEventStoreQuote);
    EXPECT_EQ(quote.number, 10u);
    EXPECT_EQ(quote.currency, 30u);
    // The total message carries 10, 20 and 30. A quote passes on the first and the last, but
    // leaves the order at 0 instead of 20.
    EXPECT_EQ(quote.order, 0u);
    // The third amount changes its sign: the server sends 3.5.
    EXPECT_EQ(quote.amounts[2], -3.5f);
    EXPECT_EQ(quote.methodCount, 2u);
    EXPECT_EQ(quote.methods[1], 9u);
    EXPECT_EQ(quote.methodValues[0], -1);
    // The same replies now answer a payment. This time the order number 20 is passed on, and the
    // number is the 11 from the last message instead of the 10 from the total.
    net.Do([] { GcStoreRequest51(7, 1, 1, u"0123"); });
    const auto payment = net.WaitForResult(GcEventStorePhonePaid);
    EXPECT_EQ(payment.order, 20u);
    EXPECT_EQ(payment.number, 11u);
}

TEST_F(RequestTest, DoesNotSendCardNumberUnencrypted) {
    std::vector<std::u16string> texts;
    net.server.Do([&] {
        // Collects the text fields of the payment message. The handler decodes any record as
        // AuthStorePay, so no other request may be made while it is installed.
        answer = [&](ServerLink& link, const u32* record) {
            std::apply([&](const auto&... fields) {
                auto collectText = [&](const auto& field) {
                    // The check has to happen at compile time, because push_back would not compile
                    // for fields that aren't text.
                    if constexpr (std::is_convertible_v<decltype(field), const char16_t*>)
                        texts.push_back(field);
                };
                (collectText(fields), ...);
            }, AuthStorePay.Take(record));
            link.Send(AUTH_MSG_RESULT, record[1], 0);
            return true;
        };
    });
    GcCardPayment payment = {};
    StrCopyW(payment.cardNumber, u"4111222233334444", 32);
    StrCopyW(payment.securityCode, u"987", 6);
    StrCopyW(payment.expiryDate, u"3/2031", 8);
    net.Do([&] { GcStorePayByCard({}, {}, payment); });
    EXPECT_EQ(net.WaitForResult(GcEventStorePaid).result, 0u);
    ASSERT_EQ(texts.size(), 13u);
    // Of the card number, only the last four digits are sent as text.
    EXPECT_EQ(texts[0], u"4444");
    // The month is padded to two digits.
    EXPECT_EQ(texts[7], u"03/2031");
    // 13 texts less the two above leave 11, and all of them have to be empty. So neither the whole
    // card number nor the security code 987 can be in a text field.
    EXPECT_EQ(std::ranges::count(texts, u""), 11);
}

TEST_F(RequestTest, UploadsPreferencesOnlyIfChangedOrRefused) {
    constexpr u32 refused = 179;
    std::string preferences(1300, 'p');
    // Returns what GcUploadPreferences reports at once. Whether the server took the data is only
    // known from the event.
    auto upload = [&] {
        bool isAccepted = false;
        net.Do([&] { isAccepted = GcUploadPreferences(u32(preferences.size()), preferences.data()); });
        return isAccepted;
    };
    net.server.Do([&] {
        answer = [=](ServerLink& link, const u32* record) {
            link.Send(AUTH_MSG_RESULT, record[1], refused);
            return true;
        };
    });
    // The refused data must not count as stored, or the second upload of the same text would be
    // skipped.
    EXPECT_TRUE(upload());
    EXPECT_EQ(net.WaitForResult(GcEventPreferences).result, refused);
    net.server.Do([&] { answer = {}; });
    net.ClearLog();
    EXPECT_TRUE(upload());
    EXPECT_EQ(net.WaitForResult(GcEventPreferences).result, 0u);
    // The size goes first, then the data in pieces of at most 512 bytes: 512 + 512 + 276 = 1300.
    EXPECT_EQ(GetLog(), "auth <  33 preferences size    #, 1300\n"
                        "auth <  32 preferences         #, <512 bytes>\n"
                        "auth <  32 preferences         #, <512 bytes>\n"
                        "auth <  32 preferences         #, <276 bytes>\n"
                        "auth >   3 result              #, 0\n");
    net.ClearLog();
    // An unchanged text is accepted too, but nothing is sent. The login after it gives a wrongly
    // sent message time to reach the log before the log is searched.
    EXPECT_TRUE(upload());
    net.LogIn();                                        // the server sends back what it has stored
    net.WaitForEvent(GcEventLogin);
    EXPECT_EQ(net.Log().find("auth <  33"), std::string::npos);
    net.Do([&] {
        std::vector<u8> copy;
        GcGetStoredPreferences(copy);
        EXPECT_EQ(std::string(copy.begin(), copy.end()), preferences);
        GcResetAccount();
        GcGetStoredPreferences(copy);
        EXPECT_TRUE(copy.empty());
    });
    // After the reset there is no account to store preferences for, so the upload is turned down
    // at once.
    EXPECT_FALSE(upload());
}

// These requests are sent even though an earlier one is still waiting and the connection is throttled.
TEST_F(RequestTest, StoresPlayerDataOnLogoutAndExit) {
    constexpr u32 flushesUntilThrottled = 13;
    static constexpr u8 key[16] = {};
    // Returning true without a reply leaves the details request waiting, so the requests after it
    // have to queue up.
    net.server.Do([&] { answer = [](ServerLink&, const u32* record) { return record[0] == AuthGetDetails.MsgCode; }; });
    const auto queueRequests = [&](const char* preferences) {
        net.ClearLog();
        net.Do([=] {
            // Sends the messages one by one instead of together, to use up what the connection may
            // send before it is throttled.
            for (u32 i = 0; i < flushesUntilThrottled; ++i) {
                GcSetOnlineStatus(1);
                GcFlushOutput();
            }
            GcGetAccountDetails();
            EXPECT_TRUE(GcUploadPreferences(3, preferences));
            GcCreateCharacter(u"Ada Practice", key, {key, 5});
            GcFriendRequest(u"Dan", 2);
            // Unlike the others, this request is dropped if it is still queued at the end.
            // expectSent checks that.
            GcDeleteCharacter(u"Bram Willow");
        });
    };
    const auto expectSent = [&] {
        const std::string log = net.Log();
        for (const char* sent : {"preferences size", "<3 bytes>", "\"Ada Practice\", <5 bytes>", "\"Dan\""})
            EXPECT_NE(log.find(sent), std::string::npos) << sent << "\n" << log;
        EXPECT_EQ(log.find("delete character"), std::string::npos) << "the player hasn't seen an answer";
    };
    queueRequests("new");
    net.Do([] { GcResetAccount(); });
    // The logout comes after the stored data, so once it is in the log, the rest has to be there
    // as well.
    EXPECT_TRUE(net.WaitUntil([&] { return net.Log().find("log out") != std::string::npos; }));
    expectSent();
    net.LogIn();
    net.WaitForEvent(GcEventLogin);
    // The text has to differ from the "new" of the first round, because unchanged preferences
    // would not be sent. Both have 3 bytes, so expectSent works for either round.
    queueRequests("old");
    net.Window().End();
    // Once the threads have ended, the log is complete and can be read without waiting for a
    // certain line.
    WaitForThreads();
    expectSent();
}

TEST_F(RequestTest, QueuedRequestCanBeCancelledImmediately) {
    net.server.Do([&] { answer = [](ServerLink&, const u32* record) { return record[0] == AuthGetDetails.MsgCode; }; });
    // All three calls share one Do, so the price list is still queued behind the unanswered
    // request when it is cancelled. Its event has to come even though it was never sent.
    net.Do([] { GcGetAccountDetails(), GcStoreListItems(), GcCancelRequest(GcTypeStorePrices); });
    EXPECT_EQ(net.WaitForResult(GcEventStorePrices).result, u32(GcResultCancelled));
}

TEST_F(RequestTest, UnansweredRequestDelaysOthersForTenSeconds) {
    const auto isSent = [&] { return net.Log().find("another mail") != std::string::npos; };
    net.server.Do([&] {
        answer = [](ServerLink&, const u32* record) {
            return record[0] == AuthGetDetails.MsgCode || record[0] == AuthDistrictCounts.MsgCode;
        };
    });
    // The + turns each lambda into a function pointer, which gives the list a single type.
    for (void (*const request)() : {+[] { GcGetAccountDetails(); }, +[] { GcGetDistrictCounts(1, 2, 3); }}) {
        // Otherwise the second round would find the "another mail" line of the first.
        net.ClearLog();
        net.Do([=] { request(), GcValidationRequest(); });
        // The limit lies between the two steps: after 9 seconds the second request is still held
        // back, and after 11 it has been sent.
        net.AdvanceTime(9000);
        EXPECT_FALSE(isSent());
        net.AdvanceTime(2000);
        EXPECT_TRUE(net.WaitUntil(isSent));
    }
}

TEST_F(RequestTest, HandlesUnsolicitedMessages) {
    auto runOnServer = [&](std::function<void(ServerLink& link)> action) {
        net.server.Do([&] { net.server.ForEachLink(action); });
    };
    // Not all zero, so that a key that was never filled in can't pass for this one.
    static constexpr u8 key[16] = {7};
    runOnServer([](ServerLink& link) {
        const u64 content = u64(1) << 62, none = 0;
        // The 8 bytes are pairs of 16-bit numbers, a kind and its count: 9 has 1 and 2 has 5.
        // GcGetAccountCount returns 5 for kind 2, and 0 for kind 3, which isn't listed.
        link.Send(AUTH_MSG_ACCESS, 0, &content, &none, 8, "\x09\0\x01\0\x02\0\x05\0");
        link.Send(AUTH_MSG_WHISPER, 3, u"Dan", u"Hello");
        link.Send(AUTH_MSG_SERVER_NOTICE, 1, 2, u"one", u"two");
        link.Send(AUTH_MSG_FRIEND_CHANGED, 9, 8, 7, 6, u"Dan");
        link.Send(AUTH_MSG_FRIEND_RENAMED, 4, u"Dan", u"Dana");
        link.Send(AUTH_MSG_NEW_LETTER, 5, 0x00010002, key, u"Dan", u"", u"A letter");
        link.Send(AUTH_MSG_LETTERS_END, 0);
    });
    net.WaitForEvent(GcEventAccess);
    net.Do([] {
        EXPECT_EQ(GcGetContentMask(0), u64(1) << 62);
        // With 1 as its argument, the function adds six bits that are not in the mask that the
        // server sent.
        EXPECT_EQ(GcGetContentMask(1), u64(1) << 62 | 0x3F);
        EXPECT_EQ(GcGetFeatureMask(1), u64(1) << 32 | 1 << 17);
        EXPECT_EQ(GcGetAccountCount(2), 5u);
        EXPECT_EQ(GcGetAccountCount(3), 0u);
    });
    const std::string whisper = net.WaitForEvent(GcEventWhisper);
    // The text has no fixed size: "Hello" and its terminator are 6 characters of 2 bytes, which
    // gives the 12.
    EXPECT_EQ(whisper.size(), 4u + 40 + 12 + 2);
    const auto notice = net.WaitForResult(GcEventServerNotice);
    EXPECT_EQ(std::u16string(notice.text) + notice.secondText, u"onetwo");
    const auto status = net.WaitForResult(GcEventFriendStatus2);
    // Puts the four numbers into one decimal number, so that two swapped fields would show: 9, 8,
    // 7 and 6 give 9876.
    EXPECT_EQ(status.w * 1000 + status.x * 100 + status.y * 10 + status.z, 9876u);
    EXPECT_EQ(std::u16string(net.WaitForResult(GcEventFriendRenamed).secondName), u"Dana");
    // The event holds only the letter's 16-byte key. The text has to be looked up with it, as
    // below.
    EXPECT_EQ(net.WaitForEvent(GcEventMessage), std::string(reinterpret_cast<const char*>(key), 16));
    EXPECT_EQ(net.WaitForResult(GcEventMessages), 1u);
    net.Do([] {
        GcMessage message;
        EXPECT_TRUE(GcFindMessage(key, &message));
        EXPECT_EQ(std::u16string(message.text), u"A letter");
    });
}

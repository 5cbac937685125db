/*
 * Plays the part of someone using the client's login, character and store screens through
 * simulated clicks, keys and typing, then compares the texts on the screen and the requests in the
 * server log with expected ones. Each fixture starts on map 0, before the game world, and brings
 * the client to the screen that its tests need. Most tests hand a table to Check, which runs a
 * start step before each row, reads the screen before the row's last step, and expects that last
 * step alone to cause the requests. Rows share one running client, so what a row leaves behind,
 * such as a login, a typed address or a new name, is the starting point of the next one.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlDropList.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/Lang.h"
#include "Tests/Ui/SentAsShown/SentAsShown.h"
#include "Tests/Ui/StoreSteps.h"

#include <regex>

namespace {

// Tests requests before the player enters the world: for accounts, characters and products of the store. SentAsShown.h
// explains the tables.

struct Pregame : testing::Test, protected Player {
    using Player::Player;
};

// Stays on the login screen, so that each row can log in by itself. HideChanges keeps only what
// comes before the first semicolon, which is the first request that the last step causes.
class LoginRequests : public RowTest<Pregame> {
protected:
    LoginRequests() : RowTest(0, CreateOptions()) {}
    // After the login, the client also sends other requests.
    std::string HideChanges(const std::string& text) override { return text.substr(0, text.find(';')); }
    // The step keeps only the pointer to the name, so pass a literal or another text that outlives
    // the table.
    Step LogInAs(const char16_t* account) {
        return [=, this] {
            TypeLogin(account);
            AdvanceTime(500);
        };
    }
};

// The request contains the bytes of the account's name. The end of the second number identifies the game account.
TEST_F(LoginRequests, UseSelectedAccountAndTypedCode) {
    // Check runs this before the first row too, when nobody is logged in yet. The stored name has
    // to be cleared before the notification, or the login screen could come back with the previous
    // account, and the next name would be typed into a field that isn't empty.
    const Step logOut = [&] {
        net.Do([] {
            PrSetString(PrStringEmail, u"");        // clears the account field for the next login
            NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, {.leave = true, .toCharacters = false});
        });
    };
    // Follows the child ids down from the root. As soon as one is missing, the rest of the loop
    // keeps 0, and ReadTexts turns that into an empty text, so a missing dialog fails the
    // comparison instead of crashing.
    const Finder card = [&] {
        return Query([] {
            constexpr u32 game = 2, pregame = 5, login = 0, dialog = 11, cells = 5;
            HFrame frame = FrameGetChild(0, 0);
            for (const u32 id : {game, pregame, login, dialog, cells})
                frame = frame ? FrameGetChild(frame, id) : 0;
            return frame;
        });
    };
    const Step moveToKorea = [&] {
        RunOnAuthServer([](ServerLink& link) { link.Send(AUTH_MSG_HELLO, 0, REGION_KOREA, 0, 0); });
    };
    // The first two rows differ only in the account that is clicked, and their requests only in
    // the end of the second number. In the third row, the server names another region before the
    // short name is typed, and no account has to be selected.
    const Row accounts[] = {
        {"first account", {LogInAs(u"many@practice"), "\"Practice\"", "\"Log in\""}, "",
         "log in <6d616e79407072616374696365>, <c3e0fd1a3754718eabc8e502>, \"\", \"\""},
        {"second account", {LogInAs(u"many@practice"), "\"Practice 2\"", "\"Log in\""}, "",
         "log in <6d616e79407072616374696365>, <c3e0fd1a3754718eabc8e502a9a90be2>, \"\", \"\""},
        {"name that the region completes to ann@ombrix", {moveToKorea, LogInAs(u"ann")}, "",
         "log in <616e6e406f6d62726978>, <c3e0fd1a3754718eabc8e502>, \"\", \"\""},
    };
    Check(logOut, noDescription, accounts);
    // The 4 is entered and cleared first, so an answer of "72" proves that only the digits after
    // "Clear" are sent.
    const Row codes[] = {
        {"security card", {LogInAs(u"card@practice"), "\"4\"", "\"Clear\"", "\"7\"", "\"2\"", "\"Send\""},
         "A B C D E F G H I 1 1 2 3 4 5 2 6 7 8 9 3", "card answer \"72\""},
    };
    Check(logOut, card, codes);
}

// Logs in once in the constructor, so each test begins with the characters of this account.
class CharacterRequests : public RowTest<Pregame> {
protected:
    CharacterRequests() : RowTest(0, CreateOptions()) { LogIn(u"crowd@practice"); }
    Step Select(const char* character) {
        return [=, this] { SelectCharacter(character); };
    }
};

// The renamed character of the last row is needed again after the table, so that row has to stay
// the last one.
TEST_F(CharacterRequests, ApplyToShownCharacter) {
    // Moves from the field for the current name to the one for the new name.
    const Step pressTab = [&] { PressKey(EvtKeyTab); };
    // Only the paid rename has a step after Enter: there, Enter brings up the question with "Yes"
    // and "No", and nothing may be requested before "Yes". That's why its texts are those of the
    // form and of the question together.
    const Row rows[] = {
        {"delete", {Select("Bram Willow"), "\"Delete\"", u"Bram Willow", pressEnter},
         "Do you really want to delete Bram Willow? This cannot be undone. Type the name to confirm. Bram Willow "
         "Delete Cancel",
         "delete character \"Bram Willow\""},
        {"rename",
         {Select("Ysolde Marsh"), "\"Rename\"", u"Ysolde Marsh", pressTab, u"Aaron Oak", pressEnter, "\"Yes\""},
         "Give Ysolde Marsh another name. Renames left: 1 The account has a rename left. Type the current name: Ysolde "
         "Marsh This is the current name. Type the new name: Use one of the account's renames now? Aaron Oak This name "
         "will do. Others will know you by this name. Yes No At most 19 characters At least 3 characters Several "
         "spaces in a row count as one Only letters and spaces Rename Cancel",
         "paid rename \"Ysolde Marsh\", \"Aaron Oak\""},
        {"rename as the server demands", {Select("Nameless"), "\"Play\"", u"Zed Willow", pressEnter},
         "The name \"Nameless\" can no longer be used. Please choose another one. Zed Willow This name will do. Others "
         "will know you by this name. At most 19 characters At least 3 characters Several spaces in a row count as one "
         "Only letters and spaces Rename Cancel",
         "rename character \"Nameless\", \"Zed Willow\""},
    };
    Check([&] { AdvanceTime(1000); }, question, rows);
    // The server has accepted "Zed Willow" by now if the list of characters offers this name.
    // Playing under it shows that the client has replaced the old name, and not just sent the new
    // one.
    AdvanceTime(1000);
    SelectCharacter("Zed Willow");
    Click("\"Play\"");
    EXPECT_TRUE(WaitForLog(", \"Zed Willow\"\n")) << net.Log();    // the end of the request to play
}

// The first click opens the list of statuses, and the second one chooses from it. The choice is
// made before the character enters the world, and has to be still there afterwards.
TEST_F(CharacterRequests, FriendsSeeSelectedStatus) {
    Click("\"Online\"");
    Click("\"Offline\"");
    PlayCharacter("Ada Practice");
    EXPECT_EQ(Query(FriendGetOwnStatus), u32(FRIEND_OFFLINE));
}

// The bytes in the request contain the numbers of the options from the profession to the height.
TEST_F(CharacterRequests, CreateCharacterAsShown) {
    // Moves the pointer first and waits, so that the window knows what is under it before the
    // click arrives. The positions belong to the present layout of the window and have to change
    // with it.
    const auto clickAt = [&](f32 x, f32 y) {
        return [=, this] {
            net.Window().Move(x, y);
            AdvanceTime(500);
            net.Window().Click(x, y);
            AdvanceTime(1000);
        };
    };
    const Step next = [&] {
        Click("\"Next\"");
        AdvanceTime(1500);
    };
    // Starts at 1 because the first slot is already selected: five presses lead to the sixth.
    const Step selectSixthSlot = [&] {
        for (u32 i = 1; i < 6; ++i) {
            PressKey(EvtKeyRight);
            AdvanceTime(300);
        }
    };
    // The first press leads to the first option, and the second one wraps around to the last. This
    // needs the click on the second option just before it.
    const Step selectPreviousTwice = [&] {          // from the second option to the last one
        for (u32 i = 0; i < 2; ++i)
            PressKey(EvtKeyLeft);
    };
    // Sends the keys to the window directly, with no AdvanceTime in between, unlike
    // selectProfession in the PvP test, which waits after each key.
    const Step selectLastProfession = [&] {         // faster than the server answers
        for (u32 i = 0; i < 7; ++i)
            net.Window().Key(EvtKeyRight);
    };
    const Step chooseTwoDyes = [&] {                // for the head; without a pause, so the second one has to wait
        for (const f32 x : {164.f, 196.f})
            net.Window().Click(x, 597);
    };
    const Step male = clickAt(300, 400), secondHairstyle = clickAt(136, 570), secondHairColor = clickAt(136, 430),
               secondFace = clickAt(812, 570), secondSkin = clickAt(812, 430), anotherHeight = clickAt(878, 570);
    // Each "next" leaves a page, so the choices for a page have to stand before it. The name comes
    // last, and Enter sends the request to create the character.
    const std::vector<Step> steps = {
        selectSixthSlot, "\"Create\"", next, next, selectLastProfession, next, male, next,
        secondHairstyle, secondHairColor, secondFace, secondSkin, selectPreviousTwice, next,
        anotherHeight, chooseTwoDyes, next, u"Wren Ashby", pressEnter,
    };
    for (const Step& step : steps)
        Do(step);
    EXPECT_TRUE(WaitUntilSent(REQUEST_CREATE_CHARACTER, "\"Wren Ashby\", <6484a081>")) << net.Log();
    // The numbers are the campaign and the profession. This is the profession that the seven quick
    // presses end on.
    EXPECT_TRUE(WaitUntilSent(REQUEST_NEW_PROFESSION, "3, 10"));
    EXPECT_TRUE(WaitUntilSent(REQUEST_DYE_CREATION_ITEM, "4, 7"));
    EXPECT_TRUE(WaitForLog(", 1, 796, 0, 0, ")) << "another map than the server has named";
    // Copies the text within the query, so that the test doesn't hold a pointer into the client's
    // settings. The 6 is the slot selected above; it stands before slot 4 because the order
    // follows the names.
    const std::u16string slotsByName = Query([] { return std::u16string(PrGetString(PrStringSlotOrder)); });
    EXPECT_EQ(slotsByName, u"\1\2\3\6\4") << "the new name is the fourth";
}

TEST_F(CharacterRequests, CreatePvpCharacterIfSelected) {
    constexpr u32 firstCampaign = 0x3, allCampaigns = 0xF;
    Click("\"Create\"");
    ASSERT_TRUE(WaitForText("What kind"));
    PressKey(EvtKeyRight);
    Click("\"Next\"");
    // Presses the arrow key this often. Returns all requests, which begin with 0: PvP characters belong to no campaign.
    const auto selectProfession = [&](u32 steps) {
        Click("\"Next\"");
        EXPECT_TRUE(WaitForText("a profession"));
        // Drops what opening the page has requested, so that the result holds one request for each
        // key press.
        TakeAllSent();
        for (u32 i = 0; i < steps; ++i) {
            PressKey(EvtKeyRight);
            AdvanceTime(500);
        }
        return TakeSent(REQUEST_NEW_PROFESSION);
    };
    ASSERT_TRUE(WaitForText("where to begin"));
    Receive(MSG_CAMPAIGNS, firstCampaign, allCampaigns, 1, 1);      // for other characters, and for PvP
    // The page opens with profession 1, so four presses request 2 to 5.
    EXPECT_EQ(selectProfession(4), "0, 2; 0, 3; 0, 4; 0, 5");
    Click("\"Back\"");
    ASSERT_TRUE(WaitForText("where to begin"));
    PressKey(EvtKeyLeft);                           // the previous campaign has two other professions
    // The selection survives the way back: it continues from 5, and three presses request 6 to 8.
    EXPECT_EQ(selectProfession(3), "0, 6; 0, 7; 0, 8");
    Click("\"Back\"");
    ASSERT_TRUE(WaitForText("where to begin"));
    // No page is opened this time. Only the change of campaign can cause the request that is
    // expected below: 8 isn't available there, so the client falls back to profession 1.
    TakeAllSent();
    PressKey(EvtKeyLeft);
    AdvanceTime(1000);
    EXPECT_EQ(TakeSent(REQUEST_NEW_PROFESSION), "0, 1") << "this campaign doesn't have the eighth profession";
}

TEST_F(CharacterRequests, ReturnToLastDistrictOrGuildHall) {
    // The line break at the end of the fields ties them to the end of a log entry, so a longer
    // request doesn't match.
    const struct { u32 map; std::string fields; } cases[] = {        // of the request to enter a map
        {SERVER_TOWN, ", 10, 799, 0, 2, 3\n"},
        {SERVER_HALL, StrFormat(", 2, 0, 0, 2, <%02x>\n", SERVER_GUILD)},       // the last field is the guild's key
    };
    PlayCharacter("Bram Willow");
    for (const auto& [map, fields] : cases) {
        TravelTo(map);
        // Stores a region and a language just before leaving, so that the next request to play has
        // a known district to return to.
        net.Do([] {
            PrSetInt(PrIntDistrictRegion, REGION_EUROPE);
            PrSetInt(PrIntDistrictLanguage, TextGerman);
            NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, {.leave = true, .toCharacters = true});
        });
        ASSERT_TRUE(WaitForText("\"Play\""));
        TakeAllSent();
        Click("\"Play\"");                            // without selecting the character again
        EXPECT_TRUE(WaitForLog(fields)) << net.Log();
        // The next round travels from within the world, so it can't begin before the character has
        // arrived.
        ASSERT_TRUE(WaitForWorld());
    }
}

// Opens the store once for each test. The cart, the login and the typed details then last from row
// to row.
class StoreRequests : public RowTest<Pregame> {
protected:
    StoreRequests() : RowTest(0, CreateOptions()) { OpenStore(*this); }
    // The encrypted card and the years differ in each run. Of the screen, only the cart matters.
    std::string HideChanges(const std::string& text) override {
        // Cuts everything up to "Your cart" and everything from "Back" on. The pages for paying by
        // phone contain neither, so their texts stay whole.
        const std::string cart = std::regex_replace(text, std::regex("^Store .*Your cart | Back .*"), "");
        // Turns "12/" and a year from 2000 to 2099 into "12/...". It would also hide any other 20
        // followed by two digits, so keep such numbers out of the rows. The year of birth 1910
        // isn't affected.
        return std::regex_replace(cart, std::regex("<[0-9a-f]+>|20\\d\\d"), "...");
    }
    // Copies the list into a vector, because the array behind an initializer list is gone by the
    // time the step runs. The leading colons call the free function instead of this member.
    Step FillFields(std::initializer_list<const char16_t*> fields) {
        return [=, this, fields = std::vector(fields)] {
            AdvanceTime(2000);
            ::FillFields(*this, fields);
        };
    }
    // Waits for the text, and then until the page has stopped moving, so that the click doesn't go
    // to a place that the text has already left.
    Step ClickWhenStill(const char* text) {
        return [=, this] {
            EXPECT_TRUE(WaitForText(text));
            AdvanceTime(2000);
            Click(text);
            AdvanceTime(1000);
        };
    }

    // These are initialized before the constructor opens the store. That works because the steps
    // only remember `this` and the text, and touch nothing until they run.
    const Step slot = ClickWhenStill("\"Character slot\""), addToCart = ClickWhenStill("Add to cart"),
               checkOut = ClickWhenStill("\"Checkout\""), next = ClickWhenStill("\"Next\""),
               chooseCountry = ClickWhenStill("Choose a country"), canada = ClickWhenStill("\"Canada\"");
    const Finder screen = [this] { return Query([] { return FrameGetChild(0, 0); }); };
};

// Only the first row logs in and types the address. The later ones type just a card, and still
// expect the address of the first row in their requests.
TEST_F(StoreRequests, PayForWhatIsInCart) {
    // With two products in the cart, "1" and "Remove" appear more than once, and the rows rely on
    // the click going to the last one. So the 3 is typed for the character slot, and "Remove"
    // leaves the new name in the cart.
    const Step newName = ClickWhenStill("\"A new name\""), haveAccount = ClickWhenStill("I have one"),
               lastQuantity = ClickWhenStill("\"1\""), lastRemove = ClickWhenStill("\"Remove\""),
               buy = ClickWhenStill("\"Buy\""), keepShopping = ClickWhenStill("Keep shopping");
    // Only the last four digits of a card are sent in readable form: 41112345 becomes "2345". Each
    // new card ends differently, so a request with the previous card would be noticed.
    const Step logIn = FillFields({u"ann", u"hunter22"}), newCard = FillFields({u"Bea Smith", u"42226789", u"456"}),
               firstForm = FillFields({u"Ann Smith", u"41112345", u"123", u"High Street", u"Flat 2", u"Leeds", u"LS1"});
    // Lets the total follow the changed cart or card before Check reads the screen and the last
    // step pays.
    const Step waitForTotal = [&] { AdvanceTime(2000); };
    // Finds the drop list by its label and clicks 130 to the right of it, then chooses the month
    // from the opened list.
    const auto chooseMonthAt = [&](const char* label, const char* month) {
        const Vec2 position = FindText(label);
        net.Window().Click(position.x + 130, position.y);
        Do(ClickWhenStill(month));
    };
    const Step chooseMonth = [&] { chooseMonthAt("Valid until", "\"December\""); };
    const Step chooseStart = [&] { chooseMonthAt("Valid from", "\"March\""); };
    // The lists at the end of a request are products and quantities in the order of the cart: [38,
    // 3], [1, 3] is one new name and three character slots, 9.99 + 3 * 4.99 = 24.96. The bank card
    // rows type 7 and choose March, which gives "7, 3"; "no start date" turns the 3 into 0, but
    // keeps the 7. They type no name, so "Bea Smith" stays from the rows before.
    const Row rows[] = {
        {"first order",
         {slot, addToCart, checkOut, haveAccount, logIn, next, firstForm, chooseCountry, canada, chooseMonth, buy},
         "Character slot $4.99 Quantity 1 Remove Subtotal $4.99 Tax $0.50 Total $5.49",
         "pay 0, 1, 0, 0, 0, ..., \"2345\", \"Ann Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [3], [1]"},
        {"two products and a changed quantity",
         {keepShopping, newName, addToCart, slot, addToCart, checkOut, newCard, chooseMonth, lastQuantity, u"3",
          pressEnter, waitForTotal, buy},
         "A new name $9.99 Quantity 1 Remove Character slot $4.99 Quantity 3 Remove Subtotal $24.96 Tax $2.50 Total "
         "$27.46",
         "pay 0, 1, 0, 0, 0, ..., \"6789\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [38, 3], [1, 3]"},
        {"removed product",
         {keepShopping, newName, addToCart, slot, addToCart, checkOut, newCard, chooseMonth, lastRemove, waitForTotal,
          buy},
         "A new name $9.99 Quantity 1 Remove Subtotal $9.99 Tax $1.00 Total $10.99",
         "pay 0, 1, 0, 0, 0, ..., \"6789\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [38], [1]"},
        {"card with a start date",
         {keepShopping, slot, addToCart, checkOut, ClickWhenStill("\"Credit card\""), ClickWhenStill("\"Bank card\""),
          FillFields({u"42221357", u"456", u"7"}), chooseMonth, chooseStart, waitForTotal, buy},
         "Character slot $4.99 Quantity 1 Remove Subtotal $4.99 Tax $0.50 Total $5.49",
         "pay 0, 8, 7, 3, 0, ..., \"1357\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [3], [1]"},
        {"card without a start date",
         {keepShopping, slot, addToCart, checkOut, ClickWhenStill("\"Credit card\""), ClickWhenStill("\"Bank card\""),
          FillFields({u"42221357", u"456", u"7"}), chooseMonth, chooseStart, ClickWhenStill("no start date"), buy},
         "Character slot $4.99 Quantity 1 Remove Subtotal $4.99 Tax $0.50 Total $5.49",
         "pay 0, 8, 7, 0, 0, ..., \"1357\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [3], [1]"},
    };
    Check([&] { AdvanceTime(1000); }, screen, rows);
}

// The three rows are one path through the form. The first two must send nothing, and each later
// row repairs what the previous one got wrong.
TEST_F(StoreRequests, RegisterWithTypedDetails) {
    const Step newAccount = ClickWhenStill("a new one"),
               person = FillFields(
                   {u"Ann", u"Smith", u"High Street", u"Flat 2", u"Leeds", u"LS1", u"01134960000", u"ann@example.org"}),
               login = FillFields({u"annsmith", u"hunter22", u"hunter22", u"Who?"}), answer = FillFields({u"Me"});
    // Finds the form through the focus, so it has to run while a field of this form has it, right
    // after `person`. The ids of the three lists also serve as the options to select, counted from
    // 0: 8 is day 9, 9 is month 10, and 10 is the year 1910.
    const Step chooseBirthday = [&] {
        net.Do([] {
            const HFrame form = FrameGetParent(FrameGetFocus());
            for (u32 dayMonthOrYear : {8, 9, 10})
                FrameSendMessage(FrameGetChild(form, dayMonthOrYear), CTL_DROP_LIST_SELECT, dayMonthOrYear);
        });
    };
    // The second row adds an "x" to one of the two passwords, so they no longer match. The focus
    // stays in that field, which lets the third row remove the "x" with a single Backspace.
    const Row rows[] = {
        {"without the answer to the security question",
         {slot, addToCart, checkOut, newAccount, next, person, chooseBirthday, chooseCountry, canada, next, login,
          next}, "", ""},
        {"mistyped password", {answer, "\"********\"", u"x", next}, "", ""},
        {"details", {pressBackspace, next}, "",
         "billing form 1910, 10, 9, 0, 0, \"annsmith\", \"hunter22\", \"Who?\", \"Me\", \"Ann\", \"Smith\", \"High "
         "Street\", \"Flat 2\", \"Leeds\", \"Ot\", \"\", \"CA\", \"\", \"LS1\", \"01134960000\", \"ann@example.org\"; "
         "prices?; total? [3], [1]"},
    };
    Check([&] { AdvanceTime(1000); }, noDescription, rows);
}

TEST_F(StoreRequests, PayByPhoneForShownProduct) {
    const Step typeCode = [&] {
        AdvanceTime(2000);
        Type(u"9876");
    };
    // The quotation marks matter here: "Send" with them is the button, while "Send a" without
    // them, used below, finds the choice "Send a text".
    const Step payByPhone = ClickWhenStill("Pay by phone"), send = ClickWhenStill("\"Send\"");
    // The second number of the request is 1 for a call and 0 for a text message. The price next to
    // the product changes with this choice, from $5.99 to $6.49. The second row doesn't log in,
    // because the login of the first one still holds.
    const Row rows[] = {
        {"call",
         {slot, payByPhone, ClickWhenStill("I have one"), FillFields({u"ann", u"hunter22"}), next,
          ClickWhenStill("Make a call"), typeCode, send},
         "Store Character slot $5.99 Call 555 0142. How does this work? $6.49 Type the number that you get: Send a "
         "text Send 9876 $5.99 The amount is added to your phone bill. Make a call",
         "pay by phone 3, 1, 1, \"9876\""},
        {"text message", {ClickWhenStill("Keep shopping"), slot, payByPhone, ClickWhenStill("Send a"), typeCode, send},
         "Store Character slot $6.49 Text the word TOLVANE to 555 0142. $6.49 Type the number that you get: Send a "
         "text Send 9876 $5.99 The amount is added to your phone bill. Make a call",
         "pay by phone 3, 0, 1, \"9876\""},
    };
    Check([&] { AdvanceTime(1000); }, screen, rows);
}

}  // namespace

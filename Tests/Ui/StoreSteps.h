/*
 * Helpers that drive a Player through the store as the tests need it: opening it, putting a
 * character slot in the cart, logging in or creating an account, and filling in the payment page.
 * They find their way by drawn text and keyboard focus, so each relies on the screen that the step
 * before has left. A common order is OpenStore, CheckOutCharacterSlot, LogInToStore,
 * FillInCheckout. A failed ASSERT_TRUE ends only the helper it is in, and the calling test goes
 * on.
 */
#pragma once
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Ui/Player.h"
#include "Ui/Store/Store.h"
#include "Ui/UiPregame.h"

// The steps of a player who buys something in the store.

inline void OpenStoreFromCharacters(Player& player, const StoreOpening& opening = {.offersPriced = true}) {
    constexpr u32 game = 2, pregame = 5;
    player.net.Do([&] {
        FrameNotifyParent(FrameGetChild(FrameGetChild(FrameGetChild(0, 0), game), pregame), UI_PREGAME_NOTIFY_STORE,
                          &opening);
    });
}
inline void OpenStore(Player& player, const StoreOpening& opening = {.offersPriced = true},
                      const char16_t* account = u"ann@practice") {
    player.LogIn(account);
    OpenStoreFromCharacters(player, opening);
}

// Waits until animations have ended, and clicks on the text.
inline void ClickWhenStill(Player& player, const std::string& text) {
    ASSERT_TRUE(player.WaitForText(text)) << text;
    player.SaveScreenshot("Store");
    player.Click(text);
}

// The first field must already have the focus, because Tab is pressed after each text. An empty
// string passes over a field, such as the second line of the street.
inline void FillFields(Player& player, const std::vector<const char16_t*>& fields) {
    for (const char16_t* text : fields) {
        player.Type(text);
        player.PressKey(EvtKeyTab);
    }
}

inline void CheckOutCharacterSlot(Player& player) {
    ClickWhenStill(player, "\"Character slot\"");
    ClickWhenStill(player, "Add to cart");
    player.Click("\"Checkout\"");
}

inline void LogInToStore(Player& player) {
    ClickWhenStill(player, "I have one");
    player.Type(u"ann");
    player.PressKey(EvtKeyTab);
    player.Type(u"hunter22");
    player.SaveScreenshot("StoreLink");
    player.Click("\"Next\"");
}

inline void FillInCheckout(Player& player) {
    ASSERT_TRUE(player.WaitForText("$5.49")) << player.net.Log();
    player.SaveScreenshot("Store");
    FillFields(player, {u"Ann Smith", u"41111111", u"123", u"High Street", u"", u"Leeds", u"LS1"});
    player.Click("Choose a country");
    player.Click("Canada");
}

// Fills in all pages for a new store account. "Next" on the last one then creates it.
inline void FillInStoreAccount(Player& player) {
    ClickWhenStill(player, "a new one");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("Who is buying"));
    player.SaveScreenshot("Store");
    FillFields(player,
               {u"Ann", u"Smith", u"High Street", u"", u"Leeds", u"LS1", u"0113 ab4960000", u"ann@example.org"});
    // The lists for the date of birth are found through the focused frame's parent, so this has to
    // run while the focus is still on this page.
    player.net.Do([] {
        for (u32 dayMonthAndYear : {8, 9, 10})
            FrameSendMessage(FrameGetChild(FrameGetParent(FrameGetFocus()), dayMonthAndYear), CTL_DROP_LIST_SELECT, 5);
    });
    player.Click("Choose a country");
    player.Click("Canada");
    player.SaveScreenshot("StoreDetails");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("Security question"));
    player.SaveScreenshot("Store");
    FillFields(player, {u"annsmith", u"hunter22", u"hunter22", u"Who?", u"Me"});
    player.SaveScreenshot("StoreLogin");
}

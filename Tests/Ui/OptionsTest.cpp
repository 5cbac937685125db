/*
 * Drives the options window with simulated clicks, keys and drags, and checks the drawn text, the
 * stored preferences and the graphics profile that result. The tests build their own stage, mostly
 * a Player, find controls by their drawn text, and reach the client's state through net.Do or
 * Query. Some values outlive a stage, so several tests put back what they have changed. The helper
 * functions in the middle walk the frames of an options page, change one control at a time, and
 * compare the controls with a dump of the preferences.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiApi.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiStart.h"

#include <map>
#include <optional>

// The index of the compass in the stored window placements. The tests use it to see whether the
// compass was moved or hidden.
constexpr u32 COMPASS_PLACEMENT = 6;

TEST(Options, SmallWindowStartsWithSmallestTextSize) {
    Player player(0, {}, {800, 600});
    // The quotes belong to the pattern: texts are recorded in quotes, so a pattern with both
    // quotes matches a whole text, and one without them also matches part of a longer text.
    player.Click("\"Options\"");
    player.net.Do([] { EXPECT_EQ(FrameGetTextSize(), -1); });
    // The page must stay usable in so small a window, down to its button for the defaults.
    player.Click("\"Sound\"");
    EXPECT_TRUE(player.WaitForText("\"Defaults\""));
}

TEST(Options, ClosingRestoresFocus) {
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    // This goes to the account field without a click, so the field has the focus from the start.
    // If closing the options didn't give the focus back, the second half of the address would be
    // lost, and the whole address would never be drawn as one text.
    player.Type(u"ann");
    player.Click("\"Options\"");
    player.Click("\"Sound\"");
    player.PressKey(EvtKeyEscape);
    player.Type(u"@practice");
    EXPECT_TRUE(player.WaitForText("\"ann@practice\""));

    player.PressKey(EvtKeyTab);
    player.Type(u"secret77");
    player.PressKey(EvtKeyEnter);
    player.Click("\"Play\"");
    ASSERT_TRUE(player.WaitForText("\"Menu\""));
    // The same check in the world: Enter opens the chat, the first options key opens the window
    // over the half-written line, and the second one closes it. Both halves must end up in one
    // text.
    player.PressKey(EvtKeyEnter);
    player.Type(u"Good ");
    player.PressKey(Player::OPTIONS_KEY);
    player.PressKey(Player::OPTIONS_KEY);
    player.Type(u"morning");
    EXPECT_TRUE(player.WaitForText("\"Good morning\""));

    // Escape leaves the chat first, so that nothing has the focus when the options open. They must
    // then leave it that way: frame 0 stands for no focus.
    player.PressKey(EvtKeyEscape);
    player.PressKey(Player::OPTIONS_KEY);
    ASSERT_TRUE(player.WaitForText("\"Sound\""));
    player.net.Do([] { EXPECT_EQ(FrameGetFocus(), 0u) << "the keys should still move the character"; });
}

TEST(Options, CloseWhenPlayerLogsInOrOut) {
    Player player;
    player.Click("\"Options\"");
    ASSERT_TRUE(player.WaitForText("Text language"));
    player.net.Window().Click(860, 537);            // the account field, next to the options
    player.LogIn();
    EXPECT_FALSE(IsDrawn("Text language")) << "the options from before the login are still open";

    player.PressKey(Player::OPTIONS_KEY);
    // Brings up a second window, the question about the page, so that logging out has to close
    // more than just the options.
    player.net.Do([] { NotifyWindows(UI_MSG_OPEN_URL, "https://practice.localhost"); });
    ASSERT_TRUE(player.WaitForText("Text language"));
    ASSERT_TRUE(player.WaitForText("Open this page"));
    player.Click("\"Log out\"");
    ASSERT_TRUE(player.WaitForText("\"Password\""));
    EXPECT_FALSE(IsDrawn("Text language"));
    EXPECT_FALSE(IsDrawn("Open this page"));
}

// The question doesn't take the focus, so that the player can go on playing.
TEST(Options, EnterOpensChatDespiteQuestionToLogOut) {
    const char* question = "\"Do you want to log out?\"";
    Player player;
    player.EnterWorld();
    player.PressKey(Player::LOG_OUT_KEY);
    ASSERT_TRUE(player.WaitForText(question));
    // If the question had the focus, Enter would go to it and the text would not appear in the
    // chat. The question must also still be there afterwards, neither answered nor closed.
    player.PressKey(EvtKeyEnter);
    player.Type(u"Hello");
    EXPECT_TRUE(player.WaitForText("\"Hello\"")) << GetDrawing();
    EXPECT_TRUE(IsDrawn(question));
}

TEST(Options, LogOutKeyBringsItsQuestionToTheFront) {
    const std::string question = "\"Do you want to log out?\"";
    Player player;
    player.EnterWorld();
    player.PressKey(Player::LOG_OUT_KEY);
    ASSERT_TRUE(player.WaitForText(question));
    player.PressKey(Player::OPTIONS_KEY);
    ASSERT_TRUE(player.WaitForText("\"Sound\""));
    // What is drawn later lies in front, so the question is in front if it is recorded after the
    // title of the sound page. If that title isn't drawn, the inner search gives npos, the outer
    // one starts there and finds nothing, and the result is false.
    const auto isInFront = [&] {
        const std::string drawing = GetDrawing();
        return drawing.find(question, drawing.find("\"Sound\"")) != drawing.npos;
    };
    EXPECT_FALSE(isInFront());
    player.PressKey(Player::LOG_OUT_KEY);
    EXPECT_TRUE(player.WaitUntil(isInFront)) << GetDrawing();
    // Being brought to the front must not give the question the focus either, so Enter still opens
    // the chat.
    player.PressKey(EvtKeyEnter);
    player.Type(u"Hello");
    EXPECT_TRUE(player.WaitForText("\"Hello\"")) << GetDrawing();
}

TEST(Options, WindowRemembersSizeAndHasMinimumSize) {
    Player player;
    // Finds the options window as the first child below the first child of the root. The position
    // of a frame is its lower left corner and y grows upwards, so the top is the position plus the
    // height.
    const auto getWindowRect = [&] {
        FrameRect rect;
        player.net.Do([&] {
            const HFrame window = FrameGetChild(FrameGetChild(0, 0), 0);
            const FrameGeometry geometry = FrameGetGeometry(window);
            const FramePoint corner = geometry.position;
            rect = {corner.x, corner.y, corner.x + geometry.size.width, corner.y + geometry.size.height};
        });
        return rect;
    };
    player.Click("\"Options\"");
    player.Click("\"Sound\"");
    ASSERT_TRUE(player.WaitForText("\"Defaults\""));
    const FrameRect firstRect = getWindowRect();
    // A point just inside the lower right corner, where the window can be resized. Moving it by
    // -60 and 40 shifts the right and the bottom edge, while left and top stay: a window from x
    // 100 to 600 and y 100 to 500 then spans 100 to 540 and 140 to 500.
    const Vec2 corner = {firstRect.right - 4, firstRect.bottom + 4};
    player.Drag(corner, corner + Vec2{-60, 40});
    const FrameRect smallerRect = getWindowRect();
    EXPECT_EQ(smallerRect, (FrameRect{firstRect.left, firstRect.bottom + 40, firstRect.right - 60, firstRect.top}));
    // The first key press closes the window and the second one opens it again, so the size must
    // come from the stored placement.
    player.PressKey(Player::OPTIONS_KEY);
    player.PressKey(Player::OPTIONS_KEY);
    ASSERT_TRUE(player.WaitForText("\"Defaults\""));
    EXPECT_EQ(getWindowRect(), smallerRect);

    // Pulls the lower right corner onto the upper left one, which asks for almost no size at all.
    // The window must stop at its minimum, where the controls of the page are still drawn.
    player.Drag({smallerRect.right - 4, smallerRect.bottom + 4}, {smallerRect.left, smallerRect.top});
    EXPECT_GT(getWindowRect().Width(), 300);
    EXPECT_TRUE(player.WaitForText("\"Music\""));
    constexpr u32 optionsWindow = 69;
    // Both drags have changed the stored placement, so it goes back to the default.
    player.net.Do([] { PrResetWindowPlacement(optionsWindow); });
}

// When no other language is allowed, the system's language is used without storing it.
TEST(Options, OnlySelectableLanguageIsStored) {
    NetStage net({.hasScreens = true});
    net.Do([] {
        // German is applied and stored. Chinese is then applied too, but the stored value must
        // still be German, which is why the second expectation doesn't depend on the loop
        // variable.
        for (const u32 language : {TextGerman, TextChineseSimplified}) {
            UiLanguageSet(language, UI_LANGUAGE_TEXT);
            EXPECT_EQ(TextGetLanguage(), language);
            EXPECT_EQ(PrGetInt(PrIntLanguage), TextGerman);
        }
        // Stores English again, so that German isn't left behind as the stored language.
        UiLanguageSet(TextEnglish, UI_LANGUAGE_TEXT);
    });
}

TEST(Options, StoredValuesApplyAtNextStart) {
    // Each entry stores a value only as a preference, but reads it back from the part of the
    // engine that uses it. A match after the next start therefore shows that the stored value was
    // applied. The volume is a fraction there, so 0.2 becomes 20; it is rounded because the
    // product of floats can lie just below the whole number.
    const struct { const char* name; void (*store)(s32 value); s32 (*read)(); s32 value; } settings[] = {
        {"language", [](s32 value) { PrSetInt(PrIntLanguage, value); }, [] { return s32(TextGetLanguage()); },
         TextGerman},
        {"text size", [](s32 value) { PrSetEnum(PrEnumUiScale, value); }, FrameGetTextSize, 2},
        {"music", [](s32 value) { PrSetInt(PrIntVolMusic, value); },
         [] { return s32(std::lround(SndGetChannelVolume(SND_MUSIC) * 100)); }, 20},
    };
    std::vector<s32> initialValues;
    // The stage is a temporary object that ends with this statement, so the next statement is a
    // real second start. The initial values are kept outside of both.
    NetStage({.hasScreens = true}).Do([&] {
        for (const auto& setting : settings) {
            initialValues.push_back(setting.read());
            setting.store(setting.value);
        }
    });
    NetStage({.hasScreens = true}).Do([&] {
        for (size_t i = 0; i < std::size(settings); ++i) {
            // If the initial value were the same as the stored one, the next check would pass even
            // if nothing had been applied.
            EXPECT_NE(initialValues[i], settings[i].value) << settings[i].name;
            EXPECT_EQ(settings[i].read(), settings[i].value) << settings[i].name;
            settings[i].store(initialValues[i]);            // it would stay for the next tests
        }
    });
}

TEST(Options, SettingsCanBeChangedAndResetToDefaults) {
    Player player;
    player.Click("\"Options\"");
    player.Click("\"General\"");
    EXPECT_TRUE(player.WaitForText("\"Text language\""));
    player.SaveScreenshot("Options");
    // Sets the flag first, so that the click has a known effect: it must clear the flag, whatever
    // the default is.
    player.net.Do([] { PrSetFlag(PrFlagAutoTargetFoes, 1); });
    player.Click("\"Target foes automatically\"");
    player.net.Do([] { EXPECT_FALSE(PrGetFlag(PrFlagAutoTargetFoes)); });

    player.Click("\"Sound\"");
    // Any value other than the default would do. Without this step, the button could do nothing
    // and the check for 90 would still pass.
    player.net.Do([] { PrSetInt(PrIntVolMusic, 10); });
    player.Click("\"Defaults\"");
    player.net.Do([] { EXPECT_EQ(PrGetInt(PrIntVolMusic), 90); });
    player.SaveScreenshot("OptionsSound");
}

// Returns the value of a check box, drop-down list or slider, and nothing for other frames.
static std::optional<s32> ReadControl(HFrame frame) {
    // Plain buttons share the procedure with check boxes and have no value, so the style decides.
    // This calls into the frames directly, so callers run it inside net.Do or Query.
    if (FrameHasProc(frame, CtlBtnProc) && FrameTestStyle(frame, CTL_BTN_CHECK))
        return s32(FrameSendMessage(frame, CTL_BTN_IS_CHECKED));
    if (FrameHasProc(frame, CtlDropListProc))
        return s32(CtlDropListGetValue(frame));
    if (FrameHasProc(frame, CtlSliderProc))
        return s32(FrameSendMessage(frame, CTL_SLIDER_GET_POS));
    return {};
}

static void ListControls(HFrame parent, std::vector<HFrame>& controls) {
    CtlForEachChild(parent, [&](HFrame child) {
        // Tests whether there is a value, not whether it is zero: an unchecked box gives 0 and
        // still counts as a control. Only frames without a value are searched further, so the
        // inner parts of a list or slider are not listed. Disabled controls are left out because a
        // click could not change them.
        if (!ReadControl(child))
            ListControls(child, controls);
        else if (FrameIsEnabled(child))
            controls.push_back(child);
    });
}

// Selects the first entry of a list, or else the second one. Clicks on a check box, or near an end of a slider. Sliders
// that follow each other get different values, so that none is mistaken for another.
static void ChangeControl(Player& player, HFrame control, u32 index) {
    const bool isList = player.Query([=] { return FrameHasProc(control, CtlDropListProc); });
    // True for the value 0. It matters only for sliders, which are clicked on the side away from
    // their start.
    const bool isAtStart = !player.Query([=] { return ReadControl(control); }).value();
    // The distance from the centre to the click, 45% of the width for index 0 and 2% less for each
    // following index, down to 29% for index 8; then it begins again. On a slider 200 wide, the
    // first three are clicked 90, 86 and 82 from the centre.
    const f32 toEnd = player.GetGeometry(control).size.width * (0.45f - 0.02f * f32(index % 9));
    const Vec2 centre = player.GetCentre(control);
    const bool isSlider = player.Query([=] { return FrameHasProc(control, CtlSliderProc); });
    // Only a slider at its start is clicked on the right. Other sliders are clicked on the left,
    // and so are check boxes and lists, still inside the control.
    player.net.Window().Click(centre.x + (isSlider && isAtStart ? toEnd : -toEnd), centre.y);
    if (isList) {
        // The click has opened the list, and the selection is read before Home changes it. From
        // entry 0, Home and Down lead to entry 1; from entry 3, Home alone leads to entry 0.
        // Either way the entry differs from the old one, provided that the list has at least two.
        const bool isFirst = !player.Query([=] { return FrameSendMessage(control, CTL_DROP_LIST_GET_SELECTED); });
        player.PressKey(EvtKeyHome);
        if (isFirst)
            player.PressKey(EvtKeyDown);
        player.PressKey(EvtKeyEnter);
    }
    player.AdvanceTime(500);
}

// Flags come first, then numbers, then choices. EveryControlStoresItsChange writes the values back
// in the same order, so both must be changed together. Flags are reduced to 0 or 1.
static std::vector<s32> ReadPreferences() {
    std::vector<s32> values;
    for (u32 flag = 0; flag < PrFlagCount; ++flag)
        values.push_back(PrGetFlag(flag) != 0);
    for (u32 number = 0; number < PrIntCount; ++number)
        values.push_back(PrGetInt(number));
    for (u32 choice = 0; choice < PrEnumCount; ++choice)
        values.push_back(PrGetEnum(choice));
    return values;
}

// Opens a page of the options, and lists its controls.
static HFrame OpenPage(Player& player, FrameProc procedure, std::vector<HFrame>& controls) {
    HFrame page = 0;
    player.net.Do([&] {
        // The page is created directly below the root, without the options window around it. The
        // caller must destroy it, and the list of controls is only valid until then, which is why
        // it is cleared and filled again for each page.
        page = FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, 9, procedure);
        controls.clear();
        ListControls(page, controls);
    });
    player.AdvanceTime(500);
    return page;
}

static std::vector<s32> ReadControls(Player& player, const std::vector<HFrame>& controls) {
    return player.Query([&] {
        std::vector<s32> values;
        // Only frames that ListControls has found may be passed, since value() throws for a frame
        // that has no value.
        for (HFrame control : controls)
            values.push_back(ReadControl(control).value());
        return values;
    });
}

// Each control changes a preference, and still shows the change when its page is opened again. The preferences for
// sound and graphics belong to the machine, so they are also kept until the next start.
TEST(Options, EveryControlStoresItsChange) {
    std::vector<HFrame> controls;
    std::vector<s32> initialPreferences;
    std::map<FrameProc, std::vector<s32>> values;
    {
        // This player lives only in the inner block. It must be gone before the second one is
        // created below, because that one stands for the next start.
        Player player(0, {}, {1280, 1024});
        initialPreferences = player.Query(ReadPreferences);
        for (const FrameProc procedure : {DlgOptGeneralProc, DlgOptSoundProc, DlgOptGrProc}) {
            HFrame page = OpenPage(player, procedure, controls);
            for (u32 i = 0; i < controls.size(); ++i) {
                // Read again before each change, so that the comparison covers only this control
                // and not the effects of the ones before it.
                const std::vector<s32> oldValues = ReadControls(player, controls);
                const std::vector<s32> oldPreferences = player.Query(ReadPreferences);
                ChangeControl(player, controls[i], i);
                EXPECT_NE(ReadControls(player, controls)[i], oldValues[i]) << i;
                // Compares all preferences at once, so the test needs no table of which control
                // belongs to which preference. A control that changes only its own display fails
                // here.
                EXPECT_NE(player.Query(ReadPreferences), oldPreferences) << i;
            }
            values[procedure] = ReadControls(player, controls);
            player.net.Do([&] { FrameDestroy(page); });
            // The new frames know nothing of the old ones, so equal values must have come from the
            // preferences.
            page = OpenPage(player, procedure, controls);
            EXPECT_EQ(ReadControls(player, controls), values[procedure]);
            player.net.Do([&] { FrameDestroy(page); });
        }
    }
    Player player(0, {}, {1280, 1024});
    for (const FrameProc procedure : {DlgOptSoundProc, DlgOptGrProc}) {
        const HFrame page = OpenPage(player, procedure, controls);
        EXPECT_EQ(ReadControls(player, controls), values[procedure]);
        player.net.Do([&] { FrameDestroy(page); });
    }
    player.net.Do([&] {                                 // the machine's settings would stay for the next tests
        // Walks through the dump in the order in which ReadPreferences filled it. A different
        // order of the loops would write values into the wrong preferences.
        auto value = initialPreferences.begin();
        for (u32 flag = 0; flag < PrFlagCount; ++flag)
            PrSetFlag(flag, *value++);
        for (u32 number = 0; number < PrIntCount; ++number)
            PrSetInt(number, *value++);
        for (u32 choice = 0; choice < PrEnumCount; ++choice)
            PrSetEnum(choice, *value++);
    });
}

TEST(Options, ArrangementCanBeResetAndRestored) {
    constexpr PrWindowPlacement moved = {PrPlacementShown | PrPlacementTop | PrPlacementLeft, 10, 20, 210, 220};
    Player player;
    player.EnterWorld();
    player.net.Do([&] {
        // Moves the compass before the page is created, so that the button for the defaults has
        // something to reset and Undo has something to bring back.
        PrSetWindowPlacement(COMPASS_PLACEMENT, moved);
        FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, 9, DlgOptCustomizeProc);
    });
    const auto isMoved = [&] { return player.Query([] { return !PrIsWindowPlacementDefault(COMPASS_PLACEMENT); }); };
    player.Click("\"Defaults\"");
    EXPECT_FALSE(isMoved());
    player.Click("\"Undo\"");
    EXPECT_TRUE(isMoved());

    // This is the switch for the compass on the page. It hides the compass, and Undo must cover
    // that as well as the reset of all placements.
    player.Click("\"Compass\"");
    EXPECT_FALSE(player.Query([] { return PrIsWindowVisible(COMPASS_PLACEMENT); }));
    player.Click("\"Undo\"");
    EXPECT_TRUE(player.Query([] { return PrIsWindowVisible(COMPASS_PLACEMENT); }));
}

TEST(Options, ArrowKeysMovePartsOfTheScreenAndAltClickRestoresThem) {
    Player player;
    player.EnterWorld();
    player.PressKey(Player::OPTIONS_KEY);
    player.Click("\"Interface\"");
    player.AdvanceTime(500);
    // Taken before the compass moves and used for both clicks, so the second click only hits the
    // compass if one step of the arrow key is smaller than half its width.
    const Vec2 centre = player.GetCentre(player.Query([] { return GmViewChildFrame(GM_CHILD_COMPASS); }));
    const auto isMoved = [&] { return player.Query([] { return !PrIsWindowPlacementDefault(COMPASS_PLACEMENT); }); };
    player.net.Window().Click(centre.x, centre.y);
    player.AdvanceTime(100);
    player.PressKey(EvtKeyLeft);
    EXPECT_TRUE(isMoved());
    // Alt must be held during the whole click, as a plain click at this place selects the compass
    // for the arrow keys.
    player.net.Window().KeyDown(EvtKeyAlt);
    player.net.Window().Click(centre.x, centre.y);
    player.net.Window().KeyUp(EvtKeyAlt);
    player.AdvanceTime(100);
    EXPECT_FALSE(isMoved());
    // Restoring the place must not hide the compass.
    EXPECT_TRUE(player.Query([] { return PrIsWindowVisible(COMPASS_PLACEMENT); }));
}

TEST(Options, ChangingVolumeKeepsEchoes) {
    Player player;
    player.Click("\"Options\"");
    player.Click("\"Sound\"");
    // Switches the effect on without using the options page, which is already open. Storing a new
    // volume from the page must not overwrite this with an older state.
    player.net.Do([] { SndSetEaxEnabled(true); });
    // The slider is to the right of its label, and the drag goes 100 to the left to lower the
    // volume.
    const Vec2 slider = player.FindText("\"Music\"") + Vec2{415, 0};
    player.Drag(slider, slider - Vec2{100, 0});
    player.net.Do([] {
        EXPECT_LT(PrGetInt(PrIntVolMusic), 70);
        EXPECT_TRUE(PrGetFlag(PrFlagSoundEax));
    });
}

TEST(Options, ScreenModeRevertsUnlessConfirmed) {
    // Serves as a marker: the loop below compares its address and not its characters, so the table
    // and the comparison must use this same array.
    static constexpr char closeOptions[] = "the options are closed";
    // Without an answer, the mode must go back by itself after 15 seconds. Where the mode isn't
    // supported, there is nothing to keep, only a message to confirm. Closing the options counts
    // as not confirming.
    const struct { bool isSupported; const char* answer; u32 waitSeconds, expectedProfile; } cases[] = {
        {true, "\"Keep\"", 0, GR_PROFILE_FULL_SCREEN},
        {true, "\"Revert\"", 0, GR_PROFILE_WINDOWED},
        {true, nullptr, 15, GR_PROFILE_WINDOWED},
        {false, "\"OK\"", 0, GR_PROFILE_WINDOWED},
        {true, closeOptions, 0, GR_PROFILE_WINDOWED},
    };
    for (const auto& c : cases) {
        g_stageHasFullScreen = true;
        Player player;
        player.Click("\"Options\"");
        player.Click("\"Graphics\"");
        player.Click("\"Window\"");
        EXPECT_FALSE(IsDrawn("640x480"));
        // Set only when the list is already open, so that the mode can still be chosen and then
        // fails.
        g_stageHasFullScreen = c.isSupported;
        player.Click("\"1024x768\"");
        if (c.answer == closeOptions)
            player.PressKey(Player::OPTIONS_KEY);
        else if (c.answer)
            player.Click(c.answer);
        // Each round takes 1001 ms. Full screen is expected at 0, 1001 and so on up to 14014 ms,
        // and after the last round, at 15015 ms, the time is over. For the cases without waiting,
        // the loop doesn't run.
        for (u32 second = 0; second < c.waitSeconds; ++second) {
            EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_FULL_SCREEN) << second;
            player.net.AdvanceTime(1000);
            player.net.AdvanceTime(1);
        }
        EXPECT_EQ(GrDevGetProfile(nullptr), c.expectedProfile) << GetDrawing();
        const bool isWindowed = c.expectedProfile == GR_PROFILE_WINDOWED;
        // The stored flag must agree with the profile, or the next start would bring back a mode
        // that nobody has confirmed.
        EXPECT_EQ(player.Query([] { return PrGetFlag(PrFlagWindowed) != 0; }), isWindowed) << "after the next start";
    }
    // This is a global of the stage, so a later test would find whatever the last case left there.
    g_stageHasFullScreen = true;
}

TEST(Options, RevertAlsoUndoesLaterChanges) {
    g_stageHasFullScreen = true;
    Player player;
    // A click on the value that a list shows opens it, and the second click chooses the new entry.
    const auto changeOption = [&](const char* oldValue, const char* newValue) {
        player.Click(oldValue);
        player.Click(newValue);
    };
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    changeOption("\"Window\"", "\"1024x768\"");
    // Made while the question about the screen mode is still open, so Revert has to undo two
    // changes.
    changeOption("\"Off\"", "\"4 samples\"");
    player.Click("\"Revert\"");
    EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_WINDOWED);
    EXPECT_TRUE(player.WaitForText("\"Off\""));

    changeOption("\"Window\"", "\"1024x768\"");
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_REFRESH_RATE), 0u) << "not the monitor's default rate";
    // Going back by hand leaves nothing to confirm, so the question must disappear.
    changeOption("\"1024x768\"", "\"Window\"");
    EXPECT_FALSE(IsDrawn("\"Revert\""));
}

TEST(Options, KeepScreenModeSetByWindowButton) {
    g_stageHasFullScreen = true;
    Player player;
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    player.Click("\"Window\"");
    player.Click("\"1024x768\"");
    player.Click("\"Keep\"");
    // Changes the profile directly at the device, past the options page, which must notice it and
    // show the new mode.
    player.net.Do([] { GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED); });
    EXPECT_TRUE(player.WaitForText("\"Window\""));
    player.Click("\"Off\"");
    // Changing another setting must not bring back the full-screen mode that was confirmed
    // earlier.
    player.Click("\"4 samples\"");
    EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_WINDOWED);
}

TEST(Options, TitleUpdatesWithLanguageAndHotkey) {
    constexpr u32 f10 = EvtKeyF1 + 9, f11 = f10 + 1;
    Player player;
    // Changes the language and exchanges the commands of F10 and F11 in one step, so the title has
    // to follow both. The map is copied because it can only be set as a whole.
    const auto changeLanguageAndSwapKeys = [&](u32 language) {
        player.net.Do([=] {
            std::vector<u32> keys(PrGetKeyMap(), PrGetKeyMap() + PrKeyCount);
            std::swap(keys[f10], keys[f11]);
            PrSetKeyMap(PrKeyCount, keys.data());
            UiLanguageSet(language, UI_LANGUAGE_TEXT);
        });
    };
    player.Click("\"Options\"");
    EXPECT_TRUE(player.WaitForText("\"Options  [F11]\""));
    changeLanguageAndSwapKeys(TextGerman);
    EXPECT_TRUE(player.WaitForText("\"Optionen  [F10]\"")) << GetDrawing();
    // Now the language is changed through the list itself. The keys stay as they are, so the title
    // must still show F10.
    player.Click("\"Deutsch\"");
    player.Click("\"English\"");
    EXPECT_TRUE(player.WaitForText("\"Options  [F10]\"")) << GetDrawing();
    // A second exchange undoes the first, and the language is English again, so nothing is left
    // for later tests.
    changeLanguageAndSwapKeys(TextEnglish);
}

// In the record of what is drawn, ? replaces each character that isn't ASCII.
TEST(Options, LanguageListShowsEnglishAndNativeNames) {
    Player player;
    player.Click("\"Options\"");
    // This is the value that the second language list shows, so the click opens that list.
    player.Click("\"Same as text\"");
    EXPECT_TRUE(player.WaitForText("\"Korean ???\"")) << GetDrawing();
    EXPECT_TRUE(player.WaitForText("\"Simplified Chinese ????\"")) << GetDrawing();
}

TEST(Options, WindowSizeIsRestoredAfterBorderlessMode) {
    Player player(0, {}, {900, 700});
    const auto getSize = [] {
        return EvtScreenSize{GrDevGetSetting(nullptr, GR_SETTING_WIDTH), GrDevGetSetting(nullptr, GR_SETTING_HEIGHT)};
    };
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    player.Click("\"Window\"");
    player.Click("\"Borderless window\"");
    // Gives the new mode time to take effect before the next change.
    player.net.AdvanceTime(100);
    player.Click("\"Borderless window\"");
    player.Click("\"Window\"");
    player.net.AdvanceTime(100);
    // Returning to the window must bring back 900 by 700, and not keep the size of the borderless
    // window.
    EXPECT_EQ(getSize().width, 900u);
    EXPECT_EQ(getSize().height, 700u);
}

TEST(Options, WindowPositionIsRestoredAfterFullScreen) {
    Player player(0, {}, {900, 700});
    // Reads the settings of the windowed profile, which can be asked for whichever profile is
    // active.
    const auto getLeft = [] { return GrDevGetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_X); };
    constexpr u32 left = 60;
    player.net.Do([] { PrSetInt(PrIntWindowPosX, left); });
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    player.Click("\"Window\"");
    player.Click("\"Borderless window\"");
    player.net.AdvanceTime(100);
    // Full screen is set directly at the device, between two visits to the borderless mode. The
    // stored left edge must survive all of these changes.
    player.net.Do([] { GrDevSetProfile(nullptr, GR_PROFILE_FULL_SCREEN); });
    player.net.AdvanceTime(100);
    player.Click("\"Borderless window\"");
    player.Click("\"Window\"");
    player.net.AdvanceTime(100);
    EXPECT_EQ(getLeft(), left);
}

TEST(Options, KeysCanBeAssignedAndRemoved) {
    // The number of the command that the page calls "Go to the target", as the checks below expect
    // it in the key map.
    constexpr u32 followCommand = 204, f5 = EvtKeyF1 + 4, f6 = f5 + 1;
    Player player;
    player.EnterWorld();
    const auto getCommand = [&](u32 key) { return player.Query([=] { return PrGetKeyMap()[key]; }); };
    const u32 defaultCommand = getCommand(f5);
    player.PressKey(Player::OPTIONS_KEY);
    player.Click("\"Keys\"");
    player.Click("\"Go to the target\"");
    const Vec2 label = player.FindText("\"Press a key\"");
    player.net.Window().Click(label.x, label.y - 17);   // the edit box below
    player.PressKey(f5);
    EXPECT_TRUE(player.WaitForText("\"Now: Backpack\""));
    player.PressKey(EvtKeyEnter);
    EXPECT_EQ(getCommand(f5), defaultCommand) << "the player wants to chat, and not to assign the key";
    // One command can have several keys: assigning F6 must not take F5 away, and both are checked
    // again further down.
    for (const u32 key : {f5, f6}) {
        player.PressKey(key);
        player.Click("\"Assign\"");
        EXPECT_EQ(getCommand(key), followCommand) << key;
    }
    // Choosing another command must forget the key that was pressed before, or Assign would now
    // move F6 to this command.
    player.Click("\"Drop the carried item\"");
    player.Click("\"Assign\"");
    EXPECT_EQ(getCommand(f6), followCommand) << "no key was pressed for the other command";

    // In this edit box, Escape is a key like any other: it is shown with its present command and
    // doesn't close the window.
    player.PressKey(EvtKeyEscape);
    EXPECT_TRUE(player.WaitForText("\"Now: Cancel\""));
    player.PressKey(EvtKeyBackspace);
    // The pattern has no closing quote, so it covers the line for any command.
    EXPECT_TRUE(player.net.WaitUntil([] { return !IsDrawn("\"Now: "); }));
    for (int i = 0; i < 3; ++i)                         // fills the edit box, leaves it, and closes the options
        player.PressKey(EvtKeyEscape);
    EXPECT_FALSE(IsDrawn("\"Assign\""));

    player.PressKey(Player::OPTIONS_KEY);
    player.Click("\"Go to the target\"");
    player.Click("\"F5\"");
    player.Click("\"Remove\"");
    // A key without a command is mapped to itself, so the map holds the key's own number here and
    // not 0.
    EXPECT_EQ(getCommand(f5), f5);
    player.Click("\"Undo\"");
    EXPECT_EQ(getCommand(f5), followCommand);
    player.Click("\"Defaults\"");
    EXPECT_EQ(getCommand(f5), defaultCommand);
    // Undo also takes back the reset to the defaults, and returns to the assignment made before
    // it.
    player.Click("\"Undo\"");
    EXPECT_EQ(getCommand(f5), followCommand);
}

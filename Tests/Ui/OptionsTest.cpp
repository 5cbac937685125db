#include "Base/Platform/Pr.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Text/Text.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiApi.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiStart.h"

TEST(Options, ASmallWindowStartsWithTheSmallestInterface) {
    Player player(0, {}, {800, 600});
    player.Click("\"Options\"");
    player.net.Do([] { EXPECT_EQ(FrameGetTextSize(), -1); });
    player.Click("\"Sound\"");
    EXPECT_TRUE(player.WaitForText("\"Defaults\""));
}

TEST(Options, GiveTheKeyboardBack) {
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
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
    player.PressKey(EvtKeyEnter);
    player.Type(u"Good ");
    player.PressKey(EvtKeyF1 + 10);
    player.PressKey(EvtKeyF1 + 10);
    player.Type(u"morning");
    EXPECT_TRUE(player.WaitForText("\"Good morning\""));

    player.PressKey(EvtKeyEscape);
    player.PressKey(EvtKeyF1 + 10);
    ASSERT_TRUE(player.WaitForText("\"Sound\""));
    player.net.Do([] { EXPECT_EQ(FrameGetFocus(), 0u) << "he can walk meanwhile"; });
}

TEST(Options, AreThoseOfWhoHasLoggedIn) {
    Player player;
    player.Click("\"Options\"");
    ASSERT_TRUE(player.WaitForText("Text language"));
    player.net.Window().Click(860, 537);            // the account's field, beside them
    player.LogIn();
    EXPECT_FALSE(IsDrawn("Text language")) << "they were nobody's";

    player.PressKey(EvtKeyF1 + 10);
    player.net.Do([] { FrameBroadcastMessage(UI_MSG_OPEN_URL, "https://practice.localhost"); });
    ASSERT_TRUE(player.WaitForText("Text language"));
    ASSERT_TRUE(player.WaitForText("Open this page"));
    player.Click("\"Log out\"");
    ASSERT_TRUE(player.WaitForText("\"Password\""));
    EXPECT_FALSE(IsDrawn("Text language"));
    EXPECT_FALSE(IsDrawn("Open this page"));
}

TEST(Options, TheirWindowKeepsItsSizeAndCannotBeTooSmall) {
    Player player;
    const auto Place = [&] {
        FrameRect place;
        player.net.Do([&] {
            const HFrame window = FrameGetChild(FrameGetChild(0, 0), 0);
            const FrameGeometry at = FrameGetGeometry(window);
            place = {at.position.x, at.position.y, at.position.x + at.size.width, at.position.y + at.size.height};
        });
        return place;
    };
    player.Click("\"Options\"");
    player.Click("\"Sound\"");
    ASSERT_TRUE(player.WaitForText("\"Defaults\""));
    const FrameRect first = Place();
    const Vec2 corner = {first.right - 4, first.bottom + 4};
    player.Drag(corner, corner + Vec2{-60, 40});
    const FrameRect smaller = Place();
    EXPECT_EQ(smaller, (FrameRect{first.left, first.bottom + 40, first.right - 60, first.top}));
    player.PressKey(EvtKeyF1 + 10);
    player.PressKey(EvtKeyF1 + 10);
    ASSERT_TRUE(player.WaitForText("\"Defaults\""));
    EXPECT_EQ(Place(), smaller);

    player.Drag({smaller.right - 4, smaller.bottom + 4}, {smaller.left, smaller.top});
    EXPECT_GT(Place().Width(), 300);
    EXPECT_TRUE(player.WaitForText("\"Music\""));
    constexpr u32 placement = 69;
    player.net.Do([] { PrResetWindowPlacement(placement); });
}

// It is the system's where no other is allowed.
TEST(Options, ALanguageThatNobodyCanChooseIsNotKept) {
    NetStage net({.hasScreens = true});
    net.Do([] {
        const s32 kept = PrGetInt(PrIntLanguage);
        UiLanguageSet(TextChineseSimplified, UI_LANGUAGE_TEXT);
        EXPECT_EQ(TextGetLanguage(), TextChineseSimplified);
        EXPECT_EQ(PrGetInt(PrIntLanguage), kept);
        UiLanguageSet(TextEnglish, UI_LANGUAGE_TEXT);
    });
}

TEST(Options, EachPageChangesWhatItSays) {
    Player player;
    player.Click("\"Options\"");
    player.Click("\"General\"");
    EXPECT_TRUE(player.WaitForText("\"Text language\""));
    player.SaveScreenshot("Options");
    player.net.Do([] { PrSetFlag(PrFlagAutoTargetFoes, 1); });
    player.Click("\"Target foes automatically\"");
    player.net.Do([] { EXPECT_FALSE(PrGetFlag(PrFlagAutoTargetFoes)); });

    player.Click("\"Sound\"");
    player.net.Do([] { PrSetInt(PrIntVolMusic, 10); });
    player.Click("\"Defaults\"");
    player.net.Do([] { EXPECT_EQ(PrGetInt(PrIntVolMusic), 90); });
    player.SaveScreenshot("OptionsSound");
}

TEST(Options, AScreenModeStaysOnlyWhenItIsConfirmed) {
    static constexpr char closes[] = "the options are closed";
    const struct { bool works; const char* answer; u32 seconds, profile; } cases[] = {
        {true, "\"Keep\"", 0, GR_PROFILE_FULL_SCREEN},
        {true, "\"Revert\"", 0, GR_PROFILE_WINDOWED},
        {true, nullptr, 15, GR_PROFILE_WINDOWED},
        {false, "\"OK\"", 0, GR_PROFILE_WINDOWED},
        {true, closes, 0, GR_PROFILE_WINDOWED},
    };
    for (const auto& c : cases) {
        g_stageHasFullScreen = true;
        Player player;
        player.Click("\"Options\"");
        player.Click("\"Graphics\"");
        player.Click("\"Window\"");
        EXPECT_FALSE(IsDrawn("640x480"));
        g_stageHasFullScreen = c.works;
        player.Click("\"1024x768\"");
        if (c.answer == closes)
            player.PressKey(EvtKeyF1 + 10);
        else if (c.answer)
            player.Click(c.answer);
        for (u32 second = 0; second < c.seconds; ++second) {
            EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_FULL_SCREEN) << second;
            player.net.AdvanceTime(1000);
            player.net.AdvanceTime(1);
        }
        EXPECT_EQ(GrDevGetProfile(nullptr), c.profile) << GetDrawing();
    }
    g_stageHasFullScreen = true;
}

TEST(Options, WhatIsChangedBeforeTheAnswerBelongsToTheQuestion) {
    g_stageHasFullScreen = true;
    Player player;
    const auto Chooses = [&](const char* from, const char* to) {
        player.Click(from);
        player.Click(to);
    };
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    Chooses("\"Window\"", "\"1024x768\"");
    Chooses("\"Off\"", "\"4 samples\"");
    player.Click("\"Revert\"");
    EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_WINDOWED);
    EXPECT_TRUE(player.WaitForText("\"Off\""));

    Chooses("\"Window\"", "\"1024x768\"");
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_REFRESH_RATE), 0u) << "the monitor's usual one";
    Chooses("\"1024x768\"", "\"Window\"");
    EXPECT_FALSE(IsDrawn("\"Revert\""));
}

TEST(Options, AModeThatTheWindowsButtonChoseStays) {
    g_stageHasFullScreen = true;
    Player player;
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    player.Click("\"Window\"");
    player.Click("\"1024x768\"");
    player.Click("\"Keep\"");
    player.net.Do([] { GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED); });
    EXPECT_TRUE(player.WaitForText("\"Window\""));
    player.Click("\"Off\"");
    player.Click("\"4 samples\"");
    EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_WINDOWED);
}

TEST(Options, TheirTitleFollowsTheLanguageAndTheKeys) {
    constexpr u32 f10 = EvtKeyF1 + 9, f11 = f10 + 1;
    Player player;
    const auto Changes = [&](u32 language) {
        player.net.Do([=] {
            std::vector<u32> keys(PrGetKeyMap(), PrGetKeyMap() + PrKeyCount);
            std::swap(keys[f10], keys[f11]);
            PrSetKeyMap(PrKeyCount, keys.data());
            UiLanguageSet(language, UI_LANGUAGE_TEXT);
        });
    };
    player.Click("\"Options\"");
    EXPECT_TRUE(player.WaitForText("\"Options  [F11]\""));
    Changes(TextGerman);
    EXPECT_TRUE(player.WaitForText("\"Optionen  [F10]\"")) << GetDrawing();
    player.Click("\"Deutsch\"");
    player.Click("\"English\"");
    EXPECT_TRUE(player.WaitForText("\"Options  [F10]\"")) << GetDrawing();
    Changes(TextEnglish);
}

// In what is read from the picture, ? stands for each letter beyond ASCII.
TEST(Options, LanguagesHaveBothOfTheirNames) {
    Player player;
    player.Click("\"Options\"");
    player.Click("\"Same as text\"");
    EXPECT_TRUE(player.WaitForText("\"Korean ???\"")) << GetDrawing();
    EXPECT_TRUE(player.WaitForText("\"Simplified Chinese ????\"")) << GetDrawing();
}

TEST(Options, AWindowHasItsSizeAgainAfterItFilledTheScreen) {
    Player player(0, {}, {900, 700});
    const auto Size = [] {
        return EvtScreenSize{GrDevGetSetting(nullptr, GR_SETTING_WIDTH), GrDevGetSetting(nullptr, GR_SETTING_HEIGHT)};
    };
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    player.Click("\"Window\"");
    player.Click("\"Borderless window\"");
    player.net.AdvanceTime(100);
    player.Click("\"Borderless window\"");
    player.Click("\"Window\"");
    player.net.AdvanceTime(100);
    EXPECT_EQ(Size().width, 900u);
    EXPECT_EQ(Size().height, 700u);
}

TEST(Options, AWindowHasItsPlaceAgainAlsoFromTheFullScreen) {
    Player player(0, {}, {900, 700});
    const auto Column = [] { return GrDevGetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_X); };
    constexpr u32 before = 60;
    player.net.Do([] { PrSetInt(PrIntWindowPosX, before); });
    player.Click("\"Options\"");
    player.Click("\"Graphics\"");
    player.Click("\"Window\"");
    player.Click("\"Borderless window\"");
    player.net.AdvanceTime(100);
    player.net.Do([] { GrDevSetProfile(nullptr, GR_PROFILE_FULL_SCREEN); });
    player.net.AdvanceTime(100);
    player.Click("\"Borderless window\"");
    player.Click("\"Window\"");
    player.net.AdvanceTime(100);
    EXPECT_EQ(Column(), before);
}

TEST(Options, AKeyDoesWhatThePlayerSays) {
    constexpr u32 follow = 204, capture = 8, f5 = EvtKeyF1 + 4;
    Player player;
    HFrame page = 0;
    const auto Focus = [&] { player.net.Do([&] { FrameSetFocus(FrameGetChild(page, capture)); }); };
    const auto Does = [&](u32 key) {
        u32 command = 0;
        player.net.Do([&] { command = PrGetKeyMap()[key]; });
        return command;
    };
    player.net.Do([&] { page = FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, 9, DlgOptKeysProc); });
    const u32 before = Does(f5);
    player.Click("\"Go to the target\"");
    Focus();
    player.PressKey(f5);
    EXPECT_TRUE(player.WaitForText("\"Now: Backpack\""));
    player.Click("\"Assign\"");
    EXPECT_EQ(Does(f5), follow);
    player.Click("\"F5\"");
    player.Click("\"Remove\"");
    EXPECT_EQ(Does(f5), f5);
    player.Click("\"Undo\"");
    EXPECT_EQ(Does(f5), before);

    Focus();
    player.PressKey(EvtKeyEscape);
    EXPECT_TRUE(player.WaitForText("\"Now: Cancel\""));
    player.PressKey(EvtKeyBackspace);
    EXPECT_TRUE(player.net.WaitUntil([] { return !IsDrawn("\"Now: "); }));
}

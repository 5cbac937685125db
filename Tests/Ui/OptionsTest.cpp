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
    player.Clicks("\"Options\"");
    player.net.Do([] { EXPECT_EQ(FrameGetTextSize(), -1); });
    player.Clicks("\"Sound\"");
    EXPECT_TRUE(player.Sees("\"Defaults\""));
}

TEST(Options, GiveTheKeyboardBack) {
    Player player;
    ASSERT_TRUE(player.Sees("\"Account\""));
    player.Types(u"ann");
    player.Clicks("\"Options\"");
    player.Clicks("\"Sound\"");
    player.Presses(EvtKeyEscape);
    player.Types(u"@practice");
    EXPECT_TRUE(player.Sees("\"ann@practice\""));

    player.Presses(EvtKeyTab);
    player.Types(u"secret77");
    player.Presses(EvtKeyEnter);
    player.Clicks("\"Play\"");
    ASSERT_TRUE(player.Sees("\"Menu\""));
    player.Presses(EvtKeyEnter);
    player.Types(u"Good ");
    player.Presses(EvtKeyF1 + 10);
    player.Presses(EvtKeyF1 + 10);
    player.Types(u"morning");
    EXPECT_TRUE(player.Sees("\"Good morning\""));

    player.Presses(EvtKeyEscape);
    player.Presses(EvtKeyF1 + 10);
    ASSERT_TRUE(player.Sees("\"Sound\""));
    player.net.Do([] { EXPECT_EQ(FrameGetFocus(), 0u) << "he can walk meanwhile"; });
}

TEST(Options, AreThoseOfWhoHasLoggedIn) {
    Player player;
    player.Clicks("\"Options\"");
    ASSERT_TRUE(player.Sees("Text language"));
    player.net.Window().Click(860, 537);            // the account's field, beside them
    player.LogsIn();
    EXPECT_FALSE(Draws("Text language")) << "they were nobody's";

    player.Presses(EvtKeyF1 + 10);
    player.net.Do([] { FrameBroadcastMessage(UI_EVENT_OPEN_URL, "https://practice.localhost"); });
    ASSERT_TRUE(player.Sees("Text language"));
    ASSERT_TRUE(player.Sees("Open this page"));
    player.Clicks("\"Log out\"");
    ASSERT_TRUE(player.Sees("\"Password\""));
    EXPECT_FALSE(Draws("Text language"));
    EXPECT_FALSE(Draws("Open this page"));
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
    player.Clicks("\"Options\"");
    player.Clicks("\"Sound\"");
    ASSERT_TRUE(player.Sees("\"Defaults\""));
    const FrameRect first = Place();
    const Vec2 corner = {first.right - 4, first.bottom + 4};
    player.Drags(corner, corner + Vec2{-60, 40});
    const FrameRect smaller = Place();
    EXPECT_EQ(smaller, (FrameRect{first.left, first.bottom + 40, first.right - 60, first.top}));
    player.Presses(EvtKeyF1 + 10);
    player.Presses(EvtKeyF1 + 10);
    ASSERT_TRUE(player.Sees("\"Defaults\""));
    EXPECT_EQ(Place(), smaller);

    player.Drags({smaller.right - 4, smaller.bottom + 4}, {smaller.left, smaller.top});
    EXPECT_GT(Place().Width(), 300);
    EXPECT_TRUE(player.Sees("\"Music\""));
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
    player.Clicks("\"Options\"");
    player.Clicks("\"General\"");
    EXPECT_TRUE(player.Sees("\"Text language\""));
    player.Picture("Options");
    player.net.Do([] { PrSetFlag(PrFlagAutoTargetFoes, 1); });
    player.Clicks("\"Target foes automatically\"");
    player.net.Do([] { EXPECT_FALSE(PrGetFlag(PrFlagAutoTargetFoes)); });

    player.Clicks("\"Sound\"");
    player.net.Do([] { PrSetInt(PrIntVolMusic, 10); });
    player.Clicks("\"Defaults\"");
    player.net.Do([] { EXPECT_EQ(PrGetInt(PrIntVolMusic), 90); });
    player.Picture("OptionsSound");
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
        player.Clicks("\"Options\"");
        player.Clicks("\"Graphics\"");
        player.Clicks("\"Window\"");
        EXPECT_FALSE(Draws("640x480"));
        g_stageHasFullScreen = c.works;
        player.Clicks("\"1024x768\"");
        if (c.answer == closes)
            player.Presses(EvtKeyF1 + 10);
        else if (c.answer)
            player.Clicks(c.answer);
        for (u32 second = 0; second < c.seconds; ++second) {
            EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_FULL_SCREEN) << second;
            player.net.Pass(1000);
            player.net.Pass(1);
        }
        EXPECT_EQ(GrDevGetProfile(nullptr), c.profile) << Drawn();
    }
    g_stageHasFullScreen = true;
}

TEST(Options, WhatIsChangedBeforeTheAnswerBelongsToTheQuestion) {
    g_stageHasFullScreen = true;
    Player player;
    const auto Chooses = [&](const char* from, const char* to) {
        player.Clicks(from);
        player.Clicks(to);
    };
    player.Clicks("\"Options\"");
    player.Clicks("\"Graphics\"");
    Chooses("\"Window\"", "\"1024x768\"");
    Chooses("\"Off\"", "\"4 samples\"");
    player.Clicks("\"Revert\"");
    EXPECT_EQ(GrDevGetProfile(nullptr), GR_PROFILE_WINDOWED);
    EXPECT_TRUE(player.Sees("\"Off\""));

    Chooses("\"Window\"", "\"1024x768\"");
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_REFRESH_RATE), 0u) << "the monitor's usual one";
    Chooses("\"1024x768\"", "\"Window\"");
    EXPECT_FALSE(Draws("\"Revert\""));
}

TEST(Options, AModeThatTheWindowsButtonChoseStays) {
    g_stageHasFullScreen = true;
    Player player;
    player.Clicks("\"Options\"");
    player.Clicks("\"Graphics\"");
    player.Clicks("\"Window\"");
    player.Clicks("\"1024x768\"");
    player.Clicks("\"Keep\"");
    player.net.Do([] { GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED); });
    EXPECT_TRUE(player.Sees("\"Window\""));
    player.Clicks("\"Off\"");
    player.Clicks("\"4 samples\"");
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
    player.Clicks("\"Options\"");
    EXPECT_TRUE(player.Sees("\"Options  [F11]\""));
    Changes(TextGerman);
    EXPECT_TRUE(player.Sees("\"Optionen  [F10]\"")) << Drawn();
    player.Clicks("\"Deutsch\"");
    player.Clicks("\"English\"");
    EXPECT_TRUE(player.Sees("\"Options  [F10]\"")) << Drawn();
    Changes(TextEnglish);
}

// In what is read from the picture, ? stands for each letter beyond ASCII.
TEST(Options, LanguagesHaveBothOfTheirNames) {
    Player player;
    player.Clicks("\"Options\"");
    player.Clicks("\"Same as text\"");
    EXPECT_TRUE(player.Sees("\"Korean ???\"")) << Drawn();
    EXPECT_TRUE(player.Sees("\"Simplified Chinese ????\"")) << Drawn();
}

TEST(Options, AWindowHasItsSizeAgainAfterItFilledTheScreen) {
    Player player(0, {}, {900, 700});
    const auto Size = [] {
        return EvtScreenSize{GrDevGetSetting(nullptr, GR_SETTING_WIDTH), GrDevGetSetting(nullptr, GR_SETTING_HEIGHT)};
    };
    player.Clicks("\"Options\"");
    player.Clicks("\"Graphics\"");
    player.Clicks("\"Window\"");
    player.Clicks("\"Borderless window\"");
    player.net.Pass(100);
    player.Clicks("\"Borderless window\"");
    player.Clicks("\"Window\"");
    player.net.Pass(100);
    EXPECT_EQ(Size().width, 900u);
    EXPECT_EQ(Size().height, 700u);
}

TEST(Options, AWindowHasItsPlaceAgainAlsoFromTheFullScreen) {
    Player player(0, {}, {900, 700});
    const auto Column = [] { return GrDevGetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_X); };
    constexpr u32 before = 60;
    player.net.Do([] { PrSetInt(PrIntWindowPosX, before); });
    player.Clicks("\"Options\"");
    player.Clicks("\"Graphics\"");
    player.Clicks("\"Window\"");
    player.Clicks("\"Borderless window\"");
    player.net.Pass(100);
    player.net.Do([] { GrDevSetProfile(nullptr, GR_PROFILE_FULL_SCREEN); });
    player.net.Pass(100);
    player.Clicks("\"Borderless window\"");
    player.Clicks("\"Window\"");
    player.net.Pass(100);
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
    player.Clicks("\"Go to the target\"");
    Focus();
    player.Presses(f5);
    EXPECT_TRUE(player.Sees("\"Now: Backpack\""));
    player.Clicks("\"Assign\"");
    EXPECT_EQ(Does(f5), follow);
    player.Clicks("\"F5\"");
    player.Clicks("\"Remove\"");
    EXPECT_EQ(Does(f5), f5);
    player.Clicks("\"Undo\"");
    EXPECT_EQ(Does(f5), before);

    Focus();
    player.Presses(EvtKeyEscape);
    EXPECT_TRUE(player.Sees("\"Now: Cancel\""));
    player.Presses(EvtKeyBackspace);
    EXPECT_TRUE(player.net.Until([] { return !Draws("\"Now: "); }));
}

#include "Base/Platform/OsInput.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrTip.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

// Who hears the mouse and the keyboard.

namespace {

std::string s_log;
std::string Logged() { return std::exchange(s_log, {}); }
void Log(const FrameMsg& msg, const std::string& what) {
    s_log += (s_log.empty() ? "" : " ") + std::string(1, char(FrameGetChildId(msg.frame))) + what;
}

bool s_accept, s_letThrough, s_isPulled, s_turns;
std::function<void(const FrameMsg&)> s_onDrag;

// Logs with its child id, which is a letter.
intptr_t Ear(const FrameMsg& msg, FrameArg a, FrameArg b) {
    auto mouse = [&] {
        auto& m = a.Ref<FrameMouseMsg>();
        return std::to_string(m.button) + (m.inside ? "" : "out");
    };
    switch (msg.message) {
    case FRAME_MSG_MOUSE_OVER: Log(msg, a ? "+" : "-"); break;
    case FRAME_MSG_MOUSE_DOWN:
        Log(msg, "down" + mouse() + (a.Ref<FrameMouseMsg>().doubleClick ? "twice" : ""));
        if (s_turns)
            FrameCaptureMouseButton(a.Ref<FrameMouseMsg>().button);
        break;
    case FRAME_MSG_MOUSE_UP: Log(msg, "up" + mouse()); break;
    case FRAME_MSG_MOUSE_MOVE:
        if (a.Ref<FrameMouseMsg>().held && std::exchange(s_isPulled, false))
            FrameDragBegin(msg.frame, EvtButtonLeft, 0, 1, "sword", 6);
        break;
    case FRAME_MSG_MOUSE_WHEEL: Log(msg, "wheel"); break;
    case FRAME_MSG_MOUSE_RELATIVE: {
        const auto& way = a.Ref<FrameMouseMsg>();
        Log(msg, "turn" + std::to_string(std::lround(way.x)) + "," + std::to_string(std::lround(way.y)));
        break;
    }
    case FRAME_MSG_HIT_CLIENT:
        if (s_letThrough)
            *a.Ref<FrameHitTestMsg>().result = FRAME_HIT_NOTHING;
        break;
    case FRAME_MSG_DROP_TARGET: Log(msg, a ? "target" : "notarget"); break;
    case FRAME_MSG_DRAG_OVER: *a.Ref<FrameDragMsg>().accept = s_accept; break;
    case FRAME_MSG_DROP:
        Log(msg, std::string("drop:") + static_cast<const char*>(a.Ref<FrameDragMsg>().payload));
        break;
    case FRAME_MSG_DRAG_END:
        Log(msg, "dragged" + std::to_string(a.Ref<FrameDragMsg>().answer));
        if (s_onDrag)
            s_onDrag(msg);
        break;
    case FRAME_MSG_FOCUS: Log(msg, a ? "focus" : "nofocus"); break;
    case FRAME_MSG_KEY_DOWN: Log(msg, "key" + std::to_string(a.Ref<FrameKeyMsg>().code)); break;
    case FRAME_MSG_KEY_UP: Log(msg, "keyup" + std::to_string(a.Ref<FrameKeyMsg>().code)); break;
    case FRAME_MSG_CHAR: Log(msg, "char" + std::string(1, char(a.Ref<FrameKeyMsg>().code))); break;
    }
    return FrameDefaultProc(msg, a, b);
}

// Two squares side by side: a from 0 to 100, b from 100 to 200; c covers half of b.
struct FrInput : testing::Test {
    FrInput() {
        s_accept = s_letThrough = s_isPulled = s_turns = false;
        s_onDrag = nullptr;
        stage.Do([&] {
            a = Make('a', 0, 0);
            b = Make('b', 0, 100);
            c = Make('c', 0, 150);
            FrameSetPriority(c, 1);
        });
        stage.Run();
        Logged();
    }
    HFrame Make(char id, u32 style, f32 x, HFrame parent = 0) {
        HFrame frame = FrameCreate(parent, style, u32(id), Ear);
        FrameSetRect(frame, {x, 0}, {100, 100});
        return frame;
    }
    std::string After(const std::function<void()>& what) {
        what();
        stage.Run();
        return Logged();
    }

    void ClosesBox() {
        HFrame box = 0;
        stage.Do([&] { FrameSetFocus(box = Make('x', FRAME_STYLE_WINDOW, 300)); });
        stage.Key(EvtKeyEnter);
        stage.Run();
        stage.Do([&] { FrameDestroy(box); FrameSetFocus(a); });
        Logged();
    }

    Stage stage;
    HFrame a = 0, b = 0, c = 0;
};

}  // namespace

TEST_F(FrInput, APressBelongsToItsFrame) {
    EXPECT_EQ(After([&] { stage.Move(50, 50); }), "a+");
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(120, 50); stage.Release(); }), "adown0 aup0out");
    EXPECT_EQ(After([&] { stage.Move(170, 50); }), "a- c+");
    s_letThrough = true;
    stage.Do([&] { FrameSetMouseFlags(c, FRAME_MOUSE_RIGHT, 0); });
    EXPECT_EQ(After([&] { stage.Move(171, 50); }), "c-");
    s_letThrough = false;
    EXPECT_EQ(After([&] { stage.Press(EvtButtonRight); }), "c+ cdown2");
    EXPECT_EQ(After([&] { stage.Press(EvtButtonLeft); }), "cdown0");       // whoever has the first has them all
    EXPECT_EQ(After([&] { stage.Do([&] { FrameEnable(c, false); }); }), "cup2out cup0out c-");
    EXPECT_EQ(After([&] { stage.Release(EvtButtonRight); stage.Release(EvtButtonLeft); stage.Click(170, 50); }), "");
    stage.Do([&] { FrameEnable(c, true); });
    stage.Do([&] { FrameSetMouseFlags(c, FRAME_MOUSE_WHEEL, 0); });
    EXPECT_EQ(After([&] { stage.Wheel(120); }), "cwheel");
}

// Many people double-click everything, whatever the first press has closed, opened, moved or changed.
TEST_F(FrInput, ADoubleClickMeetsOneThing) {
    struct { const char* name; std::function<void()> between; u32 pauseMs; f32 x; const char* heard; } cases[] = {
        {"nothing changes", [] {}, 100, 160, "cdown0twice cup0"},
        {"the hand slips to a neighbour", [] {}, 100, 148, "c- b+"},
        {"it means something else", [&] { FrameSetDoubleClicks(c, FRAME_DOUBLE_CLICKS_ACCEPT, 1); }, 100, 160, ""},
        {"that was seen", [&] { FrameSetDoubleClicks(c, FRAME_DOUBLE_CLICKS_ACCEPT, 2); }, 350, 160, "cdown0 cup0"},
        {"it moves away", [&] { FrameMoveTo(c, {300, 0}); }, 100, 160, ""},
        {"something opens above it", [&] { FrameSetPriority(Make('d', 0, 100), 2); }, 100, 160, ""},
        {"it closes", [&] { FrameDestroy(FrameGetChild(0, 'd')); }, 100, 160, ""},
        {"it belongs to the world, as what lies there now", [&] {
             FrameMoveTo(b, {400, 0});
             FrameMoveTo(a, {100, 0});
         }, 100, 160, "adown0twice aup0"},
    };
    for (const HFrame name : {a, b})
        stage.Do([&] { FrameSetMouseFlags(name, FRAME_MOUSE_WORLD, 0); });
    for (const auto& [name, between, pauseMs, x, heard] : cases) {
        stage.Click(160, 50);
        stage.Do(between);
        stage.Run(pauseMs - 40);
        Logged();
        if (x != 160)
            stage.Move(x, 50);
        EXPECT_EQ(After([&] { stage.Press(EvtButtonLeft, true); stage.Release(); }), heard) << name;
    }
}

TEST_F(FrInput, ATripleClickDoesNotReachWhatItsSecondPressUncovered) {
    stage.Do([&] { FrameSetPriority(Make('d', 0, 100), 2); });
    stage.Click(160, 50);
    stage.Run(100);
    stage.Click(160, 50, 1);
    stage.Do([] { FrameDestroy(FrameGetChild(0, 'd')); });
    stage.Run(100);
    Logged();
    EXPECT_EQ(After([&] { stage.Press(EvtButtonLeft, 2); stage.Release(); }), "");
}

TEST_F(FrInput, OneOfSeveralQuickPressesIsMeantForAButton) {
    struct { u32 pauseMs; u32 presses; size_t heard; } cases[] = {
        {100, 2, 1}, {300, 2, 1}, {150, 3, 1},
        {350, 10, 10},                              // brisk, but one by one
        {200, 10, 3},                               // who goes on and on gets on
    };
    for (const FrameDoubleClicks rule : {FRAME_DOUBLE_CLICKS_ACCEPT, FRAME_DOUBLE_CLICKS_IGNORE}) {
        stage.Do([&] { FrameSetDoubleClicks(c, rule); });
        for (const auto& [pauseMs, presses, heard] : cases) {
            stage.Move(160, 50);
            stage.Run(1000);
            Logged();
            for (u32 press = 0; press < presses; ++press) {
                stage.Move(160 + 8 * f32(press % 2), 50);           // no hand rests
                stage.Press();
                stage.Release();
                stage.Run(pauseMs);
            }
            const std::string log = Logged();
            EXPECT_EQ(size_t(std::ranges::count(log, 'd')), rule == FRAME_DOUBLE_CLICKS_IGNORE ? heard : presses)
                << pauseMs;
        }
    }
}

// A slow machine hears the halves of a double click late and far apart, and two presses soon after each other. What was
// pressed before it was seen doesn't count.
TEST_F(FrInput, APressCountsAsOfWhenItWasMade) {
    struct { u32 firstWaitedMs, pauseMs, secondWaitedMs; size_t heard; } cases[] = {
        {0, 500, 0, 2}, {0, 500, 300, 1}, {0, 3000, 2900, 1}, {0, 3000, 2000, 2},
        {60, 300, 10, 2}, {300, 300, 300, 1}, {900, 0, 500, 2}, {900, 0, 700, 1},
    };
    stage.Do([&] {
        for (const HFrame button : {b, c})
            FrameSetDoubleClicks(button, FRAME_DOUBLE_CLICKS_IGNORE);
    });
    const auto pressLate = [&](u32 waitedMs) {
        stage.Press(EvtButtonLeft, waitedMs << HostPressAgeShift);
        stage.Release();
    };
    stage.Move(160, 50);
    for (const auto& [firstWaitedMs, pauseMs, secondWaitedMs, heard] : cases) {
        stage.Run(4000);
        Logged();
        pressLate(firstWaitedMs);
        if (pauseMs) {
            stage.Run();
            stage.Run(pauseMs - 20);
        }
        const std::string log = After([&] { pressLate(secondWaitedMs); });
        EXPECT_EQ(size_t(std::ranges::count(log, 'd')), heard)
            << firstWaitedMs << " " << pauseMs << " " << secondWaitedMs;
    }
    stage.Run(4000);
    stage.Do([&] { FrameShow(c, false); });
    stage.Run();
    stage.Run(500);
    Logged();
    EXPECT_EQ(After([&] { pressLate(400); }), "");
}

// Who uses a tool on something with a double click doesn't use that, too.
TEST_F(FrInput, ADoubleClickThatEndsADragIsOver) {
    stage.Move(160, 50);
    stage.Do([&] { FrameDragBegin(a, EvtButtonLeft, FRAME_DRAG_STICKY, 1, "kit", 4); });
    Logged();
    stage.Click(160, 50, 2);
    EXPECT_EQ(Logged(), "adragged0 a- c+");
}

// What comes under a resting pointer by itself can't be meant before it is seen, nor what a button means now.
TEST_F(FrInput, AButtonIsSeenBeforeItIsPressed) {
    constexpr u32 pauseMs = 350;                    // from one press to the next of a brisk hand,
    constexpr u32 heldMs = 100;                     // whose button comes up after this
    struct { const char* name; f32 x; std::function<void()> comes; u32 afterMs; bool isHeard; } cases[] = {
        {"something that covered it goes", 160, [&] { FrameShow(c, false); }, 150, false},
        {"the press before has brought it", 160, [&] { FrameShow(c, false); }, pauseMs - heldMs, true},
        {"it is moved there", 350, [&] { FrameMoveTo(b, {300, 0}); }, 150, false},
        {"it means something else", 110, [&] { FrameSetDoubleClicks(b, FRAME_DOUBLE_CLICKS_IGNORE, 1); }, 150, false},
        {"it means the same", 110, [&] { FrameSetDoubleClicks(b, FRAME_DOUBLE_CLICKS_IGNORE, 1); }, 150, true},
        {"the hand goes there", 50,
         [&] {
             FrameShow(c, false);
             stage.Move(160, 50);
         },
         20, true},
        {"it has just opened there", 50,
         [&] {
             FrameShow(b, false);
             FrameShow(b, true);
             stage.Move(110, 50);
         },
         20, false},
    };
    for (const auto& [name, x, comes, afterMs, isHeard] : cases) {
        stage.Do([&] {
            FrameSetDoubleClicks(b, FRAME_DOUBLE_CLICKS_IGNORE, isHeard && x == 110);
            FrameMoveTo(b, {100, 0});
            FrameShow(c, true);
        });
        stage.Run();
        stage.Move(x, 50);
        stage.Run(1000);
        stage.Do(comes);
        stage.Run();
        Logged();
        stage.Press();
        stage.Run(afterMs);
        stage.Release();
        EXPECT_EQ(Logged().find("bdown0") != std::string::npos, isHeard) << name;
    }
}

TEST_F(FrInput, ASecondEnterDoesNotReachWhatLiesBehindAClosedBox) {
    for (const auto& [pauseMs, heard] : {std::pair{100u, ""}, {350u, "akey20 akeyup20"}}) {
        ClosesBox();
        stage.Run();
        stage.Do([&] { Make('n', 0, 500); });       // which doesn't count as the box
        stage.Key(EvtKeyEnter);
        stage.Run(pauseMs);
        EXPECT_EQ(Logged(), heard) << pauseMs;
    }
}

TEST_F(FrInput, TheNextContextHearsItsFirstEnter) {
    ClosesBox();
    stage.End();
    Stage next;                                     // whose clock begins anew, too
    next.Do([&] { FrameSetFocus(Make('n', 0, 0)); });
    Logged();
    next.Key(EvtKeyEnter);
    next.Run(100);
    EXPECT_EQ(Logged(), "nkey20 nkeyup20");
}

// An Enter is no answer to what nobody has read.
TEST_F(FrInput, AnAnswerNeedsAQuestionThatWasRead) {
    HFrame window = 0, field = 0;
    const auto wasRead = [&] {
        bool answer = false;
        stage.Do([&] { answer = FrameWasShownLongEnough(field); });
        return answer;
    };
    stage.Do([&] { field = Make('f', 0, 0, window = Make('w', FRAME_STYLE_WINDOW, 300)); });
    EXPECT_FALSE(wasRead());
    stage.Run(350);
    EXPECT_TRUE(wasRead());
    stage.Do([&] { FrameShow(window, false); FrameShow(window, true); });
    EXPECT_FALSE(wasRead());
}

TEST_F(FrInput, TheHoverFollowsWhatMovesUnderTheMouse) {
    EXPECT_EQ(After([&] { stage.Move(170, 50); }), "c+");
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(c, false); }); }), "c- b+");
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(c, true); }); }), "b- c+");
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(171, 50); stage.Release(); }), "cdown0 cup0");
    EXPECT_EQ(After([&] { stage.Do([&] { FrameDestroy(c); }); }), "b+");
    EXPECT_EQ(After([&] { stage.Input(OsInputMouseLeave); }), "b-");                      // out of the window
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(a, false); }); }), "");
}

// A press that brings a window forward has the hover found again, but that waits for the button to come up.
TEST_F(FrInput, AHeldButtonKeepsTheHover) {
    stage.Do([&] {
        FrameSetMouseFlags(Make('y', FRAME_STYLE_WINDOW, 500), FRAME_MOUSE_LEFT, ~0u);    // takes presses, but no hover
        Make('z', FRAME_STYLE_WINDOW, 300);
    });
    EXPECT_EQ(After([&] { stage.Move(550, 50); }), "");
    EXPECT_EQ(After([&] { stage.Press(); }), "y+ ydown0");
    EXPECT_EQ(After([&] { stage.Release(); stage.Move(551, 50); }), "yup0 y-");
}

// Many run or turn with one, and use skills meanwhile.
TEST_F(FrInput, AHeldThumbButtonIsAKey) {
    constexpr u32 thumb = 3;
    stage.Do([&] { FrameSetFocus(a); });
    EXPECT_EQ(After([&] { stage.Move(50, 50); stage.Press(thumb); }), "afocus a+ akey110");
    EXPECT_EQ(After([&] { stage.Move(120, 50); stage.Press(); stage.Release(); }), "a- b+ bdown0 bup0");
    EXPECT_EQ(After([&] { stage.Release(thumb); }), "akeyup110");
}

TEST_F(FrInput, ModalAndPopupFrames) {
    HFrame modal = 0;
    stage.Do([&] {
        FrameSetFocus(a);
        modal = Make('m', FRAME_STYLE_MODAL, 300);
        FrameRegisterHotkey(a, EvtKeyA, FRAME_HOTKEY_FIRST);
    });
    EXPECT_EQ(Logged(), "afocus anofocus");
    EXPECT_EQ(After([&] { stage.Click(50, 50); stage.Key(EvtKeyA); }), "");
    EXPECT_EQ(After([&] { stage.Click(350, 50); }), "m+ mdown0 mup0");
    HFrame above = 0;
    stage.Do([&] { above = Make('n', FRAME_STYLE_MODAL, 400); });
    EXPECT_EQ(After([&] { stage.Do([&] { FrameDestroy(modal); }); }), "") << "the upper one still has the keyboard";
    EXPECT_EQ(After([&] { stage.Do([&] { FrameDestroy(above); }); }), "afocus");
    stage.Do([&] {
        HFrame popup = Make('p', FRAME_STYLE_POPUP, 300);
        Make('q', FRAME_STYLE_POPUP, 0, popup);
    });
    stage.Run();
    EXPECT_EQ(After([&] { stage.Click(310, 50); }), "q+ qdown0 qup0");
    EXPECT_EQ(After([&] { stage.Click(50, 50); }), "q- a+ adown0 aup0");    // closes q, then p is the popup
    EXPECT_EQ(After([&] { stage.Click(350, 50); }), "a- p+ pdown0 pup0");
    EXPECT_EQ(After([&] { stage.Key(EvtKeyEscape); }), "");
    EXPECT_EQ(After([&] { stage.Click(350, 50); }), "");
}

TEST_F(FrInput, DragsEndOnceAndDropWhereTheyAreWelcome) {
    auto begin = [&](u32 flags) {
        stage.Do([&, flags] {
            FrameSetMouseFlags(b, FRAME_MOUSE_DROP, 0);
            FrameDragBegin(a, EvtButtonLeft, flags, 1, "sword", 6);
        });
    };
    stage.Move(50, 50);
    stage.Press();
    After([] {});
    begin(0);
    EXPECT_EQ(After([&] { stage.Move(120, 50); stage.Release(); }), "btarget adragged0 bnotarget aup0out a- b+");
    s_accept = true;
    EXPECT_EQ(After([&] { stage.Move(50, 50); stage.Press(); }), "b- a+ adown0");
    begin(0);
    EXPECT_EQ(After([&] { stage.Move(120, 50); stage.Release(); }),
              "btarget bdrop:sword adragged1 bnotarget aup0out a- b+");
    begin(FRAME_DRAG_STICKY);
    EXPECT_EQ(After([&] { stage.Move(121, 50); }), "b- a+ btarget");
    stage.Do([&] { FrameSetMouseFlags(c, FRAME_MOUSE_RIGHT, 0); });
    stage.Move(170, 50);
    EXPECT_EQ(After([&] { stage.Press(EvtButtonRight); stage.Release(EvtButtonRight); stage.Move(121, 50); }),
              "a- c+ cdown2 cup2 c- a+") << "its pointer comes back";
    EXPECT_EQ(After([&] { stage.Press(); }), "bdrop:sword adragged1 bnotarget a- b+");
    stage.Release();
    After([] {});

    // The end of a drag is told once, also to a source that begins another one or goes away.
    s_onDrag = [&](const FrameMsg& msg) {
        s_onDrag = nullptr;
        FrameDragBegin(msg.frame, EvtButtonLeft, 0, 1, "shield", 7);
    };
    begin(FRAME_DRAG_STICKY);
    stage.Do([] { FrameDragCancel(); });
    EXPECT_EQ(Logged(), "b- a+ btarget adragged0");
    stage.Do([&] { FrameDestroy(a); });
    EXPECT_EQ(Logged(), "bnotarget");
    EXPECT_EQ(After([&] { stage.Key(EvtKeyEscape); }), "b+");
}

TEST_F(FrInput, ADragMayBeginAndEndWithinOnePicture) {
    s_accept = s_isPulled = true;
    stage.Do([&] { FrameSetMouseFlags(b, FRAME_MOUSE_DROP, 0); });
    stage.Move(50, 50);
    After([] {});
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(120, 50); stage.Release(); }),
              "adown0 btarget bdrop:sword adragged1 bnotarget aup0out a- b+");
}

// Another window takes the keyboard, and with it the mouse.
TEST_F(FrInput, WhatIsHeldThenIsNeitherPressedNorDropped) {
    s_accept = true;
    stage.Do([&] { FrameSetMouseFlags(b, FRAME_MOUSE_DROP, 0); });
    stage.Move(50, 50);
    stage.Press();
    After([] {});
    stage.Do([&] { FrameDragBegin(a, EvtButtonLeft, 0, 1, "sword", 6); });
    EXPECT_EQ(After([&] { stage.Move(120, 50); }), "btarget");
    stage.Input(OsInputFocusOut);
    EXPECT_EQ(After([&] { stage.Input(OsInputCaptureLost); }), "a- bnotarget adragged0 aup0out");
    EXPECT_EQ(After([&] { stage.Move(50, 50); }), "a+");
    stage.Press();
    stage.Input(OsInputFocusOut);
    EXPECT_EQ(After([&] { stage.Input(OsInputCaptureLost); }), "adown0 a- aup0out");
}

TEST_F(FrInput, MouseLookTurnsInsteadOfPointing) {
    s_turns = true;
    stage.Move(50, 50);
    After([] {});
    const auto turn = [&] { stage.Input(OsInputMouseMove, 30, 0); };
    EXPECT_EQ(After([&] { stage.Press(); }), "adown0");
    EXPECT_EQ(After([&] { turn(); stage.Release(); }), "aturn30,0 aup0");
    // Where a picture takes long, the pointer moves on before the press is heard.
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(70, 50); stage.Move(75, 54); }), "adown0 aturn20,0 aturn5,4");
    EXPECT_EQ(After([&] { turn(); stage.Release(); stage.Move(50, 50); }), "aturn30,0 aup0") << "its pointer comes back";
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(70, 50); stage.Release(); stage.Move(90, 50); }),
              "adown0 aturn20,0 aup0");
    s_turns = false;
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(70, 50); stage.Release(); }), "adown0 aup0");
}

// A press on a name in the world, then the second button, which only the world takes.
TEST_F(FrInput, TheWorldTakesOverFromANameThatStandsBeforeIt) {
    stage.Do([&] {
        FrameSetMouseFlags(b, FRAME_MOUSE_RIGHT | FRAME_MOUSE_WORLD, 0);
        FrameSetMouseFlags(c, FRAME_MOUSE_WORLD, 0);
    });
    stage.Move(170, 50);
    EXPECT_EQ(After([&] { stage.Press(); }), "c+ cdown0");
    EXPECT_EQ(After([&] { stage.Press(EvtButtonRight); }), "c- b+ bdown2");
    EXPECT_EQ(After([&] { stage.Release(); stage.Release(EvtButtonRight); }), "bup0out bup2");
}

TEST_F(FrInput, AWindowKeepsTheWheelFromWhatItCovers) {
    stage.Do([&] {
        FrameSetMouseFlags(b, FRAME_MOUSE_WHEEL, 0);
        Make('w', FRAME_STYLE_WINDOW, 150);
    });
    stage.Move(120, 50);
    EXPECT_EQ(After([&] { stage.Wheel(120); }), "b+ bwheel");
    stage.Move(170, 50);
    EXPECT_EQ(After([&] { stage.Wheel(120); }), "b- w+");
}

TEST_F(FrInput, KeysGoToWhoeverHasTheBestClaim) {
    constexpr u32 F5 = EvtKeyF1 + 4, A = EvtKeyA, B = EvtKeyA + 1, command = 200;
    u32 map[EvtKeyCount];
    FrameGetKeyMap(EvtKeyCount, map);
    map[B] = command;
    stage.Do([&] {
        FrameSetKeyMap(EvtKeyCount, map);
        FrameSetFocus(a);
        FrameRegisterHotkey(b, F5, 0);
        FrameRegisterHotkey(b, A, 0);
        FrameRegisterHotkey(b, A + 2, FRAME_HOTKEY_FIRST);
        FrameRegisterHotkey(c, A + 2, FRAME_HOTKEY_FIRST);                  // c is drawn above b
        FrameRegisterHotkey(b, A + 3, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_CONTROL);
        FrameRegisterHotkey(c, command, FRAME_HOTKEY_FIRST);
    });
    Logged();
    auto press = [&](u32 key) { return After([&] { stage.Key(key); }); };
    EXPECT_EQ(press(F5), "bkey36 bkeyup36");
    EXPECT_EQ(press(A), "akey65 akeyup65");
    EXPECT_EQ(press(A + 2), "ckey67 ckeyup67");
    EXPECT_EQ(press(A + 3), "akey68 akeyup68");
    stage.KeyDown(EvtKeyControl);
    After([] {});
    EXPECT_EQ(press(A + 3), "bkey68 bkeyup68");
    stage.KeyUp(EvtKeyControl);
    After([] {});
    EXPECT_EQ(press(B), "ckey200 ckeyup200");
    stage.Do([&] { FrameSetFocus(0); });
    EXPECT_EQ(Logged(), "anofocus");
    EXPECT_EQ(press(A), "bkey65 bkeyup65");
    EXPECT_EQ(press(A + 9), "");
}

TEST_F(FrInput, AKeyEndsWhereItBegan) {
    stage.Do([&] { FrameSetFocus(a); });
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA); stage.KeyDown(EvtKeyA); stage.Type(u'x'); }), "afocus akey65 acharx");
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA, true); }), "akey65");     // a repeat
    stage.Do([&] { FrameSetFocus(b); });
    EXPECT_EQ(After([&] { stage.Type(u'x'); }), "anofocus bfocus");        // b never heard its key
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA, true); }), "");
    EXPECT_EQ(After([&] { stage.KeyUp(EvtKeyA); }), "akeyup65");
    stage.Do([&] { FrameCaptureKeys(c, 0); });
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA); stage.Type(u'y'); }), "bkey65 cchary");
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(b, false); }); }), "bnofocus");
    stage.Do([&] { EXPECT_FALSE(FrameSetFocus(b)); });                     // a hidden frame can't have it
    EXPECT_EQ(Logged(), "");
}

TEST_F(FrInput, TextIsShownWhileItIsComposed) {
    static FrameImeCompositionMsg s_heard;
    static std::u16string s_text;
    auto edit = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == FRAME_MSG_IME_COMPOSITION) {
            s_heard = a.Ref<FrameImeCompositionMsg>();
            s_text.assign(s_heard.text, s_heard.length);
        }
        return Ear(msg, a, b);
    };
    stage.Do([&] {
        HFrame frame = FrameCreate(0, 0, 'e', edit);
        FrameSetRect(frame, {300, 0}, {100, 20});
        FrameSetFocus(frame);
    });
    stage.Compose(u"\u306B\u307B", 1);
    stage.Input(OsInputImeChar, 0, 0, u'x');
    EXPECT_EQ(After([] {}), "efocus echarx");                              // without a key of its own
    EXPECT_EQ(s_text, u"\u306B\u307B");
    EXPECT_EQ(s_heard.words[0], 1u);
    EXPECT_EQ(s_heard.second, nullptr);
}

// A tooltip stands where its owner says, follows its changes, and closes when the mouse leaves.
TEST_F(FrInput, TooltipsStandBesideTheirOwners) {
    auto tip = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == FRAME_MSG_MEASURE)
            *a.Ref<FrameMeasureMsg>().size = {30, 10};
        if (msg.message == FRAME_MSG_CREATE)
            s_log += static_cast<const char*>(a.Ref<FrameArg>().Ptr());
        return FrameDrawPartProc(msg, a, b);
    };
    struct { u32 owner, tip; Vec2 offset; const char* drawn; } cases[] = {  // the owner lies from 200, 100 to 300, 200
        {FRAME_TIP_RIGHT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, {0, 0}, "300 200 330 210 "},
        {FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_RIGHT | FRAME_TIP_BOTTOM, {0, 0}, "170 200 200 210 "},
        {FRAME_TIP_BOTTOM, FRAME_TIP_TOP, {5, -5}, "240 85 270 95 "},
        {0, 0, {0, 0}, "235 145 265 155 "},
    };
    stage.Do([&] {
        FrameSetRect(a, {200, 100}, {100, 100});
        EXPECT_FALSE(FrameHasTooltip(a));
        FrameSetTooltip(a, 0, tip, "one", 4);
    });
    stage.Run();
    stage.Move(250, 150);
    stage.Run();
    EXPECT_EQ(Logged(), "one a+");
    for (const auto& c : cases) {
        stage.Do([&] { FrameSetTooltipPlacement(a, c.owner, c.tip, c.offset); });
        stage.Run();
        EXPECT_TRUE(IsDrawn(c.drawn)) << c.drawn << "in\n" << GetDrawing();
    }
    Logged();
    stage.Do([&] { FrameSetTooltip(a, 0, tip, "two", 4); });
    EXPECT_EQ(Logged(), "two");
    stage.Input(OsInputMouseLeave);                 // the window itself
    stage.Run();
    EXPECT_FALSE(IsDrawn("#FF000000"));
}

// The image under the pointer: a frame's own, else slot 0; over nothing the slot that was chosen for borders.
TEST_F(FrInput, PointersBelongToFrames) {
    auto shown = [&](const std::function<void()>& what) {
        stage.Do(what);
        stage.Run();
        for (const std::string& line : GetDrawnLines())
            if (line.starts_with("cursor"))
                return line.substr(7);
        return std::string();
    };
    EXPECT_EQ(shown([] { FrameSetCursorImage(0, u"arrow", {1, 2}); }), "arrow");
    shown([&] { FrameSetCursorImage(1, u"hand", {3, 4}); });
    EXPECT_EQ(shown([&] { FrameSetCursor(a, 1); }), "");
    stage.Move(50, 50);
    EXPECT_EQ(shown([] {}), "hand");
    EXPECT_EQ(shown([&] { FrameSetCursorByName(b, u"hammer", {}); }), "");             // elsewhere
    EXPECT_EQ(shown([&] { FrameSetCursorName(a, u"sword"); }), "sword");
    // While a picture is being downloaded, the normal pointer stands in.
    g_stageMissingTexture = "glove";
    EXPECT_EQ(shown([&] { FrameSetCursorName(a, u"glove"); }), "arrow");
    EXPECT_EQ(shown([] {}), "");
    EXPECT_EQ(shown([] { FrameShowCursor(false); }), "none");
    EXPECT_EQ(shown([] { FrameShowCursor(true); }), "arrow");
    g_stageMissingTexture = {};
    EXPECT_EQ(shown([] {}), "glove");
    EXPECT_EQ(shown([&] { FrameClearCursor(a); }), "arrow");
    EXPECT_EQ(shown([] { FrameShowCursor(false); FrameShowCursor(false); }), "none");
    EXPECT_EQ(shown([] { FrameShowCursor(true); }), "");
    EXPECT_EQ(shown([] { FrameShowCursor(true); }), "arrow");

    // A frame on the pointer lets it see through.
    stage.Do([] { FrameAttachToCursor(0, FrameDrawPartProc, {}, {20, 20}, {10, 10}); });
    Logged();
    stage.Move(120, 50);
    stage.Run();
    EXPECT_EQ(Logged(), "a- b+");
    EXPECT_TRUE(IsDrawn("110 41 130 61 #FF000000"));
}

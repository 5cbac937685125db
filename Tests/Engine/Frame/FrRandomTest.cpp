#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Frame/FrTip.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Seed.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <random>

// Frames that do anything to each other, at any moment, also while they hear of something else. The address sanitizer
// tells when a dead one is still used.

namespace {

struct Chaos {
    std::mt19937 random;
    std::vector<HFrame> frames;
    std::vector<bool> ready;                // by frame: created, and not yet destroyed
    u32 depth = 0;                          // of handlers that act within handlers
    u32 messages = 0;
    u32 instances = 0;                      // created and not yet destroyed

    u32 Below(u32 limit) { return u32(random() % limit); }
    bool Chance(u32 in) { return Below(in) == 0; }
    f32 Fraction() { return f32(Below(101)) / 100; }
    Vec2 Place() { return {f32(Below(200)) - 60, f32(Below(200)) - 60}; }
    HFrame Any() {
        while (!frames.empty()) {
            HFrame& frame = frames[Below(u32(frames.size()))];
            if (ready[frame] && FrameIsValid(frame))
                return frame;
            frame = frames.back();
            frames.pop_back();
        }
        return 0;
    }
    void Create();
    void Act();
};
Chaos* s_chaos;

constexpr u32 MSG_NOISE = FRAME_MSG_USER + 1;

intptr_t ChaosProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    Chaos& chaos = *s_chaos;
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: a.Ref<FrameProcQuery>().baseProc = FrameDrawPartProc; return 0;
    case FRAME_MSG_PROC_FIRST_USE:
    case FRAME_MSG_PROC_RELEASE: return 0;
    case FRAME_MSG_CREATE: ++chaos.instances; break;
    case FRAME_MSG_DESTROY:
        --chaos.instances;
        if (msg.frame < chaos.ready.size())
            chaos.ready[msg.frame] = false;         // its number may soon be another's
        break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {40, 20}; break;
    case FRAME_MSG_DRAG_OVER: *a.Ref<FrameDragMsg>().accept = chaos.Chance(2); break;
    case FRAME_MSG_QUERY_CLOSE: b.Ref<u32>() = chaos.Chance(4); break;
    case FRAME_MSG_HIT_FRAME:
        if (chaos.Chance(10))
            *a.Ref<FrameHitTestMsg>().result = s32(chaos.Below(13));
        break;
    case FRAME_MSG_CONTENT_BUILT:
        if (a.Ref<FrameContentMsg>().layers & 1u << FrameTextLayer)
            FrameAddTextRecord(msg.frame, u"Abc", 3, {0, 0, 60, 20}, 0, 0);
        break;
    }
    ++chaos.messages;
    if (chaos.depth < 4 && chaos.Chance(40)) {
        ++chaos.depth;
        chaos.Act();
        --chaos.depth;
    }
    // A frame that is gone by now is no longer the default procedure's business, but nothing may break.
    return FrameDefaultProc(msg, a, b);
}

void Chaos::Create() {
    constexpr u32 styles[] = {FRAME_STYLE_HIDDEN, FRAME_STYLE_DISABLED, FRAME_STYLE_FILL, FRAME_STYLE_VIEW,
                              FRAME_STYLE_SIZE_PARENT, FRAME_STYLE_SIZE_PARENTS, FRAME_STYLE_WINDOW};
    u32 style = Chance(4) ? styles[Below(std::size(styles))] : 0;
    if (Chance(500))
        style |= FRAME_STYLE_POPUP;
    if (Chance(1000))
        style |= FRAME_STYLE_MODAL;
    HFrame frame = FrameCreate(Chance(20) ? 0 : Any(), style, Below(10), ChaosProc);
    if (!FrameIsValid(frame))
        return;
    frames.push_back(frame);
    if (ready.size() <= frame)
        ready.resize(frame + 1);
    ready[frame] = true;
    if (Chance(2))
        FrameRegisterMessage(frame, Chance(2) ? u32(FRAME_MSG_TICK) : MSG_NOISE);
    if (FrameIsValid(frame))
        FrameSetRect(frame, Place(), {f32(Below(300)), f32(Below(200))});
}

void Chaos::Act() {
    HFrame frame = Any();
    if (!frame)
        return;
    switch (Below(37)) {
    case 0: FrameDestroy(frame); break;
    case 1: FrameClose(frame); break;
    case 2:
        if (Chance(10))
            FrameDestroyChildren(frame);
        break;
    case 3: case 4: case 5: case 6: Create(); break;
    case 7: FrameShow(frame, !Chance(4)); break;
    case 8: FrameEnable(frame, Chance(2)); break;
    case 9: FrameMoveTo(frame, Place()); break;
    case 10: FrameSetSize(frame, {f32(Below(300)), f32(Below(200))}); break;
    case 11: FrameSetFocus(frame); break;
    case 12: FrameActivate(frame); break;
    case 13: FrameInvalidate(frame); break;
    case 14: FrameUpdateSize(frame); break;
    case 15: FrameInvalidateLayout(frame); break;
    case 16: FrameSetAlpha(frame, Fraction()); break;
    case 17: FrameAnimateAlpha(frame, Below(8), Fraction(), Fraction(), Fraction()); break;
    case 18: FrameSetPriority(frame, s32(Below(5)) - 2); break;
    case 19: FrameSetTimer(frame, Below(4), Fraction()); break;
    case 20: FrameKillTimer(frame, Below(4)); break;
    case 21: FrameDragBegin(frame, Below(3), Below(2), 1, "payload", Below(2) * 8); break;
    case 22: FrameDragCancel(); break;
    case 23: FrameSetMouseFlags(frame, Below(64), Below(64)); break;
    case 24: FrameRegisterHotkey(frame, EvtKeyA + Below(4), Below(64)); break;
    case 25: FrameUnregisterHotkeys(frame); break;
    case 26: FrameCaptureKeys(frame, Below(2)); break;
    case 27: FrameSetTooltip(frame, 0, ChaosProc, "tip", Below(2) * 4); break;
    case 28: FrameClearTooltip(frame); break;
    case 29: FrameSetCursor(frame, Below(6)); break;
    case 30:
        if (depth < 2)
            FrameBroadcastMessage(MSG_NOISE);
        break;
    case 31: FrameUnregisterMessage(frame, MSG_NOISE); break;
    case 32: FrameTextSetKeyed(frame, u"text", Below(3)); break;
    case 33: FrameSetTitle(frame, u"title"); break;
    case 34: FrameSetContentOffset(frame, {f32(Below(20)), f32(Below(20))}); break;
    case 35:
        if (u32 index = FrameAddProc(frame, FrameDefaultProc); FrameIsValid(frame) && Chance(2))
            FramePopProc(frame, index);
        break;
    case 36:
        if (HFrame parent = FrameGetParent(frame); FrameIsValid(parent))
            if (HFrame sibling = FrameGetRelative(parent, Below(2) ? u32(FRAME_FIRST) : FRAME_LAST); sibling != frame)
                FrameSetSiblingPosition(frame, Below(2), sibling);
        break;
    }
}

// Acts when an event says so, and writes down the state of each drawn frame.
struct Director {
    std::vector<size_t> states;
    u32 mismatches = 0;
};
Director* s_director;

size_t StateOfAll() {
    std::string state;
    for (const std::string& line : GetDrawnLines())
        if (!line.starts_with("cursor"))    // a replay shows none
            state += line;
    for (HFrame frame : s_chaos->frames)
        if (FrameIsValid(frame)) {
            FrameGeometry at = FrameGetGeometry(frame);
            const f32 numbers[] = {f32(frame), at.position.x, at.position.y, at.size.width, at.size.height,
                                   FrameGetAlpha(frame), f32(FrameIsVisible(frame) + 2 * FrameIsEnabledInTree(frame))};
            state.append(reinterpret_cast<const char*>(numbers), sizeof numbers);
        }
    state += std::to_string(FrameGetFocus()) + " " + std::to_string(FrameGetMouseOver());
    return std::hash<std::string>()(state);
}

intptr_t DirectorProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATED:
        for (u32 message : {FRAME_MSG_APP_EVENT, FRAME_MSG_PRE_DRAW, FRAME_MSG_DRAW_END})
            FrameRegisterMessage(msg.frame, message);
        break;
    case FRAME_MSG_APP_EVENT:
        for (u32 i = 0; i < a.Ref<FrameAppEventMsg>().code; ++i)
            s_chaos->Act();
        break;
    case FRAME_MSG_PRE_DRAW: a.Ref<FramePreDrawMsg>().check->a = u32(StateOfAll()); break;
    case FRAME_MSG_DRAW_END: s_director->states.push_back(StateOfAll()); break;
    }
    return FrameDefaultProc(msg, a, b);
}

struct Played {
    std::vector<size_t> states;
    u32 mismatches;
};

// One session: live with random input and recorded, or a replay of that.
Played Play(u32 seed, const char16_t* record, const char16_t* replay) {
    Chaos chaos{std::mt19937(seed)};
    Director director;
    s_chaos = &chaos;
    s_director = &director;
    EvtContext* context = nullptr;
    auto start = [&] {
        context = EvtGetContext();
        EvtSetHandler(EvtTypeReplayMismatch, [](const EvtDispatchInfo&, const void*) { ++s_director->mismatches; }, 0);
        FrameCreate(0, 0, 1000, DirectorProc);
        chaos.depth = 100;
        while (chaos.frames.size() < 200)
            chaos.Create();
        chaos.depth = 0;
    };
    Stage stage({.record = record, .replay = replay, .start = start});
    std::mt19937 hands(seed + 1);
    for (u32 step = 0; !replay && step < 300; ++step) {
        stage.Move(f32(hands() % 500), f32(hands() % 500));
        if (step % 3 == 0)
            stage.Press(step / 3 % 3);
        if (step % 3 == 1)
            stage.Release(step / 3 % 3);
        stage.Key(EvtKeyA + hands() % 4);
        if (step % 100 == 50)
            stage.Resize(1000 + step, 800);
        EvtPost(context, 0, hands() % 8, nullptr, 0);
        stage.Run(hands() % 40);
    }
    while (replay && stage.Run())
        ;
    stage.End();
    return {director.states, director.mismatches};
}

}  // namespace

TEST(FrRandom, AReplayGoesTheSameWay) {
    const TestFolder folder;
    const std::u16string file = folder.Path(u"session");
    u32 seed = TestSeed();
    fflush(stdout);
    Played live = Play(seed, file.c_str(), nullptr);
    Played again = Play(seed, nullptr, file.c_str());
    EXPECT_GT(live.states.size(), 200u);
    EXPECT_EQ(again.states, live.states);
    EXPECT_EQ(again.mismatches, 0u);

    // Another program than the one that was recorded is noticed.
    EXPECT_GT(Play(seed + 1, nullptr, file.c_str()).mismatches, 0u);
}

TEST(FrRandom, NoDeadFrameIsEverUsed) {
    constexpr u32 count = 10'000;
    u32 seed = TestSeed();
    fflush(stdout);
    Chaos chaos{std::mt19937(seed)};
    s_chaos = &chaos;
    RecordDrawing(false);
    {
        Stage stage;
        stage.Do([&] {
            chaos.depth = 100;              // nothing of its own yet
            while (chaos.frames.size() < count)
                chaos.Create();
            chaos.depth = 0;
        });
        for (u32 step = 0; step < 300; ++step) {
            f32 x = f32(chaos.Below(1280)), y = f32(chaos.Below(1024));
            u32 button = chaos.Below(3), key = EvtKeyA + chaos.Below(4);
            switch (chaos.Below(8)) {
            case 0: stage.Press(button); break;
            case 1: stage.Release(button); break;
            case 2: stage.KeyDown(key); break;
            case 3: stage.KeyUp(key); break;
            case 4: stage.Type(u'a'); break;
            case 5: stage.Wheel(120); break;
            case 6:
                if (chaos.Chance(10))
                    stage.Resize(800 + chaos.Below(800), 600 + chaos.Below(600));
                break;
            default: stage.Move(x, y);
            }
            stage.Do([&] {
                for (u32 i = 0; i < 20; ++i)
                    chaos.Act();
                while (chaos.frames.size() < count / 2)
                    chaos.Create();
            });
            ASSERT_TRUE(stage.Run());
        }
        EXPECT_GT(chaos.messages, count);
        chaos.depth = 100;
        stage.End();
    }
    EXPECT_EQ(chaos.instances, 0u);
    EXPECT_EQ(LiveGraphics(), 0u);
    RecordDrawing(true);
}

#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Frame/FrTip.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Seed.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <random>

// Frames that call random functions on each other at any time, even while they handle messages. The address sanitizer
// detects accesses to destroyed frames.

namespace {

struct Chaos {
    std::mt19937 random;
    std::vector<HFrame> frames;
    std::vector<bool> ready;                // by frame: created, and not yet destroyed
    u32 depth = 0;                          // of nested actions
    u32 messages = 0;
    u32 instances = 0;                      // number of procedures that were created and not yet destroyed

    u32 Pick(u32 limit) { return u32(random() % limit); }       // a random number below the limit
    bool OneIn(u32 count) { return Pick(count) == 0; }          // true with this probability
    f32 PickFraction() { return f32(Pick(101)) / 100; }
    Vec2 PickPosition() { return {f32(Pick(200)) - 60, f32(Pick(200)) - 60}; }
    HFrame PickFrame() {
        while (!frames.empty()) {
            HFrame& frame = frames[Pick(u32(frames.size()))];
            if (ready[frame] && FrameIsValid(frame))
                return frame;
            frame = frames.back();
            frames.pop_back();
        }
        return 0;
    }
    void CreateRandomFrame();
    void DoRandomAction();
};
Chaos* s_chaos;

// The frames act only if they are less deeply nested than this.
constexpr u32 MAX_DEPTH = 4;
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
            chaos.ready[msg.frame] = false;         // a new frame may soon get the same number
        break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {40, 20}; break;
    case FRAME_MSG_DRAG_OVER: *a.Ref<FrameDragMsg>().accept = chaos.OneIn(2); break;
    case FRAME_MSG_QUERY_CLOSE: b.Ref<u32>() = chaos.OneIn(4); break;
    case FRAME_MSG_HIT_FRAME:
        if (chaos.OneIn(10))
            *a.Ref<FrameHitTestMsg>().result = s32(chaos.Pick(13));
        break;
    case FRAME_MSG_CONTENT_BUILT:
        if (a.Ref<FrameContentMsg>().layers & 1u << FrameTextLayer)
            FrameAddTextRecord(msg.frame, u"Abc", 3, {0, 0, 60, 20}, 0, 0);
        break;
    }
    ++chaos.messages;
    if (chaos.depth < MAX_DEPTH && chaos.OneIn(40)) {
        ++chaos.depth;
        chaos.DoRandomAction();
        --chaos.depth;
    }
    // The frame may have been destroyed by now. Then the default procedure must do nothing.
    return FrameDefaultProc(msg, a, b);
}

void Chaos::CreateRandomFrame() {
    constexpr u32 styles[] = {FRAME_STYLE_HIDDEN, FRAME_STYLE_DISABLED, FRAME_STYLE_FILL, FRAME_STYLE_VIEW,
                              FRAME_STYLE_RELAYOUT_PARENT, FRAME_STYLE_RESIZE_PARENT, FRAME_STYLE_WINDOW};
    u32 style = OneIn(4) ? styles[Pick(std::size(styles))] : 0;
    if (OneIn(500))
        style |= FRAME_STYLE_POPUP;
    if (OneIn(1000))
        style |= FRAME_STYLE_MODAL;
    HFrame frame = FrameCreate(OneIn(20) ? 0 : PickFrame(), style, Pick(10), ChaosProc);
    if (!FrameIsValid(frame))
        return;
    frames.push_back(frame);
    if (ready.size() <= frame)
        ready.resize(frame + 1);
    ready[frame] = true;
    if (OneIn(2))
        FrameRegisterMessage(frame, OneIn(2) ? u32(FRAME_MSG_TICK) : MSG_NOISE);
    if (FrameIsValid(frame))
        FrameSetRect(frame, PickPosition(), {f32(Pick(300)), f32(Pick(200))});
}

void Chaos::DoRandomAction() {
    HFrame frame = PickFrame();
    if (!frame)
        return;
    switch (Pick(37)) {
    case 0: FrameDestroy(frame); break;
    case 1: FrameClose(frame); break;
    case 2:
        if (OneIn(10))
            FrameDestroyChildren(frame);
        break;
    case 3: case 4: case 5: case 6: CreateRandomFrame(); break;
    case 7: FrameShow(frame, !OneIn(4)); break;
    case 8: FrameEnable(frame, OneIn(2)); break;
    case 9: FrameMoveTo(frame, PickPosition()); break;
    case 10: FrameSetSize(frame, {f32(Pick(300)), f32(Pick(200))}); break;
    case 11: FrameSetFocus(frame); break;
    case 12: FrameActivate(frame); break;
    case 13: FrameInvalidate(frame); break;
    case 14: FrameUpdateSize(frame); break;
    case 15: FrameInvalidateLayout(frame); break;
    case 16: FrameSetAlpha(frame, PickFraction()); break;
    case 17: FrameAnimateAlpha(frame, Pick(8), PickFraction(), PickFraction(), PickFraction()); break;
    case 18: FrameSetPriority(frame, s32(Pick(5)) - 2); break;
    case 19: FrameSetTimer(frame, Pick(4), PickFraction()); break;
    case 20: FrameKillTimer(frame, Pick(4)); break;
    case 21: FrameDragBegin(frame, Pick(3), Pick(2), 1, "payload", Pick(2) * 8); break;
    case 22: FrameDragCancel(); break;
    case 23: FrameSetMouseFlags(frame, Pick(64), Pick(64)); break;
    case 24: FrameRegisterHotkey(frame, EvtKeyA + Pick(4), Pick(64)); break;
    case 25: FrameUnregisterHotkeys(frame); break;
    case 26: FrameCaptureKeys(frame, Pick(2)); break;
    case 27: FrameSetTooltip(frame, 0, ChaosProc, "tip", Pick(2) * 4); break;
    case 28: FrameClearTooltip(frame); break;
    case 29: FrameSetCursor(frame, Pick(6)); break;
    case 30:
        if (depth < 2)
            FrameBroadcastMessage(MSG_NOISE);
        break;
    case 31: FrameUnregisterMessage(frame, MSG_NOISE); break;
    case 32: FrameTextSetKeyed(frame, u"text", Pick(3)); break;
    case 33: FrameSetTitle(frame, u"title"); break;
    case 34: FrameSetContentOffset(frame, {f32(Pick(20)), f32(Pick(20))}); break;
    case 35:
        if (u32 index = FrameAddProc(frame, FrameDefaultProc); FrameIsValid(frame) && OneIn(2))
            FramePopProc(frame, index);
        break;
    case 36:
        if (HFrame parent = FrameGetParent(frame); FrameIsValid(parent))
            if (HFrame sibling = FrameGetRelative(parent, Pick(2) ? u32(FRAME_FIRST) : FRAME_LAST); sibling != frame)
                FrameSetSiblingPosition(frame, Pick(2), sibling);
        break;
    }
}

// The director frame's recording: a hash of the state of all frames after each drawn frame, and the number of
// differences from the recording that is replayed.
struct Director {
    std::vector<size_t> stateHashes;
    u32 mismatches = 0;
};
Director* s_director;

size_t HashState() {
    std::string state;
    for (const std::string& line : GetDrawnLines())
        if (!line.starts_with("cursor"))    // a replay shows none
            state += line;
    for (HFrame frame : s_chaos->frames)
        if (FrameIsValid(frame)) {
            FrameGeometry geometry = FrameGetGeometry(frame);
            const f32 numbers[] = {f32(frame), geometry.position.x, geometry.position.y, geometry.size.width,
                                   geometry.size.height, FrameGetAlpha(frame),
                                   f32(FrameIsVisible(frame) + 2 * FrameIsEnabledInTree(frame))};
            state.append(reinterpret_cast<const char*>(numbers), sizeof numbers);
        }
    state += std::to_string(FrameGetFocus()) + " " + std::to_string(FrameGetMouseOver());
    return std::hash<std::string>()(state);
}

// Performs random actions when it gets a posted event, and records the state of all frames after each drawn frame.
intptr_t DirectorProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATED:
        for (u32 message : {FRAME_MSG_APP_EVENT, FRAME_MSG_PRE_DRAW, FRAME_MSG_DRAW_END})
            FrameRegisterMessage(msg.frame, message);
        break;
    case FRAME_MSG_APP_EVENT:
        for (u32 i = 0; i < a.Ref<FrameAppEventMsg>().code; ++i)
            s_chaos->DoRandomAction();
        break;
    case FRAME_MSG_PRE_DRAW: a.Ref<FramePreDrawMsg>().check->a = u32(HashState()); break;
    case FRAME_MSG_DRAW_END: s_director->stateHashes.push_back(HashState()); break;
    }
    return FrameDefaultProc(msg, a, b);
}

struct SessionResult {
    std::vector<size_t> stateHashes;
    u32 mismatches;
};

// Plays a session with random input and records it, or replays the recording.
SessionResult PlaySession(u32 seed, const char16_t* record, const char16_t* replay) {
    Chaos chaos{std::mt19937(seed)};
    Director director;
    s_chaos = &chaos;
    s_director = &director;
    EvtContext* context = nullptr;
    auto start = [&] {
        context = EvtGetContext();
        EvtSetHandler(EvtTypeReplayMismatch, [](const EvtDispatchInfo&, const void*) { ++s_director->mismatches; }, 0);
        FrameCreate(0, 0, 1000, DirectorProc);
        chaos.depth = MAX_DEPTH;            // no actions while the frames are created
        while (chaos.frames.size() < 200)
            chaos.CreateRandomFrame();
        chaos.depth = 0;
    };
    Stage stage({.record = record, .replay = replay, .start = start});
    std::mt19937 inputRandom(seed + 1);
    for (u32 step = 0; !replay && step < 300; ++step) {
        stage.Move(f32(inputRandom() % 500), f32(inputRandom() % 500));
        if (step % 3 == 0)
            stage.Press(step / 3 % 3);
        if (step % 3 == 1)
            stage.Release(step / 3 % 3);
        stage.Key(EvtKeyA + inputRandom() % 4);
        if (step % 100 == 50)
            stage.Resize(1000 + step, 800);
        EvtPost(context, 0, inputRandom() % 8, nullptr, 0);
        stage.Run(inputRandom() % 40);
    }
    while (replay && stage.Run())
        ;
    stage.End();
    return {director.stateHashes, director.mismatches};
}

}  // namespace

TEST(FrRandom, ReplayReproducesSession) {
    const TestFolder folder;
    const std::u16string file = folder.Path(u"session");
    u32 seed = TestSeed();
    fflush(stdout);
    SessionResult live = PlaySession(seed, file.c_str(), nullptr);
    SessionResult replayed = PlaySession(seed, nullptr, file.c_str());
    EXPECT_GT(live.stateHashes.size(), 200u);
    EXPECT_EQ(replayed.stateHashes, live.stateHashes);
    EXPECT_EQ(replayed.mismatches, 0u);

    // A replay that behaves differently from the recording is detected.
    EXPECT_GT(PlaySession(seed + 1, nullptr, file.c_str()).mismatches, 0u);
}

TEST(FrRandom, DestroyedFramesAreNotAccessed) {
    constexpr u32 count = 10'000;
    u32 seed = TestSeed();
    fflush(stdout);
    Chaos chaos{std::mt19937(seed)};
    s_chaos = &chaos;
    RecordDrawing(false);
    {
        Stage stage;
        stage.Do([&] {
            chaos.depth = MAX_DEPTH;        // no actions while the frames are created
            while (chaos.frames.size() < count)
                chaos.CreateRandomFrame();
            chaos.depth = 0;
        });
        for (u32 step = 0; step < 300; ++step) {
            f32 x = f32(chaos.Pick(1280)), y = f32(chaos.Pick(1024));
            u32 button = chaos.Pick(3), key = EvtKeyA + chaos.Pick(4);
            switch (chaos.Pick(8)) {
            case 0: stage.Press(button); break;
            case 1: stage.Release(button); break;
            case 2: stage.KeyDown(key); break;
            case 3: stage.KeyUp(key); break;
            case 4: stage.Type(u'a'); break;
            case 5: stage.Wheel(120); break;
            case 6:
                if (chaos.OneIn(10))
                    stage.Resize(800 + chaos.Pick(800), 600 + chaos.Pick(600));
                break;
            default: stage.Move(x, y);
            }
            stage.Do([&] {
                for (u32 i = 0; i < 20; ++i)
                    chaos.DoRandomAction();
                while (chaos.frames.size() < count / 2)
                    chaos.CreateRandomFrame();
            });
            ASSERT_TRUE(stage.Run());
        }
        EXPECT_GT(chaos.messages, count);
        chaos.depth = MAX_DEPTH;
        stage.End();
    }
    EXPECT_EQ(chaos.instances, 0u);
    EXPECT_EQ(CountLiveGraphics(), 0u);
    RecordDrawing(true);
}

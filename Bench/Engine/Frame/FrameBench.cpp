/*
 * Builds a screen of 2,000 numbered slots, then times rounds that each apply one kind of change
 * and run the stage. Screen::Measure owns the loop, and the Frames benchmarks pass it a change
 * that receives a round number starting at 1. SlotProc writes a slot's number when its text layer
 * is built. FrameMessages and EventPosting use a bare Stage instead, and time message sending and
 * event posting.
 */
#include "Bench/Engine/Frame/BackEnd.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Tests/Stage/Stage.h"

#include <benchmark/benchmark.h>

#include <string>

// Measures the user interface: its frames and the real renderer, up to the packets for the back end. The back end is a
// stub that draws nothing.

namespace {

void DrawNumber(HFrame slot, const FrameRect& rect) {
    const std::string digits = std::to_string(FrameGetUserData(slot).U32());
    // Decimal digits are ASCII, so widening each char gives valid UTF-16.
    const std::u16string text(digits.begin(), digits.end());
    FrameAddTextRecord(slot, text.c_str(), u32(text.size()), rect, 0, 0);
}

// A plain rectangle with a number, like a slot of a window.
intptr_t SlotProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT) {
        const auto& content = a.Ref<FrameContentMsg>();
        // The shift binds tighter than the &, so this tests the text layer's bit. A build of other
        // layers adds no text.
        if (content.layers & 1u << FrameTextLayer)
            DrawNumber(msg.frame, content.client);
    }
    return FrameDrawPartProc(msg, a, b);
}

// 20 windows with 100 slots each.
struct Screen {
    Screen() {
        stage.Do([&] {
            for (u32 i = 0; i < 20; ++i) {
                HFrame window = FrameCreate(0, FRAME_STYLE_WINDOW, i, FrameDrawPartProc);
                // Window 7 goes to column 2, row 1, at (500, 250). The pitch of 250 leaves a gap
                // of 10 between windows.
                FrameSetRect(window, {f32(i % 5) * 250, f32(i / 5) * 250}, {240, 240});
                windows.push_back(window);
                for (u32 k = 0; k < 100; ++k) {
                    HFrame slot = FrameCreate(window, 0, k, SlotProc);
                    FrameSetRect(slot, {f32(k % 10) * 24, f32(k / 10) * 24}, {22, 22});
                    // The number is also the slot's index in `slots`: window 3, slot 25 gets 325.
                    FrameSetUserData(slot, i * 100 + k);
                    slots.push_back(slot);
                }
            }
        });
        // Build everything now, so that only the changes are measured.
        stage.Run();
        stage.Run();
    }
    void Measure(benchmark::State& state, const std::function<void(u32)>& change) {
        u32 round = 0;
        // Discards the bytes from building the screen, so that the counter covers the measured
        // rounds only.
        TakePacketBytes();
        for (auto _ : state) {
            stage.Do([&] { change(++round); });
            stage.Run();
        }
        state.counters["packets KB"] = f64(TakePacketBytes()) / 1024 / f64(state.iterations());
    }

    Stage stage;
    std::vector<HFrame> windows, slots;
};

}  // namespace

static void FramesUnchanged(benchmark::State& state) {
    // The baseline: what a round costs when nothing has changed.
    Screen().Measure(state, [](u32) {});
}
BENCHMARK(FramesUnchanged)->Unit(benchmark::kMicrosecond);

static void FramesOneChanged(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        // 7 and 2,000 have no common factor, so 2,000 rounds in a row touch each slot once. Round
        // 300 gives 2,100 % 2,000, slot 100.
        HFrame slot = screen.slots[round * 7 % screen.slots.size()];
        FrameSetUserData(slot, round);
        FrameSetWidth(slot, f32(20 + round % 2));
    });
}
BENCHMARK(FramesOneChanged)->Unit(benchmark::kMicrosecond);

static void FramesAllChanged(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        // The width starts at 22 and then flips between 21 and 20, so each round really changes
        // every slot.
        for (HFrame slot : screen.slots)
            FrameSetWidth(slot, f32(20 + round % 2));
    });
}
BENCHMARK(FramesAllChanged)->Unit(benchmark::kMicrosecond);

static void FramesMoved(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        for (u32 i = 0; i < screen.windows.size(); ++i)
            FrameMoveTo(screen.windows[i], {f32(i % 5) * 250 + f32(round % 2), f32(i / 5) * 250});
    });
}
BENCHMARK(FramesMoved)->Unit(benchmark::kMicrosecond);

// A fight with all windows open: 60 numbers and the widths of 20 slots change, the pointer moves over the slots, and a
// window fades in.
static void FramesInAFight(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        for (u32 i = 0; i < 60; ++i) {
            // The largest index is 59 * 33 = 1,947, so the 60 slots are all different.
            HFrame slot = screen.slots[i * 33 % screen.slots.size()];
            FrameSetUserData(slot, round + i);
            FrameInvalidateLayers(slot, 1u << FrameTextLayer);
        }
        // Takes slot 50 of each window, with widths that cycle from 10 to 21.
        for (u32 i = 0; i < 20; ++i)
            FrameSetWidth(screen.slots[i * 100 + 50], f32(10 + (round + i) % 12));
        // Rises from 0.5 to 0.99 in 50 rounds, then starts again.
        FrameSetAlpha(screen.windows[3], f32(round % 50 + 50) / 100);
        screen.stage.Move(f32(round * 13 % 1200), f32(round * 7 % 1000));
    });
}
BENCHMARK(FramesInAFight)->Unit(benchmark::kMicrosecond);

static void FrameMessages(benchmark::State& state) {
    Stage stage;
    // Enter and Leave surround the whole loop, so the time has no Do call for each message.
    stage.Enter();
    constexpr u32 message = FRAME_MSG_USER + 1;
    HFrame frame = FrameCreate(0, 0, 0, SlotProc);
    FrameAddProc(frame, FrameDefaultProc);
    for (auto _ : state)
        benchmark::DoNotOptimize(FrameSendMessage(frame, message, 1, 2));
    state.SetItemsProcessed(state.iterations());
    stage.Leave();
}
BENCHMARK(FrameMessages);

static void EventPosting(benchmark::State& state) {
    Stage stage({.frames = false, .start = [] {
        auto onPosted = [](const EvtDispatchInfo&, const void* data) { benchmark::DoNotOptimize(data); };
        EvtSetHandler(EvtTypePosted, onPosted, 0);
    }});
    EvtContext* context = nullptr;
    // The posts below are made outside Do, so the context is fetched once inside it and passed
    // along.
    stage.Do([&] { context = EvtGetContext(); });
    constexpr u32 eventCount = 1000;
    for (auto _ : state) {
        for (u32 i = 0; i < eventCount; ++i)
            EvtPost(context, 1, i, &i, sizeof i);
        stage.Run();
    }
    // Counts events, not rounds: each iteration posts 1,000 and then runs the stage.
    state.SetItemsProcessed(state.iterations() * eventCount);
}
BENCHMARK(EventPosting);

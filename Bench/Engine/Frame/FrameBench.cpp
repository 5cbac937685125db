#include "Bench/Engine/Frame/BackEnd.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Tests/Stage/Stage.h"

#include <benchmark/benchmark.h>

#include <string>

// What the interface costs on one core: the frames and the real renderer up to the packets that a back end would get.

namespace {

// A plain rectangle with a number in it, like a slot of a window.
intptr_t Slot(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && a.Ref<FrameContentMsg>().layers & 1u << FrameTextLayer) {
        const std::string digits = std::to_string(FrameGetUserData(msg.frame).U32());
        const std::u16string text(digits.begin(), digits.end());
        FrameAddTextRecord(msg.frame, text.c_str(), u32(text.size()), a.Ref<FrameContentMsg>().client, 0, 0);
    }
    return FrameDrawPartProc(msg, a, b);
}

// 20 windows of 100 slots each.
struct Screen {
    Screen() {
        stage.Do([&] {
            for (u32 w = 0; w < 20; ++w) {
                HFrame window = FrameCreate(0, FRAME_STYLE_WINDOW, w, FrameDrawPartProc);
                FrameSetRect(window, {f32(w % 5) * 250, f32(w / 5) * 250}, {240, 240});
                windows.push_back(window);
                for (u32 s = 0; s < 100; ++s) {
                    HFrame slot = FrameCreate(window, 0, s, Slot);
                    FrameSetRect(slot, {f32(s % 10) * 24, f32(s / 10) * 24}, {22, 22});
                    FrameSetUserData(slot, w * 100 + s);
                    slots.push_back(slot);
                }
            }
        });
        stage.Run();
        stage.Run();
    }
    void Measure(benchmark::State& state, const std::function<void(u32)>& change) {
        u32 round = 0;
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

static void FramesThatStayAsTheyAre(benchmark::State& state) {
    Screen().Measure(state, [](u32) {});
}
BENCHMARK(FramesThatStayAsTheyAre)->Unit(benchmark::kMicrosecond);

static void FramesAfterOneChange(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        HFrame slot = screen.slots[round * 7 % screen.slots.size()];
        FrameSetUserData(slot, round);
        FrameSetWidth(slot, f32(20 + round % 2));
    });
}
BENCHMARK(FramesAfterOneChange)->Unit(benchmark::kMicrosecond);

static void FramesAfterAChangeToAll(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        for (HFrame slot : screen.slots)
            FrameSetWidth(slot, f32(20 + round % 2));
    });
}
BENCHMARK(FramesAfterAChangeToAll)->Unit(benchmark::kMicrosecond);

static void FramesThatMoveWithTheirWindows(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        for (u32 w = 0; w < screen.windows.size(); ++w)
            FrameMoveTo(screen.windows[w], {f32(w % 5) * 250 + f32(round % 2), f32(w / 5) * 250});
    });
}
BENCHMARK(FramesThatMoveWithTheirWindows)->Unit(benchmark::kMicrosecond);

// A fight with every window open: 60 numbers count, 20 bars shrink, the pointer crosses the slots, a window fades.
static void BusiestScreen(benchmark::State& state) {
    Screen screen;
    screen.Measure(state, [&](u32 round) {
        for (u32 i = 0; i < 60; ++i) {
            HFrame slot = screen.slots[i * 33 % screen.slots.size()];
            FrameSetUserData(slot, round + i);
            FrameInvalidateLayers(slot, 1u << FrameTextLayer);
        }
        for (u32 i = 0; i < 20; ++i)
            FrameSetWidth(screen.slots[i * 100 + 50], f32(10 + (round + i) % 12));
        FrameSetAlpha(screen.windows[3], f32(round % 50 + 50) / 100);
        screen.stage.Move(f32(round * 13 % 1200), f32(round * 7 % 1000));
    });
}
BENCHMARK(BusiestScreen)->Unit(benchmark::kMicrosecond);

static void MessagesToAFrame(benchmark::State& state) {
    Stage stage;
    stage.Enter();
    constexpr u32 message = FRAME_MSG_USER + 1;
    HFrame frame = FrameCreate(0, 0, 0, Slot);
    FrameAddProc(frame, FrameDefaultProc);
    for (auto _ : state)
        benchmark::DoNotOptimize(FrameSendMessage(frame, message, 1, 2));
    state.SetItemsProcessed(state.iterations());
    stage.Leave();
}
BENCHMARK(MessagesToAFrame);

static void EventsPostedAndDispatched(benchmark::State& state) {
    Stage stage({.frames = false, .start = [] {
        auto take = [](const EvtDispatchInfo&, const void* data) { benchmark::DoNotOptimize(data); };
        EvtSetHandler(EvtTypePosted, take, 0);
    }});
    EvtContext* context = nullptr;
    stage.Do([&] { context = EvtGetContext(); });
    constexpr u32 burst = 1000;
    for (auto _ : state) {
        for (u32 i = 0; i < burst; ++i)
            EvtPost(context, 1, i, &i, sizeof i);
        stage.Run();
    }
    state.SetItemsProcessed(state.iterations() * burst);
}
BENCHMARK(EventsPostedAndDispatched);

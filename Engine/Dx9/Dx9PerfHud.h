#pragma once
#include "Engine/Graphics/DdiPackets.h"

#include <memory>
#include <vector>

struct DdiDeviceContext;

// Draws one of the renderer's performance graphs over the frame. Tab selects the next graph. Alt with a digit or letter
// switches one of the graph's toggles.
struct DdiPerfGraph;
struct DdiPerfHud {
    bool isEnabled = true;
    u32  currentGraphId = 0;                      // 0 if none
    std::vector<std::unique_ptr<DdiPerfGraph>> graphs;        // by id

    DdiPerfHud();
    ~DdiPerfHud();
};

std::unique_ptr<DdiPerfHud> Dx9PerfHudCreate();
void Dx9PerfHudSample(DdiDeviceContext& context, const DdiPerfSample& packet);
void Dx9PerfHudDraw(DdiDeviceContext& context);
void Dx9PerfHudSelect(DdiPerfHud& hud, bool isBackward);
void Dx9PerfHudKey(DdiPerfHud& hud, u32 character);
void Dx9PerfHudRelease(DdiPerfHud& hud, u32 graphId);

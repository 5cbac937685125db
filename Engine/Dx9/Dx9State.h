#pragma once
#include "Engine/Dx9/Dx9Enum.h"

#include <vector>

struct DdiDeviceContext;

// Render, texture-stage and sampler states of the device. Materials only name the states that differ from the
// defaults; applying a set of states returns all others to theirs. Only what changes is sent.

inline constexpr u32 DX9_STAGES = 7;

// Bit n of the mask stands for state n; the values follow in the order of the bits.
struct Dx9StateSet {
    u64 mask = 0;
    std::vector<u32> values;

    void Add(u32 state, u32 value);               // or replace
};

struct Dx9StateCache {
    u64 mask = 0;
    u32 values[64] = {};
};

struct Dx9States {
    Dx9StateCache render;
    Dx9StateCache stages[DX9_STAGES], samplers[DX9_STAGES];
};

enum class Dx9StateKind { Render, Stage, Sampler };
// States without a default are not for materials.
bool Dx9StateHasDefault(Dx9StateKind kind, u32 state);

void Dx9ApplyRenderStates(DdiDeviceContext& context, const Dx9StateSet& states);
void Dx9ApplyStageStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states);
void Dx9ApplySamplerStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states);

// Blended, textured and coloured by the vertices: what is drawn outside of materials.
void Dx9SetFixedFunctionState(DdiDeviceContext& context);
// After the device was made or reset.
void Dx9ResetDeviceState(DdiDeviceContext& context);

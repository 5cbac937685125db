#pragma once
#include "Engine/Dx9/Dx9Enum.h"

#include <vector>

struct DdiDeviceContext;

// Render, texture-stage and sampler states of the device. A material only lists the states that differ from their
// defaults. Applying it resets all other states to their defaults. Only states that change are sent to the device.

inline constexpr u32 DX9_STAGE_COUNT = 7;

struct Dx9StateSet {
    u64 mask = 0;                                 // bit n: the set contains state n
    std::vector<u32> values;                      // in the order of the bits

    void Set(u32 state, u32 value);
    u32  Get(u32 state, u32 defaultValue) const;
};

struct Dx9StateCache {
    u64 mask = 0;                                 // bit n: state n differs from its default, or may do so
    u32 values[64] = {};
};

struct Dx9States {
    Dx9StateCache render;
    Dx9StateCache stages[DX9_STAGE_COUNT], samplers[DX9_STAGE_COUNT];
};

enum class Dx9StateType { Render, Stage, Sampler };
// Returns true if materials may contain this state.
bool Dx9StateHasDefault(Dx9StateType type, u32 state);

void Dx9ApplyRenderStates(DdiDeviceContext& context, const Dx9StateSet& states);
void Dx9ApplyStageStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states);
void Dx9ApplySamplerStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states);

// Sets the states for drawing without a material: alpha blending, one texture, and colours from the vertices.
void Dx9SetFixedFunctionState(DdiDeviceContext& context);
// Sends all default states. Call it after creating or resetting the device.
void Dx9ResetDeviceState(DdiDeviceContext& context);

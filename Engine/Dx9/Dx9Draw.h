#pragma once
#include "Engine/Dx9/Dx9Shader.h"
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrServices.h"

// Draws batches, which are lists of draw commands. Successive commands with the same material are drawn together, pass
// by pass.

// The flags of a draw command.
enum DxDrawFlags : u32 {
    DX_DRAW_DEPTH_EQUAL = 0x4,
    DX_DRAW_DEPTH_LESS_EQUAL = 0x40,              // in every pass
    DX_DRAW_NO_FOG = 0x100,
    DX_DRAW_NO_ANTIALIAS = 0x200,
    DX_DRAW_WRAP_LIGHT = 0x800,                   // light reaches around edges
    DX_DRAW_NO_DIRECTIONAL = 0x1000,              // no directional lights
    DX_DRAW_ONLY_ON_9 = 0x1800,                   // mask of the flags that Direct3D 8 ignores
    DX_DRAW_SORT_NEAREST = 0x20000,               // sort triangles back to front, by their nearest corner
    DX_DRAW_SORT_CENTRE = 0x40000,
    DX_DRAW_SORT_FARTHEST = 0x80000,
    DX_DRAW_SORT = 0xE0000,                       // mask of these three
};

// A light, in the form that shaders expect.
struct Dx9Light {
    bool isPoint = false;                         // else directional
    bool isAttenuated = true;                     // false: equally bright at any distance, only on Direct3D 8
    f32  vector[4] = {};                          // direction, or position and brightness at distance 1
    f32  diffuse[4] = {};                         // red, green, blue and a point light's range
    f32  ambient[3] = {};
};
inline constexpr u32 DX9_LIGHT_COUNT = 32;
void Dx9LightSet(DdiDeviceContext& context, const DdiLight& packet);

// The lights that affect a draw command.
struct Dx9DrawLights {
    u32 directionalCount = 0, pointCount = 0;
    const Dx9Light* directional[DX9_MAX_LIGHTS_PER_TYPE] = {};
    const Dx9Light* point[DX9_MAX_LIGHTS_PER_TYPE] = {};
    f32 ambient[4] = {};                          // the sum of all lights

    bool operator==(const Dx9DrawLights&) const = default;
};

// The device's current states that don't belong to a material (see Dx9States).
struct Dx9DrawState {
    u32 colorWrite = 15, textureFactor = 0xFFFFFFFF, fogColor = 0, depthBias = 0;
    u32 depthFunction = D3DCMP_LESSEQUAL;
    bool writesDepth = true, testsDepth = true, hasFog = false, hasAntialias = true;
    FvfWord format = 0;                           // of the vertices
    IDirect3DVertexShader9* vertexShader = nullptr;
    IDirect3DPixelShader9* pixelShader = nullptr;
};

u32 Dx9DrawBatch(DdiDeviceContext& context, const DdiBatch& packet);         // returns a DdiResult

#pragma once
#include "Engine/Dx9/Dx9Shader.h"
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrServices.h"

// Draws batches: runs of geometry of the same material, pass by pass.

// The flags of a draw command.
enum DxDrawFlags : u32 {
    DX_DRAW_DEPTH_EQUAL = 0x4,
    DX_DRAW_DEPTH_LESS_EQUAL = 0x40,              // in every pass
    DX_DRAW_NO_FOG = 0x100,
    DX_DRAW_NO_ANTIALIAS = 0x200,
    DX_DRAW_WRAP_LIGHT = 0x800,                   // light reaches around the edges
    DX_DRAW_NO_DIRECTIONAL = 0x1000,
    DX_DRAW_NOT_ON_8 = 0x1800,                    // Direct3D 8 doesn't know these two
    DX_DRAW_SORT_NEAREST = 0x20000,               // triangles are drawn farthest first, by this corner
    DX_DRAW_SORT_CENTRE = 0x40000,
    DX_DRAW_SORT_FARTHEST = 0x80000,
    DX_DRAW_SORT = 0xE0000,
};

// A light as the shaders take it.
struct Dx9Light {
    bool isPoint = false;
    bool isAttenuated = true;                     // Direct3D 8 alone has lamps that are as bright everywhere
    f32  vector[4] = {};                          // direction, or position and brightness at distance 1
    f32  diffuse[4] = {};                         // red, green, blue and a point light's range
    f32  ambient[3] = {};
};
inline constexpr u32 DX9_LIGHTS = 32;
void Dx9LightSet(DdiDeviceContext& context, const DdiLight& packet);

// Those that a draw takes.
struct Dx9Lights {
    u32 directionalCount = 0, pointCount = 0;
    const Dx9Light* directional[DX9_LIGHTS_OF_A_KIND] = {};
    const Dx9Light* point[DX9_LIGHTS_OF_A_KIND] = {};
    f32 ambient[4] = {};

    bool operator==(const Dx9Lights&) const = default;
};

// What the device was told last, outside of the states of materials.
struct Dx9DrawState {
    u32 colorWrite = 15, textureFactor = 0xFFFFFFFF, fogColor = 0, depthBias = 0;
    u32 depthFunction = D3DCMP_LESSEQUAL;
    bool writesDepth = true, testsDepth = true, hasFog = false, hasAntialias = true;
    FvfWord format = 0;
    IDirect3DVertexShader9* vertexShader = nullptr;
    IDirect3DPixelShader9* pixelShader = nullptr;
};

u32 Dx9DrawBatch(DdiDeviceContext& context, const DdiBatch& packet);         // DdiResult

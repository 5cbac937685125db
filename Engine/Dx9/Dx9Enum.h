#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrCaps.h"
#include "Host/Direct3D/Direct3D9.h"

// Direct3D itself and its adapters. The back end tests the flags of GrCaps.h and those below instead of what Direct3D
// tells.

// What a chip or its driver needs to be treated with.
enum Dx9Compat : u32 {
    DX9_COMPAT_CLIP_BY_PROJECTION = 0x1,
    DX9_COMPAT_KEEP_CURSOR = 0x2,
    DX9_COMPAT_16_BIT_TARGETS = 0x4,  // only with a back buffer of 16 bits
    DX9_COMPAT_NO_HAZE = 0x8,
    DX9_COMPAT_NO_ANISOTROPY = 0x10,
    DX9_COMPAT_SOFTWARE_VERTICES = 0x40,
    DX9_COMPAT_PLAIN_LOCKS = 0x100,
    DX9_COMPAT_NO_ANTIALIAS = 0x200,
    DX9_COMPAT_NO_BUMP = 0x400,
    DX9_COMPAT_NO_PIXEL_SHADERS = 0x800,
    DX9_COMPAT_NO_TARGETS = 0x1000,
    DX9_COMPAT_NO_RESET = 0x2000,     // the video memory needs no defragmenting
    DX9_COMPAT_DEPTH_16 = 0x4000,     // outside full screen
    DX9_COMPAT_NO_32_BIT_TEXTURES = 0x8000,
    DX9_COMPAT_NO_VERTEX_SHADERS = 0x10000,
    DX9_COMPAT_SKIN_ON_CPU = 0x20000,
    DX9_COMPAT_FULL_SCREEN_ONLY = 0x40000,
    DX9_COMPAT_ALWAYS_CLEAR = 0x80000,
    DX9_COMPAT_AVOID_DXT1 = 0x200000,
    DX9_COMPAT_OLD_DRIVER = 0x400000,
    DX9_COMPAT_TARGET_DEPTH = 0x800000,           // a texture as render target always gets a depth surface
    DX9_COMPAT_FORCE_VERTEX_SHADERS = 0x4000000,
    DX9_COMPAT_MEMORY_16 = 0x8000000, // MiB, instead of what the system says
    DX9_COMPAT_MEMORY_64 = 0x10000000,
};

struct Dx9Adapter {
    u32 ordinal;
    u32 caps;                         // DxCaps
    u32 compat;                       // Dx9Compat
    u32 deviceId, vendorId;
    u32 vertexConstants;              // registers, 0 without vertex shaders
    u32 vertexShaderVersion, pixelShaderVersion;  // as the first word of a shader
    u32 textureStages;
    const u8* antialiasQuality;       // by level; null: levels are numbers of samples
    u32 qualityA, qualityB;           // recommended to the player
    const char16_t* family;           // of the driver
    u32 videoMemory;                  // bytes
};

// Each driver (GrDriver) is loaded on first use. Whoever acquires it keeps it loaded.
bool Dx9BindAcquire(u32 driver);
void Dx9BindRelease(u32 driver);
IDirect3D9* Dx9BindGet(u32 driver);   // null: there is none

bool Dx9EnumGetAdapter(u32 driver, u32 index, Dx9Adapter& out);
u32  Dx9EnumQueryAdapter(u32 driver, const DdiQueryAdapter& packet);
u32  Dx9EnumQueryMode(u32 driver, const DdiQueryMode& packet);

// Compatibility, driver family and, for known chips, quality, by tables of chips and drivers. The system's version has
// its major number in the low byte.
void Dx9CompatInit(Dx9Adapter& adapter, const D3DADAPTER_IDENTIFIER9& identifier, u16 systemVersion);

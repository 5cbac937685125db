#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrCaps.h"
#include "Host/Direct3D/Direct3D9.h"

// Loads Direct3D and lists its adapters. The back end tests the flags in GrCaps.h and the ones below, never the
// capabilities that Direct3D reports.

// Workarounds for certain chips and drivers.
enum Dx9Compat : u32 {
    DX9_COMPAT_CLIP_BY_PROJECTION = 0x1,          // clip with the projection matrix instead of clip planes
    DX9_COMPAT_KEEP_CURSOR = 0x2,
    DX9_COMPAT_16_BIT_TARGETS = 0x4,              // 16-bit render targets only with a 16-bit back buffer
    DX9_COMPAT_NO_HAZE = 0x8,
    DX9_COMPAT_NO_ANISOTROPY = 0x10,
    DX9_COMPAT_SOFTWARE_VERTICES = 0x40,          // process vertices on the CPU
    DX9_COMPAT_PLAIN_LOCKS = 0x100,               // lock buffers without flags
    DX9_COMPAT_NO_ANTIALIAS = 0x200,
    DX9_COMPAT_NO_BUMP = 0x400,
    DX9_COMPAT_NO_PIXEL_SHADERS = 0x800,
    DX9_COMPAT_NO_TARGETS = 0x1000,               // no textures as render targets
    DX9_COMPAT_NO_RESET = 0x2000,                 // no resets to defragment the video memory: it isn't necessary
    DX9_COMPAT_DEPTH_16 = 0x4000,                 // only 16-bit depth buffers, except in full screen
    DX9_COMPAT_NO_32_BIT_TEXTURES = 0x8000,
    DX9_COMPAT_NO_VERTEX_SHADERS = 0x10000,
    DX9_COMPAT_SKIN_ON_CPU = 0x20000,
    DX9_COMPAT_FULL_SCREEN_ONLY = 0x40000,
    DX9_COMPAT_ALWAYS_CLEAR = 0x80000,            // clear the back buffer's colour even if not requested
    DX9_COMPAT_AVOID_DXT1 = 0x200000,
    DX9_COMPAT_OLD_DRIVER = 0x400000,             // the driver is outdated
    DX9_COMPAT_TARGET_DEPTH = 0x800000,           // textures as render targets always need a depth surface
    DX9_COMPAT_FORCE_VERTEX_SHADERS = 0x4000000,
    DX9_COMPAT_MEMORY_16 = 0x8000000,             // assume 16 MiB of video memory, whatever the system reports
    DX9_COMPAT_MEMORY_64 = 0x10000000,
};

struct Dx9Adapter {
    u32 ordinal;
    u32 caps;                                     // DxCaps
    u32 compat;                                   // Dx9Compat
    u32 deviceId, vendorId;
    u32 vertexConstants;                          // number of registers, 0 without vertex shaders
    u32 vertexShaderVersion, pixelShaderVersion;  // as in the first token of a shader
    u32 textureStages;
    const u8* antialiasQuality;                   // by GR_SETTING_ANTIALIAS; null: the setting selects a sample count
    u32 effectQuality, sceneQuality;              // recommended graphics quality, 0 to 2
    const char16_t* driverFamily;                 // the maker, such as "ati"
    u32 videoMemory;                              // bytes
};

// A driver (GrDriver) is loaded on first use, and unloaded when it has been released as often as it was acquired.
bool Dx9BindAcquire(u32 driver);
void Dx9BindRelease(u32 driver);
IDirect3D9* Dx9BindGet(u32 driver);               // returns null if the driver isn't available

bool Dx9EnumGetAdapter(u32 driver, u32 index, Dx9Adapter& out);
u32  Dx9EnumQueryAdapter(u32 driver, const DdiQueryAdapter& packet);
u32  Dx9EnumQueryMode(u32 driver, const DdiQueryMode& packet);

// Fills in the adapter's workarounds, driver family and ids. Also sets the recommended quality if the chip is known.
// The low byte of `systemVersion` is the major version of the operating system, the high byte the minor one.
void Dx9CompatInit(Dx9Adapter& adapter, const D3DADAPTER_IDENTIFIER9& identifier, u16 systemVersion);

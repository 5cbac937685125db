#pragma once
#include "Engine/Dx8/Dx8Device.h"
#include "Engine/Dx9/Dx9Buffer.h"
#include "Engine/Dx9/Dx9Draw.h"
#include "Engine/Dx9/Dx9Enum.h"
#include "Engine/Dx9/Dx9Fvf.h"
#include "Engine/Dx9/Dx9PerfHud.h"
#include "Engine/Dx9/Dx9Scene.h"
#include "Engine/Dx9/Dx9Shader.h"
#include "Engine/Dx9/Dx9State.h"
#include "Engine/Dx9/Dx9Tex.h"
#include "Engine/Dx9/Dx9Window.h"

// The back end: it runs the renderer's packets (Dx9Ddi.cpp) on Direct3D. Batches are drawn by Dx9Draw, which takes
// geometry from Dx9Buffer, passes from Dx9Shader, vertex shaders from Dx9ShaderCache and textures from Dx9Tex. All of
// it is made when something is first drawn, kept by the object's id, and goes when the renderer tells that the object
// has gone.
//
// DdiDeviceContext is its side of one of the renderer's devices. The Direct3D device is made by the first settings
// and lives until the end; new settings and a lost device only reset it. A device of Direct3D 8 answers to the same
// calls (Engine/Dx8).

// What changed since settings were applied last. The renderer sets these with a setting (GrDev.cpp).
enum Dx9Changes : u32 {
    DX9_CHANGE_FRAME_LIMIT = 0x10,
    DX9_CHANGE_GAMMA = 0x20,
    DX9_CHANGE_PROFILE = 0x80,
    DX9_CHANGE_PLACE = 0x400,
    DX9_CHANGE_SHADER_LEVEL = 0x1000,
    DX9_CHANGE_SIZE = 0x2000,
    DX9_CHANGE_ANISOTROPIC = 0x4000,
    DX9_CHANGE_DETAIL = 0x8000,
    DX9_CHANGE_TITLE = 0x10000,
    DX9_CHANGE_TRILINEAR = 0x20000,
    DX9_CHANGE_VIEWPORT = 0x40000,
    DX9_CHANGE_BORDERLESS = 0x80000,
    DX9_CHANGE_DESKTOP = 0x2005,
    DX9_CHANGE_DEVICE = 0x2B8D,                   // any of these needs another back buffer
};

struct DdiDeviceContext {
    DdiDeviceContext(u32 kind, u32 id) : driver(kind), deviceId(id) {}

    const u32  driver;                            // GrDriver
    const u32  deviceId;
    Dx9Adapter adapter = {};
    DxRef<IDirect3DDevice9> device;               // before all that is made with it

    bool lost = false;                            // nothing can be drawn until it is reset
    bool resetRequested = false;                  // the driver failed; the rest of the frame is left out
    bool inBatch = false;
    u32  frame = 1;                               // counts presents, never 0
    u32  profile;                                 // GrProfile, the one in force

    D3DDISPLAYMODE display = {};                  // as the device was made
    ImgSize   backBuffer;
    D3DFORMAT depthFormat = D3DFMT_D24S8;
    u32  multisample = 0;                         // samples, 0 for none
    bool softwareVertices = false;
    bool isTrilinear = false;
    u32  shaderLevel = 3;
    u32  boneCount = 0;                           // that a vertex shader has room for

    Dx9Window    window;
    Dx9Scene     scene;
    Dx9Textures  textures;
    Dx9Buffers   buffers;
    Dx9Declarations declarations;
    Dx9States    states;
    Dx9DrawState draw;
    Dx9Constants constants;
    Dx9ShaderCache shaderCache;
    std::vector<std::unique_ptr<Dx9Material>> materials;      // by id
    Dx9Light     lights[DX9_LIGHTS];
    std::unique_ptr<DdiPerfHud> perfHud;
};

// Null on Direct3D 9
IDirect3DDevice8* Dx9DevGetDevice8(const DdiDeviceContext& context);

// For results that only a mistake of this program can have.
void Dx9DevCheck(HRESULT result, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// Of the profile in force. What was never set reads as `otherwise`; a written setting isn't applied.
u32  Dx9DevGetSetting(const DdiDeviceContext& context, u32 setting, u32 otherwise = 0);
void Dx9DevWriteSetting(const DdiDeviceContext& context, u32 setting, u32 value);

u32  Dx9DevInit(DdiDeviceContext& context, u32 adapterIndex);         // DdiResult
void Dx9DevDestroy(DdiDeviceContext& context);
bool Dx9DevApplySettings(DdiDeviceContext& context, u32 changes);
bool Dx9DevIsApplying();                          // the window reports what the settings do to it
bool Dx9DevSetProfile(DdiDeviceContext& context, u32 profile);        // false when it was in force already
void Dx9DevResetPacket(DdiDeviceContext& context);
void Dx9DevClearCaps(DdiDeviceContext& context, u32 mask);
void Dx9DevGetDriverInfo(const DdiDeviceContext& context, const DdiDriverInfo& packet);

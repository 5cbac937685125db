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

// The renderer's back end. It receives packets from the renderer (Dx9Ddi.cpp) and executes them with Direct3D. Dx9Draw
// draws batches: it gets geometry from Dx9Buffer, passes from Dx9Shader, vertex shaders from Dx9ShaderCache, and
// textures from Dx9Tex. These create their copy of an object when it is first drawn, store it by the object's id, and
// release it when the renderer reports that the object was destroyed.
//
// DdiDeviceContext is the back end's part of one of the renderer's devices. The Direct3D device is created when
// settings are applied for the first time, and exists until the context is destroyed. New settings only reset it, and
// so does restoring a lost device. Devices of Direct3D 8 have the same interface (Engine/Dx8).

struct DdiDeviceContext {
    DdiDeviceContext(u32 driver, u32 id) : driver(driver), deviceId(id) {}

    const u32  driver;                            // GrDriver
    const u32  deviceId;
    Dx9Adapter adapter = {};
    DxRef<IDirect3DDevice9> device;               // must be declared before everything that is created with it

    bool isLost = false;                          // nothing can be drawn until the device is reset
    bool hasDriverFailed = false;                 // skip the remaining frame, then report the failure and quit
    bool isInBatch = false;
    u32  frame = 1;                               // number of the current frame, never 0
    u32  profile;                                 // the active GrProfile

    D3DDISPLAYMODE displayMode = {};              // when the device was last created or reset
    ImgSize   backBufferSize;
    D3DFORMAT depthFormat = D3DFMT_D24S8;
    u32  sampleCount = 0;                         // for antialiasing, 0 if off
    bool usesSoftwareVertices = false;
    bool isTrilinear = false;
    u32  shaderLevel = 3;
    u32  maxBones = 0;                            // that fit into a vertex shader's constants

    Dx9Window    window;
    Dx9Scene     scene;
    Dx9Textures  textures;
    Dx9Buffers   buffers;
    Dx9Declarations declarations;
    Dx9States    materialStates;
    Dx9DrawState drawState;
    Dx9Constants constants;
    Dx9ShaderCache shaderCache;
    std::vector<std::unique_ptr<Dx9Material>> materials;      // by id
    Dx9Light     lights[DX9_LIGHT_COUNT];
    std::unique_ptr<DdiPerfHud> perfHud;
};

// Returns null on Direct3D 9.
IDirect3DDevice8* Dx9DevGetDevice8(const DdiDeviceContext& context);

// Ends the program if a call has failed. For calls that can only fail because of a bug in this program.
void Dx9DevCheck(HRESULT result, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// Settings of the active profile. Writing one doesn't apply it.
u32  Dx9DevGetSetting(const DdiDeviceContext& context, u32 setting, u32 defaultValue = 0);
void Dx9DevWriteSetting(const DdiDeviceContext& context, u32 setting, u32 value);

u32  Dx9DevInit(DdiDeviceContext& context, u32 adapterIndex);         // returns a DdiResult
void Dx9DevDestroy(DdiDeviceContext& context);
bool Dx9DevApplySettings(DdiDeviceContext& context, u32 changes);
// Returns true while settings of any device are being applied. Messages from the window are then not the user's doing.
bool Dx9DevIsApplyingSettings();
bool Dx9DevSetProfile(DdiDeviceContext& context, u32 profile);        // returns false if it was already active
void Dx9DevResetPacket(DdiDeviceContext& context);
void Dx9DevClearCaps(DdiDeviceContext& context, u32 mask);
void Dx9DevGetDriverInfo(const DdiDeviceContext& context, const DdiDriverInfo& packet);

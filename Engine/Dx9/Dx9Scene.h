#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Engine/Graphics/GrServices.h"
#include "Host/Direct3D/Direct3D9.h"

#include <array>
#include <vector>

struct DdiDeviceContext;

// One frame: where it is drawn to, what lies over all of it, and its way to the screen.
struct Dx9Scene {
    bool isOpen = false;
    u32  target = 0xFFFFFFFF;                     // texture id, -1 the back buffer
    bool wantsDepth = true;
    bool hasTarget = true;                        // false: it could not be set
    bool isWithoutDepth = false;                  // nothing is hidden by depth
    f32  viewport[4] = {0, 0, 1, 1};              // left, bottom, right, top: fractions of the target
    std::vector<GrPlane> clipPlanes;

    bool hasFog = false, hasHaze = false;
    u32  fogColor = 0;
    f32  fogFloats[4] = {};                       // the colour
    f32  fog[4] = {};                             // start, end, 1 / (end - start), end / (end - start)
    static constexpr std::array<f32, 4> NO_HAZE = {0, 1e9f, 0, 1};          // leaves the fog alone
    std::array<f32, 4> haze = NO_HAZE;            // start, 1 / 2 (end - start), and the last two as above

    DxRef<IDirect3DSurface9> depth;               // the device's own
    DxRef<IDirect3DSurface9> largeDepth;          // for targets that are larger
    ImgSize largeDepthSize;
    DxRef<IDirect3DSurface9> readBack;            // a copy in system memory, of the back buffer's size

    u32  frameInterval = 0;                       // at least, in milliseconds
    u64  lastPresent = 0;                         // file time
};

u32  Dx9DevBeginScene(DdiDeviceContext& context);
void Dx9DevEndScene(DdiDeviceContext& context);
u32  Dx9DevApplyViewport(DdiDeviceContext& context);
u32  Dx9DevApplyRenderTarget(DdiDeviceContext& context);
// Copies a render target into system memory.
u32  Dx9DevReadTarget(DdiDeviceContext& context, IDirect3DSurface9* target, IDirect3DSurface9* memory);

// Each runs one packet.
u32  Dx9DevClear(DdiDeviceContext& context, const DdiClear& packet);
void Dx9DevSetClipPlanes(DdiDeviceContext& context, const DdiClipPlanes& packet);
u32  Dx9DevCopyBackBuffer(DdiDeviceContext& context, u32 textureId);
void Dx9DevSetFog(DdiDeviceContext& context, const DdiFog& packet);
void Dx9DevSetHaze(DdiDeviceContext& context, const DdiHaze& packet);
u32  Dx9DevSetPerfOverlay(DdiDeviceContext& context, bool on);
void Dx9DevPresent(DdiDeviceContext& context, bool skipPresent);
u32  Dx9DevReadBack(DdiDeviceContext& context, const DdiReadBack& packet);
u32  Dx9DevSetRenderTarget(DdiDeviceContext& context, u32 textureId, bool withDepth);
void Dx9DevSetViewport(DdiDeviceContext& context, const DdiViewport& packet);

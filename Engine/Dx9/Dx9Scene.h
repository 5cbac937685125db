#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrServices.h"
#include "Host/Direct3D/Direct3D9.h"

#include <array>
#include <vector>

struct DdiDeviceContext;

// The frame that is being drawn: its render target, fog and clip planes, and how it is presented.
struct Dx9Scene {
    bool isOpen = false;                          // between the device's BeginScene and EndScene
    u32  targetId = 0xFFFFFFFF;                   // texture id, -1 for the back buffer
    bool wantsDepth = true;
    bool isTargetSet = true;                      // false if setting the render target has failed
    bool ignoresDepth = false;                    // draw without depth tests
    f32  viewport[4] = {0, 0, 1, 1};              // left, bottom, right, top: fractions of the target
    std::vector<GrPlane> clipPlanes;

    bool hasFog = false, hasHaze = false;
    u32  fogColor = 0;
    f32  fogColorFloats[4] = {};                  // the same colour, for shaders
    f32  fogParams[4] = {};                       // start, end, 1 / (end - start), end / (end - start)
    static constexpr std::array<f32, 4> NO_HAZE = {0, 1e9f, 0, 1};
    std::array<f32, 4> hazeParams = NO_HAZE;      // start, 1 / (2 * (end - start)), and the same last two

    DxRef<IDirect3DSurface9> depthSurface;        // created together with the device
    DxRef<IDirect3DSurface9> largeDepthSurface;   // for render targets that are larger than the back buffer
    ImgSize largeDepthSize;
    DxRef<IDirect3DSurface9> readBackSurface;     // receives copies of the back buffer in system memory

    u32  minFrameMs = 0;                          // for the frame limit, 0 if there is none
    u64  lastPresentTime = 0;                     // file time
};

u32  Dx9DevBeginScene(DdiDeviceContext& context);
void Dx9DevEndScene(DdiDeviceContext& context);
u32  Dx9DevApplyViewport(DdiDeviceContext& context);
u32  Dx9DevApplyRenderTarget(DdiDeviceContext& context);
// Copies a render target to a surface in system memory.
u32  Dx9DevReadTarget(DdiDeviceContext& context, IDirect3DSurface9* target, IDirect3DSurface9* systemCopy);

// Each function executes one packet.
u32  Dx9DevClear(DdiDeviceContext& context, const DdiClear& packet);
void Dx9DevSetClipPlanes(DdiDeviceContext& context, const DdiClipPlanes& packet);
u32  Dx9DevCopyBackBuffer(DdiDeviceContext& context, u32 textureId);
void Dx9DevSetFog(DdiDeviceContext& context, const DdiFog& packet);
void Dx9DevSetHaze(DdiDeviceContext& context, const DdiHaze& packet);
u32  Dx9DevSetPerfOverlay(DdiDeviceContext& context, bool isEnabled);
void Dx9DevPresent(DdiDeviceContext& context, bool skipPresent);
u32  Dx9DevReadBack(DdiDeviceContext& context, const DdiReadBack& packet);
u32  Dx9DevSetRenderTarget(DdiDeviceContext& context, u32 textureId, bool withDepth);
void Dx9DevSetViewport(DdiDeviceContext& context, const DdiViewport& packet);

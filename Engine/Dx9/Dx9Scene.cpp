#include "Engine/Dx9/Dx9Dev.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/OsInput.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Math.h"
#include "Engine/Graphics/GrPerf.h"

#include <algorithm>

namespace {

constexpr u32 BACK_BUFFER_ID = 0xFFFFFFFF;        // as a render target
constexpr f32 MIN_FOG_DEPTH = 0.001f;
constexpr u64 FILE_TIME_PER_MS = 10000;

void DrawOverlay(DdiDeviceContext& context) {
    if (!context.perfHud || context.isLost)
        return;
    Dx9SetFixedFunctionState(context);
    Dx9PerfHudDraw(context);
    context.drawState.format = 0;                 // the overlay has set its own vertex format
}

DxRef<IDirect3DSurface9> GetBackBuffer(DdiDeviceContext& context) {
    DxRef<IDirect3DSurface9> surface;
    Dx9DevCheck(context.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, surface.Out()));
    return surface;
}

// Returns the memory that the front buffer, the back buffer and the depth surfaces use.
u32 GetSurfaceBytes(const DdiDeviceContext& context) {
    u32 pixelBytes = context.displayMode.Format == D3DFMT_X8R8G8B8 ? 4 : 2;
    u32 depthBytes = context.depthFormat == D3DFMT_D24S8 ? 4 : 2;
    u32 pixels = context.backBufferSize.width * context.backBufferSize.height;
    u32 largePixels = context.scene.largeDepthSize.width * context.scene.largeDepthSize.height;
    return pixels * (2 * pixelBytes + depthBytes) + largePixels * depthBytes;
}

void WaitForFrameLimit(Dx9Scene& scene) {
    if (!scene.minFrameMs)
        return;
    // If the clock was set back, this wraps around to a huge number, so the frame isn't delayed.
    u64 elapsedMs = (ExeTimeGetFileTime() - scene.lastPresentTime) / FILE_TIME_PER_MS;
    if (elapsedMs < scene.minFrameMs)
        ExeSleep(scene.minFrameMs - u32(elapsedMs));
    scene.lastPresentTime = ExeTimeGetFileTime();
}

// Replaces the large depth surface with one that also covers `target`. If there isn't enough video memory, returns
// DDI_NO_VIDEO_MEMORY, and there is no large depth surface any more.
u32 GrowLargeDepthSurface(DdiDeviceContext& context, const ImgSize& target) {
    Dx9Scene& scene = context.scene;
    const ImgSize size = {std::max(scene.largeDepthSize.width, target.width),
                          std::max(scene.largeDepthSize.height, target.height)};
    scene.largeDepthSurface.Reset();
    scene.largeDepthSize = {};
    context.device->EvictManagedResources();
    const HRESULT result =
        context.device->CreateDepthStencilSurface(size.width, size.height, context.depthFormat, D3DMULTISAMPLE_NONE, 0,
                                                  1, scene.largeDepthSurface.Out(), nullptr);
    if (result != D3DERR_OUTOFVIDEOMEMORY)
        Dx9DevCheck(result);
    if (scene.largeDepthSurface)
        scene.largeDepthSize = size;
    return result == D3DERR_OUTOFVIDEOMEMORY ? DDI_NO_VIDEO_MEMORY : DDI_OK;
}

// Returns a depth surface that is large enough for a render target: the device's, or another one that grows as
// necessary.
u32 GetDepthSurface(DdiDeviceContext& context, const ImgSize& target, IDirect3DSurface9*& surface) {
    Dx9Scene& scene = context.scene;
    surface = scene.depthSurface.Get();
    // If the device's depth surface is antialiased, it can't be used with a texture.
    if (target.width <= context.backBufferSize.width && target.height <= context.backBufferSize.height &&
        !context.sampleCount)
        return DDI_OK;
    u32 result = DDI_OK;
    if (scene.largeDepthSize.width < target.width || scene.largeDepthSize.height < target.height)
        result = GrowLargeDepthSurface(context, target);
    surface = scene.largeDepthSurface.Get();
    return result;
}

}  // namespace

u32 Dx9DevBeginScene(DdiDeviceContext& context) {
    // Try to restore the device.
    if (context.isLost)
        Dx9DevApplySettings(context, DDI_CHANGE_PROFILE);
    if (context.isLost || (!context.scene.isOpen && FAILED(context.device->BeginScene())))
        return DDI_DEVICE_LOST;
    context.scene.isOpen = true;
    // Fail if the render target couldn't be set, rather than draw to another one.
    return context.scene.isTargetSet ? DDI_OK : DDI_NO_VIDEO_MEMORY;
}

void Dx9DevEndScene(DdiDeviceContext& context) {
    if (context.scene.isOpen)
        context.device->EndScene();
    context.scene.isOpen = false;
}

u32 Dx9DevApplyViewport(DdiDeviceContext& context) {
    const Dx9Scene& scene = context.scene;
    ImgSize size = scene.targetId == BACK_BUFFER_ID ? context.backBufferSize : Dx9TexGetSize(context, scene.targetId);
    const auto& [left, bottom, right, top] = scene.viewport;
    u32 x = MathRoundU(left * f32(size.width)), y = MathRoundU((1 - top) * f32(size.height));
    D3DVIEWPORT9 viewport = {
        x, y, MathRoundU(right * f32(size.width)) - x, MathRoundU((1 - bottom) * f32(size.height)) - y, 0, 1};
    return FAILED(context.device->SetViewport(&viewport)) ? DDI_REFUSED : DDI_OK;
}

u32 Dx9DevReadTarget(DdiDeviceContext& context, IDirect3DSurface9* target, IDirect3DSurface9* systemCopy) {
    switch (HRESULT result = context.device->GetRenderTargetData(target, systemCopy)) {
        case D3DERR_DRIVERINTERNALERROR:
            context.hasDriverFailed = true;
            return DDI_DRIVER_ERROR;
        case D3DERR_DEVICELOST:   return DDI_DEVICE_LOST;
        case D3DERR_NOTAVAILABLE: return DDI_REFUSED;
        default:                  return FAILED(result) ? DDI_FAILED : DDI_OK;
    }
}

u32 Dx9DevClear(DdiDeviceContext& context, const DdiClear& packet) {
    if (u32 result = Dx9DevBeginScene(context))
        return result;
    const Dx9Scene& scene = context.scene;
    DWORD flags = 0;
    if (packet.flags & DDI_CLEAR_COLOR ||
        (scene.targetId == BACK_BUFFER_ID && context.adapter.compat & DX9_COMPAT_ALWAYS_CLEAR))
        flags |= D3DCLEAR_TARGET;
    if (packet.flags & DDI_CLEAR_DEPTH)
        flags |= D3DCLEAR_ZBUFFER;
    if (packet.flags & DDI_CLEAR_STENCIL && context.depthFormat == D3DFMT_D24S8)
        flags |= D3DCLEAR_STENCIL;
    if (scene.ignoresDepth)
        flags &= D3DCLEAR_TARGET;
    if (flags)
        Dx9DevCheck(context.device->Clear(0, nullptr, flags, packet.color, 1, 0));
    return DDI_OK;
}

void Dx9DevSetClipPlanes(DdiDeviceContext& context, const DdiClipPlanes& packet) {
    auto* planes = reinterpret_cast<const GrPlane*>(&packet + 1);
    context.scene.clipPlanes.assign(planes, planes + packet.count);
}

// The texture must have the size of the back buffer.
u32 Dx9DevCopyBackBuffer(DdiDeviceContext& context, u32 textureId) {
    if (context.isLost)
        return DDI_DEVICE_LOST;
    Dx9DevEndScene(context);
    ASSERT(context.scene.targetId == BACK_BUFFER_ID);
    Dx9TexSurface texture;
    Dx9TexGetSurfaceById(context, textureId, Dx9TexUse::Write, texture);
    if (!texture.surface || texture.size != context.backBufferSize)
        return DDI_REFUSED;
    HRESULT result = context.device->StretchRect(GetBackBuffer(context).Get(), nullptr, texture.surface.Get(), nullptr,
                                                 D3DTEXF_NONE);
    if (result == D3DERR_DEVICELOST)
        return DDI_DEVICE_LOST;
    if (FAILED(result))
        LogPrintf(LOG_ERROR, "Failed to copy %u to %u.\n", context.displayMode.Format, texture.format);
    Dx9DevCheck(result);
    return DDI_OK;
}

void Dx9DevSetFog(DdiDeviceContext& context, const DdiFog& packet) {
    Dx9Scene& scene = context.scene;
    scene.hasFog = packet.end != 0 && packet.end >= packet.start;
    if (!scene.hasFog)
        return;
    f32 depth = std::max(packet.end - packet.start, MIN_FOG_DEPTH);
    scene.fogColor = packet.color;
    for (u32 i = 0; i < 3; ++i)
        scene.fogColorFloats[i] = f32(packet.color >> (16 - 8 * i) & 0xFF) / 255;
    scene.fogColorFloats[3] = 1;
    // Shaders calculate the fraction of the colour that remains visible: (end - distance) / depth.
    scene.fogParams[0] = packet.start;
    scene.fogParams[1] = packet.end;
    scene.fogParams[2] = 1 / depth;               // multiplied by the distance
    scene.fogParams[3] = packet.end / depth;
}

void Dx9DevSetHaze(DdiDeviceContext& context, const DdiHaze& packet) {
    if (context.adapter.compat & DX9_COMPAT_NO_HAZE)
        return;
    Dx9Scene& scene = context.scene;
    scene.hasHaze = packet.start < packet.end;
    if (!scene.hasHaze) {
        scene.hazeParams = scene.NO_HAZE;
        return;
    }
    // The haze begins at the height `start` and becomes denser down to `end`; z points down. The vertex shaders
    // calculate the fraction of a surface's colour that remains visible: (end - z) / height. Near the camera, more of
    // it remains: at least 1 - depth / (2 * height), where `depth` is the distance from the camera.
    f32 height = packet.end - packet.start;
    scene.hazeParams[0] = packet.start;
    scene.hazeParams[1] = 1 / (2 * height);       // multiplied by the depth
    scene.hazeParams[2] = 1 / height;             // multiplied by z
    scene.hazeParams[3] = packet.end / height;
}

u32 Dx9DevSetPerfOverlay(DdiDeviceContext& context, bool isEnabled) {
    if (context.isLost)
        return DDI_DEVICE_LOST;
    if (isEnabled && !context.perfHud)
        context.perfHud = Dx9PerfHudCreate();
    if (context.perfHud)
        context.perfHud->isEnabled = isEnabled;
    return DDI_OK;
}

void Dx9DevPresent(DdiDeviceContext& context, bool skipPresent) {
    HostWindow* window = context.window.handle;
    if (!window)
        return;
    Dx9DevEndScene(context);
    u32 surfaceBytes = GetSurfaceBytes(context);
    GrPerfAdd(GR_PERF_TEXTURE_BYTES, context.textures.frameBytes);
    GrPerfAdd(GR_PERF_VIDEO_BYTES, context.textures.frameBytes + surfaceBytes);

    DrawOverlay(context);
    if (!skipPresent) {
        context.isLost |= context.device->Present(nullptr, nullptr, nullptr, nullptr) == D3DERR_DEVICELOST;
        WaitForFrameLimit(context.scene);
    }

    Dx9BufferEndFrame(context);
    Dx9TexBudget(context, surfaceBytes);
    context.textures.frameBytes = 0;
    context.frame += context.frame == 0xFFFFFFFF ? 2 : 1;     // 0 isn't a valid frame
    if (context.hasDriverFailed) {
        context.hasDriverFailed = false;
        OsInputOnWindowMessage({window, OsInputMsgDriverFailed});     // shows a message and quits
    }
    // This may close the window, so it has to be the last step.
    OsInputCompactQueue(window);
}

// Copies the back buffer to `scene.readBackSurface`, and sets the format and size of the copy.
u32 ReadBackBuffer(DdiDeviceContext& context, Dx9TexSurface& copy) {
    DrawOverlay(context);
    copy.format = Dx9TexFormatFromD3d(context.displayMode.Format);
    copy.size = context.backBufferSize;
    DxRef<IDirect3DSurface9>& surface = context.scene.readBackSurface;
    if (!surface)
        Dx9DevCheck(context.device->CreateOffscreenPlainSurface(copy.size.width, copy.size.height,
                                                                context.displayMode.Format, D3DPOOL_SYSTEMMEM,
                                                                surface.Out(), nullptr));
    return Dx9DevReadTarget(context, GetBackBuffer(context).Get(), surface.Get());
}

// Passes the pixels of the current render target to the function in the packet.
u32 Dx9DevReadBack(DdiDeviceContext& context, const DdiReadBack& packet) {
    if (context.isLost)
        return DDI_DEVICE_LOST;
    Dx9DevEndScene(context);
    Dx9Scene& scene = context.scene;
    Dx9TexSurface copy;
    IDirect3DSurface9* surface;
    u32 result;
    if (scene.targetId == BACK_BUFFER_ID) {
        result = ReadBackBuffer(context, copy);
        surface = scene.readBackSurface.Get();
    } else {
        result = Dx9TexGetSurfaceById(context, scene.targetId, Dx9TexUse::ReadTarget, copy);
        surface = copy.surface.Get();
    }
    D3DLOCKED_RECT locked;
    if (result == DDI_OK && surface && SUCCEEDED(surface->LockRect(&locked, nullptr, D3DLOCK_READONLY))) {
        packet.proc(packet.user, locked.pBits, copy.format, copy.size.width, copy.size.height, u32(locked.Pitch));
        surface->UnlockRect();
    } else {
        packet.proc(packet.user, nullptr, copy.format, copy.size.width, copy.size.height, 0);
    }
    return result;
}

u32 Dx9DevSetRenderTarget(DdiDeviceContext& context, u32 textureId, bool withDepth) {
    context.scene.targetId = textureId;
    context.scene.wantsDepth = withDepth;
    return context.isLost ? DDI_DEVICE_LOST : Dx9DevApplyRenderTarget(context);
}

// Selects the render target that the renderer has set last, and a depth surface if it needs one. If there is no memory
// for the depth surface, the target is used without depth, but the failure is returned.
u32 Dx9DevApplyRenderTarget(DdiDeviceContext& context) {
    Dx9Scene& scene = context.scene;
    const bool isTexture = scene.targetId != BACK_BUFFER_ID;
    scene.isTargetSet = false;
    Dx9TexSurface target;
    IDirect3DSurface9* depthSurface = nullptr;
    u32 depthResult = DDI_OK;
    if (!isTexture) {
        target.surface = GetBackBuffer(context);
        depthSurface = scene.depthSurface.Get();
    } else {
        if (u32 failure = Dx9TexGetSurfaceById(context, scene.targetId, Dx9TexUse::Target, target))
            return failure;
        if (scene.wantsDepth || context.adapter.compat & DX9_COMPAT_TARGET_DEPTH)
            depthResult = GetDepthSurface(context, target.size, depthSurface);
    }
    const HRESULT setResult = context.device->SetRenderTarget(0, target.surface.Get());
    if (setResult == D3DERR_DRIVERINTERNALERROR) {
        // Treat the device as lost, because a reset sets the target again.
        context.hasDriverFailed = context.isLost = true;
        return DDI_DRIVER_ERROR;
    }
    Dx9DevCheck(setResult);
    Dx9DevCheck(context.device->SetDepthStencilSurface(depthSurface));
    scene.isTargetSet = true;
    scene.ignoresDepth = !depthSurface || (isTexture && !scene.wantsDepth);
    // If the target is a texture, setting it has reset the viewport to cover all of it.
    return isTexture ? depthResult : Dx9DevApplyViewport(context);
}

void Dx9DevSetViewport(DdiDeviceContext& context, const DdiViewport& packet) {
    context.scene.viewport[0] = packet.left;
    context.scene.viewport[1] = packet.bottom;
    context.scene.viewport[2] = packet.right;
    context.scene.viewport[3] = packet.top;
    if (packet.applyNow && !context.isLost)
        Dx9DevApplyViewport(context);
}

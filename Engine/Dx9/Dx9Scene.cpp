#include "Engine/Dx9/Dx9Dev.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/OsInput.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Math.h"
#include "Engine/Graphics/GrPerf.h"

#include <algorithm>

namespace {

constexpr f32 SHORTEST_FOG = 0.001f;
constexpr u64 FILE_TIME_MS = 10000;

void DrawOverlay(DdiDeviceContext& context) {
    if (!context.perfHud || context.lost)
        return;
    Dx9SetFixedFunctionState(context);
    Dx9PerfHudDraw(context);
    context.draw.format = 0;                      // it has vertices of its own
}

DxRef<IDirect3DSurface9> BackBuffer(DdiDeviceContext& context) {
    DxRef<IDirect3DSurface9> surface;
    Dx9DevCheck(context.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, surface.Out()));
    return surface;
}

// What the screen, the back buffer and the depth surfaces take.
u32 SurfaceBytes(const DdiDeviceContext& context) {
    u32 pixelBytes = context.display.Format == D3DFMT_X8R8G8B8 ? 4 : 2;
    u32 depthBytes = context.depthFormat == D3DFMT_D24S8 ? 4 : 2;
    u32 pixels = context.backBuffer.width * context.backBuffer.height;
    u32 largePixels = context.scene.largeDepthSize.width * context.scene.largeDepthSize.height;
    return pixels * (2 * pixelBytes + depthBytes) + largePixels * depthBytes;
}

void KeepFrameRate(Dx9Scene& scene) {
    if (!scene.frameInterval)
        return;
    u64 elapsed = (ExeTimeGetFileTime() - scene.lastPresent) / FILE_TIME_MS;     // huge when the clock was set back
    if (elapsed < scene.frameInterval)
        ExeSleep(scene.frameInterval - u32(elapsed));
    scene.lastPresent = ExeTimeGetFileTime();
}

// A surface that fits the target: the device's own, or a private one that grows with the targets.
u32 FindDepth(DdiDeviceContext& context, const ImgSize& target, IDirect3DSurface9*& out) {
    Dx9Scene& scene = context.scene;
    out = scene.depth.Get();
    if (target.width <= context.backBuffer.width && target.height <= context.backBuffer.height && !context.multisample)
        return DDI_OK;
    u32 result = DDI_OK;
    if (scene.largeDepthSize.width < target.width || scene.largeDepthSize.height < target.height) {
        ImgSize size = {std::max(scene.largeDepthSize.width, target.width),
                        std::max(scene.largeDepthSize.height, target.height)};
        scene.largeDepth.Reset();
        scene.largeDepthSize = {};
        context.device->EvictManagedResources();
        HRESULT made = context.device->CreateDepthStencilSurface(
            size.width, size.height, context.depthFormat, D3DMULTISAMPLE_NONE, 0, 1, scene.largeDepth.Out(), nullptr);
        if (made == D3DERR_OUTOFVIDEOMEMORY)
            result = DDI_NO_VIDEO_MEMORY;
        else
            Dx9DevCheck(made);
        if (scene.largeDepth)
            scene.largeDepthSize = size;
    }
    out = scene.largeDepth.Get();
    return result;
}

}  // namespace

u32 Dx9DevBeginScene(DdiDeviceContext& context) {
    // A lost device comes back with the first thing that is drawn.
    if (context.lost)
        Dx9DevApplySettings(context, DX9_CHANGE_PROFILE);
    if (context.lost || (!context.scene.isOpen && FAILED(context.device->BeginScene())))
        return DDI_DEVICE_LOST;
    context.scene.isOpen = true;
    return context.scene.hasTarget ? DDI_OK : DDI_NO_VIDEO_MEMORY;        // what belongs there is drawn nowhere else
}

void Dx9DevEndScene(DdiDeviceContext& context) {
    if (context.scene.isOpen)
        context.device->EndScene();
    context.scene.isOpen = false;
}

u32 Dx9DevApplyViewport(DdiDeviceContext& context) {
    const Dx9Scene& scene = context.scene;
    ImgSize size = scene.target == 0xFFFFFFFF ? context.backBuffer : Dx9TexGetSize(context, scene.target);
    const auto& [left, bottom, right, top] = scene.viewport;
    u32 x = MathRoundU(left * f32(size.width)), y = MathRoundU((1 - top) * f32(size.height));
    D3DVIEWPORT9 viewport = {
        x, y, MathRoundU(right * f32(size.width)) - x, MathRoundU((1 - bottom) * f32(size.height)) - y, 0, 1};
    return FAILED(context.device->SetViewport(&viewport)) ? DDI_REFUSED : DDI_OK;
}

u32 Dx9DevReadTarget(DdiDeviceContext& context, IDirect3DSurface9* target, IDirect3DSurface9* memory) {
    switch (HRESULT result = context.device->GetRenderTargetData(target, memory)) {
        case D3DERR_DRIVERINTERNALERROR:
            context.resetRequested = true;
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
        (scene.target == 0xFFFFFFFF && context.adapter.compat & DX9_COMPAT_ALWAYS_CLEAR))
        flags |= D3DCLEAR_TARGET;
    if (packet.flags & DDI_CLEAR_DEPTH)
        flags |= D3DCLEAR_ZBUFFER;
    if (packet.flags & DDI_CLEAR_STENCIL && context.depthFormat == D3DFMT_D24S8)
        flags |= D3DCLEAR_STENCIL;
    if (scene.isWithoutDepth)
        flags &= D3DCLEAR_TARGET;
    if (flags)
        Dx9DevCheck(context.device->Clear(0, nullptr, flags, packet.color, 1, 0));
    return DDI_OK;
}

void Dx9DevSetClipPlanes(DdiDeviceContext& context, const DdiClipPlanes& packet) {
    auto* planes = reinterpret_cast<const GrPlane*>(&packet + 1);
    context.scene.clipPlanes.assign(planes, planes + packet.count);
}

u32 Dx9DevCopyBackBuffer(DdiDeviceContext& context, u32 textureId) {
    if (context.lost)
        return DDI_DEVICE_LOST;
    Dx9DevEndScene(context);
    ASSERT(context.scene.target == 0xFFFFFFFF);
    Dx9TexSurface texture;
    Dx9TexGetSurfaceById(context, textureId, Dx9TexUse::Write, texture);
    if (!texture.surface || texture.size != context.backBuffer)
        return DDI_REFUSED;
    HRESULT result =
        context.device->StretchRect(BackBuffer(context).Get(), nullptr, texture.surface.Get(), nullptr, D3DTEXF_NONE);
    if (result == D3DERR_DEVICELOST)
        return DDI_DEVICE_LOST;
    if (FAILED(result))
        LogPrintf(LOG_ERROR, "Failed to copy %u to %u.\n", context.display.Format, texture.format);
    Dx9DevCheck(result);
    return DDI_OK;
}

void Dx9DevSetFog(DdiDeviceContext& context, const DdiFog& packet) {
    Dx9Scene& scene = context.scene;
    scene.hasFog = packet.end != 0 && packet.end >= packet.start;
    if (!scene.hasFog)
        return;
    f32 depth = std::max(packet.end - packet.start, SHORTEST_FOG);
    scene.fogColor = packet.color;
    for (u32 i = 0; i < 3; ++i)
        scene.fogFloats[i] = f32(packet.color >> (16 - 8 * i) & 0xFF) / 255;
    scene.fogFloats[3] = 1;
    scene.fog[0] = packet.start;
    scene.fog[1] = packet.end;
    scene.fog[2] = 1 / depth;
    scene.fog[3] = packet.end / depth;
}

void Dx9DevSetHaze(DdiDeviceContext& context, const DdiHaze& packet) {
    if (context.adapter.compat & DX9_COMPAT_NO_HAZE)
        return;
    Dx9Scene& scene = context.scene;
    scene.hasHaze = packet.start < packet.end;
    if (!scene.hasHaze) {
        scene.haze = scene.NO_HAZE;
        return;
    }
    f32 height = packet.end - packet.start;
    scene.haze[0] = packet.start;
    scene.haze[1] = 1 / (2 * height);
    scene.haze[2] = 1 / height;
    scene.haze[3] = packet.end / height;
}

u32 Dx9DevSetPerfOverlay(DdiDeviceContext& context, bool on) {
    if (context.lost)
        return DDI_DEVICE_LOST;
    if (on && !context.perfHud)
        context.perfHud = Dx9PerfHudCreate();
    if (context.perfHud)
        context.perfHud->isEnabled = on;
    return DDI_OK;
}

void Dx9DevPresent(DdiDeviceContext& context, bool skipPresent) {
    HostWindow* window = context.window.handle;
    if (!window)
        return;
    Dx9DevEndScene(context);
    u32 surfaceBytes = SurfaceBytes(context);
    GrPerfAdd(GR_PERF_TEXTURE_BYTES, context.textures.frameBytes);
    GrPerfAdd(GR_PERF_VIDEO_BYTES, context.textures.frameBytes + surfaceBytes);

    DrawOverlay(context);
    if (!skipPresent) {
        context.lost |= context.device->Present(nullptr, nullptr, nullptr, nullptr) == D3DERR_DEVICELOST;
        KeepFrameRate(context.scene);
    }

    Dx9BufferEndFrame(context);
    Dx9TexBudget(context, surfaceBytes);
    context.textures.frameBytes = 0;
    context.frame += context.frame == 0xFFFFFFFF ? 2 : 1;     // 0 is no frame
    if (std::exchange(context.resetRequested, false))
        OsInputOnWindowMessage({window, OsInputMsgNotice0});
    OsInputCompactQueue(window);                  // the last thing here: it may close the window
}

u32 Dx9DevReadBack(DdiDeviceContext& context, const DdiReadBack& packet) {
    if (context.lost)
        return DDI_DEVICE_LOST;
    Dx9DevEndScene(context);
    Dx9Scene& scene = context.scene;
    Dx9TexSurface picture;
    u32 result;
    if (scene.target == 0xFFFFFFFF) {
        DrawOverlay(context);
        picture.format = Dx9TexFormatOf(context.display.Format);
        picture.size = context.backBuffer;
        if (!scene.readBack)
            Dx9DevCheck(context.device->CreateOffscreenPlainSurface(picture.size.width, picture.size.height,
                                                                    context.display.Format, D3DPOOL_SYSTEMMEM,
                                                                    scene.readBack.Out(), nullptr));
        result = Dx9DevReadTarget(context, BackBuffer(context).Get(), scene.readBack.Get());
    } else {
        result = Dx9TexGetSurfaceById(context, scene.target, Dx9TexUse::ReadTarget, picture);
    }
    IDirect3DSurface9* pixels = scene.target == 0xFFFFFFFF ? scene.readBack.Get() : picture.surface.Get();
    D3DLOCKED_RECT locked;
    if (result == DDI_OK && pixels && SUCCEEDED(pixels->LockRect(&locked, nullptr, D3DLOCK_READONLY))) {
        packet.proc(packet.user, locked.pBits, picture.format, picture.size.width, picture.size.height,
                    u32(locked.Pitch));
        pixels->UnlockRect();
    } else {
        packet.proc(packet.user, nullptr, picture.format, picture.size.width, picture.size.height, 0);
    }
    return result;
}

u32 Dx9DevSetRenderTarget(DdiDeviceContext& context, u32 textureId, bool withDepth) {
    context.scene.target = textureId;
    context.scene.wantsDepth = withDepth;
    return context.lost ? DDI_DEVICE_LOST : Dx9DevApplyRenderTarget(context);
}

u32 Dx9DevApplyRenderTarget(DdiDeviceContext& context) {
    Dx9Scene& scene = context.scene;
    bool isTexture = scene.target != 0xFFFFFFFF;
    scene.hasTarget = false;
    Dx9TexSurface target;
    IDirect3DSurface9* depth = nullptr;
    u32 result = DDI_OK;
    if (!isTexture) {
        target.surface = BackBuffer(context);
        depth = scene.depth.Get();
    } else {
        if (u32 failure = Dx9TexGetSurfaceById(context, scene.target, Dx9TexUse::Target, target))
            return failure;
        if (scene.wantsDepth || context.adapter.compat & DX9_COMPAT_TARGET_DEPTH)
            result = FindDepth(context, target.size, depth);
    }
    HRESULT set = context.device->SetRenderTarget(0, target.surface.Get());
    if (set == D3DERR_DRIVERINTERNALERROR) {
        context.resetRequested = context.lost = true;         // the reset sets it again
        return DDI_DRIVER_ERROR;
    }
    Dx9DevCheck(set);
    Dx9DevCheck(context.device->SetDepthStencilSurface(depth));
    scene.hasTarget = true;
    scene.isWithoutDepth = !depth || (isTexture && !scene.wantsDepth);
    // A texture begins with a viewport over all of it.
    return isTexture ? result : Dx9DevApplyViewport(context);
}

void Dx9DevSetViewport(DdiDeviceContext& context, const DdiViewport& packet) {
    context.scene.viewport[0] = packet.left;
    context.scene.viewport[1] = packet.bottom;
    context.scene.viewport[2] = packet.right;
    context.scene.viewport[3] = packet.top;
    if (packet.applyNow && !context.lost)
        Dx9DevApplyViewport(context);
}

#pragma once
#include "Host/HostTypes.h"

// Direct3D on top of OpenGL 3.3. Direct3D9.h and Direct3D8.h declare the functions that the client calls. Both use the
// same device (Core.h). Shaders and texture stages are translated to OpenGL programs (Programs.h), which are stored on
// disk for the next run (ProgramStore.h). Adapter.h describes what the machine supports. This header declares what the
// client needs in addition to Direct3D itself.

// For the window layer.
void HostD3dWindowAttributes();                      // called before creating a window that a device will draw to
void HostD3dWindowGone(HostWindow* window);          // called before the window is destroyed
HostRect HostD3dPresentRect(HostWindow* window);     // the part of the window that frames cover; empty without a device
void HostD3dPresentAgain(HostWindow* window);        // shows the last frame again after the desktop has discarded it

bool HostD3dIsSoftware();                            // the processor draws instead of a graphics card

struct AdapterSize {
    u32 width, height;
    bool operator==(const AdapterSize&) const = default;
};
// Returns the default full-screen resolution on the window's monitor, or on the primary monitor if the window is null.
// The default resolution of the primary monitor is always one of the adapter's modes.
AdapterSize HostD3dDefaultSize(HostWindow* windowOrNull);

// Returns true if the game should be drawn at half the monitor's resolution. This is the case if the desktop scales
// programs to at least twice their size, and half of the monitor's rows are enough for the user interface.
constexpr bool HostD3dUsesHalfResolution(f64 desktopScale, s32 monitorRows) {
    constexpr s32 minRows = 600;
    return desktopScale >= 2 && monitorRows >= 2 * minRows;
}

u32  HostVideoMemoryBytes();
void HostVideoMemorySet(u32 bytes);                  // for tests

// For tests. If enabled, new textures stay compressed even with the software driver, as they do on a graphics card.
// Returns the previous setting.
bool HostD3dSetTextureCompression(bool isEnabled);

// Returns the length of a shader up to its end token, in 32-bit words. Returns 0 if `words` words don't contain an end
// token, or if the version is unknown. Check code from files with this function before passing it to a device.
u32  HostD3dShaderWords(const DWORD* code, u32 words);

// For tests. The next calls of this method ("Present", "DrawIndexedPrimitive"...) return `result` and do nothing else.
void HostD3dFail(const char* method, HRESULT result, u32 times);

// Builds all programs that the device's current pixel shader, texture stages and states may need, whatever vertices and
// textures are drawn with them. Call it when a material loads. Otherwise, the first draw with the material has to wait.
// Nothing is drawn. Vertex shaders are already built when they are created.
class IDirect3DDevice9;
class IDirect3DDevice8;
void HostD3dPrepare(IDirect3DDevice9* device);
void HostD3dPrepare(IDirect3DDevice8* device);
u32  HostD3dProgramsCompiled();                      // since the start, without those loaded from disk

#pragma once
#include "Host/HostTypes.h"

// The stand-in for Direct3D: Direct3D9.h and Direct3D8.h declare the calls that the client makes, both lead to one
// device (Core.h), and that draws with OpenGL 3.3. Shaders and texture stages become programs (Programs.h), which are
// kept on disk from run to run (ProgramStore.h). What the machine can do stands in Adapter.h. Here is what is offered
// besides Direct3D's own calls.

// For the window layer. Call the first before making a window that a device will draw to.
void HostD3dWindowAttributes();
void HostD3dWindowGone(HostWindow* window);          // before the window is destroyed
HostRect HostD3dPresentRect(HostWindow* window);     // the window's pixels that the picture covers; empty without one
void HostD3dPresentAgain(HostWindow* window);        // the last picture, where the desktop has forgotten it

bool HostD3dIsSoftware();                            // there is no card: the processor draws

// Of full screen, for who hasn't chosen one, on the window's monitor. The primary one's (null) is always among the modes.
struct AdapterSize {
    u32 width, height;
    bool operator==(const AdapterSize&) const = default;
};
AdapterSize HostD3dDefaultSize(HostWindow* windowOrNull);

// Whether each pixel of a picture becomes four: the desktop enlarges its programs, and the monitor has the rows for it.
constexpr bool HostD3dUsesHalfResolution(f64 desktopScale, s32 rows) {
    constexpr s32 leastRows = 600;
    return desktopScale >= 2 && rows >= 2 * leastRows;
}

u32  HostVideoMemoryBytes();
void HostVideoMemorySet(u32 bytes);                  // for tests

// Whether textures made from now on stay compressed, as they do on a card. For tests
bool HostD3dKeepBlocks(bool on);                     // what it was

// The number of words of a shader up to and including its end token; 0 when there is none within the given words or
// when the version is unknown. Code that comes from a file must pass this before it is given to a device.
u32  HostD3dShaderWords(const DWORD* code, u32 words);

// The next calls of the named method ("Present", "DrawIndexedPrimitive" ...) return this result without acting.
void HostD3dFail(const char* method, HRESULT result, u32 times);

// Makes ready what draws with the device's present pixel shader, texture stages and states need, whichever vertices
// and textures they will have. Call it when a material loads: its first draw would have to wait for it. Nothing is
// drawn. A vertex shader is ready as soon as it is created.
class IDirect3DDevice9;
class IDirect3DDevice8;
void HostD3dPrepare(IDirect3DDevice9* device);
void HostD3dPrepare(IDirect3DDevice8* device);
u32  HostD3dProgramsCompiled();                      // since the start; what earlier runs left on disk doesn't count

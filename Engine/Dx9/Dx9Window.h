#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostInput.h"
#include "Host/HostWindow.h"

struct DdiDeviceContext;

// The window of a device. When the user moves or resizes it, the device's settings change. When the program changes
// these settings, the window follows.
struct Dx9Window {
    HostWindow* handle = nullptr;                 // null before the window is created and after it was closed
    HostRect    client = {};                      // as for HostWindowSetClient
    D3DDISPLAYMODE desktop = {};                  // the desktop's display mode
    HostMonitor monitor = {};
    AdapterSize defaultSize = {};                 // full-screen resolution of the monitor on which it was last used
    u32 deferredChanges = 0;                      // DdiChange to be applied with the next settings
    HostCursor* cursor = nullptr;
};

bool Dx9DevCreateWindow(DdiDeviceContext& context);
void Dx9DevDestroyWindow(DdiDeviceContext& context);
void Dx9DevQueryDisplayMode(DdiDeviceContext& context);

// Called in this order when settings are applied. PlaceWindow computes the position and size, MoveWindow applies them.
void Dx9DevSetWindowStyle(DdiDeviceContext& context);
void Dx9DevPlaceWindow(DdiDeviceContext& context, u32 changes);
void Dx9DevMoveWindow(DdiDeviceContext& context);

u32  Dx9DevSetCursor(DdiDeviceContext& context, const DdiCursor& packet);
void Dx9DevInputMethod(const DdiDeviceContext& context, const DdiInputMethod& packet);

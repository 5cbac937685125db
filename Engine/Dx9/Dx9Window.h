#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostInput.h"
#include "Host/HostWindow.h"

struct DdiDeviceContext;

// The window that a device draws to. What the user does to it changes the device's settings, and the settings place it.
struct Dx9Window {
    HostWindow* handle = nullptr;                 // null before it is made and after it was closed
    HostRect    client = {};                      // on the desktop
    D3DDISPLAYMODE desktop = {};
    HostMonitor monitor = {};
    AdapterSize firstSize = {};                   // of the monitor that it has filled last
    u32 deferredChanges = 0;                      // came while settings were being applied
    HostCursor* cursor = nullptr;
};

bool Dx9DevCreateWindow(DdiDeviceContext& context);
void Dx9DevDestroyWindow(DdiDeviceContext& context);
void Dx9DevQueryDisplayMode(DdiDeviceContext& context);

// While settings are applied, in this order. Placing computes where the window shall be, moving brings it there.
void Dx9DevSetWindowStyle(DdiDeviceContext& context);
void Dx9DevPlaceWindow(DdiDeviceContext& context, u32 changes);
void Dx9DevMoveWindow(DdiDeviceContext& context);

u32  Dx9DevSetCursor(DdiDeviceContext& context, const DdiCursor& packet);
void Dx9DevInputMethod(const DdiDeviceContext& context, const DdiInputMethod& packet);

#pragma once
#include "Host/Direct3D/Direct3D9.h"

class IDirect3DDevice8;

// Adapts Direct3D 8 to the interfaces of Direct3D 9, so that one back end supports both. It only supports what the back
// end uses: one vertex stream, one render target, copies of whole surfaces, vertex shaders 1.1 with 96 constants, and
// pixel shaders up to 1.4.

// Creates the Direct3D 9 interface on top of Direct3D 8. Returns null if Direct3D 8 isn't available.
IDirect3D9* Dx8Create();

// Returns the Direct3D 8 device behind `device`, for calls that Direct3D 9 doesn't have. `device` must have been
// created by Dx8Create's object.
IDirect3DDevice8& Dx8GetDevice(IDirect3DDevice9& device);

#pragma once
#include "Host/Direct3D/Direct3D9.h"

class IDirect3DDevice8;

// Direct3D 8 behind the calls of Direct3D 9, so that one back end serves both. It has what the back end uses: one
// stream, one render target, whole surfaces, vertex shaders 1.1 with 96 constants and pixel shaders up to 1.4.

IDirect3D9* Dx8Create();                          // null: no driver

// Of a device that the above made; for what only Direct3D 8 has.
IDirect3DDevice8& Dx8GetDevice(IDirect3DDevice9& device);

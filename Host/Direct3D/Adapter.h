#pragma once
#include "Host/Direct3D/D3DTypes.h"
#include "Host/Direct3D/HostD3d.h"

#include <string>
#include <vector>

// What the machine's graphics can do, asked once with a hidden window that leaves nothing behind.
struct Adapter {
    bool usable = false;                     // there is an OpenGL 3.3 core context with all that the stand-in needs
    std::string name;
    bool isSoftware = false;                 // it draws on the processor: what a card does in passing takes long
    bool readsBlocks = false;                // textures stay compressed
    f32  anisotropy = 1;                     // 1: none
    u32  samples[9] = {};                    // by the number asked for: what a surface really gets
    D3DDISPLAYMODE desktop = {};
    AdapterSize first = {1024, 768};         // for who hasn't chosen one
    std::vector<D3DDISPLAYMODE> modes;
};
const Adapter& AdapterGet();                 // from any thread

// The desktop's own size, so that the picture is sharp and fills the screen, or a smaller one of its proportions.
AdapterSize AdapterDefaultSize(AdapterSize desktop, f64 desktopScale, bool isSoftware);

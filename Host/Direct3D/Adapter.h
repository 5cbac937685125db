#pragma once
#include "Host/Direct3D/D3DTypes.h"
#include "Host/Direct3D/HostD3d.h"

#include <string>
#include <vector>

// The features of the graphics driver, which are checked once, with a hidden window.
struct Adapter {
    bool usable = false;                     // an OpenGL 3.3 context with all required functions can be created
    std::string name;
    bool isSoftware = false;                 // the processor draws, which makes some features too slow
    bool usesCompressedTextures = false;     // if not, textures are decompressed before the upload
    f32  maxAnisotropy = 1;                  // 1: not supported
    u32  sampleCounts[9] = {};               // by the requested number of samples: the number that surfaces get
    D3DDISPLAYMODE desktopMode = {};
    AdapterSize defaultSize = {1024, 768};   // of full screen, for players who haven't chosen one
    std::vector<D3DDISPLAYMODE> modes;
};
const Adapter& AdapterGet();                 // can be called from any thread

// Returns the desktop's size, which gives the sharpest image. Returns a smaller size with the same proportions if text
// would be too small, or if the processor has to do the drawing (`isSoftware`) and would be too slow.
AdapterSize AdapterDefaultSize(AdapterSize desktop, f64 desktopScale, bool isSoftware);

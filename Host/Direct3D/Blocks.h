#pragma once
#include "Host/Direct3D/D3DTypes.h"

// Compressed textures come in blocks of 4 x 4 texels. A colour block holds two colours of 5-6-5 bits and two bits for
// each texel, which choose one of them or one between them. DXT2 to DXT5 have 8 bytes of alpha before it. Writes a
// rectangle of the blocks' texels as A8R8G8B8, rows without gaps.
void BlocksUnpack(D3DFORMAT format, const u8* blocks, u32 pitch, u32 width, u32 height, u32* texels);

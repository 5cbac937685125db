#pragma once
#include "Host/Direct3D/D3DTypes.h"

// Compressed textures consist of blocks of 4 x 4 texels. A colour block contains two colours with 5, 6 and 5 bits for
// red, green and blue, followed by two bits for each texel. These select one of the two colours or a mixture of them.
// In DXT2 to DXT5, 8 bytes with the texels' alpha values precede each colour block.
//
// Decompresses a rectangle to A8R8G8B8. `pitch` is the distance between two rows of blocks in bytes. The result has no
// gaps between its rows.
void BlocksDecompress(D3DFORMAT format, const u8* blocks, u32 pitch, u32 width, u32 height, u32* result);

#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// Textures arrive with their largest level alone. This builds the others and codes the texture anew.
// With a state, which starts as null, each call does one step; the work is done when the state is null again.
// False when the data is no texture: then the state is null, too.
struct AtexBloatState;
bool ImgAtexBloat(size_t bytes, const void* data, TArray<u8>& out, AtexBloatState** state);

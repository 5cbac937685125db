#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// Downloaded textures have only their largest level. Generates the other levels and encodes the complete texture. If
// `state` isn't null, each call does one step. `*state` must be null before the first call, and is null again when the
// work is done. Returns false if the data isn't a texture. `*state` is null then, too.
struct AtexBloatState;
bool ImgAtexBloat(size_t size, const void* data, TArray<u8>& file, AtexBloatState** state);

#pragma once
#include "Base/rtl/Types.h"

// Expands a packed model file into the streams beside it that everything else reads (MdlLoad.h lists them). False when
// a part of the file was damaged: the log tells which, and the streams lack it. Any thread may call this.
bool MdlBloat(u32 fileId, u32 size, const void* data);

// Only the pictures of a model for the interface, of a file that is there. False when it has none.
bool MdlBloatUiImages(u32 fileId);

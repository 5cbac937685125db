#pragma once
#include "Base/rtl/Types.h"

// Expands a packed model file. The results become further streams of the same file (MdlLoad.h lists them), and all
// other code reads only those. If a section is corrupt, writes the remaining ones, logs the error and returns false.
// Any thread may call this.
bool MdlBloat(u32 fileId, u32 size, const void* data);

// Writes only the images of the model for the user interface. Returns false if the file has none.
bool MdlBloatUiImages(u32 fileId);

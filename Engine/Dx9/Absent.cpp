#include "Engine/Graphics/GrDdi.h"

// Stands in for the back end while it is being built: the renderer finds no driver. Weak, as in Base/Platform.
[[gnu::weak]] u32 Dx9DdiExecute(u32, u32, const void*) { return DDI_NO_DRIVER; }

/*
 * Keeps a duplicate of one graphics device handle, from EvtGrSetDevice until the destroy hook
 * closes it.
 */
#include "Engine/Frame/EvtGr.h"

#include "Engine/Frame/Evt.h"
#include "Engine/Graphics/GrDev.h"

#include <utility>

static constinit HGrDevice s_device = nullptr;

void EvtGrSetDevice(HGrDevice device) {
    ASSERT(device && !s_device);
    s_device = HandleDuplicate(device);
    EvtSetDestroyHook(EvtGrReleaseDevice);
    if (!GrDevValidate(s_device))
        FATAL("Failed to validate Gr device");
}

// Nulls the handle too, so the assertion in EvtGrSetDevice accepts a new device afterwards.
void EvtGrReleaseDevice() { HandleCloseSafe(std::exchange(s_device, nullptr)); }

#pragma once
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrRef.h"

// A debug view replaces the materials of everything that is drawn, and possibly the colour of the background.
class CIGrDebugView : public CRefObject {
public:
    virtual void SelectMaterial(GrDrawInfo& info) const = 0;

    bool clearsColor = false;
};

// Returns null for the normal view (0) and the performance overlay (1). The overlay is turned on for 1 and off for all
// other views.
CIGrDebugView* GrDebugViewCreate(u32 view);
void GrDebugViewAdjustClear(const CIGrDebugView& view, u32& flags, GrColor& color);

#pragma once
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrRef.h"

// Debug views of the picture: draws get other materials, clears other colours.
class CIGrDebugView : public CRefObject {
public:
    virtual void SelectMaterial(GrDrawInfo& info) const = 0;

    bool clearsColor = false;
};

// Null for the plain picture (view 0) and the performance overlay (view 1), which it switches on and off.
CIGrDebugView* GrDebugViewCreate(u32 view);
void GrDebugViewAdjustClear(const CIGrDebugView& view, u32& flags, GrColor& color);

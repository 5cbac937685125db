#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrTrans.h"

#include <vector>

// The view with which models are drawn. Models with the same view share a snapshot.
class CGrSnapshot : public CGrIdObject {
public:
    CGrSnapshot(const GrMatrix34& view, const GrMatrix34& projection);

    GrMatrix34 view;
    GrMatrix34 projection;
    f32        far;                               // distance of the far plane
    Vec3       eye;
    GrPlane    planes[5];                         // left, top, right, bottom, through the camera; for GrBoundsVisible
    std::vector<GrPlane> occluders;               // five planes for each
};

// Returns a snapshot of the current view. It is the same object as before if nothing has changed. The caller must add a
// reference.
CGrSnapshot* GrTransCapture();
const CGrSnapshot& GrTransNoView();               // for models without a snapshot: identity matrices
void GrTransClearOccluders();

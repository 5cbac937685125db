#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrTrans.h"

#include <vector>

// The view that models were captured with: one object for all that share it.
class CGrSnapshot : public CGrIdObject {
public:
    CGrSnapshot(const GrMatrix34& view, const GrMatrix34& projection);

    GrMatrix34 view;
    GrMatrix34 projection;
    f32        far;                               // distance of the far plane
    Vec3       eye;
    GrPlane    planes[5];                         // left, top, right, bottom, through the eye; for GrBoundsVisible
    std::vector<GrPlane> occluders;               // five for each
};

// The view as it stands now; the same object again while nothing has changed. The caller takes a reference.
CGrSnapshot* GrTransCapture();
const CGrSnapshot& GrTransNoView();               // of models that were never captured: identity matrices
void GrTransClearOccluders();

/*
 * Creates alpha-blended materials from texture files and positions models through the current
 * graphics transforms, which are set up in a scope and handed to the model before that scope ends.
 */
#include "Engine/AgentView/AvDraw.h"

#include "Base/rtl/File.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Graphics/GrTrans.h"

namespace IAgentView {

HandlePtr<HGrMaterial> MaterialFromFile(u32 file, u32 layerFlags, u32 flags, u32 sortOrder) {
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), GR_TEX_FIXED_DETAIL));
    return GrPlainMaterial(texture.get(), GR_BLEND_BY_ALPHA, layerFlags, flags, sortOrder);
}

void ModelSetUniformScale(HGrModel model, f32 scale) {
    const GrTransScope world(GR_TRANS_WORLD);
    if (scale != 1)
        GrTransScale(GR_TRANS_WORLD, scale);
    // Needs `world` still in scope, because the scale reaches the model only through the current
    // world transform.
    GrModelSetTransform(model, 0);
}

void ModelFillTarget(HGrModel model) {
    // With scale 1 at the origin, the model's corner (1, 1) lands on the corner of the unit
    // rectangle projected below.
    ModelSetUniformScale(model, 1);
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransTranslate(GR_TRANS_VIEW, {0, 0, 0.5f});      // between the near and the far plane
    GrTransOrtho(GR_TRANS_PROJECTION, {0, 0, 1, 1}, 1);
    GrModelCaptureView(model);
}

}  // namespace IAgentView

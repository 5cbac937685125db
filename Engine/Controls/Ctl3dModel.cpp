/*
 * Shows one model in a control, seen by a camera that looks at the origin and lit by a directional
 * light of its own. Messages replace the camera, light, model or animation, and the draw message
 * renders with whatever was set last. The rendering itself keeps no state here: it gets the model,
 * lights and camera as arguments, and draws over what is already on the target.
 */
#include "Engine/Controls/Ctl3dModel.h"

#include "Base/rtl/File.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"

namespace {

// The angle is in radians, so PI / 3 is 60 degrees.
constexpr f32 FIELD_OF_VIEW = PI / 3, FAR_DISTANCE = 10'000;
constexpr u32 ONLY_OWN_LIGHTS = 1;              // a flag for GrLightZoneCreate

class Ctl3dModel {
public:
    explicit Ctl3dModel(const FrameMsg& msg)
        : m_frame(msg.frame), m_zone(GrLightZoneCreate(ONLY_OWN_LIGHTS)),
          m_light(GrLightCreateInZone(m_zone.get(), GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1)) {
        GrLightEnable(m_light.get());
    }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
            case FRAME_MSG_SELF_DRAW:
                if (m_model)
                    Ctl3dModelDraw(m_frame, m_model.get(), m_zone.get(),
                                   {m_cameraPosition, FIELD_OF_VIEW, FAR_DISTANCE}, a.Ref<FrameSelfDrawMsg>().seconds);
                return 0;
            case CTL_3D_MODEL_SET_CAMERA: m_cameraPosition = a.Ref<Vec3>(); return 0;
            case CTL_3D_MODEL_SET_LIGHT: SetLight(a.Ref<Ctl3dModelLight>()); return 0;
            case CTL_3D_MODEL_LOAD: Load(a.U32()); return 0;
            case CTL_3D_MODEL_PLAY: Play(a.Ref<Ctl3dModelAnimation>()); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void SetLight(const Ctl3dModelLight& light) {
        GrLightSetDiffuse(m_light.get(), light.color, light.intensity);
        GrLightSetAmbient(m_light.get(), light.ambientColor, light.ambientIntensity);
        GrLightSetDirection(m_light.get(), light.direction, false);
    }

    // File 0 removes the model. Otherwise the new model is created before `reset` lets go of the
    // old one.
    void Load(u32 fileId) {
        constexpr u32 flags = MODEL_NO_IMPOSTOR | MODEL_SILENT | MODEL_FULL_DETAIL;
        m_model.reset(fileId ? ModelCreate(FileIdToName(fileId), {0, 0, 0}, flags) : nullptr);
    }

    // Without a model, the request is dropped and not kept for a later Load, so load first.
    void Play(const Ctl3dModelAnimation& animation) {
        if (m_model)
            ModelPlaySequenceById(m_model.get(), animation.id, animation.flags);
    }

    const HFrame m_frame;
    // The zone must stay declared before the light, which is created in it. Members are destroyed
    // in reverse order, so the light goes first.
    HandlePtr<HGrLightZone> m_zone;
    HandlePtr<HGrLight>     m_light;
    HandlePtr<HModel>       m_model;
    Vec3 m_cameraPosition{0, 100, 0};
};

}  // namespace

void Ctl3dModelDraw(HFrame frame, HModel model, HGrLightZone lights, const Ctl3dModelCamera& camera, f32 seconds) {
    const Vec3 up{0, 0, -1};                    // z points down
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    // The camera mustn't be at the origin or on the z axis: the view direction would be zero or
    // parallel to `up`.
    GrTransLookAt(GR_TRANS_VIEW, camera.position, {0, 0, 0}, up);
    constexpr u32 useAngleAsGiven = 0;
    FrameSetPerspective(frame, useAngleAsGiven, camera.fieldOfView, camera.farDistance);
    ModelPushView();
    // The direction leads from the camera to the origin: {0, 100, 0} gives {0, -1, 0}.
    ModelViewChanged(camera.position, Vec3Normalize(-camera.position));

    constexpr u32 drawFlags = 0;
    std::vector<HGrModel> models;
    ModelRender(model, &models, seconds, drawFlags);
    const u32 count = u32(models.size());
    GrModelsSetLightZone(count, models.data(), lights);
    GrModelsCaptureView(count, models.data());
    // The map's fog and the depth of what is already drawn mustn't affect the model.
    GrDevPushFog(nullptr);
    GrDevSetFog(nullptr, 0, 0, 0);
    GrDevSetHaze(nullptr, 0, 0);
    // Colours aren't cleared, so the existing image stays visible around the model.
    GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);
    GrDevRenderModels(nullptr, count, models.data(), 0);
    GrDevPopFog(nullptr);

    // Pairs with ModelPushView, so don't return early between them.
    ModelPopView();
}

intptr_t Ctl3dModelProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<Ctl3dModel>::Proc(msg, a, b);
}

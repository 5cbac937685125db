#include "Engine/Graphics/GrModel.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Map/TargetFade.h"
#include "Engine/Model/MdlDraw.h"

namespace {

// Animation speeds. They differ, so that identical trees next to each other don't sway in step.
constexpr f32 SPEEDS[] = {1, 1.04f, 1.01f, 1.05f, 1.02f, 1.06f, 1.03f};

constexpr f32 MIN_FADING_HEIGHT = 36;             // lower props can't hide a character

// Returns true if the prop is between the camera and its target, and may fade.
bool HidesTarget(const Props& props, const Prop& prop) {
    const PropFile& file = *prop.file;
    const bool isHighEnough = file.size.top * prop.scale > MIN_FADING_HEIGHT;
    if (!props.canFade || file.neverFades || !isHighEnough)
        return false;

    // Test the prop's circle on the ground first: testing its models takes much longer.
    f32 ignoredStart, ignoredEnd;
    const Vec3 circle = {prop.position.x, prop.position.y, file.size.radius * prop.scale};
    if (!MathSegmentCircleIntersect2d(circle, {props.eye.x, props.eye.y}, {props.toTarget.x, props.toTarget.y},
                                      &ignoredStart, &ignoredEnd))
        return false;
    for (u32 i = 0; i < prop.renderedCount; ++i) {
        f32 distance = Vec3Length(props.toTarget);
        if (GrModelIntersectRay(props.rendered[prop.firstRendered + i], props.eye, props.direction, 0, distance))
            return true;
    }
    return false;
}

} // namespace

// Fades the prop while it hides the camera's target. A prop that has just come into view begins opaque.
void Props::UpdateOpacity(Prop& prop, f32 seconds) {
    const f32 previousAlpha = prop.alpha;
    const bool wasVisible = prop.pass == pass - 1;
    prop.pass = pass;
    if (!wasVisible) {
        prop.alpha = 1;
        prop.fadeDelay = FADE_OUT_DELAY;
    }
    if (HidesTarget(*this, prop))
        FadeOutForTarget(prop.alpha, prop.fadeDelay, seconds);
    else
        FadeInAfterTarget(prop.alpha, prop.fadeDelay, seconds);
    if (prop.alpha != previousAlpha)
        ModelSetAlpha(prop.model.get(), MathRoundU(prop.alpha * 255));
}

void PropsRender(Props& props, f32 seconds, u32 frame, std::vector<HGrModel>& models,
                 std::vector<HGrModel>* refracted) {
    ++props.pass;
    props.rendered.clear();
    props.UpdateSceneTexture();
    u32 speedIndex = frame % std::size(SPEEDS);
    for (Prop* prop : props.toDraw) {
        props.PrepareModel(*prop);
        prop->firstRendered = u32(props.rendered.size());
        // The reflection may have animated the prop in this frame already.
        const f32 elapsed = prop->frame == frame ? 0 : seconds * SPEEDS[speedIndex];
        ModelRender(prop->model.get(), &props.rendered, elapsed, 0);
        speedIndex = (speedIndex + 1) % u32(std::size(SPEEDS));
        prop->renderedCount = u32(props.rendered.size()) - prop->firstRendered;
        prop->frame = frame;
        props.UpdateOpacity(*prop, seconds);
        const auto first = props.rendered.begin() + prop->firstRendered;
        models.insert(models.end(), first, props.rendered.end());
        if (refracted && prop->flags & PROP_REFRACTS)
            refracted->insert(refracted->end(), first, props.rendered.end());
    }
}

// Returns the circles on the ground that the transparent props cover: x, y and the radius.
std::vector<Vec3> PropsGetFaded(const Props& props) {
    std::vector<Vec3> circles;
    for (const Prop* prop : props.toDraw)
        if (prop->alpha < 1 && prop->pass == props.pass)
            circles.push_back({prop->position.x, prop->position.y, prop->file->size.radius * prop->scale});
    return circles;
}

void PropsRenderReflection(Props& props, f32 seconds, u32 frame, std::vector<HGrModel>& models) {
    for (Prop* prop : props.toReflect) {
        props.PrepareModel(*prop);
        ModelRender(prop->model.get(), &models, prop->frame == frame ? 0 : seconds, MODEL_DRAW_KEEP_DETAIL);
        prop->frame = frame;
    }
}

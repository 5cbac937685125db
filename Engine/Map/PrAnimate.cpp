#include "Engine/Graphics/GrModel.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Model/MdlDraw.h"

namespace {

// Equal trees side by side don't sway in step.
constexpr f32 SPEEDS[] = {1, 1.04f, 1.01f, 1.05f, 1.02f, 1.06f, 1.03f};

// What hides the target of the view fades, unless it is too low to hide anybody.
constexpr f32 MIN_FADING_HEIGHT = 36;
constexpr f32 FADED_ALPHA = 0.2f;
constexpr f32 FADE_OUT_RATE = 2, FADE_IN_RATE = 4;              // of its opacity a second
constexpr f32 PATIENCE_OPAQUE = 1.5f, PATIENCE_FADED = 0.5f;    // seconds

} // namespace

void Props::UpdateOpacity(Prop& prop, f32 seconds) {
    const f32 before = prop.alpha;
    if (std::exchange(prop.pass, pass) != pass - 1) {           // comes back into view
        prop.alpha = 1;
        prop.patience = PATIENCE_OPAQUE;
    }
    bool hides = false;
    if (fades && !prop.file->neverFades && prop.file->size.top * prop.scale > MIN_FADING_HEIGHT) {
        f32 from, to;
        const Vec3 circle = {prop.position.x, prop.position.y, prop.file->size.radius * prop.scale};
        if (MathSegmentCircleIntersect2d(circle, {eye.x, eye.y}, {toTarget.x, toTarget.y}, &from, &to))
            for (u32 i = 0; i < prop.renderedCount && !hides; ++i) {
                f32 distance = Vec3Length(toTarget);
                hides = GrModelIntersectRay(rendered[prop.firstRendered + i], eye, direction, 0, distance);
            }
    }
    if (hides) {
        if (prop.patience > 0)
            prop.patience = std::max(prop.patience - seconds, 0.0f);
        else
            prop.alpha = std::max(prop.alpha - FADE_OUT_RATE * seconds, FADED_ALPHA);
    } else if (prop.patience < PATIENCE_FADED) {
        prop.patience = std::min(prop.patience + seconds, PATIENCE_FADED);
    } else {
        prop.alpha = std::min(prop.alpha + FADE_IN_RATE * seconds, 1.0f);
        if (prop.alpha == 1)
            prop.patience = PATIENCE_OPAQUE;
    }
    if (prop.alpha != before)
        ModelSetAlpha(prop.model.get(), MathRoundU(prop.alpha * 255));
}

void PropsRender(Props& props, f32 seconds, u32 frame, std::vector<HGrModel>& models,
                 std::vector<HGrModel>* refracted) {
    ++props.pass;
    props.rendered.clear();
    props.UpdateScene();
    u32 phase = frame % std::size(SPEEDS);
    for (Prop* prop : props.toDraw) {
        props.PrepareModel(*prop);
        prop->firstRendered = u32(props.rendered.size());
        const f32 moved = prop->frame == frame ? 0 : seconds * SPEEDS[phase];
        ModelRender(prop->model.get(), &props.rendered, moved, 0);
        phase = (phase + 1) % u32(std::size(SPEEDS));
        prop->renderedCount = u32(props.rendered.size()) - prop->firstRendered;
        prop->frame = frame;
        props.UpdateOpacity(*prop, seconds);
        const auto first = props.rendered.begin() + prop->firstRendered;
        models.insert(models.end(), first, props.rendered.end());
        if (refracted && prop->flags & PROP_REFRACTS)
            refracted->insert(refracted->end(), first, props.rendered.end());
    }
}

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

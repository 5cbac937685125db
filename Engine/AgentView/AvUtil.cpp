#include "Engine/AgentView/AvUtil.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlPreload.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstEffect.h"
#include "Game/Const/ConstMission.h"

#include <algorithm>
#include <string_view>

namespace IAgentView {

namespace {

struct SequenceVariants {
    u32 name;
    u32 variants[2];
    u32 fallback;
};
constexpr SequenceVariants VARIANTS[] = {
#include "Game/Const/Data/SequenceVariants.txt"
};

Vec3 s_cameraPosition;
Vec2 s_cameraDirection = {1, 0};
u32  s_instanceType = MS_NO_INSTANCE;
const MapRecord* s_map;

}  // namespace

s32 SeqFind(HModel model, u32 id, u32 variant) {
    u32 count, first;
    ModelFindSequence(model, id, count, first);
    if (!count)
        return NO_SEQUENCE;
    const u32 choice = variant ? variant - 1 : RandomU32();
    return s32(first + choice % count);
}

f32 SeqDuration(HModel model, s32 sequence) {
    return sequence == NO_SEQUENCE ? 1 : ModelGetSequenceInfo(model, u32(sequence)).seconds;
}

std::optional<f32> SeqTriggerTime(HModel model, s32 sequence, SeqEvent event) {
    for (const ModelSequenceEvent& found : ModelGetSequenceEvents(model, u32(sequence)))
        if (found.value == event)
            return found.seconds;
    return {};
}

u32 SeqVariant(u32 name, u32 variant) {
    ASSERT(variant <= 2);
    if (variant == 0)
        return name;
    const auto row = std::ranges::find(VARIANTS, name, &SequenceVariants::name);
    return row == std::end(VARIANTS) ? 0 : row->variants[variant - 1];
}

// Lets models that don't have a sequence play another one, in all stances.
void SeqRegisterFallbacks() {
    constexpr char stances[] = {'b', 'h', 'w', 's', 'u', 't', 'p', 'd', '\0'};      // no stance has the last one
    static constinit bool isDone = false;
    if (std::exchange(isDone, true))
        return;
    std::vector<ModelSequenceFallback> fallbacks;
    for (const SequenceVariants& row : VARIANTS) {
        if (!row.fallback)
            continue;
        for (char letter : stances)
            fallbacks.push_back({SeqAppendLetter(row.name, letter), row.fallback});
    }
    if (!fallbacks.empty())
        ModelSetSequenceFallbacks(fallbacks);
}

bool LinkPointFindAll(HModel model, u32 link, std::span<Vec3> points) {
    static std::vector<Vec3> found;
    found.clear();
    ModelFindLocations(model, link, found);
    if (found.size() < points.size())
        return false;
    std::copy_n(found.begin(), points.size(), points.begin());
    return std::ranges::all_of(points, [](const Vec3& point) { return std::isfinite(Vec3LengthSq(point)); });
}

std::optional<Vec3> LinkPointFind(HModel model, u32 link) {
    Vec3 point;
    return LinkPointFindAll(model, link, {&point, 1}) ? std::optional(point) : std::nullopt;
}

u32  EffectFile(u32 effect) { return effect < EFFECT_COUNT ? ConstEffectGet(effect) : 0; }
bool ModelFileIsReady(u32 file) { return FileIsId(file) && ModelPreload(FileIdToName(file)); }

// Returns null if the model is missing. ModelCreate would replace it by a cylinder, which is useless as an effect.
HandlePtr<HModel> ModelFromFile(u32 file, const Vec3& position, u32 flags) {
    HandlePtr<HModel> model(FileIsId(file) ? ModelCreate(FileIdToName(file), position, flags) : nullptr);
    if (model && !ModelIsLoaded(model.get()))
        model.reset();
    return model;
}

HandlePtr<HModel> CharacterModelFromFile(u32 file, const Vec3& position) {
    return HandlePtr<HModel>(ModelCreate(FileIsId(file) ? FileIdToName(file).text : u"", position,
                                         MODEL_NO_IMPOSTOR | MODEL_LOAD_ASYNC));
}

void ModelTintTeam(HModel model, u32 textureSlot, u32 teamColor) {
    const HandlePtr<HGrTexture> texture(ModelGetTexture(model, textureSlot, nullptr));
    if (!texture || !teamColor)
        return;
    const ColorTransform tint = ConstColorGetTeamTint(teamColor);
    GrTextureAdjust(texture.get(), tint.brightness, tint.contrast, tint.hue, tint.saturation, tint.lightness);
}

const Vec3& CameraPosition() { return s_cameraPosition; }
Vec2 CameraLookFlat() { return s_cameraDirection; }
f32  CameraDistance(const Vec3& point) { return Vec3Length(point - s_cameraPosition); }

// Finds the two points at which a vertical ray meets the ends of the cylinder, as distances along the ray. Returns
// false if it passes the cylinder.
static bool CrossUpright(const Cylinder& cylinder, const Vec3& origin, const Vec3& direction, f32& a, f32& b) {
    if (Vec2Length(Flat(origin) - cylinder.centre) > cylinder.radius)
        return false;
    a = (cylinder.head - origin.z) / direction.z;
    b = (cylinder.foot - origin.z) / direction.z;
    return true;
}

// The same for other rays, and the points at which they meet the side of the cylinder.
static bool CrossSide(const Cylinder& cylinder, const Vec3& origin, const Vec3& direction, f32& a, f32& b) {
    const Vec3 circle = {cylinder.centre.x, cylinder.centre.y, cylinder.radius};
    if (!MathLineCircleIntersect2d(circle, Flat(origin), Flat(direction), &a, &b))
        return false;
    // Between these points, the ray must not be entirely above the head or below the feet. z points down.
    const auto [minZ, maxZ] = std::minmax({origin.z + a * direction.z, origin.z + b * direction.z});
    return maxZ > cylinder.head && minZ < cylinder.foot;
}

// `distance` is the maximum distance, and then that of the hit. It is negative if the ray begins in the cylinder.
bool RayHitsCylinder(const Cylinder& cylinder, const Vec3& origin, const Vec3& direction, f32& distance) {
    const bool isVertical = Vec2LengthSq(Flat(direction)) < 1e-10f;
    f32 a, b;
    const bool hits = isVertical ? CrossUpright(cylinder, origin, direction, a, b)
                                 : CrossSide(cylinder, origin, direction, a, b);
    if (!hits)
        return false;
    const f32 entry = std::min(a, b);
    if (entry > distance)
        return false;
    distance = entry;
    return true;
}

void AgentViewMapLayerInit() {
    s_instanceType = MsCliGetInstanceType();
    s_map = MsCliGetMapId() < MAP_COUNT ? &ConstMissionGet(MsCliGetMapId()) : nullptr;
}
void AgentViewMapLayerShutdown() {
    s_instanceType = MS_NO_INSTANCE;
    s_map = nullptr;
}
bool MapIsOutpost() { return s_instanceType == MS_OUTPOST; }
bool MapIsCombat() { return s_instanceType == MS_COMBAT; }
bool MapHasTeamColors() { return s_map && s_map->flags & MAP_PVP; }
bool MapMarksPlayers() { return s_map && (s_map->kind == 3 || s_map->kind == 19); }

}  // namespace IAgentView

void AgentViewSetCamera(const Vec3& position, const Vec3& target) {
    IAgentView::s_cameraPosition = position;
    Vec2 direction = IAgentView::Flat(target - position);
    if (direction.Normalize())
        IAgentView::s_cameraDirection = direction;
}

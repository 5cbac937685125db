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

// Registers the sequences that models play in place of missing ones, for all stances.
void SeqRegisterFallbacks() {
    constexpr char stances[] = {'b', 'h', 'w', 's', 'u', 't', 'p', 'd', '\0'};      // '\0' isn't the letter of a stance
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

// Returns null if the model is missing. ModelCreate would replace it with a cylinder, which is useless as an effect.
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

// The distances along a ray at which it enters and leaves a cylinder, in any order
struct Crossings { f32 first, second; };

// Finds the two points at which a vertical ray meets the ends of the cylinder. Returns nothing if the ray misses it.
static std::optional<Crossings> CrossEnds(const Cylinder& cylinder, const Vec3& origin, const Vec3& direction) {
    if (Vec2Length(Flat(origin) - cylinder.centre) > cylinder.radius)
        return {};
    return Crossings{(cylinder.head - origin.z) / direction.z, (cylinder.foot - origin.z) / direction.z};
}

// Like `CrossEnds`, but for rays that aren't vertical. Finds the two points at which the ray meets the side of the
// cylinder.
static std::optional<Crossings> CrossSide(const Cylinder& cylinder, const Vec3& origin, const Vec3& direction) {
    const Vec3 circle = {cylinder.centre.x, cylinder.centre.y, cylinder.radius};
    f32 first, second;
    if (!MathLineCircleIntersect2d(circle, Flat(origin), Flat(direction), &first, &second))
        return {};
    // Between these points, the ray must not be entirely above the head or below the feet. z points down.
    const auto [minZ, maxZ] = std::minmax({origin.z + first * direction.z, origin.z + second * direction.z});
    if (maxZ > cylinder.head && minZ < cylinder.foot)
        return Crossings{first, second};
    return {};
}

// Pass the maximum distance in `distance`. If the ray hits, it is set to the distance of the hit. A negative distance
// means that the ray begins in the cylinder or beyond it. The caller decides whether such a hit counts.
bool RayHitsCylinder(const Cylinder& cylinder, const Vec3& origin, const Vec3& direction, f32& distance) {
    const bool isVertical = Vec2LengthSq(Flat(direction)) < 1e-10f;
    const std::optional<Crossings> crossings =
        isVertical ? CrossEnds(cylinder, origin, direction) : CrossSide(cylinder, origin, direction);
    if (!crossings)
        return false;
    const f32 entry = std::min(crossings->first, crossings->second);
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
bool MapMarksPlayers() { return s_map && (s_map->region == 3 || s_map->region == 19); }

}  // namespace IAgentView

void AgentViewSetCamera(const Vec3& position, const Vec3& target) {
    IAgentView::s_cameraPosition = position;
    Vec2 direction = IAgentView::Flat(target - position);
    if (direction.Normalize())
        IAgentView::s_cameraDirection = direction;
}

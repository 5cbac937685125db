#include "Engine/AgentView/AvProj.h"

#include "Engine/AgentView/AvSound.h"
#include "Engine/AgentView/AvStreak.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"

namespace IAgentView {

namespace {

struct Projectile {
    HandlePtr<HModel> model;
    ProjArc arc;
    f32 seconds;
    u32 streak;                         // 0 after it has been created
    f32 elapsed = 0;
};
std::vector<Projectile> s_projectiles;

}  // namespace

std::optional<ProjArc> ProjPlanArc(const Vec3& start, const Vec3& end, f32 seconds, std::span<const Vec3> ground) {
    constexpr f32 defaultGravity = 720, maxGravity = 7200, maxVerticalSpeed = 5000, maxStraightSeconds = 0.25f;
    const Vec2 path = Flat(end - start);
    const f32 length = Vec2Length(path);
    if (ground.empty() || length == 0)
        return {};
    const f32 drop = std::min(ground.back().z, end.z) - start.z;

    // Increase the gravity until the arc is above all points of the ground. The last point is at the end, where the
    // projectile may touch the ground. Very short flights ignore the ground.
    std::span<const Vec3> obstacles;
    if (seconds > maxStraightSeconds)
        obstacles = ground.first(ground.size() - 1);
    f32 gravity = defaultGravity;
    for (const Vec3& point : obstacles) {
        // At the time t, the arc is gravity * bulge above the straight line.
        const f32 t = seconds * Vec2Length(Flat(point - start)) / length, bulge = t * (seconds - t);
        if (bulge > 0) {
            const f32 neededGravity = (start.z + drop * t / seconds - point.z) / bulge;
            gravity = std::max(gravity, std::min(neededGravity, maxGravity));
        }
    }
    const f32 verticalSpeed = drop / seconds - gravity * seconds;
    if (!(std::fabs(verticalSpeed) <= maxVerticalSpeed))
        return {};
    return ProjArc{start, {path.x / seconds, path.y / seconds, verticalSpeed}, gravity};
}

void ProjLaunch(u32 file, const Vec3& start, const Vec3& end, f32 seconds, u32 streak) {
    constexpr f32 minLength = 12, maxLength = 5000;
    constexpr u32 sequenceFlying = 0xF60D3909;
    const f32 length = Vec2Length(Flat(end - start));
    std::vector<Vec3> ground;
    if (!(length >= minLength && length <= maxLength) || seconds <= 0 ||
        !MapQueryTerrainLine(Flat(start), Flat(end), ground))
        return;
    const std::optional<ProjArc> arc = ProjPlanArc(start, end, seconds, ground);
    HandlePtr<HModel> model = arc ? ModelFromFile(file, start) : nullptr;
    if (!model)
        return;
    ModelPlaySequenceById(model.get(), sequenceFlying, MODEL_SEQ_NO_BLEND | MODEL_SEQ_HOLD);
    s_projectiles.push_back({std::move(model), *arc, seconds, streak});
}

// Moves the projectiles. Those that arrive are removed, and their impact is heard.
void ProjCollectModels(std::vector<HGrModel>& models, f32 seconds) {
    constexpr f32 maxSoundDelay = 1;                    // if nothing was drawn for longer, the sound would be late
    std::erase_if(s_projectiles, [&](Projectile& projectile) {
        const ProjArc& arc = projectile.arc;
        projectile.elapsed += seconds;
        const bool hasArrived = projectile.elapsed > projectile.seconds;
        if (hasArrived) {
            if (projectile.elapsed - projectile.seconds < maxSoundDelay)
                AvSoundPlayModelSlot(projectile.model.get(), SOUND_IMPACT, arc.At(projectile.seconds), false);
            return true;
        }
        // The projectile points in the direction of its current velocity.
        const Vec3 forward = Vec3Normalize(arc.velocity + Vec3{0, 0, 2 * arc.gravity * projectile.elapsed});
        const Vec3 up = Vec3Normalize(UP - forward * Vec3Dot(UP, forward));
        ModelSetPositionFacing(projectile.model.get(), arc.At(projectile.elapsed), forward, up);
        ModelRender(projectile.model.get(), &models, seconds, 0);
        // The trail begins when the model is first drawn.
        AvStreakCreate(std::exchange(projectile.streak, 0), projectile.model.get(),
                       projectile.seconds - projectile.elapsed);
        return false;
    });
}

void ProjShutdown() { s_projectiles.clear(); }

}  // namespace IAgentView

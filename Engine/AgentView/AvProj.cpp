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

// Returns the gravity of the arc: the default, or more if it is needed to clear all obstacles, up to a maximum. `drop`
// is the difference of z between start and end, and `length` the horizontal distance. z points down.
f32 FindGravity(const Vec3& start, f32 drop, f32 length, f32 seconds, std::span<const Vec3> obstacles) {
    constexpr f32 defaultGravity = 720, maxGravity = 7200;
    f32 gravity = defaultGravity;
    for (const Vec3& point : obstacles) {
        // At the time t, the arc is gravity * bulge above the straight line.
        const f32 t = seconds * Vec2Length(Flat(point - start)) / length, bulge = t * (seconds - t);
        if (bulge > 0) {
            const f32 neededGravity = (start.z + drop * t / seconds - point.z) / bulge;
            gravity = std::max(gravity, std::min(neededGravity, maxGravity));
        }
    }
    return gravity;
}

// Moves a projectile and adds its model. Returns false if it has arrived, and plays its impact.
bool Advance(Projectile& projectile, f32 seconds, std::vector<HGrModel>& models) {
    constexpr f32 maxSoundDelay = 1;                    // if nothing was drawn for longer, the sound would be late
    const ProjArc& arc = projectile.arc;
    const HModel model = projectile.model.get();
    projectile.elapsed += seconds;
    const f32 remainingSeconds = projectile.seconds - projectile.elapsed;
    if (remainingSeconds < 0) {
        if (-remainingSeconds < maxSoundDelay)
            AvSoundPlayModelSlot(model, SOUND_IMPACT, arc.At(projectile.seconds), false);
        return false;
    }
    // The projectile points in the direction of its current velocity. `gravity` is half of the acceleration.
    const Vec3 velocity = arc.velocity + Vec3{0, 0, 2 * arc.gravity * projectile.elapsed};
    const Vec3 forward = Vec3Normalize(velocity);
    const Vec3 up = Vec3Normalize(UP - forward * Vec3Dot(UP, forward));
    ModelSetPositionFacing(model, arc.At(projectile.elapsed), forward, up);
    ModelRender(model, &models, seconds, 0);
    if (projectile.streak) {                            // the trail begins when the model is first drawn
        AvStreakCreate(projectile.streak, model, remainingSeconds);
        projectile.streak = 0;
    }
    return true;
}

}  // namespace

// On the arc, z(t) = start.z + verticalSpeed * t + gravity * t^2. The vertical speed is chosen to reach the end.
std::optional<ProjArc> ProjPlanArc(const Vec3& start, const Vec3& end, f32 seconds, std::span<const Vec3> ground) {
    constexpr f32 maxVerticalSpeed = 5000, maxStraightSeconds = 0.25f;
    const Vec2 path = Flat(end - start);
    const f32 length = Vec2Length(path);
    if (ground.empty() || length == 0)
        return {};
    // End at the ground or the given point, whichever is higher.
    const f32 drop = std::min(ground.back().z, end.z) - start.z;
    // The last point is at the end, where the projectile may touch the ground. Very short flights ignore the ground.
    std::span<const Vec3> obstacles;
    if (seconds > maxStraightSeconds)
        obstacles = ground.first(ground.size() - 1);
    const f32 gravity = FindGravity(start, drop, length, seconds, obstacles);
    const f32 verticalSpeed = drop / seconds - gravity * seconds;
    const bool isPossible = std::fabs(verticalSpeed) <= maxVerticalSpeed;       // false if it isn't a number, too
    if (!isPossible)
        return {};
    return ProjArc{start, {path.x / seconds, path.y / seconds, verticalSpeed}, gravity};
}

void ProjLaunch(u32 file, const Vec3& start, const Vec3& end, f32 seconds, u32 streak) {
    constexpr f32 minLength = 12, maxLength = 5000;
    constexpr u32 sequenceFlying = 0xF60D3909;
    const f32 length = Vec2Length(Flat(end - start));
    const bool isValid = length >= minLength && length <= maxLength && seconds > 0;
    if (!isValid)
        return;
    std::vector<Vec3> ground;
    if (!MapQueryTerrainLine(Flat(start), Flat(end), ground))
        return;
    const std::optional<ProjArc> arc = ProjPlanArc(start, end, seconds, ground);
    if (!arc)
        return;
    HandlePtr<HModel> model = ModelFromFile(file, start);
    if (!model)
        return;
    ModelPlaySequenceById(model.get(), sequenceFlying, MODEL_SEQ_NO_BLEND | MODEL_SEQ_HOLD);
    s_projectiles.push_back({std::move(model), *arc, seconds, streak});
}

// Moves the projectiles, and removes those that arrive.
void ProjCollectModels(std::vector<HGrModel>& models, f32 seconds) {
    std::erase_if(s_projectiles, [&](Projectile& projectile) { return !Advance(projectile, seconds, models); });
}

void ProjShutdown() { s_projectiles.clear(); }

}  // namespace IAgentView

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
    u32 streak;                         // until that has begun
    f32 elapsed = 0;
};
std::vector<Projectile> s_projectiles;

}  // namespace

std::optional<ProjArc> ProjPlanArc(const Vec3& start, const Vec3& end, f32 seconds, std::span<const Vec3> ground) {
    constexpr f32 usualGravity = 720, mostGravity = 7200, fastestRise = 5000, straightSeconds = 0.25f;
    const Vec2 way = Flat(end - start);
    const f32 length = Vec2Length(way);
    if (ground.empty() || length == 0)
        return {};
    const f32 drop = std::min(ground.back().z, end.z) - start.z;
    f32 gravity = usualGravity;
    for (const Vec3& point : ground.first(seconds > straightSeconds ? ground.size() - 1 : 0)) {
        // At the time t the arc lies gravity * t * (seconds - t) above the straight line.
        const f32 t = seconds * Vec2Length(Flat(point - start)) / length, bulge = t * (seconds - t);
        if (bulge > 0)
            gravity = std::max(gravity, std::min((start.z + drop * t / seconds - point.z) / bulge, mostGravity));
    }
    const f32 rise = drop / seconds - gravity * seconds;
    if (!(std::fabs(rise) <= fastestRise))
        return {};
    return ProjArc{start, {way.x / seconds, way.y / seconds, rise}, gravity};
}

void ProjLaunch(u32 file, const Vec3& start, const Vec3& end, f32 seconds, u32 streak) {
    constexpr f32 shortest = 12, longest = 5000;
    constexpr u32 sequenceFlying = 0xF60D3909;
    const f32 length = Vec2Length(Flat(end - start));
    std::vector<Vec3> ground;
    if (!(length >= shortest && length <= longest) || seconds <= 0 ||
        !MapQueryTerrainLine(Flat(start), Flat(end), ground))
        return;
    const std::optional<ProjArc> arc = ProjPlanArc(start, end, seconds, ground);
    if (HandlePtr<HModel> model = arc ? ModelOfFile(file, start) : nullptr) {
        ModelPlaySequenceById(model.get(), sequenceFlying, MODEL_SEQ_NO_BLEND | MODEL_SEQ_HOLD);
        s_projectiles.push_back({std::move(model), *arc, seconds, streak});
    }
}

void ProjCollectModels(std::vector<HGrModel>& models, f32 seconds) {
    constexpr f32 tooLate = 1;
    std::erase_if(s_projectiles, [&](Projectile& p) {
        p.elapsed += seconds;
        if (p.elapsed > p.seconds) {
            if (p.elapsed - p.seconds < tooLate)
                AvSoundPlayModelSlot(p.model.get(), SOUND_IMPACT, p.arc.At(p.seconds), false);
            return true;
        }
        const Vec3 forward = Vec3Normalize(p.arc.velocity + Vec3{0, 0, 2 * p.arc.gravity * p.elapsed});
        const Vec3 up = Vec3Normalize(UP - forward * Vec3Dot(UP, forward));
        ModelSetPositionFacing(p.model.get(), p.arc.At(p.elapsed), forward, up);
        ModelRender(p.model.get(), &models, seconds, 0);
        AvStreakCreate(std::exchange(p.streak, 0), p.model.get(), p.seconds - p.elapsed);
        return false;
    });
}

void ProjShutdown() { s_projectiles.clear(); }

}  // namespace IAgentView

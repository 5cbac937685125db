#include "Engine/AgentView/AvGhost.h"

#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"

#include <list>

namespace IAgentView {

namespace {

constexpr u32 MODEL_IS_BEAM = 0x200;                                    // a class flag of models
constexpr u32 MODEL_FOLLOWS = 0x10, MODEL_FACES_TARGET = 0x20;          // definition flags of models

struct CGhost {
    HandlePtr<HModel> model;
    Vec3 position;
    Vec2 direction = {1, 0};
    u32  flags = 0;                     // GhostFlag
    u32  source = 0;                    // the agent that it follows
    u32  target = 0;
    bool isBeam = false;                // reaches to the target; otherwise, it faces the target
    f64  endTime = NEVER;
    bool isFading = false;

    void FollowSource(const CAgent& sourceView, const CAgent* targetView);
    void Follow();
};
std::map<GhostId, CGhost> s_ghosts;
GhostId s_lastId;

// A ghost whose file is missing.
struct WaitingGhost {
    PendingGhost ghost;
    f64 queuedAt;
    MissingFiles file{[](u32) {}};      // requests the file
};
std::list<WaitingGhost> s_waiting;

struct {
    GhostId ghost = 0;                  // 0 while its model is missing, or during a cinematic
    std::optional<MapPoint> point;
} s_flags[AV_FLAG_COUNT];
GhostId s_moveMarker;

// Sets the ends of a beam, which its model draws as lightning.
void SetBeamEnds(HModel model, const Vec3& start, const Vec3& end) {
    ModelSetEffectParam(model, MODEL_PARAM_LIGHTNING_FROM, {start.x, start.y, start.z, 0});
    ModelSetEffectParam(model, MODEL_PARAM_LIGHTNING_TO, {end.x, end.y, end.z, 0});
}

// Moves the ghost to the agent that it follows. A beam is stretched from there to its target.
void CGhost::FollowSource(const CAgent& sourceView, const CAgent* targetView) {
    constexpr f32 aboveWater = 0.5f;
    // The attachment point that the ghost's model asks for, if any. It can only be found after the agent was drawn.
    const u32 link = sourceView.WasDrawn() ? ModelGetAttachLocation(model.get()) : 0;
    position = sourceView.Position();
    direction = sourceView.Direction();
    const bool canStretchBeam = isBeam && link && targetView && targetView->WasDrawn();
    if (canStretchBeam) {
        SetBeamEnds(model.get(), sourceView.GetAttachPoint(link), targetView->GetAttachPoint(link));
    } else {
        if (flags & GHOST_AT_CENTRE)
            position = sourceView.Centre();
        if (link)
            position = LinkPointFind(sourceView.Model(), link).value_or(position);
    }
    if (flags & GHOST_ON_WATER)
        position.z = MapGetWaterHeight() - aboveWater;
}

// Moves the ghost with its source, and turns it to its target, if it has them.
void CGhost::Follow() {
    const CAgent *sourceView = FindAgent(source), *targetView = FindAgent(target);
    if (sourceView)
        FollowSource(*sourceView, targetView);
    Vec2 toTarget = targetView && !isBeam ? Flat(targetView->Position() - position) : Vec2{};
    if (toTarget.Normalize())
        direction = toTarget;
}

// Returns the named sequence, or the first one if the model doesn't have it.
s32 FindSequenceOrFirst(HModel model, u32 name) {
    constexpr u32 firstVariant = 1;
    const s32 sequence = SeqFind(model, name, firstVariant);
    if (sequence != NO_SEQUENCE)
        return sequence;
    std::vector<u32> sequences;
    ModelGetSequenceIds(model, sequences);
    return sequences.empty() ? NO_SEQUENCE : 0;
}

// Adds a ghost that plays a sequence. If `seconds` is 0, it lasts as long as the sequence.
CGhost& AddGhost(HandlePtr<HModel> model, u32 sequence, f32 seconds, const Vec3& position) {
    const bool lastsOneSequence = seconds == 0;
    const s32 index = FindSequenceOrFirst(model.get(), sequence);
    if (index != NO_SEQUENCE)
        ModelPlaySequence(model.get(), u32(index), MODEL_SEQ_NO_BLEND | (lastsOneSequence ? MODEL_SEQ_HOLD : 0u));
    ModelSetLayer(model.get(), GR_LAYER_EFFECTS);
    const f64 endTime = ClockNow() + (lastsOneSequence ? SeqDuration(model.get(), index) : seconds);
    return s_ghosts[++s_lastId] = {.model = std::move(model), .position = position, .endTime = endTime};
}

Vec3 GetStartPosition(const PendingGhost& pending) {
    if (pending.position)
        return *pending.position;
    const CAgent* owner = FindAgent(pending.owner);
    if (!owner)
        return {};
    return pending.flags & GHOST_AT_CENTRE ? owner->Centre() : owner->Position();
}

// Attaches an effect to an agent's model, which then draws it and removes it when it is over.
void AttachEffect(const CAgent& owner, HModel effect, u32 location) {
    ModelSetLayer(effect, GR_LAYER_EFFECTS);
    ModelAttach(owner.Model(), location, effect, MODEL_LINK_UNTIL_DONE | MODEL_LINK_OWN_ALPHA);
}

// Adds an effect that isn't attached to its owner. It can still follow the owner, and face its target.
void AddPendingGhost(const PendingGhost& pending, HandlePtr<HModel> model, const Vec3& position, bool isBeam) {
    const u32 definitionFlags = ModelGetDefinitionFlags(model.get());
    ModelTintTeam(model.get(), 0, pending.teamColor);
    if (pending.scale > 0)
        ModelSetScale(model.get(), pending.scale);
    CGhost& ghost = AddGhost(std::move(model), pending.sequence, pending.seconds, position);
    if (pending.position)                               // it stays there
        return;
    ghost.flags = pending.flags;
    ghost.isBeam = isBeam;
    const bool isRequestedToFollow = pending.flags & (GHOST_FOLLOWS | GHOST_ON_WATER);
    const bool followsOwner = isRequestedToFollow || definitionFlags & MODEL_FOLLOWS || isBeam;
    if (followsOwner)
        ghost.source = pending.owner;
    const bool facesTarget = definitionFlags & MODEL_FACES_TARGET;
    if (facesTarget || isBeam)
        ghost.target = pending.target;
}

HandlePtr<HModel> CreateGhostModel(const PendingGhost& pending, const Vec3& position) {
    const u32 soundFlags = pending.flags & GHOST_OWN ? MODEL_PRIVATE_SOUNDS : 0u;
    return ModelFromFile(pending.file, position, MODEL_NO_IMPOSTOR | soundFlags);
}

// Shows an effect: attached to its owner, if that was requested and the model names a location, or as a ghost.
void ShowGhost(const PendingGhost& pending) {
    constexpr u32 linkBothHands = 0x1D0CF4FE;
    const CAgent* owner = FindAgent(pending.owner);
    const Vec3 position = GetStartPosition(pending);
    HandlePtr<HModel> model = CreateGhostModel(pending, position);
    if (!model)
        return;
    const bool isBeam = ModelGetClassFlags(model.get()) & MODEL_IS_BEAM;
    const u32 link = ModelGetAttachLocation(model.get());
    const bool isAttached = pending.flags & GHOST_IS_ATTACHED && owner && link && !isBeam;
    if (isAttached && link == linkBothHands) {
        AttachEffect(*owner, model.get(), MODEL_AT_LEFT_HAND);
        const HandlePtr<HModel> secondModel = CreateGhostModel(pending, position);
        AttachEffect(*owner, secondModel.get(), MODEL_AT_RIGHT_HAND);
    } else if (isAttached) {
        AttachEffect(*owner, model.get(), link);
    } else {
        AddPendingGhost(pending, std::move(model), position, isBeam);
    }
}

// Returns true if the ghost's file and the model of its owner have been loaded.
bool IsReady(const PendingGhost& ghost) {
    const CAgent* owner = FindAgent(ghost.owner);
    return ModelFileIsReady(ghost.file) && FileArchiveHasStream(nullptr, ghost.file, 0) &&
           !(owner && ModelIsLoading(owner->Model()));
}

GhostId PlaceOnGround(u32 file, f32 seconds, const MapPoint& point) {
    if (!ManagerExists() || !IsShown() || !std::isfinite(point.x + point.y))
        return 0;
    return GhostCreate(file, 0, seconds, {point.x, point.y, MapQueryAltitudeValue(point, 1)});
}

u32 GetFlagFile(u32 flag) {
    constexpr u32 files[] = {AV_FILE_FLAG_PARTY, AV_FILE_FLAG_1, AV_FILE_FLAG_2, AV_FILE_FLAG_3};
    return flag < std::size(files) ? files[flag] : AV_FILE_FLAG_1;
}

}  // namespace

GhostId GhostCreate(u32 file, u32 sequence, f32 seconds, const Vec3& position, Vec2 direction) {
    HandlePtr<HModel> model = ModelFromFile(file, position);
    if (!model)
        return 0;
    AddGhost(std::move(model), sequence, seconds, position).direction = direction;
    return s_lastId;
}

void GhostRetire(GhostId ghost) { s_ghosts.erase(ghost); }

void GhostQueue(const PendingGhost& ghost) {
    if (IsReady(ghost))
        return ShowGhost(ghost);
    if (!FileIsId(ghost.file))
        return;
    s_waiting.emplace_back(ghost, ClockNow()).file.Add(ghost.file);
}

void GhostOnAgentRemoved(u32 agent) {
    std::erase_if(s_waiting, [&](const WaitingGhost& waiting) {
        return waiting.ghost.owner == agent || waiting.ghost.target == agent;
    });
    GhostReleaseWater(agent);
}

void GhostPlayOnWater(u32 agent, u32 sequence) {
    for (auto& [id, ghost] : s_ghosts)
        if (ghost.flags & GHOST_ON_WATER && ghost.source == agent && ghost.endTime == NEVER)
            ModelPlaySequenceById(ghost.model.get(), sequence, 0);
}

void GhostReleaseWater(u32 agent) {
    std::erase_if(s_waiting, [&](const WaitingGhost& waiting) {
        return waiting.ghost.owner == agent && waiting.ghost.flags & GHOST_ON_WATER;
    });
    for (auto& [id, ghost] : s_ghosts)
        if (ghost.flags & GHOST_ON_WATER && ghost.source == agent && ghost.endTime == NEVER)
            ghost.endTime = ClockNow();
}

// Shows the ghosts whose files have arrived. Those that have waited for too long are dropped.
static void ShowWaitingGhosts() {
    constexpr f64 maxWaitSeconds = 10;
    std::erase_if(s_waiting, [](const WaitingGhost& waiting) {
        if (!IsReady(waiting.ghost))
            return ClockNow() - waiting.queuedAt > maxWaitSeconds;
        ShowGhost(waiting.ghost);
        return true;
    });
}

// The flags of the party are shown as soon as their models are available.
static void ShowFlags() {
    for (u32 flag = 0; flag < AV_FLAG_COUNT; ++flag) {
        auto& [ghost, point] = s_flags[flag];
        if (point && !ghost && CompositeDataHasModel(GetFlagFile(flag)))
            ghost = PlaceOnGround(GetFlagFile(flag), NEVER, *point);
    }
}

// When a ghost's time is over, only its particles remain until the last one is gone.
static void EndGhosts() {
    for (auto& [id, ghost] : s_ghosts) {
        const bool isOver = ghost.endTime <= ClockNow();
        if (isOver && !ghost.isFading) {
            ghost.isFading = true;
            ghost.endTime = ClockNow() + ModelGetEffectTimeLeft(ghost.model.get(), true);
        }
    }
    std::erase_if(s_ghosts, [](const auto& pair) { return pair.second.endTime <= ClockNow(); });
}

void GhostTick() {
    ShowWaitingGhosts();
    ShowFlags();
    EndGhosts();
}

void GhostCollectModels(std::vector<HGrModel>& models, f32 seconds) {
    for (auto& [id, ghost] : s_ghosts) {
        ghost.Follow();
        ModelSetPositionForward(ghost.model.get(), ghost.position, {ghost.direction.x, ghost.direction.y, 0});
        ModelRender(ghost.model.get(), &models, seconds, ghost.isFading ? MODEL_DRAW_NO_PARTS : 0u);
    }
}

void GhostShutdown() {
    s_ghosts.clear();
    s_waiting.clear();
    for (auto& flag : s_flags)
        flag = {};
}

}  // namespace IAgentView

using namespace IAgentView;

void AgentViewPlaceFlag(u32 flag, const MapPoint& point) {
    AgentViewRemoveFlag(flag);
    s_flags[flag] = {PlaceOnGround(GetFlagFile(flag), NEVER, point), point};
}

void AgentViewRemoveFlag(u32 flag) {
    ASSERT(flag < AV_FLAG_COUNT);
    GhostRetire(std::exchange(s_flags[flag], {}).ghost);
}

void AgentViewPlaceMoveMarker(const MapPoint& point) {
    GhostRetire(s_moveMarker);
    s_moveMarker = PlaceOnGround(AV_FILE_MOVE_MARKER, 0, point);
}

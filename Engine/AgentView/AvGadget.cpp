#include "Engine/AgentView/AvGadget.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvItem.h"
#include "Engine/AgentView/AvProj.h"
#include "Engine/AgentView/AvSelect.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GdCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstEffect.h"

namespace IAgentView {

namespace {

constexpr u32 SEQUENCE_CLOSE = 0x36F05E31, SEQUENCE_OPEN = 0x35E6AE29, SEQUENCE_LAUNCH = 0x6EBF21C4;
constexpr u32 SLOT_TINT = 1, SLOT_EMBLEM = 2;           // texture slots of the model

// Returns how to play a sequence. Unless `flags` has `showFlag`, it is skipped, and only its last pose is shown.
u32 GetPlayFlags(u32 flags, u32 showFlag) {
    const u32 endFlags = flags & AV_GADGET_LOOPS ? 0u : MODEL_SEQ_HOLD;
    const u32 startFlags = flags & showFlag ? 0u : MODEL_SEQ_AT_END | MODEL_SEQ_NO_BLEND;
    return endFlags | startFlags;
}

}  // namespace

CGadget::CGadget(u32 agent, const AvGadgetLook& look) : CAgent(agent, KIND), typeFlags(look.typeFlags) {
    constexpr u32 maxPercent = 255;
    SetModel(CharacterModelFromFile(look.modelFile, Position()), f32(std::min(look.scalePercent, maxPercent)) / 100);
    ModelSetLayer(Model(), GR_LAYER_PROPS);
    Deactivate(0);
}

CGadget::~CGadget() { ItemsAppearFrom(agent); }

void CGadget::Update(f32 seconds) {
    CAgent::Update(seconds);
    const ActionChar* cause = ActionGetEffectCause();
    if (cause && cause->agent == agent)
        ActionSetEffectCause(nullptr);                  // later effects aren't caused by its projectile
}

void CGadget::Flush() {
    m_triggers.Flush();
    m_triggers.Flush();                                 // what was launched arrives
}

bool CGadget::Render(bool isCulled, f32 seconds, std::vector<HGrModel>& models) {
    UpdateAlpha();
    const bool isDrawn = !isCulled && Alpha();
    ModelRender(Model(), isDrawn ? &models : nullptr, seconds, 0);
    m_wasDrawn |= isDrawn;
    return isDrawn;
}

std::optional<f32> CGadget::CategoryTest(u32 mask) const {
    constexpr u32 selectable = 0x2 | 0x4;
    return mask & KIND && typeFlags & selectable && !m_isDisabled ? std::optional(0.0f) : std::nullopt;
}

CAgent::Label CGadget::GetLabel(bool) {
    return {.name = GdCliGetGadgetName(agent), .color = 0xFFFFFF00, .nearColor = 0xC0FFFF00};
}

bool CGadget::Postpone(std::function<void()> command) {
    if (!ModelIsLoading(Model()))
        return false;
    m_postponedCommand = std::move(command);
    return true;
}

s32 CGadget::PlayOpen(u32 flags) {
    const s32 sequence = SeqFind(Model(), SEQUENCE_OPEN, 0);
    if (sequence != NO_SEQUENCE)
        ModelPlaySequence(Model(), u32(sequence), GetPlayFlags(flags, AV_GADGET_SHOW_OPENING));
    return sequence;
}

void CGadget::Activate(u32 flags) {
    if (Postpone([=, this] { Activate(flags); }))
        return;
    m_isOpen = true;
    m_openFlags = flags;
    const s32 sequence = PlayOpen(flags);
    m_triggers.Schedule(TriggerKind::Opened, SeqTriggerTime(Model(), sequence, SEQ_HIT).value_or(0));
}

void CGadget::Deactivate(u32 flags) {
    if (Postpone([=, this] { Deactivate(flags); }))
        return;
    const bool canClose = SeqFind(Model(), SEQUENCE_CLOSE, 1) != NO_SEQUENCE;
    ModelPlaySequenceById(Model(), canClose ? SEQUENCE_CLOSE : 0, GetPlayFlags(flags, AV_GADGET_SHOW_CLOSING));
    m_isOpen = false;
}

void CGadget::Launch() {
    if (Postpone([this] { Launch(); }))
        return;
    const s32 sequence = SeqFind(Model(), SEQUENCE_LAUNCH, 0);
    if (sequence == NO_SEQUENCE)
        LogPrintf(LOG_ERROR, "Gadget lacks launch animation");
    const u32 playedSequence = sequence == NO_SEQUENCE ? 0 : u32(sequence);     // by default, the model's first one
    ModelPlaySequence(Model(), playedSequence, MODEL_SEQ_HOLD);
    const std::optional<f32> launchTime = SeqTriggerTime(Model(), s32(playedSequence), SEQ_HIT);
    if (!launchTime)
        LogPrintf(LOG_ERROR, "Gadget launch animation lacks execute trigger");
    m_triggers.Schedule(TriggerKind::Launch, launchTime.value_or(0));
}

void CGadget::QueueFire(const ActionChar& projectile) {
    m_triggers.FindOrSchedule(TriggerKind::Launch).actions.Add(agent, projectile);
}

void CGadget::QueueProjectileHit(const ActionChar& hit) {
    ActionChar& action = m_triggers.FindOrSchedule(TriggerKind::Arrival, hit.key).actions.Add(agent, hit);
    ActionUnblockCallbacks(action);
    ActionSetEffectCause(&action);
}

void CGadget::FireProjectile(const ActionChar& projectile) {
    constexpr u32 linkMuzzle = 0x884E;
    constexpr f32 probeRadius = 5;
    const MapPoint& target = projectile.point;
    const Vec3 end = {target.x, target.y, MapQueryAltitudeValue(target, probeRadius)};
    ProjLaunch(EffectFile(projectile.id), GetAttachPoint(linkMuzzle), end, projectile.seconds, 0);
    m_triggers.Schedule(TriggerKind::Arrival, projectile.seconds, 0, projectile.key);
}

void CGadget::OnTrigger(CTrigger& trigger) {
    switch (trigger.kind) {
    case TriggerKind::Opened:
        ItemsAppearFrom(agent);
        break;
    case TriggerKind::Launch:                           // holds the projectiles from QueueFire
        for (const ActionChar& projectile : trigger.actions)
            FireProjectile(projectile);
        break;
    case TriggerKind::Arrival:                          // holds the hits from QueueProjectileHit
        for (ActionChar& hit : trigger.actions)
            CChar::ReleaseEffects(hit);
        break;
    default:
        break;
    }
}

void CGadget::OnModelComplete() {
    CAgent::OnModelComplete();
    // Put the new model into its initial state, which also resets `m_isOpen`. Then restore the current state without
    // showing the opening.
    const bool wasOpen = m_isOpen;
    Deactivate(0);
    m_isOpen = wasOpen;
    if (m_isOpen)
        PlayOpen(m_openFlags & AV_GADGET_LOOPS);
    if (const auto command = std::exchange(m_postponedCommand, nullptr))
        command();
    if (m_applyColors)
        m_applyColors();
}

void CGadget::SetTint(u32 teamColor) {
    m_applyColors = [=, this] { Tint(teamColor); };
    m_applyColors();
}
void CGadget::SetEmblem(u32 key) {
    m_applyColors = [=, this] { DrawEmblem(key); };
    m_applyColors();
}

// Tints the emblem texture in the team's colour or, if the model has none, the texture that is meant for tinting.
void CGadget::Tint(u32 teamColor) {
    for (u32 slot : {SLOT_EMBLEM, SLOT_TINT})
        if (HandlePtr<HGrTexture>(ModelGetTexture(Model(), slot, nullptr))) {
            ModelBlitTexture(Model(), slot);
            return ModelTintTeam(Model(), slot, teamColor);
        }
}

// Draws the emblem of a team on the gadget, or only its colour if the team or the model has no emblem. `teamKey` is the
// key by which the server names the team.
void CGadget::DrawEmblem(u32 teamKey) {
    const u32 team = MsCliFindTeam(teamKey, 0);
    if (!team)
        return LogPrintf(LOG_ERROR, "Gadget %u: there is no team %u", agent, teamKey);
    const HandlePtr<HGrTexture> texture(ModelGetTexture(Model(), SLOT_EMBLEM, nullptr));
    const CapeDesign* cape = MsCliGetTeamEmblem(team);
    if (!texture || !cape)
        return Tint(MsCliGetTeamColorIndex(team));
    const auto design = std::bit_cast<CompositeEmblemDesign>(*cape);        // both have the same fields
    ModelBlitTexture(Model(), SLOT_EMBLEM);             // removes the previous emblem
    CompositeDrawEmblem(texture.get(), COMPOSITE_FULL, &design, MsCliGetTeamColorIndex(team));
}

void CGadget::SetDisabled(bool on) {
    m_isDisabled = on;
    if (on)
        SelectAgentLeaving(agent, false);
    RefreshLabelMasks();
}

}  // namespace IAgentView

#include "Engine/AgentView/AvChar.h"

#include "Base/Platform/Pr.h"
#include "Engine/AgentView/AvFootprint.h"
#include "Engine/AgentView/AvItem.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/CharData.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstColor.h"

namespace IAgentView {

namespace {

constexpr u32 SEQUENCE_TALKING = 0x339EC012;

GrColor DarkenColor(GrColor color) { return color - (color >> 2 & 0x3F3F3F); }

}  // namespace

CChar::CChar(u32 agent, u32 definition, u32 player)
    : CAgent(agent, KIND), player(player), m_definition(definition),
      m_isOwn(player && player == MsCliGetPlayerNumber()), m_allegiance(CharCliGetAgentRelation(agent)) {
    CCharData& record = CCharDataGet(agent);
    if (record.level == AV_LEVEL_UNKNOWN)
        record.level = Definition().level;
    shown = record;
    m_isDead = shown.IsDead();
    SetLying(m_isDead);
    BuildComposite();
    ShowComposite();
    if (shown.state & AV_STATE_POSED)
        PlayStartPose();
    ScheduleIdleVariation();
    RefreshPartyFlag();
}

CChar::~CChar() {
    constexpr u32 fadeMs = 250;
    if (m_voice)
        SndStop(m_voice.get(), fadeMs);
    if (!m_isInParty)                                   // the party window still shows party members
        CCharDataReset(agent);
    m_effects.DeleteAll();
    GhostOnAgentRemoved(agent);
    GhostRetire(m_emoteGhost);
    ItemsAppearFrom(agent);
    ItemsDestroyPickedUp(agent);
    EraseAllLinkObjects();
}

bool CChar::IsFemale() const { return CharCliUnpackAppearance(CHAR_SEX, Definition().appearance) == 1; }

void CChar::RefreshPartyFlag() {
    const u32 flags = Definition().flags;
    if (!MapIsCombat())                                 // anybody can join the party here, so treat all as members
        m_isInParty |= player || flags & CHAR_HIREABLE; // those who can no longer be hired remain members
    else if (player)
        m_isInParty = PyCliFindPlayer(0, player);
    else if (flags & CHAR_HIREABLE)
        m_isInParty = PyCliFindHenchman(0, agent);
    else if (flags & CHAR_ALLIED)
        m_isInParty = PyCliFindHero(0, agent);
    else
        m_isInParty = CharCliIsPartyAgent(agent);
}

// ---- Each frame ----

void CChar::Update(f32 seconds) {
    constexpr f32 maxLoadingSeconds = 3;                // don't delay other characters any longer
    CAgent::Update(seconds);
    RefreshAnimations();
    m_modelLoadingSeconds = ModelIsLoading(Model()) ? m_modelLoadingSeconds + seconds : 0;
    if (m_modelLoadingSeconds > 0 && m_modelLoadingSeconds < maxLoadingSeconds)
        return;                                         // wait until the model can show actions and effects
    UpdateWater();
    if (!m_isDead)
        for (PoolDisplay& pool : shown.pools)
            pool.Advance(seconds);
    PlayDueEffects();
    PlayDueActions();
    UpdateMovement();
    UpdateSounds();
    UpdateFade(seconds);
    if (m_slot != SLOT_NAMED && m_slot != SLOT_NAMED_LOOP)
        EndProfessionEmote();
}

// Shows effects on the water when the character that the camera follows goes into it. Removes the effects of any
// character that leaves it.
void CChar::UpdateWater() {
    struct WaterEffects { u32 splash, wake; };
    constexpr WaterEffects effectsByWaterKind[] = {{0, 0}, {43043, 42631}, {74047, 74046}, {0, 143790}};
    const bool wasInWater = m_isInWater;
    m_isInWater = Position().z > MapGetWaterHeight();   // z points down
    if (m_isInWater == wasInWater)
        return;
    if (!m_isInWater)
        return GhostReleaseWater(agent);
    if (!IsFocus())
        return;
    const WaterEffects& effects = effectsByWaterKind[MapGetWaterKind() % std::size(effectsByWaterKind)];
    QueueGhostOn(effects.splash);
    GhostQueue({.file = effects.wake,
                .owner = agent,
                .flags = GHOST_ON_WATER | GHOST_OWN,
                .sequence = SlotHas(SLOT_IS_MOVING) ? SEQUENCE_WAKE : SEQUENCE_RIPPLES,
                .seconds = NEVER});
}

// Returns true if the character glides over the ground in the pose of an attack or a skill that has already hit.
bool CChar::IsGliding() {
    using enum TriggerKind;
    const bool isActing = SlotHas(SLOT_IS_ATTACK | SLOT_IS_CASTING) || m_slot == SLOT_SKILL_ATTACK;
    if (!isActing || Velocity() == Vec2())
        return false;
    return std::ranges::none_of(std::array{StartAttack, StartCast, BeforeHit, Hit, Release},
                                [this](TriggerKind kind) { return m_triggers.Find(kind); });
}

void CChar::UpdateMovement() {
    const AnimSlot slot = ChooseMoveSlot();
    if (slot == SLOT_NONE) {
        if (!SlotHas(SLOT_IS_MOVING))
            return;
        if (player)
            ScheduleIdleVariation();
        PlaySlot(ChooseIdleSlot());
        return;
    }
    if (slot != m_slot && (CanPlay(slot) || IsGliding()))
        PlaySlot(slot);
    if (m_isOwn && !MsCliIsObserving() && !IsObserving())
        AvFootprintRecordTrail(Flat(Position()));
}

void CChar::UpdateSounds() {
    if (m_voice && !SndIsPlaying(m_voice.get()))
        m_voice.reset();
    if (m_voice)
        SndSetPosition(m_voice.get(), Position());
    if (m_loopSound && !SndIsPlaying(m_loopSound.get()))
        AttachLoopSound(nullptr);
    if (m_loopSound)
        ModelSetLayerPosition(Model(), SEQUENCE_TALKING, std::min(SndGetLoudness(m_loopSound.get()), 1.0f));
}

void CChar::AttachLoopSound(HSound sound) {
    if (m_loopSound)
        ModelUnlayerSequence(Model(), SEQUENCE_TALKING);
    m_loopSound.reset(sound ? HandleDuplicate(sound) : nullptr);
    if (m_loopSound)
        ModelLayerSequence(Model(), SEQUENCE_TALKING, 1, MODEL_SEQ_HOLD | MODEL_SEQ_FROZEN);
}

void CChar::PlayVoice(const char16_t* file, u32 flags) {
    if (m_voice && SndIsPlaying(m_voice.get()))
        return;
    m_voice.reset(
        SndPlayAt(file, (flags & ~SND_NO_HANDLE) | SND_MOVES | (player ? u32(SND_HAS_PRIORITY) : 0), Position(), 0));
    if (flags & SND_LOUDNESS)
        AttachLoopSound(m_voice.get());
}

void CChar::SetFade(f32 alpha, u32 ms) {
    m_fadeTarget = alpha;
    if (ms == 0)
        m_fade = alpha;
    m_fadeRate = ms ? std::fabs(alpha - m_fade) * 1000 / f32(ms) : 0;
    SetAlphaTarget(u32(m_fade * 255));
    m_fadesInCinematics = m_fade < 1;
}

// Changes the alpha only during a fade, because the camera sets it, too.
void CChar::UpdateFade(f32 seconds) {
    if (m_fade == m_fadeTarget)
        return;
    const f32 step = m_fadeRate * seconds;
    m_fade = m_fade < m_fadeTarget ? std::min(m_fade + step, m_fadeTarget) : std::max(m_fade - step, m_fadeTarget);
    SetAlphaTarget(u32(m_fade * 255));
    m_fadesInCinematics = m_fade < 1;
}

void CChar::SetDead(bool on) {
    m_isDead = on;
    SetLying(on);
}

// Creates the shadow when the character begins to cast one, and removes it when the character no longer does.
void CChar::UpdateShadow(bool isCulled, f32 distance) {
    constexpr u32 noShadowFlag = 0x20;                  // of a model's class flags
    const bool isVisible = !isCulled && Alpha() && distance <= CShadow::GetMaxDistance();
    const bool castsShadow =
        isVisible && !(shown.state & AV_STATE_POSED) && !(ModelGetClassFlags(Model()) & noShadowFlag);
    if (!castsShadow)
        m_shadow.reset();
    else if (!m_shadow && m_slot != SLOT_DEAD)
        m_shadow = std::make_unique<CShadow>(Model(), Position(), IsFocus());
}

// Advances the animation, and adds the models of the character to `models` unless it is culled. Returns true if it is
// drawn.
bool CChar::Render(bool isCulled, f32 seconds, std::vector<HGrModel>& models) {
    UpdateAlpha();
    StartSequence();
    const f32 distance = CameraDistance(Position());
    UpdateShadow(isCulled, distance);
    if (isCulled) {
        ModelRender(Model(), nullptr, seconds * m_speed, 0);    // only advances the animation
        return false;
    }
    // Draw the shadow first, in the same pose as the character. If this draws the model, its animation advances, too.
    const bool hasAdvanced =
        m_shadow && m_shadow->Update(Model(), Position(), Point().plane, seconds, m_speed, distance);
    ModelRender(Model(), &models, hasAdvanced ? 0 : seconds * m_speed, 0);
    DrawBar(models);
    const bool isFirstTime = !m_wasDrawn;
    m_wasDrawn = true;
    if (isFirstTime)
        RefreshEmblem();                                // needs a model that was drawn
    return true;
}

void CChar::DrawBar(std::vector<HGrModel>& models) {
    constexpr f32 minDistance = 100, maxDistance = 3000;
    const f32 distance = CameraDistance(Position()), health = shown.pools[AG_POOL_HEALTH].Fraction();
    if (m_isDead || m_isOwn || MapIsOutpost() || !IsShown() || distance < minDistance || distance > maxDistance)
        return;
    if (Has(VIEW_MARKED) || health < 1)
        m_bar.Draw(Position() + UP * Height(), {health, NameColor(false), Has(VIEW_MARKED), Has(VIEW_SELECTED)},
                   models);
}

// ---- Picking, colours and name ----

bool CChar::HitTest(const Vec3& origin, const Vec3& direction, f32& distance) const {
    // A standing character is hit between its feet and its head, a dead one near the ground.
    const f32 z = Position().z, fifth = Height() / 5;
    const f32 top = z - (m_isDead ? 1 : 4) * fifth, bottom = m_isDead ? z : z - fifth;
    return RayHitsCylinder({Flat(Position()), Radius(), top, bottom}, origin, direction, distance);
}

// Returns the flags of all categories that include the character.
u32 CChar::GetCategories() const {
    constexpr u32 byAllegiance[] = {AV_ALLIES, AV_ANIMALS, AV_ENEMIES, AV_FRIENDS, AV_MINIONS, AV_RESIDENTS};
    u32 categories = byAllegiance[m_allegiance - CHAR_RELATION_ALLY];
    if (player)
        categories |= AV_PLAYERS;
    if (m_marker)
        categories |= AV_MARKED;
    if (Definition().flags & CHAR_HIREABLE)
        categories |= AV_HIREABLE;
    return categories;
}

// Returns true if the character can't be selected, or if `mask` excludes it.
bool CChar::IsExcluded(u32 mask) const {
    const u32 flags = Definition().flags, side = m_allegiance - CHAR_RELATION_ALLY;
    if (flags & CHAR_UNSELECTABLE || (mask & AV_NO_FOCUS && IsFocus()))
        return true;
    // Each allegiance has two flags, which exclude its living and its dead characters.
    const u32 exclusion = (m_isDead ? AV_NO_DEAD_ALLIES : AV_NO_LIVING_ALLIES) << side;
    if (mask & exclusion)
        return true;
    if (!m_isDead)
        return false;
    const bool isUsed = shown.state & AV_STATE_USED;
    return !(flags & CHAR_LEAVES_CORPSE) || (isUsed && mask & AV_NO_USED_CORPSES);
}

// Returns the character's rank, or nothing if it doesn't match `mask`. When the player picks or cycles through
// characters, those with a lower rank are preferred.
std::optional<f32> CChar::CategoryTest(u32 mask) const {
    constexpr f32 preferredRank = 0, lastRank = 1;
    if (IsExcluded(mask) || !(mask & GetCategories()))
        return {};

    const bool isDeadLast = m_isDead && mask & AV_DEAD_LAST;
    const bool isResidentLast = m_allegiance == CHAR_RELATION_RESIDENT && mask & AV_RESIDENTS_LAST;
    return isDeadLast || isResidentLast ? lastRank : preferredRank;
}

// Returns the colour of a player's name in an outpost. It depends on whether the player has a party.
static GrColor GetPlayerNameColor(u32 player, bool isOwn) {
    constexpr GrColor ownColor = 0xFF40FF40, aloneColor = 0xFF9BBEFF, partyColor = 0xFF6060FF;
    if (isOwn)
        return ownColor;
    const u32 partySize = CharCliGetLeaderLink(player).partySize;
    return partySize <= 1 ? aloneColor : partyColor;
}

static GrColor GetTeamColor(u32 teamColor, bool isLight) {
    if (isLight)
        return ConstColorGetTeamColorAlt(teamColor).Argb();
    return ConstColorGetTeamColor(teamColor).Argb();
}

GrColor CChar::NameColor(bool isLight) const {
    constexpr GrColor grey = 0xFFA0A0A0, enemy = 0xFFFF0000, resident = 0xFFA0FF00, ally = 0xFF00FF00;
    if (player && MapIsOutpost())
        return GetPlayerNameColor(player, m_isOwn);
    const bool hasTeams = MapIsCombat() && MapHasTeamColors();
    const bool isEnemy = m_allegiance == CHAR_RELATION_ENEMY;
    const bool isTeamKnown = shown.teamColor != 0;
    if (hasTeams && isTeamKnown) {
        const GrColor color = GetTeamColor(shown.teamColor, isLight);
        return m_isDead ? DarkenColor(color) : color;
    }
    const bool isEnemyOfUnknownTeam = hasTeams && isEnemy && MsCliGetTeamCount() > 1;
    if (m_isDead || isEnemyOfUnknownTeam)
        return grey;
    if (isEnemy)
        return enemy;
    return m_allegiance == CHAR_RELATION_RESIDENT ? resident : ally;
}

CAgent::Ring CChar::GetRing(bool isStrong) const {
    return {WithAlpha(NameColor(false), isStrong ? 192 : 96),
            MapHasTeamColors() && m_allegiance == CHAR_RELATION_ENEMY};
}

// Returns the name as an encoded string. A player's name is followed by the tag of the guild, and a dead creature is
// called a corpse.
const char16_t* CChar::Name() const {
    constexpr u32 textCorpse = 2027, textTag = 2067, textOwnTag = 2068, textAlliedTag = 32577;
    const char16_t* name = CharCliGetAgentName(agent);
    if (!player)
        return m_isDead ? TextEncodeIdArgs(textCorpse, {{TextEncoded1, name}}) : name;
    // The server can send another name for the player's character, which is then shown without a tag.
    const bool hasSeparateName = m_isOwn && CharCliGetOwnName();
    const char16_t* tag = shown.guild && !hasSeparateName ? GuCliGetGuildTag(shown.guild) : nullptr;
    if (!tag)
        return name;
    u32 text = textTag;
    if (MapIsOutpost() && shown.guild == GuCliGetOwnGuildIndex())
        text = textOwnTag;
    else if (MapIsOutpost() && GuCliGetAllianceKind(shown.guild) > GUILD_ALLY_INVITED)
        text = textAlliedTag;
    return TextEncodeIdArgs(text, {{TextEncoded1, name}, {TextStr2, tag}});
}

CAgent::Label CChar::GetLabel(bool withDescription) {
    const GrColor color = NameColor(true);
    Label label = {.name = Name(), .color = color, .nearColor = WithAlpha(color, 192)};
    const u32 title = withDescription && player && MapIsOutpost() ? CharCliGetPlayerGroupValue(player) : 0;
    if (title) {
        label.description = CharCliGetTitleTrackText(title, IsFemale(), true);
        label.descriptionColor = DarkenColor(color);
    }
    return label;
}

}  // namespace IAgentView

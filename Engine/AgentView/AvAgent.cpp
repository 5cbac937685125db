#include "Engine/AgentView/AvAgent.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvSelect.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Const/ConstSkill.h"

namespace IAgentView {

namespace {

constexpr f32 NEAR_DISTANCE = 1500, FADE_DISTANCE = 4750;
constexpr f32 ABOVE_GROUND = 1;

Vec2 GetAgentDirection(u32 agent) {
    const Vec2 direction = AgGetDirection(agent);
    return direction == Vec2{} ? Vec2{1, 0} : direction;
}

}  // namespace

CAgent::CAgent(u32 agent, u32 kind) : agent(agent), kind(kind), m_flags(IsShown() ? 0u : VIEW_HIDDEN) {
    m_point = AgGetPosition(agent);
    m_direction = GetAgentDirection(agent);
    m_velocity = AgGetVelocity(agent);
    QueryGround();
}

CAgent::~CAgent() {
    if (m_sentLabel)
        NotifyWindows(UI_MSG_LABEL_HIDDEN, agent);
}

bool CAgent::IsFocus() const { return agent == AgentViewGetFocusAgent(); }

// ---- Position ----

void CAgent::Update(f32 seconds) {
    if (m_isModelWaiting && !ModelIsFileMissing(m_model.get()))
        OnModelComplete();
    if (!AgExists(agent))
        return;
    const bool hasTurned = Turn(seconds);
    if (Move() || hasTurned) {
        PlaceModel();
        if (m_ring)
            MapOverlaySetPosition(m_ring.get(), m_point, m_direction);
    }
    SetFlag(VIEW_NEAR, Vec3LengthSq(m_position - GetReferencePoint()) < NEAR_DISTANCE * NEAR_DISTANCE);
    UpdateLabel();
}

// The agent itself turns immediately. Its view follows, faster for larger angles.
bool CAgent::Turn(f32 seconds) {
    constexpr f32 degree = PI / 180, minSpeed = 5, speedPerRadian = 20 / PI;
    const Vec2 newDirection = GetAgentDirection(agent);
    m_turning = 0;
    if (newDirection == m_direction)
        return false;
    const f32 angle = std::atan2(m_direction.y, m_direction.x);
    const f32 remainingAngle = std::remainder(std::atan2(newDirection.y, newDirection.x) - angle, TURN);
    const f32 step = seconds * std::max(minSpeed, std::fabs(remainingAngle) * speedPerRadian);
    m_turning = remainingAngle > 0 ? 1 : -1;
    if (std::fabs(remainingAngle) < std::max(step, degree))
        m_direction = newDirection;
    else
        m_direction = {std::cos(angle + f32(m_turning) * step), std::sin(angle + f32(m_turning) * step)};
    return true;
}

bool CAgent::Move() {
    const MapPoint point = AgGetPosition(agent);
    m_velocity = point.Flat() == m_point.Flat() ? Vec2{} : (AgGetVelocity(agent) + m_velocity) * 0.5f;
    // If no ground was found, try again, because the prop that the agent stands on may still be loading.
    if (point == m_point && (m_hasGround || point.plane == 0))
        return false;
    m_point = point;
    QueryGround();
    return true;
}

void CAgent::QueryGround() {
    f32  altitude;
    Vec3 normal = UP;
    m_hasGround = MapQueryAltitude(m_point, Radius() / 4, altitude, &normal);
    m_position = {m_point.x, m_point.y, m_hasGround ? altitude - ABOVE_GROUND : m_position.z};
    if (m_hasGround)
        m_groundNormal = normal;
}

// Returns the direction of the model's vertical axis.
Vec3 CAgent::GetUpDirection() const {
    constexpr u32 followsGround = 0x8;                  // flag of a model's definition: pitches with the ground
    if (m_isLying)
        return m_groundNormal;
    if (!(ModelGetDefinitionFlags(m_model.get()) & followsGround))
        return UP;
    // Pitch with the slope in the agent's direction, but don't lean to the side.
    const Vec2 slope = m_direction * Vec2Dot(Flat(m_groundNormal), m_direction);
    return {slope.x, slope.y, -std::sqrt(std::max(1 - Vec2LengthSq(slope), 0.0f))};
}

// Tilts a horizontal direction so that it is at a right angle to `up`. z points down, so `up.z` is negative.
static Vec3 TiltForward(Vec2 direction, const Vec3& up) {
    const Vec3 forward = {-direction.x * up.z, -direction.y * up.z, Vec2Dot(direction, Flat(up))};
    return Vec3Normalize(forward);
}

void CAgent::PlaceModel() {
    if (!m_model)
        return;
    const Vec3 up = GetUpDirection();
    ModelSetPositionFacing(m_model.get(), m_position, TiltForward(m_direction, up), up);
    ModelSetImpostorDistance(m_model.get(), m_isLying ? NEVER : 0);             // the impostor's image is upright
}

// Replaces the model. The new one gets the agent's scale, transparency and highlight.
void CAgent::SetModel(HandlePtr<HModel> model, f32 scale) {
    if (m_model && m_isHighlighted)
        ModelRemoveEffect(m_model.get(), EFFECT_HIGHLIGHT);
    m_model = std::move(model);
    m_isModelWaiting = ModelIsFileMissing(m_model.get());
    constexpr u32 narrowSize = 1;
    m_size = ModelGetFileVector(m_model.get(), narrowSize);
    m_scale = scale > 0 ? scale : 1;
    ModelSetScale(m_model.get(), m_scale);
    ModelSetAlpha(m_model.get(), m_alpha);
    if (m_isHighlighted)
        ModelAddEffect(m_model.get(), EFFECT_HIGHLIGHT);
    QueryGround();
    PlaceModel();
    RefreshRing();
}

// Sets the model again, because `SetModel` reads its size and other properties from the files that were missing.
void CAgent::OnModelComplete() { SetModel(HandlePtr<HModel>(HandleDuplicate(m_model.get())), m_scale); }

void CAgent::SetLying(bool on) {
    m_isLying = on;
    PlaceModel();
}

void CAgent::UpdateAlpha() {
    const f32 visibility = (VIEW_DISTANCE - CameraDistance(m_position)) / (VIEW_DISTANCE - FADE_DISTANCE);
    const u32 fullAlpha = AgentViewIsCinematic() && !m_fadesInCinematics ? 255 : m_targetAlpha;
    const u32 alpha = visibility > 0 ? MathRoundU(f32(fullAlpha) * std::min(visibility, 1.0f)) : 0;
    if (std::exchange(m_alpha, alpha) != alpha)
        ModelSetAlpha(m_model.get(), alpha);
}

Vec3 CAgent::GetAttachPoint(u32 link) const {
    return m_wasDrawn ? LinkPointFind(m_model.get(), link).value_or(Centre()) : Centre();
}

// ---- Hit tests ----

bool CAgent::HitTest(const Vec3& origin, const Vec3& direction, f32& distance) const {
    return RayHitsCylinder({Flat(m_position), Radius(), m_position.z - Height(), m_position.z}, origin, direction,
                           distance);
}

// For each unit of distance from the origin, `tolerance` is added to the agent's radius, top and bottom.
bool CAgent::HitCylinder(const Vec3& origin, const Vec3& direction, f32 length, f32 tolerance) const {
    if (m_alpha == 0)
        return false;
    const Vec2 toAgent = Flat(m_position - origin), flatDirection = Flat(direction);
    const f32 flatLengthSq = Vec2LengthSq(flatDirection);
    const bool isVertical = flatLengthSq < 1e-10f;
    if (isVertical)
        return Vec2Length(toAgent) <= Radius();
    // The distance along the ray at which it is nearest to the agent, as seen from above
    const f32 rayDistance = Vec2Dot(toAgent, flatDirection) / flatLengthSq;
    if (rayDistance > length)
        return false;
    const f32 margin = rayDistance * tolerance;
    // The distance between the ray and the agent's axis, but divided by the squared length instead of the length. Steep
    // rays therefore have to pass closer to the agent. Keep this, because it decides which names the pointer shows.
    const f32 sideDistance = std::fabs(flatDirection.x * toAgent.y - toAgent.x * flatDirection.y) / flatLengthSq;
    const bool isBesideAgent = sideDistance <= Radius() + margin;
    // z points down, so the top of the agent has the smaller value.
    const f32 z = origin.z + rayDistance * direction.z;
    const f32 top = m_position.z - Height(), bottom = m_position.z;
    const bool isAtHeight = z >= top - margin && z <= bottom + margin;
    return isBesideAgent && isAtHeight;
}

// ---- Label and ring ----

void CAgent::SetFlag(u32 flags, bool on) {
    const u32 oldFlags = m_flags;
    m_flags = on ? m_flags | flags : m_flags & ~flags;
    if (m_flags != oldFlags)
        UpdateLabel();
}

void CAgent::RefreshLabelMasks() {
    if (FindAgent(agent) != this)
        return;                                         // only views that can be found have labels
    SetFlag(VIEW_LABELLED, GetLabelMask() && CategoryTest(GetLabelMask()));
    SetFlag(VIEW_LABELLED_NEAR, GetNearLabelMask() && CategoryTest(GetNearLabelMask()));
}

// Labels with a higher priority are in front.
s32 CAgent::GetLabelPriority() const {
    constexpr s32 usual = -6, selected = -5, highlighted = -4;
    if (Has(VIEW_HIGHLIGHTED))
        return highlighted;
    return Has(VIEW_SELECTED) ? selected : usual;
}

void CAgent::HideLabel() {
    if (!m_sentLabel)
        return;
    m_sentLabel.reset();
    NotifyWindows(UI_MSG_LABEL_HIDDEN, agent);
}

// Shows, changes or hides the agent's label if anything about it has changed. The label is shown if something requests
// it or if the agent is near.
void CAgent::UpdateLabel() {
    constexpr u32 glowEffect = 0x100;                   // a font effect
    const bool isRequested = Has(VIEW_LABELLED | VIEW_MARKED | VIEW_HOVERED);
    const bool isNear = Has(VIEW_LABELLED_NEAR) && Has(VIEW_NEAR) && !Has(VIEW_NO_NEAR_LABEL);
    const bool isShown = !Has(VIEW_HIDDEN) && (isRequested || isNear);
    if (!isShown)
        return HideLabel();
    const Label label = GetLabel(Has(VIEW_HIGHLIGHTED));
    if (!label.name)
        return;

    const bool isStrong = label.isAlwaysStrong || isRequested;
    const AtNameRecord record = {.agent = agent,
                                 .hasBackground = isStrong,
                                 .isInteractive = isStrong,
                                 .name = label.name,
                                 .priority = GetLabelPriority(),
                                 .nameColor = isRequested ? label.color : label.nearColor,
                                 .nameEffects = Has(VIEW_HIGHLIGHTED) ? glowEffect : 0,
                                 .description = label.description,
                                 .descriptionColor = label.descriptionColor};
    SendLabel(record);
}

// Notifies the windows if the label differs from the one that they have.
void CAgent::SendLabel(const AtNameRecord& record) {
    SentLabel newLabel = {.name = record.name,
                          .description = record.description ? record.description : u"",
                          .colors = {record.nameColor, record.descriptionColor},
                          .priority = record.priority,
                          .isStrong = record.hasBackground};
    if (m_sentLabel == newLabel)
        return;
    const bool isNew = !m_sentLabel;
    m_sentLabel = std::move(newLabel);
    NotifyWindows(isNew ? UI_MSG_LABEL_SHOWN : UI_MSG_LABEL_CHANGED, record);
}

void CAgent::SetSelectHighlight(bool on) {
    if (on == Has(VIEW_SELECTED))
        return;
    SetFlag(VIEW_SELECTED, on);
    RefreshRing();
}

void CAgent::SetTargetHighlight(bool on) {
    if (on == Has(VIEW_HIGHLIGHTED))
        return;
    m_isHighlighted = on && !IsFocus();
    (m_isHighlighted ? ModelAddEffect : ModelRemoveEffect)(m_model.get(), EFFECT_HIGHLIGHT);
    SetFlag(VIEW_HIGHLIGHTED, on);
    if (!Has(VIEW_SELECTED))
        RefreshRing();
}

void CAgent::RefreshRing() {
    m_ring.reset();
    if (!Has(VIEW_SELECTED | VIEW_HIGHLIGHTED) || !IsShown())
        return;
    const Ring ring = GetRing(Has(VIEW_SELECTED));
    m_ring = SelectRingCreate(ring.isHostile, Radius());
    MapOverlaySetPosition(m_ring.get(), m_point, m_direction);
    MapOverlaySetColor(m_ring.get(), ring.color);
}

// ---- Text and numbers above it ----

bool CAgent::ShowsFloats() const {
    return IsShown() && CameraDistance(m_position) <= VIEW_DISTANCE && m_targetAlpha >= 2;
}

void CAgent::FloatText(u32 floatKind, const char16_t* text, GrColor color, u32 font) const {
    if (ShowsFloats())
        NotifyWindows(UI_MSG_FLOAT_TEXT, AtFloatRecord{agent, floatKind, text, color, font, false});
}

void CAgent::FloatNumber(u32 floatKind, s32 value, u32 source, u32 skill) const {
    constexpr u32 CAPTION_FONT = 7;
    if (!ShowsFloats())
        return;
    AtModelNumberRecord record = {.agent = agent, .kind = floatKind, .source = source, .value = value};
    if (skill && skill < SKILL_COUNT) {
        record.caption = TextEncodeId(ConstSkillGet(skill).name);
        record.captionFont = CAPTION_FONT;
        record.skill = skill;
        record.iconMode = ShowsSkillNames() ? AT_ICON_CAPTION : AT_ICON_BESIDE;
    }
    NotifyWindows(UI_MSG_FLOAT_NUMBER, record);
}

void CAgent::FloatWord(u32 floatKind, const char16_t* text, GrColor color, u32 font) const {
    if (ShowsFloats())
        NotifyWindows(UI_MSG_FLOAT_WORD, AtModelTextRecord{agent, floatKind, text, color, font});
}

}  // namespace IAgentView

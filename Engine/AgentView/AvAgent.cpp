#include "Engine/AgentView/AvAgent.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvSelect.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Const/ConstSkill.h"

namespace IAgentView {

namespace {

constexpr f32 NEAR_DISTANCE = 1500, FADE_DISTANCE = 4750;
constexpr f32 ABOVE_GROUND = 1;

Vec2 DirectionOf(u32 agent) {
    const Vec2 direction = AgGetDirection(agent);
    return direction == Vec2{} ? Vec2{1, 0} : direction;
}

}  // namespace

CAgent::CAgent(u32 agent, u32 kind) : agent(agent), kind(kind), m_flags(IsShown() ? 0u : VIEW_HIDDEN) {
    m_point = AgGetPosition(agent);
    m_direction = DirectionOf(agent);
    m_velocity = AgGetVelocity(agent);
    QueryGround();
}

CAgent::~CAgent() {
    if (m_label)
        NotifyWindows(UI_MSG_LABEL_HIDDEN, agent);
}

bool CAgent::IsFocus() const { return agent == AgentViewGetFocusAgent(); }

// ---- Where it stands ----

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
    TellLabel();
}

// The agent turns at once; its figure follows, the faster the further it has to.
bool CAgent::Turn(f32 seconds) {
    constexpr f32 degree = PI / 180, slowest = 5, perRadian = 20 / PI;
    const Vec2 wanted = DirectionOf(agent);
    m_turning = 0;
    if (wanted == m_direction)
        return false;
    const f32 angle = std::atan2(m_direction.y, m_direction.x);
    const f32 way = std::remainder(std::atan2(wanted.y, wanted.x) - angle, TURN);
    const f32 step = seconds * std::max(slowest, std::fabs(way) * perRadian);
    m_turning = way > 0 ? 1 : -1;
    if (std::fabs(way) < std::max(step, degree))
        m_direction = wanted;
    else
        m_direction = {std::cos(angle + f32(m_turning) * step), std::sin(angle + f32(m_turning) * step)};
    return true;
}

bool CAgent::Move() {
    const MapPoint point = AgGetPosition(agent);
    m_velocity = point.Flat() == m_point.Flat() ? Vec2{} : (AgGetVelocity(agent) + m_velocity) * 0.5f;
    if (point == m_point && (m_hasGround || point.plane == 0))      // a prop to stand on may still come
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

void CAgent::PlaceModel() {
    constexpr u32 followsGround = 0x8;                  // of a model's definition: it pitches, but never rolls
    if (!m_model)
        return;
    Vec3 up = UP;
    if (m_isLying) {
        up = m_groundNormal;
    } else if (ModelGetDefinitionFlags(m_model.get()) & followsGround) {
        const Vec2 along = m_direction * Vec2Dot(Flat(m_groundNormal), m_direction);
        up = {along.x, along.y, -std::sqrt(std::max(1 - Vec2LengthSq(along), 0.0f))};
    }
    const Vec3 forward = {-m_direction.x * up.z, -m_direction.y * up.z, Vec2Dot(m_direction, Flat(up))};
    ModelSetPositionFacing(m_model.get(), m_position, Vec3Normalize(forward), up);
    ModelSetImpostorDistance(m_model.get(), m_isLying ? NEVER : 0);             // its picture stands
}

void CAgent::SetModel(HandlePtr<HModel> model, f32 scale) {
    if (m_model && m_glows)
        ModelRemoveEffect(m_model.get(), EFFECT_HIGHLIGHT);
    m_model = std::move(model);
    m_isModelWaiting = ModelIsFileMissing(m_model.get());
    m_size = ModelGetFileVector(m_model.get(), 1);
    m_scale = scale > 0 ? scale : 1;
    ModelSetScale(m_model.get(), m_scale);
    ModelSetAlpha(m_model.get(), m_alpha);
    if (m_glows)
        ModelAddEffect(m_model.get(), EFFECT_HIGHLIGHT);
    QueryGround();
    PlaceModel();
    RefreshRing();
}

void CAgent::OnModelComplete() { SetModel(HandlePtr<HModel>(HandleDuplicate(m_model.get())), m_scale); }

void CAgent::SetLying(bool on) {
    m_isLying = on;
    PlaceModel();
}

void CAgent::UpdateAlpha() {
    const f32 near = (VIEW_DISTANCE - CameraDistance(m_position)) / (VIEW_DISTANCE - FADE_DISTANCE);
    const u32 wanted = AgentViewIsCinematic() && !m_fadesInCinematics ? 255 : m_targetAlpha;
    const u32 alpha = near > 0 ? MathRoundU(f32(wanted) * std::min(near, 1.0f)) : 0;
    if (std::exchange(m_alpha, alpha) != alpha)
        ModelSetAlpha(m_model.get(), alpha);
}

Vec3 CAgent::GetAttachPoint(u32 link) const {
    return m_wasDrawn ? LinkPointFind(m_model.get(), link).value_or(Centre()) : Centre();
}

// ---- Under the pointer ----

bool CAgent::HitTest(const Vec3& origin, const Vec3& direction, f32& distance) const {
    return RayHitsCylinder({Flat(m_position), Radius(), m_position.z - Height(), m_position.z}, origin, direction,
                           distance);
}

bool CAgent::HitCylinder(const Vec3& origin, const Vec3& direction, f32 length, f32 tolerance) const {
    const Vec2 to = Flat(m_position - origin), along = Flat(direction);
    const f32 flatSq = Vec2LengthSq(along);
    if (m_alpha == 0)
        return false;
    if (flatSq < 1e-10f)
        return Vec2Length(to) <= Radius();
    const f32 t = Vec2Dot(to, along) / flatSq, margin = t * tolerance, z = origin.z + t * direction.z;
    return t <= length && std::fabs(along.x * to.y - to.x * along.y) / flatSq <= Radius() + margin &&
           z >= m_position.z - Height() - margin && z <= m_position.z + margin;
}

// ---- Label and ring ----

void CAgent::SetFlag(u32 flags, bool on) {
    if (const u32 old = std::exchange(m_flags, on ? m_flags | flags : m_flags & ~flags); old != m_flags)
        TellLabel();
}

void CAgent::RefreshLabelMasks() {
    if (FindAgent(agent) != this)
        return;                                         // a label hangs on a figure that can be found
    SetFlag(VIEW_LABELLED, GetLabelMask() && CategoryTest(GetLabelMask()));
    SetFlag(VIEW_LABELLED_NEAR, GetNearLabelMask() && CategoryTest(GetNearLabelMask()));
}

void CAgent::TellLabel() {
    constexpr u32 glowing = 0x100;                      // font effect
    const bool isAskedFor = Has(VIEW_LABELLED | VIEW_MARKED | VIEW_HOVERED);
    const bool isNear = Has(VIEW_LABELLED_NEAR) && Has(VIEW_NEAR) && !Has(VIEW_NO_NEAR_LABEL);
    if (Has(VIEW_HIDDEN) || !(isAskedFor || isNear)) {
        if (std::exchange(m_label, {}))
            NotifyWindows(UI_MSG_LABEL_HIDDEN, agent);
        return;
    }
    const Label label = GetLabel(Has(VIEW_HIGHLIGHTED));
    if (!label.name)
        return;
    const bool isStrong = label.isAlwaysStrong || isAskedFor;
    const AtNameRecord record = {
        .agent = agent, .hasBackground = isStrong, .isInteractive = isStrong, .name = label.name,
        .priority = Has(VIEW_HIGHLIGHTED) ? -4 : Has(VIEW_SELECTED) ? -5 : -6,
        .nameColor = isAskedFor ? label.color : label.nearColor, .nameEffects = Has(VIEW_HIGHLIGHTED) ? glowing : 0,
        .description = label.description, .descriptionColor = label.descriptionColor};
    ToldLabel told = {label.name, label.description ? label.description : u"",
                      {record.nameColor, record.descriptionColor}, record.priority, isStrong};
    if (m_label == told)
        return;
    const bool isNew = !std::exchange(m_label, std::move(told));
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
    m_glows = on && !IsFocus();
    (m_glows ? ModelAddEffect : ModelRemoveEffect)(m_model.get(), EFFECT_HIGHLIGHT);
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

// ---- What rises from it ----

bool CAgent::ShowsFloats() const {
    return IsShown() && CameraDistance(m_position) <= VIEW_DISTANCE && m_targetAlpha >= 2;
}

void CAgent::FloatText(u32 floatKind, const char16_t* text, GrColor color, u32 font) const {
    if (ShowsFloats())
        NotifyWindows(UI_MSG_FLOAT_TEXT, AtFloatRecord{agent, floatKind, text, color, font, false});
}

void CAgent::FloatNumber(u32 floatKind, s32 value, u32 source, u32 skill) const {
    constexpr u32 CAPTION_FONT = 7;
    AtModelNumberRecord record = {.agent = agent, .kind = floatKind, .source = source, .value = value};
    if (skill && skill < SKILL_COUNT) {
        record.caption = TextEncodeId(ConstSkillGet(skill).name);
        record.captionFont = CAPTION_FONT;
        record.skill = skill;
        record.iconMode = NumbersNameSkills() ? AT_ICON_CAPTION : AT_ICON_BESIDE;
    }
    if (ShowsFloats())
        NotifyWindows(UI_MSG_FLOAT_NUMBER, record);
}

void CAgent::FloatWord(u32 floatKind, const char16_t* text, GrColor color, u32 font) const {
    if (ShowsFloats())
        NotifyWindows(UI_MSG_FLOAT_WORD, AtModelTextRecord{agent, floatKind, text, color, font});
}

}  // namespace IAgentView

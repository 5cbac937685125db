#pragma once
#include "Engine/AgentView/AvAction.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Map/MapOverlay.h"
#include "Engine/Services/Partition.h"

struct AtNameRecord;

namespace IAgentView {

constexpr f32 VIEW_DISTANCE = 5000;

enum ViewFlag : u32 {
    VIEW_HOVERED = 0x8,
    VIEW_HIGHLIGHTED = 0x10,
    VIEW_NEAR = 0x20,                   // near the agent or point that the camera follows
    VIEW_SELECTED = 0x80,
    VIEW_SECONDARY = 0x100,
    VIEW_HIDDEN = 0x200,
    VIEW_LABELLED = 0x400,
    VIEW_NO_NEAR_LABEL = 0x800,
    VIEW_LABELLED_NEAR = 0x1000,
    VIEW_MARKED = VIEW_HIGHLIGHTED | VIEW_SELECTED | VIEW_SECONDARY,
};
enum ModelEffect : u32 { EFFECT_USED = 3, EFFECT_HIGHLIGHT = 5, EFFECT_HIT = 8, EFFECT_GLOW = 10 };

// The view of an agent: the model that represents it in the world, with its name and a ring on the ground. It follows
// the agent's position. The manager owns it. There are derived classes for characters, gadgets and items.
class CAgent : public IPartition::Member {
public:
    CAgent(u32 agent, u32 kind);
    virtual ~CAgent();

    const u32 agent;
    const u32 kind;                     // AV_KIND_...

    virtual void Update(f32 seconds);
    virtual void Flush() {}             // completes or drops everything that is queued
    virtual bool Render(bool isCulled, f32 seconds, std::vector<HGrModel>& models) = 0;       // false if it isn't drawn
    virtual bool HitTest(const Vec3& origin, const Vec3& direction, f32& distance) const;
    // Returns nothing if the mask excludes the agent, otherwise its rank: agents with rank 0 are preferred to those
    // with rank 1.
    virtual std::optional<f32> CategoryTest(u32 mask) const = 0;
    virtual void OnTrigger(CTrigger& trigger) = 0;
    virtual void OnFocusChanged() {}

    const Vec3& Position() const { return m_position; }
    const MapPoint& Point() const { return m_point; }
    Vec3 Centre() const { return m_position + UP * (Height() / 2); }
    Vec2 Direction() const { return m_direction; }
    Vec2 Velocity() const { return m_velocity; }
    f32  Radius() const { return m_size.radius * m_scale; }
    f32  Height() const { return (m_size.top - m_size.bottom) * m_scale; }
    HModel Model() const { return m_model.get(); }
    bool WasDrawn() const { return m_wasDrawn; }            // if so, the locations on its model are valid
    u32  Alpha() const { return m_alpha; }
    bool IsFocus() const;
    Vec3 GetAttachPoint(u32 link) const;                    // the centre if the model has no such location
    // Returns true if the ray passes the agent within a tolerance that grows with the distance.
    bool HitCylinder(const Vec3& origin, const Vec3& direction, f32 length, f32 tolerance) const;

    void SetAlphaTarget(u32 alpha) { m_targetAlpha = alpha; }
    bool Has(u32 flags) const { return m_flags & flags; }   // true if one of them is set
    void SetFlag(u32 flags, bool on);                       // also updates the label
    void RefreshLabelMasks();
    void SetSelectHighlight(bool on);
    void SetTargetHighlight(bool on);

    void FloatText(u32 floatKind, const char16_t* text, GrColor color, u32 font) const;
    void FloatNumber(u32 floatKind, s32 value, u32 source, u32 skill) const;
    void FloatWord(u32 floatKind, const char16_t* text, GrColor color, u32 font) const;

    struct { u32 first = 0, count = 0; } drawn;             // its models in the manager's list of drawn models

protected:
    struct Label {
        const char16_t* name = nullptr;                     // null if it has none
        bool    isAlwaysStrong = false;
        GrColor color = 0, nearColor = 0;
        const char16_t* description = nullptr;
        GrColor descriptionColor = 0;
    };
    // Called in each frame, because the label depends on many things. Windows are only notified if it has changed.
    virtual Label GetLabel(bool withDescription) = 0;
    struct Ring { GrColor color; bool isHostile; };
    virtual void OnModelComplete();                         // called when missing files of the model have arrived
    virtual Ring GetRing(bool isStrong) const { return {isStrong ? 0xFF00FF00 : 0x6000FF00, false}; }

    void SetModel(HandlePtr<HModel> model, f32 scale = 1);
    void SetLying(bool on);                                 // aligns the model with the ground
    void UpdateAlpha();
    bool ShowsFloats() const;

    CTriggers m_triggers{*this};
    s32  m_turning = 0;                                     // direction of the turn in this frame: 1, -1 or 0
    bool m_wasDrawn = false;
    bool m_fadesInCinematics = false;

private:
    bool Turn(f32 seconds);                                 // these two return true if the model has to be moved
    bool Move();
    void QueryGround();
    Vec3 GetUpDirection() const;
    void PlaceModel();
    void RefreshRing();
    s32  GetLabelPriority() const;
    void UpdateLabel();
    void HideLabel();
    void SendLabel(const AtNameRecord& record);

    HandlePtr<HModel> m_model;
    bool m_isModelWaiting = false;
    ModelExtent m_size = {};
    f32  m_scale = 1;
    MapPoint m_point = {0, 0, 0};
    Vec3 m_position, m_groundNormal = UP;
    bool m_hasGround = false, m_isLying = false;
    Vec2 m_direction = {1, 0}, m_velocity;
    u32  m_alpha = 255, m_targetAlpha = 255;
    u32  m_flags = 0;                                       // ViewFlag
    bool m_isHighlighted = false;
    struct SentLabel {
        std::u16string name, description;
        std::array<GrColor, 2> colors;
        s32 priority;
        bool isStrong;
        bool operator==(const SentLabel&) const = default;
    };
    std::optional<SentLabel> m_sentLabel;                   // nothing if no label is shown
    HandlePtr<HMapOverlay> m_ring;
};

}  // namespace IAgentView

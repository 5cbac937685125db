#pragma once
#include "Engine/AgentView/AvAgent.h"
#include "Engine/AgentView/AvApi.h"

namespace IAgentView {

// The view of a gadget, such as a chest, a door or a catapult.
class CGadget final : public CAgent {
public:
    static constexpr u32 KIND = AV_KIND_GADGET;
    CGadget(u32 agent, const AvGadgetLook& look);
    ~CGadget() override;

    const u32 typeFlags;

    void Update(f32 seconds) override;
    void Flush() override;
    bool Render(bool isCulled, f32 seconds, std::vector<HGrModel>& models) override;
    std::optional<f32> CategoryTest(u32 mask) const override;
    void OnTrigger(CTrigger& trigger) override;

    // Returns true after the gadget has opened. Items that it drops then appear immediately.
    bool IsOpen() { return m_isOpen && !IsOpening(); }
    bool IsOpening() { return m_triggers.Find(TriggerKind::Opened); }
    void Activate(u32 flags);
    void Deactivate(u32 flags);
    void Launch();
    void QueueFire(const ActionChar& projectile);
    void QueueProjectileHit(const ActionChar& hit);
    void SetTint(u32 teamColor);
    void SetEmblem(u32 team);
    void SetDisabled(bool on);

private:
    Label GetLabel(bool withDescription) override;
    void OnModelComplete() override;
    bool Postpone(std::function<void()> command);       // If the model is still loading, stores the command for later
                                                        // and returns true.
    void FireProjectile(const ActionChar& projectile);
    s32  PlayOpen(u32 flags);                           // returns the sequence
    void Tint(u32 teamColor);
    void DrawEmblem(u32 teamKey);

    bool m_isOpen = false, m_isDisabled = false;
    u32  m_openFlags = 0;
    std::function<void()> m_postponedCommand;           // executed when the model has been loaded
    std::function<void()> m_applyColors;                // applies its team's colours to the model
};

}  // namespace IAgentView

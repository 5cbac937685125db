#pragma once
#include "Engine/AgentView/AvAgent.h"
#include "Engine/AgentView/AvApi.h"

namespace IAgentView {

// The figure of an item on the ground. One that somebody drops stays hidden until he falls, or until the chest is open;
// one that is picked up outlasts its agent until the hand is there.
class CItem final : public CAgent {
public:
    static constexpr u32 KIND = AV_KIND_ITEM;
    CItem(u32 agent, u32 item);

    const u32 item;

    void Update(f32 seconds) override;
    bool Render(bool isCulled, f32 seconds, std::vector<HGrModel>& models) override;
    bool HitTest(const Vec3& origin, const Vec3& direction, f32& distance) const override;
    std::optional<f32> CategoryTest(u32 mask) const override;
    void OnTrigger(CTrigger& trigger) override;
    void OnFocusChanged() override;

    void Appear(bool isThrown);
    void Refresh();                                     // something else is known of the item
    void SetOwner(u32 owner);
    void SetHolder(u32 holder);                         // 0: nobody
    u32  Holder() const { return m_holder; }
    void PlayPickUpSound() const;

private:
    void OnModelComplete() override { BuildModel(); }
    Label GetLabel(bool withDescription) override;
    void BuildModel();
    bool IsReserved() const;                            // for somebody else
    void EndThrow();
    void Land();

    u32  m_owner = 0, m_holder = 0;
    bool m_isShown = false;
    HandlePtr<HModel> m_throw, m_glint;
    MissingFiles m_missing{[this](u32) { BuildModel(); }};
};

void ItemLink(u32 itemAgent, u32 dropper);              // 0: it waits for nobody
void ItemsAppearFrom(u32 dropper);
void ItemsReleaseHeld(u32 holder);
void ItemShutdown();

}  // namespace IAgentView

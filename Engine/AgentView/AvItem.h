#pragma once
#include "Engine/AgentView/AvAgent.h"
#include "Engine/AgentView/AvApi.h"

namespace IAgentView {

// The view of an item on the ground. An item dropped by a dying character or a chest stays hidden until the character
// falls or the chest opens. An item that is being picked up stays visible until the character's hand has reached it,
// even if its agent is removed earlier.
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
    void Refresh();                                     // call this when the item's data has changed
    void SetOwner(u32 owner);
    void SetHolder(u32 holder);                         // 0 if there is none
    u32  Holder() const { return m_holder; }
    void PlayPickUpSound() const;

private:
    void OnModelComplete() override { BuildModel(); }
    Label GetLabel(bool withDescription) override;
    void BuildModel();
    bool IsReserved() const;                            // for another character
    bool PrepareThrow();
    void EndThrow();
    void Land();

    u32  m_owner = 0, m_holder = 0;
    bool m_isShown = false;
    HandlePtr<HModel> m_throwModel;                     // moves the item while it is thrown
    HandlePtr<HModel> m_glint;
    MissingFiles m_missing{[this](u32) { BuildModel(); }};
};

void ItemLink(u32 itemAgent, u32 dropper);              // 0 if nothing drops it
void ItemsAppearFrom(u32 dropper);
void ItemsDestroyPickedUp(u32 holder);
void ItemShutdown();

}  // namespace IAgentView

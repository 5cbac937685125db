#pragma once
#include "Engine/Agent/AgNotify.h"

#include <optional>

// Ranks the teams by their distance from what the player observes, and notifies the windows every few seconds.
class ChCliObserver final : public AgTimerNode {
public:
    void ObserveAgent(u32 agent);
    void ObserveMarker(u32 marker);
    void Refresh();
    void Reset();

    void Update(u32 now) override;

private:
    u32 m_agent = 0, m_marker = 0;                      // at most one of them is set
};

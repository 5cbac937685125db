#pragma once
#include "Engine/Agent/AgNotify.h"

#include <optional>

// For players who observe a match: notifies the windows every few seconds of the teams near the camera's target, the
// most visible one first.
class ChCliObserver final : public AgTimerNode {
public:
    void ObserveAgent(u32 agent);
    void ObserveMarker(u32 marker);
    void Refresh();
    void Reset();

    void Update(u32 now) override;

private:
    u32 m_agent = 0, m_marker = 0;                      // at most one of these is set
};

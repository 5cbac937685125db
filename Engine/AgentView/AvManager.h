#pragma once
#include "Engine/AgentView/AvAgent.h"

#include <memory>

// Owns the views of all agents. It finds them by agent or area, updates them, and collects the models to draw.

namespace IAgentView {

using Views = std::map<u32, std::unique_ptr<CAgent>>;

void ManagerInit();
void ManagerShutdown();
bool ManagerExists();
void ManagerUpdate(f32 seconds);
void CollectModels(std::vector<HGrModel>& models, f32 seconds);
// Call this instead of `CollectModels` while nothing is drawn, so that animations and actions continue.
void AdvanceUndrawn(f32 seconds);

void RegisterAgent(std::unique_ptr<CAgent> view);       // the agent must not have a view yet
void DestroyAgent(u32 agent);                           // ignores agents without a view
const Views& GetViews();
CAgent* FindAgent(u32 agent);
template <typename View>
View* Find(u32 agent) {
    CAgent* view = FindAgent(agent);
    return view && view->kind == View::KIND ? static_cast<View*>(view) : nullptr;
}

// These two refer to the last call of `CollectModels`.
bool IsVisible(const CAgent& view);
std::span<const HandlePtr<HGrModel>> GetDrawnModels(const CAgent& view);

bool IsShown();                                         // true if labels, rings and numbers are shown
bool IsObserving();                                     // true if the camera doesn't follow the player's character
bool ShowsSkillNames();
const Vec3& GetReferencePoint();                        // the position of the agent or point that the camera follows
u32  GetLabelMask();
u32  GetNearLabelMask();

}  // namespace IAgentView

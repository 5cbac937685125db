#pragma once
#include "Engine/AgentView/AvAgent.h"

#include <memory>

// Owns the figures: finds them by agent and by place, moves them on, and collects what is drawn of them.

namespace IAgentView {

using Views = std::map<u32, std::unique_ptr<CAgent>>;

void ManagerInit();
void ManagerShutdown();
bool ManagerExists();
void ManagerUpdate(f32 seconds);
void CollectModels(std::vector<HGrModel>& models, f32 seconds);
void MoveUnseen(f32 seconds);           // in its place, while nothing is drawn: what figures play goes on and ends

void RegisterAgent(std::unique_ptr<CAgent> view);       // its agent has none
void DestroyAgent(u32 agent);                           // one without a figure is let pass
const Views& AllViews();
CAgent* FindAgent(u32 agent);
template <typename View>
View* Find(u32 agent) {
    CAgent* view = FindAgent(agent);
    return view && view->kind == View::KIND ? static_cast<View*>(view) : nullptr;
}

// Of the last collection
bool IsVisible(const CAgent& view);
std::span<const HandlePtr<HGrModel>> DrawnModels(const CAgent& view);

bool IsShown();                                         // labels, rings and numbers are
bool IsObserving();                                     // the camera isn't with the player's own character
bool NumbersNameSkills();
const Vec3& GetReferencePoint();                        // where the camera's subject is
u32  GetLabelMask();
u32  GetNearLabelMask();

}  // namespace IAgentView

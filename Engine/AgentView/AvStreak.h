#pragma once
#include "Engine/Model/MdlApi.h"

// The band that a blade or an arrow leaves in the air: swept by two places of its model, and fading behind them.

namespace IAgentView {

// Kinds are those of ConstStreakGet. Nothing comes of kind 0, of no model, or of one without those places.
void AvStreakCreate(u32 kind, HModel model, f32 seconds);
void AvStreakStepAll(std::vector<HGrModel>& models, f32 seconds);
void AvStreakShutdown();

}  // namespace IAgentView

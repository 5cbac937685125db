#pragma once
#include "Engine/Model/MdlApi.h"

// The trail of a blade or an arrow. It connects the previous positions of two points on the model, and fades out.

namespace IAgentView {

// `kind` is an index for ConstStreakGet. There is no trail if it is 0, or if the model is null or doesn't have the two
// points.
void AvStreakCreate(u32 kind, HModel model, f32 seconds);
void AvStreakStepAll(std::vector<HGrModel>& models, f32 seconds);
void AvStreakShutdown();

}  // namespace IAgentView

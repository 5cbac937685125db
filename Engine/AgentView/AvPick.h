#pragma once
#include "Base/rtl/Types.h"

// Finding an agent: under the pointer, or as the next one of a round through all around. AvApi.h has the operations.

namespace IAgentView {

void PickOnAgentRemoved(u32 agent);                     // its figure is about to go
void PickReset();

}  // namespace IAgentView

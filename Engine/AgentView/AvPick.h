#pragma once
#include "Base/rtl/Types.h"

// Finds an agent under the pointer, or the next one when the player cycles through the targets. AvApi.h has the
// functions.

namespace IAgentView {

void PickOnAgentRemoved(u32 agent);                     // call this before its view is destroyed
void PickReset();

}  // namespace IAgentView

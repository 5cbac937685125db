#pragma once
#include "Base/rtl/Types.h"

// The credits, as text ids. Each string contains several names, separated by semicolons.
struct ConstCreditCategory {
    u32 chapter;
    u32 title;
    u32 subtitle;
    u32 centredNames;
    u32 pairedNames;
};
// Returns the next category of a campaign, or null after the last one. `cursor` starts at 0.
const ConstCreditCategory* ConstCreditCategoryNext(u32 chapter, u32& cursor);

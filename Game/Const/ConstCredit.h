#pragma once
#include "Base/rtl/Types.h"

// The credits, as text ids. A text contains several names, separated by semicolons.
struct ConstCreditCategory {
    u32 chapter;
    u32 title;
    u32 subtitle;
    u32 centredNames;
    u32 pairedNames;
};
const ConstCreditCategory* ConstCreditCategoryNext(u32 chapter, u32& cursor);       // null after the last

#pragma once
#include "Base/rtl/Types.h"

// Who made the game, as text ids. Names stand in one text, with semicolons between them.
struct ConstCreditCategory {
    u32 chapter;
    u32 title;
    u32 subtitle;
    u32 centredNames;
    u32 pairedNames;
};
const ConstCreditCategory* ConstCreditCategoryNext(u32 chapter, u32& cursor);       // null behind the last

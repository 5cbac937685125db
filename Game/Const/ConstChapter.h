#pragma once
#include "Base/rtl/Types.h"

// Names of the game's campaigns, as text ids.
constexpr u32 CHAPTER_COUNT = 6;
u32 ConstChapterGetText1(u32 chapter);              // on character cards
u32 ConstChapterGetText2(u32 chapter);              // short name
u32 ConstChapterGetText3(u32 chapter);              // long name, also used where a campaign is required

#pragma once
#include "Base/rtl/Types.h"

// The game's campaigns, as text ids.
constexpr u32 CHAPTER_COUNT = 6;
u32 ConstChapterGetText1(u32 chapter);              // on character cards
u32 ConstChapterGetText2(u32 chapter);              // its name
u32 ConstChapterGetText3(u32 chapter);              // its long name, also for things that require it

#include "Game/Client/Lang.h"
#include "Engine/Text/Text.h"

u32 LangGetNameTextId(u32 language) { return language < LANG_COUNT ? 98'300 + language : u32(TextIdNone); }
u32 LangGetAbbrevTextId(u32 language) { return language < LANG_COUNT ? 98'320 + language : u32(TextIdNone); }

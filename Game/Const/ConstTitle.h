/*
 * Maps title numbers below TITLE_COUNT to text ids of names.
 */
#pragma once
#include "Base/rtl/Types.h"

constexpr u32 TITLE_COUNT = 48;
u32 ConstTitleGetName(u32 title);                   // text id

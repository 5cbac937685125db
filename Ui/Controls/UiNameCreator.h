#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// Where the player types a new name, and sees meanwhile which rules it keeps. Create parameter: the GmNameType itself,
// of a character, a guild or a guild's tag.
intptr_t UiNameCreatorProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    UI_NAME_GET_TEXT = 64,                        // a: capacity, b: char16_t buffer
    UI_NAME_GET_LENGTH = 65,                      // answers
    UI_NAME_IS_VALID = 66,                        // answers
};
constexpr u32 UI_NAME_NOTIFY_CHANGED = 6;
std::u16string UiNameCreatorGetText(HFrame entry);
constexpr u32 UI_NAME_CAPACITY = 256;             // of a box for a name, which may hold a wrong one, but no book

// A line of text behind a sign that tells whether a condition is met.
intptr_t UiConditionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
void UiConditionSet(HFrame condition, bool isMet, const char16_t* coded);
constexpr u32 UI_FILE_CONDITION_ICONS = 157942;   // 64 x 64: four of 32 x 32

#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// Lets the player type a new name and shows which rules it follows. Create parameter: the GmNameType of a character, a
// guild or a guild's tag.
intptr_t UiNameCreatorProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    UI_NAME_GET_TEXT = 64,                        // a: capacity, b: char16_t[]
    UI_NAME_GET_LENGTH = 65,                      // returns the length
    UI_NAME_IS_VALID = 66,                        // returns whether the name follows all rules
};
constexpr u32 UI_NAME_NOTIFY_CHANGED = 6;
std::u16string UiNameCreatorGetText(HFrame entry);
constexpr u32 UI_NAME_CAPACITY = 256;             // capacity of an edit box for names; enough for invalid names

// A line of text with an icon that shows whether a condition is met.
intptr_t UiConditionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
void UiConditionSet(HFrame condition, bool isMet, const char16_t* encoded);
constexpr u32 UI_FILE_CONDITION_ICONS = 157942;   // 64 x 64: four of 32 x 32

#pragma once
#include "Base/rtl/Types.h"

// The dialog after a crash, which shows the report and can mail it. It runs in a process of its own.

constexpr u32 EdErrorDialogTexts = 10;
void EdErrorSetDialogText(u32 index, const char* text);         // in the 8-bit code page; the caller keeps it alive
void EdErrorSetReplyAddress(const char16_t* address);

// This process becomes the crash dialog, unless it is one already, and ends with code 1. Safe in a fault filter.
[[noreturn]] void EdCrashDialogRun(const char* kind, const char* file, s32 line, const char* report, u32 size);
u32  EdCrashDialogTask(const void* data, u32 size);             // that process's work
// What it is given, in pages of its own; null when the system has none left.
void* EdCrashDialogPack(const char* kind, const char* file, s32 line, const char* report, u32 size, u32& packed);

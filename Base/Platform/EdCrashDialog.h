#pragma once
#include "Base/rtl/Types.h"

// The dialog after a crash. It shows the report and can send it by mail. It runs in its own process.

constexpr u32 EdErrorDialogTextCount = 10;
void EdErrorSetDialogText(u32 index, const char* text);         // in the 8-bit code page; the text must stay valid
void EdErrorSetReplyAddress(const char16_t* address);

// Turns this process into the crash dialog, unless it is one already. The process then exits with code 1. Safe in a
// fault filter.
[[noreturn]] void EdCrashDialogRun(const char* kind, const char* file, s32 line, const char* report, u32 size);
u32  EdCrashDialogTask(const void* data, u32 size);             // shows the dialog; the task of the new process
// Packs the dialog's input into separate memory pages, `packedSize` bytes in total. Returns null if the system has no
// memory left.
void* EdCrashDialogPack(const char* kind, const char* file, s32 line, const char* report, u32 size, u32& packedSize);

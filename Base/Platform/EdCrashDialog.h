#pragma once
#include "Base/rtl/Types.h"

// The dialog after a crash. It shows the report and can send it by mail. It replaces the crashed process.

constexpr u32 EdErrorDialogTextCount = 10;
void EdErrorSetDialogText(u32 index, const char* text);         // in the 8-bit code page; the text must stay valid
void EdErrorSetReplyAddress(const char16_t* address);

// Replaces this process with the crash dialog, which exits with code 1 when it is closed. If the dialog itself has
// crashed, exits with code 1 immediately. Safe in a fault filter.
[[noreturn]] void EdCrashDialogRun(const char* kind, const char* file, s32 line, const char* report, u32 size);
u32  EdCrashDialogTask(const void* data, u32 size);             // shows the dialog; the task of the new process
// Packs the dialog's input into separate memory pages, `packedSize` bytes in total. Returns null if the system has no
// memory left.
void* EdCrashDialogPack(const char* kind, const char* file, s32 line, const char* report, u32 size, u32& packedSize);

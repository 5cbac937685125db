#pragma once
#include "Host/HostFont.h"

// Plain dialogs and message boxes, drawn in software.

struct HostDialog;

enum class HostControlKind { Text, Button, DefaultButton, CheckBox, Edit, EditLines, ReadLines, Tree };
struct HostControl { HostControlKind kind; u32 id; s32 x, y, width, height; const char16_t* text; bool hidden; };
enum class HostDialogEvent { Open, Command, Close, Timer, Posted, TreeExpand, TreeSelect, Destroy };
using HostDialogProc = void (*)(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* user);
struct HostDialogDesc { const char16_t* title; s32 width, height; u32 points; bool top; const HostControl* controls; u32 count; HostDialogProc proc; void* user; };
s32  HostDialogRun(const HostDialogDesc& desc);       // modal, centred; the result, or -1 without a display
void HostDialogEnd(HostDialog* dialog, s32 result);
void HostDialogPost(HostDialog* dialog, u32 a, u32 b);            // any thread
void HostDialogSetText(HostDialog* dialog, u32 id, const char16_t* text);    // id 0: the title
u32  HostDialogGetText(HostDialog* dialog, u32 id, char16_t* out, u32 n);
void HostDialogSetState(HostDialog* dialog, u32 id, bool shown, bool enabled);
void HostDialogSetTicked(HostDialog* dialog, u32 id, bool on);
bool HostDialogGetTicked(HostDialog* dialog, u32 id);
void HostDialogSetFocus(HostDialog* dialog, u32 id);
void HostDialogSetLimit(HostDialog* dialog, u32 id, u32 characters);
void HostDialogSetFont(HostDialog* dialog, u32 id, HostFont* font);
void HostDialogSetTimer(HostDialog* dialog, u32 ms);
void HostDialogGrow(HostDialog* dialog, s32 pixels);  // top up and bottom down by as much each
u32  HostTreeAdd(HostDialog* dialog, u32 id, u32 parent, const char16_t* text, void* user, bool hasChildren);    // item; parent 0 = top
void* HostTreeUser(HostDialog* dialog, u32 id, u32 item);
u32  HostMessageBox(const char16_t* text, const char16_t* caption, bool error, bool withCancel);    // 1 OK, 2 Cancel

#pragma once
#include "Host/HostFont.h"

// Plain dialogs and message boxes, drawn in software. All but HostDialogPost and HostMessageBox belong to the thread
// that runs the dialog; its loop serves all windows of the thread, of which only the dialog takes keys and clicks.

struct HostDialog;

// Positions are dialog units: at 8 points x * 6 / 4 and y * 13 / 8 pixels, at 11 points x * 8 / 4 and y * 18 / 8. An
// "&" underlines the next letter, which with Alt presses the control, or gives the focus to the one behind a text.
enum class HostControlKind { Text, Button, DefaultButton, CheckBox, Edit, EditLines, ReadLines, Tree };
struct HostControl { HostControlKind kind; u32 id; s32 x, y, width, height; const char16_t* text; bool hidden; };

enum class HostDialogEvent {
    Open,
    Command,                                          // a: the id of a button or a ticked box; 2 for Escape
    Close,                                            // the close box
    Timer,
    Posted,                                           // a, b: from HostDialogPost
    TreeExpand,                                       // a: the control; b: an item without children so far
    TreeSelect,                                       // a: the control; b: the item
    Destroy
};
using HostDialogProc = void (*)(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* user);
bool HostDialogMayShow();                             // whether somebody is there to answer
struct HostDialogDesc { const char16_t* title; s32 width, height; u32 points; bool top; const HostControl* controls; u32 count; HostDialogProc proc; void* user; };
s32  HostDialogRun(const HostDialogDesc& desc);       // modal, centred; the result, or -1 without a display
void HostDialogEnd(HostDialog* dialog, s32 result);
void HostDialogPost(HostDialog* dialog, u32 a, u32 b);            // any thread; a dialog that is gone hears nothing
void HostDialogSetText(HostDialog* dialog, u32 id, const char16_t* text);    // id 0: the title
u32  HostDialogGetText(HostDialog* dialog, u32 id, char16_t* out, u32 n);    // units of the text; writes what fits
void HostDialogSetState(HostDialog* dialog, u32 id, bool shown, bool enabled);
void HostDialogSetTicked(HostDialog* dialog, u32 id, bool on);
bool HostDialogGetTicked(HostDialog* dialog, u32 id);
void HostDialogSetFocus(HostDialog* dialog, u32 id);
void HostDialogSetLimit(HostDialog* dialog, u32 id, u32 characters);
void HostDialogSetFont(HostDialog* dialog, u32 id, HostFont* font);         // the caller keeps it until the dialog ends
void HostDialogSetTimer(HostDialog* dialog, u32 ms);
void HostDialogGrow(HostDialog* dialog, s32 pixels);  // top up and bottom down by as much each

u32  HostTreeAdd(HostDialog* dialog, u32 id, u32 parent, const char16_t* text, void* user, bool hasChildren);    // item; parent 0 = top
void* HostTreeUser(HostDialog* dialog, u32 id, u32 item);

// On the thread of the windows. Without a display the text goes to standard error and the answer is 1.
u32  HostMessageBox(const char16_t* text, const char16_t* caption, bool error, bool withCancel);    // 1 OK, 2 Cancel
// Ends the program with an error, from any thread: its windows go first, as nobody may be left to draw them.
[[noreturn]] void HostMessageBoxFatal(const char16_t* text, const char16_t* caption);

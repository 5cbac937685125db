#pragma once
#include "Host/HostFont.h"

// Simple dialogs and message boxes, drawn in software. Except for HostDialogPost and HostMessageBox, the functions must
// be called on the thread that runs the dialog. Its loop handles all windows of the thread, but only the dialog
// receives keys and clicks.

struct HostDialog;

// Positions are in dialog units. With a font of 8 points, a unit is 6/4 pixels wide and 13/8 pixels high; with 11
// points, 8/4 and 18/8. "&" underlines the next letter. With Alt, that letter presses the control or, for a label,
// focuses the control after it.
enum class HostControlKind { Text, Button, DefaultButton, CheckBox, Edit, EditLines, ReadLines, Tree };
struct HostControl { HostControlKind kind; u32 id; s32 x, y, width, height; const char16_t* text; bool isHidden; };

enum class HostDialogEvent {
    Open,
    Command,                                          // a: the id of the pressed button or check box; 2 for Escape
    Close,                                            // the close box
    Timer,
    Posted,                                           // a, b: from HostDialogPost
    TreeExpand,                                       // a: the control; b: an item without children so far
    TreeSelect,                                       // a: the control; b: the item
    Destroy
};
using HostDialogProc = void (*)(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* user);
bool HostDialogMayShow();                             // whether there is a user who can answer
struct HostDialogDesc {
    const char16_t* title;
    s32 width, height;                                // in dialog units
    u32 points;                                       // font size: 8 or 11
    bool isOnTop;
    const HostControl* controls;
    u32 count;
    HostDialogProc proc;
    void* user;
};
s32  HostDialogRun(const HostDialogDesc& desc);       // modal, centred; the result, or -1 without a display
void HostDialogEnd(HostDialog* dialog, s32 result);
void HostDialogPost(HostDialog* dialog, u32 a, u32 b);            // any thread; ignored if the dialog is closed
void HostDialogSetText(HostDialog* dialog, u32 id, const char16_t* text);    // id 0: the title
u32  HostDialogGetText(HostDialog* dialog, u32 id, char16_t* out, u32 n);    // returns the length; writes what fits
void HostDialogSetState(HostDialog* dialog, u32 id, bool isShown, bool isEnabled);
void HostDialogSetTicked(HostDialog* dialog, u32 id, bool isTicked);
bool HostDialogGetTicked(HostDialog* dialog, u32 id);
void HostDialogSetFocus(HostDialog* dialog, u32 id);
void HostDialogSetLimit(HostDialog* dialog, u32 id, u32 characters);
void HostDialogSetFont(HostDialog* dialog, u32 id, HostFont* font);         // must exist until the dialog is closed
void HostDialogSetTimer(HostDialog* dialog, u32 ms);
void HostDialogGrow(HostDialog* dialog, s32 pixels);  // extends the window by this at the top and at the bottom

u32  HostTreeAdd(HostDialog* dialog, u32 id, u32 parent, const char16_t* text, void* user,
                bool hasChildren);                    // returns the item; parent 0: top level
void* HostTreeUser(HostDialog* dialog, u32 id, u32 item);

// Must be called on the thread that owns the windows. Without a display, prints the text to standard error and returns
// 1.
u32  HostMessageBox(const char16_t* text, const char16_t* caption, bool error, bool withCancel);    // 1 OK, 2 Cancel
// Shows a fatal error and ends the program. Can be called from any thread. Closes the program's windows first, because
// the code that draws them may no longer be running.
[[noreturn]] void HostMessageBoxFatal(const char16_t* text, const char16_t* caption);

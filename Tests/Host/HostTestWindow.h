#pragma once
#include "Host/HostDialog.h"
#include "Host/HostWindow.h"

#include <functional>

// Simulates events of the window system. They pass through SDL, so that tests include their whole translation.

void HostTestKey(HostWindow* window, u32 virtualKey, bool isDown, bool isRepeated = false);
void HostTestServerKey(HostWindow* window, u32 serverKey);        // the X server's event for a key press, without SDL's
void HostTestText(HostWindow* window, const char* text);
void HostTestEditing(HostWindow* window, const char* text, s32 start, s32 length);    // in characters
void HostTestMouse(HostWindow* window, s32 x, s32 y);
void HostTestButton(HostWindow* window, s32 x, s32 y, u32 button, bool isDown, u32 clicks = 1);
void HostTestWheel(HostWindow* window, f32 notches);

enum class HostTestEvent { FocusIn, FocusOut, Size, Move, Close, Minimise, Maximise, Restore, Expose, Enter, Leave };
void HostTestWindow(HostWindow* window, HostTestEvent event, s32 x = 0, s32 y = 0);

// The last painted image: alpha, red, green and blue from the highest byte down, top row first.
struct HostTestImage { u32 width = 0, height = 0; std::vector<u32> pixels; };
HostTestImage HostTestPixels(HostWindow* window);

// The callback is called after every dialog's Open and can send commands. With it, dialogs also run without a user.
void HostTestOnDialog(std::function<void(HostDialog*)> callback);
void HostTestCommand(HostDialog* dialog, u32 id);
HostWindow* HostTestDialogWindow(HostDialog* dialog);
// The callback returns the user's answer to a message box.
void HostTestOnBox(std::function<u32(const char16_t* text, const char16_t* caption)> callback);

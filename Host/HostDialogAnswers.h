#pragma once
#include "Host/HostDialog.h"

#include <functional>

// For tests: answers dialogs instead of a user.
struct HostDialogAnswerer {
    std::function<void(HostDialog*)> opened;          // called after every Open
    std::function<u32(const char16_t* text, const char16_t* caption)> box;     // returns the result of a message box
};
HostDialogAnswerer& HostDialogAnswers();
void HostDialogCommand(HostDialog* dialog, u32 id);
struct HostWindow* HostDialogWindow(HostDialog* dialog);

#pragma once
#include "Host/HostDialog.h"

#include <functional>

// For tests: answers in place of a person.
struct HostDialogAnswerer {
    std::function<void(HostDialog*)> opened;          // after every Open
    std::function<u32(const char16_t* text, const char16_t* caption)> box;     // a message box: its result
};
HostDialogAnswerer& HostDialogAnswers();
void HostDialogCommand(HostDialog* dialog, u32 id);
struct HostWindow* HostDialogWindow(HostDialog* dialog);

#pragma once
#include "Engine/Frame/FrText.h"

#include <string>

// Text that a control displays: the encoded string (Text.h) and the decoded text. The string is decoded in the
// background, and again when the language changes.
class CtlCaption {
public:
    // `number` distinguishes the control's strings from each other. It is part of the key in FRAME_MSG_TEXT, which also
    // distinguishes them from the strings of the frame's other procedures.
    explicit CtlCaption(u32 number = 0) : m_key(0x43746C00 + number) {}

    void Set(HFrame frame, const char16_t* encodedOrNull);
    void SetLiteral(const char16_t* text);
    void Refresh(HFrame frame);                         // decodes the text again

    // Call this for every message that the control gets. Returns true if the displayed text has changed.
    bool OnMessage(const FrameMsg& msg, FrameArg a);

    const std::u16string& Text() const { return m_text; }       // empty until the encoded string is decoded
    const std::u16string& Encoded() const { return m_encoded; }

private:
    uintptr_t      m_key;
    std::u16string m_encoded;
    std::u16string m_text;
};

#pragma once
#include "Engine/Frame/FrText.h"

#include <string>

// A coded text in a control and what it shows: decoded in the background, and again when the language changes.
class CtlCaption {
public:
    // The key keeps the control's texts apart from each other and from those of other procedures of the frame.
    explicit CtlCaption(u32 number = 0) : m_key(0x43746C00 + number) {}

    void Set(HFrame frame, const char16_t* codedOrNull);
    void SetLiteral(const char16_t* text);
    void Refresh(HFrame frame);                         // decodes it again

    // For every message of the control. True when the text has come that is to be shown from now on.
    bool OnMessage(const FrameMsg& msg, FrameArg a);

    const std::u16string& Text() const { return m_text; }       // empty until it is decoded
    const std::u16string& Coded() const { return m_coded; }

private:
    uintptr_t      m_key;
    std::u16string m_coded;
    std::u16string m_text;
};

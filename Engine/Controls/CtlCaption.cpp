/*
 * Requests the decoded text under the caption's key and stores it when FRAME_MSG_TEXT brings that
 * key back.
 */
#include "Engine/Controls/CtlCaption.h"

void CtlCaption::Set(HFrame frame, const char16_t* encodedOrNull) {
    m_encoded = encodedOrNull ? encodedOrNull : u"";
    // The previous text must not stay visible while the new string is being decoded.
    m_text.clear();
    FrameRegisterMessage(frame, FRAME_MSG_LANGUAGE);
    Refresh(frame);
}

void CtlCaption::SetLiteral(const char16_t* text) {
    ASSERT(text);
    // Without an encoded string, Refresh and OnMessage do nothing, so a late answer can't replace
    // the literal.
    m_encoded.clear();
    m_text = text;
}

void CtlCaption::Refresh(HFrame frame) {
    if (m_encoded.empty())
        return;
    // Pass a copy: the frame may get the text immediately, and set another one in response.
    const std::u16string encoded = m_encoded;
    FrameTextSetKeyed(frame, encoded.c_str(), m_key);
}

bool CtlCaption::OnMessage(const FrameMsg& msg, FrameArg a) {
    if (msg.message == FRAME_MSG_LANGUAGE)
        Refresh(msg.frame);
    if (msg.message != FRAME_MSG_TEXT || a.Ref<FrameTextMsg>().key != m_key || m_encoded.empty())
        return false;
    m_text = a.Ref<FrameTextMsg>().text;
    return true;
}

/*
 * Builds a link on top of the engine's text button. The link number comes in as the create
 * parameter: the base query turns it into the button's text, and the create message stores it in
 * the frame. A click looks the stored number up in LINKS and opens the page found there.
 */
#include "Ui/Controls/UiCtlUrl.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Text/Text.h"
#include "Ui/UiApi.h"

namespace {

// The address for UiApiOpenUrl and the text of each UiLink.
constexpr struct { u32 page, text; } LINKS[UI_LINK_COUNT] = {
    {26, 40153}, {27, 13},    {28, 14},    {29, 16},    {30, 15},    {31, 40153}, {32, 13},    {33, 89069}, {34, 16},
    {35, 15},    {36, 15},    {4, 12},     {8, 31412},  {17, 59044}, {40, 87515}, {41, 87516}, {42, 87517}, {43, 87518},
    {44, 87519}, {45, 87520}, {46, 87521}, {47, 87522}, {48, 87523}, {49, 87524}, {50, 87524}, {51, 87523},
};

const char16_t* GetLinkText(u32 link) {
    ASSERT(link < UI_LINK_COUNT);
    return TextEncodeId(LINKS[link].text);
}

// The UiLink of a frame is stored in its instance pointer.
void SetLink(const FrameMsg& msg, u32 link) { *msg.instance = reinterpret_cast<void*>(uintptr_t(link)); }
u32  GetLink(const FrameMsg& msg) { return u32(uintptr_t(*msg.instance)); }

}  // namespace

intptr_t UiCtlUrlProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: {
        auto& query = a.Ref<FrameProcQuery>();
        query.baseProc = CtlTextBtnProc;
        query.baseParam = GetLinkText(query.param.U32());
        return 0;
    }
    case FRAME_MSG_CREATE: SetLink(msg, a.Ref<FrameArg>().U32()); break;
    case FRAME_MSG_NOTIFY_SELF:
        if (a.Ref<FrameNotify>().code == CTL_TEXT_BTN_NOTIFY_CLICK)
            UiApiOpenUrl(LINKS[GetLink(msg)].page);
        // Notifications go on to the default procedure, whether or not they were a click.
        break;
    case UI_URL_SET_LINK:
        // GetLinkText comes first because its assertion checks the number; SetLink stores it
        // unchecked, and a click later uses it as an index.
        CtlTextBtnSetText(msg.frame, GetLinkText(a.U32()));
        SetLink(msg, a.U32());
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

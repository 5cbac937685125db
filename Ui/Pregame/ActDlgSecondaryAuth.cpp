#include "Ui/Pregame/ActDlgSecondaryAuth.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Text/Text.h"
#include "Net/Conn/GcEvent.h"
#include "Net/Conn/GcPortal.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

constexpr u32 ACCOUNT_PAGE = 10;                  // where the player chooses how codes are sent

class CDlgSecondaryAuth : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { SEND = 173, FROM_DEVICE = 88922, BY_MAIL = 99707, CODE = 100276, REMEMBER = 100277,
                     SETTINGS = 100278 };
        constexpr u32 byMail = 4;
        char address[256];
        OsUrlFormat(ACCOUNT_PAGE, sizeof address, address);
        const std::u16string page = StrFromUtf8(address);

        AddMarkup(CHILD_MESSAGE, TextEncodeId(param.U32() == byMail ? BY_MAIL : FROM_DEVICE));
        AddMarkup(CHILD_SETTINGS, TextEncodeIdArgs(SETTINGS, {{TextStr1, page.c_str()}}));
        AddText(CHILD_LABEL, TextEncodeId(CODE));
        constexpr u32 codeSize = 9;
        HFrame code = FrameCreate(frame, CTL_EDIT_SELECT_ON_FOCUS, CHILD_CODE, UiEditBoxClass);
        FrameSendMessage(code, CTL_EDIT_SET_MAX_LENGTH, codeSize);
        Add(CHILD_REMEMBER, UiCtlBtnProc, CTL_BTN_CHECK | CTL_BTN_CHECKED, TextEncodeId(REMEMBER));
        AddButton(CHILD_SEND, SEND, CTL_BTN_DEFAULT);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        FrameRegisterMessage(frame, FRAME_MSG_APP_EVENT);
        FrameSetFocus(code);
        constexpr f32 halfWidth = 200, halfHeight = 120;
        FrameSetAnchors(frame, {0, halfWidth, halfHeight, halfWidth, halfHeight});      // in the middle; no form has it
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_SETTINGS && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
            return UiApiOpenUrl(ACCOUNT_PAGE);
        if (notify.code != CTL_BTN_NOTIFY_CLICK || (notify.childId != CHILD_SEND && notify.childId != CHILD_CANCEL))
            return;
        Enable(notify.childId, false);
        if (notify.childId == CHILD_CANCEL) {
            FrameNotifyParent(frame, ACT_CODE_NOTIFY_DONE);
            return;
        }
        std::u16string code = CtlEditGetText(Child(CHILD_CODE));
        std::erase(code, u' ');                       // from where it was copied
        GcPortalSecondaryAuth(code.c_str(), Send(CHILD_REMEMBER, CTL_BTN_IS_CHECKED) != 0);
    }

    // The login dialog tells what came of it.
    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventLogin)
            FrameNotifyParent(frame, ACT_CODE_NOTIFY_DONE);
    }

private:
    enum : u32 { CHILD_MESSAGE, CHILD_SETTINGS, CHILD_LABEL, CHILD_CODE, CHILD_REMEMBER, CHILD_SEND, CHILD_CANCEL };

    void Arrange(UiPlacer& placer) override {
        constexpr f32 codeWidth = 100;
        const f32 line = FontHeight();
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_SEND)}, 100);
        for (u32 id : {CHILD_MESSAGE, CHILD_LABEL, CHILD_CODE, CHILD_REMEMBER, CHILD_SETTINGS}) {
            if (id == CHILD_CODE)
                placer.Place(Child(id), UiPlacer::STACK, {MARGINS_WIDTH_EXACT, codeWidth});
            else
                placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, id == CHILD_LABEL ? line / 2 : line);
        }
    }
};

}  // namespace

intptr_t ActDlgSecondaryAuthProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiDialog<CDlgSecondaryAuth>(msg, a, b);
}

#include "Ui/Pregame/ActDlgChooseAcct.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Text/Text.h"
#include "Net/Conn/GcPortal.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <algorithm>

namespace {

class CDlgChooseAcct : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { CHOOSE = 173, HINT = 88097 };
        FrameCreate(frame, 0, CHILD_HINT, CtlTextMlProc, TextEncodeId(HINT), u"TxtHint");
        const CtlContent content = {
            CTL_FRAME_LIST_SELECT_NEXT | CTL_FRAME_LIST_SELECT_FIRST, CtlFrameListSelectProc, {}};
        HFrame view = FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_LIST, UiViewProc, &content, u"List");
        FrameAddProc(view, UiWindowFrameProc);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        AddButton(CHILD_CHOOSE, CHOOSE, CTL_BTN_DEFAULT, u"BtnChoose");

        PortalAccounts accounts;
        GcPortalGetGameAccounts(&accounts);
        m_names.assign(accounts.names, accounts.names + accounts.count);
        std::ranges::sort(m_names);
        for (u32 i = 0; i < m_names.size(); ++i)
            CtlFrameListAddItem(CtlViewGetContent(view), 0, i, UiSelectableTextProc,
                                TextEncodePlain(m_names[i].c_str()));
        Enable(CHILD_CHOOSE, !m_names.empty());
        FrameApplyForm(frame, u"ActDlgChooseAcct");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        constexpr u32 accountPage = 10;
        if (notify.childId == CHILD_HINT && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
            return UiApiOpenUrl(accountPage);
        if (notify.childId == CHILD_LIST && notify.code == CTL_FRAME_LIST_NOTIFY_ITEM
            && notify.a.Ref<CtlItemNotify>().code == CTL_SELECTABLE_NOTIFY_DOUBLE_CLICK)
            Send(CHILD_CHOOSE, CTL_BTN_CLICK);
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        if (notify.childId == CHILD_CANCEL)
            FrameNotifyParent(frame, ACT_CHOOSE_NOTIFY_CANCELLED);
        else if (notify.childId == CHILD_CHOOSE)
            Choose();
    }

private:
    enum : u32 { CHILD_HINT, CHILD_LIST, CHILD_CANCEL, CHILD_CHOOSE };

    void Choose() {
        u32 index;
        if (!CtlFrameListGetSelection(CtlViewGetContent(Child(CHILD_LIST)), &index))
            return;
        Enable(CHILD_CHOOSE, false);
        FrameNotifyParent(frame, ACT_CHOOSE_NOTIFY_CHOSEN, m_names[index].c_str());
    }

    std::vector<std::u16string> m_names;
};

}  // namespace

intptr_t ActDlgChooseAcctProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiDialog<CDlgChooseAcct>(msg, a, b);
}

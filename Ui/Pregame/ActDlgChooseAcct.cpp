/*
 * Shows the names of the game accounts that belong to a portal login and reports the selected one
 * to the parent frame. OnCreate copies the names into m_names, sorts them and adds a row for each,
 * so a row's number in the list is also its index in m_names. A double click on a row is turned
 * into a click on the choose button, so both ways end in Choose. The dialog sends no login request
 * itself; it only notifies its parent.
 */
#include "Ui/Pregame/ActDlgChooseAcct.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Text/Text.h"
#include "Net/Conn/GcPortal.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <algorithm>

namespace {

// A row in the list of accounts. Takes the account's name as an encoded string.
class CAccountRow : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg param) override {
        UiStyleText(AddText(UI_ROW_TEXT, param.Ptr<const char16_t>(), CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE),
                    UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, 32}; }

private:
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM | MARGINS_LEFT | MARGINS_RIGHT, 4);
        placer.Place(Child(UI_ROW_TEXT), FILL);
    }
};

class CDlgChooseAcct : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_CHOOSE = 173, TEXT_HINT = 88097 };
        AddMarkup(CHILD_HINT, TextEncodeId(TEXT_HINT));
        const HFrame list =
            AddList(CHILD_LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_NEXT | CTL_FRAME_LIST_SELECT_FIRST);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        AddButton(CHILD_CHOOSE, TEXT_CHOOSE, CTL_BTN_DEFAULT);

        PortalAccounts accounts;
        GcPortalGetGameAccounts(&accounts);
        // The names are copied, because Choose still needs them after `accounts` has gone out of
        // scope.
        m_names.assign(accounts.names, accounts.names + accounts.count);
        // Sorting has to come before the rows are added. With the names "b" and "a", row 0 shows
        // "a" and m_names[0] is "a", too.
        std::ranges::sort(m_names);
        for (u32 i = 0; i < m_names.size(); ++i)
            CtlFrameListAddItem(list, 0, i, UiCtlInstance<CAccountRow>, TextEncodePlain(m_names[i].c_str()));
        Enable(CHILD_CHOOSE, !m_names.empty());
    }

    void OnChildNotify(const FrameNotify& notify) override {
        constexpr u32 accountUrl = 10;
        if (notify.Is(CHILD_HINT, CTL_TEXT_ML_NOTIFY_CLICK))
            return UiApiOpenUrl(accountUrl);
        if (notify.childId == CHILD_LIST && UiListIsDoubleClick(notify))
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

    void Arrange(UiPlacer& placer) override {
        const f32 gap = FontHeight();
        // The hint takes the top and the buttons the bottom. The list fills what is left, so it
        // has to be placed last.
        placer.Place(Child(CHILD_HINT), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_CHOOSE)}, 100);
        placer.AddGap(MARGINS_BOTTOM, gap / 2);
        placer.Place(Child(CHILD_LIST), FILL);
    }

    void Choose() {
        u32 index;
        // Without a selection, `index` has no value, so nothing is sent and the button stays
        // enabled.
        if (!CtlFrameListGetSelection(GetList(CHILD_LIST), &index))
            return;
        // Disabled first, so that another click can't choose a second time.
        Enable(CHILD_CHOOSE, false);
        // The pointer refers to m_names, so it is only valid while this dialog exists.
        FrameNotifyParent(frame, ACT_CHOOSE_NOTIFY_CHOSEN, m_names[index].c_str());
    }

    std::vector<std::u16string> m_names;
};

}  // namespace

intptr_t ActDlgChooseAcctProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDlgChooseAcct>(msg, a, b);
}

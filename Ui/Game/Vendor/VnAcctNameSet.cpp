/*
 * Builds a page that lists character names and sends a request to make the chosen one the
 * account's name. A click on the set button, or a double click on a row, opens a modal dialog in
 * which the name has to be typed again. The name is stored in m_requestedName when the dialog
 * opens, and its confirmation sends that stored name. m_request follows the order from there:
 * completion posts a chat message and leaves the page, while an answer just brings the button up
 * to date.
 */
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/GmName.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Pregame/UiChOrder.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <set>

// The page where the player chooses which character's name the account is known by.

namespace {

// The first four ids count up from 58766, so TEXT_DONE is 58769. Inserting a value among them
// would shift the later ones to other texts.
enum : u32 { TEXT_SET = 58766, TEXT_INTRODUCTION, TEXT_QUESTION, TEXT_DONE, TEXT_IN_USE = 63278 };

// Compares exactly, including case. Without a record, or with a null text in it, no name counts as
// the account's.
bool IsAccountName(const std::u16string& name) {
    const AccountRecord* account = CharCliGetOpenDialog();
    return account && account->text && name == account->text;
}

// The name of a character in the list. Create parameter: the name.
class CRow : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg param) override {
        const HFrame name = AddText(CHILD_NAME, nullptr);
        UiStyleText(name, UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
        // The name is plain text, unlike the encoded text that AddText gets for the other child,
        // so the child is created without text and filled here.
        CtlTextSetLiteral(name, param.Ptr<const char16_t>());
        // Decided once, when the row is created. A row doesn't change its mark afterwards.
        if (IsAccountName(param.Ptr<const char16_t>()))
            UiStyleText(AddText(CHILD_IN_USE, TextEncodeId(TEXT_IN_USE)), UI_FONT_FAINT, {}, FONT_SHADOW_SOFT);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, 32}; }

private:
    enum : u32 { CHILD_NAME = UI_ROW_TEXT, CHILD_IN_USE };

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 8);
        // Placed before the name, so that the mark takes its width from the right and the name
        // gets the rest of the row.
        placer.Place(Child(CHILD_IN_USE), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        placer.Place(Child(CHILD_NAME), UiPlacer::ROW);
    }
};

// Asks the player to type the new name as a confirmation. Create parameter: the name.
class CConfirm : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    enum : u32 { NOTIFY_CONFIRMED = 6, NOTIFY_CANCELLED };

    void OnCreate(FrameArg param) override {
        // Keeps a copy, because each edit of the text is compared with it long after creation.
        m_name = param.Ptr<const char16_t>();
        FrameCreate(frame, SIZES, CHILD_QUESTION, CtlTextMlProc,
                    TextEncodeIdArgs(TEXT_QUESTION, {{TextStr1, m_name.c_str()}}));
        FrameSetFocus(AddEdit(CHILD_NAME, GcNameSize, SIZES | CTL_EDIT_INPUT_METHODS));
        // Starts disabled, since nothing has been typed yet. OnChildNotify enables it once the
        // text matches.
        AddButton(CHILD_CONFIRM, TEXT_SET, CTL_BTN_DEFAULT | FRAME_STYLE_DISABLED);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The question has to be filtered out here. Otherwise the last branch would take its
        // notifications for a cancellation and close the dialog.
        if (notify.code != FRAME_NOTIFY_USER || notify.childId == CHILD_QUESTION)
            return;
        // Checked at each notification from the edit field, so a later change disables the button
        // again. For the name "Abc", typing "abc" isn't enough.
        if (notify.childId == CHILD_NAME)
            Enable(CHILD_CONFIRM, CtlEditGetText(notify.frame) == m_name);
        else
            Finish(notify.childId == CHILD_CONFIRM ? NOTIFY_CONFIRMED : NOTIFY_CANCELLED);
    }

private:
    enum : u32 { CHILD_QUESTION, CHILD_NAME, CHILD_CONFIRM, CHILD_CANCEL };
    std::u16string m_name;

    void Arrange(UiPlacer& placer) override {
        // Limits the right edge for everything placed below: 420 becomes 300, while 250 stays.
        placer.remaining.right = std::min(placer.remaining.right, 300.f);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_CONFIRM)}, 120);
        for (u32 id : {CHILD_QUESTION, CHILD_NAME}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, FontHeight());
        }
    }
};

class CAcctNameSet : public CVnPage {
public:
    void OnCreate(FrameArg) override {
        AddText(CHILD_TEXT, TextEncodeId(TEXT_INTRODUCTION));
        AddButton(CHILD_SET, TEXT_SET);
        AddButton(CHILD_EXIT, VENDOR_TEXT_EXIT);
        AddList(CHILD_LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_NEXT | CTL_FRAME_LIST_SELECT_FIRST);

        // The set removes duplicates and sorts by character code, which gives the order of the
        // rows.
        const std::set<std::u16string> names = GetCharacterNames();
        m_names.assign(names.begin(), names.end());
        // The index serves as the link between a row and its name: GetSelectedName looks up the
        // selected row in m_names. Both must keep the same order for as long as the list exists.
        for (u32 i = 0; i < m_names.size(); ++i)
            CtlFrameListAddItem(GetNameList(), 0, i, UiCtlInstance<CRow>, m_names[i].c_str());
        m_request.Listen(frame, VENDOR_ACCOUNT_NAME, CHILD_NOTICE, 0);
        UpdateButton();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_SELECTED)) {
            UpdateButton();
        } else if (notify.Is(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_ITEM)) {
            // Goes through the button instead of calling AskForConfirmation, so that both ways of
            // choosing a name share the branch for CHILD_SET.
            if (notify.a.Ref<CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK)
                Send(CHILD_SET, CTL_BTN_CLICK);
        } else if (notify.Is(CHILD_EXIT, CTL_BTN_NOTIFY_CLICK)) {
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        } else if (notify.Is(CHILD_SET, CTL_BTN_NOTIFY_CLICK)) {
            // Only a confirmation has a branch of its own below. After a cancellation nothing is
            // sent, and the selection stays as it was.
            AskForConfirmation();
        } else if (notify.Is(CHILD_CONFIRM, CConfirm::NOTIFY_CONFIRMED)) {
            RequestAccountName();
        }
    }

private:
    enum : u32 { CHILD_TEXT, CHILD_LIST, CHILD_EXIT, CHILD_SET, CHILD_CONFIRM, CHILD_NOTICE };
    std::vector<std::u16string> m_names;          // by row
    // The request and the chat message use this name, not the current selection, so they agree
    // with what the player typed.
    std::u16string m_requestedName;

    // Returns the names of all characters, including the one that is being played. The displayed name of that one is
    // normalised, so that it isn't listed twice.
    static std::set<std::u16string> GetCharacterNames() {
        std::set<std::u16string> names;
        for (const GcCharacterRecord& character : UiChListCharacters())
            names.insert(character.name);
        // Adds the played character even if the list above lacks it. If the normalised name is
        // already there, the set ignores it.
        if (const char16_t* displayedName = CharCliGetPlayerPlainName(MsCliGetPlayerNumber())) {
            char16_t name[GcNameSize];
            ChatNormalizeName(name, displayedName, GcNameSize);
            names.insert(name);
        }
        return names;
    }

    void AskForConfirmation() {
        m_requestedName = GetSelectedName();
        const HFrame box = FrameCreate(frame, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, CHILD_CONFIRM,
                                       UiCtlInstance<CConfirm>, m_requestedName.c_str());
        FrameAddProc(box, UiCtlDlgProc);
    }
    void RequestAccountName() {
        // Sent receives the result of sending, so the button is updated after it, when IsPending
        // reflects this request.
        m_request.Sent(CharCliSendRequest84(VENDOR_ACCOUNT_NAME, m_requestedName.c_str()));
        UpdateButton();
    }
    void OnOrderDone() override {
        constexpr u32 noticeChannel = 10;         // of the chat
        // Posted before the parent is told to exit, because the text needs m_requestedName and the
        // parent may close the page.
        CommCliPostText(noticeChannel, TextEncodeIdArgs(TEXT_DONE, {{TextStr1, m_requestedName.c_str()}}));
        FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
    }
    void OnAnswered() override { UpdateButton(); }

    // CHILD_LIST is the scrolling view around the list. Items and selection belong to its content,
    // although notifications arrive under the id of the view.
    HFrame GetNameList() const { return CtlViewGetContent(Child(CHILD_LIST)); }
    std::u16string GetSelectedName() const {
        // Has no value until CtlFrameListGetSelection succeeds, so it is read only in that case.
        u32 row;
        return CtlFrameListGetSelection(GetNameList(), &row) ? m_names[row] : u"";
    }
    // Has to be called after each change of the selection or of the request's state, since the
    // button doesn't follow them by itself.
    void UpdateButton() {
        Enable(CHILD_SET, !m_request.IsPending() && !GetSelectedName().empty() && !IsAccountName(GetSelectedName()));
    }
    void Arrange(UiPlacer& placer) override {
        const f32 lineHeight = FontHeight();
        placer.Place(Child(CHILD_TEXT), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight);
        placer.PlaceButtons({Child(CHILD_EXIT), Child(CHILD_SET)}, VENDOR_BUTTON_WIDTH);
        placer.AddGap(MARGINS_BOTTOM, lineHeight / 2);
        // Comes last, because it fills whatever height the text and the buttons leave.
        placer.Place(Child(CHILD_LIST), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
};

}  // namespace

intptr_t VnAcctNameSetProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CAcctNameSet>(msg, a, b);
}

/*
 * Runs the dialogs for renaming and deleting a character, both of which keep their main button
 * disabled until the typed names pass a check. The rename dialog talks to the server itself: a
 * click leads to SendRequest, for a paid rename by way of a question, and OnEvent handles the
 * answer. The delete dialog sends no request and hands the confirmed name to its owner. Both
 * report their end through Finish, as done or cancelled.
 */
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/GmName.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Pregame/UiChOrder.h"
#include "Ui/Pregame/UiChSelect.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

// Normalizing works in place on the copy and can shorten the text without changing the string's
// size. Comparing with c_str() stops at the new terminator, so leftover characters behind it don't
// spoil the match. The character's name is compared as it is, without being normalized.
bool HasTypedName(HFrame editBox, const std::u16string& name) {
    std::u16string typed = CtlEditGetText(editBox);
    GmNameNormalize(typed.data());
    return name == typed.c_str();
}

// Renames a character. A paid rename uses up one that the account has bought, so the player has to type the old name
// and confirm it. A free rename is one that the server demands.
template <bool isPaid>
class CRename : public CUiPage {
public:
    // The flag is a template argument, so the paid and the free dialog are separate classes that
    // share this code.
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        // The ids count on from 444, so TEXT_RENAME is 445 and TEXT_FREE_RENAME is 446.
        enum : u32 { TEXT_CANCEL = 444, TEXT_RENAME, TEXT_FREE_RENAME, TEXT_PAID_RENAME = 87530 };
        ASSERT(param);
        // Kept as a copy, because it is needed long after creation: to check the typed name, to
        // send the request and to recognize its answer.
        m_name = param.Ptr<const char16_t>();
        AddButton(CHILD_CANCEL, TEXT_CANCEL, CTL_BTN_CANCEL);
        AddButton(CHILD_RENAME, TEXT_RENAME, CTL_BTN_DEFAULT);
        const char16_t* explanation = TextEncodeIdArgs(isPaid ? TEXT_PAID_RENAME : TEXT_FREE_RENAME,
                                                       {{TextNum1, UiChCountRenames()}, {TextStr1, m_name.c_str()}});
        FrameCreate(frame, SIZES, CHILD_EXPLANATION, CtlTextMlProc, explanation);
        if (isPaid)
            AddPaidFields();
        FrameCreate(frame, SIZES, CHILD_NEW, UiNameCreatorProc, GM_NAME_CHARACTER);
        // The focus goes to the first box to fill in. Validate comes last because it reads the
        // boxes and sets the button, which must exist by then.
        FrameSetFocus(Child(isPaid ? CHILD_OLD : CHILD_NEW));
        Validate();
    }
    // EnableChildren also enables the rename button, whatever the boxes contain. Validate has to
    // follow, to disable it again if the names don't qualify.
    void OnEnable(bool enabled) override {
        EnableChildren(enabled);
        Validate();
    }

    // Declining the question matches none of these cases, so nothing is sent and the dialog stays
    // as it was.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK))
            Finish(UI_CH_DIALOG_NOTIFY_CANCELLED);
        else if (notify.Is(CHILD_RENAME, CTL_BTN_NOTIFY_CLICK))
            OnRenameClicked();
        else if (notify.Is(CHILD_QUESTION, DLG_MSG_NOTIFY_YES))
            SendRequest();
        else if (notify.Is(CHILD_ERROR, UI_ERROR_NOTIFY_CLOSED))
            FrameSetFocus(Child(CHILD_NEW));
        else if (notify.Is(CHILD_OLD, CTL_EDIT_NOTIFY_CHANGED) || notify.Is(CHILD_NEW, UI_NAME_NOTIFY_CHANGED))
            Validate();
    }

    // Handles the server's answer to the request.
    void OnEvent(const FrameAppEventMsg& event) override {
        // The two kinds of rename are answered by different events with the same data type, so a
        // free rename's dialog ignores the answer to a paid one.
        constexpr GcEvent<GcRenameResult> expectedEvent = isPaid ? GcEventPaidRename : GcEventCharacterRenamed;
        if (event.code != expectedEvent)
            return;
        const auto& answer = expectedEvent.Read(event.data);
        if (m_name != answer.oldName)
            return;                               // answers an earlier request for another character
        // Done for every result, since the dialog stays open for another try unless the rename
        // succeeded. It has to be usable again before the focus is set.
        Close(CHILD_WAIT);
        FrameEnable(frame, true);
        if (answer.result == GcResultOk) {
            if (isPaid)
                GcCountLoginValueE();             // one more paid rename is used up
            // The receiver gets a pointer to the answer, which holds the old name too.
            Finish(UI_CH_DIALOG_NOTIFY_DONE, &answer);
        } else if (answer.result == GcResultCancelled) {
            FrameSetFocus(Child(CHILD_NEW));      // so that Enter tries again
        } else {
            UiErrorSetText(frame, CHILD_ERROR, event);
        }
    }

private:
    // The ids from CHILD_REMAINING to CHILD_OLD_CONDITION, and CHILD_NEW_LABEL, exist only in the
    // paid dialog. The last three belong to boxes that appear while the dialog is in use.
    enum : u32 {
        CHILD_EXPLANATION, CHILD_REMAINING, CHILD_OLD_LABEL, CHILD_OLD, CHILD_OLD_CONDITION, CHILD_NEW_LABEL, CHILD_NEW,
        CHILD_CANCEL, CHILD_RENAME, CHILD_WAIT, CHILD_ERROR, CHILD_QUESTION,
    };
    std::u16string m_name;

    // Adds a line that says whether the account has renames left, and the edit box for the old name.
    void AddPaidFields() {
        enum : u32 { TEXT_TYPE_OLD_NAME = 87531, TEXT_TYPE_NEW_NAME, TEXT_NO_RENAMES = 87733, TEXT_HAS_RENAMES };
        // This decides the text once, at creation. Validate asks for the count again each time, so
        // the button follows a later change but this line doesn't.
        const bool hasRenames = UiChCountRenames() > 0;
        HFrame remaining = FrameCreate(frame, SIZES, CHILD_REMAINING, UiConditionProc);
        UiConditionSet(remaining, hasRenames, TextEncodeId(hasRenames ? TEXT_HAS_RENAMES : TEXT_NO_RENAMES));
        AddText(CHILD_OLD_LABEL, TextEncodeId(TEXT_TYPE_OLD_NAME));
        AddEdit(CHILD_OLD, UI_NAME_CAPACITY, SIZES | CTL_EDIT_INPUT_METHODS);
        FrameCreate(frame, SIZES, CHILD_OLD_CONDITION, UiConditionProc);
        AddText(CHILD_NEW_LABEL, TextEncodeId(TEXT_TYPE_NEW_NAME));
    }

    std::u16string GetNewName() const {
        std::u16string name = UiNameCreatorGetText(Child(CHILD_NEW));
        // Cuts the string to the normalized length. Otherwise, its size would still include the
        // old tail, and the comparison with m_name in Validate could find a difference where there
        // is none.
        name.resize(GmNameNormalize(name.data()));
        return name;
    }

    // Enables the button if the new name is valid. For a paid rename, the player also needs to type the old name.
    void Validate() {
        constexpr u32 wrongNameText = 87735, correctNameText = 87736;
        // A new name that equals the present one after normalizing is refused. A disabled dialog
        // keeps its button disabled too, even with valid names.
        bool canRename = FrameIsEnabled(frame) && Send(CHILD_NEW, UI_NAME_IS_VALID) && GetNewName() != m_name;
        if (isPaid) {
            // The line below the old name is updated even if the new name is still invalid, so the
            // player sees the state of each box separately.
            const bool isConfirmed = HasTypedName(Child(CHILD_OLD), m_name);
            UiConditionSet(Child(CHILD_OLD_CONDITION), isConfirmed,
                           TextEncodeId(isConfirmed ? correctNameText : wrongNameText));
            canRename = canRename && isConfirmed && UiChCountRenames();
        }
        Enable(CHILD_RENAME, canRename);
    }

    // A paid rename has to be confirmed first.
    void OnRenameClicked() {
        constexpr u32 confirmationText = 87755;
        if (isPaid)
            UiAsk(frame, CHILD_QUESTION, TextEncodeId(confirmationText), UI_ASK_YES_NO);
        else
            SendRequest();
    }
    // The new name is read from the box and normalized at this moment. Both request functions take
    // the old name first, then the new one.
    void SendRequest() {
        WaitForServer(CHILD_WAIT, GcTypeRename);
        (isPaid ? GcPaidRenameCharacter : GcRenameCharacter)(m_name.c_str(), GetNewName().c_str());
    }

    // The calls run from top to bottom of the dialog. With a line height of 20, a label is 10
    // above its box and a finished group is 20 above the next.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 450, buttonWidth = 100, editWidth = 250;
        constexpr MarginsSize oldNameSize = {MARGINS_WIDTH_EXACT, editWidth};
        const f32 lineHeight = FontHeight();
        placer.remaining.right = std::min(placer.remaining.right, maxWidth);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_RENAME)}, buttonWidth);
        PlaceAbove(placer, CHILD_EXPLANATION, lineHeight);
        PlaceAbove(placer, CHILD_REMAINING, lineHeight);
        PlaceAbove(placer, CHILD_OLD_LABEL, lineHeight / 2);
        PlaceAbove(placer, CHILD_OLD, lineHeight / 2, oldNameSize);
        PlaceAbove(placer, CHILD_OLD_CONDITION, lineHeight);
        PlaceAbove(placer, CHILD_NEW_LABEL, lineHeight / 2);
        PlaceAbove(placer, CHILD_NEW, lineHeight);
    }
    // Places a child above a gap, unless the dialog doesn't have this child.
    void PlaceAbove(UiPlacer& placer, u32 id, f32 gap, MarginsSize size = {}) {
        // Returning before the gap matters: a free rename lacks five of the seven children, and
        // their gaps would leave an empty band between the explanation and the box for the new
        // name.
        if (!Child(id))
            return;
        placer.Place(Child(id), UiPlacer::STACK, size);
        placer.AddGap(MARGINS_TOP, gap);
    }
};

// Asks for the character's name to be typed before it can be deleted. The button starts disabled
// because the box starts empty, and every change of the text decides its state anew.
class CDelete : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_DELETE = 448, TEXT_QUESTION = 469 };
        ASSERT(param);
        m_name = param.Ptr<const char16_t>();
        FrameSetFont(AddText(CHILD_TEXT, TextEncodeIdArgs(TEXT_QUESTION, {{TextStr1, m_name.c_str()}})), UI_FONT_LABEL);
        FrameSetFocus(AddEdit(CHILD_NAME, UI_NAME_CAPACITY, SIZES | CTL_EDIT_INPUT_METHODS));
        AddButton(CHILD_DELETE, TEXT_DELETE, CTL_BTN_DEFAULT | FRAME_STYLE_DISABLED);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != FRAME_NOTIFY_USER)     // the code of a click and of a changed text
            return;
        switch (notify.childId) {
        // The notifying frame is the edit box itself, so its text can be read directly.
        case CHILD_NAME: return Enable(CHILD_DELETE, HasTypedName(notify.frame, m_name));
        // The pointer leads into this dialog's own string, so a receiver that needs the name after
        // the dialog is gone has to copy it.
        case CHILD_DELETE: return Finish(UI_CH_DIALOG_NOTIFY_DONE, m_name.c_str());
        case CHILD_CANCEL: return Finish(UI_CH_DIALOG_NOTIFY_CANCELLED);
        }
    }

private:
    enum : u32 { CHILD_TEXT, CHILD_NAME, CHILD_DELETE, CHILD_CANCEL };
    std::u16string m_name;

    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 340;
        // Caps the right edge before anything is placed, so that long text wraps within 340
        // instead of widening the dialog.
        placer.remaining.right = std::min(placer.remaining.right, maxWidth);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_DELETE)}, 120);
        for (u32 id : {CHILD_TEXT, CHILD_NAME}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, FontHeight());
        }
    }
};

}  // namespace

intptr_t UiChRenameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CRename<false>>(msg, a, b);
}
intptr_t UiChPaidRenameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CRename<true>>(msg, a, b);
}
intptr_t UiChDeleteProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDelete>(msg, a, b); }

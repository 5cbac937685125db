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
    void OnCreate(FrameArg param) override {
        enum : u32 {
            TEXT_CANCEL = 444, TEXT_RENAME, TEXT_FREE_RENAME, TEXT_PAID_RENAME = 87530, TEXT_TYPE_OLD_NAME,
            TEXT_TYPE_NEW_NAME, TEXT_NO_RENAMES = 87733, TEXT_HAS_RENAMES,
        };
        ASSERT(param);
        m_name = param.Ptr<const char16_t>();
        AddButton(CHILD_CANCEL, TEXT_CANCEL, SIZES | CTL_BTN_CANCEL);
        AddButton(CHILD_RENAME, TEXT_RENAME, SIZES | CTL_BTN_DEFAULT);
        FrameCreate(frame, SIZES, CHILD_EXPLANATION, CtlTextMlProc,
                    TextEncodeIdArgs(isPaid ? TEXT_PAID_RENAME : TEXT_FREE_RENAME,
                                     {{TextNum1, UiChCountRenames()}, {TextStr1, m_name.c_str()}}));
        if (isPaid) {
            const bool hasRenames = UiChCountRenames();
            UiConditionSet(FrameCreate(frame, SIZES, CHILD_REMAINING, UiConditionProc), hasRenames,
                           TextEncodeId(hasRenames ? TEXT_HAS_RENAMES : TEXT_NO_RENAMES));
            AddText(CHILD_OLD_LABEL, TextEncodeId(TEXT_TYPE_OLD_NAME), SIZES);
            AddEdit(CHILD_OLD, UI_NAME_CAPACITY, SIZES | CTL_EDIT_INPUT_METHODS);
            FrameCreate(frame, SIZES, CHILD_OLD_CONDITION, UiConditionProc);
            AddText(CHILD_NEW_LABEL, TextEncodeId(TEXT_TYPE_NEW_NAME), SIZES);
        }
        FrameCreate(frame, SIZES, CHILD_NEW, UiNameCreatorProc, GM_NAME_CHARACTER);
        FrameSetFocus(Child(isPaid ? CHILD_OLD : CHILD_NEW));
        Validate();
    }
    void OnEnable(bool enabled) override {
        EnableChildren(enabled);
        Validate();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        constexpr u32 confirmationText = 87755;
        if (notify.childId == CHILD_QUESTION && notify.code == DLG_MSG_NOTIFY_YES)
            return SendRequest();
        if (notify.code != FRAME_NOTIFY_USER)     // the code of a click, of a changed text and of a closed error
            return;
        switch (notify.childId) {
        case CHILD_ERROR: FrameSetFocus(Child(CHILD_NEW)); return;
        case CHILD_CANCEL: return Finish(UI_CH_DIALOG_NOTIFY_CANCELLED);
        case CHILD_RENAME:
            if (!isPaid)
                return SendRequest();
            UiAsk(frame, CHILD_QUESTION, TextEncodeId(confirmationText), UI_ASK_YES_NO);
            return;
        case CHILD_OLD:
        case CHILD_NEW: return Validate();
        }
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code != (isPaid ? GcEventPaidRename : GcEventCharacterRenamed))
            return;
        const auto& answer = *static_cast<const GcRenameResult*>(event.data);
        if (m_name != answer.oldName)
            return;                               // answers an earlier request for another character
        Close(CHILD_WAIT);
        FrameEnable(frame, true);
        if (answer.result == GcResultOk) {
            if (isPaid)
                GcCountLoginValueE();             // one more paid rename is used up
            Finish(UI_CH_DIALOG_NOTIFY_DONE, &answer);
        } else if (answer.result != GcResultCancelled) {
            UiErrorSetText(frame, CHILD_ERROR, event.code, &answer);
        }
    }

private:
    enum : u32 {
        CHILD_EXPLANATION, CHILD_REMAINING, CHILD_OLD_LABEL, CHILD_OLD, CHILD_OLD_CONDITION, CHILD_NEW_LABEL, CHILD_NEW,
        CHILD_CANCEL, CHILD_RENAME, CHILD_WAIT, CHILD_ERROR, CHILD_QUESTION,
    };
    std::u16string m_name;

    std::u16string GetNewName() const {
        std::u16string name = UiNameCreatorGetText(Child(CHILD_NEW));
        name.resize(GmNameNormalize(name.data()));
        return name;
    }

    // Enables the button if the new name is valid. For a paid rename, the player also needs to type the old name.
    void Validate() {
        constexpr u32 wrongNameText = 87735, correctNameText = 87736;
        bool canRename = FrameIsEnabled(frame) && Send(CHILD_NEW, UI_NAME_IS_VALID) && GetNewName() != m_name;
        if (isPaid) {
            const bool isConfirmed = HasTypedName(Child(CHILD_OLD), m_name);
            UiConditionSet(Child(CHILD_OLD_CONDITION), isConfirmed,
                           TextEncodeId(isConfirmed ? correctNameText : wrongNameText));
            canRename = canRename && isConfirmed && UiChCountRenames();
        }
        Enable(CHILD_RENAME, canRename);
    }

    void SendRequest() {
        WaitForServer(CHILD_WAIT, GcTypeRename);
        (isPaid ? GcPaidRenameCharacter : GcRenameCharacter)(m_name.c_str(), GetNewName().c_str());
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 450, editWidth = 250;
        const f32 lineHeight = FontHeight();
        placer.remaining.right = std::min(placer.remaining.right, maxWidth);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_RENAME)}, 100);
        for (u32 id = CHILD_EXPLANATION; id <= CHILD_NEW; ++id) {
            if (!Child(id))
                continue;
            placer.Place(Child(id), UiPlacer::STACK, {id == CHILD_OLD ? u32(MARGINS_WIDTH_EXACT) : 0, editWidth});
            const bool belongsToNext = id == CHILD_OLD_LABEL || id == CHILD_OLD || id == CHILD_NEW_LABEL;
            placer.AddGap(MARGINS_TOP, belongsToNext ? lineHeight / 2 : lineHeight);
        }
    }
};

class CDelete : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_DELETE = 448, TEXT_QUESTION = 469 };
        ASSERT(param);
        m_name = param.Ptr<const char16_t>();
        FrameSetFont(AddText(CHILD_TEXT, TextEncodeIdArgs(TEXT_QUESTION, {{TextStr1, m_name.c_str()}}), SIZES),
                     UI_FONT_LABEL);
        FrameSetFocus(AddEdit(CHILD_NAME, UI_NAME_CAPACITY, SIZES | CTL_EDIT_INPUT_METHODS));
        AddButton(CHILD_DELETE, TEXT_DELETE, SIZES | CTL_BTN_DEFAULT | FRAME_STYLE_DISABLED);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, SIZES | CTL_BTN_CANCEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != FRAME_NOTIFY_USER)     // the code of a click and of a changed text
            return;
        switch (notify.childId) {
        case CHILD_NAME: return Enable(CHILD_DELETE, HasTypedName(notify.frame, m_name));
        case CHILD_DELETE: return Finish(UI_CH_DIALOG_NOTIFY_DONE, m_name.c_str());
        case CHILD_CANCEL: return Finish(UI_CH_DIALOG_NOTIFY_CANCELLED);
        }
    }

private:
    enum : u32 { CHILD_TEXT, CHILD_NAME, CHILD_DELETE, CHILD_CANCEL };
    std::u16string m_name;

    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 340;
        placer.remaining.right = std::min(placer.remaining.right, maxWidth);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_DELETE)}, 120);
        for (u32 id : {CHILD_TEXT, CHILD_NAME}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, FontHeight());
        }
    }
};

}  // namespace

intptr_t UiChRenameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CRename<false>>(msg, a, b); }
intptr_t UiChPaidRenameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CRename<true>>(msg, a, b); }
intptr_t UiChDeleteProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CDelete>(msg, a, b); }

/*
 * Holds a count that the player changes by typing or with a spinner, and that the parent frame can
 * read and set by message. Every new value passes through GetAllowedValue. The player's changes
 * then go through ChangeValue, which notifies the parent but leaves the text box alone. The
 * parent's go through SetValue, which rewrites the box and sends nothing.
 */
#include "Ui/Game/Vendor/VnQuantity.h"

#include "Engine/Controls/CtlEdit.h"
#include "Ui/Game/Item/ItemUi.h"

namespace {

constexpr u32 TEXT_COUNT = 1044;

class CQuantity : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CQuantity::GetValue>(VN_QUANTITY_GET), On<&CQuantity::SetStep>(VN_QUANTITY_SET_STEP),
            On<&CQuantity::SetMaximum>(VN_QUANTITY_SET_MAXIMUM), On<&CQuantity::SetValue>(VN_QUANTITY_SET),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr u32 maxDigits = 9;
        AddText(CHILD_LABEL, TextEncodeId(TEXT_COUNT), CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE, u"TxtLabel");
        // Nine digits give at most 999,999,999, which fits in a u32.
        UiEditAcceptOnlyDigits(AddEdit(CHILD_EDIT, maxDigits + 1, 0, u"Edit"));
        ItemAddSpinner(frame, CHILD_SPINNER, u"Spinner");
        FrameApplyForm(frame, u"VnQuantity");
        if (param)
            m_state = param.Ref<VnQuantitySetUp>();
        // This corrects a starting value that the step or maximum doesn't allow, and needs the
        // edit box to exist.
        SetValue(m_state.value);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_SPINNER)
            return OnStep(ItemSpinnerStep(notify));
        if (notify.childId != CHILD_EDIT)
            return;
        switch (notify.code) {
        case CTL_EDIT_NOTIFY_CHANGED:
            ChangeValue(ItemEditGetNumber(notify.frame));    // the typed text stays until the player leaves the box
            break;
        case CTL_EDIT_NOTIFY_FOCUS_LOST:
            SetValue(m_state.value);                // shows the value that was derived from the text
            break;
        case CTL_EDIT_NOTIFY_ENTER:
        case CTL_EDIT_NOTIFY_ESCAPE:
        case CTL_EDIT_NOTIFY_TAB:
            FrameSetFocus(0);
            break;
        }
    }

    intptr_t GetValue(FrameArg, FrameArg b) { return CtlAnswer(b, m_state.value); }
    // A step of 0 would make GetAllowedValue divide by zero.
    void SetStep(u32 step) { m_state.step = std::max(step, 1u); }
    void SetMaximum(u32 maximum) {
        m_state.maximum = maximum;
        // The box is rewritten only if the value has to change, so that a new maximum doesn't
        // disturb text that is being typed.
        if (GetAllowedValue(m_state.value) != m_state.value)
            SetValue(m_state.value);
    }
    void SetValue(u32 value) {
        m_state.value = GetAllowedValue(value);
        ItemEditSetNumber(Child(CHILD_EDIT), m_state.value);
    }

private:
    enum : u32 { CHILD_EDIT, CHILD_SPINNER, CHILD_LABEL };

    // `direction` is 1, -1, or 0 for no step.
    void OnStep(s32 direction) {
        if (!direction)
            return;
        // Signed 64-bit arithmetic keeps a step below zero negative. With value 5, step 10 and
        // maximum 50, a step down gives -5 and then 10, where a wrapped u32 would give 50.
        ChangeValue(m_state.value + s64(direction) * m_state.step);
        // ChangeValue doesn't touch the box, which may still hold unfinished text.
        SetValue(m_state.value);
    }
    // Returns the highest allowed value that isn't above this one, or else the lowest allowed value.
    u32 GetAllowedValue(s64 value) const {
        if (value > m_state.maximum)
            return m_state.maximum;
        // With step 10 and maximum 50, 37 becomes 30 and 4 becomes 10. If the maximum is below the
        // step, the maximum wins.
        return value < m_state.step ? std::min(m_state.step, m_state.maximum) : u32(value - value % m_state.step);
    }
    void ChangeValue(s64 value) {
        const u32 newValue = GetAllowedValue(value);
        // Typing 31 and then 37 with step 10 gives 30 both times, so the parent hears of it once.
        if (newValue == m_state.value)
            return;
        m_state.value = newValue;
        FrameNotifyParent(frame, VN_QUANTITY_NOTIFY_CHANGED, newValue);
    }

    VnQuantitySetUp m_state;
};

}  // namespace

intptr_t VnQuantityProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CQuantity>(msg, a, b); }

const char16_t* VnCountText(u32 count) { return TextEncodeIdArgs(TEXT_COUNT, {{TextNum1, count}}); }

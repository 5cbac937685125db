/*
 * Runs the prompt that asks for part of a stack. Typing, the spinner, the maximum button and
 * changes of the stack all end in SetQuantity, which keeps the stored number, the edit box and the
 * OK button in step. The size of the stack is read again each time, so the limit follows the item
 * while the prompt is open. If the item is lost, the prompt closes without a result.
 */
#include "Ui/Game/Item/GmItemSplit.h"

#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlEdit.h"
#include "Ui/Game/Item/ItemUi.h"

namespace {

class CItemSplit : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlDefProc, ITEM_STYLE_PROMPT};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CItemSplit::OnItemChanged>(UI_MSG_ITEM_CHANGED), On<&CItemSplit::OnItemLost>(UI_MSG_ITEM_LOST),
            On<&CItemSplit::GetTarget>(ITEM_SPLIT_GET_TARGET), On<&CItemSplit::SetTarget>(ITEM_SPLIT_SET_TARGET),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr u32 maxDigits = 6, terminator = 1;
        const auto& record = param.Ref<ItemSplitRecord>();
        m_item = record.item;
        AddText(CHILD_PROMPT, record.prompt, 0, u"TxtPrompt");
        UiEditAcceptOnlyDigits(AddEdit(CHILD_EDIT, maxDigits + terminator, 0, u"EditValue"));
        ItemAddSpinner(frame, CHILD_SPINNER, u"Spinner");
        const HFrame okButton = AddButton(CHILD_OK, UI_TEXT_OK, CTL_BTN_DEFAULT, u"BtnOk");
        CtlBtnSetText(okButton, record.ok);
        AddButton(CHILD_MAXIMUM, UI_TEXT_EMPTY, 0, u"BtnMax");      // OnStackChanged sets its text
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        for (u32 id : {CHILD_OK, CHILD_MAXIMUM, CHILD_CANCEL})
            FrameSetProcFlags(Child(id), UiCtlBtnProc, UI_BUTTON_SLIM, 0);
        FrameApplyForm(frame, u"GmItemSplit");
        // Needs the edit box and the buttons to exist. It fills in the starting quantity and the
        // text of the maximum button.
        OnStackChanged();
        FrameSetFocus(Child(CHILD_EDIT));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // The cancel button is created last, so once it exists the other children do too. Earlier
        // notifications could change m_quantity before the prompt is ready.
        if (!Child(CHILD_CANCEL))                   // the edit box sends notifications while it is created
            return;
        if (notify.childId == CHILD_SPINNER)
            AddStep(ItemSpinnerStep(notify));
        else if (notify.Is(CHILD_EDIT, CTL_EDIT_NOTIFY_CHANGED))
            OnTyped(ItemEditGetNumber(notify.frame));
        else if (notify.code == CTL_BTN_NOTIFY_CLICK)
            OnClick(notify.childId);
    }

    void OnItemChanged(const ItemMsg& event) {
        if (event.item == m_item)
            OnStackChanged();
    }
    void OnItemLost(const ItemMsg& event) {
        if (event.item == m_item)
            FrameDestroy(frame);
    }
    void GetTarget(FrameArg, ItemSplitTarget& target) { target = m_target; }
    void SetTarget(const ItemSplitTarget& target) { m_target = target; }

private:
    enum : u32 { CHILD_PROMPT, CHILD_EDIT, CHILD_SPINNER, CHILD_OK, CHILD_MAXIMUM, CHILD_CANCEL };

    u32 StackSize() const { return ItCliGetItemQuantity(m_item); }

    // A step below 1 or above the size of the stack has no effect.
    void AddStep(s32 step) {
        // Signed 64-bit arithmetic lets a step below zero fail the test instead of wrapping to a
        // huge number. With 15 of 20 selected, a step of 10 gives 25 and is dropped, not cut to
        // 20.
        const s64 newQuantity = s64(m_quantity) + step;
        if (newQuantity >= 1 && newQuantity <= StackSize())
            SetQuantity(u32(newQuantity));
    }
    // Replaces a number that is too large with the previous one.
    void OnTyped(u32 number) { SetQuantity(number <= StackSize() ? number : m_quantity); }

    void OnStackChanged() {
        constexpr u32 textAllItems = 962;
        CtlBtnSetText(Child(CHILD_MAXIMUM), TextEncodeIdArgs(textAllItems, {{TextNum1, StackSize()}}));
        // A smaller stack lowers the choice, for example from 15 to 8, while a larger one leaves
        // it alone.
        SetQuantity(std::min(m_quantity, StackSize()));
    }
    // Callers pass at most the size of the stack. 0 is allowed and shown as an empty box, so the
    // player can delete the number and type another, but OK stays disabled meanwhile.
    void SetQuantity(u32 quantity) {
        m_quantity = quantity;
        if (quantity)
            ItemEditSetNumber(Child(CHILD_EDIT), quantity);
        else
            CtlEditSetText(Child(CHILD_EDIT), u"");
        Enable(CHILD_OK, quantity);
    }
    void OnClick(u32 button) {
        // A local variable: a receiver that needs the result after Finish returns has to copy it.
        const ItemSplitResult result = {m_item, m_quantity};
        switch (button) {
        case CHILD_OK: return Finish(ITEM_SPLIT_NOTIFY_CHOSEN, &result);
        case CHILD_CANCEL: return FrameDestroy(frame);
        // Only fills in the number. The prompt stays open until the player confirms.
        case CHILD_MAXIMUM:
            SetQuantity(StackSize());
            FrameSetFocus(Child(CHILD_EDIT));
        }
    }

    u32 m_item = 0;
    // From 0 to the size of the stack, where 0 means that nothing valid is entered.
    u32 m_quantity = 1;
    // Only stored and handed back; the prompt itself doesn't use it.
    ItemSplitTarget m_target;
};

}  // namespace

intptr_t GmItemSplitProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CItemSplit>(msg, a, b); }

/*
 * Shows a modal question about one item, with a confirm and a decline button, and reports the
 * answer to the parent together with the item's id. The create record supplies the item and the
 * kind of question. The agent and the target arrive later by message, are handed back on request
 * and don't affect the answer. Closing the window or losing the item counts as declining.
 */
#include "Ui/Game/Item/MarpConfirmRemoval.h"

#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiSkin.h"

namespace {

class CConfirmRemoval : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlDefProc, ITEM_STYLE_PROMPT};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CConfirmRemoval::OnItemLost>(UI_MSG_ITEM_LOST), On<&CConfirmRemoval::OnCreated>(FRAME_MSG_CREATED),
            On<&CConfirmRemoval::GetItem>(MARP_GET_ITEM), On<&CConfirmRemoval::GetAgent>(MARP_GET_AGENT),
            On<&CConfirmRemoval::GetTarget>(MARP_GET_TARGET), On<&CConfirmRemoval::SetAgent>(MARP_SET_AGENT),
            On<&CConfirmRemoval::SetTarget>(MARP_SET_TARGET),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr u32 textConfirm = 32;
        const auto& record = param.Ref<MarpRemovalRecord>();
        m_item = record.item;
        // Looked up before any child is created, so an invalid kind hits the assertion first.
        const u32 question = GetQuestion(record.kind);
        AddWideButton(CHILD_CONFIRM, textConfirm, CTL_BTN_DEFAULT);
        AddWideButton(CHILD_DECLINE, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        FrameCreate(frame, SIZES, CHILD_QUESTION, CtlTextMlProc,
                    ItemFormatText(question, ItCliBuildItemName(m_item, ITEM_NAME_ALL)));
        HandleDialogKeys();
    }
    void OnQueryClose(u32&) override { FrameNotifyParent(frame, MARP_NOTIFY_DECLINED, m_item); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        if (notify.childId == CHILD_CONFIRM)
            Finish(MARP_NOTIFY_CONFIRMED, m_item);
        else if (notify.childId == CHILD_DECLINE)
            Finish(MARP_NOTIFY_DECLINED, m_item);
    }

    void OnCreated() { FrameAddProc(frame, UiCtlDlgProc, UI_DIALOG_CLOSABLE); }
    intptr_t GetItem(FrameArg, FrameArg b) { return CtlAnswer(b, m_item); }
    intptr_t GetAgent(FrameArg, FrameArg b) { return CtlAnswer(b, m_agent); }
    // Copies the target into the caller's struct, while the item and the agent are returned
    // through CtlAnswer.
    void GetTarget(FrameArg, MarpItemTarget& target) { target = m_target; }
    void SetAgent(u32 agent) { m_agent = agent; }
    void SetTarget(const MarpItemTarget& target) { m_target = target; }
    // The event may concern any item, so the ids are compared. Once the item is gone, there is
    // nothing left to confirm.
    void OnItemLost(const ItemMsg& event) {
        if (event.item == m_item)
            Finish(MARP_NOTIFY_DECLINED, m_item);
    }

private:
    enum : u32 { CHILD_CONFIRM, CHILD_DECLINE, CHILD_QUESTION };

    // `kind` is MarpRemovalRecord::kind. It can't be 1, which has no question.
    static u32 GetQuestion(u32 kind) {
        constexpr u32 questions[] = {78775, TextIdNone, 79421, 78776, 78777, 78778, 78779};
        // The range is tested first, so the table isn't read past its end. Kind 2 gives 79421,
        // while kind 1 and anything from 7 up fail.
        ASSERT(kind < std::size(questions) && questions[kind] != TextIdNone);
        return questions[kind];
    }
    void AddWideButton(u32 id, u32 text, u32 style) {
        FrameSetProcFlags(AddButton(id, text, style), UiCtlBtnProc, UI_BUTTON_WIDE_100, 0);
    }

    // The question is as wide as the buttons.
    void Arrange(UiPlacer& placer) override {
        // The buttons have to come first: placing them sets the total width that the question uses
        // below. While measuring, that width is imposed on the question, so that a long text wraps
        // instead of widening the window.
        placer.PlaceButtons({Child(CHILD_DECLINE), Child(CHILD_CONFIRM)}, 0);
        placer.AddGap(MARGINS_BOTTOM, FontHeight());
        placer.Place(Child(CHILD_QUESTION), UiPlacer::STACK,
                     {placer.isMeasuring ? u32(MARGINS_WIDTH_EXACT) : 0, placer.totalSize.width});
    }

    u32 m_item = 0;
    // The agent and the target stay 0 until the owner sets them, so reading them earlier yields
    // zeros.
    u32 m_agent = 0;
    MarpItemTarget m_target;
};

}  // namespace

intptr_t MarpConfirmRemovalProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CConfirmRemoval>(msg, a, b);
}

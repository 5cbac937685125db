/*
 * Shows amounts of gold as numbers with coins, and lets the player drag gold, type an amount or
 * choose one in a dialog. Amounts are kept as plain gold and are split into platinum and gold only
 * for display and typing. CCoin starts a drag and reports its end to CGold, which passes the
 * report on to its own parent. CGoldEdit keeps a typed amount between a minimum and a limit, and
 * tells its parent when the amount or a limit it follows changes. CGoldSplit puts such an edit
 * into a dialog and sets its buttons according to these notifications.
 */
#include "Ui/Game/Item/GmGold.h"

#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlEdit.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"

// The result is the smaller of the carried gold and the room in storage: with 500 carried and room
// for 200, it is 200. The inner minimum makes the room 0 if storage is at or over its maximum, as
// the unsigned subtraction would otherwise wrap to a huge number.
u32 GmGoldMaxDeposit() {
    return std::min(ItCliGetGoldCharacter(), GOLD_MAX_STORED - std::min(ItCliGetGoldStorage(), GOLD_MAX_STORED));
}
// The same calculation in the other direction: the stored gold, limited by what the character can
// still carry.
u32 GmGoldMaxWithdraw() {
    return std::min(ItCliGetGoldStorage(), GOLD_MAX_CARRIED - std::min(ItCliGetGoldCharacter(), GOLD_MAX_CARRIED));
}

namespace {

// The value is also passed to UiSheet::Draw to choose the image, so the order must agree with the
// images in ITEM_FILE_COINS.
enum Coin : u32 { COIN_PLATINUM, COIN_GOLD };
constexpr f32 COIN_SIZE = 32;

// Shows a coin. Create parameter: the Coin.
class CCoinImage : public CUiPage {
public:
    void OnCreate(FrameArg param) override { m_coin = param.U32(); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        if (UiIsBuilding(content, layer))
            UiSheet{ITEM_FILE_COINS, {64, 32}, {32, 32}}.Draw(frame, content.client, m_coin, layer);
    }

protected:
    u32 m_coin = COIN_GOLD;
};

// A coin. With the style GOLD_CARRIED or GOLD_STORED, the player can drag that gold out of it.
class CCoin : public CCoinImage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCoin::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&CCoin::OnDragEnd>(FRAME_MSG_DRAG_END),
            On<&CCoin::UpdateCursor>(UI_MSG_GOLD_CHANGED, UI_MSG_STORED_GOLD_CHANGED),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr u32 textPlatinum = 766, textGold = 765;
        // Must come first, as it sets m_coin, on which the tooltip depends.
        CCoinImage::OnCreate(param);
        UiTipSetText(frame, TextEncodeId(m_coin == COIN_PLATINUM ? textPlatinum : textGold));
        // Without a drag style the coin is just a picture. UpdateCursor checks the enabled state,
        // so later gold messages don't give such a coin a grab cursor.
        if (!FrameTestStyle(frame, GOLD_CARRIED | GOLD_STORED))
            return FrameEnable(frame, false);
        UpdateCursor();
    }
    // If the coin disappears during a drag, its image must be taken off the cursor here.
    void OnDestroy() override {
        if (m_isDragged)
            FrameDetachFromCursor();
    }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button != EvtButtonLeft || !HasGold())
            return;
        // The kind carries the origin of the gold. If both styles are set, GOLD_CARRIED wins, as
        // in HasGold.
        const u32 kind = FrameTestStyle(frame, GOLD_CARRIED) ? GM_DRAG_GOLD : GM_DRAG_STORED_GOLD;
        FrameDragBegin(frame, EvtButtonLeft, 0, kind, nullptr, 0);
        // The image on the cursor is a plain CCoinImage, which has no tooltip and can't start a
        // drag itself.
        FrameAttachToCursor(0, UiCtlInstance<CCoinImage>, m_coin, {COIN_SIZE, COIN_SIZE},
                            {COIN_SIZE / 2, COIN_SIZE / 2});
        m_isDragged = true;
    }

    void OnDragMove(const FrameDragMsg& drag) { GmItemShowDropCursor(frame, drag.answer); }
    // Clears the flag before it detaches the image, so that OnDestroy doesn't detach it a second
    // time if the parent destroys the coin in response. The notification comes last, because
    // nothing here may use the frame after that.
    void OnDragEnd(const FrameDragMsg& drag) {
        m_isDragged = false;
        FrameDetachFromCursor();
        UpdateCursor();
        FrameNotifyParent(frame, GOLD_NOTIFY_DRAGGED, &drag);
    }
    void UpdateCursor() {
        if (FrameIsEnabled(frame))
            GmItemShowGrabCursor(frame, HasGold());
    }

private:
    // Looks at the whole amount for both coins, so the platinum coin can be dragged even if the
    // player has less than one platinum.
    bool HasGold() const {
        return FrameTestStyle(frame, GOLD_CARRIED) ? ItCliGetGoldCharacter() : ItCliGetGoldStorage();
    }

    // True from OnMouseDown to OnDragEnd, while the coin's image is attached to the cursor.
    bool m_isDragged = false;
};

class CGold : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CGold::SetAmount>(GOLD_SET),
            On<&CGold::OnGoldChanged>(UI_MSG_GOLD_CHANGED, UI_MSG_STORED_GOLD_CHANGED, UI_MSG_INVENTORY_READY),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textGold = 31685;
        // IsTooExpensive counts the stored gold for one of these styles but not for the other, so
        // a window can have only one of them.
        ASSERT(!HasStyle(GOLD_PRICE) || !HasStyle(GOLD_PRICE_WITH_STORED));
        UiIgnoreMouse(frame);
        AddNumber(CHILD_PLATINUM);
        AddNumber(CHILD_GOLD);
        // If the window shows the player's own gold, it can be dragged from the coins.
        const u32 dragStyle = HasStyle(GOLD_NO_DRAG) ? 0 : FrameTestStyle(frame, GOLD_CARRIED | GOLD_STORED);
        FrameCreate(frame, dragStyle, CHILD_PLATINUM_COIN, UiCtlInstance<CCoin>, COIN_PLATINUM);
        FrameCreate(frame, dragStyle, CHILD_GOLD_COIN, UiCtlInstance<CCoin>, COIN_GOLD);
        // The label exists only with this style, so code that goes through the children must
        // expect a null frame for it.
        if (HasStyle(GOLD_ONE_NUMBER))
            CtlTextSetText(AddNumber(CHILD_LABEL), TextEncodeId(textGold));
        // Must follow the creation of the children, as SetAmount fills, shows and hides them.
        OnGoldChanged();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (IsCoin(notify.childId) && notify.code == GOLD_NOTIFY_DRAGGED)
            FrameNotifyParent(frame, GOLD_NOTIFY_DRAGGED, notify.a);
    }

    // Places the numbers and coins next to each other, at the right edge unless the style is GOLD_LEFT.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const f32 coinSize = std::min(size.height, COIN_SIZE);
        // Example: with numbers 20 and 30 wide, coins of 32 and no label, the total is 4 + 20 + 32
        // + 30 + 32 = 118. In a width of 200, the platinum number begins at 82 and the gold number
        // at 82 + 20 + 32 + 4 = 138, so the last coin ends exactly at 200.
        f32 left = HasStyle(GOLD_LEFT) ? 0 : size.width - TotalWidth(coinSize);
        constexpr f32 textBottom = -1;
        for (u32 id : CHILDREN_FROM_LEFT) {
            const f32 width = ChildWidth(id, coinSize);
            if (Child(id))
                FrameSetRect(Child(id), {left, IsCoin(id) ? 0 : textBottom}, {width, coinSize});
            left += width;
            // A hidden coin has the width 0 and gets no gap. TotalWidth must count the gap in the
            // same case, or the row would miss the right edge; this works because SetAmount shows
            // or hides the platinum number and its coin together.
            if (width && id == CHILD_PLATINUM_COIN)
                left += GAP;                        // between platinum and gold
        }
    }
    // The frame is at least as high as a line of text.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const f32 coinSize = std::min(measure.height, COIN_SIZE);
        *measure.size = {TotalWidth(coinSize), std::max(coinSize, FontHeight())};
    }

    // Shows an amount. A price that the player can't pay is red.
    void SetAmount(u32 amount) {
        m_amount = amount;
        const bool usesPlatinum = !HasStyle(GOLD_ONE_NUMBER);
        // An amount below one platinum has no platinum part unless GOLD_ALWAYS_PLATINUM asks for a
        // 0 there. With GOLD_ONE_NUMBER, the whole amount goes into the gold number instead.
        const bool showsPlatinum = usesPlatinum && (m_amount >= GOLD_PER_PLATINUM || HasStyle(GOLD_ALWAYS_PLATINUM));
        FrameShow(Child(CHILD_PLATINUM), showsPlatinum);
        FrameShow(Child(CHILD_PLATINUM_COIN), showsPlatinum);
        CtlTextSetText(Child(CHILD_PLATINUM), TextEncodeNumber(m_amount / GOLD_PER_PLATINUM));
        CtlTextSetText(Child(CHILD_GOLD), TextEncodeNumber(usesPlatinum ? m_amount % GOLD_PER_PLATINUM : m_amount));

        const bool isTooExpensive = IsTooExpensive();
        for (u32 id : {CHILD_GOLD, CHILD_PLATINUM, CHILD_LABEL}) {
            if (Child(id))
                CtlTextSetColor(Child(id), isTooExpensive ? UI_COLOR_WARNING : UI_COLOR_LABEL);
        }
        // The widths depend on the texts and on which children are visible, so the layout has to
        // be done again.
        Rearrange();
    }
    // With GOLD_CARRIED or GOLD_STORED, the player's gold replaces an amount that was set with
    // GOLD_SET.
    void OnGoldChanged() {
        if (HasStyle(GOLD_CARRIED))
            SetAmount(ItCliGetGoldCharacter());
        else if (HasStyle(GOLD_STORED))
            SetAmount(ItCliGetGoldStorage());
        else
            SetAmount(m_amount);                    // the player may be able to pay it now
    }

private:
    // The coins must keep the first two ids, because IsCoin tests for a range.
    enum : u32 { CHILD_GOLD_COIN, CHILD_PLATINUM_COIN, CHILD_GOLD, CHILD_PLATINUM, CHILD_LABEL };
    static constexpr u32 CHILDREN_FROM_LEFT[] = {CHILD_PLATINUM, CHILD_PLATINUM_COIN, CHILD_GOLD, CHILD_GOLD_COIN,
                                                 CHILD_LABEL};
    static constexpr f32 GAP = 4;

    static bool IsCoin(u32 id) { return id <= CHILD_PLATINUM_COIN; }

    // Returns true if this is a price that the player can't pay.
    bool IsTooExpensive() const {
        // Has 64 bits so that the sum with the stored gold can't overflow. Example: with 300
        // carried and 250 stored, a price of 500 is too high for GOLD_PRICE, but not for
        // GOLD_PRICE_WITH_STORED, which compares it with 550.
        u64 availableGold = ItCliGetGoldCharacter();
        if (HasStyle(GOLD_PRICE_WITH_STORED))
            availableGold += ItCliGetGoldStorage();
        return HasStyle(GOLD_PRICE | GOLD_PRICE_WITH_STORED) && availableGold < m_amount;
    }
    HFrame AddNumber(u32 id) {
        HFrame text = AddText(id, nullptr, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT);
        FrameSendMessage(text, CTL_TEXT_SET_EFFECTS, ITEM_TEXT_SHADOW);
        return text;
    }
    // Missing and hidden children take no space, so the layout and the total can go through the
    // same list without special cases.
    f32 ChildWidth(u32 id, f32 coinSize) const {
        if (!Child(id) || !FrameIsShown(Child(id)))
            return 0;
        return IsCoin(id) ? coinSize : FrameGetDesiredSize(Child(id), {}).width;
    }
    f32 TotalWidth(f32 coinSize) const {
        f32 width = FrameIsShown(Child(CHILD_PLATINUM)) ? GAP : 0;
        for (u32 id : CHILDREN_FROM_LEFT)
            width += ChildWidth(id, coinSize);
        return width;
    }

    // Kept so that OnGoldChanged can compare a price again with the player's new gold.
    u32 m_amount = 0;
};

// SetAmount and the messages that use it change the amount silently; ChangeAmount, used for the
// player's input and for changes of a followed limit, also notifies the parent.
class CGoldEdit : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CGoldEdit::OnNotify>(FRAME_MSG_CHILD_NOTIFY), On<&CGoldEdit::OnFocus>(FRAME_MSG_FOCUS),
            On<&CGoldEdit::FollowGold>(GOLD_EDIT_FOLLOW), On<&CGoldEdit::Get>(GOLD_EDIT_GET),
            On<&CGoldEdit::GetLimit>(GOLD_EDIT_GET_LIMIT), On<&CGoldEdit::SetAmount>(GOLD_EDIT_SET),
            On<&CGoldEdit::SetToLimit>(GOLD_EDIT_SET_TO_LIMIT), On<&CGoldEdit::SetLimit>(GOLD_EDIT_SET_LIMIT),
            On<&CGoldEdit::SetMinimum>(GOLD_EDIT_SET_MINIMUM),
            On<&CGoldEdit::OnGoldChanged>(UI_MSG_GOLD_CHANGED, UI_MSG_STORED_GOLD_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 platinumDigits = 4, goldDigits = 3, terminator = 1;
        UiEditAcceptOnlyDigits(AddEdit(CHILD_PLATINUM, platinumDigits + terminator, 0, u"EditPlat"));
        UiEditAcceptOnlyDigits(AddEdit(CHILD_GOLD, goldDigits + terminator, 0, u"EditGold"));
        ItemAddSpinner(frame, CHILD_GOLD_SPINNER, u"SpinGold");
        ItemAddSpinner(frame, CHILD_PLATINUM_SPINNER, u"SpinPlat");
        // These coins get no drag style, so they disable themselves and serve as pictures.
        FrameCreate(frame, 0, CHILD_GOLD_COIN, UiCtlInstance<CCoin>, COIN_GOLD, u"IconGold");
        FrameCreate(frame, 0, CHILD_PLATINUM_COIN, UiCtlInstance<CCoin>, COIN_PLATINUM, u"IconPlat");
        FrameApplyForm(frame, u"GmGoldEdit");
        // Both boxes are still empty here, and KEEP_EMPTY_BOXES would leave them blank instead of
        // showing 0.
        ShowAmount(FILL_EMPTY_BOXES);
        // Comes last, as it can notify the parent, which may then use or destroy this frame.
        FollowGold(true);
    }
    void OnEnable(bool enabled) override {
        if (!enabled && (FrameHasFocus(Child(CHILD_GOLD)) || FrameHasFocus(Child(CHILD_PLATINUM))))
            FrameSetFocus(0);
    }

    // Changes the amount when the player clicks an arrow or types a number. Enter and Escape release the focus.
    void OnNotify(const FrameNotify& notify) {
        switch (notify.childId) {
        case CHILD_GOLD_SPINNER: return AddSteps(ItemSpinnerStep(notify), 1);
        case CHILD_PLATINUM_SPINNER: return AddSteps(ItemSpinnerStep(notify), GOLD_PER_PLATINUM);
        case CHILD_GOLD:
        case CHILD_PLATINUM: return OnEditNotify(notify);
        }
    }
    // The frame has no input of its own, so it passes the focus to the gold box. CGoldSplit relies
    // on this when it focuses the edit.
    void OnFocus(bool hasFocus) {
        if (hasFocus)
            FrameSetFocus(Child(CHILD_GOLD));
    }
    // Without one of the three styles there is no gold to follow, and the limit comes from
    // GOLD_EDIT_SET_LIMIT. Switching off keeps the last limit, because OnGoldChanged then returns
    // at once.
    void FollowGold(bool isFollowing) {
        const bool hasLimit = FrameTestStyle(frame, GOLD_EDIT_DEPOSIT | GOLD_EDIT_WITHDRAW | GOLD_EDIT_CARRIED);
        m_followsGold = isFollowing && hasLimit;
        OnGoldChanged();
    }
    // Called when the player's gold has changed, and when this frame begins to follow it. The parent may destroy this
    // frame when it is notified.
    void OnGoldChanged() {
        if (!m_followsGold)
            return;
        const u32 limit = GetAvailableGold();
        if (limit == m_limit)
            return;
        m_limit = limit;
        // Example: the limit falls from 500 to 200 while the amount is 300. The amount becomes
        // 200, and the parent hears of the new amount first, then of the limit. With a minimum of
        // 250 the amount becomes 250 instead, and the parent is finally told that no amount is
        // possible.
        ChangeAmount(m_amount);
        if (IsAlive())
            FrameNotifyParent(frame, GOLD_EDIT_NOTIFY_LIMIT, limit);
        // IsAlive must be tested again after each notification and before m_minimum is read,
        // because the frame may be gone by then.
        if (IsAlive() && limit < m_minimum)
            FrameNotifyParent(frame, GOLD_EDIT_NOTIFY_IMPOSSIBLE);
    }
    intptr_t Get(FrameArg, FrameArg b) { return CtlAnswer(b, m_amount); }
    intptr_t GetLimit(FrameArg, FrameArg b) { return CtlAnswer(b, m_limit); }
    void SetAmount(u32 amount) {
        // KEEP_EMPTY_BOXES matters while the player types: a box that was just cleared stays
        // blank, ready for the next digit.
        m_amount = Clamp(amount);
        ShowAmount(KEEP_EMPTY_BOXES);
    }
    void SetToLimit() { SetAmount(m_limit); }
    // If the frame follows the player's gold, the next change of the available gold replaces this
    // limit.
    void SetLimit(u32 limit) { m_limit = limit; SetAmount(m_amount); }
    void SetMinimum(u32 minimum) { m_minimum = minimum; SetAmount(m_amount); }

private:
    enum : u32 {
        CHILD_GOLD, CHILD_PLATINUM, CHILD_GOLD_COIN, CHILD_PLATINUM_COIN, CHILD_GOLD_SPINNER, CHILD_PLATINUM_SPINNER,
    };

    // The minimum wins if it is above the limit: an amount of 50 with limit 200 and minimum 250
    // gives 250. std::clamp doesn't allow such bounds.
    u32 Clamp(u32 amount) const { return std::max(std::min(amount, m_limit), m_minimum); }

    // Returns the limit according to the frame's style.
    u32 GetAvailableGold() const {
        if (FrameTestStyle(frame, GOLD_EDIT_DEPOSIT))
            return GmGoldMaxDeposit();
        if (FrameTestStyle(frame, GOLD_EDIT_WITHDRAW))
            return GmGoldMaxWithdraw();
        return ItCliGetGoldCharacter();
    }

    void OnEditNotify(const FrameNotify& notify) {
        if (notify.code == CTL_EDIT_NOTIFY_CHANGED)
            return OnTyped(notify);
        const bool endsTyping = notify.code == CTL_EDIT_NOTIFY_ENTER || notify.code == CTL_EDIT_NOTIFY_ESCAPE;
        // In the dialog for an amount, the buttons handle these keys.
        const bool isInDialog = FrameHasProc(FrameGetParent(frame), GmGoldSplitProc);
        if (endsTyping && !isInDialog)
            FrameSetFocus(0);
    }

    // Shows the amount in both boxes. `emptyBoxes` says whether a box that the player has emptied stays empty or gets a
    // 0.
    enum EmptyBoxes { KEEP_EMPTY_BOXES, FILL_EMPTY_BOXES };
    void ShowAmount(EmptyBoxes emptyBoxes) {
        ShowNumber(CHILD_PLATINUM, m_amount / GOLD_PER_PLATINUM, emptyBoxes);
        ShowNumber(CHILD_GOLD, m_amount % GOLD_PER_PLATINUM, emptyBoxes);
    }
    void ShowNumber(u32 id, u32 number, EmptyBoxes emptyBoxes) {
        const bool isEmpty = !Send(id, CTL_EDIT_GET_LENGTH);
        if (number || !isEmpty || emptyBoxes == FILL_EMPTY_BOXES)
            ItemEditSetNumber(Child(id), number);
    }
    // Sets the amount, and notifies the parent if it is different.
    void ChangeAmount(u32 amount) {
        // The comparison uses the amount after clamping, so a request that ends at the old value
        // causes no notification.
        const u32 previousAmount = m_amount;
        SetAmount(amount);
        if (m_amount != previousAmount)
            FrameNotifyParent(frame, GOLD_EDIT_NOTIFY_CHANGED, m_amount);
    }
    // Changes the amount by `stepCount` times `stepSize`, unless it would become negative.
    void AddSteps(s64 stepCount, s64 stepSize) {
        // Signed 64-bit arithmetic lets a step below zero show up as negative. Such a step is
        // ignored, not cut to 0: if a platinum is 1000 gold, one platinum down from 300 gives -700
        // and leaves 300. A step above the limit does go to the limit, as SetAmount clamps it.
        const s64 amount = m_amount + stepCount * stepSize;
        if (amount >= 0)
            ChangeAmount(u32(std::min<s64>(amount, UINT32_MAX)));
    }
    // Combines the number that was typed in one box with the amount in the other.
    void OnTyped(const FrameNotify& notify) {
        // Example, if a platinum is 1000 gold and the amount is 2345: typing 7 as platinum gives 7
        // * 1000 + 345 = 7345, and typing 12 as gold gives 2000 + 12 = 2012. With a limit of 2500,
        // the 7345 is undone, not lowered to 2500. A number that gives less than the minimum is
        // undone too.
        const u64 number = ItemEditGetNumber(notify.frame);
        const u64 gold = m_amount % GOLD_PER_PLATINUM;
        const u64 platinumAsGold = m_amount - gold;
        const u64 amount =
            notify.childId == CHILD_PLATINUM ? number * GOLD_PER_PLATINUM + gold : platinumAsGold + number;
        const bool isAllowed = Clamp(u32(amount)) == amount;        // false, too, if it doesn't fit into 32 bits
        if (isAllowed)
            ChangeAmount(u32(amount));
        else
            ShowAmount(FILL_EMPTY_BOXES);           // undoes what was typed
    }

    // All three are in gold. The limit begins at 0, so nothing above the minimum is accepted until
    // a limit is set or followed.
    u32 m_amount = 0, m_limit = 0, m_minimum = 0;
    bool m_followsGold = false;
};

// Holds no amount of its own; Amount asks the edit each time.
class CGoldSplit : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlDefProc, ITEM_STYLE_PROMPT};
    void OnCreate(FrameArg param) override {
        const auto& texts = param.Ref<GoldSplitRecord>();
        AddText(CHILD_PROMPT, texts.prompt, 0, u"TxtPrompt");
        AddButton(CHILD_MAXIMUM, UI_TEXT_EMPTY, 0, u"BtnMax");      // gets its text when the limit is known
        // Disabled at first because the amount begins at 0. OnEdit enables it when the amount is
        // no longer 0.
        const HFrame okButton =
            AddButton(CHILD_OK, UI_TEXT_OK, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED, u"BtnOk");
        CtlBtnSetText(okButton, texts.ok);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        const u32 limitStyle = FrameTestStyle(frame, GOLD_EDIT_DEPOSIT | GOLD_EDIT_WITHDRAW);
        // Created after the buttons, because the edit can report its limit while it is being
        // created, and OnEdit then writes to the maximum button. The fallback style ensures that
        // the edit has a limit to follow.
        FrameCreate(frame, limitStyle ? limitStyle : GOLD_EDIT_CARRIED, CHILD_EDIT, GmGoldEditProc, {}, u"GoldEdit");
        FrameApplyForm(frame, u"GmGoldSplit");
        FrameSetFocus(Child(CHILD_EDIT));
        HandleDialogKeys();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_EDIT)
            return OnEdit(notify);
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        switch (notify.childId) {
        case CHILD_MAXIMUM:
            Send(CHILD_EDIT, GOLD_EDIT_SET_TO_LIMIT);
            // Needed because GOLD_EDIT_SET_TO_LIMIT doesn't send GOLD_EDIT_NOTIFY_CHANGED. With a
            // limit of 0 the button is disabled.
            return Enable(CHILD_OK, Amount());
        case CHILD_OK: return Finish(GOLD_SPLIT_NOTIFY_CHOSEN, Amount());
        case CHILD_CANCEL: return FrameDestroy(frame);
        }
    }

private:
    enum : u32 { CHILD_PROMPT, CHILD_EDIT, CHILD_MAXIMUM, CHILD_OK, CHILD_CANCEL };

    u32 Amount() const { return u32(Send(CHILD_EDIT, GOLD_EDIT_GET)); }
    // The edit sends GOLD_EDIT_NOTIFY_IMPOSSIBLE as the last step of its update, so the dialog can
    // be destroyed together with the edit at that point.
    void OnEdit(const FrameNotify& notify) {
        constexpr u32 textAllGold = 963;
        if (notify.code == GOLD_EDIT_NOTIFY_CHANGED)
            Enable(CHILD_OK, bool(notify.a));
        else if (notify.code == GOLD_EDIT_NOTIFY_LIMIT)
            CtlBtnSetText(Child(CHILD_MAXIMUM), ItemFormatText(textAllGold, ItCliFormatGold(notify.a.U32(), true)));
        else if (notify.code == GOLD_EDIT_NOTIFY_IMPOSSIBLE)
            FrameDestroy(frame);
    }
};

}  // namespace

intptr_t GmGoldProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGold>(msg, a, b); }
intptr_t GmGoldEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGoldEdit>(msg, a, b); }
// CGoldEdit looks for this procedure on its parent to decide whether Enter and Escape belong to
// the dialog, so the dialog has to be created with it.
intptr_t GmGoldSplitProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGoldSplit>(msg, a, b); }

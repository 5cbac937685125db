#include "Ui/Game/Item/GmGold.h"

#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlEdit.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"

u32 GmGoldMaxDeposit() {
    return std::min(ItCliGetGoldCharacter(), GOLD_MAX_STORED - std::min(ItCliGetGoldStorage(), GOLD_MAX_STORED));
}
u32 GmGoldMaxWithdraw() {
    return std::min(ItCliGetGoldStorage(), GOLD_MAX_CARRIED - std::min(ItCliGetGoldCharacter(), GOLD_MAX_CARRIED));
}

namespace {

enum Coin : u32 { COIN_PLATINUM, COIN_GOLD };
constexpr f32 COIN_SIZE = 32;

// Create parameter: the Coin.
class CCoinPicture : public CUiPage {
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

// With GOLD_CARRIED or GOLD_STORED that gold can be dragged out of it.
class CCoin : public CCoinPicture {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 platinum = 766, gold = 765;
        CCoinPicture::OnCreate(param);
        UiTipSetText(frame, TextEncodeId(m_coin == COIN_PLATINUM ? platinum : gold));
        if (!FrameTestStyle(frame, GOLD_CARRIED | GOLD_STORED))
            return FrameEnable(frame, false);
        UpdateCursor();
    }
    void OnDestroy() override {
        if (m_isDragged)
            FrameDetachFromCursor();
    }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button != EvtButtonLeft || !HasGold())
            return;
        const u32 kind = FrameTestStyle(frame, GOLD_CARRIED) ? GM_DRAG_GOLD : GM_DRAG_STORED_GOLD;
        FrameDragBegin(frame, EvtButtonLeft, 0, kind, nullptr, 0);
        FrameAttachToCursor(0, UiCtlInstance<CCoinPicture>, m_coin, {COIN_SIZE, COIN_SIZE},
                            {COIN_SIZE / 2, COIN_SIZE / 2});
        m_isDragged = true;
    }

    void OnDragMove(FrameArg a) {
        GmItemShowDropCursor(frame, a.Ref<FrameDragMsg>().answer);
    }
    intptr_t OnDragEnd(FrameArg a, FrameArg) {
        m_isDragged = false;
        FrameDetachFromCursor();
        UpdateCursor();
        return FrameNotifyParent(frame, GOLD_NOTIFY_DRAGGED, a);
    }
    void UpdateCursor() {
        if (FrameIsEnabled(frame))
            GmItemShowGrabCursor(frame, HasGold());
    }
    static constexpr UiMessage<CCoin> MESSAGES[] = {{FRAME_MSG_DRAG_MOVE, &CCoin::OnDragMove},
                                                    {FRAME_MSG_DRAG_END, &CCoin::OnDragEnd},
                                                    {UI_MSG_GOLD_CHANGED, &CCoin::UpdateCursor},
                                                    {UI_MSG_STORED_GOLD_CHANGED, &CCoin::UpdateCursor}};

private:
    bool HasGold() const {
        return FrameTestStyle(frame, GOLD_CARRIED) ? ItCliGetGoldCharacter() : ItCliGetGoldStorage();
    }

    bool m_isDragged = false;
};

class CGold : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 goldLabel = 31685;
        ASSERT(!Has(GOLD_PRICE) || !Has(GOLD_PRICE_WITH_STORED));
        UiIgnoreMouse(frame);
        AddNumber(CHILD_PLATINUM);
        AddNumber(CHILD_GOLD);
        const u32 dragged = Has(GOLD_NO_DRAG) ? 0 : FrameTestStyle(frame, GOLD_CARRIED | GOLD_STORED);
        FrameCreate(frame, dragged, CHILD_PLATINUM_COIN, UiCtlInstance<CCoin>, COIN_PLATINUM);
        FrameCreate(frame, dragged, CHILD_GOLD_COIN, UiCtlInstance<CCoin>, COIN_GOLD);
        if (Has(GOLD_ONE_NUMBER))
            CtlTextSetText(AddNumber(CHILD_LABEL), TextEncodeId(goldLabel));
        OnGoldChanged();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= CHILD_PLATINUM_COIN && notify.code == GOLD_NOTIFY_DRAGGED)
            FrameNotifyParent(frame, GOLD_NOTIFY_DRAGGED, notify.a);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const f32 side = std::min(size.height, COIN_SIZE);
        f32 left = Has(GOLD_LEFT) ? 0 : size.width - Width(side);
        for (u32 id : FROM_THE_LEFT) {
            const f32 width = WidthOf(id, side);
            if (Child(id))
                FrameSetRect(Child(id), {left, IsCoin(id) ? 0.f : -1.f}, {width, side});
            left += width + (width && id == CHILD_PLATINUM_COIN ? GAP : 0);
        }
    }
    // Without a height of its own it is as high as a line.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const f32 side = std::min(measure.height, COIN_SIZE);
        *measure.size = {Width(side), std::max(side, FontHeight())};
    }

    intptr_t Set(FrameArg a, FrameArg = {}) {
        m_amount = a.U32();
        const bool isSplit = !Has(GOLD_ONE_NUMBER);
        const bool hasPlatinum = isSplit && (m_amount >= GOLD_PER_PLATINUM || Has(GOLD_ALWAYS_PLATINUM));
        FrameShow(Child(CHILD_PLATINUM), hasPlatinum);
        FrameShow(Child(CHILD_PLATINUM_COIN), hasPlatinum);
        CtlTextSetText(Child(CHILD_PLATINUM), TextEncodeNumber(m_amount / GOLD_PER_PLATINUM));
        CtlTextSetText(Child(CHILD_GOLD), TextEncodeNumber(isSplit ? m_amount % GOLD_PER_PLATINUM : m_amount));

        const u64 owned = u64(ItCliGetGoldCharacter()) + (Has(GOLD_PRICE_WITH_STORED) ? ItCliGetGoldStorage() : 0);
        const bool isTooMuch = Has(GOLD_PRICE | GOLD_PRICE_WITH_STORED) && owned < m_amount;
        for (u32 id : {CHILD_GOLD, CHILD_PLATINUM, CHILD_LABEL}) {
            if (Child(id))
                Send(id, CTL_TEXT_SET_COLOR, isTooMuch ? &UI_COLOR_WARNING : &UI_COLOR_LABEL);
        }
        Rearrange();
        return 0;
    }
    intptr_t OnGoldChanged(FrameArg = {}, FrameArg = {}) {
        return Set(Has(GOLD_CARRIED) ? ItCliGetGoldCharacter() : Has(GOLD_STORED) ? ItCliGetGoldStorage() : m_amount);
    }
    static constexpr UiMessage<CGold> MESSAGES[] = {{GOLD_SET, &CGold::Set},
                                                    {UI_MSG_GOLD_CHANGED, &CGold::OnGoldChanged},
                                                    {UI_MSG_STORED_GOLD_CHANGED, &CGold::OnGoldChanged},
                                                    {UI_MSG_INVENTORY_READY, &CGold::OnGoldChanged}};

private:
    enum : u32 { CHILD_GOLD_COIN, CHILD_PLATINUM_COIN, CHILD_GOLD, CHILD_PLATINUM, CHILD_LABEL };
    static constexpr u32 FROM_THE_LEFT[] = {CHILD_PLATINUM, CHILD_PLATINUM_COIN, CHILD_GOLD, CHILD_GOLD_COIN,
                                            CHILD_LABEL};
    static constexpr f32 GAP = 4;

    bool Has(u32 style) const { return FrameTestStyle(frame, style); }
    static bool IsCoin(u32 id) { return id <= CHILD_PLATINUM_COIN; }

    HFrame AddNumber(u32 id) {
        HFrame text = AddText(id, nullptr, SIZES | CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT);
        FrameSendMessage(text, CTL_TEXT_SET_EFFECTS, ITEM_TEXT_SHADOW);
        return text;
    }
    f32 WidthOf(u32 id, f32 side) const {
        if (!Child(id) || !FrameIsShown(Child(id)))
            return 0;
        return IsCoin(id) ? side : FrameGetDesiredSize(Child(id), {}).width;
    }
    f32 Width(f32 side) const {
        f32 width = FrameIsShown(Child(CHILD_PLATINUM)) ? GAP : 0;
        for (u32 id : FROM_THE_LEFT)
            width += WidthOf(id, side);
        return width;
    }

    u32 m_amount = 0;
};

class CGoldEdit : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 platinumDigits = 4, goldDigits = 3;
        UiEditTakesNumber(AddEdit(CHILD_PLATINUM, platinumDigits + 1, 0, u"EditPlat"));
        UiEditTakesNumber(AddEdit(CHILD_GOLD, goldDigits + 1, 0, u"EditGold"));
        ItemAddSpinner(frame, CHILD_GOLD_SPINNER, u"SpinGold");
        ItemAddSpinner(frame, CHILD_PLATINUM_SPINNER, u"SpinPlat");
        FrameCreate(frame, 0, CHILD_GOLD_COIN, UiCtlInstance<CCoin>, COIN_GOLD, u"IconGold");
        FrameCreate(frame, 0, CHILD_PLATINUM_COIN, UiCtlInstance<CCoin>, COIN_PLATINUM, u"IconPlat");
        FrameApplyForm(frame, u"GmGoldEdit");
        ShowAmount(true);
        Follow(true);
    }
    void OnEnable(bool enabled) override {
        if (!enabled && (FrameHasFocus(Child(CHILD_GOLD)) || FrameHasFocus(Child(CHILD_PLATINUM))))
            FrameSetFocus(0);
    }

    void OnNotify(FrameArg a) {
        const auto& notify = a.Ref<FrameNotify>();
        if (notify.childId >= CHILD_GOLD_SPINNER) {
            const s64 step =
                ItemSpinnerStep(notify) * s64(notify.childId == CHILD_GOLD_SPINNER ? 1 : GOLD_PER_PLATINUM);
            if (m_amount + step >= 0)
                Change(u32(std::min<s64>(m_amount + step, UINT32_MAX)));
        } else if (notify.childId <= CHILD_PLATINUM && notify.code == CTL_EDIT_NOTIFY_CHANGED) {
            OnTyped(notify);
        } else if ((notify.code == CTL_EDIT_NOTIFY_ENTER || notify.code == CTL_EDIT_NOTIFY_ESCAPE) &&
                   !FrameHasProc(FrameGetParent(frame), GmGoldSplitProc)) {   // whose buttons take these keys
            FrameSetFocus(0);
        }
    }
    intptr_t OnFocus(FrameArg a, FrameArg) { return a && FrameSetFocus(Child(CHILD_GOLD)); }
    void Follow(FrameArg a) {
        m_follows = a && FrameTestStyle(frame, GOLD_EDIT_DEPOSIT | GOLD_EDIT_WITHDRAW | GOLD_EDIT_CARRIED);
        OnGoldChanged();
    }
    void OnGoldChanged() {
        const u32 limit = FrameTestStyle(frame, GOLD_EDIT_DEPOSIT)    ? GmGoldMaxDeposit()
                          : FrameTestStyle(frame, GOLD_EDIT_WITHDRAW) ? GmGoldMaxWithdraw()
                                                                      : ItCliGetGoldCharacter();
        if (!m_follows || limit == std::exchange(m_limit, limit))
            return;
        Change(m_amount);
        if (IsAlive())
            FrameNotifyParent(frame, GOLD_EDIT_NOTIFY_LIMIT, limit);
        if (IsAlive() && limit < m_minimum)
            FrameNotifyParent(frame, GOLD_EDIT_NOTIFY_IMPOSSIBLE);
    }
    intptr_t Get(FrameArg, FrameArg b) { return CtlAnswer(b, m_amount); }
    intptr_t GetLimit(FrameArg, FrameArg b) { return CtlAnswer(b, m_limit); }
    void Set(FrameArg a) {
        m_amount = Clamp(a.U32());
        ShowAmount(false);
    }
    void SetToLimit() { Set(m_limit); }
    void SetLimit(FrameArg a) { m_limit = a.U32(); Set(m_amount); }
    void SetMinimum(FrameArg a) { m_minimum = a.U32(); Set(m_amount); }
    static constexpr UiMessage<CGoldEdit> MESSAGES[] = {
        {FRAME_MSG_CHILD_NOTIFY, &CGoldEdit::OnNotify},
        {FRAME_MSG_FOCUS, &CGoldEdit::OnFocus},
        {GOLD_EDIT_FOLLOW, &CGoldEdit::Follow},
        {GOLD_EDIT_GET, &CGoldEdit::Get},
        {GOLD_EDIT_GET_LIMIT, &CGoldEdit::GetLimit},
        {GOLD_EDIT_SET, &CGoldEdit::Set},
        {GOLD_EDIT_SET_TO_LIMIT, &CGoldEdit::SetToLimit},
        {GOLD_EDIT_SET_LIMIT, &CGoldEdit::SetLimit},
        {GOLD_EDIT_SET_MINIMUM, &CGoldEdit::SetMinimum},
        {UI_MSG_GOLD_CHANGED, &CGoldEdit::OnGoldChanged},
        {UI_MSG_STORED_GOLD_CHANGED, &CGoldEdit::OnGoldChanged},
    };

private:
    enum : u32 {
        CHILD_GOLD, CHILD_PLATINUM, CHILD_GOLD_COIN, CHILD_PLATINUM_COIN, CHILD_GOLD_SPINNER, CHILD_PLATINUM_SPINNER,
    };

    u32 Clamp(u32 amount) const { return std::max(std::min(amount, m_limit), m_minimum); }

    // A box that the player has emptied may stay so.
    void ShowAmount(bool always) {
        for (auto [id, number] : {std::pair{CHILD_PLATINUM, m_amount / GOLD_PER_PLATINUM},
                                  {CHILD_GOLD, m_amount % GOLD_PER_PLATINUM}}) {
            if (always || number || Send(id, CTL_EDIT_GET_LENGTH))
                ItemEditSetNumber(Child(id), number);
        }
    }
    void Change(u32 amount) {
        const u32 before = m_amount;
        Set(amount);
        if (m_amount != before)
            FrameNotifyParent(frame, GOLD_EDIT_NOTIFY_CHANGED, m_amount);
    }
    void OnTyped(const FrameNotify& notify) {
        const u64 number = ItemEditGetNumber(notify.frame), gold = m_amount % GOLD_PER_PLATINUM;
        const u64 amount =
            notify.childId == CHILD_PLATINUM ? number * GOLD_PER_PLATINUM + gold : m_amount - gold + number;
        if (Clamp(u32(amount)) == amount)
            Change(u32(amount));
        else
            ShowAmount(true);
    }

    u32 m_amount = 0, m_limit = 0, m_minimum = 0;
    bool m_follows = false;
};

class CGoldSplit : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& texts = param.Ref<GoldSplitRecord>();
        AddText(CHILD_PROMPT, texts.prompt, 0, u"TxtPrompt");
        AddButton(CHILD_MAXIMUM, UI_TEXT_EMPTY, 0, u"BtnMax");
        CtlBtnSetText(AddButton(CHILD_OK, UI_TEXT_OK, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED, u"BtnOk"),
                      texts.ok);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        const u32 limit = FrameTestStyle(frame, GOLD_EDIT_DEPOSIT | GOLD_EDIT_WITHDRAW);
        FrameCreate(frame, limit ? limit : GOLD_EDIT_CARRIED, CHILD_EDIT, GmGoldEditProc, {}, u"GoldEdit");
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
            return Enable(CHILD_OK, Amount());
        case CHILD_OK: return Finish(GOLD_SPLIT_NOTIFY_CHOSEN, Amount());
        case CHILD_CANCEL: return FrameDestroy(frame);
        }
    }

private:
    enum : u32 { CHILD_PROMPT, CHILD_EDIT, CHILD_MAXIMUM, CHILD_OK, CHILD_CANCEL };

    u32 Amount() const { return u32(Send(CHILD_EDIT, GOLD_EDIT_GET)); }
    void OnEdit(const FrameNotify& notify) {
        constexpr u32 all = 963;
        if (notify.code == GOLD_EDIT_NOTIFY_CHANGED)
            Enable(CHILD_OK, bool(notify.a));
        else if (notify.code == GOLD_EDIT_NOTIFY_LIMIT)
            CtlBtnSetText(Child(CHILD_MAXIMUM), ItemTextWith(all, ItCliFormatGold(notify.a.U32(), true)));
        else if (notify.code == GOLD_EDIT_NOTIFY_IMPOSSIBLE)
            FrameDestroy(frame);
    }
};

}  // namespace

intptr_t GmGoldProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGold>(msg, a, b); }
intptr_t GmGoldEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGoldEdit>(msg, a, b); }
intptr_t GmGoldSplitProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CGoldSplit>(CtlDefProc, msg, a, b, ITEM_STYLE_PROMPT);
}

#include "Ui/Game/Item/GmTrade.h"

#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/TrdCli.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmTradeCart.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 { TEXT_NEW_LINE = 2, TEXT_UNKNOWN = 3, TEXT_COMMA = 9 };

// Appends a string to a list, with a separator before it unless the list is null.
const char16_t* AppendText(const char16_t* listOrNull, u32 separator, const char16_t* text) {
    return listOrNull ? TextConcat(TextAppendId(listOrNull, separator), text) : text;
}

// Returns null for an empty offer.
const char16_t* DescribeOffer(const TradeOffer& offer) {
    const char16_t* list = nullptr;
    for (const auto& [item, quantity] : offer.entries)
        list = AppendText(list, TEXT_COMMA, ItCliBuildItemName(item, ITEM_NAME_COLOR | ITEM_NAME_QUANTITY, quantity));
    return offer.gold ? AppendText(list, TEXT_COMMA, ItCliFormatGold(offer.gold, false)) : list;
}

// Appends a paragraph, after an empty line unless it is the first one.
const char16_t* AppendParagraph(const char16_t* textOrNull, const char16_t* paragraph) {
    if (!textOrNull)
        return paragraph;
    return AppendText(TextAppendId(textOrNull, TEXT_NEW_LINE), TEXT_NEW_LINE, paragraph);
}

// Returns a question about items that the player may not be able to use, or null if there are none.
const char16_t* GetWarning(const TradeOffer& offer) {
    constexpr u32 textCustomizedItems = 1110, textMarkedItems = 77619, textAcceptAnyway = 77620;
    const char16_t* customizedItems = nullptr;
    const char16_t* markedItems = nullptr;
    for (const TradeEntry& entry : offer.entries) {
        const char16_t* name = ItCliBuildItemName(entry.item, ITEM_NAME_COLOR);
        if (ItCliGetItemInfo(entry.item).flags & ITEM_MARKED)
            markedItems = AppendText(markedItems, TEXT_NEW_LINE, name);
        else if (ItCliIsItemCustomized(entry.item))
            customizedItems = AppendText(customizedItems, TEXT_NEW_LINE, name);
    }
    if (!customizedItems && !markedItems)
        return nullptr;
    const char16_t* warning = nullptr;
    if (customizedItems)
        warning = AppendParagraph(warning, ItemFormatText(textCustomizedItems, customizedItems));
    if (markedItems)
        warning = AppendParagraph(warning, ItemFormatText(textMarkedItems, markedItems));
    return AppendParagraph(warning, TextEncodeId(textAcceptAnyway));
}

class CTrade : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTrade::Agree>(TRADE_WINDOW_AGREE), On<&CTrade::IsOpen>(TRADE_WINDOW_IS_OPEN),
            On<&CTrade::GetPartner>(TRADE_WINDOW_GET_PARTNER), On<&CTrade::OnEnded>(UI_MSG_TRADE_ENDED),
            On<&CTrade::OnCompleted>(UI_MSG_TRADE_COMPLETED), On<&CTrade::OnPartnerOffer>(UI_MSG_TRADE_PARTNER_OFFER),
            On<&CTrade::OnPartnerChanges>(UI_MSG_TRADE_PARTNER_CHANGES),
            On<&CTrade::OnPartnerStatus>(UI_MSG_TRADE_PARTNER_STATUS), On<&CTrade::OnNotice>(UI_MSG_TRADE_NOTICE),
            On<&CTrade::OnLocked>(UI_MSG_TRADE_LOCKED), On<&CTrade::OnDone>(UI_MSG_TRADE_DONE),
            On<&CTrade::OnRefused>(UI_MSG_TRADE_REFUSED),
        };
    }

    // If the partner asks to trade, the window begins with that question. Otherwise it shows the offers immediately.
    void OnCreate(FrameArg param) override {
        constexpr u32 textTitle = 1099, textWantsToTrade = 1108, textView = 1109, textDecline = 19;
        const auto& trade = param.Ref<TradeBegunMsg>();
        m_partner = trade.partner;
        const char16_t* name = CharCliGetPlayerName(m_partner);
        const char16_t* plainName = CharCliGetPlayerPlainName(m_partner);
        m_name = name ? name : TextEncodeId(TEXT_UNKNOWN);
        m_plainName = plainName ? plainName : u"";
        FrameSetTitle(frame, WithName(textTitle));
        if (!trade.isRequest)
            return ShowOffers();
        AddText(CHILD_PROMPT, WithName(textWantsToTrade), 0, u"TxtPrompt");
        AddButton(CHILD_DECLINE, textDecline, 0, u"BtnDecline");
        AddButton(CHILD_VIEW, textView, 0, u"BtnView");
    }

    // The window closes when the server confirms that the trade is cancelled.
    void OnQueryClose(u32& refuse) override {
        refuse = TrdCliIsOpen();
        TrdCliCancel();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_CART)
            OnCartNotify(notify);
        else if (notify.Is(CHILD_GOLD, GOLD_EDIT_NOTIFY_CHANGED))
            OnGoldChanged(notify.a.U32());
        else if (notify.Is(CHILD_WARNING, DLG_MSG_NOTIFY_YES))
            Accept();
        else if (notify.code == CTL_BTN_NOTIFY_CLICK)
            OnClick(notify.childId);
    }

    void Agree() { Send(CHILD_VIEW, CTL_BTN_CLICK); }
    intptr_t IsOpen(FrameArg, FrameArg b) { return CtlAnswer(b, !m_isRequest); }
    intptr_t GetPartner(FrameArg, FrameArg b) { return CtlAnswer(b, m_partner); }

    // Called when the partner submits an offer.
    void OnPartnerOffer() {
        // Keep Accept disabled for a moment after a change: the player may be about to click it for the previous offer.
        constexpr f32 newOfferSeconds = 1;
        m_partnerHasOffered = true;
        m_isPartnerOfferNew = m_partnerHasChanged;
        if (m_isPartnerOfferNew)
            FrameSetTimer(frame, TIMER_NEW_OFFER, newOfferSeconds);
        Close(CHILD_WARNING);                       // it is about the previous offer
        Refresh();
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_NEXT_REQUEST)
            return SendNextRequest();
        m_isPartnerOfferNew = false;
        Refresh();
    }
    // Called when the partner begins to change an offer.
    void OnPartnerChanges() {
        m_partnerHasOffered = false;
        m_partnerHasChanged = true;
        Close(CHILD_WARNING);
        Refresh();
    }
    void OnPartnerStatus(const TradeStatusMsg& event) {
        m_partnerStatus = event.value;
        Refresh();
    }
    void OnNotice() {
        constexpr u32 textNotice = 1103;
        CommCliPostText(CHAT_NOTICE, WithName(textNotice));
    }
    void OnLocked() {
        if (!m_isRequest)
            Send(CHILD_GOLD, GOLD_EDIT_FOLLOW, false);
        Refresh();
    }
    void OnEnded() {
        constexpr u32 textCancelled = 1113;
        CommCliPostText(CHAT_NOTICE, TextEncodeId(textCancelled));
        EndTrade(ITEM_SOUND_TRADE_CANCELLED);
    }
    void OnCompleted() {
        constexpr u32 textReceived = 1100, textGiven = 1101;
        const char16_t* partnerOffer = DescribeOffer(TrdCliGetPartnerOffer());
        const char16_t* playerOffer = DescribeOffer(TrdCliGetOwnOffer());
        PostOffer(textReceived, partnerOffer);
        PostOffer(textGiven, playerOffer);
        EndTrade(ITEM_SOUND_TRADE_COMPLETED);
    }
    // Sends the next request in the next frame, so that only one is sent if the same answer arrives twice in a frame.
    void OnDone() {
        FrameSetTimer(frame, TIMER_NEXT_REQUEST, 0);
        Refresh();
    }
    void OnRefused() {
        m_offer = TrdCliGetOwnOffer();
        m_isSubmitted = TrdCliHasSubmitted();
        OnDone();
    }

private:
    enum : u32 {
        CHILD_MODIFY, CHILD_CANCEL, CHILD_ACCEPT, CHILD_PARTNER_LABEL, CHILD_PARTNER_BUSY, CHILD_CHANGED, CHILD_LABEL,
        CHILD_PARTNER_CART, CHILD_CART, CHILD_PARTNER_GOLD, CHILD_GOLD, CHILD_WARNING, CHILD_PROMPT, CHILD_DECLINE,
        CHILD_VIEW,
    };
    enum : u32 { TIMER_NEW_OFFER, TIMER_NEXT_REQUEST };

    // Posts what was exchanged. `offer` is null if it was nothing.
    void PostOffer(u32 text, const char16_t* offer) const {
        if (offer)
            CommCliPostText(CHAT_NOTICE,
                            TextEncodeIdArgs(text, {{TextEncoded1, m_name.c_str()}, {TextEncoded2, offer}}));
    }

    const char16_t* WithName(u32 text) const { return ItemFormatText(text, m_name.c_str()); }
    bool IsConfirmed() const { return m_isSubmitted == TrdCliHasSubmitted() && m_offer == TrdCliGetOwnOffer(); }
    bool CanAccept() const {
        return m_isSubmitted && IsConfirmed() && !TrdCliIsBusy() && !TrdCliHasAccepted() && !TrdCliIsLocked() &&
               m_partnerHasOffered && !m_isPartnerOfferNew;
    }

    void OnClick(u32 button) {
        switch (button) {
        case CHILD_CANCEL:
        case CHILD_DECLINE:
            FrameClose(frame);
            return;
        case CHILD_VIEW:
            ShowOffers();
            FrameNotifyParent(frame, TRADE_WINDOW_NOTIFY_AGREED);
            return;
        case CHILD_MODIFY: return SubmitOrRetractOffer();
        case CHILD_ACCEPT:
            if (const char16_t* warning = GetWarning(TrdCliGetPartnerOffer()))
                Ask(CHILD_WARNING, warning);
            else
                Accept();
            return;
        }
    }

    // These functions change the offer in the window. SendNextRequest then sends the changes to the server.
    void SubmitOrRetractOffer() {
        m_isSubmitted = !m_isSubmitted;
        m_offer.gold = u32(Send(CHILD_GOLD, GOLD_EDIT_GET));
        SendNextRequest();
    }
    void OnCartNotify(const FrameNotify& notify) {
        if (notify.code == TRADE_CART_NOTIFY_ADD)
            AddEntry(notify.a.Ref<TradeEntry>());
        else if (notify.code == TRADE_CART_NOTIFY_REMOVE && !TrdCliIsLocked())
            RemoveItem(notify.a.U32());
    }
    void AddEntry(const TradeEntry& entry) {
        constexpr u32 maxQuantity = UINT8_MAX;      // the server gets it as a byte
        m_offer.entries.push_back({entry.item, std::min<u32>(entry.quantity, maxQuantity)});
        SendNextRequest();
    }
    void RemoveItem(u32 item) {
        std::erase_if(m_offer.entries, [&](const TradeEntry& entry) { return entry.item == item; });
        m_isSubmitted = false;                      // items can only be removed from an offer that isn't submitted
        SendNextRequest();
    }
    void OnGoldChanged(u32 gold) {
        if (gold >= m_offer.gold)
            return;
        m_isSubmitted = false;                      // the player no longer has the offered gold
        SendNextRequest();
    }

    // The server handles one change at a time. Sends the next request that brings the offer on the server closer to the
    // one in the window: first takes back what is no longer in the window, then adds what is missing.
    void SendNextRequest() {
        const bool mustRetract = TrdCliHasSubmitted() && !IsConfirmed();
        if (mustRetract)
            RetractSubmittedOffer();
        else if (!SendNextItemRequest() && m_isSubmitted && !TrdCliHasSubmitted())
            TrdCliSubmitOffer(m_offer.gold);
        Refresh();
    }
    // An offer must be retracted before it can change, and an acceptance before that.
    static void RetractSubmittedOffer() {
        if (TrdCliHasAccepted())
            TrdCliRetractAccept();
        else
            TrdCliRetractOffer();
    }
    // Returns false if the server has the same items as the window. New items are always added at the end of both
    // lists. So if the lists differ before the end of the server's list, the player has taken back its item at that
    // position.
    bool SendNextItemRequest() const {
        const std::vector<TradeEntry>& confirmedEntries = TrdCliGetOwnOffer().entries;
        const auto [confirmed, wanted] = std::ranges::mismatch(confirmedEntries, m_offer.entries);
        if (confirmed != confirmedEntries.end())
            TrdCliRemoveItem(confirmed->item);
        else if (wanted != m_offer.entries.end())
            TrdCliAddItem(wanted->item, wanted->quantity);
        else
            return false;
        return true;
    }

    static constexpr u32 CENTRED = SIZES | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;

    // Adds the note that the partner's offer has changed. It is shown over the partner's items.
    void AddChangeWarning() {
        constexpr u32 textOfferWasChanged = 40466;
        const HFrame warning = FrameCreate(frame, CENTRED, CHILD_CHANGED, UiCtlTextShyProc,
                                           TextEncodeId(textOfferWasChanged), u"TxtWarnModified");
        FrameAddProc(warning, UiCtlTipProc);
        FrameSetPriority(warning, 1);
        UiStyleText(warning, UI_FONT_HEADING, UI_COLOR_WARNING, FONT_OUTLINE);
    }

    // Replaces the partner's request with the two offers.
    void ShowOffers() {
        for (u32 id : {CHILD_PROMPT, CHILD_DECLINE, CHILD_VIEW})
            Close(id);
        m_isRequest = false;
        TrdCliSetPartnerName(m_plainName.c_str());
        AddOfferButtons();
        AddPartnerTexts();
        AddOwnTexts();
        FrameCreate(frame, SIZES | TRADE_CART_READ_ONLY, CHILD_PARTNER_CART, GmTradeCartProc, {}, u"CartPartner");
        FrameCreate(frame, SIZES, CHILD_CART, GmTradeCartProc, {}, u"CartPlayer");
        Send(CHILD_CHANGED, UI_TEXT_SHY_WATCH, CHILD_PARTNER_CART);
        Refresh();
        FrameUpdateSize(frame);
    }
    void AddOfferButtons() {
        constexpr u32 textAccept = 35;
        AddButton(CHILD_MODIFY, UI_TEXT_EMPTY, 0, u"BtnModify");        // Refresh sets its text
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, 0, u"BtnCancel");
        AddButton(CHILD_ACCEPT, textAccept, 0, u"BtnAccept");
    }
    void AddPartnerTexts() {
        constexpr u32 textPartnerOffers = 1104;
        AddText(CHILD_PARTNER_LABEL, WithName(textPartnerOffers), CTL_TEXT_MIDDLE, u"TxtPartnerOffer");
        FrameCreate(frame, SIZES | GOLD_ONE_NUMBER, CHILD_PARTNER_GOLD, GmGoldProc, {}, u"GoldPartner");
        FrameAddProc(AddText(CHILD_PARTNER_BUSY, nullptr, CENTRED, u"TxtPartnerModifying"), UiCtlTipProc);
        AddChangeWarning();
    }
    void AddOwnTexts() {
        constexpr u32 textYouOffer = 1106;
        AddText(CHILD_LABEL, TextEncodeId(textYouOffer), CTL_TEXT_MIDDLE, u"TxtPlayerOffer");
        FrameCreate(frame, SIZES | GOLD_EDIT_CARRIED, CHILD_GOLD, GmGoldEditProc, {}, u"GoldEditPlayer");
    }

    void EndTrade(u32 sound) {
        TrdCliSetPartnerName(nullptr);
        ItemPlaySound(sound);
        if (!m_isRequest)
            FrameNotifyParent(frame, TRADE_WINDOW_NOTIFY_OVER);
        FrameDestroy(frame);
    }

    void Accept() {
        if (CanAccept())
            TrdCliAccept();
        Refresh();
    }

    // Updates the player's offer, and then the partner's.
    void Refresh() {
        constexpr u32 textSubmit = 1107, textChange = 1102;
        if (m_isRequest)
            return;
        const bool isEditing = !m_isSubmitted && !TrdCliIsLocked();
        CtlBtnSetText(Child(CHILD_MODIFY), TextEncodeId(isEditing ? textSubmit : textChange));
        FrameSetDoubleClicks(Child(CHILD_MODIFY), FRAME_DOUBLE_CLICKS_IGNORE, isEditing);
        Enable(CHILD_MODIFY, !TrdCliIsLocked());
        Enable(CHILD_ACCEPT, CanAccept());
        Enable(CHILD_GOLD, isEditing);
        if (!isEditing)
            Send(CHILD_GOLD, GOLD_EDIT_SET, m_offer.gold);
        Send(CHILD_CART, TRADE_CART_SET, &m_offer.entries);
        Send(CHILD_CART, TRADE_CART_LOCK, !isEditing);
        RefreshPartnerOffer();
        Rearrange();
    }
    // Shows the partner's offer, or until there is one, what the partner is doing.
    void RefreshPartnerOffer() const {
        for (u32 id : {CHILD_PARTNER_LABEL, CHILD_PARTNER_GOLD, CHILD_PARTNER_CART})
            FrameShow(Child(id), m_partnerHasOffered);
        FrameShow(Child(CHILD_PARTNER_BUSY), !m_partnerHasOffered);
        FrameShow(Child(CHILD_CHANGED), m_partnerHasOffered && m_partnerHasChanged);
        CtlTextSetText(Child(CHILD_PARTNER_BUSY), GetPartnerBusyText());
        Send(CHILD_PARTNER_GOLD, GOLD_SET, TrdCliGetPartnerOffer().gold);
        Send(CHILD_PARTNER_CART, TRADE_CART_SET, &TrdCliGetPartnerOffer().entries);
    }
    // Returns a string that says whether the partner is choosing the first offer or changing one that the player has
    // already seen.
    const char16_t* GetPartnerBusyText() const {
        constexpr u32 textPartnerChanges = 1105, textPartnerChooses = 73528;
        return TextEncodeIdArgs(m_partnerHasChanged ? textPartnerChanges : textPartnerChooses,
                                {{TextEncoded1, m_name.c_str()}, {TextNum1, m_partnerStatus}});
    }

    static constexpr f32 HEADING_HEIGHT = 24;

    // The partner's offer is above the player's. Until the player agrees to trade, the window only has a question.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 100;
        const f32 gap = FontHeight() / 2;
        if (m_isRequest) {
            placer.Place(Child(CHILD_PROMPT), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, gap);
            return placer.PlaceButtons({Child(CHILD_DECLINE), Child(CHILD_VIEW)}, buttonWidth);
        }
        const f32 unusedHeight = PlacePartnerOffer(placer);         // keeps the player's slots in their place
        placer.AddGap(MARGINS_TOP, unusedHeight + gap);
        PlaceHeading(placer, CHILD_LABEL, CHILD_GOLD);
        placer.Place(Child(CHILD_CART), UiPlacer::STACK);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_MODIFY), Child(CHILD_ACCEPT)}, buttonWidth);
    }

    // Places a label on the left, and an amount of gold on the right of the same row.
    void PlaceHeading(UiPlacer& placer, u32 label, u32 gold) const {
        constexpr MarginsSize row = {MARGINS_HEIGHT_EXACT, 0, HEADING_HEIGHT};
        UiPlacer labelPlacer = placer;
        labelPlacer.Place(Child(label), MARGINS_LEFT | MARGINS_TOP, row);
        placer.Place(Child(gold), MARGINS_RIGHT | MARGINS_TOP | MARGINS_TAKE_HEIGHT, row);
    }

    // Returns the height to leave free below the partner's offer. The space for the offer never becomes smaller.
    // Otherwise the player's slots would move when the partner changes the offer, and an item that is being dropped
    // could miss them.
    f32 PlacePartnerOffer(UiPlacer& placer) {
        const f32 top = placer.remaining.top;
        const f32 cartHeight = FrameGetDesiredSize(Child(CHILD_PARTNER_CART), placer.remaining.Size()).height;
        m_partnerHeight = std::max(m_partnerHeight, HEADING_HEIGHT + cartHeight);
        PlaceHeading(placer, CHILD_PARTNER_LABEL, CHILD_PARTNER_GOLD);
        placer.Place(Child(CHILD_PARTNER_BUSY), UiPlacer::STACK_WIDE);
        // The note that the offer has changed covers the partner's items.
        UiPlacer overlay = placer;
        const FrameSize cartSize = placer.Place(Child(CHILD_PARTNER_CART), UiPlacer::STACK);
        overlay.Place(Child(CHILD_CHANGED), UiPlacer::STACK,
                      {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, cartSize.width, cartSize.height});
        const f32 usedHeight = top - placer.remaining.top;
        return m_partnerHeight - usedHeight;
    }

    u32 m_partner = 0;
    std::u16string m_name, m_plainName;             // stored, because the partner may leave
    TradeOffer m_offer;                             // the player's offer in the window, perhaps not confirmed yet
    bool m_isSubmitted = false;
    u32 m_partnerStatus = 0;                        // a number in the text that says what the partner is doing
    bool m_partnerHasOffered = false, m_partnerHasChanged = false, m_isPartnerOfferNew = false;
    bool m_isRequest = true;                        // the partner asks for a trade, and the player hasn't agreed yet
    f32  m_partnerHeight = 0;
};

}  // namespace

intptr_t GmTradeProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTrade>(msg, a, b); }

#include "Ui/Game/Notice/GmPromotion.h"
#include "Base/Platform/Deploy.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Text/Text.h"
#include "Game/Client/AcctCli.h"
#include "Game/Const/ConstAccount.h"
#include "Game/Const/ConstTime.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"

namespace {

constexpr u32 OFFER_FIRST = 78, OFFER_LAST = 97, OFFER_NONE = ACCOUNT_FEATURES;

// Offers that a retailer sells.
constexpr struct Retailer {
    u32 offer, imageFile, text;
    Deploy site;
    const char* page;
} RETAILERS[] = {
    {79, 345011, 82767, Deploy::FirstRetailer, ""},
    {81, 359267, 91505, Deploy::SecondRetailer, "/advanced_search_result.php?keywords=tolvane"},
};

// Returns the offer that matches one of the account's products, or OFFER_NONE.
u32 FindOffer() {
    constexpr u32 offerToProduct = 11;
    for (u32 offer = OFFER_FIRST; offer <= OFFER_LAST; ++offer)
        if (GcGetAccountCount(u16(offer - offerToProduct)))
            return offer;
    return OFFER_NONE;
}

class CPromotion final : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& promotion = param.Ref<const GmPromotion>();
        m_event = promotion.event;
        m_data = *promotion.data;
        m_seconds = f32(m_data.secondsLeft);
        // The last reminder doesn't name a promotion, because it is about the account's current one.
        const bool isLastReminder = m_event == UI_MSG_PROMOTION_REMINDER && m_data.isLast;
        if (isLastReminder && AcctCliGetPromotion() < PROMOTIONS)
            m_data.promotion = AcctCliGetPromotion();
        if (m_event == UI_MSG_PROMOTION_ENDED)          // the window is modal, so Escape must always close it
            FrameRegisterHotkey(frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
        FrameCreate(frame, FRAME_STYLE_FILL | SIZES, TEXT, CtlTextMlProc);
        UpdateText();
    }
    void OnKeyDown(const FrameKeyMsg&) override { FrameClose(frame); }

    void OnTimer(const FrameTimerMsg& timer) override {
        m_seconds = std::max(m_seconds - timer.seconds, 0.0f);
        UpdateText();
    }

    // The link in the text opens the retailer's page. If no retailer sells the offer, it leads to the store instead.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_TEXT_ML_NOTIFY_CLICK)
            return;
        if (const Retailer* retailer = FindRetailer()) {
            if (const char16_t* site = DeployGet(retailer->site); *site)
                OsShellOpen((StrToUtf8(site) + retailer->page).c_str());
            return;
        }
        constexpr bool asksToLeaveGame = true;
        NotifyWindows(UI_MSG_ASK_OFFER, asksToLeaveGame);
        FrameDestroy(frame);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        UiCtlMeasureChild(frame, TEXT, {400, measure.height, measure.size});
    }

private:
    enum : u32 { TEXT };

    // Updates the time in the text every second until the promotion ends.
    void UpdateText() {
        const std::u16string text = FormatText();
        if (text != m_text) {                       // replacing the text would interrupt a click on its link
            m_text = text;
            CtlTextMlSetText(Child(TEXT), text.c_str());
        }
        if (m_event != UI_MSG_PROMOTION_ENDED && m_seconds > 0)
            FrameSetTimer(frame, 0, 1);
    }

    const Retailer* FindRetailer() const {
        const auto found = std::ranges::find(RETAILERS, m_offer, &Retailer::offer);
        return found == std::end(RETAILERS) ? nullptr : found;
    }

    const char16_t* AppendRetailer(const char16_t* text) const {
        const Retailer* retailer = FindRetailer();
        return retailer ? TextAppendIdArgs(text, retailer->text, {{TextNum1, retailer->imageFile}}) : text;
    }

    // The strings for OFFER_FIRST only announce the promotion, without anything to buy.
    bool HasNothingToBuy() const { return m_offer == OFFER_FIRST; }

    // Arguments of the strings.
    TextArg GetImage() const { return {TextNum1, ConstAccountGetPromotionPicture(m_data.promotion)}; }
    TextArg GetName() const {
        return {TextEncoded1, TextEncodeId(ConstAccountGetPromotionTitle(m_data.promotion, m_offer))};
    }
    const char16_t* GetBody() const { return TextEncodeId(ConstAccountGetPromotionBody(m_data.promotion, m_offer)); }

    // Returns the window's text: that the promotion has ended or started, or how much time is left. Most strings also
    // describe the edition and say where to buy it.
    const char16_t* FormatText() const {
        constexpr u32 textLastReminder = 83571, textBody = 82406, textVisitStore = 82765;
        if (m_event == UI_MSG_PROMOTION_ENDED)
            return AppendRetailer(FormatEnded());
        if (m_event == UI_MSG_PROMOTION_REMINDER && m_data.isLast)
            return TextEncodeIdArgs(textLastReminder, {GetImage(), GetName(), {TextEncoded2, GetBody()}});
        const char16_t* text = m_event == UI_MSG_PROMOTION_STARTED ? FormatStarted() : FormatReminder();
        if (HasNothingToBuy())
            return text;
        text = TextAppendIdArgs(text, textBody, {{TextEncoded1, GetBody()}});
        if (FindRetailer())
            return AppendRetailer(text);
        return TextAppendId(text, textVisitStore);
    }
    const char16_t* FormatEnded() const {
        constexpr u32 textEnded = 82405, textPlain = 82404, textWithoutOffer = 81955;
        u32 textId = textEnded;
        if (HasNothingToBuy())
            textId = textPlain;
        else if (m_offer == OFFER_NONE)
            textId = textWithoutOffer;
        return TextEncodeIdArgs(textId, {GetImage(), GetName(), {TextEncoded2, GetBody()}});
    }
    const char16_t* FormatStarted() const {
        constexpr u32 textStarted = 81953, textPlain = 82799;
        const char16_t* end = ConstTimeFormatLongDate(TimeSecondsToFileTime(m_data.finalEnd));
        return TextEncodeIdArgs(HasNothingToBuy() ? textPlain : textStarted,
                                {GetImage(),
                                 GetName(),
                                 {TextEncoded2, end},
                                 {TextEncoded3, ConstTimeFormatHoursMinutes(GetSecondsLeft())}});
    }
    const char16_t* FormatReminder() const {
        constexpr u32 textReminder = 81954, textPlain = 82800;
        const u32 seconds = GetSecondsLeft();
        const char16_t* remainingTime = seconds >= 60 ? ConstTimeFormatHoursMinutes(seconds)
                                                      : ConstTimeFormatSplitDuration(TimeUnit::Seconds, seconds);
        return TextEncodeIdArgs(HasNothingToBuy() ? textPlain : textReminder,
                                {GetImage(), GetName(), {TextEncoded2, remainingTime}});
    }
    u32 GetSecondsLeft() const { return u32(std::lround(m_seconds)); }

    const u32 m_offer = FindOffer();
    u32 m_event = 0;
    PromotionMsg m_data;
    f32 m_seconds = 0;
    std::u16string m_text;                        // encoded string
};

}  // namespace

intptr_t GmPromotionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPromotion>(msg, a, b); }

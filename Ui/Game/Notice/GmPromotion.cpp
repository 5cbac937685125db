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

// Returns the offer that the account has, or OFFER_NONE.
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
        if (m_event == UI_MSG_PROMOTION_REMINDER && m_data.isLast && AcctCliGetPromotion() < PROMOTIONS)
            m_data.promotion = AcctCliGetPromotion();
        if (m_event == UI_MSG_PROMOTION_ENDED)          // the window is modal, so Escape must always close it
            FrameRegisterHotkey(frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
        FrameCreate(frame, FRAME_STYLE_FILL | SIZES, TEXT, CtlTextMlProc);
        OnTimer({});
    }
    void OnKeyDown(const FrameKeyMsg&) override { FrameClose(frame); }

    void OnTimer(const FrameTimerMsg& timer) override {
        m_seconds = std::max(m_seconds - timer.seconds, 0.0f);
        const std::u16string text = FormatText();
        if (text != m_text) {                       // replacing the text would interrupt a click on its link
            m_text = text;
            CtlTextMlSetText(Child(TEXT), text.c_str());
        }
        if (m_event != UI_MSG_PROMOTION_ENDED && m_seconds > 0)
            FrameSetTimer(frame, 0, 1);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_TEXT_ML_NOTIFY_CLICK)
            return;
        if (const Retailer* retailer = FindRetailer()) {
            if (const char16_t* site = DeployGet(retailer->site); *site)
                OsShellOpen((StrToUtf8(site) + retailer->page).c_str());
            return;
        }
        FrameBroadcastMessage(UI_MSG_ASK_OFFER, 1);
        FrameDestroy(frame);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        UiCtlMeasureChild(frame, TEXT, {400, measure.height, measure.size});
    }

private:
    enum : u32 { TEXT };

    const Retailer* FindRetailer() const {
        const auto found = std::ranges::find(RETAILERS, m_offer, &Retailer::offer);
        return found == std::end(RETAILERS) ? nullptr : found;
    }

    const char16_t* AppendRetailer(const char16_t* text) const {
        const Retailer* retailer = FindRetailer();
        return retailer ? TextAppendIdArgs(text, retailer->text, {{TextNum1, retailer->imageFile}}) : text;
    }

    // Returns the window's text: that the promotion has ended or started, or how much time is left. Most texts also
    // describe the edition and say where to buy it.
    const char16_t* FormatText() const {
        enum : u32 {
            TEXT_ENDED = 82405, TEXT_ENDED_PLAIN = 82404, TEXT_ENDED_WITHOUT_OFFER = 81955, TEXT_LAST_REMINDER = 83571,
            TEXT_STARTED = 81953, TEXT_STARTED_PLAIN = 82799, TEXT_REMINDER = 81954, TEXT_REMINDER_PLAIN = 82800,
            TEXT_BODY = 82406, TEXT_VISIT_STORE = 82765,
        };
        const TextArg image = {TextNum1, ConstAccountGetPromotionPicture(m_data.promotion)};
        const TextArg name = {TextCoded1, TextEncodeId(ConstAccountGetPromotionTitle(m_data.promotion, m_offer))};
        const char16_t* body = TextEncodeId(ConstAccountGetPromotionBody(m_data.promotion, m_offer));
        const bool isPlain = m_offer == OFFER_FIRST;          // the texts for this one don't offer anything
        if (m_event == UI_MSG_PROMOTION_ENDED) {
            u32 textId = TEXT_ENDED;
            if (isPlain)
                textId = TEXT_ENDED_PLAIN;
            else if (m_offer == OFFER_NONE)
                textId = TEXT_ENDED_WITHOUT_OFFER;
            return AppendRetailer(TextEncodeIdArgs(textId, {image, name, {TextCoded2, body}}));
        }
        if (m_event == UI_MSG_PROMOTION_REMINDER && m_data.isLast)
            return TextEncodeIdArgs(TEXT_LAST_REMINDER, {image, name, {TextCoded2, body}});

        const u32 seconds = u32(std::lround(m_seconds));
        const char16_t* text;
        if (m_event == UI_MSG_PROMOTION_STARTED) {
            const char16_t* end = ConstTimeFormatLongDate(TimeSecondsToFileTime(m_data.finalEnd));
            text = TextEncodeIdArgs(isPlain ? TEXT_STARTED_PLAIN : TEXT_STARTED,
                                    {image, name, {TextCoded2, end},
                                     {TextCoded3, ConstTimeFormatHoursMinutes(seconds)}});
        } else {
            const char16_t* remainingTime = seconds >= 60 ? ConstTimeFormatHoursMinutes(seconds)
                                                          : ConstTimeFormatSplitDuration(TimeUnit::Seconds, seconds);
            text = TextEncodeIdArgs(isPlain ? TEXT_REMINDER_PLAIN : TEXT_REMINDER,
                                    {image, name, {TextCoded2, remainingTime}});
        }
        if (isPlain)
            return text;
        text = TextAppendIdArgs(text, TEXT_BODY, {{TextCoded1, body}});
        return FindRetailer() ? AppendRetailer(text) : TextAppendId(text, TEXT_VISIT_STORE);
    }

    const u32 m_offer = FindOffer();
    u32 m_event = 0;
    PromotionMsg m_data;
    f32 m_seconds = 0;
    std::u16string m_text;                        // coded
};

}  // namespace

intptr_t GmPromotionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPromotion>(msg, a, b); }

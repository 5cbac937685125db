#include "Ui/UiReminder.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Time.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstTime.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/UiApi.h"
#include "Ui/UiChatKeeper.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiPregame.h"
#include "Ui/UiRoot.h"
#include "Ui/UiSkin.h"
#include "Ui/UiStart.h"

namespace {

constexpr f32 FADE_SECONDS = 0.25f;

class CRatingNotice final : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, 0, ~0u);
        FrameSetTimer(frame, 0, 3.5f);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, LAYER))
            UiDrawImage(frame, content.client, UI_FILE_RATING, {256, 128}, LAYER);
    }
    void OnTimer(const FrameTimerMsg&) override { FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, FADE_SECONDS); }

private:
    static constexpr u32 LAYER = 4;
};

class CReminder final : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CReminder::OnCharactersShown>(UI_MSG_CHARACTERS_SHOWN),
            On<&CReminder::OnLoginShown>(UI_MSG_LOGIN_SHOWN), On<&CReminder::OnCharacterPlays>(UI_MSG_PLAYING_CHANGED),
            On<&CReminder::AskOffer>(UI_MSG_ASK_OFFER), On<&CReminder::IsOfferAsked>(UI_MSG_IS_OFFER_ASKED),
        };
    }

    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_RATING)
            ShowRating();
        else
            PostPlayTime();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(UI_ROOT_DISTRICT_QUESTION, DLG_MSG_NOTIFY_OK))
            return;
        m_isOfferAsked = true;
        MsCliClearDistrict();
        const UiLeaveRequest request = {1, 1};
        NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, request);
    }

    void OnCharactersShown() { FrameSetTimer(frame, TIMER_RATING, 1); }
    void OnLoginShown() {
        FrameKillTimer(frame, TIMER_RATING);
        UiContextGet().loginShownTime = TimeGetMs();
    }
    void OnCharacterPlays(bool isPlaying) {
        FrameKillTimer(frame, TIMER_PLAY);
        if (isPlaying)
            FrameSetTimer(frame, TIMER_PLAY, PLAY_CHECK_SECONDS);
    }
    void AskOffer(bool ask) {
        constexpr u32 goToStoreText = 87737;
        m_isOfferAsked = ask;
        if (ask)
            UiAsk(frame, UI_ROOT_DISTRICT_QUESTION, TextEncodeId(goToStoreText), UI_ASK_OK_CANCEL);
    }
    void IsOfferAsked(bool& isAsked) { isAsked = m_isOfferAsked; }

private:
    enum : u32 { TIMER_RATING, TIMER_PLAY };
    static constexpr f32 PLAY_CHECK_SECONDS = 300;

    void ShowRating() {
        FrameSetTimer(frame, TIMER_RATING, 3600);
        if (GcGetLoginRegion() != REGION_KOREA || !PrGetFlag(PrFlagKoreanRating) || Child(UI_ROOT_RATING))
            return;
        HFrame notice =
            FrameCreate(frame, FRAME_STYLE_WINDOW, UI_ROOT_RATING, UiCtlInstance<CRatingNotice>, {}, u"RatingKorea");
        FrameSetPriority(notice, 1);
        FrameAnimateAlpha(notice, FRAME_FADE_FROM_START, 0, 1, FADE_SECONDS);
        FrameApplyForm(frame, u"UiRoot");
    }

    // Tells the player once per hour how long they have been playing. After two hours, recommends a break.
    void PostPlayTime() {
        constexpr u32 playTimeText = 31476, takeBreakText = 31477, breakMinutes = 120, msPerMinute = 60'000;
        FrameSetTimer(frame, TIMER_PLAY, PLAY_CHECK_SECONDS);
        UiContext& context = UiContextGet();
        const u32 currentTime = TimeGetMs(), minutes = (currentTime - context.playStart) / msPerMinute;
        if (currentTime - context.lastNotice < 60 * msPerMinute)
            return;
        context.lastNotice = currentTime;
        CommCliPostText(CHAT_SERVICE, TextEncodeIdArgs(minutes > breakMinutes ? takeBreakText : playTimeText,
                                                       {{TextEncoded1, ConstTimeFormatDurationUnit(minutes * 60)}}));
    }

    bool m_isOfferAsked = false;
};

}  // namespace

intptr_t UiReminderProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CReminder>(msg, a, b); }

#include "Ui/Game/Vendor/VnUnlockPage.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/AcctCli.h"
#include "Ui/Game/Vendor/VnFilterButton.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

void CVnUnlockPage::Start(const Look& look, u32 filter) {
    constexpr u32 sizes = FRAME_STYLE_SIZE_PARENT;
    m_look = &look;
    FrameAddProc(FrameCreate(frame, sizes, SUMMARY, VnAccountFeaturesSummaryProc), UiWindowFrameProc, UI_FRAME_PLAIN);
    AddButton(ACCEPT, look.acceptText, sizes);
    AddButton(CANCEL, VENDOR_TEXT_EXIT, sizes);
    FrameCreate(frame, sizes | VN_REWARD_BALANCE, BALANCE, VnRewardPointsProc);
    FrameCreate(frame, sizes | VN_REWARD_WARNS, COST, VnRewardPointsProc);
    FrameCreate(frame, sizes, HELP, CtlTextMlProc, TextEncodeId(look.helpText));
    for (u32 id = FIRST_FILTER; const u32 value : look.filters) {
        FrameCreate(frame, CTL_BTN_RADIO, id, look.filterButton);
        Send(id, VN_FILTER_SET, value);
        Send(id++, CTL_BTN_SET_CHECKED, value == filter);
    }
    m_request.Listen(frame, look.kind, NOTICE, VENDOR_SOUND_BOUGHT);
    ShowSelection();
}

void CVnUnlockPage::OnListed() {
    m_askedFor = 0;                                 // another one may have got its number
    ShowSelection();
}

void CVnUnlockPage::OnResult(FrameArg a) {
    if (m_request.OnResult(a.Ref<VendorMsg>()))
        m_askedFor = 0;
    ShowSelection();
}

void CVnUnlockPage::OnDone(FrameArg a) {
    m_request.OnDone(a.Ref<VendorMsg>());
    ShowSelection();
}

void CVnUnlockPage::OnChildNotify(const FrameNotify& notify) {
    if (notify.childId >= FIRST_FILTER && notify.code == CTL_BTN_NOTIFY_CHECKED) {
        Filter(u32(Send(notify.childId, VN_FILTER_GET)));
        ShowSelection();
    } else if (notify.childId == ACCEPT && notify.code == CTL_BTN_NOTIFY_CLICK) {
        const bool wasSent = Unlock();
        m_askedFor = wasSent ? Selected() : 0;
        m_request.Sent(wasSent);
        ShowSelection();
    } else if (notify.childId == CANCEL && notify.code == CTL_BTN_NOTIFY_CLICK) {
        FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
    }
}

void CVnUnlockPage::ShowSelection() {
    const VnUnlockPrice price = SelectedPrice();
    Send(SUMMARY, VN_REWARD_SET_PRICE, &price);
    Send(COST, VN_REWARD_SET_PRICE, &price);
    FrameShow(Child(COST), price.type != VN_UNLOCK_NONE);
    FrameEnable(Child(ACCEPT), !m_request.IsPending() && Selected() != m_askedFor && VnUnlockCanPay(price));
    FrameInvalidateLayout(frame);
}

void CVnUnlockPage::Arrange(UiPlacer& placer) {
    constexpr u32 fromBottom = MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT;
    placer.Place(Child(HELP), UiPlacer::STACK);
    placer.AddGap(MARGINS_TOP, FrameGetFontHeight(frame) / 2);
    placer.Place(Child(BALANCE), MARGINS_TOP | MARGINS_RIGHT | MARGINS_TAKE_HEIGHT);
    placer.AddGap(MARGINS_TOP, 4);

    UiPlacer row = placer;
    f32 rowHeight = 0;
    for (u32 id = FIRST_FILTER; Child(id); ++id) {
        rowHeight = row.Place(Child(id), MARGINS_TOP | MARGINS_LEFT | MARGINS_TAKE_WIDTH).height;
        row.AddGap(MARGINS_LEFT, 4);
    }
    placer.AddGap(MARGINS_TOP, rowHeight + m_look->gapBelowFilters);
    placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, VENDOR_BUTTON_WIDTH);
    // What a click fills has its room from the start, or the second of two would miss the row.
    UiPlacer(placer).Place(Child(COST), fromBottom | MARGINS_RIGHT);
    placer.AddGap(MARGINS_BOTTOM, FontHeight() + 5);
    if (placer.isMeasuring)
        return;

    // The panes give way to the list, the summary first.
    const auto heightOf = [&](u32 id, f32 gap) {
        return Child(id)
                   ? FrameGetDesiredSize(Child(id), {placer.remaining.Width(), placer.remaining.Height()}).height + gap
                   : 0;
    };
    const f32 spare = placer.remaining.Height() - m_look->minListHeight;
    const f32 summary = VnHasFreeUnlocks() ? heightOf(SUMMARY, 2) : 0, detail = heightOf(DETAIL, 8);
    const struct { u32 id; f32 height; bool fits, isFilled; } panes[] = {
        {SUMMARY, summary, summary + detail <= spare, summary > 0},
        {DETAIL, detail, detail <= spare, Send(DETAIL, VN_ITEM_GET) != 0},
    };
    for (const auto& [id, height, fits, isFilled] : panes) {
        Show(id, fits && isFilled);
        UiPlacer(placer).Place(Child(id), fromBottom | MARGINS_FULL_WIDTH);
        placer.AddGap(MARGINS_BOTTOM, fits ? height : 0);
    }
    placer.Place(Child(LIST), UI_LAYOUT_FILL);
}

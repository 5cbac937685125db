#include "Ui/Game/Vendor/VnUnlockPage.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/Vendor/VnFilterButton.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiSkin.h"

void CVnUnlockPage::CreateChildren(const Settings& settings, u32 filter) {
    constexpr u32 sizes = FRAME_STYLE_RELAYOUT_PARENT;
    m_settings = &settings;
    FrameAddProc(FrameCreate(frame, sizes, SUMMARY, VnAccountFeaturesSummaryProc), UiWindowFrameProc, UI_FRAME_PLAIN);
    AddButton(ACCEPT, settings.acceptText);
    AddButton(CANCEL, VENDOR_TEXT_EXIT);
    FrameCreate(frame, sizes | VN_REWARD_BALANCE, BALANCE, VnRewardPointsProc);
    FrameCreate(frame, sizes | VN_REWARD_WARNS, COST, VnRewardPointsProc);
    FrameCreate(frame, sizes, HELP, CtlTextMlProc, TextEncodeId(settings.helpText));
    u32 filterId = FIRST_FILTER;
    for (const u32 value : settings.filters) {
        FrameCreate(frame, CTL_BTN_RADIO, filterId, settings.filterButton);
        Send(filterId, VN_FILTER_SET, value);
        Send(filterId, CTL_BTN_SET_CHECKED, value == filter);
        ++filterId;
    }
    m_request.Listen(frame, settings.kind, NOTICE, VENDOR_SOUND_BOUGHT);
    UpdatePrice();
}

void CVnUnlockPage::OnListReceived() {
    m_lastRequested = 0;                            // another entry may have the same id now
    UpdatePrice();
}

void CVnUnlockPage::OnResult(const VendorMsg& answer) {
    if (m_request.OnResult(answer))
        m_lastRequested = 0;
    UpdatePrice();
}

void CVnUnlockPage::OnChildNotify(const FrameNotify& notify) {
    if (notify.childId >= FIRST_FILTER && notify.code == CTL_BTN_NOTIFY_CHECKED) {
        ApplyFilter(u32(Send(notify.childId, VN_FILTER_GET)));
        UpdatePrice();
    } else if (notify.Is(ACCEPT, CTL_BTN_NOTIFY_CLICK)) {
        const bool wasSent = Unlock();
        m_lastRequested = wasSent ? GetSelected() : 0;
        m_request.Sent(wasSent);
        UpdatePrice();
    } else if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK)) {
        FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
    }
}

void CVnUnlockPage::UpdatePrice() {
    const VnUnlockPrice price = GetSelectedPrice();
    Send(SUMMARY, VN_REWARD_SET_PRICE, &price);
    Send(COST, VN_REWARD_SET_PRICE, &price);
    FrameShow(Child(COST), price.type != VN_UNLOCK_NONE);
    FrameEnable(Child(ACCEPT), !m_request.IsPending() && GetSelected() != m_lastRequested && VnUnlockCanPay(price));
    FrameInvalidateLayout(frame);
}

constexpr u32 FROM_BOTTOM = MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT;

// The filters are above the list. Below it are the details, the summary, the cost and the buttons.
void CVnUnlockPage::Arrange(UiPlacer& placer) {
    constexpr f32 gapAboveFilters = 4, gapBelowCost = 5;
    placer.Place(Child(HELP), UiPlacer::STACK);
    placer.AddGap(MARGINS_TOP, FrameGetFontHeight(frame) / 2);
    placer.Place(Child(BALANCE), MARGINS_TOP | MARGINS_RIGHT | MARGINS_TAKE_HEIGHT);
    placer.AddGap(MARGINS_TOP, gapAboveFilters);
    const f32 filtersHeight = PlaceFilters(placer);
    placer.AddGap(MARGINS_TOP, filtersHeight + m_settings->gapBelowFilters);
    placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, VENDOR_BUTTON_WIDTH);
    // Always reserve the space for what a click shows. Otherwise, the row would move, and the second click of a double
    // click would miss it.
    UiPlacer cost = placer;
    cost.Place(Child(COST), FROM_BOTTOM | MARGINS_RIGHT);
    placer.AddGap(MARGINS_BOTTOM, FontHeight() + gapBelowCost);
    if (placer.isMeasuring)
        return;
    PlacePanes(placer);
    placer.Place(Child(LIST), FILL);
}

f32 CVnUnlockPage::PlaceFilters(UiPlacer row) const {
    f32 rowHeight = 0;
    for (u32 id = FIRST_FILTER; Child(id); ++id) {
        rowHeight = row.Place(Child(id), MARGINS_TOP | MARGINS_LEFT | MARGINS_TAKE_WIDTH).height;
        row.AddGap(MARGINS_LEFT, 4);
    }
    return rowHeight;
}

namespace {

// Returns the height that the pane needs, including a gap. A missing pane needs none.
f32 GetPaneHeight(HFrame pane, FrameSize available, f32 gap) {
    return pane ? FrameGetDesiredSize(pane, available).height + gap : 0;
}
// Places the pane at the bottom. Its space is reserved even if it is hidden.
void PlacePane(UiPlacer& placer, HFrame pane, f32 reservedHeight) {
    UiPlacer space = placer;
    space.Place(pane, FROM_BOTTOM | MARGINS_FULL_WIDTH);
    placer.AddGap(MARGINS_BOTTOM, reservedHeight);
}

}  // namespace

// Places the summary at the bottom, and the details above it. If there isn't enough space for the list, the panes are
// hidden, the summary first.
void CVnUnlockPage::PlacePanes(UiPlacer& placer) const {
    constexpr f32 summaryGap = 2, detailGap = 8;
    const FrameSize available = placer.remaining.Size();
    const f32 availableHeight = available.height - m_settings->minListHeight;
    const f32 summaryHeight = VnHasFreeUnlocks() ? GetPaneHeight(Child(SUMMARY), available, summaryGap) : 0;
    const f32 detailHeight = GetPaneHeight(Child(DETAIL), available, detailGap);

    const bool summaryFits = summaryHeight + detailHeight <= availableHeight;
    Show(SUMMARY, summaryFits && summaryHeight > 0);
    if (summaryFits)
        PlacePane(placer, Child(SUMMARY), summaryHeight);

    const bool detailFits = detailHeight <= availableHeight;
    const bool isItemSelected = Send(DETAIL, VN_ITEM_GET) != 0;
    Show(DETAIL, detailFits && isItemSelected);
    if (detailFits)
        PlacePane(placer, Child(DETAIL), detailHeight);
}

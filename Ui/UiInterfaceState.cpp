/*
 * Keeps the back and forward links between a screen's pages by page index, and moves the current
 * page along them.
 */
#include "Ui/UiInterfaceState.h"

void UiInterfaceState::SetBack(s32 page, s32 linkedPage) {
    ASSERT(page != linkedPage);
    m_links[ToIndex(page)].back = linkedPage;
}

void UiInterfaceState::SetForward(s32 page, s32 linkedPage) {
    ASSERT(page != linkedPage);
    m_links[ToIndex(page)].forward = linkedPage;
}

s32 UiInterfaceState::GoForward() {
    SetCurrent(GetForwardOfCurrent());
    return m_current;
}

s32 UiInterfaceState::GoBack() {
    const s32 previousPage = GetBackOfCurrent();
    // Makes GoForward return here, even if SwitchTo has replaced the page that the old link named;
    // asserts if there is no previous page.
    SetForward(previousPage, m_current);
    return m_current = previousPage;
}

bool UiInterfaceState::SwitchTo(s32 page) {
    if (page == m_current)
        return false;
    const s32 nextPage = GetForwardOfCurrent();
    // The last page has no next one (-1) to link back.
    if (IsValid(nextPage))
        m_links[u32(nextPage)].back = page;
    m_links[ToIndex(page)].forward = nextPage;
    m_current = page;
    return true;
}

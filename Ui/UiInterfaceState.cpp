#include "Ui/UiInterfaceState.h"

void UiInterfaceState::SetBack(s32 page, s32 link) {
    ASSERT(page != link);
    m_links[Checked(page)].back = link;
}

void UiInterfaceState::SetForward(s32 page, s32 link) {
    ASSERT(page != link);
    m_links[Checked(page)].forward = link;
}

s32 UiInterfaceState::GoForward() {
    SetCurrent(GetForwardOfCurrent());
    return m_current;
}

s32 UiInterfaceState::GoBack() {
    const s32 back = GetBackOfCurrent();
    SetForward(back, m_current);
    return m_current = back;
}

bool UiInterfaceState::SwitchTo(s32 page) {
    if (page == m_current)
        return false;
    const s32 forward = GetForwardOfCurrent();
    if (IsValid(forward))
        m_links[u32(forward)].back = page;
    m_links[Checked(page)].forward = forward;
    m_current = page;
    return true;
}

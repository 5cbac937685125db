#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// The pages of a screen that the player steps through, and their order. -1: no page.
class UiInterfaceState {
public:
    explicit UiInterfaceState(u32 pages, s32 start = -1) : m_links(pages), m_current(start) {}

    bool IsValid(s32 page) const { return u32(page) < m_links.size(); }
    s32  GetCurrent() const { return m_current; }
    s32  GetBack(s32 page) const { return m_links[Checked(page)].back; }
    s32  GetForward(s32 page) const { return m_links[Checked(page)].forward; }
    s32  GetBackOfCurrent() const { return GetBack(m_current); }
    s32  GetForwardOfCurrent() const { return GetForward(m_current); }

    void SetCurrent(s32 page) { m_current = s32(Checked(page)); }
    void SetBack(s32 page, s32 link);
    void SetForward(s32 page, s32 link);
    void SetBackOfCurrent(s32 link) { SetBack(m_current, link); }

    // Both return the new current page. GoBack stores the way forward again.
    s32  GoForward();
    s32  GoBack();
    bool SwitchTo(s32 page);                      // replaces the current page; false: it is already current

private:
    struct Links {
        s32 back = -1, forward = -1;
    };
    u32 Checked(s32 page) const {
        ASSERT(IsValid(page));
        return u32(page);
    }

    std::vector<Links> m_links;
    s32 m_current;
};

#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// The pages of a screen that the player steps through, and their order. -1 means no page.
class UiInterfaceState {
public:
    explicit UiInterfaceState(u32 pageCount, s32 firstPage = -1) : m_links(pageCount), m_current(firstPage) {}

    bool IsValid(s32 page) const { return u32(page) < m_links.size(); }
    s32  GetCurrent() const { return m_current; }
    s32  GetBack(s32 page) const { return m_links[ToIndex(page)].back; }
    s32  GetForward(s32 page) const { return m_links[ToIndex(page)].forward; }
    s32  GetBackOfCurrent() const { return GetBack(m_current); }
    s32  GetForwardOfCurrent() const { return GetForward(m_current); }

    void SetCurrent(s32 page) { m_current = s32(ToIndex(page)); }
    void SetBack(s32 page, s32 linkedPage);
    void SetForward(s32 page, s32 linkedPage);
    void SetBackOfCurrent(s32 linkedPage) { SetBack(m_current, linkedPage); }

    // Both return the new current page. After GoBack, GoForward returns to the page that was left.
    s32  GoForward();
    s32  GoBack();
    bool SwitchTo(s32 page);                      // replaces the current page; false: it is already the current one

private:
    struct Links {
        s32 back = -1, forward = -1;
    };
    u32 ToIndex(s32 page) const {
        ASSERT(IsValid(page));
        return u32(page);
    }

    std::vector<Links> m_links;
    s32 m_current;
};

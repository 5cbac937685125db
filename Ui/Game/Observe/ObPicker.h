#pragma once
#include "Base/rtl/Types.h"

#include <set>
#include <vector>

// Chooses matches for a player who only wants to watch: each one once, in any order, and then those already seen, but
// never the same twice in a row.
class ObPicker {
public:
    void SetOffered(const std::set<u32>& games);
    u32  Pick(const std::set<u32>& excluded);     // 0: none

private:
    u32 PickAgain(const std::set<u32>& excluded);

    std::vector<u32> m_unseen, m_seen;
    size_t m_cursor = 0;                          // the seen ones are gone through from the last to the first
    u32 m_last = 0;
};

#pragma once
#include "Base/rtl/Types.h"

#include <set>
#include <vector>

// Picks the next match for a player who watches one after another. First picks each match once, in random order, then
// those already seen, but never the same match twice in a row.
class ObPicker {
public:
    void SetOffered(const std::set<u32>& games);
    u32  Pick(const std::set<u32>& excluded);     // 0: none

private:
    u32 PickAgain(const std::set<u32>& excluded);
    u32 ContinueRound(const std::set<u32>& excluded);

    std::vector<u32> m_unseen, m_seen;
    size_t m_cursor = 0;                          // matches in `m_seen` before this index haven't been picked again yet
    u32 m_lastPick = 0;
};

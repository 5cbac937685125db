#include "Ui/Game/Observe/ObPicker.h"
#include "Base/rtl/Random.h"

#include <algorithm>

namespace {

void Shuffle(std::vector<u32>& games) {
    for (size_t i = games.size(); i > 1; --i)
        std::swap(games[i - 1], games[RandomU32() % i]);
}

}  // namespace

// Removes the matches that are no longer offered, and adds the new ones to those that haven't been picked yet.
void ObPicker::SetOffered(const std::set<u32>& games) {
    const auto isUnavailable = [&](u32 game) { return !games.contains(game); };
    m_cursor -= std::count_if(m_seen.begin(), m_seen.begin() + m_cursor, isUnavailable);
    std::erase_if(m_seen, isUnavailable);
    const std::set<u32> seen(m_seen.begin(), m_seen.end());
    m_unseen.clear();
    std::ranges::set_difference(games, seen, std::back_inserter(m_unseen));
    Shuffle(m_unseen);
}

u32 ObPicker::Pick(const std::set<u32>& excluded) {
    const auto unseen = std::ranges::find_if(m_unseen, [&](u32 game) { return !excluded.contains(game); });
    if (unseen == m_unseen.end())
        return PickAgain(excluded);
    m_lastPick = *unseen;
    m_seen.push_back(m_lastPick);
    m_unseen.erase(unseen);
    return m_lastPick;
}

// Picks a match that has already been seen. When each of them has been picked again, starts over in a new random order.
u32 ObPicker::PickAgain(const std::set<u32>& excluded) {
    if (const u32 game = ContinueRound(excluded))
        return game;
    Shuffle(m_seen);
    m_cursor = m_seen.size();
    return ContinueRound(excluded);
}

// Picks the next match of the current round, in which each match in `m_seen` is picked once, from the last to the
// first. Returns 0 if the round has none left.
u32 ObPicker::ContinueRound(const std::set<u32>& excluded) {
    while (m_cursor > 0) {
        --m_cursor;
        const u32 game = m_seen[m_cursor];
        if (game == m_lastPick || excluded.contains(game))
            continue;
        m_lastPick = game;
        return game;
    }
    return 0;
}

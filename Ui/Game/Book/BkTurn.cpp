#include "Ui/Game/Book/BkTurn.h"
#include "Ui/Game/Book/BkArt.h"

#include <algorithm>

namespace {

constexpr f32 WIDTH = BookTurn::SIZE.width, HEIGHT = BookTurn::SIZE.height;
constexpr f32 CORNER = 64, MIN_TURN_DISTANCE = 0.35f * WIDTH;
constexpr u32 SHOWN_TURNS = 3;

// Returns the corner of the book (0 to 3) that the point is in, if any.
std::optional<u32> FindCorner(FramePoint point) {
    if (!FrameRect{0, 0, WIDTH, HEIGHT}.Contains(point) || (point.x >= CORNER && point.x < WIDTH - CORNER) ||
        (point.y >= CORNER && point.y < HEIGHT - CORNER))
        return {};
    return (point.x >= CORNER) + 2 * (point.y >= CORNER);
}

// Returns the page from which the book begins to turn to `target`: at most SHOWN_TURNS before or after it.
u32 GetStartPage(u32 currentPage, u32 target) {
    const s32 maxTurns = s32(SHOWN_TURNS);
    return u32(std::clamp(s32(currentPage), s32(target) - maxTurns, s32(target) + maxTurns));
}

}  // namespace

void BookTurn::Open(u32 pageCount) {
    m_pageCount = pageCount;
    m_page = m_targetPage = 0;
    m_nextPage.reset();
    m_pressPoint.reset();
}

// `continuesTurn`: the sheet is already being turned, so its edge stays where it is.
void BookTurn::BeginTurn(bool isForwards, bool continuesTurn) {
    const f32 start = isForwards ? WIDTH : 0, end = isForwards ? 0 : WIDTH;
    m_nextPage = isForwards ? m_page + 1 : m_page - 1;
    if (!continuesTurn)
        m_edge.Set(start);
    m_edge.target = end;
}

void BookTurn::TurnTo(u32 page) {
    ASSERT(page < m_pageCount);
    const u32 startPage = GetStartPage(m_page, page);
    // If a turn from that page is already in progress, it continues from its current position.
    const bool continuesTurn = m_nextPage && startPage == m_page;
    m_targetPage = page;
    m_pressPoint.reset();
    m_nextPage.reset();
    m_page = startPage;
    // A short jump makes a sound for each page, a long one only this sound.
    const bool isShortJump = std::abs(s32(page) - s32(startPage)) < s32(SHOWN_TURNS);
    m_playsSoundPerPage = isShortJump;
    m_playSound(isShortJump ? BOOK_SOUND_TURN : BOOK_SOUND_LEAF);
    m_edge.smoothTime = 0.1f;
    if (page != m_page)
        BeginTurn(page > m_page, continuesTurn);
}

void BookTurn::Press(FramePoint point) {
    const bool isForwards = point.x >= WIDTH / 2;
    const bool isAtEnd = isForwards ? m_page + 1 >= m_pageCount : m_page == 0;
    if (m_targetPage != m_page || isAtEnd)
        return;
    BeginTurn(isForwards);
    m_edge.smoothTime = 0.15f;
    m_pressPoint = point;
    m_heldSeconds = 0;
    Drag(point);
}

void BookTurn::Drag(FramePoint point) {
    if (m_pressPoint)
        m_edge.target = std::clamp(point.x, 0.f, WIDTH);
}

void BookTurn::Release(FramePoint point) {
    constexpr f32 quickTurnSeconds = 1;
    if (!m_pressPoint)
        return;
    // A click on a corner turns the page, and so does dragging it far enough.
    const std::optional<u32> corner = FindCorner(*m_pressPoint);
    m_pressPoint.reset();
    const bool isCornerClick = corner && corner == FindCorner(point);
    const f32 distance = IsForwards() ? WIDTH - point.x : point.x;
    const bool isTurned = isCornerClick || distance > MIN_TURN_DISTANCE;
    m_targetPage = isTurned ? *m_nextPage : m_page;
    // A completed turn forwards and an abandoned turn backwards both end at the left.
    m_edge.target = isTurned == IsForwards() ? 0 : WIDTH;
    // Only a quick turn sounds like one. After a slow one, the sheet just falls.
    const bool isQuickTurn = isTurned && m_heldSeconds < quickTurnSeconds;
    m_playSound(isQuickTurn ? BOOK_SOUND_TURN : BOOK_SOUND_RELEASE);
}

void BookTurn::Update(f32 seconds) {
    if (!m_nextPage)
        return;
    m_heldSeconds += seconds;
    m_edge.Step(seconds);
    if (m_pressPoint || std::abs(m_edge.current - m_edge.target) >= 1)
        return;
    // The sheet has come to rest, either turned or back where it was.
    if (m_targetPage != m_page)
        m_page = *m_nextPage;
    m_nextPage.reset();
    // Continue towards the target page.
    if (m_targetPage == m_page)
        return;
    BeginTurn(m_targetPage > m_page);
    if (m_playsSoundPerPage)
        m_playSound(BOOK_SOUND_TURN);
}

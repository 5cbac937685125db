#include "Ui/Game/Book/BkTurn.h"
#include "Ui/Game/Book/BkArt.h"

#include <algorithm>

namespace {

constexpr f32 WIDTH = BookTurn::SIZE.width, HEIGHT = BookTurn::SIZE.height;
constexpr f32 CORNER = 64, FAR_ENOUGH = 0.35f * WIDTH;
constexpr u32 SHOWN_TURNS = 3;

// One of the four, or none.
std::optional<u32> CornerAt(FramePoint p) {
    if (!FrameRect{0, 0, WIDTH, HEIGHT}.Contains(p) || (p.x >= CORNER && p.x < WIDTH - CORNER) ||
        (p.y >= CORNER && p.y < HEIGHT - CORNER))
        return {};
    return (p.x >= CORNER) + 2 * (p.y >= CORNER);
}

}  // namespace

void BookTurn::Open(u32 pageCount) {
    m_pageCount = pageCount;
    m_page = m_goal = 0;
    m_coming.reset();
    m_pressPoint.reset();
}

void BookTurn::Begin(bool isForwards, bool isUnderWay) {
    m_coming = isForwards ? m_page + 1 : m_page - 1;
    if (!isUnderWay)
        m_edge.Set(isForwards ? WIDTH : 0);
    m_edge.target = isForwards ? 0 : WIDTH;
}

void BookTurn::TurnTo(u32 page) {
    ASSERT(page < m_pageCount);
    const u32 from = u32(std::clamp(s32(m_page), s32(page - SHOWN_TURNS), s32(page + SHOWN_TURNS)));
    const bool isUnderWay = m_coming && from == m_page;           // then the edge goes on from where it is
    m_goal = page;
    m_pressPoint.reset();
    m_coming.reset();
    m_page = from;
    m_rustlesEachPage = std::max(m_page, page) - std::min(m_page, page) < SHOWN_TURNS;
    m_play(m_rustlesEachPage ? BOOK_SOUND_TURN : BOOK_SOUND_LEAF);
    m_edge.smoothTime = 0.1f;
    if (page != m_page)
        Begin(page > m_page, isUnderWay);
}

void BookTurn::Press(FramePoint point) {
    const bool isForwards = point.x >= WIDTH / 2;
    if (m_goal != m_page || (isForwards ? m_page + 1 >= m_pageCount : m_page == 0))
        return;
    Begin(isForwards);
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
    if (!m_pressPoint)
        return;
    const std::optional<u32> corner = CornerAt(*std::exchange(m_pressPoint, std::nullopt));
    const bool turns = (corner && corner == CornerAt(point)) || (IsForwards() ? WIDTH - point.x : point.x) > FAR_ENOUGH;
    m_goal = turns ? *m_coming : m_page;
    m_edge.target = turns == IsForwards() ? 0 : WIDTH;
    m_play(turns && m_heldSeconds < 1 ? BOOK_SOUND_TURN : BOOK_SOUND_RELEASE);
}

void BookTurn::Update(f32 seconds) {
    if (!m_coming)
        return;
    m_heldSeconds += seconds;
    m_edge.Step(seconds);
    if (m_pressPoint || std::abs(m_edge.current - m_edge.target) >= 1)
        return;
    if (m_goal != m_page)
        m_page = *m_coming;
    m_coming.reset();
    if (m_goal == m_page)
        return;
    Begin(m_goal > m_page);
    if (m_rustlesEachPage)
        m_play(BOOK_SOUND_TURN);
}

/*
 * Tests a priority queue whose elements contain their own queue node. The node knows its position,
 * so an element can leave or be updated without a search, and destroying it removes it from the
 * queue.
 */
#include "Base/rtl/PriQ.h"

#include <gtest/gtest.h>
#include <random>

namespace {

struct Timer {
    u32       due;
    CPriQNode queue;
};
bool IsDueBefore(const Timer& a, const Timer& b) { return TimeBefore(a.due, b.due); }
using Timers = TPriQ<Timer, &Timer::queue, IsDueBefore>;

}

TEST(PriQ, KeepsOrderAfterRemovalsAndUpdates) {
    std::mt19937 random(1);
    std::vector<std::unique_ptr<Timer>> timers;
    Timers queue;
    // The times are around the moment when the clock wraps.
    for (int i = 0; i < 1000; ++i) {
        timers.push_back(std::make_unique<Timer>(Timer{0xFFFFFE00 + u32(random() % 1000)}));
        queue.Push(timers.back().get());
    }
    for (int i = 0; i < 300; ++i) {
        timers[i * 3]->queue.Leave();
        timers[i * 3 + 1].reset();
    }
    // This wraps to 1488, while the other times end at 487 at the latest, so the element must come
    // out last.
    timers[2]->due = 0xFFFFFE00 + 2000;
    queue.Update(timers[2].get());
    // Of the 1000 timers 300 left and 300 were destroyed.
    ASSERT_EQ(queue.Count(), 400u);
    for (u32 i = 0; i < queue.Count(); ++i)
        ASSERT_EQ(queue[i]->queue.Index(), i);

    u32 previousDue = queue.Top()->due;
    for (int i = 0; i < 399; ++i) {
        u32 due = queue.Pop()->due;
        ASSERT_FALSE(TimeBefore(due, previousDue));
        previousDue = due;
    }
    EXPECT_EQ(queue.Pop(), timers[2].get());
    EXPECT_EQ(queue.Pop(), nullptr);
}

// A node has room for one position, so it can't be queued twice.
TEST(PriQDeathTest, PushingQueuedElementIsFatal) {
    Timers queue;
    Timer timer{1};
    queue.Push(&timer);
    EXPECT_EXIT(queue.Push(&timer), testing::ExitedWithCode(1), "m_queue");
}

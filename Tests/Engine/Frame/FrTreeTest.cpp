/*
 * Checks how procedures are chained, in which order messages reach them, and how frames are found,
 * ordered, activated and hidden. The procedures write short words to s_log, and a test compares
 * the log right after it has done something to a frame, so the order of messages is part of the
 * result. TakeLog also empties the log, so a comparison covers only what happened since the last
 * one. Other tests count receivers or ask the frames directly.
 */
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

// Procedures, messages and the tree.

namespace {

std::string s_log;
void Log(const std::string& what) { s_log += (s_log.empty() ? "" : " ") + what; }
std::string TakeLog() { return std::exchange(s_log, {}); }

intptr_t SilentProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

constexpr u32 MSG_TEST = FRAME_MSG_USER + 1;

// Logs the messages about a frame's creation, activation and destruction, with the name of the procedure.
template <char Name>
intptr_t LifeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const std::string name(1, Name);
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE: Log(name + "first"); break;
    case FRAME_MSG_PROC_RELEASE: Log(name + "release"); break;
    case FRAME_MSG_CREATE: Log(name + "create" + std::to_string(a.Ref<FrameArg>().U32())); break;
    case FRAME_MSG_CREATED: Log(name + "created"); break;
    case FRAME_MSG_DESTROY: Log(name + "destroy"); break;
    case FRAME_MSG_ACTIVATE: Log(name + "active" + std::to_string(a.U32())); break;
    case MSG_TEST: Log(name + "test"); break;
    }
    return FrameDefaultProc(msg, a, b);
}

// Puts LifeProc<'B'> below this procedure by filling in the query. Through the style pointer it
// also changes the style of the new frame, which is why the frame starts out disabled.
intptr_t DerivedProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        auto& query = a.Ref<FrameProcQuery>();
        query.baseProc = LifeProc<'B'>;
        query.baseParam = 7;
        *query.style |= FRAME_STYLE_DISABLED;
        return 0;
    }
    return LifeProc<'D'>(msg, a, b);
}

}  // namespace

TEST(FrTree, BaseProceduresAreCreatedFirstAndDestroyedLast) {
    TakeLog();
    Stage stage;
    stage.Do([] {
        HFrame frame = FrameCreate(0, 0, 0, DerivedProc, 5);
        // Creation runs from the base up: B gets 7 from the query, then D gets 5 from FrameCreate.
        // FRAME_MSG_CREATED runs the other way, as LifeProc logs before it passes a message on to
        // FrameDefaultProc.
        EXPECT_EQ(TakeLog(), "Dfirst Bfirst Bcreate7 Dcreate5 Dcreated Bcreated");
        EXPECT_FALSE(FrameIsEnabled(frame));
        FrameSendMessage(frame, MSG_TEST);
        EXPECT_EQ(TakeLog(), "Dtest Btest");
        u32 index = FrameAddProc(frame, LifeProc<'N'>);
        // B and D are there already, so the next index is 2. The procedure added last receives
        // messages first.
        EXPECT_EQ(index, 2u);
        FrameSendMessage(frame, MSG_TEST);
        EXPECT_EQ(TakeLog(), "Nfirst Ncreate0 Ntest Dtest Btest");
        FrameSetProc(frame, index, LifeProc<'M'>);
        EXPECT_EQ(TakeLog(), "Ndestroy Mfirst Mcreate0");
        FramePopProc(frame, index);                 // doesn't notify the procedure
        FrameDestroy(frame);
        EXPECT_EQ(TakeLog(), "Ddestroy Bdestroy");
        EXPECT_FALSE(FrameIsValid(frame));

        // The id isn't reused before the next tick.
        EXPECT_NE(FrameCreate(0, 0, 0, SilentProc), frame);
    });
    TakeLog();
    stage.End();
    // Procedures are released when the stage ends, not with their frame, and this includes N and
    // M, which had been taken off. Comparing only the length leaves the order of the four releases
    // open.
    EXPECT_EQ(TakeLog().size(), std::string("Drelease Brelease Nrelease Mrelease").size());
}

TEST(FrTree, BroadcastsReachOnlyFramesRegisteredBeforehand) {
    // Static, so that receive needs no capture; only a lambda without captures converts to a
    // function pointer.
    static HFrame s_frames[4];
    static u32 s_receivers;                         // child ids, as digits
    auto receive = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == MSG_TEST) {
            s_receivers = s_receivers * 10 + FrameGetChildId(msg.frame);
            if (FrameGetChildId(msg.frame) == 1) {
                FrameDestroy(s_frames[2]);
                FrameRegisterMessage(s_frames[3], MSG_TEST);
            }
        }
        return FrameDefaultProc(msg, a, b);
    };
    Stage stage;
    stage.Do([&] {
        for (u32 i = 0; i < 4; ++i)
            s_frames[i] = FrameCreate(0, 0, i, receive);
        for (u32 i : {1, 2, 0, 1})
            FrameRegisterMessage(s_frames[i], MSG_TEST);
        FrameBroadcastMessage(MSG_TEST);
        // Frame 1 makes 0 * 10 + 1 = 1, then frame 0 makes 1 * 10 + 0 = 10. Frame 2 was destroyed
        // on the way, frame 3 was registered too late, and registering frame 1 twice doesn't
        // deliver twice.
        EXPECT_EQ(s_receivers, 10u);
        s_receivers = 0;
        FrameUnregisterMessage(s_frames[0], MSG_TEST);
        FrameBroadcastMessage(MSG_TEST);
        // Now frame 3 is registered and frame 0 isn't: 1, then 1 * 10 + 3 = 13.
        EXPECT_EQ(s_receivers, 13u);
    });
}

TEST(FrTree, ParentHandlesNotificationsUnlessChildDoes) {
    static intptr_t s_childResult;
    static u32 s_refuse;
    auto parentProc = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message != FRAME_MSG_CHILD_NOTIFY)
            return FrameDefaultProc(msg, a, b);
        auto& notify = a.Ref<FrameNotify>();
        Log(std::to_string(notify.childId) + ":" + std::to_string(notify.code));
        if (notify.code == FRAME_NOTIFY_CLOSE)
            notify.b.Ref<u32>() = s_refuse;
        // The added 100 shows that the parent gave the result: 5 becomes 105.
        return 100 + intptr_t(notify.a.Word());
    };
    auto childProc = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        // A result other than 0 keeps the notification from the parent. Lower codes are left
        // alone, so the parent is still asked about closing.
        if (msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code >= FRAME_NOTIFY_USER)
            b.Ref<intptr_t>() = s_childResult;
        return FrameDefaultProc(msg, a, b);
    };
    TakeLog();
    Stage stage;
    stage.Do([&] {
        HFrame parent = FrameCreate(0, 0, 1, parentProc), child = FrameCreate(parent, 0, 2, childProc);
        EXPECT_EQ(FrameNotifyParent(child, 9, 5), 105);
        s_childResult = 3;
        EXPECT_EQ(FrameNotifyParent(child, 9, 5), 3);
        s_refuse = 1;
        EXPECT_FALSE(FrameClose(child));
        s_refuse = 0;
        EXPECT_TRUE(FrameClose(child));
        // Creating the child gives 2:2. Code 9 appears once, as the child answered the second one
        // itself. Both attempts to close ask with 2:1, and the one that isn't refused goes on to
        // 2:3.
        EXPECT_EQ(TakeLog(), "2:2 2:9 2:1 2:1 2:3");
    });
}

TEST(FrTree, FindsChildrenByIdAndOrder) {
    Stage stage;
    stage.Do([] {
        HFrame parent = FrameCreate(0, 0, 0, SilentProc);
        auto createChild = [&](u32 id) { return FrameCreate(parent, 0, id, SilentProc); };
        HFrame a = createChild(1), b = createChild(2), c = createChild(1);
        EXPECT_EQ(FrameGetChild(parent, 1), a);
        FrameDestroy(a);
        EXPECT_EQ(FrameGetChild(parent, 1), c);
        a = createChild(3);
        auto getOrder = [&](u32 first, u32 next) {
            std::string ids;
            for (HFrame frame = FrameGetRelative(parent, first); frame; frame = FrameGetRelative(parent, next, frame))
                ids += char(frame == a ? 'a' : frame == b ? 'b' : 'c');
            return ids;
        };
        EXPECT_EQ(getOrder(FRAME_FIRST, FRAME_NEXT), "bca");
        EXPECT_EQ(getOrder(FRAME_LAST, FRAME_PREV), "acb");
        // With 0 as the sibling, FRAME_AFTER means the front and FRAME_BEFORE the end: b c a
        // becomes a b c, then a c b.
        FrameSetSiblingPosition(a, FRAME_AFTER, 0);
        FrameSetSiblingPosition(b, FRAME_BEFORE, 0);
        EXPECT_EQ(getOrder(FRAME_FIRST, FRAME_NEXT), "acb");
        FrameSetSiblingPosition(b, FRAME_AFTER, a);
        EXPECT_EQ(getOrder(FRAME_FIRST, FRAME_NEXT), "abc");

        // Children are drawn by priority, then in the order of their creation.
        FrameSetPriority(c, 5);
        EXPECT_EQ(getOrder(FRAME_FIRST_BY_PRIORITY, FRAME_NEXT_BY_PRIORITY), "bac");
        FrameSetPriority(b, 5);
        FrameSetPriority(c, 0);
        // Read from the back. c is older than a but comes after it, as a changed priority puts a
        // frame behind those that already have it.
        EXPECT_EQ(getOrder(FRAME_LAST_BY_PRIORITY, FRAME_PREV_BY_PRIORITY), "bca");
        EXPECT_TRUE(FrameContains(parent, b));
        EXPECT_FALSE(FrameContains(b, parent));
    });
}

TEST(FrTree, ActivationMovesBetweenWindows) {
    TakeLog();
    Stage stage;
    stage.Do([] {
        HFrame a = FrameCreate(0, FRAME_STYLE_WINDOW, 0, LifeProc<'A'>);
        HFrame b = FrameCreate(0, FRAME_STYLE_WINDOW, 0, LifeProc<'B'>);
        HFrame inside = FrameCreate(a, 0, 0, SilentProc);
        for (HFrame window : {a, b})
            FrameSetRect(window, {0, 0}, {100, 100});
        TakeLog();
        FrameActivate(inside);
        // Activating a frame inside a window activates the window. B was active, being created
        // last, and is told first.
        EXPECT_EQ(TakeLog(), "Bactive0 Aactive1");
        FrameActivate(a);
        EXPECT_EQ(TakeLog(), "Aactive0 Aactive1");
        FrameDestroy(a);
        // The activation moves on before A is destroyed, so A still hears that it has lost it.
        EXPECT_EQ(TakeLog(), "Aactive0 Bactive1 Adestroy");
    });
}

TEST(FrTree, HidingAndDisablingAffectDescendants) {
    Stage stage;
    HFrame window = 0, middle = 0, leaf = 0;
    stage.Do([&] {
        window = FrameCreate(0, FRAME_STYLE_WINDOW, 0, SilentProc);
        middle = FrameCreate(window, 0, 0, SilentProc);
        leaf = FrameCreate(middle, 0, 0, SilentProc);
        for (HFrame frame : {window, middle, leaf})
            FrameSetRect(frame, {0, 0}, {50, 50});
    });
    stage.Run();
    stage.Do([&] {
        EXPECT_TRUE(FrameIsVisible(leaf) && FrameIsEnabledInTree(leaf));
        FrameShow(middle, false);
        FrameEnable(middle, false);
        // These two look at the frame's own state, the two below also at its ancestors.
        EXPECT_TRUE(FrameIsShown(leaf) && FrameIsEnabled(leaf));
        EXPECT_FALSE(FrameIsVisible(leaf) || FrameIsEnabledInTree(leaf));
        FrameShow(middle, true);
        FrameSetAlpha(window, 0);                   // the same as hiding it
        EXPECT_FALSE(FrameIsVisible(leaf));
    });
}

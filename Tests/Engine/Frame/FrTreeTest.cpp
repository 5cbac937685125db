#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

// Procedures, messages and the tree.

namespace {

std::string s_log;
void Log(const std::string& what) { s_log += (s_log.empty() ? "" : " ") + what; }
std::string Logged() { return std::exchange(s_log, {}); }

intptr_t Quiet(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

constexpr u32 MSG_ASK = FRAME_MSG_USER + 1;

// Logs the main messages of its life under its name.
template <char Name>
intptr_t Life(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const std::string name(1, Name);
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE: Log(name + "first"); break;
    case FRAME_MSG_PROC_RELEASE: Log(name + "release"); break;
    case FRAME_MSG_CREATE: Log(name + "create" + std::to_string(a.Ref<FrameArg>().U32())); break;
    case FRAME_MSG_CREATED: Log(name + "created"); break;
    case FRAME_MSG_DESTROY: Log(name + "destroy"); break;
    case FRAME_MSG_ACTIVATE: Log(name + "active" + std::to_string(a.U32())); break;
    case MSG_ASK: Log(name + "ask"); break;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t Derived(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        auto& query = a.Ref<FrameProcQuery>();
        query.baseProc = Life<'B'>;
        query.baseParam = 7;
        *query.style |= FRAME_STYLE_DISABLED;
        return 0;
    }
    return Life<'D'>(msg, a, b);
}

}  // namespace

TEST(FrTree, AChainLivesFromItsBaseAndDiesFromItsTop) {
    Logged();
    Stage stage;
    stage.Do([] {
        HFrame frame = FrameCreate(0, 0, 0, Derived, 5);
        EXPECT_EQ(Logged(), "Dfirst Bfirst Bcreate7 Dcreate5 Dcreated Bcreated");
        EXPECT_FALSE(FrameIsEnabled(frame));
        FrameSendMessage(frame, MSG_ASK);
        EXPECT_EQ(Logged(), "Dask Bask");
        u32 index = FrameAddProc(frame, Life<'N'>);
        EXPECT_EQ(index, 2u);
        FrameSendMessage(frame, MSG_ASK);
        EXPECT_EQ(Logged(), "Nfirst Ncreate0 Nask Dask Bask");
        FrameSetProc(frame, index, Life<'M'>);
        EXPECT_EQ(Logged(), "Ndestroy Mfirst Mcreate0");
        FramePopProc(frame, index);                 // without a word to it
        FrameDestroy(frame);
        EXPECT_EQ(Logged(), "Ddestroy Bdestroy");
        EXPECT_FALSE(FrameIsValid(frame));

        // The number is free again after a tick, and then the next to be given out.
        EXPECT_NE(FrameCreate(0, 0, 0, Quiet), frame);
    });
    Logged();
    stage.End();
    EXPECT_EQ(Logged().size(), std::string("Drelease Brelease Nrelease Mrelease").size());
}

TEST(FrTree, BroadcastsReachWhoWasThere) {
    static HFrame s_frames[4];
    static u32 s_heard;
    auto join = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == MSG_ASK) {
            s_heard = s_heard * 10 + FrameGetChildId(msg.frame);
            if (FrameGetChildId(msg.frame) == 1) {
                FrameDestroy(s_frames[2]);
                FrameRegisterMessage(s_frames[3], MSG_ASK);
            }
        }
        return FrameDefaultProc(msg, a, b);
    };
    Stage stage;
    stage.Do([&] {
        for (u32 i = 0; i < 4; ++i)
            s_frames[i] = FrameCreate(0, 0, i, join);
        for (u32 i : {1, 2, 0, 1})
            FrameRegisterMessage(s_frames[i], MSG_ASK);
        FrameBroadcastMessage(MSG_ASK);
        EXPECT_EQ(s_heard, 10u);
        s_heard = 0;
        FrameUnregisterMessage(s_frames[0], MSG_ASK);
        FrameBroadcastMessage(MSG_ASK);
        EXPECT_EQ(s_heard, 13u);
    });
}

TEST(FrTree, AParentAnswersItsChildrenUnlessTheyDo) {
    static intptr_t s_own;
    static u32 s_refuse;
    auto parentProc = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message != FRAME_MSG_CHILD_NOTIFY)
            return FrameDefaultProc(msg, a, b);
        auto& notify = a.Ref<FrameNotify>();
        Log(std::to_string(notify.childId) + ":" + std::to_string(notify.code));
        if (notify.code == FRAME_NOTIFY_CLOSE)
            notify.b.Ref<u32>() = s_refuse;
        return 100 + intptr_t(notify.a.Word());
    };
    auto childProc = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code >= FRAME_NOTIFY_USER)
            b.Ref<intptr_t>() = s_own;
        return FrameDefaultProc(msg, a, b);
    };
    Logged();
    Stage stage;
    stage.Do([&] {
        HFrame parent = FrameCreate(0, 0, 1, parentProc), child = FrameCreate(parent, 0, 2, childProc);
        EXPECT_EQ(FrameNotifyParent(child, 9, 5), 105);
        s_own = 3;
        EXPECT_EQ(FrameNotifyParent(child, 9, 5), 3);
        s_refuse = 1;
        EXPECT_FALSE(FrameClose(child));
        s_refuse = 0;
        EXPECT_TRUE(FrameClose(child));
        EXPECT_EQ(Logged(), "2:2 2:9 2:1 2:1 2:3");
    });
}

TEST(FrTree, ChildrenAreFoundByNumberAndPlace) {
    Stage stage;
    stage.Do([] {
        HFrame parent = FrameCreate(0, 0, 0, Quiet);
        auto child = [&](u32 id) { return FrameCreate(parent, 0, id, Quiet); };
        HFrame a = child(1), b = child(2), c = child(1);
        EXPECT_EQ(FrameGetChild(parent, 1), a);
        FrameDestroy(a);
        EXPECT_EQ(FrameGetChild(parent, 1), c);
        a = child(3);
        auto order = [&](u32 first, u32 next) {
            std::string ids;
            for (HFrame at = FrameGetRelative(parent, first); at; at = FrameGetRelative(parent, next, at))
                ids += char(at == a ? 'a' : at == b ? 'b' : 'c');
            return ids;
        };
        EXPECT_EQ(order(FRAME_FIRST, FRAME_NEXT), "bca");
        EXPECT_EQ(order(FRAME_LAST, FRAME_PREV), "acb");
        FrameSetSiblingPosition(a, FRAME_BEHIND, 0);
        FrameSetSiblingPosition(b, FRAME_BEFORE, 0);
        EXPECT_EQ(order(FRAME_FIRST, FRAME_NEXT), "acb");
        FrameSetSiblingPosition(b, FRAME_BEHIND, a);
        EXPECT_EQ(order(FRAME_FIRST, FRAME_NEXT), "abc");

        // Drawn in their own order: by priority, then in that of their coming.
        FrameSetPriority(c, 5);
        EXPECT_EQ(order(FRAME_FIRST_BY_PRIORITY, FRAME_NEXT_BY_PRIORITY), "bac");
        FrameSetPriority(b, 5);
        FrameSetPriority(c, 0);
        EXPECT_EQ(order(FRAME_LAST_BY_PRIORITY, FRAME_PREV_BY_PRIORITY), "bca");
        EXPECT_TRUE(FrameContains(parent, b));
        EXPECT_FALSE(FrameContains(b, parent));
    });
}

TEST(FrTree, WindowsComeToTheFront) {
    Logged();
    Stage stage;
    stage.Do([] {
        HFrame a = FrameCreate(0, FRAME_STYLE_WINDOW, 0, Life<'A'>);
        HFrame b = FrameCreate(0, FRAME_STYLE_WINDOW, 0, Life<'B'>);
        HFrame inside = FrameCreate(a, 0, 0, Quiet);
        for (HFrame window : {a, b})
            FrameSetRect(window, {0, 0}, {100, 100});
        Logged();
        FrameActivate(inside);
        EXPECT_EQ(Logged(), "Bactive0 Aactive1");
        FrameActivate(a);
        EXPECT_EQ(Logged(), "Aactive0 Aactive1");
        FrameDestroy(a);
        EXPECT_EQ(Logged(), "Aactive0 Bactive1 Adestroy");
    });
}

TEST(FrTree, HiddenAndDisabledReachDown) {
    Stage stage;
    HFrame window = 0, middle = 0, leaf = 0;
    stage.Do([&] {
        window = FrameCreate(0, FRAME_STYLE_WINDOW, 0, Quiet);
        middle = FrameCreate(window, 0, 0, Quiet);
        leaf = FrameCreate(middle, 0, 0, Quiet);
        for (HFrame frame : {window, middle, leaf})
            FrameSetRect(frame, {0, 0}, {50, 50});
    });
    stage.Run();
    stage.Do([&] {
        EXPECT_TRUE(FrameIsVisible(leaf) && FrameIsEnabledInTree(leaf));
        FrameShow(middle, false);
        FrameEnable(middle, false);
        EXPECT_TRUE(FrameIsShown(leaf) && FrameIsEnabled(leaf));
        EXPECT_FALSE(FrameIsVisible(leaf) || FrameIsEnabledInTree(leaf));
        FrameShow(middle, true);
        FrameSetAlpha(window, 0);                   // as good as hidden
        EXPECT_FALSE(FrameIsVisible(leaf));
    });
}

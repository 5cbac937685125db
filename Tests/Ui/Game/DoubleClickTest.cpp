#include "Engine/Controls/CtlScroll.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/Game/GmViewInt.h"

#include <optional>
#include <set>

namespace {

// Many people double-click on everything.
class DoubleClick : public WorldTest {
protected:
    using Ids = std::vector<u32>;                   // of a frame and those around it

    static Ids PathOf(HFrame frame) {
        Ids path;
        for (; frame; frame = FrameGetParent(frame))
            path.push_back(FrameGetChildId(frame));
        return path;
    }
    template <typename F>
    static void Visit(HFrame parent, const F& what) {
        for (HFrame frame = FrameGetRelative(parent, FRAME_FIRST); frame;
             frame = FrameGetRelative(parent, FRAME_NEXT, frame)) {
            what(frame);
            Visit(frame, what);
        }
    }
    static Vec2 Middle(HFrame frame) {
        const FrameSize size = FrameGetGeometry(frame).size;
        return FrameMapPoint(frame, {size.width / 2, size.height / 2}, 0);
    }
    // Whatever the pointer finds in its middle, but for scroll bars, which go on with each press.
    std::vector<HFrame> Controls(HFrame parent) {
        std::vector<HFrame> all;
        std::vector<std::pair<HFrame, Vec2>> frames;
        net.Do([&] {
            Visit(parent, [&](HFrame frame) {
                if (FrameIsVisible(frame) && !FrameHasProc(frame, CtlScrollProc))
                    frames.emplace_back(frame, Middle(frame));
            });
        });
        for (const auto& [frame, at] : frames) {
            net.Window().Move(at.x, at.y);
            net.Window().Run();
            if (Query(FrameGetMouseOver) == frame)
                all.push_back(frame);
        }
        return all;
    }
    static bool IsTip(const Ids& path) { return std::ranges::count(path, ~0u); }     // comes when its texts are there
    // The windows and menus that are open after so many quick clicks.
    std::set<Ids> Opens(HFrame control, u32 clicks) {
        std::set<Ids> open;
        const Vec2 at = Query([=] { return Middle(control); });
        net.Window().Move(at.x, at.y);
        net.Window().Run();
        for (u32 click = 0; click < clicks; ++click) {
            net.Window().Press(EvtButtonLeft, click);
            net.Window().Run();
            net.Window().Release();
            net.Window().Run();
        }
        net.Do([&] {
            Visit(0, [&](HFrame frame) {
                if (FrameTestStyle(frame, FRAME_STYLE_WINDOW) && FrameIsVisible(frame) && !IsTip(PathOf(frame)))
                    open.insert(PathOf(frame));
            });
            GmViewCloseWindows();
        });
        PressKey(EvtKeyEscape);                     // a menu
        net.AdvanceTime(600);                       // the next click is none of these
        return open;
    }
    // All that is to be seen after so many quick clicks on a control of a window that has just been opened.
    std::set<Ids> Shows(u32 window, const Ids& control, u32 clicks) {
        std::optional<Vec2> at;
        std::set<Ids> shown;
        net.Do([=] {
            GmViewCloseWindows();
            GmViewOpenWindow(window);
        });
        AdvanceTime(1000);
        net.Do([&] {
            Visit(GmViewGetWindow(window), [&](HFrame frame) {
                if (FrameIsVisible(frame) && PathOf(frame) == control)
                    at = Middle(frame);
            });
        });
        if (!at)                                    // in a group that is closed
            return {};
        net.Window().Click(at->x, at->y, clicks);
        AdvanceTime(700);
        net.Do([&] {
            Visit(0, [&](HFrame frame) {
                if (FrameIsVisible(frame) && !IsTip(PathOf(frame)))
                    shown.insert(PathOf(frame));
            });
        });
        return shown;
    }
};

}  // namespace

TEST_F(DoubleClick, OpensWhatAClickOpens) {
    EnterWorld(SERVER_TOWN);
    RunOnServer(SendFollowers);
    u32 opening = 0;
    const auto nothing = Opens(GmViewGetFrame(), 0);
    for (HFrame control : Controls(Query(GmViewGetFrame))) {
        if (!Query([=] { return FrameIsValid(control) && FrameIsVisible(control); }))
            continue;
        Opens(control, 1);
        // The list of districts opens once the server has told them. Until then it can't be clicked on.
        EXPECT_TRUE(WaitUntil([=] { return !FrameIsValid(control) || FrameIsEnabled(control); }));
        PressKey(EvtKeyEscape);
        const auto once = Opens(control, 1);
        opening += once.size() > nothing.size();
        EXPECT_EQ(Opens(control, 2), once) << testing::PrintToString(Query([=] { return PathOf(control); }));
    }
    EXPECT_GT(opening, 12u);
}

TEST_F(DoubleClick, LeavesAWindowAsAClickDoes) {
    EnterWorld(SERVER_TOWN);
    RunOnServer(SendFollowers);
    for (u32 window : {GM_WINDOW_ATTRIBUTES, GM_WINDOW_DECK_BUILDER, GM_WINDOW_FRIENDS, GM_WINDOW_HELP,
                       GM_WINDOW_INVENTORY, GM_WINDOW_QUESTS}) {
        Shows(window, {}, 0);
        std::vector<Ids> paths;
        for (HFrame control : Controls(Query([=] { return GmViewGetWindow(window); })))
            paths.push_back(Query([=] { return PathOf(control); }));
        EXPECT_GT(paths.size(), 3u) << window;
        for (const Ids& control : paths) {
            Shows(window, control, 1);
            const auto once = Shows(window, control, 1);        // it may be open and closed in turn
            Shows(window, control, 1);
            EXPECT_EQ(Shows(window, control, 2), once) << window << ": " << testing::PrintToString(control);
        }
    }
}

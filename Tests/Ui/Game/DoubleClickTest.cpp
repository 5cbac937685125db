#include "Engine/Controls/CtlScroll.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmViewInt.h"

#include <optional>
#include <set>

namespace {

// Many people double-click on everything, so a double click has to do the same as a single one.
class DoubleClickTest : public testing::Test, protected Player {
protected:
    using Ids = std::vector<u32>;                   // child ids of a frame and all of its parents

    static Ids GetPath(HFrame frame) {
        Ids path;
        for (; frame; frame = FrameGetParent(frame))
            path.push_back(FrameGetChildId(frame));
        return path;
    }
    template <typename F>
    static void VisitChildren(HFrame parent, const F& visitor) {
        for (HFrame frame = FrameGetRelative(parent, FRAME_FIRST); frame;
             frame = FrameGetRelative(parent, FRAME_NEXT, frame)) {
            visitor(frame);
            VisitChildren(frame, visitor);
        }
    }
    static Vec2 GetFrameCentre(HFrame frame) {
        const FrameSize size = FrameGetGeometry(frame).size;
        return FrameMapPoint(frame, {size.width / 2, size.height / 2}, 0);
    }
    // Returns the frames that the pointer hits at their centre, except scroll bars, which each click scrolls further.
    std::vector<HFrame> FindControls(HFrame parent) {
        std::vector<HFrame> controls;
        std::vector<std::pair<HFrame, Vec2>> candidates;
        net.Do([&] {
            VisitChildren(parent, [&](HFrame frame) {
                if (FrameIsVisible(frame) && !FrameHasProc(frame, CtlScrollProc))
                    candidates.emplace_back(frame, GetFrameCentre(frame));
            });
        });
        for (const auto& [frame, at] : candidates) {
            net.Window().Move(at.x, at.y);
            net.Window().Run();
            if (Query(FrameGetMouseOver) == frame)
                controls.push_back(frame);
        }
        return controls;
    }
    // Tooltips appear whenever their strings have loaded, so ignore them.
    static bool IsTooltip(const Ids& path) { return std::ranges::count(path, ~0u); }
    std::set<Ids> GetWindowsAfterClicks(HFrame control, u32 clicks) {
        std::set<Ids> open;
        const Vec2 at = GetCentre(control);
        net.Window().Move(at.x, at.y);
        net.Window().Run();
        for (u32 click = 0; click < clicks; ++click) {
            net.Window().Press(EvtButtonLeft, click);
            net.Window().Run();
            net.Window().Release();
            net.Window().Run();
        }
        net.Do([&] {
            VisitChildren(0, [&](HFrame frame) {
                if (FrameTestStyle(frame, FRAME_STYLE_WINDOW) && FrameIsVisible(frame) && !IsTooltip(GetPath(frame)))
                    open.insert(GetPath(frame));
            });
            GmViewCloseWindows();
        });
        PressKey(EvtKeyEscape);                     // closes a menu
        net.AdvanceTime(600);                       // so that the next click isn't a double click
        return open;
    }
    // Opens a window and returns all visible frames after a number of quick clicks on one of its controls.
    std::set<Ids> GetFramesAfterClicks(u32 window, const Ids& control, u32 clicks) {
        std::optional<Vec2> at;
        std::set<Ids> shown;
        net.Do([=] {
            GmViewCloseWindows();
            GmViewOpenWindow(window);
        });
        AdvanceTime(1000);
        net.Do([&] {
            VisitChildren(GmViewGetWindow(window), [&](HFrame frame) {
                if (FrameIsVisible(frame) && GetPath(frame) == control)
                    at = GetFrameCentre(frame);
            });
        });
        if (!at)                                    // the control is in a collapsed group
            return {};
        net.Window().Click(at->x, at->y, clicks);
        AdvanceTime(700);
        net.Do([&] {
            VisitChildren(0, [&](HFrame frame) {
                if (FrameIsVisible(frame) && !IsTooltip(GetPath(frame)))
                    shown.insert(GetPath(frame));
            });
        });
        return shown;
    }
};

}  // namespace

TEST_F(DoubleClickTest, OpensSameWindowsAsSingleClick) {
    EnterWorld(SERVER_TOWN);
    RunOnServer(SendFollowers);
    u32 openingControlCount = 0;
    const auto windowsBefore = GetWindowsAfterClicks(GmViewGetFrame(), 0);
    for (HFrame control : FindControls(Query(GmViewGetFrame))) {
        if (!Query([=] { return FrameIsValid(control) && FrameIsVisible(control); }))
            continue;
        GetWindowsAfterClicks(control, 1);
        // The list of districts is enabled once the server has sent them.
        EXPECT_TRUE(WaitUntil([=] { return !FrameIsValid(control) || FrameIsEnabled(control); }));
        PressKey(EvtKeyEscape);
        const auto afterSingleClick = GetWindowsAfterClicks(control, 1);
        openingControlCount += afterSingleClick.size() > windowsBefore.size();
        EXPECT_EQ(GetWindowsAfterClicks(control, 2), afterSingleClick)
            << testing::PrintToString(Query([=] { return GetPath(control); }));
    }
    EXPECT_GT(openingControlCount, 12u);
}

TEST_F(DoubleClickTest, HasSameEffectOnControlsAsSingleClick) {
    EnterWorld(SERVER_TOWN);
    RunOnServer(SendFollowers);
    for (u32 window : {GM_WINDOW_ATTRIBUTES, GM_WINDOW_DECK_BUILDER, GM_WINDOW_FRIENDS, GM_WINDOW_HELP,
                       GM_WINDOW_INVENTORY, GM_WINDOW_QUESTS}) {
        GetFramesAfterClicks(window, {}, 0);
        std::vector<Ids> paths;
        for (HFrame control : FindControls(FindFrame(window)))
            paths.push_back(Query([=] { return GetPath(control); }));
        EXPECT_GT(paths.size(), 3u) << window;
        for (const Ids& control : paths) {
            GetFramesAfterClicks(window, control, 1);
            // A toggle returns to the same state only after every second click.
            const auto afterSingleClick = GetFramesAfterClicks(window, control, 1);
            GetFramesAfterClicks(window, control, 1);
            EXPECT_EQ(GetFramesAfterClicks(window, control, 2), afterSingleClick)
                << window << ": " << testing::PrintToString(control);
        }
    }
}

#include "Engine/Frame/FrInput.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/Game/GmViewInt.h"

#include <set>

namespace {

// Many people double-click on everything.
class DoubleClick : public InWorld {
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
    // Whatever the pointer finds in its middle.
    std::vector<HFrame> Controls() {
        std::vector<HFrame> all;
        std::vector<std::pair<HFrame, Vec2>> frames;
        net.Do([&] {
            Visit(GmViewGetFrame(), [&](HFrame frame) {
                if (FrameIsVisible(frame))
                    frames.emplace_back(frame, Middle(frame));
            });
        });
        for (const auto& [frame, at] : frames) {
            net.Window().Move(at.x, at.y);
            net.Window().Run();
            if (Ask(FrameGetMouseOver) == frame)
                all.push_back(frame);
        }
        return all;
    }
    // The windows and menus that are open after so many quick clicks.
    std::set<Ids> Opens(HFrame control, u32 clicks) {
        std::set<Ids> open;
        const Vec2 at = Ask([=] { return Middle(control); });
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
                constexpr u32 tip = ~0u;            // comes when its texts are there
                if (FrameTestStyle(frame, FRAME_STYLE_WINDOW) && FrameIsVisible(frame) && FrameGetChildId(frame) != tip)
                    open.insert(PathOf(frame));
            });
            GmViewCloseWindows();
        });
        Presses(EvtKeyEscape);                      // a menu
        net.Pass(600);                              // the next click is none of these
        return open;
    }
};

}  // namespace

TEST_F(DoubleClick, OpensWhatAClickOpens) {
    EntersWorld(SERVER_TOWN);
    AtGameServer(SendFollowers);
    u32 opening = 0;
    const auto nothing = Opens(GmViewGetFrame(), 0);
    for (HFrame control : Controls()) {
        if (!Ask([=] { return FrameIsValid(control) && FrameIsVisible(control); }))
            continue;
        Opens(control, 1);                          // the list of districts opens once the server has told them
        const auto once = Opens(control, 1);
        opening += once.size() > nothing.size();
        EXPECT_EQ(Opens(control, 2), once) << testing::PrintToString(Ask([=] { return PathOf(control); }));
    }
    EXPECT_GT(opening, 12u);
}

/*
 * Lets tests that play in the world read the game view's frames and steer the mouse over them.
 * Query runs a question through net.Do and hands the answer back, and the frame and geometry
 * lookups build on it. Both ways to find a centre give window coordinates that Drag can take as
 * its ends.
 */
#pragma once
#include "Engine/Frame/FrInput.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmView.h"

// A player with access to the game view.
class WorldTest : public testing::Test, protected Player {
protected:
    // Resets the camera, which would keep its distance and height in the next test: moves it to its limits, and from
    // there to the default position.
    ~WorldTest() override {
        net.Do([] {
            for (f32 clicks : {-100.0f, 5.3333f})
                GmCamZoom(clicks);
            for (f32 motion : {-10'000.0f, 514.6f})
                GmCamDrag({0, motion}, false);
        });
    }

    template <typename F>
    auto Query(F query) {
        decltype(query()) answer = {};
        net.Do([&] { answer = query(); });
        return answer;
    }
    template <typename T>
    void Broadcast(u32 event, const T& record) {
        net.Do([&] { FrameBroadcastMessage(event, &record); });
    }
    static u32 GetWindowId(u32 window) { return GM_CHILD_WINDOW + window; }
    HFrame GetChild(u32 id) {
        return Query([=] { return FrameGetChild(GmViewGetFrame(), id); });
    }
    FrameGeometry GetGeometry(u32 id) {
        return Query([=] { return FrameGetGeometry(FrameGetChild(GmViewGetFrame(), id)); });
    }
    Vec2 GetCentre(u32 id) {
        const FrameGeometry geometry = GetGeometry(id);
        return geometry.position + Vec2{geometry.size.width, geometry.size.height} * 0.5f;
    }
    // The first four numbers of a drawn line are its rectangle. Where several lines hold the text,
    // the last one wins; where none does, the rectangle stays zero and the centre is (0, 0).
    Vec2 GetCentre(const std::string& text) {
        EXPECT_TRUE(WaitForText(text)) << text;
        FrameRect rect = {};
        for (const std::string& line : GetDrawnLines())
            if (line.find(text) != line.npos)
                std::sscanf(line.c_str(), "%f %f %f %f", &rect.left, &rect.bottom, &rect.right, &rect.top);
        return {(rect.left + rect.right) / 2, (rect.bottom + rect.top) / 2};
    }

    // Rounds up to whole steps of 100 ms: 250 passes 300.
    void AdvanceTime(u32 ms) {
        for (u32 passed = 0; passed < ms; passed += 100)
            net.AdvanceTime(100);
    }
    void Drag(Vec2 from, Vec2 to, u32 button = EvtButtonLeft) {
        Stage& window = net.Window();
        // Pressed at the start, moved halfway, released at the end. The three fractions are exact
        // in binary, so comparing with 0 and 1 holds.
        for (f32 fraction : {0.0f, 0.5f, 1.0f}) {
            window.Move(std::lerp(from.x, to.x, fraction), std::lerp(from.y, to.y, fraction));
            window.Run();
            if (fraction == 0)
                window.Press(button);
            else if (fraction == 1)
                window.Release(button);
            window.Run();
        }
    }
};

#pragma once
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/Frame.h"
#include "Tests/Stage/Drawn.h"

#include <functional>
#include <ostream>
#include <string>
#include <vector>

// A stage for windows: the main event context runs when a test says so, on a clock and with a mouse and a keyboard of
// the test, and what is drawn is written down: for frames and controls by a recorder in place of the renderer, for the
// game's screens by a watcher at the real one. Positions are those of frames, from the screen's lower-left corner.

class Stage {
public:
    struct Options {
        u32 width = 1280, height = 1024;
        const char16_t* record = nullptr;           // records the events to this file
        const char16_t* replay = nullptr;           // plays them again, and nothing else
        bool frames = true;                         // starts the frame system
        std::function<void()> start;                // runs inside the context once it has started
        std::function<bool()> wake;                 // who else goes by the stage's clock; false: nothing was due
    };
    Stage();
    explicit Stage(const Options& options);
    ~Stage();

    bool Run(u32 ms = 20);                          // one frame; false when the context has ended
    void End();

    void Move(f32 x, f32 y);
    void Press(u32 button = EvtButtonLeft, u32 doubleClick = 0);    // as of EvtMouse
    void Release(u32 button = EvtButtonLeft);
    void Click(f32 x, f32 y, u32 times = 1);        // each step in a frame of its own; 2: a double click
    void Wheel(s32 delta);
    void KeyDown(u32 key, bool repeat = false);
    void KeyUp(u32 key);
    void Key(u32 key);
    void Type(char16_t character);
    void Compose(const std::u16string& text, u32 caret);    // what an input method shows while it is still typed
    void Input(u32 kind, s32 a = 0, s32 b = 0, u32 c = 0, u32 d = 0);
    void Resize(u32 width, u32 height);

    // Runs inside the context, where frames live. Whatever a test does to them, it does here.
    template <typename F>
    void Do(F&& what) {
        Enter();
        what();
        Leave();
    }
    void Enter();                                   // stays inside until Leave
    void Leave();

private:
    EvtScreenSize m_size;                           // pixels
    s32 m_x = 0, m_y = 0;
};

// For the messages of failed expectations.
inline void PrintTo(const FrameRect& r, std::ostream* out) {
    *out << "{" << r.left << ", " << r.bottom << ", " << r.right << ", " << r.top << "}";
}

u32  LiveGraphics();                                // objects of the recorder that still have a handle
bool IsInputMethodOn();                             // as the recorder was told
bool IsPlainTextTyped();                            // without an input method
extern std::string g_stageMissingTexture;           // for the recorder, this file is still to come
// Time passes before the next frame, as a frame lets it pass by itself: nothing that was said is still on its way when it
// goes on, and whatever the practice servers do by themselves happens at its own time.
void StageMoveClock(u32 ms);
void StageMoveMachineClock(u32 ms);                 // which the file cache goes by, and all that has threads of its own
void StageLetTimePass();                            // while a frame is made, too: for measurements
void StageEndDrawing();                             // the recorder or the watcher lets go of what it keeps

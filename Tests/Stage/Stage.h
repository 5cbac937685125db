#pragma once
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/Frame.h"
#include "Tests/Stage/Drawn.h"

#include <functional>
#include <ostream>
#include <string>
#include <vector>

// The stage runs the main event context for tests of windows. The test controls its frames, clock, mouse and keyboard,
// and checks a text record of what was drawn. For frames and controls, a recorder replaces the renderer. For the game's
// screens, a watcher records the calls to the real one. Positions are those of frames, from the screen's lower-left
// corner.

class Stage {
public:
    struct Options {
        u32 width = 1280, height = 1024;
        const char16_t* record = nullptr;           // records the events to this file
        const char16_t* replay = nullptr;           // plays them again, and nothing else
        bool frames = true;                         // starts the frame system
        std::function<void()> start;                // runs inside the context once it has started
        std::function<bool()> wake;                 // runs what else uses the stage's clock; false if nothing was due
    };
    Stage();
    explicit Stage(const Options& options);
    ~Stage();

    bool Run(u32 ms = 20);                          // runs one frame; false if the context has ended
    void End();

    void Move(f32 x, f32 y);
    void Press(u32 button = EvtButtonLeft, u32 doubleClick = 0);    // the values of EvtMouse
    void Release(u32 button = EvtButtonLeft);
    void Click(f32 x, f32 y, u32 times = 1);        // runs frames, too; 2 times: a double click
    void Wheel(s32 delta);
    void KeyDown(u32 key, bool repeat = false);
    void KeyUp(u32 key);
    void Key(u32 key);
    void Type(char16_t character);
    void Compose(const std::u16string& text, u32 caret);    // simulates text that an input method is composing
    void Input(u32 kind, s32 a = 0, s32 b = 0, u32 c = 0, u32 d = 0);
    void Resize(u32 width, u32 height);

    // Runs code inside the context. All access to frames must happen there.
    template <typename F>
    void Do(F&& action) {
        Enter();
        action();
        Leave();
    }
    void Enter();                                   // stays inside until Leave
    void Leave();

private:
    EvtScreenSize m_size;                           // in pixels
    s32 m_x = 0, m_y = 0;                           // of the mouse, in pixels from the top-left corner
};

// Prints a rectangle in the messages of failed expectations.
inline void PrintTo(const FrameRect& r, std::ostream* out) {
    *out << "{" << r.left << ", " << r.bottom << ", " << r.right << ", " << r.top << "}";
}

u32  CountLiveGraphics();                           // the number of the recorder's objects that still have a handle
bool IsInputMethodOn();                             // as set in the recorder
bool IsPlainTextTyped();                            // typing without an input method
extern std::string g_stageMissingTexture;           // the recorder treats this file as missing
// Waits until no messages are in transit, and advances the clock without running a frame. The practice servers do what
// they have scheduled for that time. Stage::Run calls this for each frame.
void StageMoveClock(u32 ms);
void StageMoveMachineClock(u32 ms);                 // for code with its own threads, such as the file cache
void StageLetTimePass();                            // lets time pass during frames, too, for benchmarks
void StageReleaseDrawnObjects();                    // makes the recorder or watcher release its objects

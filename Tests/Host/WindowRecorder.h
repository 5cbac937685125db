#pragma once
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/MessageText.h"

#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <optional>
#include <string>
#include <thread>
#include <vector>

// Opens windows with the given SDL video driver and records their messages, one per line.
class WindowRecorder {
public:
    explicit WindowRecorder(const char* driver) {
        if (const char* previousDriver = std::getenv("SDL_VIDEODRIVER"))
            m_previousDriver = previousDriver;
        setenv("SDL_VIDEODRIVER", driver, 1);
    }
    ~WindowRecorder() {
        Close();
        if (m_previousDriver)
            setenv("SDL_VIDEODRIVER", m_previousDriver->c_str(), 1);
        else
            unsetenv("SDL_VIDEODRIVER");
    }

    // Opens a visible window with the keyboard focus and reads its first messages.
    HostWindow* Open(const char* className = "Test", u32 style = HostStyleFrame | HostStyleResize) {
        HostWindow* window = HostWindowCreate({className, u"Test", {10, 20, 330, 260}, style, OnMessage, this});
        EXPECT_NE(window, nullptr);
        windows.push_back(window);
        m_hasSeveralWindows = windows.size() > 1;
        HostWindowShow(window, HostShow::Show);
        HostTestWindow(window, HostTestEvent::FocusIn);
        Read();
        return window;
    }
    void Close() {
        for (HostWindow* window : windows)
            HostWindowDestroy(window);
        windows.clear();
    }

    // Dispatches all queued messages and returns them.
    std::vector<std::string> Read() {
        m_lines.clear();
        HostMessage message = {};
        while (HostMessagePeek() && HostMessageGet(message))
            HostMessageDispatch(message);
        return std::move(m_lines);
    }
    std::vector<std::string> ReadFor(u32 ms) {
        std::vector<std::string> lines;
        const auto endTime = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
        for (bool isOver = false; !isOver; std::this_thread::sleep_for(std::chrono::milliseconds(5))) {
            isOver =
                std::chrono::steady_clock::now() >= endTime;    // set before reading, so that nothing due is missed
            for (std::string& line : Read())
                lines.push_back(std::move(line));
        }
        return lines;
    }
    // Returns the messages that other calls, such as HostWindowSetClient, have sent immediately. The next Read would
    // discard them.
    std::vector<std::string> TakeSent() { return std::exchange(m_lines, {}); }

    std::vector<HostWindow*> windows;

private:
    static bool OnMessage(const HostMessage& message, void* user) {
        auto* recorder = static_cast<WindowRecorder*>(user);
        std::string line = MessageText(message);
        if (recorder->m_hasSeveralWindows)
            line = (HostWindowFind("First") == message.window ? "First " : "Second ") + line;
        recorder->m_lines.push_back(line);
        return false;
    }

    std::optional<std::string> m_previousDriver;
    std::vector<std::string>   m_lines;
    bool                       m_hasSeveralWindows = false;      // lines then begin with the window's name
};

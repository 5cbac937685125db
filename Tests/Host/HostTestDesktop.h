#pragma once
#include <initializer_list>
#include <map>
#include <optional>
#include <string>

enum class HostTestSystem { X11, Wayland };

// A separate desktop for a test. Programs started while it exists open their windows there.
class HostTestDesktop {
public:
    // The screen has 1024 x 768 units of `scale` pixels. Under X11, programs don't know the scale.
    explicit HostTestDesktop(HostTestSystem system, int scale = 1, const std::string& keyboard = "us");
    ~HostTestDesktop();
    HostTestDesktop(const HostTestDesktop&) = delete;
    HostTestDesktop& operator=(const HostTestDesktop&) = delete;

    // Runs a shell command that examines the screen or simulates input, and returns its output. Both types of desktop
    // are visible to it as the screen of an X server.
    std::string RunCommand(const std::string& command) const;
    // Presses keys of the X server together, in one of the keyboard's layouts; xdotool always uses the first one. With
    // sticky keys, a modifier pressed alone applies to the next key.
    void Press(std::initializer_list<unsigned> keys, unsigned layout = 0, bool isSticky = false) const;
    const std::string& GetDisplay() const { return m_display; }

private:
    void SetVariable(const char* name, const char* valueOrNull);

    std::string m_folder, m_display;
    int         m_serverProcess = 0, m_westonProcess = 0;
    std::map<std::string, std::optional<std::string>> m_originalVariables;     // of the environment
};

#pragma once
#include <initializer_list>
#include <map>
#include <optional>
#include <string>

enum class HostTestSystem { X11, Wayland };

// A desktop of the test's own, which goes with it. What is started meanwhile shows its windows and dialogs there.
class HostTestDesktop {
public:
    // 1024 x 768, or with a scale so many pixels for each, in both directions. Under X11 the programs aren't told of
    // it.
    explicit HostTestDesktop(HostTestSystem system, int scale = 1, const std::string& keyboard = "us");
    ~HostTestDesktop();
    HostTestDesktop(const HostTestDesktop&) = delete;
    HostTestDesktop& operator=(const HostTestDesktop&) = delete;

    // Runs a command that looks at the screen or plays the user, and returns what it prints. For it, either kind of
    // desktop is a screen of an X server.
    std::string RunCommand(const std::string& command) const;
    // Presses keys of the X server together, in one of the keyboard's layouts; xdotool always takes the first one. With
    // sticky keys a modifier that was pressed alone holds for the next key.
    void Press(std::initializer_list<unsigned> keys, unsigned layout = 0, bool isSticky = false) const;
    const std::string& GetDisplay() const { return m_screen; }

private:
    void Set(const char* variable, const char* valueOrNull);

    std::string m_folder, m_screen;
    int         m_server = 0, m_weston = 0;
    std::map<std::string, std::optional<std::string>> m_before;     // of the environment that was changed
};

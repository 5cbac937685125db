#pragma once
#include "Base/rtl/File.h"
#include "Net/Conn/GcEvent.h"
#include "Practice/Server.h"
#include "Practice/ServerLink.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>
#include <mutex>

void RegisterServerName();                      // from now on the auth server's name can be looked up
std::u16string NetPath(const char16_t* name);   // a file that lasts as long as the tests

// The client's network in an event context of the test, and the practice servers on the other end.
// The archive holds nothing but the login library.
class NetStage {
    HandlePtr<HArchive> m_archive;
    std::mutex m_lock;
    std::string m_log;

public:
    struct Options {
        ServerOptions server;
        u16  otherPort = 0;                     // of a server of the test's own
        bool knowsServer = true;                // its name can be looked up
        const char16_t* record = nullptr;       // as for Stage
        const char16_t* replay = nullptr;
        std::function<void(u32 event)> screen;  // hears what the screens hear, inside the context
        bool hasScreens = false;                // a window, and the whole practice archive
        bool isFresh = false;                   // with these: the archive is empty, and the file server fills it
        u32  width = 1024, height = 768;        // of the window
    };
    NetStage() : NetStage(Options()) {}
    explicit NetStage(const Options& options);
    ~NetStage();

    // Runs frames until the screens have heard this event; its data, or nothing after 30 seconds of the client's clock.
    std::string WaitForEvent(GcEvent event);
    template <typename T>
    T WaitForResult(GcEvent event) {
        T result = {};
        const std::string data = WaitForEvent(event);
        EXPECT_EQ(data.size(), sizeof result) << "event " << event;
        std::memcpy(static_cast<void*>(&result), data.data(), std::min(data.size(), sizeof result));
        return result;
    }
    bool WaitUntil(const std::function<bool()>& test);      // after each frame, for as long
    template <typename F>
    void Do(F&& what) { m_stage.Do(what); }

    void LogIn(const char16_t* account = u"ann@practice");
    void AdvanceTime(u32 ms) { m_stage.Run(ms); }    // on the client's clock
    std::string Log();                               // of the server, so far
    void ClearLog();                                 // the log and what was heard
    Stage& Window() { return m_stage; }

    Server server;

private:
    Stage m_stage;
};

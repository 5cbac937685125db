#pragma once
#include "Base/rtl/File.h"
#include "Net/Conn/GcEvent.h"
#include "Practice/Server.h"
#include "Practice/ServerLink.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>
#include <mutex>

void RegisterServerName();                      // makes the auth server's name available to look-ups
std::u16string NetPath(const char16_t* name);   // the path of a file that exists until the tests end

// The client's network in an event context of the test, connected to practice servers. The archive contains only the
// login library.
class NetStage {
    HandlePtr<HArchive> m_archive;
    std::mutex m_lock;
    std::string m_log;

public:
    struct Options {
        ServerOptions server;
        u16  otherPort = 0;                     // port of a server that the test provides
        bool knowsServer = true;                // its name can be looked up
        const char16_t* record = nullptr;       // as in Stage::Options
        const char16_t* replay = nullptr;
        std::function<void(u32 event)> screen;  // called with events for windows, inside the context
        bool hasScreens = false;                // with a window and the whole practice archive
        bool isFresh = false;                   // with `hasScreens`: the archive is empty, and the file server fills it
        u32  width = 1024, height = 768;        // of the window
    };
    NetStage() : NetStage(Options()) {}
    explicit NetStage(const Options& options);
    ~NetStage();

    // Runs frames until this event is posted to the windows. Returns its data, or nothing if it takes longer than 30
    // seconds of the client's time.
    std::string WaitForEvent(u32 event);
    template <typename Data>
    Data WaitForResult(GcEvent<Data> event) {
        Data result = {};
        const std::string data = WaitForEvent(event);
        EXPECT_EQ(data.size(), sizeof result) << "event " << event;
        std::memcpy(static_cast<void*>(&result), data.data(), std::min(data.size(), sizeof result));
        return result;
    }
    bool WaitUntil(const std::function<bool()>& condition); // checks it after each frame, with the same limit
    template <typename F>
    void Do(F&& action) { m_stage.Do(action); }             // runs it inside the event context

    void LogIn(const char16_t* account = u"ann@practice");
    void AdvanceTime(u32 ms) { m_stage.Run(ms); }    // of the client
    std::string Log();                               // the server's log
    std::vector<std::string> TakeLog(const std::string& start);     // removes the lines that start like this
    void ClearLog();                                 // clears the log and the received events
    Stage& Window() { return m_stage; }

    Server server;

private:
    Stage m_stage;
};

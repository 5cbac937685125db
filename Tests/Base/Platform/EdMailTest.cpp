#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/EdMail.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/Str.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Host/TestServer.h"

#include <csignal>
#include <thread>
#include <unistd.h>

namespace {

// Plays the relay: answers each command and returns all that the program said.
std::string Relay(const TestServer& server, bool refuse = false) {
    TestPeer peer = server.Accept();
    std::string said, line;
    const auto take = [&](const char* end) {
        for (line.clear(); !line.ends_with(end);) {
            const std::string byte = peer.Receive(1);
            if (byte.empty())
                return false;
            line += byte;
        }
        said += line;
        return true;
    };
    peer.Send("220-relay\r\n220 ready\r\n");
    while (take("\r\n")) {
        if (refuse && line.starts_with("rcpt")) {
            peer.Send("550 no\r\n");
            continue;
        }
        peer.Send(line == "data\r\n" ? "354 go on\r\n" : "250 ok\r\n");
        if (line == "data\r\n" && take("\r\n.\r\n"))
            peer.Send("250 taken\r\n");
        if (line == "quit\r\n")
            break;
    }
    return said;
}

std::string Name(const TestServer& server) {
    return "127.0.0.1:" + std::to_string(ntohs(server.Address().port));
}

// In a process of its own, which reads its settings anew: a person reads the details, writes notes and sends.
u32 PressSend(const void* folder, u32) {
    setenv("XDG_CONFIG_HOME", static_cast<const char*>(folder), 1);
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    static u32 boxes = 0;
    HostTestOnDialog([](HostDialog* dialog) {
        HostTestCommand(dialog, 1006);
        HostDialogSetText(dialog, 1004, u"It was därk");
        HostTestCommand(dialog, 1);
    });
    HostTestOnBox([](const char16_t* text, const char16_t*) { boxes += std::u16string(text).starts_with(u"Your error log has been sent"); return 1; });
    EdErrorSetReplyAddress(u"ann@example.test");
    u32 size;
    const void* data = EdCrashDialogPack("Assertion", "Foo.cpp", 12, "report", 6, size);
    return EdCrashDialogTask(data, size) + 10 * boxes;
}

// The crash of a crash dialog. A second one would stay open; then this leaves a file and ends it.
u32 FailInTheDialog(const void* folder, u32) {
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    setenv("DISPLAY", ":0", 1);
    unsetenv("HOST_BATCH");
    ExeSetDataFolder(StrFromUtf8(static_cast<const char*>(folder)).c_str());
    const pid_t dialog = getpid();
    if (!fork()) {
        for (u32 waits = 0; waits < 200 && getppid() == dialog; ++waits)
            HostSleep(50);
        if (getppid() == dialog) {
            std::ofstream(static_cast<const char*>(folder) + std::string("/second"));
            kill(dialog, SIGKILL);
        }
        _exit(0);
    }
    HostTestOnDialog([](HostDialog*) { FATAL("the dialog fails"); });
    u32 size;
    const void* data = EdCrashDialogPack("Assertion", "Foo.cpp", 12, "report", 6, size);
    return EdCrashDialogTask(data, size);
}
const HostTask TASKS[] = {{"PressSend", PressSend}, {"FailInTheDialog", FailInTheDialog}, {}};
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

} // namespace

TEST(EdMail, SaysWhatTheRelayExpects) {
    TestServer server;
    std::string said;
    std::thread relay([&] { said = Relay(server); });
    const EdMail mail = {"one\n.\r\ntwo", "ann@example.test", "Error:Assertion Tv (Foo.cpp:12)", ""};
    EdMailer mailer;
    EXPECT_TRUE(mailer.Send(Name(server).c_str(), mail));
    relay.join();
    EXPECT_EQ(said,
              "\bhelo tolvane.example\r\nmail from:<client@tolvane.example>\r\nrcpt to:<errors@tolvane.example>\r\ndata\r\n"
              "From: client@tolvane.example <client@tolvane.example>\r\nTo: errors@tolvane.example\r\n"
              "Subject: Error:Assertion Tv (Foo.cpp:12)\r\nContent-Type: text/plain; charset=\"utf-8\"\r\n\r\n"
              "one\r\n..\r\ntwo\r\n\r\n*--> Email from <--*\r\nann@example.test\r\n\r\n.\r\nquit\r\n");
}

TEST(EdMail, ARefusalOrAStopIsNoSuccess) {
    TestServer server;
    const EdMail mail = {"report", "", "", ""};
    std::thread relay([&] { Relay(server, true); });
    EdMailer refused;
    std::thread stop([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));      // it waits for another answer to the end
        refused.Stop();
    });
    EXPECT_FALSE(refused.Send(Name(server).c_str(), mail));
    stop.join();
    relay.join();
    EXPECT_FALSE(refused.Send(Name(server).c_str(), mail));
    EXPECT_FALSE(EdMailer().Send("nowhere.invalid", mail));
}

TEST(EdMail, ThePlayerSendsTheReportFromTheCrashDialog) {
    TestFolder folder;
    TestServer server;
    folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nMailRelay=\"" + Name(server) + "\"\n");
    std::string said;
    std::thread relay([&] { said = Relay(server); });
    EXPECT_EQ(HostTaskRun("PressSend", folder.native.c_str(), u32(folder.native.size() + 1)), 11u);
    relay.join();
    EXPECT_NE(said.find("Subject: Error:Assertion Tv (Foo.cpp:12) (notes)\r\n"), said.npos) << said;
    EXPECT_NE(said.find("\r\nreport\r\n\r\n*--> Email from <--*\r\nann@example.test\r\n\r\nUser notes:\r\nIt was därk\r\n"), said.npos) << said;
}

TEST(EdMail, ACrashDialogThatCrashesStartsNoOther) {
    TestFolder folder;
    EXPECT_EQ(HostTaskRun("FailInTheDialog", folder.native.c_str(), u32(folder.native.size() + 1)), HostTaskFailed);
    EXPECT_NE(folder.Read("Quillmark.log").find("the dialog fails"), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(folder.native + "/second"));
}

/*
 * Sends error reports to a small mail relay that the test runs itself. RunRelay plays the server
 * on a second thread, because Send talks to it until the mail is done, and the text it collects
 * may be read only after that thread has been joined. The crash dialog is tested in new processes,
 * where callbacks press the buttons or fail on purpose.
 */
#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/EdMail.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/Str.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Host/TestServer.h"

#include <gtest/gtest.h>

#include <csignal>
#include <thread>
#include <unistd.h>

namespace {

// Acts as the relay: replies to each command, and returns everything that the program has sent.
std::string RunRelay(const TestServer& server, bool refuseRecipients = false) {
    TestPeer peer = server.Accept();
    std::string allText, line;
    const auto receiveUntil = [&](const char* end) {
        // Reads single bytes so that nothing after the end mark is taken from the connection. It
        // returns false when the peer has closed, and then drops the incomplete line.
        for (line.clear(); !line.ends_with(end);) {
            const std::string byte = peer.Receive(1);
            if (byte.empty())
                return false;
            line += byte;
        }
        allText += line;
        return true;
    };
    // A greeting in two lines. The dash after the first 220 says that more follows, so the mailer
    // has to read on to the second line.
    peer.Send("220-relay\r\n220 ready\r\n");
    while (receiveUntil("\r\n")) {
        if (refuseRecipients && line.starts_with("rcpt")) {
            peer.Send("550 no\r\n");
            continue;
        }
        peer.Send(line == "data\r\n" ? "354 go on\r\n" : "250 ok\r\n");
        // After the data command, line is filled again with the whole message, up to the line with
        // a single dot. The check for quit below then sees the message and not the command.
        if (line == "data\r\n" && receiveUntil("\r\n.\r\n"))
            peer.Send("250 taken\r\n");
        if (line == "quit\r\n")
            break;
    }
    return allText;
}

std::string GetRelayName(const TestServer& server) {
    return "127.0.0.1:" + std::to_string(ntohs(server.Address().port));
}

// Runs in a new process, because the settings are only read once. Opens the details, writes notes and sends the report.
u32 PressSend(const void* folder, u32) {
    // The settings are looked up below this folder, where the test has stored the address of its
    // relay. This must be set before anything reads them.
    setenv("XDG_CONFIG_HOME", static_cast<const char*>(folder), 1);
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    // Static, because the callback below has no captures.
    static u32 boxCount = 0;
    HostTestOnDialog([](HostDialog* dialog) {
        constexpr u32 sendButton = 1, notesEdit = 1004, detailsButton = 1006;
        HostTestCommand(dialog, detailsButton);
        HostDialogSetText(dialog, notesEdit, u"It was därk");
        HostTestCommand(dialog, sendButton);
    });
    HostTestOnBox([](const char16_t* text, const char16_t*) {
        boxCount += std::u16string(text).starts_with(u"Your error log has been sent");
        return 1;
    });
    EdErrorSetReplyAddress(u"ann@example.test");
    u32 size;
    const void* data = EdCrashDialogPack("Assertion", "Foo.cpp", 12, "report", 6, size);
    return EdCrashDialogTask(data, size) + 10 * boxCount;
}

// Makes the crash dialog crash. A second dialog would stay open for ever. In that case, a child process creates the
// file "second" and ends the dialog.
u32 FailInTheDialog(const void* folder, u32) {
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    setenv("DISPLAY", ":0", 1);
    unsetenv("HOST_BATCH");
    ExeSetDataFolder(StrFromUtf8(static_cast<const char*>(folder)).c_str());
    // Taken before the fork, so that the child can compare it with its parent. Once the dialog's
    // process has ended, the child gets another parent and getppid returns a different number. The
    // child waits for up to 200 * 50 ms, which is 10 seconds.
    const pid_t dialog = getpid();
    if (!fork()) {
        for (u32 waits = 0; waits < 200 && getppid() == dialog; ++waits)
            HostSleep(50);
        if (getppid() == dialog) {
            std::ofstream(static_cast<const char*>(folder) + std::string("/second"));
            kill(dialog, SIGKILL);
        }
        // Leaves without the exit handlers and buffered output that the child has inherited from
        // the test process.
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

TEST(EdMail, FollowsMailProtocol) {
    TestServer server;
    std::string sentText;
    std::thread relay([&] { sentText = RunRelay(server); });
    // The text needs two corrections on its way. The single line feed must become a full line end,
    // and the line with one dot must be sent with two, or the relay would take it for the end of
    // the message.
    const EdMail mail = {"one\n.\r\ntwo", "ann@example.test", "Error:Assertion Tv (Foo.cpp:12)", ""};
    EdMailer mailer;
    EXPECT_TRUE(mailer.Send(GetRelayName(server).c_str(), mail));
    relay.join();
    EXPECT_EQ(sentText,
              "\bhelo tolvane.example\r\nmail from:<client@tolvane.example>\r\n"
              "rcpt to:<errors@tolvane.example>\r\ndata\r\n"
              "From: client@tolvane.example <client@tolvane.example>\r\nTo: errors@tolvane.example\r\n"
              "Subject: Error:Assertion Tv (Foo.cpp:12)\r\nContent-Type: text/plain; charset=\"utf-8\"\r\n\r\n"
              "one\r\n..\r\ntwo\r\n\r\n*--> Email from <--*\r\nann@example.test\r\n\r\n.\r\nquit\r\n");
}

TEST(EdMail, SendFailsIfRefusedOrStopped) {
    TestServer server;
    const EdMail mail = {"report", "", "", ""};
    std::thread relay([&] { RunRelay(server, true); });
    EdMailer mailer;
    std::thread stop([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));      // the mailer is waiting for another reply
        mailer.Stop();
    });
    EXPECT_FALSE(mailer.Send(GetRelayName(server).c_str(), mail));
    stop.join();
    relay.join();
    // Stopping is permanent: the same mailer must refuse a second mail, although the server still
    // exists. The next check uses a new mailer, so there it is the host name that fails.
    EXPECT_FALSE(mailer.Send(GetRelayName(server).c_str(), mail));
    EXPECT_FALSE(EdMailer().Send("nowhere.invalid", mail));
}

TEST(EdMail, CrashDialogSendsReport) {
    TestFolder folder;
    TestServer server;
    // Must be written before the task starts, because the new process reads its settings only
    // once.
    folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nMailRelay=\"" + GetRelayName(server) + "\"\n");
    std::string sentText;
    std::thread relay([&] { sentText = RunRelay(server); });
    // The path is passed as single bytes here, so the size is its length plus the terminating
    // zero. The result 11 is 1 from the dialog plus 10 for one box saying that the log was sent.
    EXPECT_EQ(HostTaskRun("PressSend", folder.native.c_str(), u32(folder.native.size() + 1)), 11u);
    relay.join();
    // The subject ends with \"(notes)\" because the user has entered some.
    EXPECT_NE(sentText.find("Subject: Error:Assertion Tv (Foo.cpp:12) (notes)\r\n"), sentText.npos) << sentText;
    EXPECT_NE(sentText.find(
                  "\r\nreport\r\n\r\n*--> Email from <--*\r\nann@example.test\r\n\r\nUser notes:\r\nIt was därk\r\n"),
              sentText.npos)
        << sentText;
}

TEST(EdMail, CrashInCrashDialogDoesNotOpenAnotherDialog) {
    TestFolder folder;
    EXPECT_EQ(HostTaskRun("FailInTheDialog", folder.native.c_str(), u32(folder.native.size() + 1)), HostTaskFailed);
    EXPECT_NE(folder.Read("Quillmark.log").find("the dialog fails"), std::string::npos);
    // The file exists only if the watching child had to end a dialog that was still open.
    EXPECT_FALSE(std::filesystem::exists(folder.native + "/second"));
}

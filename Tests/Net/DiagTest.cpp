/*
 * Runs the network diagnosis in a controlled setting: shell scripts replace the system's tools,
 * one host name leads to this machine, and local servers answer or stay silent. The tests check
 * the text of the report, the progress callbacks and the choice of ports, and they cancel a run
 * both through the event and by closing the dialog. The replaced tools and host names are global
 * state, which the fixture sets and resets around each test.
 */
#include "Net/Conn/Diag.h"
#include "Base/Archive/FcPort.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Host/TestServer.h"

#include <gmock/gmock.h>

#include <thread>

using testing::EndsWith, testing::HasSubstr, testing::Not;

namespace {

// Only the programs in its folder exist, and only one host name.
struct DiagTest : testing::Test {
    DiagTest() {
        constexpr u32 thisMachine = 0x0100007F;
        HostTestTools(folder.native.c_str());
        HostTestHost("here", thisMachine);
    }
    ~DiagTest() override {
        // Members are destroyed after this body, so the tools are reset while their folder still
        // exists.
        HostTestHost(nullptr, 0);
        HostTestTools(nullptr);
        HostWaitableClose(cancel);
    }
    // The file needs the execute permission, or it couldn't be started as a program.
    void AddTool(const std::string& name, const std::string& script) {
        folder.Write(name, "#!/bin/sh\n" + script + "\n");
        std::filesystem::permissions(folder.native + "/" + name, std::filesystem::perms::owner_all);
    }

    TestFolder folder;
    HostWaitable* cancel = HostEventCreate(true, false);
};

}  // namespace

TEST_F(DiagTest, ReportsSuccessesAndFailures) {
    // The script writes to both output streams and fails with 3, and all of that must show up in
    // the report. There is no script for ipconfig, so starting it fails with error 2, ENOENT.
    AddTool("ss", "echo open; echo broken >&2; exit 3");
    AddTool("tracepath", "printf \"way to $2\"");
    const TestServer webServer, gameServer;
    // The temporary server is destroyed at the end of this statement, which leaves its port
    // closed, while gameServer keeps listening.
    const u16 openPort = ExeAddrGetPort(gameServer.Address()), closedPort = ExeAddrGetPort(TestServer().Address());
    const struct { const char *page, *expected; } cases[] = {
        {"HTTP/1.1 200 OK\r\n\r\n<body>10.1.2.3</body>", "=\n10.1.2.3\n\nCompleted"},
        {"HTTP/1.1 200 OK\r\n\r\n</body><body>", "=\nInvalid http response\nCompleted"},
    };
    for (const auto& c : cases) {
        // The web server keeps the connection open until the client closes it.
        std::jthread server([&] {
            const TestPeer peer = webServer.Accept();
            peer.Send(c.page);
            EXPECT_THAT(peer.Receive(1000), HasSubstr("GET /index.html HTTP/1.1\r\nHost: here:"));
        });
        // A step adds a small letter when it starts and the capital when it is done, so step 2
        // adds c and then C. The expected text thus also shows that the steps don't overlap.
        std::string steps;
        const std::string report = DiagRunTests(
            {StrFormatW(u"here:%u", ExeAddrGetPort(webServer.Address())), {u"nowhere", u"here"}, {openPort, closedPort},
             u"here"},
            cancel, [&](u32 test, bool isDone) { steps += char((isDone ? 'A' : 'a') + test); });
        EXPECT_EQ(steps, "aAbBcCdDeEfF");
        for (const std::string& part :
             {std::string("*--> ipconfig /all  <--*\nExec() failed 2\n"), std::string("open\n"),
              std::string("broken\n"), std::string("'netstat -n ' exit code 3Completed in"), std::string(c.expected),
              std::string("nowhere - address lookup failed\nhere\n"),
              StrFormat(" 127.0.0.1:%u - connect succeeded", openPort),
              StrFormat("127.0.0.1:%u - connect failed", closedPort),
              std::string("way to 127.0.0.1Completed")})
            EXPECT_THAT(report, HasSubstr(part));
        EXPECT_THAT(report, EndsWith("Test complete\n<EOF>\n"));
    }
}

TEST_F(DiagTest, ChecksPortOfLastConnection) {
    const HandlePtr<HArchive> archive(FileOpenArchive(folder.Path(u"a.dat").c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());
    // Port 80 is in the list already and isn't repeated, while 40000 is appended.
    const struct { u32 lastPort; std::vector<u16> checked; } cases[] = {{80, {6112, 80}}, {40'000, {6112, 80, 40'000}}};
    for (const auto& c : cases) {
        FcStoreClientPort(c.lastPort);
        EXPECT_EQ(DiagGetTargets().serverPorts, c.checked);
    }
}

TEST_F(DiagTest, CancellingStopsWaitForSilentServer) {
    const TestServer web;
    std::jthread server([&] {
        const TestPeer peer = web.Accept();
        peer.Receive(1);
        // Comes after Accept, so the client is already connected. The peer then stays open without
        // sending a reply, which leaves the event as the reason to stop.
        HostEventSet(cancel);
        peer.Receive(1000);
    });
    const std::string report =
        DiagRunTests({StrFormatW(u"here:%u", ExeAddrGetPort(web.Address()))}, cancel, [](u32, bool) {});
    EXPECT_THAT(report, Not(HasSubstr("Checking server connectivity")));
    EXPECT_THAT(report, EndsWith("Test canceled\n<EOF>\n"));
}

TEST_F(DiagTest, DialogTerminatesHangingProgramAndWritesLog) {
    // $0 is the path of the script, so the mark appears in the folder as ss.runs. With exec, the
    // sleep replaces the shell, so it is the very process that has to be terminated.
    AddTool("ss", "touch \"$0.runs\"; exec sleep 1000");
    std::jthread player;
    HostTestOnDialog([&](HostDialog* dialog) {
        // The dialog has to be closed from another thread, because this one is busy in
        // DiagRunDialog. Waiting for the mark ensures that the program is really running by then.
        player = std::jthread([this, dialog] {
            while (!folder.Has("ss.runs"))
                HostSleep(1);
            HostTestWindow(HostTestDialogWindow(dialog), HostTestEvent::Close);
        });
    });
    DiagRunDialog(folder.Path(DiagGetLogName()).c_str());
    // The callback refers to the local variable player, so it must not outlast this test.
    HostTestOnDialog(nullptr);
    EXPECT_THAT(folder.Read("NetworkDiag.log"), EndsWith("Test canceled\r\n<EOF>\r\n"));
}

/*
 * Starts the client as a process of its own with various options, signals and surroundings, and
 * judges it by its exit code, its output and the files in its folder. Settings for the client go
 * through the environment, so they are made before it starts and undone afterwards. The last test
 * instead parses options in the test process.
 */
#include "Base/Platform/MainCli.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Tests/ClientProcess.h"

#include <gtest/gtest.h>

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

TEST(MainCli, ExitOptionExitsDespiteInvalidOptions) {
    // The long case is split in two because Linux limits a single argument to 128 KiB, while the
    // client must reject the total. The last case passes a value that isn't valid UTF-8 and
    // contains printf conversions.
    struct { std::vector<std::string> arguments; const char* message; } cases[] = {
        {{"-exit"}, ""},
        {{"-exit", "-bogus"}, "Command line: Invalid argument: bogus"},
        {{"-exit", "@missing"}, "Command line: Invalid file: missing"},
        {{"-exit", std::string(100'000, '-'), std::string(50'000, 'x')}, "Command line: Too many arguments"},
        {{"-exit", "-fps", "\xFF\xFE%s%n", "\"-noui\""}, "invalid value"},
    };
    for (const auto& c : cases) {
        ClientProcess client(c.arguments, {ClientProcess::Nothing});
        EXPECT_EQ(client.Wait(), 0) << c.message;
        const std::string output = client.folder.Read("output");
        EXPECT_NE(output.find(c.message), std::string::npos) << output;
        EXPECT_EQ(output.empty(), !*c.message) << output;
        // The client must exit before it creates its data folder.
        EXPECT_FALSE(client.folder.Has("Tolvane"));
    }
}

TEST(MainCli, StartsWhileSoundServerHangs) {
    const int server = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const TestFolder folder;
    // The copy adds no terminating zero; the zeroed address and the byte left free provide it.
    sockaddr_un address = {AF_UNIX, {}};
    (folder.native + "/pulse").copy(address.sun_path, sizeof address.sun_path - 1);
    ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // Nothing accepts connections here. The system still completes them up to this backlog, so a
    // client that connected would wait for an answer.
    listen(server, 4);
    setenv("PULSE_SERVER", (std::string("unix:") + address.sun_path).c_str(), 1);
    ClientProcess client({"-exit"}, {ClientProcess::Nothing});
    EXPECT_EQ(client.Wait(), 0);
    unsetenv("PULSE_SERVER");
    // A waiting connection makes a listening socket readable, so a result of 0 shows that the
    // client didn't try to connect.
    pollfd connection = {server, POLLIN, 0};
    EXPECT_EQ(poll(&connection, 1, 0), 0) << "connecting to the sound server would delay the start by half a minute";
    close(server);
}

TEST(MainCli, ExitsCleanlyOnSignalEvenDuringStartup) {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        ClientProcess client({"-noui", "-nosound"});
        for (u32 ms = 0; ms < 5000 && !client.HasThread("W9xWorker"); ++ms)
            HostSleep(1);
        // Lets this signal arrive at a later point of the startup than the others.
        if (signal == SIGTERM)
            HostSleep(50);
        client.Signal(signal);
        if (signal != SIGINT) {                     // closing a terminal sends the signal twice
            HostSleep(10);
            client.Signal(signal);
        }
        EXPECT_EQ(client.Wait(), 0) << client.folder.Read("output");
        EXPECT_EQ(client.folder.Read("output"), "");
    }
}

TEST(MainCli, RunningGameIsNotUninstalled) {
    ClientProcess client({"-noui", "-nosound"});
    EXPECT_TRUE(client.WaitForServerLog("file <"));
    // The command must succeed in both cases; only the remaining files tell whether the game was
    // uninstalled.
    const auto isInstalledAfterUninstalling = [&] {
        EXPECT_EQ(std::system(("'" + client.folder.native + "/Tv' -uninstall").c_str()), 0);
        return client.folder.Has("Tv") && client.folder.Has("Tv.dat");
    };
    EXPECT_TRUE(isInstalledAfterUninstalling());
    client.Signal(SIGTERM);
    EXPECT_EQ(client.Wait(), 0);
    EXPECT_FALSE(isInstalledAfterUninstalling());
}

TEST(MainCli, SignalClosesDialogDuringStartup) {
    unsetenv("HOST_BATCH");
    const struct { const char *option, *awaitedThread; } cases[] = {
        {"-diag", "W9xWorker"}, {"-uninstall", "Watchdog"},
    };
    for (const auto& c : cases) {
        ClientProcess client({c.option}, {ClientProcess::Alone});
        for (u32 ms = 0; ms < 5000 && !client.HasThread(c.awaitedThread); ++ms)
            HostSleep(1);
        client.Signal(SIGINT);
        EXPECT_EQ(client.Wait(), 0) << c.option;
        EXPECT_TRUE(client.folder.Has("Tv.dat")) << "nobody has chosen to uninstall the game";
    }
    setenv("HOST_BATCH", "1", 1);
}

TEST(MainCli, LongCommandLineOptionsAreTruncated) {
    PrLoad();
    ParamParse(u"-email ann@b.c -password s3cret -character \"Somebody With A Very Long Name\"");
    MainCliStartRecord record;
    MainCliFillStartRecord(record);
    EXPECT_EQ(std::u16string(record.email), u"ann@b.c");
    EXPECT_EQ(std::u16string(record.password), u"s3cret");
    // The field keeps the first 19 characters and still ends with a zero, which the comparison
    // needs.
    EXPECT_EQ(std::u16string(record.character), u"Somebody With A Ver");
    // The parsed options are shared by the whole process, so they are cleared for later tests.
    ParamParse(u"");
}

#include "Tests/ClientProcess.h"

#include <gtest/gtest.h>

static const std::string NOT_CONNECTED = "Unable To Connect";

TEST(DnPatcher, SaysThatNoServerCanBeReached) {
    ClientProcess client({"-noui", "-nosound"}, {ClientProcess::Alone});
    EXPECT_EQ(client.Wait(60'000), 0);
    EXPECT_TRUE(client.folder.Read("output").starts_with(NOT_CONNECTED)) << client.folder.Read("output");
}

// The new program is a script that leaves its options behind.
TEST(DnPatcher, ANewProgramRunsWhenItIsSignedForItsBuild) {
    constexpr u32 build = 379'663, otherBuild = 379'664;
    struct { u32 signedFor; std::string settings; bool isGood; } cases[] = {
        {build, "", true},
        {otherBuild, "", false},
        {build, "Tried build=379663\n", false},             // it was installed, and still this one runs
    };
    const std::string script = "#!/bin/sh\necho \"$*\" >\"${0%/*}/started\"\n";
    for (const auto& c : cases) {
        std::vector<u8> image(script.begin(), script.end());
        PracticeSign(image, &c.signedFor);
        const Server server({.files = {{0x1006, build, image}}, .build = build});
        ClientProcess client({"-noui", "-nosound", "-fps", "30"}, {ClientProcess::WithServers, &server, c.settings});
        EXPECT_EQ(client.Wait(), 0);
        const std::string output = client.folder.Read("output");
        EXPECT_EQ(output.find(NOT_CONNECTED) == std::string::npos, c.isGood) << output;
        EXPECT_EQ(client.folder.Read("Tv") == script, c.isGood) << output;
        for (u32 ms = 0; c.isGood && ms < 5'000 && client.folder.Read("started").empty(); ++ms)
            HostSleep(1);
        EXPECT_EQ(client.folder.Read("started"), c.isGood ? "-noui -nosound -fps 30\n" : "");
    }
}

#include "Base/Archive/FcRequest.h"
#include "Base/rtl/File.h"
#include "Engine/Map/PrApi.h"
#include "Engine/Model/MdlCollide.h"
#include "Host/HostThread.h"
#include "Practice/ContentArchive.h"
#include "Practice/ServerWorld.h"
#include "Practice/WorldModels.h"
#include "Tests/Ui/Player.h"

#include <filesystem>
#include <set>
#include <sstream>

// Returns the versions of all files that were sent. The log has lines such as
//     file >   5 file  33554433, 4114, 812, 1739512
static std::vector<std::string> GetSentVersions(const std::string& log) {
    constexpr std::string_view prefix = "file >   5 file ";
    std::vector<std::string> versions;
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream numbers(line.starts_with(prefix) ? line.substr(prefix.size()) : "");
        if (std::string version; numbers >> version)
            versions.push_back(version);
    }
    return versions;
}

// A new player has no content. The login's files are downloaded first, and all others while the player is in the world.
TEST(FreshStart, WorldIsDownloadedWhilePlaying) {
    std::u16string archive =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat").u16string();
    std::ranges::replace(archive, u'/', u'\\');
    const std::vector<ServerFile> files = ContentReadFiles(archive.c_str());
    Player player(
        0, {.files = files, .listVersion = ServerFileVersion(ServerFileList(files)), .kilobytesPerSecond = 3'000},
        {1024, 768}, true);
    const size_t countBeforeLogin = GetSentVersions(player.net.Log()).size();
    EXPECT_GT(countBeforeLogin, 50u);
    EXPECT_LT(countBeforeLogin, 200u);
    player.EnterWorld();
    player.SaveScreenshot("FreshStart-Early");
    // Other maps stay compressed, as received, until the player travels there.
    const auto isComplete = [&] {
        HostSleep(20);                              // files are decompressed in real time
        constexpr u8 content = 0, received = 255;   // streams of a file
        return std::ranges::all_of(files, [](const ServerFile& file) {
            return FileArchiveHasStream(nullptr, file.fileId, content) ||
                   FileArchiveHasStream(nullptr, file.versionId, received);
        });
    };
    EXPECT_TRUE(player.WaitUntil(isComplete));
    player.SaveScreenshot("FreshStart-Complete");
    player.net.Do([] {
        ModelCollisionData bridge, tree;
        PropsReadFileOutlines(FileIdToName(BRIDGE), bridge);
        PropsReadFileOutlines(FileIdToName(FIR), tree);
        EXPECT_FALSE(bridge.points.empty()) << "characters can't walk on the bridge";
        EXPECT_TRUE(std::ranges::count(tree.bounds, 1u, &ModelBounds::index)) << "the trunk doesn't block characters";
    });
    const std::vector<std::string> versions = GetSentVersions(player.net.Log());
    EXPECT_EQ(versions.size(), files.size() + 1) << "expected every file and their list";
    EXPECT_EQ(std::set(versions.begin(), versions.end()).size(), versions.size()) << "some files were sent twice";
}

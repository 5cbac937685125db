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

// Every version that was sent, in lines such as "file >   5 file  33554433, 4114, 812, 1739512".
static std::vector<std::string> ListSent(const std::string& log) {
    constexpr std::string_view start = "file >   5 file ";
    std::vector<std::string> versions;
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream numbers(line.starts_with(start) ? line.substr(start.size()) : "");
        if (std::string version; numbers >> version)
            versions.push_back(version);
    }
    return versions;
}

// A new player has no content. What the login needs comes first, and the world fills while he is in it.
TEST(FreshStart, LeadsIntoAWorldThatBecomesComplete) {
    std::u16string content =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat").u16string();
    std::ranges::replace(content, u'/', u'\\');
    const std::vector<ServerFile> files = ContentReadFiles(content.c_str());
    Player player(
        0, {.files = files, .listVersion = ServerFileVersion(ServerFileList(files)), .kilobytesPerSecond = 3'000},
        {1024, 768}, true);
    const size_t beforeLogin = ListSent(player.net.Log()).size();
    EXPECT_GT(beforeLogin, 50u);
    EXPECT_LT(beforeLogin, 200u);
    player.EnterWorld();
    player.SaveScreenshot("FreshStart-Early");
    // Other maps lie there as they came until somebody travels.
    const auto isComplete = [&] {
        HostSleep(20);                              // files are unpacked in real time
        constexpr u8 content = 0, asItCame = 255;
        return std::ranges::all_of(files, [](const ServerFile& file) {
            return FileArchiveHasStream(nullptr, file.fileId, content) ||
                FileArchiveHasStream(nullptr, file.versionId, asItCame);
        });
    };
    EXPECT_TRUE(player.WaitUntil(isComplete));
    player.SaveScreenshot("FreshStart-Complete");
    player.net.Do([] {
        ModelCollisionData bridge, tree;
        PropsReadFileOutlines(FileIdToName(BRIDGE), bridge);
        PropsReadFileOutlines(FileIdToName(FIR), tree);
        EXPECT_FALSE(bridge.points.empty()) << "nobody can walk on it";
        EXPECT_TRUE(std::ranges::count(tree.bounds, 1u, &ModelBounds::index)) << "its trunk stops nobody";
    });
    const std::vector<std::string> versions = ListSent(player.net.Log());
    EXPECT_EQ(versions.size(), files.size() + 1) << "with the list of them";
    EXPECT_EQ(std::set(versions.begin(), versions.end()).size(), versions.size()) << "some came twice";
}

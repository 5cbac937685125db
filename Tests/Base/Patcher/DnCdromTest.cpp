#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/OsWindow.h"
#include "Host/HostThread.h"
#include "Practice/ContentArchive.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// Lays a disc into the drive: its description, and an archive with one file.
void Insert(const TestFolder& folder, const std::string& disc, const char16_t* archive, u32 fileId) {
    folder.Write("drive/CDROM.ini", "[CDROM]\nDisc=" + disc + "\nBytes=100,200\nChapter=3\n");
    EXPECT_TRUE(ContentWriteArchive(folder.Path(archive).c_str(), {{{fileId, fileId + 10'000}, {u8(fileId)}}}, nullptr));
}

// Whoever sits there: for each question a disc, or the window is closed.
void Answer(const std::vector<std::function<void()>>& discs) {
    constexpr u32 enter = 13;
    for (const auto& insert : discs) {
        HostSleep(300);
        if (insert)
            insert();
        HostWindow* window = OsWindowGetCurrent();
        if (!insert)
            return HostMessagePost({.window = window, .kind = HostMsgClose});
        HostMessagePost({.window = window, .kind = HostMsgKeyDown, .value = enter});
        HostMessagePost({.window = window, .kind = HostMsgKeyUp, .value = enter});
    }
}

}  // namespace

TEST(DnCdrom, AsksForEachDiscOfTheSet) {
    const char* batch = std::getenv("HOST_BATCH");
    unsetenv("HOST_BATCH");
    for (const bool isWhole : {true, false}) {
        const TestFolder folder;
        folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nPath=\"" + folder.native + "/Tv\"\nCD=\"" +
                                             folder.native + "/drive/setup\"\n");
        folder.Write("drive/setup/readme", "");
        ASSERT_TRUE(DnArchiveOpen(folder.Path(u"Tv.dat").c_str()));
        Insert(folder, "1,2", u"drive\\setup\\Tv.dat", 20'001);
        const auto wrong = [&] { Insert(folder, "3,3", u"drive\\setup\\Tv3.dat", 20'003); };
        const auto second = [&] { Insert(folder, "2,2", u"drive\\setup\\Tv2.dat", 20'002); };
        std::thread player([&] { Answer(isWhole ? std::vector<std::function<void()>>{wrong, second}
                                                : std::vector<std::function<void()>>{wrong, nullptr}); });
        EXPECT_EQ(DnCdromInstall(), isWhole);
        player.join();
        EXPECT_TRUE(FileArchiveHasStream(nullptr, 20'001, 0));
        EXPECT_EQ(FileArchiveHasStream(nullptr, 20'002, 0), isWhole);
        EXPECT_FALSE(FileArchiveHasStream(nullptr, 20'003, 0));
        EXPECT_EQ(folder.Read("Tolvane/settings").find("Chapter 3") != std::string::npos, isWhole);
        DnShutdown();
    }
    if (batch)
        setenv("HOST_BATCH", "1", 1);
}

#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/OsWindow.h"
#include "Practice/ContentArchive.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

namespace {

// Lays a disc into the drive: its description, and an archive with one file.
void Insert(const TestFolder& folder, const std::string& disc, const char16_t* archive, u32 fileId) {
    folder.Write("drive/CDROM.ini", "[CDROM]\nDisc=" + disc + "\nBytes=100,200\nChapter=3\n");
    EXPECT_TRUE(
        ContentWriteArchive(folder.Path(archive).c_str(), {{{fileId, fileId + 10'000}, {u8(fileId)}}}, nullptr));
}

// Whoever sits there: for each question a disc, or the window is closed. They have a window of their own, whose timer
// lets them look up while the dialog waits.
class Person {
public:
    explicit Person(std::vector<std::function<void()>> discs) : m_discs(std::move(discs)) {
        m_window = HostWindowCreate({"Person", u"", {0, 0, 64, 64}, 0, OnMessage, this});
        HostWindowSetTimer(m_window, 50);           // seldom enough that the dialog draws itself between
    }
    ~Person() { HostWindowDestroy(m_window); }

    size_t answers = 0;

private:
    static bool OnMessage(const HostMessage& message, void* user) {
        auto* self = static_cast<Person*>(user);
        if (message.kind == HostMsgTimer && !self->m_isAnswering && self->answers < self->m_discs.size() && IsAsking())
            self->Answer();
        if (message.kind == HostMsgKeyUp)
            self->m_isAnswering = false;                        // the dialog has read what was posted before this
        return false;
    }

    // Its button is there.
    static bool IsAsking() {
        constexpr u32 x = 360, y = 320, face = 0xFFD4D0C8;
        const HostTestImage picture = HostTestPixels(OsWindowGetCurrent());
        return picture.width > x && picture.height > y && picture.pixels[y * picture.width + x] == face;
    }

    void Answer() {
        constexpr u32 enter = 13;
        HostWindow* dialog = OsWindowGetCurrent();
        const auto& insert = m_discs[answers++];
        if (!insert)
            return HostMessagePost({.window = dialog, .kind = HostMsgClose});
        insert();
        m_isAnswering = true;
        HostMessagePost({.window = dialog, .kind = HostMsgKeyDown, .value = enter});
        HostMessagePost({.window = dialog, .kind = HostMsgKeyUp, .value = enter});
        HostMessagePost({.window = m_window, .kind = HostMsgKeyUp});
    }

    const std::vector<std::function<void()>> m_discs;
    HostWindow* m_window;
    bool m_isAnswering = false;
};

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
        Person person({wrong, isWhole ? second : std::function<void()>()});
        EXPECT_EQ(DnCdromInstall(), isWhole);
        EXPECT_EQ(person.answers, 2u);
        EXPECT_TRUE(FileArchiveHasStream(nullptr, 20'001, 0));
        EXPECT_EQ(FileArchiveHasStream(nullptr, 20'002, 0), isWhole);
        EXPECT_FALSE(FileArchiveHasStream(nullptr, 20'003, 0));
        EXPECT_EQ(folder.Read("Tolvane/settings").find("Chapter 3") != std::string::npos, isWhole);
        DnShutdown();
    }
    if (batch)
        setenv("HOST_BATCH", "1", 1);
}

/*
 * Checks an installation from several discs, with a folder as the drive and a window timer as the
 * player. InsertDisc rewrites the disc description and writes an archive; TestPlayer watches the
 * screen until the dialog shows its button, then runs the next answer. The test starts
 * DnCdromInstall with the first disc in place, answers with two unsuitable discs, then with the
 * right one or by closing the window. Afterwards it compares the archive and the settings with
 * that outcome.
 */
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/OsWindow.h"
#include "Base/rtl/Str.h"
#include "Practice/ContentArchive.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

namespace {

// Puts a disc into the drive: its description and an archive with one file.
void InsertDisc(const TestFolder& folder, const std::string& discNumbers, const char16_t* archive, u32 fileId,
                u32 chapter = 3) {
    folder.Write("drive/CDROM.ini",
                 StrFormat("[CDROM]\nDisc=%s\nBytes=100,200\nChapter=%u\n", discNumbers, chapter));
    // The second number is the file ID plus 10,000 and the content is the low byte of the ID, so
    // file 20001 gets 30001 and the single byte 33.
    EXPECT_TRUE(
        ContentWriteArchive(folder.Path(archive).c_str(), {{{fileId, fileId + 10'000}, {u8(fileId)}}}, nullptr));
}

// Answers the dialog's questions, each by inserting a disc, or by closing the window if there is no function. It has a
// window of its own, whose timer runs while the dialog waits.
class TestPlayer {
public:
    explicit TestPlayer(std::vector<std::function<void()>> answers) : m_answers(std::move(answers)) {
        // The window keeps a pointer to this object, so the object must stay where it is until the
        // destructor has destroyed the window.
        m_window = HostWindowCreate({"Player", u"", {0, 0, 64, 64}, 0, OnMessage, this});
        HostWindowSetTimer(m_window, 50);           // long enough for the dialog to draw itself in between
    }
    ~TestPlayer() { HostWindowDestroy(m_window); }

    // Counts an answer when it begins, and closing the window counts too.
    size_t answerCount = 0;

private:
    static bool OnMessage(const HostMessage& message, void* user) {
        auto* self = static_cast<TestPlayer*>(user);
        const bool hasAnswer = self->answerCount < self->m_answers.size();
        // Without m_isAnswering, the next timer message could use up another answer while the
        // dialog still shows the button for the previous question.
        if (message.kind == HostMsgTimer && !self->m_isAnswering && hasAnswer && IsAsking())
            self->Answer();
        if (message.kind == HostMsgKeyUp)
            self->m_isAnswering = false;                        // the dialog has handled all keys that came before it
        return false;
    }

    // Returns true if the dialog shows its button.
    static bool IsAsking() {
        // The size is compared first, since the current window may be smaller than the dialog and
        // the pixel would then lie outside the image.
        constexpr u32 x = 360, y = 320, face = 0xFFD4D0C8;
        const HostTestImage screenshot = HostTestPixels(OsWindowGetCurrent());
        return screenshot.width > x && screenshot.height > y && screenshot.pixels[y * screenshot.width + x] == face;
    }

    void Answer() {
        constexpr u32 enter = 13;
        HostWindow* dialog = OsWindowGetCurrent();
        const auto& insertDisc = m_answers[answerCount++];
        if (!insertDisc)
            return HostMessagePost({.window = dialog, .kind = HostMsgClose});
        // The disc has to be in the drive before Enter is posted, because the key makes the dialog
        // look at the drive again.
        insertDisc();
        m_isAnswering = true;
        HostMessagePost({.window = dialog, .kind = HostMsgKeyDown, .value = enter});
        HostMessagePost({.window = dialog, .kind = HostMsgKeyUp, .value = enter});
        HostMessagePost({.window = m_window, .kind = HostMsgKeyUp});
    }

    const std::vector<std::function<void()>> m_answers;
    HostWindow* m_window;
    bool m_isAnswering = false;
};

}  // namespace

TEST(DnCdrom, AsksForEachDisc) {
    const char* batch = std::getenv("HOST_BATCH");
    // With this variable set, dialogs would be decided without a display and the player would
    // never be asked. The old pointer only serves later to tell whether the variable was set.
    unsetenv("HOST_BATCH");
    for (const bool hasSecondDisc : {true, false}) {
        const TestFolder folder;
        folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nPath=\"" + folder.native + "/Tv\"\nCD=\"" +
                                             folder.native + "/drive/setup\"\n");
        folder.Write("drive/setup/readme", "");
        ASSERT_TRUE(DnArchiveOpen(folder.Path(u"Tv.dat").c_str()));
        InsertDisc(folder, "1,2", u"drive\\setup\\Tv.dat", 20'001);
        const auto insertWrongDisc = [&] { InsertDisc(folder, "3,3", u"drive\\setup\\Tv3.dat", 20'003); };
        // Disc numbers and archive name equal those of the right second disc, so only the chapter
        // tells them apart. File 20003 is also on the wrong disc, so one check at the end covers
        // both.
        const auto insertOtherGame = [&] { InsertDisc(folder, "2,2", u"drive\\setup\\Tv2.dat", 20'003, 1); };
        const auto insertSecondDisc = [&] { InsertDisc(folder, "2,2", u"drive\\setup\\Tv2.dat", 20'002); };
        TestPlayer player(
            {insertWrongDisc, insertOtherGame, hasSecondDisc ? insertSecondDisc : std::function<void()>()});
        EXPECT_EQ(DnCdromInstall(), hasSecondDisc);
        EXPECT_EQ(player.answerCount, 3u);
        EXPECT_TRUE(FileArchiveHasStream(nullptr, 20'001, 0));
        EXPECT_EQ(FileArchiveHasStream(nullptr, 20'002, 0), hasSecondDisc);
        EXPECT_FALSE(FileArchiveHasStream(nullptr, 20'003, 0));
        // The chapter is only recorded once the last disc has been installed, while the first
        // disc's file stays in the archive even after the player gives up.
        EXPECT_EQ(folder.Read("Tolvane/settings").find("Chapter 3") != std::string::npos, hasSecondDisc);
        DnShutdown();
    }
    if (batch)
        setenv("HOST_BATCH", "1", 1);
}

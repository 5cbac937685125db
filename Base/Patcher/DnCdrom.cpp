#include "Base/Patcher/DnDialog.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Profile.h"
#include "Base/rtl/Str.h"
#include "Host/HostDialog.h"

#include <algorithm>
#include <optional>

// The content may be installed from one or more discs, whose archives are Tv.dat, Tv2.dat and so on. Each disc has its
// number in CDROM.ini, next to the archive's folder.

namespace {

enum : u32 { TEXT_OK = 13, TEXT_INSTALLING = 24, TEXT_INSERT_DISC = 25, TEXT_VIRUS_SCANNER = 26, TEXT_TITLE = 27 };

struct Disc {
    u32 number, count;
    u32 bytes, totalBytes;                  // to copy from this disc and from all discs
    u32 chapter;                            // which campaign the set of discs installs
};

// Reads which disc is in the drive. Returns nothing if there is none. The file looks like this:
//
//     [CDROM]
//     Disc=1,2                 this disc, and how many there are
//     Bytes=600,1100           to copy from this disc, and from all
//     Chapter=3
std::optional<Disc> ReadDisc(const char16_t* folder) {
    char16_t path[OsPathMax];
    PathJoin(path, folder, u"..\\CDROM.ini", OsPathMax);
    const HandlePtr<HProfile> profile(ProfileCreate());
    if (!OsPathGetFull(path, path, OsPathMax) || !OsPathIsFile(path) || !ProfileAddFile(profile.get(), path))
        return {};
    const auto getInt = [&](const char16_t* key, u32 index, u32 defaultValue) {
        return ProfileGetInt(profile.get(), u"CDROM", key, defaultValue, index);
    };
    return Disc{.number = getInt(u"Disc", 0, 1),
                .count = getInt(u"Disc", 1, 1),
                .bytes = getInt(u"Bytes", 0, 1),
                .totalBytes = getInt(u"Bytes", 1, 1),
                .chapter = getInt(u"Chapter", 0, 0)};
}

HArchive OpenDisc(const char16_t* folder, u32 number) {
    const std::u16string name = ProductGetShortName() + (number > 1 ? StrFormatW(u"%u", number) : u"") + u".dat";
    char16_t path[OsPathMax];
    PathJoin(path, folder, name.c_str(), OsPathMax);
    return OsPathIsFile(path) ? FileOpenArchive(path, ExeFileLoad | ExeFileShared) : nullptr;
}

class InstallDialog final : public DnDialog {
public:
    InstallDialog() : DnDialog(DnGetText(TEXT_TITLE).c_str()) { ShowProgress(); }

    // Asks the player to insert a disc. Returns false if the player closes the window instead.
    bool AskForDisc(u32 disc) {
        ClearControls();
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Text, {28, 250, 484, 300}, DN_WHITE,
                            StrFormatW(DnGetText(TEXT_INSERT_DISC).c_str(), disc), DN_TEXT_22 | DN_TEXT_WRAP});
        controls.push_back({DnControl::Button, {350, 308, 484, 332}, DN_FACE, DnGetText(TEXT_OK), 0, OK});
        AddControls(std::move(controls));
        m_hasAnswered = false;
        while (!m_hasAnswered && IsOpen() && OsWindowPumpMessage(false))
            ExeSleep(10);
        ShowProgress();
        return m_hasAnswered;
    }

    // Returns false if the player has closed the window.
    bool UpdateProgress(u32 percent) {
        constexpr u32 pauseMs = 500;
        if (ExeTimeGetMs() - m_shownMs >= pauseMs) {
            m_shownMs = ExeTimeGetMs();
            SetValue(BAR, percent);
        }
        while (IsOpen() && HostMessagePeek())
            OsWindowPumpMessage(false);
        if (IsOpen())
            Idle();
        return IsOpen();
    }

    void Activate(u32 id) override { m_hasAnswered = id == OK; }

private:
    enum : u32 { OK = 1, BAR = 2 };

    void ShowProgress() {
        ClearControls();
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Text, {28, 234, 484, 254}, DN_WHITE, DnGetText(TEXT_INSTALLING), DN_TEXT_BOLD});
        controls.push_back({DnControl::PercentBar, {28, 254, 484, 278}, DN_BRONZE, u"", 0, BAR, DN_WHITE});
        controls.push_back({DnControl::Text, {56, 310, 484, 350}, DN_WHITE, DnGetText(TEXT_VIRUS_SCANNER),
                            DN_TEXT_WRAP | DN_TEXT_BOLD});
        AddControls(std::move(controls));
    }

    bool m_hasAnswered = false;
    u32 m_shownMs = 0;
};

struct CopyProgress {
    InstallDialog& dialog;
    u64 earlierBytes, discBytes, totalBytes;        // copied from earlier discs, to copy from this one and from all
};

// Called while a disc is copied. Returns false to cancel.
bool OnProgress(void* user, u64 done, u64 total) {
    const CopyProgress& progress = *static_cast<const CopyProgress*>(user);
    const u64 copiedFromDisc = total ? u64(f64(done) / f64(total) * f64(progress.discBytes)) : progress.discBytes;
    const u64 copiedBytes = progress.earlierBytes + copiedFromDisc;
    const u64 percent = progress.totalBytes ? copiedBytes * 100 / progress.totalBytes : 0;
    return progress.dialog.UpdateProgress(u32(std::min<u64>(percent, 100)));
}

// Asks the player for a disc until it is in the drive. With `firstDisc`, it has to belong to the same set. Returns null
// if the player closes the window.
HandlePtr<HArchive> WaitForDisc(InstallDialog& dialog, const char16_t* folder, u32 number,
                                const std::optional<Disc>& firstDisc, Disc& disc) {
    for (;;) {
        const std::optional<Disc> inserted = ReadDisc(folder);
        if (inserted && inserted->number == number && (!firstDisc || inserted->chapter == firstDisc->chapter)) {
            disc = *inserted;
            if (HandlePtr<HArchive> archive{OpenDisc(folder, number)})
                return archive;
        }
        if (!dialog.AskForDisc(number))
            return {};
    }
}

// Copies all streams of a disc. Returns false if the player cancels the copy.
bool CopyDisc(HArchive disc, CopyProgress& progress) {
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(FileGetBacking(disc), streams);
    bool isCancelled;
    ExeFileCopyStreams(FileGetBacking(disc), FileGetBacking(DnGetArchive()), streams, OnProgress, &progress,
                       &isCancelled);
    return !isCancelled;
}

}  // namespace

bool DnCdromInstall() {
    char16_t folder[OsPathMax];
    InGetCdValue(folder, OsPathMax);
    if (!*folder)
        return true;                                    // not installed from discs, so there is nothing to copy
    if (!HostDialogMayShow()) {
        LogPrintf(LOG_ERROR, "The installation discs can't be changed without a display");
        return false;
    }
    InstallDialog dialog;
    std::optional<Disc> firstDisc;                      // says how many there are
    u64 copiedBytes = 0;
    for (u32 number = 1; !firstDisc || number <= firstDisc->count; ++number) {
        Disc disc;
        const HandlePtr<HArchive> archive = WaitForDisc(dialog, folder, number, firstDisc, disc);
        if (!archive)
            return false;
        if (!firstDisc)
            firstDisc = disc;
        CopyProgress progress = {.dialog = dialog,
                                 .earlierBytes = std::min<u64>(copiedBytes, firstDisc->totalBytes),
                                 .discBytes = disc.bytes,
                                 .totalBytes = firstDisc->totalBytes};
        if (!CopyDisc(archive.get(), progress))
            return false;
        copiedBytes += disc.bytes;
    }
    InSetChapter(firstDisc->chapter);
    return true;
}

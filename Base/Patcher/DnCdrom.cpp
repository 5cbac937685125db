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

// The content comes on one or more discs, whose archives are Tv.dat, Tv2.dat and so on. A text file beside the folder
// that they lie in tells which disc it is.

namespace {

enum : u32 { TEXT_OK = 13, TEXT_INSTALLING = 24, TEXT_INSERT_DISC = 25, TEXT_VIRUS_SCANNER = 26, TEXT_TITLE = 27 };

struct Disc {
    u32 number, count;
    u32 bytes, totalBytes;                  // to copy from this one and from all
    u32 chapter;                            // of the set
};

std::optional<Disc> ReadDisc(const char16_t* folder) {
    char16_t path[OsPathMax];
    PathJoin(path, folder, u"..\\CDROM.ini", OsPathMax);
    const HandlePtr<HProfile> profile(ProfileCreate());
    if (!OsPathGetFull(path, path, OsPathMax) || !OsPathIsFile(path) || !ProfileAddFile(profile.get(), path))
        return {};
    const auto get = [&](const char16_t* key, u32 index, u32 usual) {
        return ProfileGetInt(profile.get(), u"CDROM", key, usual, index);
    };
    return Disc{get(u"Disc", 0, 1), get(u"Disc", 1, 1), get(u"Bytes", 0, 1), get(u"Bytes", 1, 1),
                get(u"Chapter", 0, 0)};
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

    // False when the player closes the window instead.
    bool AskFor(u32 disc) {
        ClearControls();
        std::vector<DnControl> list;
        DnAddBackground(list);
        list.push_back({DnControl::Text, {28, 250, 484, 300}, DN_WHITE, StrFormatW(DnGetText(TEXT_INSERT_DISC).c_str(), disc),
                        DN_TEXT_22 | DN_TEXT_WRAP});
        list.push_back({DnControl::Button, {350, 308, 484, 332}, DN_FACE, DnGetText(TEXT_OK), 0, OK});
        AddControls(std::move(list));
        m_isAnswered = false;
        while (!m_isAnswered && IsOpen() && OsWindowPumpMessage(false))
            ExeSleep(10);
        ShowProgress();
        return m_isAnswered;
    }

    bool Show(u32 percent) {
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

    void Activate(u32 id) override { m_isAnswered = id == OK; }

private:
    enum : u32 { OK = 1, BAR = 2 };

    void ShowProgress() {
        ClearControls();
        std::vector<DnControl> list;
        DnAddBackground(list);
        list.push_back({DnControl::Text, {28, 234, 484, 254}, DN_WHITE, DnGetText(TEXT_INSTALLING), DN_TEXT_BOLD});
        list.push_back({DnControl::PercentBar, {28, 254, 484, 278}, DN_BRONZE, u"", 0, BAR, DN_WHITE});
        list.push_back({DnControl::Text, {56, 310, 484, 350}, DN_WHITE, DnGetText(TEXT_VIRUS_SCANNER),
                        DN_TEXT_WRAP | DN_TEXT_BOLD});
        AddControls(std::move(list));
    }

    bool m_isAnswered = false;
    u32 m_shownMs = 0;
};

struct Copy {
    InstallDialog& dialog;
    u64 before, bytes, total;               // copied from earlier discs, on this one, on all
};

bool OnCopied(void* user, u64 done, u64 total) {
    const Copy& copy = *static_cast<const Copy*>(user);
    const u64 all = copy.before + (total ? u64(f64(done) / f64(total) * f64(copy.bytes)) : copy.bytes);
    return copy.dialog.Show(copy.total ? u32(std::min<u64>(all * 100 / copy.total, 100)) : 0);
}

}  // namespace

bool DnCdromInstall() {
    char16_t folder[OsPathMax];
    InGetCdValue(folder, OsPathMax);
    if (!*folder)
        return true;
    if (!HostDialogMayShow()) {
        LogPrintf(LOG_ERROR, "Without a display, nobody can be asked to change the installation discs");
        return false;
    }
    InstallDialog dialog;
    std::optional<Disc> first;
    u64 copied = 0;
    for (u32 number = 1; !first || number <= first->count; ++number) {
        std::optional<Disc> disc;
        HandlePtr<HArchive> archive;
        for (;;) {
            disc = ReadDisc(folder);
            if (disc && disc->number == number && (!first || disc->chapter == first->chapter))
                archive.reset(OpenDisc(folder, number));
            if (archive)
                break;
            if (!dialog.AskFor(number))
                return false;
        }
        if (!first)
            first = disc;
        TArray<ArchiveStreamInfo> streams;
        ExeFileListStreams(FileGetBacking(archive.get()), streams);
        Copy copy = {dialog, std::min<u64>(copied, first->totalBytes), disc->bytes, first->totalBytes};
        bool isCancelled;
        ExeFileCopyStreams(FileGetBacking(archive.get()), FileGetBacking(DnGetArchive()), streams, OnCopied, &copy,
                           &isCancelled);
        if (isCancelled)
            return false;
        copied += disc->bytes;
    }
    InSetChapter(first->chapter);
    return true;
}

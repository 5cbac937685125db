/*
 * Claims the single running instance, opens the program's archive and closes it again at the end,
 * deleting it if that was requested. DnStartup tries the archive only after the instance check has
 * passed. DnArchiveOpen keeps the handle and path in static variables, which the accessors and
 * DnShutdown use. While it opens the archive, progress callbacks create, update and remove the
 * repair window.
 */
#include "Base/Patcher/DnPatcher.h"

#include "Base/Archive/FcRequest.h"
#include "Base/Patcher/DnDialog.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/OsInstance.h"
#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"
#include "Host/HostDialog.h"

#include <memory>

namespace {

enum : u32 { TEXT_REPAIRING = 7, TEXT_NO_ARCHIVE = 10, TEXT_ALREADY_RUNNING = 11, TEXT_TITLE = 27 };

HArchive s_archive = nullptr;
std::u16string s_archivePath;
bool s_deletesArchive = false;

// Shown while the archive is checked and repaired, which can take minutes.
class RepairDialog final : public DnDialog {
public:
    // The last argument is canClose, so the window can't be closed while the repair runs.
    RepairDialog() : DnDialog(DnGetText(TEXT_TITLE).c_str(), WIDTH, HEIGHT, false) {
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Text, {80, 298, 504, 326}, DN_WHITE, DnGetText(TEXT_REPAIRING), DN_TEXT_22});
        controls.push_back({DnControl::FractionBar, {80, 330, 404, 334}, DN_WHITE, u"", 0, BAR});
        AddControls(std::move(controls));
    }
    void UpdateProgress(u32 done, u32 total) {
        constexpr u32 intervalMs = 50;
        // Limits redrawing to once per 50 ms, since progress may be reported far more often.
        if (ExeTimeGetMs() - m_shownMs < intervalMs)
            return;
        m_shownMs = ExeTimeGetMs();
        // Multiplies in 64 bits, because done * 4,096 overflows 32 bits from 1,048,576 on. For
        // example, 3 of 4 gives 3,072.
        SetValue(BAR, u32(u64(done) * DnProgress::FULL / total));
        while (HostMessagePeek() && OsWindowPumpMessage(false)) {}
        Idle();
    }

private:
    static constexpr u32 BAR = 1;
    u32 m_shownMs = 0;
};
std::unique_ptr<RepairDialog> s_repairDialog;

void OnRepairProgress(u32 done, u32 total) {
    // Also catches 0 of 0, so UpdateProgress never divides by a total of zero here.
    if (done == total) {
        s_repairDialog.reset();
    } else if (HostDialogMayShow()) {
        if (!s_repairDialog)
            s_repairDialog = std::make_unique<RepairDialog>();
        s_repairDialog->UpdateProgress(done, total);
    }
}

bool OpenArchive() {
    constexpr u32 attempts = 10, intervalMs = 500;  // an older copy of the program may still have the archive open
    const std::u16string path = DnFindArchive();
    for (u32 i = 0; i < attempts; ++i) {
        if (DnArchiveOpen(path.c_str()))
            return true;
        // Ten failed attempts take about 5 seconds before the error appears.
        ExeSleep(intervalMs);
    }
    DnErrorDialog(StrFormatW(DnGetText(TEXT_NO_ARCHIVE).c_str(), OsPathForDisplay(path.c_str()).c_str()).c_str());
    return false;
}

}  // namespace

bool DnCheckSingleInstance() {
    const OsInstance instance = OsSingleInstanceCheck(ProductGetName());
    if (instance == OsInstance::OtherWithoutWindow)
        DnErrorDialog(DnGetText(TEXT_ALREADY_RUNNING).c_str());
    return instance == OsInstance::Only;
}

bool DnStartup() {
    OsPatchOnStart();
    return DnCheckSingleInstance() && OpenArchive();
}

void DnShutdown() {
    DnSplashClose();
    // Clears the requests and makes DnIsEnabled return false before the file cache shuts down.
    DnEnable(false);
    FcShutdown();
    // Must come before the handle is cleared, since DnGetArchive asserts that it is set.
    if (s_archive)
        DnArchiveSetAutoFlush(true);                // DnTrackStart switches automatic flushes off
    HandleCloseSafe(std::exchange(s_archive, nullptr));
    if (s_deletesArchive) {
        // Gives up silently after about 2 seconds, and the file then stays.
        constexpr u32 attempts = 200, intervalMs = 10;      // the last writes may still be pending
        for (u32 i = 0; i < attempts && !OsDeleteFile(s_archivePath.c_str()); ++i)
            ExeSleep(intervalMs);
    }
    s_deletesArchive = false;
}

const std::u16string& DnGetArchivePath() { return s_archivePath; }
void DnArchiveRemoveAtEnd(bool on) { s_deletesArchive = on; }

std::u16string DnFindArchive() {
    char16_t path[OsPathMax];
    PathGetProgramDir(path, OsPathMax);
    PathJoin(path, path, ProductGetShortName(), OsPathMax);
    PathSetExt(path, path, u".dat", OsPathMax);
    return path;
}

bool DnArchiveOpen(const char16_t* path) {
    ASSERT(!s_archive);
    // Set even if opening fails, so the path can name an archive that isn't open.
    s_archivePath = path;
    const u32 verify = ParamGetFlag(ParamRepair) ? u32(ExeFileVerify) : 0;
    s_archive = FileOpenArchive(path, ExeFileLoad | ExeFileWrite | verify, nullptr, OnRepairProgress);
    // Removes the window if opening ended without a final report of done == total.
    s_repairDialog.reset();
    if (s_archive)
        FileSetDefaultArchive(s_archive);
    return s_archive != nullptr;
}

HArchive DnGetArchive() {
    ASSERT(s_archive);
    return s_archive;
}

void DnArchiveSetAutoFlush(bool on) { FileArchiveSetAutoFlush(DnGetArchive(), on); }

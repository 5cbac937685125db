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
bool s_removesArchive = false;

// The archive is being checked and repaired, which can take minutes.
class RepairDialog final : public DnDialog {
public:
    RepairDialog() : DnDialog(DnGetText(TEXT_TITLE).c_str(), WIDTH, HEIGHT, false) {
        std::vector<DnControl> list;
        DnAddBackground(list);
        list.push_back({DnControl::Text, {80, 298, 504, 326}, DN_WHITE, DnGetText(TEXT_REPAIRING), DN_TEXT_22});
        list.push_back({DnControl::FractionBar, {80, 330, 404, 334}, DN_WHITE, u"", 0, BAR});
        AddControls(std::move(list));
    }
    void Show(u32 done, u32 total) {
        constexpr u32 pauseMs = 50;
        if (ExeTimeGetMs() - m_shownMs < pauseMs)
            return;
        m_shownMs = ExeTimeGetMs();
        SetValue(BAR, u32(u64(done) * DnProgress::FULL / total));
        while (HostMessagePeek() && OsWindowPumpMessage(false)) {}
        Idle();
    }

private:
    static constexpr u32 BAR = 1;
    u32 m_shownMs = 0;
};
std::unique_ptr<RepairDialog> s_repair;

void OnProgress(u32 done, u32 total) {
    if (done == total) {
        s_repair.reset();
    } else if (HostDialogMayShow()) {
        if (!s_repair)
            s_repair = std::make_unique<RepairDialog>();
        s_repair->Show(done, total);
    }
}

bool OpenOwnArchive() {
    constexpr u32 tries = 10, pauseMs = 500;        // an older copy of the program may be about to end
    const std::u16string path = DnFindArchive();
    for (u32 i = 0; i < tries; ++i) {
        if (DnArchiveOpen(path.c_str()))
            return true;
        ExeSleep(pauseMs);
    }
    DnErrorDialog(StrFormatW(DnGetText(TEXT_NO_ARCHIVE).c_str(), OsPathForDisplay(path.c_str()).c_str()).c_str());
    return false;
}

}  // namespace

bool DnStartup() {
    OsPatchOnStart();
    const OsInstance instance = OsSingleInstanceCheck(ProductGetName());
    if (instance == OsInstance::OtherWithoutWindow)
        DnErrorDialog(DnGetText(TEXT_ALREADY_RUNNING).c_str());
    return instance == OsInstance::Only && OpenOwnArchive();
}

void DnShutdown() {
    DnSplashClose();
    DnEnable(false);
    FcShutdown();
    if (s_archive)
        DnArchiveSetAutoFlush(true);                // off while downloads are followed
    HandleCloseSafe(std::exchange(s_archive, nullptr));
    constexpr u32 tries = 200, pauseMs = 10;        // what is written last may still be under way
    for (u32 i = 0; s_removesArchive && i < tries && !OsDeleteFile(s_archivePath.c_str()); ++i)
        ExeSleep(pauseMs);
    s_removesArchive = false;
}

const std::u16string& DnGetArchivePath() { return s_archivePath; }
void DnArchiveRemoveAtEnd(bool on) { s_removesArchive = on; }

std::u16string DnFindArchive() {
    char16_t path[OsPathMax];
    PathGetProgramDir(path, OsPathMax);
    PathJoin(path, path, ProductGetShortName(), OsPathMax);
    PathSetExt(path, path, u".dat", OsPathMax);
    return path;
}

bool DnArchiveOpen(const char16_t* path) {
    ASSERT(!s_archive);
    s_archivePath = path;
    const u32 verify = ParamGetFlag(ParamRepair) ? u32(ExeFileVerify) : 0;
    s_archive = FileOpenArchive(path, ExeFileLoad | ExeFileWrite | verify, nullptr, OnProgress);
    s_repair.reset();
    if (s_archive)
        FileSetDefaultArchive(s_archive);
    return s_archive != nullptr;
}

HArchive DnGetArchive() {
    ASSERT(s_archive);
    return s_archive;
}

void DnArchiveSetAutoFlush(bool on) { FileArchiveSetAutoFlush(DnGetArchive(), on); }

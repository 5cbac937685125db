#include "Base/Platform/InFolder.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsSystemInfo.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"
#include "Host/HostDialog.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"
#include "Host/HostShell.h"

#include <deque>

namespace {

// All content, in millions of bytes.
constexpr u32 NEEDED_SPACE = 3'600;

// A program whose name begins like this installs the game; any other lies where it belongs. Browsers number a second
// one.
constexpr std::u16string_view SETUP_NAME = u"TvSetup";

enum Text : u32 { pathText = 1, foldersText = 2, titleText = 3, badNameText = 4, notMadeText = 5, okText = 6, cancelText = 7,
                  noSpaceText = 13 };
enum Control : u32 { okButton = 1, cancelButton = 2, pathLabel = 101, foldersLabel = 102, pathEdit = 103, folderTree = 104 };

std::u16string TextW(u32 index) {
    char16_t text[512];
    InStringGetW(index, u32(std::size(text)), text);
    return text;
}

class FolderDialog {
public:
    explicit FolderDialog(const char16_t* proposal) : m_proposal(OsPathForDisplay(proposal)) {}

    bool Run() {
        const std::u16string title = TextW(titleText), path = TextW(pathText), folders = TextW(foldersText),
                             ok = TextW(okText), cancel = TextW(cancelText);
        using Kind = HostControlKind;
        const HostControl controls[] = {
            {Kind::Text, pathLabel, 6, 6, 244, 8, path.c_str(), false},
            {Kind::Edit, pathEdit, 6, 17, 244, 14, m_proposal.c_str(), false},
            {Kind::Text, foldersLabel, 6, 36, 244, 8, folders.c_str(), false},
            {Kind::Tree, folderTree, 6, 47, 244, 127, u"", false},
            {Kind::DefaultButton, okButton, 257, 4, 50, 14, ok.c_str(), false},
            {Kind::Button, cancelButton, 257, 22, 50, 14, cancel.c_str(), false},
        };
        return HostDialogRun({title.c_str(), 313, 178, 8, false, controls, u32(std::size(controls)), OnEvent, this}) ==
               1;
    }
    const char16_t* Chosen() const { return m_chosen; }

private:
    static void OnEvent(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* user) {
        static_cast<FolderDialog*>(user)->Handle(dialog, event, a, b);
    }

    void Handle(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b) {
        switch (event) {
        case HostDialogEvent::Open:
            AddPlaces(dialog);
            break;
        case HostDialogEvent::TreeExpand:
            AddFolders(dialog, b);
            break;
        case HostDialogEvent::TreeSelect: {
            char16_t path[OsPathMax];
            PathJoin(path, FolderOf(dialog, b).c_str(), InGetProductTitle(), OsPathMax);
            HostDialogSetText(dialog, pathEdit, OsPathForDisplay(path).c_str());
            break;
        }
        case HostDialogEvent::Command:
            if (a == okButton) {
                HostDialogGetText(dialog, pathEdit, m_chosen, OsPathMax);
                if (InCheckInstallFolder(OsPathMax, m_chosen))
                    HostDialogEnd(dialog, 1);
            } else if (a == cancelButton) {
                HostDialogEnd(dialog, 0);
            }
            break;
        case HostDialogEvent::Close:
            HostDialogEnd(dialog, 0);
            break;
        default:
            break;
        }
    }

    static const std::u16string& FolderOf(HostDialog* dialog, u32 item) {
        return *static_cast<std::u16string*>(HostTreeUser(dialog, folderTree, item));
    }
    void Add(HostDialog* dialog, u32 parent, const char16_t* name, std::u16string folder) {
        HostTreeAdd(dialog, folderTree, parent, name, &m_folders.emplace_back(std::move(folder)), true);
    }
    void AddPlaces(HostDialog* dialog) {
        HostPlace places[32];
        const u32 count = HostShellPlaces(places, u32(std::size(places)));
        for (u32 i = 0; i < count; ++i)
            Add(dialog, 0, places[i].name, places[i].path);
    }
    void AddFolders(HostDialog* dialog, u32 item) {
        std::u16string parent = FolderOf(dialog, item);
        if (!parent.ends_with(u'\\'))
            parent += u'\\';
        std::vector<PathFindEntry> found;
        PathFindFiles(found, (parent + u"*").c_str(), PathFindFolder);
        for (const PathFindEntry& entry : found)
            Add(dialog, item, OsPathFindFileName(entry.path), entry.path);
    }

    const std::u16string m_proposal;
    char16_t m_chosen[OsPathMax] = u"";
    std::deque<std::u16string> m_folders;       // of the tree's items, which point here
};

} // namespace

void InGetDefaultInstallFolder(u32 n, char16_t* out) {
    ASSERT(out && n);
    char16_t program[OsPathMax], name[OsPathMax];
    const bool isInstalled = InGetInstallPath(program, OsPathMax);
    if (!isInstalled)
        OsGetExePath(program, OsPathMax);
    PathGetName(name, program, OsPathMax);
    if (isInstalled || !std::u16string_view(name).starts_with(SETUP_NAME)) {
        PathGetDir(out, program, n);
        return;
    }
    *out = 0;
    for (const HostFolder place : {HostFolder::Programs, HostFolder::Documents}) {
        char16_t folder[OsPathMax];
        if (!HostPathGetFolder(place, false, folder, OsPathMax))
            continue;
        PathJoin(out, folder, InGetProductTitle(), n);
        u32 created;
        const bool works = InPrepareInstallFolder(n, out, created) == 0;
        OsRemoveDirectoryPath(out, OsPathWithParents, created);
        if (works)
            return;
    }
}

bool InChooseInstallFolder(u32 n, char16_t* path) {
    ASSERT(path && n);
    FolderDialog dialog(path);
    if (!dialog.Run())
        return false;
    StrCopyW(path, dialog.Chosen(), n);
    return true;
}

bool InCheckInstallFolder(u32 n, char16_t* path) {
    ASSERT(path && n);
    u32 created;
    const u32 error = InPrepareInstallFolder(n, path, created);
    std::u16string message;
    if (error) {
        char16_t reason[256];
        HostErrorText(error, reason, u32(std::size(reason)));
        message =
            StrFormatW(u"%s %s (%u)", TextW(error == HostErrorPathNotFound ? badNameText : notMadeText), reason, error);
    } else if (const u32 space = u32(OsGetDiskFreeSpace(path) / 1'000'000); space < NEEDED_SPACE) {
        message = StrFormatW(TextW(noSpaceText).c_str(), NEEDED_SPACE, space);
    }
    OsRemoveDirectoryPath(path, OsPathWithParents, created);
    if (message.empty())
        return true;
    HostMessageBox(message.c_str(), TextW(badNameText).c_str(), true, false);
    return false;
}

u32 InPrepareInstallFolder(u32 n, char16_t* path, u32& created) {
    ASSERT(path && n);
    created = 0;
    if (!*path)
        return HostErrorPathNotFound;
    if (!OsPathGetFull(path, path, n))
        return HostErrorBadName;
    if (const u32 error = OsCreateDirectoryPath(path, OsPathWithParents | OsPathSystemErrors, &created))
        return error;
    char16_t probe[OsPathMax];
    PathJoin(probe, path, u"_temp$.dat", OsPathMax);
    HostFile* file = HostFileOpen(probe, HostFileWrite | HostFileCreate | HostFileTemporary);
    const u32 error = file ? 0 : HostErrorGet();
    HostFileClose(file);
    return error;
}

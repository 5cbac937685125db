/*
 * Finds, offers and tests the folder for the installation. A test is a real attempt:
 * InPrepareInstallFolder creates the folder and a probe file in it, and reports how many folders
 * it had to create. Its callers here pass that count on to remove these folders again, whether or
 * not the attempt succeeded. The dialog closes with a chosen folder only after
 * InCheckInstallFolder has accepted it. The tests rewrite the path in the caller's buffer as an
 * absolute one.
 */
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

// The disk space that all content needs, in millions of bytes.
constexpr u32 NEEDED_SPACE_MB = 3'600;

// If the name of this program's file begins with this text, the program installs the game into another folder.
// Otherwise it stays where it is. Only the start of the name is compared, because browsers add a number to the name
// when a file is downloaded again.
constexpr std::u16string_view SETUP_NAME_START = u"TvSetup";

enum Text : u32 {
    pathText = 1, foldersText = 2, titleText = 3, badNameText = 4, notCreatedText = 5, okText = 6, cancelText = 7,
    noSpaceText = 13,
};
enum Control : u32 {
    okButton = 1, cancelButton = 2, pathLabel = 101, foldersLabel = 102, pathEdit = 103, folderTree = 104,
};

std::u16string GetText(u32 index) {
    char16_t text[512];
    InStringGetW(index, u32(std::size(text)), text);
    return text;
}

constexpr s32 FOLDER_CHOSEN = 1;            // result of the dialog; after a cancellation, it is 0

// Shows an edit field with the path and a tree of folders to pick from. Run returns true only if
// OK was pressed with a usable folder, and ChosenFolder is meaningful only then. The tree's items
// are filled in when their parent is expanded.
class FolderDialog {
public:
    explicit FolderDialog(const char16_t* proposal) : m_proposal(OsPathForDisplay(proposal)) {}

    bool Run() {
        const std::u16string title = GetText(titleText), path = GetText(pathText), folders = GetText(foldersText),
                             ok = GetText(okText), cancel = GetText(cancelText);
        using Kind = HostControlKind;
        // These entries point into the local strings above and into m_proposal, so all of them
        // must stay alive until HostDialogRun returns.
        const HostControl controls[] = {        // left, top, width, height; text; hidden
            {Kind::Text, pathLabel, 6, 6, 244, 8, path.c_str(), false},
            {Kind::Edit, pathEdit, 6, 17, 244, 14, m_proposal.c_str(), false},
            {Kind::Text, foldersLabel, 6, 36, 244, 8, folders.c_str(), false},
            {Kind::Tree, folderTree, 6, 47, 244, 127, u"", false},
            {Kind::DefaultButton, okButton, 257, 4, 50, 14, ok.c_str(), false},
            {Kind::Button, cancelButton, 257, 22, 50, 14, cancel.c_str(), false},
        };
        const s32 result = HostDialogRun({.title = title.c_str(),
                                          .width = 313,
                                          .height = 178,
                                          .points = 8,
                                          .isOnTop = false,
                                          .controls = controls,
                                          .count = u32(std::size(controls)),
                                          .proc = OnEvent,
                                          .user = this});
        return result == FOLDER_CHOSEN;
    }
    const char16_t* ChosenFolder() const { return m_chosenFolder; }

private:
    static void OnEvent(HostDialog* dialog, HostDialogEvent event, u32 controlId, u32 treeItem, void* user) {
        static_cast<FolderDialog*>(user)->Handle(dialog, event, controlId, treeItem);
    }

    void Handle(HostDialog* dialog, HostDialogEvent event, u32 controlId, u32 treeItem) {
        switch (event) {
        case HostDialogEvent::Open:
            AddTopFolders(dialog);
            break;
        case HostDialogEvent::TreeExpand:
            AddSubfolders(dialog, treeItem);
            break;
        case HostDialogEvent::TreeSelect: {
            char16_t path[OsPathMax];
            PathJoin(path, GetFolder(dialog, treeItem).c_str(), InGetProductTitle(), OsPathMax);
            HostDialogSetText(dialog, pathEdit, OsPathForDisplay(path).c_str());
            break;
        }
        case HostDialogEvent::Command:
            if (controlId == okButton) {
                // The text is read from the edit field, not from the tree, because the player may
                // have typed a path. The check makes m_chosenFolder absolute. If it fails, it has
                // already shown a message, and the dialog stays open for another try.
                HostDialogGetText(dialog, pathEdit, m_chosenFolder, OsPathMax);
                if (InCheckInstallFolder(OsPathMax, m_chosenFolder))
                    HostDialogEnd(dialog, FOLDER_CHOSEN);
            } else if (controlId == cancelButton) {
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

    static const std::u16string& GetFolder(HostDialog* dialog, u32 item) {
        return *static_cast<std::u16string*>(HostTreeUser(dialog, folderTree, item));
    }
    void AddFolder(HostDialog* dialog, u32 parent, const char16_t* name, std::u16string folder) {
        HostTreeAdd(dialog, folderTree, parent, name, &m_folders.emplace_back(std::move(folder)), true);
    }
    void AddTopFolders(HostDialog* dialog) {
        HostPlace places[32];
        const u32 count = HostShellPlaces(places, u32(std::size(places)));
        for (u32 i = 0; i < count; ++i)
            AddFolder(dialog, 0, places[i].name, places[i].path);
    }
    void AddSubfolders(HostDialog* dialog, u32 item) {
        // This is a copy, because the stored path of the item must not get the backslash that is
        // added here. The path of a drive, such as C:\, already ends with one.
        std::u16string parent = GetFolder(dialog, item);
        if (!parent.ends_with(u'\\'))
            parent += u'\\';
        std::vector<PathFindEntry> found;
        PathFindFiles(found, (parent + u"*").c_str(), PathFindFolder);
        for (const PathFindEntry& entry : found)
            AddFolder(dialog, item, OsPathFindFileName(entry.path), entry.path);
    }

    const std::u16string m_proposal;
    char16_t m_chosenFolder[OsPathMax] = u"";
    // A deque doesn't move its elements when one is added at the end. In a vector, growing would
    // leave the tree's items with dangling pointers.
    std::deque<std::u16string> m_folders;       // paths of the tree's items, which point to them
};

// Returns true if the player can write to the folder. To find out, creates it with its missing parents, and removes
// them again.
bool CanCreateFolder(u32 capacity, char16_t* folder) {
    u32 createdFolderCount;
    const bool isWritable = InPrepareInstallFolder(capacity, folder, createdFolderCount) == 0;
    // Removes only as many levels as were created. If C:\Games exists and the folder is
    // C:\Games\A\B, the count is 2, so B and A go and Games stays.
    OsRemoveDirectoryPath(folder, OsPathWithParents, createdFolderCount);
    return isWritable;
}

} // namespace

void InGetDefaultInstallFolder(u32 n, char16_t* out) {
    ASSERT(out && n);
    char16_t program[OsPathMax], name[OsPathMax];
    // An existing install record takes priority over the location of the running program, so a
    // newly downloaded setup program proposes the folder of the installed game.
    const bool isInstalled = InGetInstallPath(program, OsPathMax);
    if (!isInstalled)
        OsGetExePath(program, OsPathMax);
    PathGetName(name, program, OsPathMax);
    // The comparison is case-sensitive. "TvSetup (1).exe" counts as a setup program, "tvsetup.exe"
    // doesn't.
    const bool isSetupProgram = std::u16string_view(name).starts_with(SETUP_NAME_START);
    if (isInstalled || !isSetupProgram) {
        PathGetDir(out, program, n);            // it is already in the game's folder
        return;
    }

    // Propose the first folder that the player can write to, or else the last one.
    *out = 0;
    // Each round overwrites `out`, which is why the last candidate remains if none is writable. If
    // the system returns neither parent folder, `out` stays empty.
    for (const HostFolder parent : {HostFolder::Programs, HostFolder::Documents}) {
        char16_t folder[OsPathMax];
        if (!HostPathGetFolder(parent, false, folder, OsPathMax))
            continue;
        PathJoin(out, folder, InGetProductTitle(), n);
        if (CanCreateFolder(n, out))
            return;
    }
}

// After a cancellation, `path` keeps its old content. The dialog works on its own copy until then.
bool InChooseInstallFolder(u32 n, char16_t* path) {
    ASSERT(path && n);
    FolderDialog dialog(path);
    if (!dialog.Run())
        return false;
    StrCopyW(path, dialog.ChosenFolder(), n);
    return true;
}

bool InCheckInstallFolder(u32 n, char16_t* path) {
    ASSERT(path && n);
    u32 createdFolderCount;
    const u32 error = InPrepareInstallFolder(n, path, createdFolderCount);
    std::u16string message;
    // Free space is only queried if the folder could be prepared, and before it is removed below,
    // so the path exists at that time.
    if (error) {
        char16_t reason[256];
        HostErrorText(error, reason, u32(std::size(reason)));
        const std::u16string problem = GetText(error == HostErrorPathNotFound ? badNameText : notCreatedText);
        message = StrFormatW(u"%s %s (%u)", problem, reason, error);
    } else if (const u32 space = u32(OsGetDiskFreeSpace(path) / 1'000'000); space < NEEDED_SPACE_MB) {
        // Space is compared in whole millions of bytes, rounded down: 3,599,999,999 free bytes
        // count as 3599 and are too few.
        message = StrFormatW(GetText(noSpaceText).c_str(), NEEDED_SPACE_MB, space);
    }
    OsRemoveDirectoryPath(path, OsPathWithParents, createdFolderCount);     // the installation creates them again
    if (message.empty())
        return true;
    HostMessageBox(message.c_str(), GetText(badNameText).c_str(), true, false);
    return false;
}

u32 InPrepareInstallFolder(u32 n, char16_t* path, u32& createdFolderCount) {
    ASSERT(path && n);
    // Set before the early returns, because callers use the count for the removal even after an
    // error.
    createdFolderCount = 0;
    if (!*path)
        return HostErrorPathNotFound;
    if (!OsPathGetFull(path, path, n))
        return HostErrorBadName;
    if (const u32 error = OsCreateDirectoryPath(path, OsPathWithParents | OsPathSystemErrors, &createdFolderCount))
        return error;
    // Check that files can be created there.
    char16_t probe[OsPathMax];
    // Creating a folder that already exists says nothing about write permission, so a file has to
    // be opened for writing too.
    PathJoin(probe, path, u"_temp$.dat", OsPathMax);
    HostFile* file = HostFileOpen(probe, HostFileWrite | HostFileCreate | HostFileTemporary);
    // The error is fetched before the file is closed, since later system calls may replace it.
    const u32 error = file ? 0 : HostErrorGet();
    HostFileClose(file);
    return error;
}

#include "Game/Client/AcctCliTemplate.h"

#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctTemplateStore.h"
#include "Host/HostFile.h"

#include <algorithm>
#include <set>

namespace {

using Template = AcctTemplateStore::Template;

constexpr std::u16string_view EXTENSION = u".txt";
constexpr size_t MAX_NAME_LENGTH = 259;

AcctTemplateStore& GetStore() { return AcctTemplateStore::Get(); }

template <typename Records>
auto& GetRecord(Records& records, u32 id) {
    const auto found = records.find(id);
    ASSERT(found != records.end());
    return found->second;
}

template <typename Records>
u32 FindByName(const Records& records, u32 kind, const std::u16string& name) {
    for (const auto& [id, record] : records) {
        if (record.kind == kind && StrCompareNIW(record.name.c_str(), name.c_str()) == 0)
            return id;
    }
    return 0;
}

// Returns the name of a file or folder without invalid characters, and without dots and spaces at its ends. The result
// may be empty.
std::u16string CleanPart(std::u16string_view part, size_t maxLength) {
    constexpr std::u16string_view invalid = u"*:/<>|\"?", dotAndSpace = u" .";
    std::u16string cleanPart(part);
    std::erase_if(cleanPart, [=](char16_t c) { return c < u' ' || invalid.find(c) != invalid.npos; });
    cleanPart.erase(0, cleanPart.find_first_not_of(dotAndSpace));
    // Limit the length first, because the shortened name may end with a dot or a space.
    cleanPart = cleanPart.substr(0, maxLength);
    cleanPart.erase(cleanPart.find_last_not_of(dotAndSpace) + 1);
    return cleanPart;
}

// Returns a template's name that is valid on every file system and can't leave the templates' folder. It has a
// backslash before each part, such as \Sets\Healer, or is empty if nothing valid remains.
std::u16string CleanName(std::u16string_view name) {
    std::u16string cleanName;
    while (!name.empty() && cleanName.size() < MAX_NAME_LENGTH) {
        const size_t end = std::min(name.find(u'\\'), name.size());
        const std::u16string part = CleanPart(name.substr(0, end), MAX_NAME_LENGTH - cleanName.size());
        if (!part.empty())
            cleanName += u'\\' + part;
        name.remove_prefix(std::min(end + 1, name.size()));
    }
    return cleanName;
}

std::u16string GetFolderPath(u32 kind) {
    char16_t path[TEMPLATE_PATH_SIZE];
    AcctCliTemplateGetFolderPath(kind, path);
    return path;
}
std::u16string GetFilePath(const Template& entry) { return GetFolderPath(entry.kind) + entry.file; }

void AddFolder(u32 kind, std::u16string name) {
    AcctTemplateStore& store = GetStore();
    if (!FindByName(store.folders, kind, name))
        store.folders[++store.lastId] = {kind, std::move(name)};
}

// Adds the folders that contain the template with this name.
void AddParentFolders(u32 kind, const std::u16string& name) {
    for (size_t end = name.find(u'\\', 1); end != name.npos; end = name.find(u'\\', end + 1))
        AddFolder(kind, name.substr(0, end));
}

// Returns true if the template or folder is in the folder `parent`, but not in one of its subfolders. `parent` ends
// with a backslash.
bool IsDirectlyIn(const AcctTemplateStore::Folder& record, const std::u16string& parent) {
    const std::u16string& name = record.name;
    const bool isBelowParent = StrCompareNIW(name.c_str(), parent.c_str(), parent.size()) == 0;
    return isBelowParent && name.find(u'\\', parent.size()) == name.npos;
}

// Finds the next template or folder of this type that is directly in `folder`. `id` is the previous result, or 0 to
// begin, and becomes the next one. After the last one, the function returns false and sets `id` to 0.
template <typename Records>
bool FindNext(const Records& records, u32 kind, const char16_t* folder, u32& id) {
    ASSERT(kind < TEMPLATE_KINDS);
    const std::u16string parent = CleanName(folder ? folder : u"") + u"\\";
    for (auto next = records.upper_bound(id); next != records.end(); ++next) {
        const auto& [nextId, record] = *next;
        if (record.kind == kind && IsDirectlyIn(record, parent)) {
            id = nextId;
            return true;
        }
    }
    id = 0;
    return false;
}

// Calls `add` for each file or folder below the folder for this template type. `add` receives the name that the player
// sees, which is cleaned and has no extension, and the real path relative to the folder. `entryType` is PathFindFile or
// PathFindFolder.
template <typename F>
void ForEachOnDisk(u32 kind, std::u16string_view pattern, u32 entryType, F&& add) {
    const std::u16string folder = GetFolderPath(kind);
    const size_t extensionLength = entryType == PathFindFile ? EXTENSION.size() : 0;
    std::vector<PathFindEntry> entries;
    PathFindFiles(entries, (folder + u"\\").append(pattern).c_str(), entryType | PathFindDeep);
    for (const PathFindEntry& entry : entries) {
        const std::u16string_view path = std::u16string_view(entry.path).substr(folder.size());
        std::u16string name = CleanName(path.substr(0, path.size() - extensionLength));
        if (!name.empty())
            add(std::move(name), std::u16string(path));
    }
}

u32 Load(u32 id) {
    constexpr u32 maxCodeLength = 1024;
    Template& entry = GetRecord(GetStore().templates, id);
    if (entry.isLoaded)
        return TEMPLATE_OK;
    HostFile* file = HostFileOpen(GetFilePath(entry).c_str(), HostFileRead | HostFileShareRead);
    if (!file)
        return TEMPLATE_FILE_FAILED;
    char text[maxCodeLength + 1] = {};
    HostFileReadAt(file, 0, text, maxCodeLength);
    HostFileClose(file);
    const std::u16string code = StrFromUtf8(text);
    entry.isLoaded = entry.kind == TEMPLATE_SKILLS ? AcctTemplateDecodeSkill(code.c_str(), entry.skills)
                                                   : AcctTemplateDecodeEquipment(code.c_str(), entry.equipment);
    return entry.isLoaded ? TEMPLATE_OK : TEMPLATE_BAD_CODE;
}

// Returns the template's code, which is the whole contents of its file.
std::string Encode(const Template& entry) {
    TArray<char16_t> code;
    if (entry.kind == TEMPLATE_SKILLS)
        AcctTemplateEncodeSkill(entry.skills, code);
    else
        AcctTemplateEncodeEquipment(entry.equipment, code);
    return StrToUtf8(code.Data());
}

// Also creates the folders of the path.
bool WriteTemplateFile(const std::u16string& path, const std::string& text) {
    return OsCreateDirectoryPath(path.c_str(), OsPathWithParents | OsPathNamesFile) == OsPathOk &&
           OsWriteFile(path.c_str(), text.data(), u32(text.size()));
}

// Writes the template's file and adds it to the store, or replaces the template that already has this name.
u32 Save(Template entry, const char16_t* name, bool canReplace) {
    ASSERT(name);
    entry.name = CleanName(name);
    entry.isLoaded = true;
    if (entry.name.empty())
        return TEMPLATE_BAD_NAME;
    const std::string text = Encode(entry);
    AcctTemplateStore& store = GetStore();
    const u32 existingId = FindByName(store.templates, entry.kind, entry.name);
    if (existingId)
        entry.file = store.templates[existingId].file;
    else
        entry.file = std::u16string(entry.name).append(EXTENSION);
    const std::u16string path = GetFilePath(entry);
    if (path.size() >= OsPathMax)
        return TEMPLATE_FILE_FAILED;
    if (!canReplace && (existingId || OsPathIsFile(path.c_str())))
        return TEMPLATE_FILE_FAILED;
    if (!WriteTemplateFile(path, text))
        return TEMPLATE_FILE_FAILED;
    AddParentFolders(entry.kind, entry.name);
    const u32 id = existingId ? existingId : ++store.lastId;
    store.templates[id] = std::move(entry);
    NotifyWindows(existingId ? UI_MSG_TEMPLATE_CHANGED : UI_MSG_TEMPLATE_ADDED, id);
    return TEMPLATE_OK;
}

// Renames a template whose new name only differs in upper and lower case.
u32 ChangeCase(u32 id, const std::u16string& newName) {
    Template& entry = GetRecord(GetStore().templates, id);
    const std::u16string newFile = newName + std::u16string(EXTENSION);
    if (newFile != entry.file) {
        const std::u16string newPath = GetFolderPath(entry.kind) + newFile;
        constexpr bool canReplace = false;
        if (!HostPathMove(GetFilePath(entry).c_str(), newPath.c_str(), canReplace))
            return TEMPLATE_FILE_FAILED;
    }
    entry.name = newName;
    entry.file = newFile;
    NotifyWindows(UI_MSG_TEMPLATE_CHANGED, id);
    return TEMPLATE_OK;
}

}  // namespace

void AcctCliTemplateGetFolderPath(u32 kind, char16_t (&path)[TEMPLATE_PATH_SIZE]) {
    static constexpr const char16_t* folders[] = {u"\\Templates\\Skills", u"\\Templates\\Equipment"};
    ASSERT(kind < TEMPLATE_KINDS);
    InGetDocumentsFolder(path, TEMPLATE_PATH_SIZE);
    size_t length = StrLenW(path);
    while (length && path[length - 1] == u'\\')
        path[--length] = 0;
    StrAppendW(path, folders[kind], TEMPLATE_PATH_SIZE);
}

struct IsNameBefore {
    bool operator()(const std::u16string& a, const std::u16string& b) const {
        return StrCompareNIW(a.c_str(), b.c_str()) < 0;
    }
};
using TemplateNames = std::set<std::u16string, IsNameBefore>;

static TemplateNames GetNames(u32 kind) {
    TemplateNames names;
    for (const auto& [id, entry] : GetStore().templates) {
        if (entry.kind == kind)
            names.insert(entry.name);
    }
    return names;
}

// Adds the templates and folders of this type that are on the disk to the store, unless that has been done before.
void AcctCliTemplateList(u32 kind) {
    ASSERT(kind < TEMPLATE_KINDS);
    AcctTemplateStore& store = GetStore();
    if (store.isListed[kind])
        return;
    store.isListed[kind] = true;
    ForEachOnDisk(kind, u"*", PathFindFolder, [=](std::u16string name, std::u16string) { AddFolder(kind, name); });
    // There may be thousands of files. Searching all templates for each of them would take seconds.
    TemplateNames existingNames = GetNames(kind);
    ForEachOnDisk(kind, u"*.txt", PathFindFile, [&](std::u16string name, std::u16string file) {
        const bool isNew = existingNames.insert(name).second;
        if (!isNew)
            return;
        Template& entry = store.templates[++store.lastId];
        entry.kind = kind;
        entry.name = std::move(name);
        entry.file = std::move(file);
    });
    NotifyWindows(UI_MSG_TEMPLATE_KIND_LOADED, kind);
}

bool AcctCliTemplateIsListed(u32 kind) {
    ASSERT(kind < TEMPLATE_KINDS);
    return GetStore().isListed[kind];
}

void AcctCliTemplateForget(u32 kind) {
    ASSERT(kind < TEMPLATE_KINDS);
    AcctTemplateStore& store = GetStore();
    store.isListed[kind] = false;
    std::erase_if(store.folders, [=](const auto& folder) { return folder.second.kind == kind; });
    std::vector<u32> removedIds;
    for (const auto& [id, entry] : store.templates) {
        if (entry.kind == kind)
            removedIds.push_back(id);
    }
    for (u32 id : removedIds) {
        store.templates.erase(id);
        NotifyWindows(UI_MSG_TEMPLATE_REMOVED, id);
    }
}

bool AcctCliTemplateNextFolder(u32 kind, const char16_t* folder, u32& id) {
    return FindNext(GetStore().folders, kind, folder, id);
}
bool AcctCliTemplateNextTemplate(u32 kind, const char16_t* folder, u32& id) {
    return FindNext(GetStore().templates, kind, folder, id);
}

std::u16string AcctCliTemplateCleanName(const char16_t* name) { return CleanName(name); }
u32 AcctCliTemplateFind(u32 kind, const char16_t* name) {
    return FindByName(GetStore().templates, kind, CleanName(name));
}
bool AcctCliTemplateExists(u32 id) { return GetStore().templates.contains(id); }
const char16_t* AcctCliTemplateGetFolderName(u32 folderId) {
    return GetRecord(GetStore().folders, folderId).name.c_str();
}
const char16_t* AcctCliTemplateGetName(u32 id) {
    const std::u16string& name = GetRecord(GetStore().templates, id).name;
    return name.c_str() + name.rfind(u'\\') + 1;
}
u32 AcctCliTemplateGetStorage(u32 id) {
    GetRecord(GetStore().templates, id);            // fails if the id doesn't exist
    return 0;
}
u32 AcctCliTemplateGetKind(u32 id) { return GetRecord(GetStore().templates, id).kind; }

u32 AcctCliTemplateLoadSkill(u32 id, SkillTemplate& skills) {
    ASSERT(AcctCliTemplateGetKind(id) == TEMPLATE_SKILLS);
    const u32 result = Load(id);
    skills = result == TEMPLATE_OK ? GetRecord(GetStore().templates, id).skills : SkillTemplate();
    return result;
}
u32 AcctCliTemplateLoadEquipment(u32 id, EquipmentTemplate& equipment) {
    ASSERT(AcctCliTemplateGetKind(id) == TEMPLATE_EQUIPMENT);
    const u32 result = Load(id);
    equipment = result == TEMPLATE_OK ? GetRecord(GetStore().templates, id).equipment : EquipmentTemplate();
    return result;
}

u32 AcctCliTemplateSaveSkill(const char16_t* name, const SkillTemplate& source) {
    Template entry;
    entry.kind = TEMPLATE_SKILLS;
    entry.skills = source;
    constexpr bool canReplace = true;
    return Save(std::move(entry), name, canReplace);
}
u32 AcctCliTemplateSaveEquipment(const char16_t* name, const EquipmentTemplate& source) {
    Template entry;
    entry.kind = TEMPLATE_EQUIPMENT;
    entry.equipment = source;
    constexpr bool canReplace = true;
    return Save(std::move(entry), name, canReplace);
}

// Saves a copy with the new name, and then deletes the old template. If only upper and lower case change, the template
// stays and keeps its id.
u32 AcctCliTemplateRename(u32 id, const char16_t* name) {
    const Template& entry = GetRecord(GetStore().templates, id);
    const std::u16string newName = CleanName(name);
    if (FindByName(GetStore().templates, entry.kind, newName) == id)
        return ChangeCase(id, newName);
    const u32 loadResult = Load(id);
    if (loadResult != TEMPLATE_OK)
        return loadResult;
    constexpr bool canReplace = false;
    const u32 saveResult = Save(entry, name, canReplace);
    if (saveResult != TEMPLATE_OK)
        return saveResult;
    return AcctCliTemplateDelete(id);
}

u32 AcctCliTemplateDelete(u32 id) {
    if (!OsDeleteFile(GetFilePath(GetRecord(GetStore().templates, id)).c_str()))
        return TEMPLATE_FILE_FAILED;
    GetStore().templates.erase(id);
    NotifyWindows(UI_MSG_TEMPLATE_REMOVED, id);
    return TEMPLATE_OK;
}

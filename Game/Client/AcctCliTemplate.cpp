#include "Game/Client/AcctCliTemplate.h"

#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Str.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctTemplateStore.h"
#include "Game/Client/NotifyWindows.h"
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

// Returns a name that is valid on every file system and can't leave the templates' folder. Removes invalid characters,
// and dots and spaces at the ends of each part. The result may be empty.
std::u16string CleanName(std::u16string_view name) {
    constexpr std::u16string_view invalid = u"*:/<>|\"?";
    std::u16string cleanName;
    while (!name.empty() && cleanName.size() < MAX_NAME_LENGTH) {
        const size_t end = std::min(name.find(u'\\'), name.size());
        std::u16string part(name.substr(0, end));
        name.remove_prefix(std::min(end + 1, name.size()));
        std::erase_if(part, [=](char16_t c) { return c < u' ' || invalid.find(c) != invalid.npos; });
        const size_t first = part.find_first_not_of(u" .");
        if (first == part.npos)
            continue;
        part = part.substr(first, MAX_NAME_LENGTH - cleanName.size());
        cleanName += u'\\' + part.substr(0, part.find_last_not_of(u" .") + 1);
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

// Finds the next file or folder that is directly in `folder`.
template <typename Records>
bool FindNext(const Records& records, u32 kind, const char16_t* folder, u32& id) {
    ASSERT(kind < TEMPLATE_KINDS);
    const std::u16string parent = CleanName(folder ? folder : u"") + u"\\";
    for (auto record = records.upper_bound(id); record != records.end(); ++record) {
        const std::u16string& name = record->second.name;
        if (record->second.kind == kind && StrCompareNIW(name.c_str(), parent.c_str(), parent.size()) == 0 &&
            name.find(u'\\', parent.size()) == name.npos) {
            id = record->first;
            return true;
        }
    }
    id = 0;
    return false;
}

// Calls `add` with the name and the relative path of each file or folder below the folder for this template type.
// `entryType` is PathFindFile or PathFindFolder.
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

u32 Save(Template entry, const char16_t* name, bool canReplace) {
    ASSERT(name);
    entry.name = CleanName(name);
    entry.isLoaded = true;
    if (entry.name.empty())
        return TEMPLATE_BAD_NAME;
    TArray<char16_t> code;
    if (entry.kind == TEMPLATE_SKILLS)
        AcctTemplateEncodeSkill(entry.skills, code);
    else
        AcctTemplateEncodeEquipment(entry.equipment, code);
    const std::string text = StrToUtf8(code.Data());
    AcctTemplateStore& store = GetStore();
    const u32 existingId = FindByName(store.templates, entry.kind, entry.name);
    entry.file = existingId ? store.templates[existingId].file : std::u16string(entry.name).append(EXTENSION);
    const std::u16string path = GetFilePath(entry);
    if (path.size() >= OsPathMax)
        return TEMPLATE_FILE_FAILED;
    if (!canReplace && (existingId || OsPathIsFile(path.c_str())))
        return TEMPLATE_FILE_FAILED;
    if (OsCreateDirectoryPath(path.c_str(), OsPathWithParents | OsPathNamesFile) != OsPathOk ||
        !OsWriteFile(path.c_str(), text.data(), u32(text.size())))
        return TEMPLATE_FILE_FAILED;
    // The template's path may contain new folders: add them to the store.
    for (size_t end = 0; (end = entry.name.find(u'\\', end + 1)) != entry.name.npos;)
        AddFolder(entry.kind, entry.name.substr(0, end));
    const u32 id = existingId ? existingId : ++store.lastId;
    store.templates[id] = std::move(entry);
    NotifyWindows(existingId ? UI_MSG_TEMPLATE_CHANGED : UI_MSG_TEMPLATE_ADDED, id);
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

void AcctCliTemplateList(u32 kind) {
    ASSERT(kind < TEMPLATE_KINDS);
    AcctTemplateStore& store = GetStore();
    if (std::exchange(store.isListed[kind], true))
        return;
    ForEachOnDisk(kind, u"*", PathFindFolder, [=](std::u16string name, std::u16string) { AddFolder(kind, name); });
    // There may be thousands of files. Searching all templates for each of them would take seconds.
    const auto isBefore = [](const std::u16string& a, const std::u16string& b) {
        return StrCompareNIW(a.c_str(), b.c_str()) < 0;
    };
    std::set<std::u16string, decltype(isBefore)> existingNames;
    for (const auto& [id, entry] : store.templates) {
        if (entry.kind == kind)
            existingNames.insert(entry.name);
    }
    ForEachOnDisk(kind, u"*.txt", PathFindFile, [&](std::u16string name, std::u16string file) {
        if (existingNames.insert(name).second)
            store.templates[++store.lastId] = {{kind, std::move(name)}, std::move(file), false, {}, {}};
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
    return Save({{TEMPLATE_SKILLS, {}}, {}, true, source, {}}, name, true);
}
u32 AcctCliTemplateSaveEquipment(const char16_t* name, const EquipmentTemplate& source) {
    return Save({{TEMPLATE_EQUIPMENT, {}}, {}, true, {}, source}, name, true);
}

u32 AcctCliTemplateRename(u32 id, const char16_t* name) {
    Template& entry = GetRecord(GetStore().templates, id);
    const std::u16string newName = CleanName(name);
    if (FindByName(GetStore().templates, entry.kind, newName) == id) {
        // Only the case has changed, so the template keeps its id.
        const std::u16string file = newName + std::u16string(EXTENSION);
        if (file != entry.file &&
            !HostPathMove(GetFilePath(entry).c_str(), (GetFolderPath(entry.kind) + file).c_str(), false))
            return TEMPLATE_FILE_FAILED;
        entry.name = newName;
        entry.file = file;
        NotifyWindows(UI_MSG_TEMPLATE_CHANGED, id);
        return TEMPLATE_OK;
    }
    u32 result = Load(id);
    if (result == TEMPLATE_OK)
        result = Save(GetRecord(GetStore().templates, id), name, false);
    return result == TEMPLATE_OK ? AcctCliTemplateDelete(id) : result;
}

u32 AcctCliTemplateDelete(u32 id) {
    if (!OsDeleteFile(GetFilePath(GetRecord(GetStore().templates, id)).c_str()))
        return TEMPLATE_FILE_FAILED;
    GetStore().templates.erase(id);
    NotifyWindows(UI_MSG_TEMPLATE_REMOVED, id);
    return TEMPLATE_OK;
}

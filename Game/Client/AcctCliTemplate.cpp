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
constexpr size_t LONGEST_NAME = 259;

AcctTemplateStore& Store() { return AcctTemplateStore::Get(); }

template <typename Records>
auto& Get(Records& records, u32 id) {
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

// A name that every file system takes and that stays inside the folder; empty when nothing is left. Each of its parts
// may have dots and blanks inside only.
std::u16string Clean(std::u16string_view name) {
    constexpr std::u16string_view neverUsed = u"*:/<>|\"?";
    std::u16string clean;
    for (size_t end; !name.empty() && clean.size() < LONGEST_NAME; name.remove_prefix(std::min(end + 1, name.size()))) {
        end = std::min(name.find(u'\\'), name.size());
        std::u16string part(name.substr(0, end));
        std::erase_if(part, [=](char16_t c) { return c < u' ' || neverUsed.find(c) != neverUsed.npos; });
        const size_t first = part.find_first_not_of(u" .");
        if (first == part.npos)
            continue;
        part = part.substr(first, LONGEST_NAME - clean.size());
        clean += u'\\' + part.substr(0, part.find_last_not_of(u" .") + 1);
    }
    return clean;
}

std::u16string FolderOf(u32 kind) {
    char16_t path[TEMPLATE_PATH_SIZE];
    AcctCliTemplateGetFolderPath(kind, path);
    return path;
}
std::u16string FileOf(const Template& entry) { return FolderOf(entry.kind) + entry.file; }

void AddFolder(u32 kind, std::u16string name) {
    AcctTemplateStore& store = Store();
    if (!FindByName(store.folders, kind, name))
        store.folders[++store.lastId] = {kind, std::move(name)};
}

// The next one directly in the folder.
template <typename Records>
bool Next(const Records& records, u32 kind, const char16_t* folder, u32& id) {
    ASSERT(kind < TEMPLATE_KINDS);
    const std::u16string parent = Clean(folder ? folder : u"") + u"\\";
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

// Calls it with the names of the files or folders below the folder of the kind, and with their paths from there.
template <typename F>
void ForEachOnDisk(u32 kind, std::u16string_view pattern, u32 what, F&& add) {
    const std::u16string folder = FolderOf(kind);
    std::vector<PathFindEntry> entries;
    PathFindFiles(entries, (folder + u"\\").append(pattern).c_str(), what | PathFindDeep);
    for (const PathFindEntry& entry : entries) {
        const std::u16string_view path = std::u16string_view(entry.path).substr(folder.size());
        std::u16string name = Clean(path.substr(0, path.size() - (what == PathFindFile ? EXTENSION.size() : 0)));
        if (!name.empty())
            add(std::move(name), std::u16string(path));
    }
}

u32 Load(u32 id) {
    constexpr u32 longestCode = 1024;
    Template& entry = Get(Store().templates, id);
    if (entry.isLoaded)
        return TEMPLATE_OK;
    HostFile* file = HostFileOpen(FileOf(entry).c_str(), HostFileRead | HostFileShareRead);
    if (!file)
        return TEMPLATE_FILE_FAILED;
    char text[longestCode + 1] = {};
    HostFileReadAt(file, 0, text, longestCode);
    HostFileClose(file);
    const std::u16string code = StrFromUtf8(text);
    entry.isLoaded = entry.kind == TEMPLATE_SKILLS ? AcctTemplateDecodeSkill(code.c_str(), entry.skills)
                                                   : AcctTemplateDecodeEquipment(code.c_str(), entry.equipment);
    return entry.isLoaded ? TEMPLATE_OK : TEMPLATE_BAD_CODE;
}

u32 Save(Template entry, const char16_t* name, bool replace) {
    ASSERT(name);
    entry.name = Clean(name);
    entry.isLoaded = true;
    if (entry.name.empty())
        return TEMPLATE_BAD_NAME;
    TArray<char16_t> code;
    if (entry.kind == TEMPLATE_SKILLS)
        AcctTemplateEncodeSkill(entry.skills, code);
    else
        AcctTemplateEncodeEquipment(entry.equipment, code);
    const std::string text = StrToUtf8(code.Data());
    AcctTemplateStore& store = Store();
    const u32 known = FindByName(store.templates, entry.kind, entry.name);
    entry.file = known ? store.templates[known].file : std::u16string(entry.name).append(EXTENSION);
    const std::u16string path = FileOf(entry);
    if (path.size() >= OsPathMax || (!replace && (known || OsPathIsFile(path.c_str()))) ||
        OsCreateDirectoryPath(path.c_str(), OsPathWithParents | OsPathNamesFile) != OsPathOk ||
        !OsWriteFile(path.c_str(), text.data(), u32(text.size())))
        return TEMPLATE_FILE_FAILED;
    for (size_t end = 0; (end = entry.name.find(u'\\', end + 1)) != entry.name.npos;)
        AddFolder(entry.kind, entry.name.substr(0, end));
    const u32 id = known ? known : ++store.lastId;
    store.templates[id] = std::move(entry);
    NotifyWindows(known ? UI_MSG_TEMPLATE_CHANGED : UI_MSG_TEMPLATE_ADDED, id);
    return TEMPLATE_OK;
}

}  // namespace

void AcctCliTemplateGetFolderPath(u32 kind, char16_t (&path)[TEMPLATE_PATH_SIZE]) {
    static constexpr const char16_t* folders[] = {u"\\Templates\\Skills", u"\\Templates\\Equipment"};
    ASSERT(kind < TEMPLATE_KINDS);
    InGetDocumentsFolder(path, TEMPLATE_PATH_SIZE);
    size_t size = StrLenW(path);
    while (size && path[size - 1] == u'\\')
        path[--size] = 0;
    StrAppendW(path, folders[kind], TEMPLATE_PATH_SIZE);
}

void AcctCliTemplateList(u32 kind) {
    ASSERT(kind < TEMPLATE_KINDS);
    AcctTemplateStore& store = Store();
    if (std::exchange(store.isListed[kind], true))
        return;
    ForEachOnDisk(kind, u"*", PathFindFolder, [=](std::u16string name, std::u16string) { AddFolder(kind, name); });
    // With thousands of files, a search through all for each would take seconds.
    const auto isBefore = [](const std::u16string& a, const std::u16string& b) {
        return StrCompareNIW(a.c_str(), b.c_str()) < 0;
    };
    std::set<std::u16string, decltype(isBefore)> known;
    for (const auto& [id, entry] : store.templates) {
        if (entry.kind == kind)
            known.insert(entry.name);
    }
    ForEachOnDisk(kind, u"*.txt", PathFindFile, [&](std::u16string name, std::u16string file) {
        if (known.insert(name).second)
            store.templates[++store.lastId] = {{kind, std::move(name)}, std::move(file), false, {}, {}};
    });
    NotifyWindows(UI_MSG_TEMPLATE_KIND_LOADED, kind);
}

bool AcctCliTemplateIsListed(u32 kind) {
    ASSERT(kind < TEMPLATE_KINDS);
    return Store().isListed[kind];
}

void AcctCliTemplateForget(u32 kind) {
    ASSERT(kind < TEMPLATE_KINDS);
    AcctTemplateStore& store = Store();
    store.isListed[kind] = false;
    std::erase_if(store.folders, [=](const auto& folder) { return folder.second.kind == kind; });
    std::vector<u32> gone;
    for (const auto& [id, entry] : store.templates) {
        if (entry.kind == kind)
            gone.push_back(id);
    }
    for (u32 id : gone) {
        store.templates.erase(id);
        NotifyWindows(UI_MSG_TEMPLATE_REMOVED, id);
    }
}

bool AcctCliTemplateNextFolder(u32 kind, const char16_t* folder, u32& id) {
    return Next(Store().folders, kind, folder, id);
}
bool AcctCliTemplateNextTemplate(u32 kind, const char16_t* folder, u32& id) {
    return Next(Store().templates, kind, folder, id);
}

std::u16string AcctCliTemplateCleanName(const char16_t* name) { return Clean(name); }
u32 AcctCliTemplateFind(u32 kind, const char16_t* name) { return FindByName(Store().templates, kind, Clean(name)); }
bool AcctCliTemplateExists(u32 id) { return Store().templates.contains(id); }
const char16_t* AcctCliTemplateGetFolderName(u32 folderId) { return Get(Store().folders, folderId).name.c_str(); }
const char16_t* AcctCliTemplateGetName(u32 id) {
    const std::u16string& name = Get(Store().templates, id).name;
    return name.c_str() + name.rfind(u'\\') + 1;
}
u32 AcctCliTemplateGetStorage(u32 id) {
    Get(Store().templates, id);
    return 0;
}
u32 AcctCliTemplateGetKind(u32 id) { return Get(Store().templates, id).kind; }

u32 AcctCliTemplateLoadSkill(u32 id, SkillTemplate& out) {
    ASSERT(AcctCliTemplateGetKind(id) == TEMPLATE_SKILLS);
    const u32 result = Load(id);
    out = result == TEMPLATE_OK ? Get(Store().templates, id).skills : SkillTemplate();
    return result;
}
u32 AcctCliTemplateLoadEquipment(u32 id, EquipmentTemplate& out) {
    ASSERT(AcctCliTemplateGetKind(id) == TEMPLATE_EQUIPMENT);
    const u32 result = Load(id);
    out = result == TEMPLATE_OK ? Get(Store().templates, id).equipment : EquipmentTemplate();
    return result;
}

u32 AcctCliTemplateSaveSkill(const char16_t* name, const SkillTemplate& source) {
    return Save({{TEMPLATE_SKILLS, {}}, {}, true, source, {}}, name, true);
}
u32 AcctCliTemplateSaveEquipment(const char16_t* name, const EquipmentTemplate& source) {
    return Save({{TEMPLATE_EQUIPMENT, {}}, {}, true, {}, source}, name, true);
}

u32 AcctCliTemplateRename(u32 id, const char16_t* name) {
    Template& entry = Get(Store().templates, id);
    if (const std::u16string clean = Clean(name); FindByName(Store().templates, entry.kind, clean) == id) {
        // With other capitals it stays the same one.
        const std::u16string file = clean + std::u16string(EXTENSION);
        if (file != entry.file && !HostPathMove(FileOf(entry).c_str(), (FolderOf(entry.kind) + file).c_str(), false))
            return TEMPLATE_FILE_FAILED;
        entry.name = clean;
        entry.file = file;
        NotifyWindows(UI_MSG_TEMPLATE_CHANGED, id);
        return TEMPLATE_OK;
    }
    u32 result = Load(id);
    if (result == TEMPLATE_OK)
        result = Save(Get(Store().templates, id), name, false);
    return result == TEMPLATE_OK ? AcctCliTemplateDelete(id) : result;
}

u32 AcctCliTemplateDelete(u32 id) {
    if (!OsDeleteFile(FileOf(Get(Store().templates, id)).c_str()))
        return TEMPLATE_FILE_FAILED;
    Store().templates.erase(id);
    NotifyWindows(UI_MSG_TEMPLATE_REMOVED, id);
    return TEMPLATE_OK;
}

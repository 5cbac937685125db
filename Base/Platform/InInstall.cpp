#include "Base/Platform/InInstall.h"
#include "Base/Platform/Deploy.h"
#include "Base/Platform/OsInstance.h"
#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsReg.h"
#include "Base/Platform/OsStr.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"
#include "Host/HostDialog.h"
#include "Host/HostFile.h"
#include "Host/HostShell.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

using std::u16string;

namespace {

constexpr char16_t PUBLISHER_KEY[] = u"Software\\Quillmark";
constexpr char16_t UNINSTALL_KEY[] = u"Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall";

// A value of the install record: the program's folder, if the installation created this folder.
constexpr char16_t CREATED_FOLDER[] = u"Created folder";

enum Text : u32 { titleText = 0, supportNameText = 9, pageNameText = 10, supportAddressText = 11, pageAddressText = 12,
                  removedText = 14 };

const char* const* s_texts = nullptr;
char16_t s_title[OsPathMax];

u16string ProductKey(const char16_t* parent, const char16_t* product) {
    return parent + (u"\\" + u16string(product));
}

u16string RecordKey() {
    return ProductKey(PUBLISHER_KEY, ProductGetName());
}

// Reads a path from an install record. Returns an empty string if it is missing.
u16string ReadPath(HostHive hive, const char16_t* name) {
    char16_t path[OsPathMax];
    HostKey* key = OsRegOpenKey(hive, RecordKey().c_str());
    OsRegGetString(key, name, OsPathMax, path);
    OsRegCloseKey(key);
    return path;
}

u16string ReadInstallPath(HostHive hive) {
    return ReadPath(hive, u"Path");
}

// Returns the part of the settings store that has the install record. The user's record takes priority over the
// machine's.
std::optional<HostHive> FindRecordHive() {
    for (const HostHive hive : {HostHive::User, HostHive::Machine}) {
        if (!ReadInstallPath(hive).empty())
            return hive;
    }
    return {};
}

// Returns true if the installation created this folder. Uninstalling must not remove any other folder: the program may
// be on the desktop, or in a folder that the player has moved it to.
bool WasCreatedByInstallation(const u16string& folder) {
    const std::optional<HostHive> hive = FindRecordHive();
    return hive && ReadPath(*hive, CREATED_FOLDER) == folder;
}

std::optional<u32> ReadNumber(HostHive hive, const char16_t* name) {
    u32 number;
    HostKey* key = OsRegOpenKey(hive, RecordKey().c_str());
    const bool exists = OsRegGetInt(key, name, number);
    OsRegCloseKey(key);
    return exists ? std::optional(number) : std::nullopt;
}

// Reads a number from the user's record or, if it is missing there, from the machine's.
std::optional<u32> FindNumber(const char16_t* name) {
    const std::optional<u32> userNumber = ReadNumber(HostHive::User, name);
    return userNumber ? userNumber : ReadNumber(HostHive::Machine, name);
}

// Writes a number to the install records. If the program is installed for the machine and the player can't write there,
// creates a record for the user.
void WriteNumber(const char16_t* name, u32 number) {
    const auto write = [&](HostKey* key) {
        const bool isWritten = key && HostKeySetNumber(key, name, number);
        OsRegCloseKey(key);
        return isWritten;
    };
    bool isWritten = false, isInstalled = false;
    for (const HostHive hive : {HostHive::User, HostHive::Machine}) {
        if (ReadInstallPath(hive).empty())
            continue;
        isInstalled = true;
        isWritten |= write(OsRegOpenKey(hive, RecordKey().c_str(), true));
    }
    if (isInstalled && !isWritten)
        write(OsRegCreateKey(HostHive::User, RecordKey().c_str()));
}

// Deletes the values whose names the callback accepts. Also deletes the key if it has no values left.
void DeleteValues(HostHive hive, const u16string& path,
                  const std::function<bool(const u16string& name)>& shouldDelete) {
    HostKey* key = OsRegOpenKey(hive, path.c_str(), true);
    if (!key)
        return;
    for (const u16string& name : HostKeyNames(key))
        if (shouldDelete(name))
            OsRegDeleteValue(key, name.c_str());
    if (HostKeyNames(key).empty())
        OsRegDeleteKey(hive, path.c_str());
    OsRegCloseKey(key);
}

// A step of an installation.
class Step {
public:
    virtual ~Step() = default;
    virtual bool Do() = 0;
    virtual void Undo() {}              // restores the state before Do; called if a later step fails
    virtual void Remove() = 0;          // removes what an earlier installation created

    std::optional<HostHive> scope;    // if set, the step only applies to installations for the user, or for the machine
    bool isOptional = false;
};

class FolderStep final : public Step {
public:
    // `ownLevels`: how many folders uninstalling may remove if they are empty then: this one, its parent and so on.
    FolderStep(u16string folder, u32 ownLevels) : m_folder(std::move(folder)), m_ownLevels(ownLevels) {}
    bool Do() override { return OsCreateDirectoryPath(m_folder.c_str(), OsPathWithParents, &m_created) == OsPathOk; }
    void Undo() override { OsRemoveDirectoryPath(m_folder.c_str(), OsPathWithParents, m_created); }
    void Remove() override { OsRemoveDirectoryPath(m_folder.c_str(), OsPathWithParents, m_ownLevels); }

private:
    u16string m_folder;
    u32 m_ownLevels;
    u32 m_created = 0;
};

// Writes the program file. This is the last required step, so an older program stays until everything else has
// succeeded. It is then replaced as a whole.
class ProgramStep final : public Step {
public:
    ProgramStep(u16string path, const void* image, u32 size) : m_path(std::move(path)), m_image(image), m_size(size) {}
    bool Do() override { return !m_image || OsPatchWriteFile(m_path.c_str(), m_image, m_size); }
    void Remove() override { OsDeleteFile(m_path.c_str()); }

private:
    u16string m_path;
    const void* m_image;
    u32 m_size;
};

class SettingStep final : public Step {
public:
    SettingStep(HostHive hive, u16string key, u16string name, u16string text)
        : m_key(std::move(key)), m_name(std::move(name)), m_text(std::move(text)) {
        scope = hive;
    }
    bool Do() override {
        // Remember the old state for Undo.
        HostKey* key = OsRegOpenKey(*scope, m_key.c_str());
        m_hadKey = key != nullptr;
        char16_t oldText[1024];
        if (key && HostKeyGetText(key, m_name.c_str(), oldText, u32(std::size(oldText))))
            m_oldText = oldText;
        OsRegCloseKey(key);

        key = OsRegCreateKey(*scope, m_key.c_str());
        const bool isWritten = key && HostKeySetText(key, m_name.c_str(), m_text.c_str());
        OsRegCloseKey(key);
        return isWritten;
    }
    void Undo() override {
        if (!m_hadKey) {
            OsRegDeleteKey(*scope, m_key.c_str());
            return;
        }
        HostKey* key = OsRegOpenKey(*scope, m_key.c_str(), true);
        if (m_oldText)
            OsRegSetString(key, m_name.c_str(), m_oldText->c_str());
        else
            OsRegDeleteValue(key, m_name.c_str());
        OsRegCloseKey(key);
    }
    void Remove() override {
        DeleteValues(*scope, m_key, [this](const u16string& name) { return name == m_name; });
    }

private:
    u16string m_key, m_name, m_text;
    std::optional<u16string> m_oldText;
    bool m_hadKey = false;
};

// The program's entry in the desktop's menu.
class MenuStep final : public Step {
public:
    explicit MenuStep(u16string program) : m_program(std::move(program)) { isOptional = true; }
    bool Do() override { return HostGameListAdd(m_program.c_str(), s_title); }
    void Remove() override { HostGameListRemove(); }

private:
    u16string m_program;
};

class LinkStep final : public Step {
public:
    LinkStep(u16string path, u16string target) : m_path(std::move(path)), m_target(std::move(target)) {
        isOptional = true;
    }
    bool Do() override { return HostLinkWrite(m_path.c_str(), m_target.c_str(), nullptr); }
    void Remove() override { OsDeleteFile(m_path.c_str()); }

private:
    u16string m_path, m_target;
};

using Plan = std::vector<std::unique_ptr<Step>>;

void AddSetting(Plan& plan, const u16string& key, const char16_t* name, const u16string& text) {
    for (const HostHive hive : {HostHive::Machine, HostHive::User})
        plan.push_back(std::make_unique<SettingStep>(hive, key, name, text));
}

u16string GetText(u32 index) {
    char16_t text[OsPathMax];
    InStringGetW(index, OsPathMax, text);
    return text;
}

// Adds desktop entries that start the program and open its web pages.
void AddLinks(Plan& plan, const u16string& program) {
    char16_t folder[OsPathMax];
    if (!HostPathGetFolder(HostFolder::AppData, false, folder, OsPathMax))
        return;
    const struct { const char16_t* folder; u16string name, target; } links[] = {
        {u"\\PlayTasks\\0", u"Play", program},
        {u"\\SupportTasks\\0", GetText(supportNameText), GetText(supportAddressText)},
        {u"\\SupportTasks\\1", GetText(pageNameText), GetText(pageAddressText)},
    };
    constexpr u32 ownLevels = 4;                // such as Tolvane\shell\PlayTasks\0
    for (const auto& link : links) {
        const u16string path = folder + u16string(link.folder);
        plan.push_back(std::make_unique<FolderStep>(path, ownLevels));
        plan.back()->isOptional = true;         // as the link is
        plan.push_back(std::make_unique<LinkStep>(path + u"\\" + link.name + u".desktop", link.target));
    }
}

// Lists the steps of an installation. With a null `image`, the program file is left as it is.
Plan CreatePlan(const char16_t* program, const void* image, u32 size) {
    char16_t folder[OsPathMax], runningProgram[OsPathMax];
    PathGetDir(folder, program, OsPathMax);
    OsGetExePath(runningProgram, OsPathMax);
    const u16string uninstallKey = ProductKey(UNINSTALL_KEY, ProductGetName());
    Plan plan;
    plan.push_back(std::make_unique<FolderStep>(folder, WasCreatedByInstallation(folder) ? 1 : 0));
    AddSetting(plan, RecordKey(), u"Path", program);
    if (HostFileInfo info; !HostPathGetInfo(folder, info))
        AddSetting(plan, RecordKey(), CREATED_FOLDER, folder);
    AddSetting(plan, RecordKey(), u"Src", runningProgram);
    AddSetting(plan, uninstallKey, u"DisplayName", s_title);
    AddSetting(plan, uninstallKey, u"UninstallString", u"\"" + u16string(program) + u"\" -uninstall");
    plan.push_back(std::make_unique<ProgramStep>(program, image, size));
    plan.push_back(std::make_unique<MenuStep>(program));
    AddLinks(plan, program);
    return plan;
}

// Returns true if the step belongs to an installation with this scope. Before the scope is known, all steps do.
bool IsInScope(const Step& step, std::optional<HostHive> scope) {
    return !scope || !step.scope || step.scope == scope;
}

// Undoes the first `count` steps, the last one first.
void UndoSteps(const Plan& plan, size_t count, std::optional<HostHive> scope) {
    while (count-- > 0) {
        if (IsInScope(*plan[count], scope))
            plan[count]->Undo();
    }
}

// Performs the first step that has a scope, and returns the scope of the installation. The plan contains each of these
// steps twice: for the whole machine, and then for this user. If the first one fails, the player has no permission to
// install the program for the whole machine. That isn't an error: the steps for the user are performed instead.
HostHive PerformFirstScopedStep(Step& firstScopedStep) {
    const HostHive scope = *firstScopedStep.scope;
    if (firstScopedStep.Do())
        return scope;
    return scope == HostHive::User ? HostHive::Machine : HostHive::User;
}

// Performs the steps. The first step that changes the settings decides whether the program is installed for the whole
// machine or for this user. Steps for the other scope are skipped. If a required step fails, undoes all of them and
// returns false.
bool PerformPlan(const Plan& plan) {
    std::optional<HostHive> chosenScope;
    for (size_t i = 0; i < plan.size(); ++i) {
        Step& step = *plan[i];
        if (!IsInScope(step, chosenScope))
            continue;
        const bool isFirstScopedStep = step.scope && !chosenScope;
        if (isFirstScopedStep) {
            chosenScope = PerformFirstScopedStep(step);
            continue;
        }
        const bool hasSucceeded = step.Do();
        if (!hasSucceeded && !step.isOptional) {
            UndoSteps(plan, i + 1, chosenScope);    // including this step, which may have done a part of its work
            return false;
        }
    }
    return true;
}

} // namespace

void InInstallInit(const char* const (&texts)[InStringCount]) {
    ASSERT(!s_texts);
    static const char* copies[InStringCount];
    std::copy(std::begin(texts), std::end(texts), copies);
    s_texts = copies;
    InStringGetW(titleText, OsPathMax, s_title);
}

bool InGetInstallPath(char16_t* out, u32 n) {
    ASSERT(out && n);
    const std::optional<HostHive> hive = FindRecordHive();
    *out = 0;
    return hive && OsPathGetFull(out, ReadInstallPath(*hive).c_str(), n);
}

void InSetInstallPath(const char16_t* program) {
    const std::optional<HostHive> hive = FindRecordHive();
    const Plan plan = CreatePlan(program, nullptr, 0);
    for (const auto& step : plan)
        if (!step->scope || step->scope == hive)
            step->Do();
}

s32 InGetTerritory() {
    return s32(FindNumber(u"Territory").value_or(~0u));
}

void InSetTerritory(u32 territory) { WriteNumber(u"Territory", territory); }

void InSetChapter(u32 chapter) {
    for (const HostHive hive : {HostHive::User, HostHive::Machine}) {
        if (ReadInstallPath(hive).empty())
            continue;
        HostKey* key = OsRegOpenKey(hive, RecordKey().c_str(), true);
        OsRegSetString(key, StrFormatW(u"Chapter %u", chapter).c_str(), u"1");
        OsRegCloseKey(key);
    }
}

u32  InGetTriedBuild() { return FindNumber(u"Tried build").value_or(0); }
void InSetTriedBuild(u32 build) {
    if (build != InGetTriedBuild())
        WriteNumber(u"Tried build", build);
}

// The release number of this program, and that of the oldest login library that it accepts. The publisher raises them
// with each new release. Older downloads are rejected even if no release has been recorded yet, as on a first
// installation.
constexpr u32 PROGRAM_RELEASE = 1, MIN_LOGIN_RELEASE = 1;

static const char16_t* ReleaseValueName(InSigned download) {
    return download == InSigned::Program ? u"Release" : u"Login release";
}

u32 InGetRelease(InSigned download) {
    u32 latest = download == InSigned::Program ? PROGRAM_RELEASE : MIN_LOGIN_RELEASE;
    for (const HostHive hive : {HostHive::User, HostHive::Machine})
        latest = std::max(latest, ReadNumber(hive, ReleaseValueName(download)).value_or(0));
    return latest;
}
void InSetRelease(InSigned download, u32 release) {
    if (release > InGetRelease(download))
        WriteNumber(ReleaseValueName(download), release);
}

// The value "CD" is the folder of the discs that the program was installed from, or empty if there were none.
void InGetCdValue(char16_t* out, u32 n) {
    *out = 0;
    for (const HostHive hive : {HostHive::User, HostHive::Machine}) {
        if (*out)
            break;
        HostKey* key = OsRegOpenKey(hive, RecordKey().c_str());
        OsRegGetString(key, u"CD", n, out);
        OsRegCloseKey(key);
    }
}

void InSetCdValue(const char16_t* product, const char16_t* textOrNull) {
    ASSERT(product);
    const u16string path = ProductKey(PUBLISHER_KEY, product);
    for (const HostHive hive : {HostHive::User, HostHive::Machine}) {
        if (!textOrNull) {
            OsRegDeleteKey(hive, path.c_str());
            continue;
        }
        HostKey* key = OsRegCreateKey(hive, path.c_str());
        OsRegSetString(key, u"CD", textOrNull);         // see InGetCdValue
        OsRegCloseKey(key);
    }
}

void InGetDocumentsFolder(char16_t* out, u32 n) {
    ASSERT(out && n);
    char16_t documents[OsPathMax];
    GetPersonalDir(documents, OsPathMax);
    PathJoin(out, documents, s_title, n);
}

bool InInstallAndLaunch(const void* image, u32 size, const char16_t* target, bool imageOption) {
    ASSERT(image && size && target);
    if (!PerformPlan(CreatePlan(target, image, size)))
        return false;
    OsPatchInstall(target, imageOption);
    return true;
}

void InUninstall() {
    const std::optional<HostHive> recordHive = FindRecordHive();
    char16_t program[OsPathMax], folder[OsPathMax];
    if (!recordHive || !InGetInstallPath(program, OsPathMax))
        return;
    PathGetDir(folder, program, OsPathMax);
    for (const char16_t* extension : {u".dat", u".dat.old", u".tmp"}) {
        char16_t file[OsPathMax];
        PathSetExt(file, program, extension, OsPathMax);
        OsDeleteFile(file);
    }
    for (const char16_t* file : {u"Quillmark.log", u"NetworkDiag.log", u"MemLeak.log", u"MemErr.log", InLoginLibrary})
        OsDeleteFile((folder + u16string(file)).c_str());

    // Remove what the installation created, in reverse order.
    const Plan plan = CreatePlan(program, nullptr, 0);
    for (size_t i = plan.size(); i-- > 0;) {
        if (!plan[i]->scope || plan[i]->scope == recordHive)
            plan[i]->Remove();
    }
    // Delete the rest of the record, but keep the settings in Deploy.h: they aren't part of the installation.
    for (const HostHive hive : {HostHive::User, HostHive::Machine})
        DeleteValues(hive, RecordKey(), [](const u16string& name) { return !DeployIsSetting(name.c_str()); });
    // The player may install the game again while the message is open.
    OsSingleInstanceRelease();
    HostMessageBox(GetText(removedText).c_str(), s_title, false, false);
}

const char* InStringGet(u32 index) {
    ASSERT(s_texts && index < InStringCount);
    return s_texts[index];
}

void InStringGetW(u32 index, u32 n, char16_t* out) {
    OsStrToWide(out, InStringGet(index), n);
}

const char16_t* InGetProductTitle() {
    ASSERT(s_texts);
    return s_title;
}

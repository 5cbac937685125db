#include "Host/HostSettings.h"
#include "Host/HostError.h"
#include "Host/HostInternal.h"

#include <algorithm>
#include <cwctype>
#include <optional>

#include <errno.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

const char* HostMachineHive = nullptr;

struct HostKey {
    HostHive hive;
    std::u16string path;
};

namespace {

std::string GetHivePath(HostHive hive) {
    if (hive == HostHive::Machine)
        return HostMachineHive ? HostMachineHive : "/etc/xdg/Tolvane/settings";
    return HostHomeFolder("XDG_CONFIG_HOME", ".config") + "/Tolvane/settings";
}

std::u16string ToLowerCase(std::u16string_view text) {
    std::u16string lower(text);
    for (char16_t& c : lower)
        c = char16_t(c < 0x80 ? (c >= u'A' && c <= u'Z' ? c + 32 : c) : towlower(wint_t(c)));
    return lower;
}

std::vector<std::string> SplitLines(const std::string& text) {
    std::vector<std::string> lines;
    for (size_t begin = 0; begin < text.size();) {
        const size_t end = std::min(text.find('\n', begin), text.size());
        lines.push_back(text.substr(begin, end - begin));
        begin = end + 1;
    }
    return lines;
}

// Reads the lines of a settings file. Returns false if that fails. A missing file is the same as an empty one.
bool ReadHive(HostHive hive, std::vector<std::string>& lines) {
    const HostFd fd = open(GetHivePath(hive).c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0)
        return errno == ENOENT || errno == ENOTDIR;
    std::string text;
    bool isComplete = false;
    while (!isComplete) {
        char buffer[8192];
        const ssize_t count = read(fd, buffer, sizeof buffer);
        if (count > 0)
            text.append(buffer, size_t(count));
        else if (count == 0)
            isComplete = true;
        else if (errno != EINTR)
            break;
    }
    lines = SplitLines(text);
    return isComplete;
}

std::optional<std::u16string> ParseKey(const std::string& line) {
    if (line.size() < 2 || line.front() != '[' || line.back() != ']')
        return {};
    return HostTextFromUtf8(line.substr(1, line.size() - 2).c_str());
}

struct Value { std::u16string name; bool isNumber; std::u16string text; u32 number; };

// Undoes the escaping done by FormatTextValue: "\n" stands for a line break, and a backslash before any other character
// is dropped.
std::string Unescape(std::string_view escaped) {
    std::string text;
    for (size_t i = 0; i < escaped.size(); ++i) {
        const bool isEscape = escaped[i] == '\\' && i + 1 < escaped.size();
        if (!isEscape) {
            text += escaped[i];
            continue;
        }
        ++i;
        text += escaped[i] == 'n' ? '\n' : escaped[i];
    }
    return text;
}

// Parses a line `name="text"` or `name=number`.
std::optional<Value> ParseValue(const std::string& line) {
    const size_t equals = line.find('=');
    if (equals == line.npos || line.empty() || line[0] == '[')
        return {};
    Value value = {HostTextFromUtf8(line.substr(0, equals).c_str()), false, {}, 0};
    const std::string content = line.substr(equals + 1);
    if (content.size() >= 2 && content.front() == '"' && content.back() == '"') {
        const std::string_view escaped = std::string_view(content).substr(1, content.size() - 2);
        value.text = HostTextFromUtf8(Unescape(escaped).c_str());
        return value;
    }
    if (content.empty() || content.size() > 10 || content.find_first_not_of("0123456789") != content.npos)
        return {};
    const u64 number = std::strtoull(content.c_str(), nullptr, 10);
    if (number > 0xFFFFFFFF)
        return {};
    value.isNumber = true;
    value.number = u32(number);
    return value;
}

std::string FormatTextValue(const char16_t* name, const char16_t* text) {
    std::string line = HostTextToUtf8(name) + "=\"";
    for (const char c : HostTextToUtf8(text)) {
        if (c == '\\' || c == '"')
            line += '\\';
        line += c == '\n' ? std::string("\\n") : std::string(1, c);
    }
    return line + "\"";
}

// The lines of a key, without its heading. There are none if the key doesn't exist.
struct Section { size_t first = 0, end = 0; bool exists = false; };

Section FindKey(const std::vector<std::string>& lines, std::u16string_view path) {
    const std::u16string lowerPath = ToLowerCase(path);
    for (size_t i = 0; i < lines.size(); ++i) {
        const auto key = ParseKey(lines[i]);
        if (!key || ToLowerCase(*key) != lowerPath)
            continue;
        size_t end = i + 1;
        while (end < lines.size() && !ParseKey(lines[end]))
            ++end;
        return {i + 1, end, true};
    }
    return {};
}

// Returns `section.end` if there is no such value.
size_t FindValue(const std::vector<std::string>& lines, Section section, const char16_t* name) {
    const std::u16string lowerName = ToLowerCase(name);
    for (size_t i = section.first; i < section.end; ++i) {
        const auto value = ParseValue(lines[i]);
        if (value && ToLowerCase(value->name) == lowerName)
            return i;
    }
    return section.end;
}

bool HasSubkeys(const std::vector<std::string>& lines, std::u16string_view path) {
    const std::u16string prefix = ToLowerCase(path) + u"\\";
    return std::any_of(lines.begin(), lines.end(), [&](const std::string& line) {
        const auto key = ParseKey(line);
        return key && ToLowerCase(*key).starts_with(prefix);
    });
}

std::optional<Value> ReadValue(HostKey* key, const char16_t* name) {
    std::vector<std::string> lines;
    if (!ReadHive(key->hive, lines))
        return {};
    const Section section = FindKey(lines, key->path);
    const size_t line = FindValue(lines, section, name);
    if (line >= section.end) {
        HostErrorSet(HostErrorNotFound);
        return {};
    }
    return ParseValue(lines[line]);
}

// Opens the file that will become the new version of a settings file, and locks it, so that only one process writes at
// a time. While this process waits for the lock, another one may rename or delete the file. In that case, tries again.
int OpenAndLockNewFile(const std::string& path, mode_t mode) {
    for (;;) {
        const int fd = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, mode);
        if (fd < 0)
            return -1;
        while (flock(fd, LOCK_EX) != 0 && errno == EINTR) {}
        struct stat lockedFile, namedFile;
        if (fstat(fd, &lockedFile) == 0 && stat(path.c_str(), &namedFile) == 0 && lockedFile.st_ino == namedFile.st_ino)
            return fd;
        close(fd);
    }
}

// Writes the text to the new version of a file, and then replaces the old version with it, so that a crash or a full
// disk never damages the file. Returns false and sets errno if that fails.
bool ReplaceFile(int newFile, const std::string& text, const std::string& newPath, const std::string& path) {
    if (ftruncate(newFile, 0) != 0)
        return false;
    if (pwrite(newFile, text.data(), text.size(), 0) != ssize_t(text.size()))
        return false;
    if (fsync(newFile) != 0)
        return false;
    return rename(newPath.c_str(), path.c_str()) == 0;
}

// Calls `change` with the lines of the file. If that returns 0, writes them; otherwise returns its error code.
template <typename Change>
u32 ChangeHive(HostHive hive, Change change) {
    const std::string path = GetHivePath(hive), newPath = path + ".new";
    if (!HostMakeParentFolders(path, 0755))
        return HostErrorFromErrno(errno);
    const HostFd fd = OpenAndLockNewFile(newPath, hive == HostHive::User ? 0600 : 0644);
    if (fd < 0)
        return HostErrorFromErrno(errno);
    std::vector<std::string> lines;
    u32 error = ReadHive(hive, lines) ? change(lines) : u32(HostErrorAccessDenied);
    if (error == 0) {
        std::string text;
        for (const std::string& line : lines)
            text += line + "\n";
        if (!ReplaceFile(fd, text, newPath, path))
            error = HostErrorFromErrno(errno);
    }
    if (error)
        unlink(newPath.c_str());
    return error;
}

bool SetLine(HostKey* key, const char16_t* name, const std::string& line) {
    const u32 error = ChangeHive(key->hive, [&](std::vector<std::string>& lines) -> u32 {
        Section section = FindKey(lines, key->path);
        if (!section.exists) {
            lines.push_back("[" + HostTextToUtf8(key->path.c_str()) + "]");
            section = {lines.size(), lines.size(), true};
        }
        const size_t index = FindValue(lines, section, name);
        if (index < section.end)
            lines[index] = line;
        else
            lines.insert(lines.begin() + std::ptrdiff_t(section.end), line);
        return 0;
    });
    return !error || HostErrorFail(error);
}

} // namespace

HostKey* HostKeyOpen(HostHive hive, const char16_t* path, bool create, bool write) {
    std::u16string name = path;
    while (!name.empty() && name.back() == u'\\')
        name.pop_back();
    std::vector<std::string> lines;
    const bool isReadable = ReadHive(hive, lines);
    const bool exists = FindKey(lines, name).exists || HasSubkeys(lines, name);
    u32 error = HostErrorNone;
    if (!isReadable)
        error = HostErrorAccessDenied;
    else if (!exists && !create)
        error = HostErrorNotFound;
    // Even if nothing is added, this checks whether the file can be written.
    if (!error && write) {
        error = ChangeHive(hive, [&](std::vector<std::string>& currentLines) -> u32 {
            if (create && !FindKey(currentLines, name).exists)
                currentLines.push_back("[" + HostTextToUtf8(name.c_str()) + "]");
            return 0;
        });
    }
    if (error) {
        HostErrorSet(error);
        return nullptr;
    }
    return new HostKey{hive, std::move(name)};
}

void HostKeyClose(HostKey* key) {
    delete key;
}

bool HostKeyGetText(HostKey* key, const char16_t* name, char16_t* out, u32 n) {
    const auto value = ReadValue(key, name);
    if (!value || value->isNumber)
        return false;
    HostTextCopy(out, n, value->text);
    return true;
}

bool HostKeyGetNumber(HostKey* key, const char16_t* name, u32& out) {
    const auto value = ReadValue(key, name);
    if (!value || !value->isNumber)
        return false;
    out = value->number;
    return true;
}

bool HostKeySetText(HostKey* key, const char16_t* name, const char16_t* text) {
    return SetLine(key, name, FormatTextValue(name, text));
}

bool HostKeySetNumber(HostKey* key, const char16_t* name, u32 value) {
    return SetLine(key, name, HostTextToUtf8(name) + "=" + std::to_string(value));
}

std::vector<std::u16string> HostKeyNames(HostKey* key) {
    std::vector<std::string> lines;
    std::vector<std::u16string> names;
    ReadHive(key->hive, lines);
    const Section section = FindKey(lines, key->path);
    for (size_t i = section.first; i < section.end; ++i)
        if (auto value = ParseValue(lines[i]))
            names.push_back(std::move(value->name));
    return names;
}

u32 HostKeyDeleteValue(HostKey* key, const char16_t* name) {
    return ChangeHive(key->hive, [&](std::vector<std::string>& lines) -> u32 {
        const Section section = FindKey(lines, key->path);
        const size_t index = FindValue(lines, section, name);
        if (index >= section.end)
            return HostErrorNotFound;
        lines.erase(lines.begin() + std::ptrdiff_t(index));
        return 0;
    });
}

u32 HostKeyDelete(HostHive hive, const char16_t* path) {
    return ChangeHive(hive, [&](std::vector<std::string>& lines) -> u32 {
        const Section section = FindKey(lines, path);
        if (HasSubkeys(lines, path))
            return HostErrorAccessDenied;
        if (!section.exists)
            return HostErrorNotFound;
        lines.erase(lines.begin() + std::ptrdiff_t(section.first - 1), lines.begin() + std::ptrdiff_t(section.end));
        return 0;
    });
}

#include "Host/HostSettings.h"
#include "Host/HostError.h"
#include "Host/HostInternal.h"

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

std::string HivePath(HostHive hive) {
    if (hive == HostHive::Machine)
        return HostMachineHive ? HostMachineHive : "/etc/xdg/Tolvane/settings";
    return HostHomeFolder("XDG_CONFIG_HOME", ".config") + "/Tolvane/settings";
}

std::u16string Folded(std::u16string_view text) {
    std::u16string folded(text);
    for (char16_t& c : folded)
        c = char16_t(c < 0x80 ? (c >= u'A' && c <= u'Z' ? c + 32 : c) : towlower(wint_t(c)));
    return folded;
}

bool ReadHive(HostHive hive, std::vector<std::string>& lines) {
    const HostFd fd = open(HivePath(hive).c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0)
        return errno == ENOENT || errno == ENOTDIR;
    std::string text;
    char part[8192];
    ssize_t count;
    while ((count = read(fd, part, sizeof part)) > 0 || (count < 0 && errno == EINTR))
        text.append(part, count > 0 ? size_t(count) : 0);
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        lines.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    return count == 0;
}

std::optional<std::u16string> KeyOfLine(const std::string& line) {
    if (line.size() < 2 || line.front() != '[' || line.back() != ']')
        return {};
    return HostTextFromUtf8(line.substr(1, line.size() - 2).c_str());
}

struct Value { std::u16string name; bool isNumber; std::u16string text; u32 number; };

std::optional<Value> ValueOfLine(const std::string& line) {
    const size_t equals = line.find('=');
    if (equals == line.npos || line.empty() || line[0] == '[')
        return {};
    Value value = {HostTextFromUtf8(line.substr(0, equals).c_str()), false, {}, 0};
    const std::string rest = line.substr(equals + 1);
    if (rest.size() >= 2 && rest.front() == '"' && rest.back() == '"') {
        std::string text;
        for (size_t i = 1; i + 1 < rest.size(); ++i) {
            if (rest[i] == '\\' && i + 2 < rest.size())
                text += rest[++i] == 'n' ? '\n' : rest[i];
            else
                text += rest[i];
        }
        value.text = HostTextFromUtf8(text.c_str());
        return value;
    }
    if (rest.empty() || rest.size() > 10 || rest.find_first_not_of("0123456789") != rest.npos)
        return {};
    const u64 number = std::strtoull(rest.c_str(), nullptr, 10);
    value.isNumber = true;
    value.number = u32(number);
    return number <= 0xFFFFFFFF ? std::optional(value) : std::nullopt;
}

std::string LineOfText(const char16_t* name, const char16_t* text) {
    std::string line = HostTextToUtf8(name) + "=\"";
    for (const char c : HostTextToUtf8(text)) {
        if (c == '\\' || c == '"')
            line += '\\';
        line += c == '\n' ? std::string("\\n") : std::string(1, c);
    }
    return line + "\"";
}

// The lines of a key: behind its heading, up to the next one. first is the number of lines when there is no such key.
struct Section { size_t first, end; };

Section FindKey(const std::vector<std::string>& lines, std::u16string_view path) {
    const std::u16string wanted = Folded(path);
    for (size_t i = 0; i < lines.size(); ++i) {
        const auto key = KeyOfLine(lines[i]);
        if (!key || Folded(*key) != wanted)
            continue;
        size_t end = i + 1;
        while (end < lines.size() && !KeyOfLine(lines[end]))
            ++end;
        return {i + 1, end};
    }
    return {lines.size() + 1, lines.size() + 1};
}

size_t FindValue(const std::vector<std::string>& lines, Section section, const char16_t* name) {
    const std::u16string wanted = Folded(name);
    for (size_t i = section.first; i < section.end; ++i) {
        const auto value = ValueOfLine(lines[i]);
        if (value && Folded(value->name) == wanted)
            return i;
    }
    return section.end;
}

bool HasSubkeys(const std::vector<std::string>& lines, std::u16string_view path) {
    const std::u16string prefix = Folded(path) + u"\\";
    return std::any_of(lines.begin(), lines.end(), [&](const std::string& line) {
        const auto key = KeyOfLine(line);
        return key && Folded(*key).starts_with(prefix);
    });
}

std::optional<Value> ReadValue(HostKey* key, const char16_t* name) {
    std::vector<std::string> lines;
    if (!ReadHive(key->hive, lines))
        return {};
    const Section section = FindKey(lines, key->path);
    const size_t at = FindValue(lines, section, name);
    if (at >= section.end) {
        HostErrorSet(HostErrorNotFound);
        return {};
    }
    return ValueOfLine(lines[at]);
}

// The new file is also the lock between writers: whoever holds it, and still finds it under its name, may rename it
// over the old one.
int OpenNewFile(const std::string& path, mode_t mode) {
    for (;;) {
        const int fd = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, mode);
        if (fd < 0)
            return -1;
        while (flock(fd, LOCK_EX) != 0 && errno == EINTR) {}
        struct stat held, named;
        if (fstat(fd, &held) == 0 && stat(path.c_str(), &named) == 0 && held.st_ino == named.st_ino)
            return fd;
        close(fd);
    }
}

// change gets the file's lines and answers with an error code; only 0 writes them. Returns that code.
template <typename Change>
u32 ChangeHive(HostHive hive, Change change) {
    const std::string path = HivePath(hive), next = path + ".new";
    if (!HostMakeFoldersOf(path, 0755))
        return HostErrorFromErrno(errno);
    const HostFd fd = OpenNewFile(next, hive == HostHive::User ? 0600 : 0644);
    if (fd < 0)
        return HostErrorFromErrno(errno);
    std::vector<std::string> lines;
    u32 error = ReadHive(hive, lines) ? change(lines) : u32(HostErrorAccessDenied);
    if (error == 0) {
        std::string text;
        for (const std::string& line : lines)
            text += line + "\n";
        const bool written = ftruncate(fd, 0) == 0 && pwrite(fd, text.data(), text.size(), 0) == ssize_t(text.size()) &&
                             fsync(fd) == 0 && rename(next.c_str(), path.c_str()) == 0;
        error = written ? 0 : HostErrorFromErrno(errno);
    }
    if (error)
        unlink(next.c_str());
    return error;
}

bool SetLine(HostKey* key, const char16_t* name, const std::string& line) {
    const u32 error = ChangeHive(key->hive, [&](std::vector<std::string>& lines) -> u32 {
        Section section = FindKey(lines, key->path);
        if (section.first > lines.size()) {
            lines.push_back("[" + HostTextToUtf8(key->path.c_str()) + "]");
            section = {lines.size(), lines.size()};
        }
        const size_t at = FindValue(lines, section, name);
        if (at < section.end)
            lines[at] = line;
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
    const bool readable = ReadHive(hive, lines);
    const bool exists = FindKey(lines, name).first <= lines.size() || HasSubkeys(lines, name);
    u32 error = !readable ? HostErrorAccessDenied : exists || create ? HostErrorNone : HostErrorNotFound;
    if (!error && write) {
        error = ChangeHive(hive, [&](std::vector<std::string>& now) -> u32 {
            if (create && FindKey(now, name).first > now.size())
                now.push_back("[" + HostTextToUtf8(name.c_str()) + "]");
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
    return SetLine(key, name, LineOfText(name, text));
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
        if (auto value = ValueOfLine(lines[i]))
            names.push_back(std::move(value->name));
    return names;
}

u32 HostKeyDeleteValue(HostKey* key, const char16_t* name) {
    return ChangeHive(key->hive, [&](std::vector<std::string>& lines) -> u32 {
        const Section section = FindKey(lines, key->path);
        const size_t at = FindValue(lines, section, name);
        if (at >= section.end)
            return HostErrorNotFound;
        lines.erase(lines.begin() + std::ptrdiff_t(at));
        return 0;
    });
}

u32 HostKeyDelete(HostHive hive, const char16_t* path) {
    return ChangeHive(hive, [&](std::vector<std::string>& lines) -> u32 {
        const Section section = FindKey(lines, path);
        if (HasSubkeys(lines, path))
            return HostErrorAccessDenied;
        if (section.first > lines.size())
            return HostErrorNotFound;
        lines.erase(lines.begin() + std::ptrdiff_t(section.first - 1), lines.begin() + std::ptrdiff_t(section.end));
        return 0;
    });
}

#include "Host/Direct3D/ProgramStore.h"
#include "Host/HostFd.h"
#include "Host/HostInternal.h"

#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

// The file: a Head, the driver's name (headSize - sizeof(Head) bytes), then records of a RecordHead and its program.
// A program only fits the driver that built it, so another driver's file is begun anew. Records are appended whole,
// under a lock, since several clients may run at once; the first bad one ends the reading and is cut off.
struct Head { u32 magic, headSize; };
struct RecordHead { u64 a, b; u32 format, size; u64 sum; };
constexpr u32 MAGIC = 0x31527654;                    // "TvR1"
constexpr u64 FILE_LIMIT = 64 << 20;                 // some thousand programs; what lies beyond is from old versions

static u64 Hash(u64 start, const void* data, size_t size) {
    const u8* bytes = static_cast<const u8*>(data);
    u64 hash = start;
    for (size_t i = 0; i < size; ++i)
        hash = (hash ^ bytes[i]) * 0x100000001B3;
    return hash ^ hash >> 29;
}

ProgramStore::Key ProgramStore::KeyOf(GLenum stage, const std::string& text) {
    u64 size = text.size();
    return {Hash(0xCBF29CE484222325 ^ stage, text.data(), size),
            Hash(0x9E3779B97F4A7C15 + size * stage, text.data(), size)};
}

namespace {

// The file, locked for as long as this lives
struct LockedFile : HostFd {
    LockedFile(const std::string& path, int flags) : HostFd(open(path.c_str(), flags | O_CLOEXEC, 0600)) {
        while (number >= 0 && flock(number, LOCK_EX) != 0 && errno == EINTR) {
        }
    }
};

bool WriteAll(int file, const std::vector<u8>& data) {
    return write(file, data.data(), data.size()) == ssize_t(data.size());
}

} // namespace

void ProgramStore::Open() {
    GLint formats = 0;
    gl.GetIntegerv(GL_NUM_PROGRAM_BINARY_FORMATS, &formats);
    const std::string path = HostHomeFolder("XDG_CACHE_HOME", ".cache") + "/tolvane/programs";
    if (!formats || !HostMakeFoldersOf(path, 0700))
        return;
    m_path = path;
    std::string driver;
    for (GLenum name : {GL_VENDOR, GL_RENDERER, GL_VERSION})
        driver += std::string(reinterpret_cast<const char*>(gl.GetString(name))) + '\n';
    if (!Read(driver))
        Begin(driver);
}

bool ProgramStore::Read(const std::string& driver) {
    LockedFile file(m_path, O_RDWR);
    struct stat info;
    if (file < 0 || fstat(file, &info) != 0 || u64(info.st_size) > FILE_LIMIT)
        return false;
    std::vector<u8> data(size_t(info.st_size));
    for (size_t done = 0; done < data.size();) {
        ssize_t got = read(file, data.data() + done, data.size() - done);
        if (got <= 0)
            return false;
        done += size_t(got);
    }
    Head head;
    if (data.size() < sizeof head + driver.size())
        return false;
    memcpy(&head, data.data(), sizeof head);
    if (head.magic != MAGIC || head.headSize != sizeof head + driver.size() ||
        memcmp(data.data() + sizeof head, driver.data(), driver.size()) != 0)
        return false;

    size_t at = head.headSize;
    RecordHead record;
    while (data.size() - at >= sizeof record) {
        memcpy(&record, data.data() + at, sizeof record);
        const u8* program = data.data() + at + sizeof record;
        if (record.size > data.size() - at - sizeof record || Hash(record.format, program, record.size) != record.sum)
            break;
        m_entries[{record.a, record.b}] = {record.format, std::vector<u8>(program, program + record.size)};
        at += sizeof record + record.size;
    }
    // Without the cut, records appended after the bad one would never be found.
    return at == data.size() || ftruncate(file, off_t(at)) == 0;
}

void ProgramStore::Begin(const std::string& driver) {
    m_entries.clear();
    LockedFile file(m_path, O_WRONLY | O_CREAT);
    Head head = {MAGIC, u32(sizeof head + driver.size())};
    std::vector<u8> data(head.headSize);
    memcpy(data.data(), &head, sizeof head);
    memcpy(data.data() + sizeof head, driver.data(), driver.size());
    if (file < 0 || ftruncate(file, 0) != 0 || !WriteAll(file, data)) {
        GlLog("Built programs can't be kept in %s", m_path.c_str());
        m_path.clear();
    }
}

bool ProgramStore::Load(const Key& key, GLuint program) {
    auto found = m_entries.find(key);
    if (found == m_entries.end())
        return false;
    gl.ProgramBinary(program, found->second.format, found->second.data.data(), GLsizei(found->second.data.size()));
    GLint linked = 0;
    gl.GetProgramiv(program, GL_LINK_STATUS, &linked);
    return linked;
}

void ProgramStore::Save(const Key& key, GLuint program) {
    GLint size = 0;
    gl.GetProgramiv(program, GL_PROGRAM_BINARY_LENGTH, &size);
    if (m_path.empty() || size <= 0)
        return;
    std::vector<u8> data(sizeof(RecordHead) + size_t(size));
    GLenum format = 0;
    gl.GetProgramBinary(program, size, &size, &format, data.data() + sizeof(RecordHead));
    data.resize(sizeof(RecordHead) + size_t(size));
    RecordHead record = {key.a, key.b, format, u32(size), Hash(format, data.data() + sizeof record, size_t(size))};
    memcpy(data.data(), &record, sizeof record);

    LockedFile file(m_path, O_WRONLY | O_APPEND);
    off_t end = file >= 0 ? lseek(file, 0, SEEK_END) : 0;
    if (end > 0 && !WriteAll(file, data) && ftruncate(file, end) != 0)
        m_path.clear();
}

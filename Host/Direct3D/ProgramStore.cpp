#include "Host/Direct3D/ProgramStore.h"
#include "Host/HostFd.h"
#include "Host/HostInternal.h"

#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

// The file consists of a FileHeader, the driver's name (headerSize - sizeof(FileHeader) bytes) and records. Each record
// is a RecordHeader, followed by the program.
//
// Programs work only with the driver that has compiled them, so the file is replaced if the driver changes. Several
// clients can run at the same time: they lock the file, and append only complete records. When the file is read, it is
// cut off at the first invalid record.
struct FileHeader { u32 magic, headerSize; };
struct RecordHeader { u64 keyA, keyB; u32 format, size; u64 checksum; };
constexpr u32 MAGIC = 0x31527654;                    // "TvR1"
constexpr u64 MAX_FILE_SIZE = 64 << 20;              // larger files are replaced: most of their programs are outdated

static u64 Hash(u64 seed, const void* data, size_t size) {
    const u8* bytes = static_cast<const u8*>(data);
    u64 hash = seed;
    for (size_t i = 0; i < size; ++i)
        hash = (hash ^ bytes[i]) * 0x100000001B3;
    return hash ^ hash >> 29;
}

ProgramStore::Key ProgramStore::MakeKey(GLenum shaderType, const std::string& text) {
    u64 size = text.size();
    return {Hash(0xCBF29CE484222325 ^ shaderType, text.data(), size),
            Hash(0x9E3779B97F4A7C15 + size * shaderType, text.data(), size)};
}

namespace {

// A file that is locked when it is opened, and stays locked until it is closed.
struct LockedFile : HostFd {
    LockedFile(const std::string& path, int flags) : HostFd(open(path.c_str(), flags | O_CLOEXEC, 0600)) {
        while (number >= 0 && flock(number, LOCK_EX) != 0 && errno == EINTR) {
        }
    }
};

bool WriteAll(int file, const std::vector<u8>& data) {
    return write(file, data.data(), data.size()) == ssize_t(data.size());
}

// Reads the whole file. Returns false if that fails, or if the file is larger than MAX_FILE_SIZE.
bool ReadAll(int file, std::vector<u8>& data) {
    struct stat info;
    if (fstat(file, &info) != 0 || u64(info.st_size) > MAX_FILE_SIZE)
        return false;
    data.resize(size_t(info.st_size));
    for (size_t totalRead = 0; totalRead < data.size();) {
        ssize_t count = read(file, data.data() + totalRead, data.size() - totalRead);
        if (count <= 0)
            return false;
        totalRead += size_t(count);
    }
    return true;
}

} // namespace

void ProgramStore::Open() {
    GLint formatCount = 0;
    gl.GetIntegerv(GL_NUM_PROGRAM_BINARY_FORMATS, &formatCount);
    const std::string path = HostHomeFolder("XDG_CACHE_HOME", ".cache") + "/tolvane/programs";
    if (!formatCount || !HostMakeParentFolders(path, 0700))
        return;
    m_path = path;
    std::string driver;
    for (GLenum name : {GL_VENDOR, GL_RENDERER, GL_VERSION})
        driver += std::string(reinterpret_cast<const char*>(gl.GetString(name))) + '\n';
    if (!ReadFile(driver))
        CreateFile(driver);
}

bool ProgramStore::ReadFile(const std::string& driver) {
    LockedFile file(m_path, O_RDWR);
    std::vector<u8> data;
    if (file < 0 || !ReadAll(file, data))
        return false;
    FileHeader header;
    if (data.size() < sizeof header + driver.size())
        return false;
    memcpy(&header, data.data(), sizeof header);
    if (header.magic != MAGIC || header.headerSize != sizeof header + driver.size() ||
        memcmp(data.data() + sizeof header, driver.data(), driver.size()) != 0)
        return false;
    // Cut the file off at the first invalid record, because records that are appended after it could never be read.
    const size_t end = ReadRecords(data, header.headerSize);
    return end == data.size() || ftruncate(file, off_t(end)) == 0;
}

// Reads the records, beginning at `start`. Returns the position of the first invalid one, or the file's size.
size_t ProgramStore::ReadRecords(const std::vector<u8>& data, size_t start) {
    size_t position = start;
    RecordHeader record;
    while (data.size() - position >= sizeof record) {
        memcpy(&record, data.data() + position, sizeof record);
        const u8* program = data.data() + position + sizeof record;
        if (record.size > data.size() - position - sizeof record ||
            Hash(record.format, program, record.size) != record.checksum)
            break;
        m_entries[{record.keyA, record.keyB}] = {record.format, std::vector<u8>(program, program + record.size)};
        position += sizeof record + record.size;
    }
    return position;
}

void ProgramStore::CreateFile(const std::string& driver) {
    m_entries.clear();
    LockedFile file(m_path, O_WRONLY | O_CREAT);
    FileHeader header = {MAGIC, u32(sizeof header + driver.size())};
    std::vector<u8> data(header.headerSize);
    memcpy(data.data(), &header, sizeof header);
    memcpy(data.data() + sizeof header, driver.data(), driver.size());
    if (file < 0 || ftruncate(file, 0) != 0 || !WriteAll(file, data)) {
        GlLog("Can't store compiled programs in %s", m_path.c_str());
        m_path.clear();
    }
}

bool ProgramStore::Load(const Key& key, GLuint program) {
    auto found = m_entries.find(key);
    if (found == m_entries.end())
        return false;
    const Entry& entry = found->second;
    gl.ProgramBinary(program, entry.format, entry.data.data(), GLsizei(entry.data.size()));
    GLint isLinked = 0;
    gl.GetProgramiv(program, GL_LINK_STATUS, &isLinked);
    return isLinked;
}

// Returns the record of a compiled program, or nothing if the driver doesn't return the program.
static std::vector<u8> MakeRecord(const ProgramStore::Key& key, GLuint program) {
    GLint size = 0;
    gl.GetProgramiv(program, GL_PROGRAM_BINARY_LENGTH, &size);
    if (size <= 0)
        return {};
    std::vector<u8> data(sizeof(RecordHeader) + size_t(size));
    GLenum format = 0;
    gl.GetProgramBinary(program, size, &size, &format, data.data() + sizeof(RecordHeader));
    data.resize(sizeof(RecordHeader) + size_t(size));            // the actual size can be smaller
    const u64 checksum = Hash(format, data.data() + sizeof(RecordHeader), size_t(size));
    const RecordHeader header = {key.a, key.b, format, u32(size), checksum};
    memcpy(data.data(), &header, sizeof header);
    return data;
}

void ProgramStore::Save(const Key& key, GLuint program) {
    if (m_path.empty())
        return;
    const std::vector<u8> data = MakeRecord(key, program);
    if (data.empty())
        return;
    LockedFile file(m_path, O_WRONLY | O_APPEND);
    if (file < 0)
        return;
    const off_t end = lseek(file, 0, SEEK_END);
    if (end <= 0)                                    // the file has no header yet, so it couldn't be read
        return;
    // If the record can't be written completely, remove the part that was written. If that isn't possible either, store
    // no more programs.
    if (!WriteAll(file, data) && ftruncate(file, end) != 0)
        m_path.clear();
}

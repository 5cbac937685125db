#include "Engine/Text/TextFile.h"

#include "Base/Crypt/Crypt.h"
#include "Base/rtl/Log.h"

#include <algorithm>

static u32 ReadU16(std::span<const u8> data, size_t at) {
    return u32(data[at] | data[at + 1] << 8);
}

std::vector<std::span<const u8>> TextSplitFile(std::span<const u8> data, u32 language, u32 firstId, u32 count) {
    std::vector<std::span<const u8>> entries(count);
    for (u32 i = 0; i < count && !data.empty(); ++i) {
        const u32 length = data.size() < TextEntryHeader ? 0 : ReadU16(data, 0);
        if (length < TextEntryHeader || length > data.size() || data[4] > 16 ||
            (data[4] == 0 && length > TextEntryHeader)) {
            LogPrintf(LOG_ERROR, "Invalid text string file data at language %u string %u", language, firstId + i);
            break;
        }
        entries[i] = data.first(length);
        data = data.subspan(length);
    }
    return entries;
}

static void Decipher(std::span<const u8> codes, u64 key, TArray<u8>& out) {
    u8 bytes[8];
    for (u32 i = 0; i < 8; ++i)
        bytes[i] = u8(key >> 8 * i);
    TArray<u8> derived;
    CptKeyDerive(CptKeyRc4, sizeof bytes, bytes, derived);
    const HCryptKey cipher = CptKeyCreate(CptKeyRc4, derived.Count(), derived.Data());
    CptCrypt(cipher, out, u32(codes.size()), codes.data());
    HandleClose(cipher);
}

// Bits behind the end read as 0, so that a text needs no room for its end.
static void UnpackCodes(std::span<const u8> codes, u32 bits, u32 base, TArray<char16_t>& out) {
    constexpr u32 firstFromBase = 32;
    const size_t count = codes.size() * 8 / bits + 1;
    out.Reserve(out.Count() + count);
    u32 held = 0, heldBits = 0;
    size_t next = 0;
    for (size_t i = 0; i < count; ++i) {
        for (; heldBits < bits; heldBits += 8)
            held |= u32(next < codes.size() ? codes[next++] : 0) << heldBits;
        const u32 code = held & ((1u << bits) - 1);
        held >>= bits;
        heldBits -= bits;
        if (code == 0)
            return;
        out.Add(code < firstFromBase ? TextFixedChars[code - 1] : char16_t(base + code - firstFromBase));
    }
}

bool TextUnpack(std::span<const u8> entry, u64 key, TArray<char16_t>& out) {
    if (entry.size() <= TextEntryHeader)
        return true;
    const u32 base = ReadU16(entry, 2);
    const u32 bits = entry[4];
    std::span<const u8> codes = entry.subspan(TextEntryHeader);
    TArray<u8> plain;
    if (key != 0) {
        Decipher(codes, key, plain);
        codes = plain;
    }
    const u32 start = out.Count();
    if (base == 0 && bits == 16 && codes.size() % 2 == 0) {
        for (size_t i = 0; i < codes.size(); i += 2)
            out.Add(char16_t(ReadU16(codes, i)));
    } else {
        UnpackCodes(codes, bits, base, out);
    }
    return std::all_of(out.begin() + start, out.end(), [](char16_t c) { return c >= u'\n'; });
}

TextFiles::~TextFiles() {
    for (File* file : m_wanted) {
        if (file->file)
            HandleClose(file->file);
    }
}

void TextFiles::SetLoadCallback(TextLoadProc load, u32 stringsPerFile) {
    ASSERT(load && stringsPerFile > 0);
    m_load = load;
    m_stringsPerFile = stringsPerFile;
}

void TextFiles::SetLanguage(u32 language, std::span<const char16_t* const> names) {
    ASSERT(language < TextLanguages && m_languages[language].empty() && m_stringsPerFile > 0);
    for (const char16_t* name : names)
        m_languages[language].push_back({name, language, u32(m_languages[language].size()) * m_stringsPerFile});
}

const std::span<const u8>* TextFiles::Find(u32 language, u32 id) {
    static constexpr std::span<const u8> empty;
    ASSERT(language < TextLanguages);
    std::vector<File>& files = m_languages[m_languages[language].empty() ? u32(TextEnglish) : language];
    if (files.empty() || id / m_stringsPerFile >= files.size()) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, id, "Text: No string file has text %u", id);
        return &empty;
    }
    File& file = files[id / m_stringsPerFile];
    if (!file.entries.empty()) {
        file.lastUse = m_clock;
        return &file.entries[id - file.firstId];
    }
    if (!file.isWanted) {
        file.isWanted = true;
        m_wanted.push_back(&file);
    }
    return nullptr;
}

bool TextFiles::Tick(u32 elapsedMs) {
    constexpr u32 keptMs = 60'000;
    m_clock += elapsedMs;
    std::erase_if(m_loaded, [this](File* file) {
        if (m_clock - file->lastUse <= keptMs)
            return false;
        file->entries = {};
        file->data = {};
        return true;
    });
    const size_t arrived = std::erase_if(m_wanted, [&](File* file) { return Poll(*file, elapsedMs); });
    return arrived > 0;
}

// At once, then every 32 ms, and after a quarter of a second every 128 ms.
static bool IsPollDue(u32 beforeMs, u32 nowMs) {
    const u32 slotMs = beforeMs <= 256 ? 32 : 128;
    return beforeMs == 0 || beforeMs / slotMs != nowMs / slotMs;
}

bool TextFiles::Poll(File& file, u32 elapsedMs) {
    const u32 before = file.waitedMs;
    file.waitedMs += elapsedMs;
    if (!IsPollDue(before, file.waitedMs))
        return false;
    const u32 fileId = FileNameToId(file.name.c_str());
    if (fileId != 0 && !file.isRequested) {
        file.isRequested = true;
        m_load(fileId);
    }
    if (!file.file && (fileId == 0 || FileHasDefaultArchive()))
        file.file = FileOpen(file.name.c_str(), ExeFileLoad);
    if (!file.file || !FileIsReady(file.file))
        return false;
    Load(file);
    HandleClose(std::exchange(file.file, nullptr));
    file.isWanted = false;
    file.waitedMs = 0;
    file.lastUse = m_clock;
    m_loaded.push_back(&file);
    return true;
}

void TextFiles::Load(File& file) {
    u32 size = 0;
    const u8* data = static_cast<u8*>(FileLoad(file.file, &size));
    file.data.assign(data, data + size);
    FileFreeLoaded(file.file, const_cast<u8*>(data));
    file.entries = TextSplitFile(file.data, file.language, file.firstId, m_stringsPerFile);
}
